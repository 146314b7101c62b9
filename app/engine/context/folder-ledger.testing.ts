// For tests of single workers: the ledger of a storage folder that never goes away.
import type { FolderLedgerPort } from './folder-ledger-port.ts'
import type { Problem } from './problems.ts'

export function steadyFolder(report: (problem: Problem) => void): FolderLedgerPort {
  const [no, nothing] = [(): false => false, (): void => {}]
  return {
    out: no,
    mergesInstead: no,
    lacks: no,
    holdFetch: no,
    keeps: no,
    rackRearranged: nothing,
    isUnshared: no,
    basisOf: () => undefined,
    placeOf: () => undefined,
    shareCut: nothing,
    reshareEnded: nothing,
    paid: nothing,
    failed: nothing,
    whenSettled: (_sha256, run) => run(),
    decide: nothing,
    owe: () => Promise.resolve(),
    applyFailed: () => 'no',
    shareFailed: (_share, _error, problem) => problem && report(problem),
    uploadFailed: (_error, problem) => report(problem),
  }
}
