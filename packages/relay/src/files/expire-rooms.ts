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
  const stopping = new AbortController()
  const running = { ...deps, stopping: stopping.signal }
  const finished = finishDeletions(running)
  let pass = Promise.resolve()
  const run = (): void => {
    pass = expireRooms(running, ttlMs, clock.now()).then(
      () => {},
      (error) => deps.log.error('expiring old sessions failed', { error: errorText(error) }),
    )
  }
  if (ttlMs > 0) run()
  const stop = ttlMs > 0 ? clock.every(PASS_EVERY_MS, run) : undefined
  return async () => {
    stop?.()
    stopping.abort()
    await Promise.all([finished, pass])
  }
}

/** A relay that was killed while it deleted a session's files would keep the rest for ever. */
async function finishDeletions(deps: ExpiryDeps): Promise<void> {
  try {
    for (const files of deps.store.deletions()) await deleteFiles(deps, files)
  } catch (error) {
    deps.log.error("a deleted session's files couldn't be deleted", { error: errorText(error) })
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
      if (!room || room.updatedAt >= before) continue
      if (rooms.inUse(id)) {
        store.touchRoom(id, now)
        continue
      }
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
  deps: Pick<ExpiryDeps, 'store' | 'blobs'>,
  id: string,
): Promise<{ unnamed: number; deleted: number }> {
  const files = await deletedRoom(deps, id)
  return { unnamed: files.length, deleted: await deleteFiles(deps, files) }
}

/** On a full disk the database can't even note a deletion: then the files go first. */
async function deletedRoom(
  { store, blobs }: Pick<ExpiryDeps, 'store' | 'blobs'>,
  id: string,
): Promise<string[]> {
  try {
    return store.deleteRoom(id)
  } catch (error) {
    const files = store.filesOnlyOf(id)
    if (files.length === 0) throw error
    for (const sha256 of files) await blobs.remove(sha256, true)
    return store.deleteRoom(id)
  }
}

async function deleteFiles(
  { store, blobs, stopping }: Pick<ExpiryDeps, 'store' | 'blobs' | 'stopping'>,
  files: string[],
): Promise<number> {
  let deleted = 0
  for (const sha256 of files) {
    // The next start goes on.
    if (stopping?.aborted) return deleted
    if (await blobs.remove(sha256)) deleted++
  }
  store.endDeletion(files)
  return deleted
}
