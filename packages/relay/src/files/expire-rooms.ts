// Deletes the sessions that nobody has used for a long time.
import { DAY_MS, HOUR_MS } from '@vantoro/core'
import type { Clock, Logger } from '@vantoro/core'
import { errorText } from '../logger.ts'
import type { RoomManager } from '../room/index.ts'
import type { Store } from '../store/index.ts'
import type { BlobStore } from './blob-store.ts'

const PASS_EVERY_MS = 6 * HOUR_MS

interface ExpiryDeps {
  store: Store
  rooms: RoomManager
  blobs: BlobStore
  log: Logger
  /** Ends a pass after the session it is at. */
  stopping?: AbortSignal
}

/** Deletes unused sessions now and every few hours. The returned function ends that. */
export function startExpiry(deps: ExpiryDeps, ttlMs: number, clock: Clock): () => Promise<void> {
  if (ttlMs <= 0) return () => Promise.resolve()
  const stopping = new AbortController()
  let pass = Promise.resolve()
  const run = (): void => {
    pass = expireRooms({ ...deps, stopping: stopping.signal }, ttlMs, clock.now()).then(
      () => {},
      (error) => deps.log.error('expiring old sessions failed', { error: errorText(error) }),
    )
  }
  run()
  const stop = clock.every(PASS_EVERY_MS, run)
  return () => {
    stop()
    stopping.abort()
    return pass
  }
}

/** One pass; what is left over waits for the next. Returns how much was deleted. */
export async function expireRooms(
  deps: ExpiryDeps,
  ttlMs: number,
  now = Date.now(),
): Promise<{ rooms: number; files: number }> {
  const { store, rooms, log, stopping } = deps
  const expired = { rooms: 0, files: 0 }
  if (ttlMs <= 0) return expired
  const before = now - ttlMs
  for (const { id, updatedAt } of store.staleRooms(before)) {
    if (stopping?.aborted) break
    try {
      // Someone may have come, or deleted it, while the files of the last one went.
      const room = store.getRoom(id)
      if (!room || room.updatedAt >= before || rooms.inUse(id)) continue
      rooms.forget(id)
      const { unnamed, deleted } = await forgetSession(deps, id)
      expired.rooms++
      expired.files += deleted
      const unusedDays = Math.floor((now - updatedAt) / DAY_MS)
      log.info('session expired: nobody used it for a long time', {
        room: id,
        unusedDays,
        files: unnamed,
      })
    } catch (error) {
      log.error("an expired session couldn't be deleted", { room: id, error: errorText(error) })
    }
  }
  return expired
}

/**
 * Deletes what the database holds of a session, at once, and then the files that nothing else
 * references. Returns how many files became unreferenced and how many of them were deleted.
 */
export async function forgetSession(
  { store, blobs }: { store: Store; blobs: BlobStore },
  id: string,
): Promise<{ unnamed: number; deleted: number }> {
  const files = store.deleteRoom(id)
  let deleted = 0
  for (const sha256 of files) if (await blobs.remove(sha256)) deleted++
  return { unnamed: files.length, deleted }
}
