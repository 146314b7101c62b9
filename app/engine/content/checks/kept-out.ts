// A plug-in device whose sound needs what this computer lacks stays out of Live, where it would play a
// wrong sound. The planner asks; what the person puts back by hand stays.
import { contentPutBackMessage } from '../messages/index.ts'
import type { ContentEntry } from './entries.ts'
import type { ContentScope } from './options.ts'
import { summaryOn, unitOf } from './units.ts'
import type { ContentUnit } from './units.ts'

/** For so long a device that appears in Live may be the doing of a command planned before. */
const APP_MADE_MS = 15_000

interface Standing {
  out: boolean
  /** It was kept out, and is gone from Live. */
  gone: boolean
  putBack: boolean
  appMadeAt: number | undefined
}

export class KeptOut {
  private readonly scope: ContentScope
  private readonly standings = new WeakMap<ContentEntry, Standing>()

  constructor(scope: ContentScope) {
    this.scope = scope
  }

  keptOut(id: string): boolean {
    const { ctx, entries, loop, tool } = this.scope
    if (!loop.started) return false
    const entry = entries.get(id)
    const unit = entry ? undefined : unitOf(ctx.client.doc, id)
    const out = entry
      ? this.outOf(entry)
      : !!unit && this.mayGoOut(unit) && this.waitsForCheck(unit)
    return out && tool() !== undefined
  }

  madeByApp(id: string): void {
    const { ctx, entries, loop } = this.scope
    const entry = entries.get(id)
    if (!entry) return
    this.standingOf(entry).appMadeAt = ctx.clock.monotonic()
    loop.schedule(0)
  }

  outOf(entry: ContentEntry): boolean {
    const { unit, lacking, undecided } = entry
    if (!this.mayGoOut(unit) || this.standingOf(entry).putBack) return false
    return lacking || (undecided && !this.scope.entries.isLight(entry) && this.waitsForCheck(unit))
  }

  /** Once in every pass. */
  follow(entry: ContentEntry): void {
    const { ctx, entries, hooks } = this.scope
    // Until Live is paired, nothing in it is known, and what was there all along would seem put back.
    if (!ctx.status.ready) return
    const { unit } = entry
    const standing = this.standingOf(entry)
    const here = entries.inLive(unit)
    if (!entry.lacking)
      Object.assign(standing, { gone: false, putBack: false, appMadeAt: undefined })
    else if (here && !standing.putBack && this.mayGoOut(unit)) this.foundInLive(entry, standing)

    const out = this.outOf(entry)
    if (out && !here) standing.gone = true
    if (out === standing.out) return
    standing.out = out
    if (out)
      ctx.log.info("kept a plug-in out of this Live: what its sound needs isn't here", {
        device: unit.id,
      })
    hooks.allowed(unit.nodeId)
  }

  private foundInLive(entry: ContentEntry, standing: Standing): void {
    const { ctx, entries, hooks } = this.scope
    const { unit } = entry
    const fields = { device: unit.id }
    if (ctx.clock.monotonic() - (standing.appMadeAt ?? -Infinity) < APP_MADE_MS) {
      standing.appMadeAt = undefined
      standing.gone = false
      ctx.log.info(
        'a plug-in kept out of this Live was made there by a command planned before: taken out again',
        fields,
      )
      hooks.allowed(unit.nodeId)
    } else if (standing.gone) {
      standing.putBack = true
      entry.hold = 'hand'
      ctx.log.info('the person put back a plug-in Kestrin kept out of this Live: it stays', fields)
      const message = contentPutBackMessage(entries.where(unit), unit.name)
      ctx.problem({ nodeId: unit.nodeId, code: 'plugin_content_info', message })
    }
  }

  /** A plug-in inside a rack, and the author's own, are held off instead. */
  private mayGoOut(unit: ContentUnit): boolean {
    return !unit.place && !this.scope.entries.isAuthor(unit)
  }

  /** A state that is known to need libraries enters Live only after its first check. */
  private waitsForCheck(unit: ContentUnit): boolean {
    return !this.scope.entries.inLive(unit) && !!summaryOn(unit)?.libs.length
  }

  private standingOf(entry: ContentEntry): Standing {
    const standing = this.standings.get(entry) ?? {
      out: false,
      gone: false,
      putBack: false,
      appMadeAt: undefined,
    }
    this.standings.set(entry, standing)
    return standing
  }
}
