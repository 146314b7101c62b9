// Audio clips that can't be in this Live, as the computer that has their file couldn't share it: the person
// is told once that takes long.
import { isFileRef, nodePath } from '@vantoro/core'
import type { Clock } from '@vantoro/core'
import { KeyedTimers } from '../../context/index.ts'
import type { Problem, SyncContext } from '../../context/index.ts'

/** A file gets its name in the session once its owner's computer has read it: within two looks. */
const LOOK_MS = 30_000

export class FilelessClips {
  private readonly ctx: Pick<SyncContext, 'client' | 'problem' | 'solved'>
  private readonly timers: KeyedTimers<string>
  /** By clip. Those of one track share a problem. */
  private readonly told = new Map<string, Problem>()

  constructor(ctx: FilelessClips['ctx'], clock: Clock) {
    this.ctx = ctx
    this.timers = new KeyedTimers(clock)
  }

  /** The clips that a plan left out for it. */
  notePlan(clips: ReadonlySet<string>): void {
    for (const [id, problem] of this.told) {
      if (this.lacksFile(id)) continue
      this.told.delete(id)
      const isLast = !this.told.values().some(({ message }) => message === problem.message)
      if (isLast) this.ctx.solved(problem)
    }
    for (const id of clips) {
      if (this.timers.has(id) || this.told.has(id)) continue
      this.look(id)
    }
  }

  /** A take has no file before it ends. Two looks count in which nobody records, however far apart: people hardly pause. */
  private look(id: string, isSecond = false): void {
    this.timers.set(id, LOOK_MS, () => {
      if (!this.lacksFile(id)) return
      if (this.mayBeRecording(id)) this.look(id, isSecond)
      else if (isSecond) this.tell(id)
      else this.look(id, true)
    })
  }

  /** Who records into a slot only seems to play. */
  private mayBeRecording(id: string): boolean {
    const { doc, peers } = this.ctx.client
    const isInSlot = doc.get(id)!.props.view === 'session'
    return peers.some(({ focus }) => focus?.recording || (isInSlot && focus?.playing))
  }

  private lacksFile(id: string): boolean {
    const clip = this.ctx.client.doc.get(id)
    return clip !== undefined && !isFileRef(clip.props.file)
  }

  private tell(id: string): void {
    const { doc } = this.ctx.client
    const track = doc.get(id)!.parent!
    const message = `${nodePath(doc, track)} isn't whole in your Live yet: an audio file couldn't be shared from the computer that has it.`
    const problem = { nodeId: track, code: 'file', message }
    this.told.set(id, problem)
    this.ctx.problem(problem)
  }
}
