// A command may fail only because the storage folder's drive is away. Its problems then go to the folder
// ledger, which plans the change again when the drive is back, and not to the person.
import type { FolderApply, Problem, SyncContext } from '../../context/index.ts'
import { slotOf } from '../run/batches.ts'
import { warningOn } from './outcome.ts'
import type { Outcome } from './outcome.ts'

/** Of a command that Live carried out, only these problems can come from a missing file. */
const FOLDER_RESULT_CODES = ['empty_device', 'preset', 'sample', 'plugin_state']
const ABSOLUTE_PATH = /^(?:[a-z]:[/\\]|\\\\|\/)/i

function pathsIn(value: unknown, depth = 4): string[] {
  if (typeof value === 'string') return ABSOLUTE_PATH.test(value) ? [value] : []
  if (typeof value !== 'object' || value === null || depth === 0) return []
  return Object.values(value).flatMap((inner) => pathsIn(inner, depth - 1))
}

export function holdFolderProblems<T>(
  ctx: Pick<SyncContext, 'folder' | 'problem'>,
  outcome: Outcome,
  handle: (outcome: Outcome) => T,
): T {
  const { folder } = ctx
  const { cmd, docId, kind, result } = outcome
  const preset = warningOn(result, 'preset') !== undefined
  const lacksFile = !result.ok || preset || warningOn(result, 'sample') !== undefined
  if (!lacksFile) return handle(outcome)

  const apply: FolderApply = { docId, kind, ...(preset && { preset }) }
  if (cmd.c === 'pstate') apply.slot = slotOf(docId, cmd)
  const verdict = folder.applyFailed(apply, pathsIn(cmd))
  if (verdict === 'no') return handle(outcome)

  const raise = ctx.problem
  const caught: Problem[] = []
  ctx.problem = (problem) => void caught.push(problem)
  try {
    return handle({ ...outcome, forFolder: verdict === 'out' })
  } finally {
    ctx.problem = raise
    const held = caught.filter(({ code }) => !result.ok || FOLDER_RESULT_CODES.includes(code))
    for (const problem of caught) if (!held.includes(problem)) ctx.problem(problem)
    if (verdict === 'candidate') folder.decide(apply, held)
  }
}
