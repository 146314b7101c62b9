// Shows a collaborator's batch: in the window's feed, in Live's status line, and as a flash on what it
// changed.
import { flashTargets, limitLines, reportedChanges, summarizeChanges } from '@vantoro/core'
import type { BatchMessage, DocChange } from '@vantoro/core'
import { BurstWatch } from '../context/index.ts'
import type { SyncContext } from '../context/index.ts'
import type { Activity } from './options.ts'

const LINES_SHOWN = 2
/** An older batch is part of a catch-up. */
const FLASH_MAX_AGE_MS = 60_000
/** A knob that moves by less was set right by an app, as another Live holds the value a little differently. */
const HAND_MOVES = 0.002

function isCorrection(change: DocChange): boolean {
  if (change.kind !== 'set' || !change.key.includes(':')) return false
  const { value, prev } = change
  if (typeof value !== 'number' || typeof prev !== 'number') return false
  return Math.abs(value - prev) < HAND_MOVES * Math.max(1, Math.abs(prev))
}

type Context = Pick<SyncContext, 'client' | 'clock' | 'switches' | 'notify' | 'flash'>

export class ActivityReporter {
  private readonly ctx: Context
  private readonly emit: (activity: Activity) => void
  private readonly told: BurstWatch

  constructor(ctx: Context, emit: (activity: Activity) => void) {
    this.ctx = ctx
    this.emit = emit
    this.told = new BurstWatch({ now: () => ctx.clock.monotonic() })
  }

  report(changes: readonly DocChange[], { actor, at }: BatchMessage): void {
    const { ctx } = this
    const { doc } = ctx.client
    const { name, color, peer = '' } = actor
    const shown = this.shown(changes)
    const items = summarizeChanges(doc, shown)
    if (items.length > 0) {
      const texts = items.map(({ text }) => text)
      this.emit({ actor: name, color, items, lines: limitLines(texts, LINES_SHOWN) })
      const fresh = this.told.fresh(`${peer}|${name}`, items)
      const news = items.find(({ subject }) => fresh.has(subject))
      if (news) ctx.notify(`${name} ${news.text}`, true)
    }
    if (shown.length > 0 && Math.abs(ctx.clock.now() - at) < FLASH_MAX_AGE_MS) {
      ctx.flash({ name, color }, flashTargets(doc, shown))
    }
  }

  /** Not what this Live keeps to itself. */
  private shown(changes: readonly DocChange[]): DocChange[] {
    const { client, switches } = this.ctx
    return reportedChanges(client.doc, changes).filter((change) => {
      if (isCorrection(change)) return false
      const type = change.kind === 'set' && client.doc.get(change.id)?.type
      return !type || !switches.held(type, change.key)
    })
  }
}
