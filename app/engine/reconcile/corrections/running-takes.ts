// While the person records, others may insert or delete time. Live stays as it is until the take is whole, which then goes
// where it would be if it had been there before: cut by time inside it, and moved by time in front of it.
import { copyOps, cutOps, deriveId, laneWinners, partsInTime, takeLaneMove } from '@vantoro/core'
import type { Clock, DocChange, DocNode, DocOp, Props, TimePart, TimeStep } from '@vantoro/core'
import { SAME_BEAT, latestSteps, isUnshared, textProp } from '../../context/index.ts'
import type { ChangedTime, SyncContext } from '../../context/index.ts'
import type { TakeMove } from '../clashes/take-clashes.ts'
import { liveOf } from '../lookups.ts'

type Context = Pick<SyncContext, 'client' | 'ids' | 'shadow'>

interface Take {
  /** Where it began. */
  start: number
  /** How others have moved time since. */
  times: ChangedTime[]
}

interface Options {
  /** Counts to the step that made the take, whatever the person has done since. */
  submitFor(take: string, ops: readonly DocOp[]): void
  moved(move: TakeMove): void
}

export class RunningTakes {
  private readonly ctx: Context
  private readonly clock: Clock
  private readonly options: Options
  /** By document id: those beside which others have moved something, until the session has their sound. */
  private readonly takes = new Map<string, Take>()

  constructor(ctx: Context, clock: Clock, options: Options) {
    this.ctx = ctx
    this.clock = clock
    this.options = options
  }

  /** Whether others have moved something since, and Live still records. */
  get anyBehind(): boolean {
    return this.takes.keys().some((id) => this.isRunning(id))
  }

  /** Others have moved time, or clips. */
  noteMoved(time: ChangedTime): void {
    const { ids, shadow } = this.ctx
    for (const { id, props } of shadow.exceptNotes()) {
      if (props._recording !== true || props.view !== 'arrangement') continue
      const docId = ids.toDoc(id)
      if (!this.takes.has(docId)) this.takes.set(docId, { start: Number(props.start), times: [] })
    }
    if (time.steps.length === 0) return
    for (const { times } of this.takes.values()) {
      const last = times.at(-1)
      if (last && isTakenBack(last, time)) times.pop()
      else times.push(time)
    }
  }

  /** The take has its length, or the session its file. */
  noteOwn(changes: readonly DocChange[]): void {
    if (this.takes.size === 0) return
    const ids = new Set(changes.flatMap((change) => (change.kind === 'set' ? change.id : [])))
    for (const id of ids) if (this.takes.has(id)) this.clock.after(0, () => this.place(id))
  }

  private isRunning(id: string): boolean {
    return liveOf(this.ctx, id)?.props._recording === true
  }

  private place(id: string): void {
    const { ctx, takes } = this
    const { doc } = ctx.client
    const [clip, take] = [doc.get(id), takes.get(id)]
    if (!take || this.isRunning(id) || (clip && isUnshared(clip))) return
    takes.delete(id)
    if (!clip || take.times.length === 0) return
    const parts = partsOf(clip, take)
    const [first, ...others] = parts
    if (!first) return
    const left = parts.reduce((sum, { length }) => sum + length, 0)
    if (left < Number(clip.props.length) - SAME_BEAT) this.keepWhole(clip)
    const propsOf = ({ from: start, ...part }: TimePart): Props => ({ start, ...part })
    const pieces = others.map((part) => [deriveId(id, String(part.startMarker)), part] as const)
    for (const [piece, part] of pieces)
      this.options.submitFor(id, copyOps(doc, clip, piece, propsOf(part)))
    this.options.submitFor(id, [{ op: 'set', id, props: propsOf(first) }])
    this.cover([id, ...pieces.map(([piece]) => piece)])
  }

  /** Others have deleted bars into which the person sang: a take lane has that, too. */
  private keepWhole(clip: DocNode): void {
    const { doc } = this.ctx.client
    const track = clip.parent!
    const lane = `Take ${doc.children(track, 'take').length + 1}`
    const ops = takeLaneMove(doc, clip.id, lane) ?? []
    this.options.submitFor(
      clip.id,
      ops.filter(({ op }) => op !== 'delete'),
    )
    const name = textProp(doc.get(track), 'name') ?? ''
    this.options.moved({ track: name, lane, mine: true, isInDeletedTime: true })
  }

  /** What others have cut or moved under the take goes on behind it, as it does in Live. Its own clip comes first. */
  private cover(parts: readonly [string, ...string[]]): void {
    const { doc } = this.ctx.client
    const own = new Set(parts)
    for (const over of parts.flatMap((id) => doc.get(id) ?? []))
      for (const under of laneWinners(doc, over, own)) {
        const ops = cutOps(doc, under, over, deriveId(under.id, 'beside', over.id))
        this.options.submitFor(parts[0], ops)
      }
  }
}

function isTakenBack(time: ChangedTime, later: ChangedTime): boolean {
  const [steps, back] = [latestSteps(time.steps), latestSteps(later.steps)]
  const isBack = ({ from, by }: TimeStep, i: number): boolean =>
    Math.abs(from - back[i]!.from) < SAME_BEAT && Math.abs(by + back[i]!.by) < SAME_BEAT
  return steps.length === back.length && steps.every(isBack)
}

function partsOf(clip: DocNode, { start, times }: Take): TimePart[] {
  const { length, startMarker } = clip.props
  const whole = { from: start, length: Number(length), startMarker: Number(startMarker) }
  return times.reduce<TimePart[]>(
    (parts, time) => {
      const cut = parts.flatMap((part) => {
        const { from, ...place } = part
        const props = { ...clip.props, ...place, start: from }
        return partsInTime({ ...clip, props }, latestSteps(time.steps)) ?? part
      })
      // A take that lies in deleted time as a whole stays where that closed.
      return (cut.length > 0 ? cut : parts).map((part) => ({
        ...part,
        from: time.nearestTo(part.from),
      }))
    },
    [whole],
  )
}
