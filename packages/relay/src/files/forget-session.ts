import type { Store } from '../store/index.ts'
import type { BlobStore } from './blob-store.ts'

/**
 * Deletes what the database holds of a session, at once, and then the files that nothing else
 * names. Returns how many files it left without a name and how many of them were deleted.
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
