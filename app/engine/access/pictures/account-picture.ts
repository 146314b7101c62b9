// Syncs this computer's profile picture with the account's, one step at a time.
import { PictureError, preparePicture } from './picture-files.ts'
import type { PictureCache } from './picture-files.ts'

export interface PictureSync {
  account: string
  local: string | null
  remote: string | null
  /** Changed here since the last sync. */
  dirty: boolean
  /** The account of the last sync. */
  syncedWith: string | undefined
  cache: Pick<PictureCache, 'get' | 'put'>
  upload(bytes: Uint8Array<ArrayBuffer>, mime: string): Promise<void>
  remove(): Promise<void>
  download(): Promise<Uint8Array>
}

/** `use` is the picture that this computer takes from the account; null for none. */
export async function syncAccountPicture(
  sync: PictureSync,
): Promise<{ synced: boolean; use?: string | null }> {
  const { local, remote, cache } = sync
  if (local === remote) return { synced: true }
  if (sync.dirty || (!remote && sync.syncedWith !== sync.account)) {
    if (local) {
      const stored = await cache.get(local)
      if (!stored) return { synced: false }
      const { bytes, mime } = preparePicture(stored)
      await sync.upload(bytes, mime)
    } else await sync.remove()
    return { synced: true }
  }
  if (remote) {
    const { bytes, sha256 } = preparePicture((await cache.get(remote)) ?? (await sync.download()))
    if (sha256 !== remote)
      throw new PictureError("The account's picture isn't the one it says it is.")
    await cache.put(bytes, remote)
  }
  return { synced: true, use: remote }
}
