// While a conflict is undecided, its person hears their own version, and the document shows that to every
// worker. Whatever is recorded or rendered from it isn't the session's sound.
import { MASTER_ID, SONG_ID } from '@vantoro/core'
import type { SyncContext } from '../../context/index.ts'
import { busKindOf } from '../../render/index.ts'

/** Whether a track, a return or the main track sounds otherwise here for such a version. */
export function hasOwnVersion({ client }: Pick<SyncContext, 'client'>, ownerId: string): boolean {
  const { doc, confirmedDoc } = client
  const ownerOf = (id: string | null): string | undefined => {
    const node = doc.get(id ?? '') ?? confirmedDoc.get(id ?? '')
    // The tempo, which every track plays in.
    if (node?.type === 'lane' && node.parent === MASTER_ID) return SONG_ID
    const isOwner = !node || node.parent === null || node.parent === SONG_ID
    return isOwner ? node?.id : ownerOf(node.parent)
  }
  const versions = client.holds().flatMap((id) => client.heldOps(id) ?? [])
  const owners = new Set(versions.map((op) => ownerOf(op.op === 'create' ? op.parent : op.id)))
  // A bus hears what the tracks play.
  if (busKindOf(doc, ownerId)) return owners.size > 0
  return owners.has(ownerId) || owners.has(SONG_ID)
}
