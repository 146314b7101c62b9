// Shows a collaborator's batch: in the window's feed, in Live's status line, and as a flash on what it
// changed.
import { flashTargets, isNestedSoundKey, limitLines, summarizeChanges } from '@vantoro/core'
import type { BatchMessage, DocChange } from '@vantoro/core'
import { BurstWatch } from '../context/index.ts'
import type { SyncContext } from '../context/index.ts'
import type { Activity } from './options.ts'

const LINES_SHOWN = 2
/** An older batch is part of a catch-up. */
const FLASH_MAX_AGE_MS = 60_000
const HEAL_KEYS = ['preset', 'presetFiles', 'presetSig']
/** What follows a new device once its maker's Live has written it to a file. */
const FOLLOWING_KEYS = new Set(
  HEAL_KEYS.concat(
    'pluginState',
    'pluginId',
    'pluginSig',
    'pluginBase',
    'pcontent',
    'blob',
    'blobSig',
  ),
)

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
      if (news) ctx.notify(`${name} ${news.text}`)
    }
    if (shown.length > 0 && Math.abs(ctx.clock.now() - at) < FLASH_MAX_AGE_MS) {
      ctx.flash({ name, color }, flashTargets(doc, shown))
    }
  }

  /** Not what this Live keeps to itself, and not the first or the healed contents, which are nobody's edit. */
  private shown(changes: readonly DocChange[]): DocChange[] {
    const { client, switches } = this.ctx
    const healed = new Set(
      changes.flatMap((change) =>
        change.kind === 'set' && change.key === 'presetSig' ? change.id : [],
      ),
    )
    return changes.filter((change) => {
      if (change.kind !== 'set') return true
      const follows = FOLLOWING_KEYS.has(change.key) || isNestedSoundKey(change.key)
      if (follows && change.prev === undefined) return false
      if (healed.has(change.id) && HEAL_KEYS.includes(change.key)) return false
      const type = client.doc.get(change.id)?.type
      return type === undefined || !switches.held(type, change.key)
    })
  }
}
