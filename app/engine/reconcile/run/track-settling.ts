// Two changes of a track that the planner delays: a name that Live may derive by itself, and a freeze,
// which takes Live long and is undone for every change inside the track.
import type { Clock, DocChange } from '@vantoro/core'
import { textProp } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import type { PlanDeps, PlanResult } from '../planner/index.ts'

const NAME_SETTLE_MS = 1500
const FREEZE_SETTLE_MS = 3000
const THAW_MAX = 3
export const THAW_WINDOW_MS = 600_000

type Context = Pick<SyncContext, 'client' | 'submit' | 'log'>
type Deps = Pick<
  PlanDeps,
  'nameSettles' | 'nameTried' | 'nameSettled' | 'nameBehind' | 'freezeWaits' | 'thawLimit'
>

export class TrackSettling {
  private readonly ctx: Context
  private readonly clock: Clock
  /** When the session's name was first seen to differ from Live's. */
  private readonly nameDiffers = new Map<string, { name: string; at: number; isTried?: true }>()
  private readonly namesBehind = new Map<string, string>()
  private readonly frozenAt = new Map<string, number>()
  private readonly thawedAt = new Map<string, number[]>()

  constructor(ctx: Context, clock: Clock) {
    this.ctx = ctx
    this.clock = clock
  }

  readonly planDeps: Deps = {
    nameSettles: (docId, name) => {
      const seen = this.nameDiffers.get(docId)
      if (seen?.name === name) return this.clock.monotonic() - seen.at < NAME_SETTLE_MS
      this.nameDiffers.set(docId, { name, at: this.clock.monotonic() })
      return true
    },
    nameTried: (docId) => {
      const seen = this.nameDiffers.get(docId)
      const isTried = seen?.isTried === true
      if (seen) seen.isTried = true
      return isTried
    },
    nameSettled: (docId) => void this.nameDiffers.delete(docId),
    nameBehind: (docId, name) => void this.namesBehind.set(docId, name),
    freezeWaits: (docId) => {
      const at = this.frozenAt.get(docId) ?? -Infinity
      if (this.clock.monotonic() - at < FREEZE_SETTLE_MS) return true
      this.frozenAt.delete(docId)
      return false
    },
    thawLimit: (docId) => this.recentThaws(docId).length >= THAW_MAX,
  }

  noteRemote(changes: readonly DocChange[]): void {
    for (const change of changes) {
      if (change.kind !== 'set' || change.key !== 'frozen') continue
      if (change.value === true) this.frozenAt.set(change.id, this.clock.monotonic())
      else this.frozenAt.delete(change.id)
    }
  }

  notePlan({ thawed }: PlanResult): void {
    for (const node of thawed) {
      const thaws = [...this.recentThaws(node), this.clock.monotonic()]
      this.thawedAt.set(node, thaws)
      if (thaws.length < THAW_MAX) continue
      this.ctx.log.warn(
        "a frozen track was unfrozen for the session's clips often in a short while: left frozen for now",
        { node, times: thaws.length, withinMs: THAW_WINDOW_MS },
      )
    }
    // A previewed version may put tracks elsewhere than everyone else has them: their names would be
    // corrected back and forth for ever.
    if (this.ctx.client.holds().length > 0) this.namesBehind.clear()
    for (const [id, name] of this.namesBehind) {
      const track = this.ctx.client.doc.get(id)
      if (textProp(track, 'nameOwn') === undefined || track?.props.name === name) continue
      this.ctx.submit({ op: 'set', id, props: { name } }, 'sync')
    }
    this.namesBehind.clear()
  }

  private recentThaws(docId: string): number[] {
    const now = this.clock.monotonic()
    return this.thawedAt.get(docId)?.filter((at) => now - at < THAW_WINDOW_MS) ?? []
  }
}
