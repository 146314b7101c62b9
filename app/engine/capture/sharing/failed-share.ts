// Where a failed share goes, be it of a clip's audio file or of a device's contents.
import type { FailedShare, Problem, SyncContext } from '../../context/index.ts'

/** The ledger keeps the share for later when the storage folder is the cause, and else tells. */
export function reportFailedShare(
  ctx: Pick<SyncContext, 'folder' | 'problem'>,
  share: FailedShare,
  error: unknown,
  problem: Problem | null,
): void {
  if (ctx.folder) ctx.folder.shareFailed(share, error, problem)
  else if (problem) ctx.problem(problem)
}
