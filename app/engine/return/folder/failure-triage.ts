// Decides whether the storage folder caused a failure. If so the failure is remembered, and if not the
// person is told; when the folder's state is in doubt, it is checked again first.
import { errorCode } from '@vantoro/core'
import type { Cancel } from '@vantoro/core'
import type { FolderApply, FolderEntry, Problem } from '../../context/index.ts'
import type { FolderWatch } from '../../storage/index.ts'
import type { LedgerDeps } from './options.ts'
import type { PendingWork } from './pending-work.ts'

const MAX_CAUSES = 4
const FOLDER_CODES = new Set([
  'ENOENT',
  'ENOTDIR',
  'EIO',
  'ENODEV',
  'ENXIO',
  'UNKNOWN',
  'EPERM',
  'EACCES',
  'EROFS',
  'EBUSY',
  'EAGAIN',
])

type Cause = Partial<Record<'cause' | 'path' | 'dest' | 'unusable', unknown>>

interface Candidate {
  sent?: FolderEntry | undefined
  applied?: FolderApply
  /** Reported when the folder isn't the cause. */
  say: readonly Problem[]
}

function causesOf(error: unknown): Cause[] {
  const chain: Cause[] = []
  for (let next = error; typeof next === 'object' && next && chain.length < MAX_CAUSES;) {
    chain.push(next)
    next = (next as Cause).cause
  }
  return chain
}

const isRefusal = (cause: Cause): boolean => errorCode(cause) === 'EPLACEGONE'
const placeUnusable = (error: unknown): boolean =>
  causesOf(error).find(isRefusal)?.unusable === true

function isFolderOutError(error: unknown, holds: (path: string) => boolean): boolean {
  return causesOf(error).some(
    (cause) =>
      isRefusal(cause) ||
      (FOLDER_CODES.has(errorCode(cause) ?? '') &&
        [cause.path, cause.dest].some((path) => typeof path === 'string' && holds(path))),
  )
}

export class FailureTriage {
  private readonly deps: LedgerDeps
  private readonly work: PendingWork
  private waiting: Candidate[] = []
  /** Their look had no definite answer. */
  private deferred: Candidate[] = []
  private looking = false
  /** An owed file's upload failed, and the folder has yet to answer. */
  private uploadIsCut = false
  private stopListening: Cancel | undefined

  constructor(deps: LedgerDeps, work: PendingWork) {
    this.deps = deps
    this.work = work
  }

  /** `sent`: the share to remember; none for the upload of a file that is announced, and so owed. */
  failed(error: unknown, problem: Problem | null, sent?: FolderEntry): void {
    const { watch } = this.deps
    const say = problem ? [problem] : []
    if (watch?.left()) return
    if (!watch || !isFolderOutError(error, (path) => watch.holds(path))) return this.say(say)
    if (watch.out()) return this.remember({ sent, say })
    if (sent && placeUnusable(error)) {
      this.work.noteSent(sent, true)
      this.listen(watch)
    } else this.waiting.push({ sent, say })
    void this.look(watch)
  }

  /** Nobody may notice that a drive was away for a moment, and its owed files would wait for the next run. */
  uploadCut(error: unknown): void {
    const { watch } = this.deps
    if (!watch || watch.left() || watch.out()) return
    if (!isFolderOutError(error, (path) => watch.holds(path))) return
    this.uploadIsCut = true
    this.listen(watch)
    void this.look(watch)
  }

  applyFailed(change: FolderApply, paths: readonly string[]): 'no' | 'out' | 'candidate' {
    const { watch } = this.deps
    if (!watch || watch.left() || !paths.some((path) => watch.holds(path))) return 'no'
    if (!watch.out()) return 'candidate'
    this.work.noteApplied(change)
    return 'out'
  }

  decide(applied: FolderApply, say: readonly Problem[]): void {
    const { watch } = this.deps
    if (!watch) return this.say(say)
    this.waiting.push({ applied, say })
    void this.look(watch)
  }

  clear(): void {
    this.waiting = []
    this.deferred = []
    this.uploadIsCut = false
    this.stopListening?.()
    this.stopListening = undefined
  }

  private async look(watch: FolderWatch): Promise<void> {
    if (this.looking) return
    this.looking = true
    const answer = await watch.look()
    this.looking = false
    const candidates = this.waiting.splice(0)
    if (watch.left()) return
    for (const candidate of candidates) {
      if (answer === 'out') this.remember(candidate)
      else this.say(candidate.say)
    }
    if (answer !== 'slow') return this.releaseHeld(watch, answer === 'out')
    this.deferred.push(...candidates)
    if (candidates.length > 0) this.listen(watch)
  }

  private listen(watch: FolderWatch): void {
    this.stopListening ??= watch.answered((out) => {
      this.stopListening?.()
      this.stopListening = undefined
      for (const candidate of this.deferred.splice(0)) if (out) this.remember(candidate)
      this.releaseHeld(watch, out)
    })
  }

  private releaseHeld(watch: FolderWatch, out: boolean): void {
    if (this.uploadIsCut && !out && !watch.left()) this.deps.outlet().sendOwed()
    this.uploadIsCut = false
    const held = [...this.work.sent.values()].filter((entry) => entry.held)
    for (const entry of held) {
      delete entry.held
      if (out) entry.words = watch.words() ?? entry.words
    }
    if (held.length === 0 || watch.left()) return
    const then = out ? 'is sorted out once it is back' : 'is read from Live again and shared'
    const message = `what was refused while the folder of Vantoro's files didn't answer ${then}`
    this.deps.log.info(message, { count: held.length })
    if (!out) this.deps.outlet().pass()
  }

  private remember({ sent, applied }: Candidate): void {
    if (sent) this.work.noteSent(sent)
    if (applied) this.work.noteApplied(applied)
  }

  private say(problems: readonly Problem[]): void {
    const outlet = this.deps.outlet()
    for (const problem of problems)
      if (!problem.nodeId || outlet.has(problem.nodeId)) outlet.problem(problem)
  }
}
