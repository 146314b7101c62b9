// Puts the values that Live reports of one node through the rules, and acts on each outcome.
import { isMaxMapKey } from '@vantoro/core'
import type { Props } from '@vantoro/core'
import type { LiveWrite } from '../../context/index.ts'
import { isMaxClass } from '../../live/index.ts'
import type { CaptureScope } from '../scope.ts'
import { apiInsideKey, isInsideKey } from './key-families.ts'
import type { Report, ReportedValue } from './report.ts'
import { createRules } from './rules.ts'
import type { Outcome, Rule, Trackers } from './rules.ts'

export interface Verdict {
  /** The person's edits. */
  change: Props
  mineFirst: Props
  /** The keys of `change` that lie inside a device whose contents a conflict previews. */
  inside: string[]
}

export class Judge {
  private readonly scope: CaptureScope
  private readonly trackers: Trackers
  private readonly rules: readonly Rule[]
  /** By device: the inside keys seen since its load mark last moved. */
  private readonly insideSeen = new Map<string, { mark: number; keys: Set<string> }>()

  constructor(scope: CaptureScope, trackers: Trackers) {
    this.scope = scope
    this.trackers = trackers
    this.rules = createRules(scope, trackers)
  }

  judge(report: Report, values: Props): Verdict {
    const { node } = report
    const verdict: Verdict = { change: {}, mineFirst: {}, inside: [] }
    let givesBack = false
    for (const [key, value] of Object.entries(values)) {
      const isInside = node.type === 'device' && isInsideKey(key)
      // Before the rules: a sight counts even when one of them leaves the key out.
      const firstInside = isInside && this.insideFirst(node.id, key)
      const reported = { key, value, session: node.props[key], firstInside }
      const outcome = this.decide(reported, report)
      if (outcome === 'share') {
        verdict.change[key] = value
        if (isInside && report.previewed()) verdict.inside.push(key)
        if (report.fromSession) this.logCloseCall(reported, report)
      } else if (outcome === 'mineFirst') verdict.mineFirst[key] = value
      else if (outcome === 'mark') this.scope.reconcile.dirty(node.id)
      else if (outcome === 'giveBack') givesBack = true
      else if (outcome === 'giveBackIfSet') givesBack ||= reported.session !== undefined
    }
    if (givesBack) this.scope.giveBack(node.id)
    return verdict
  }

  /** Live's echo of inside values that the session wrote is no first sight. */
  noteWroteInside(writes: readonly LiveWrite[]): void {
    for (const { docId, keys, loads } of writes) {
      if (loads) continue
      for (const key of keys) if (isInsideKey(key)) this.insideFirst(docId, key)
    }
  }

  forget(docId: string): void {
    this.insideSeen.delete(docId)
  }

  private decide(value: ReportedValue, report: Report): Outcome | undefined {
    const { id, type } = report.node
    for (const { name, on, when, effect, log, outcome } of this.rules) {
      if ((on && !on.includes(type)) || !when(value, report)) continue
      effect?.(value, report)
      if (log) this.scope.ctx.log[log[0]](log[1], { node: id, key: value.key, rule: name })
      const decided = typeof outcome === 'function' ? outcome(value, report) : outcome
      if (decided) return decided
    }
    return undefined
  }

  private insideFirst(docId: string, key: string): boolean {
    const mark = this.scope.managers.presets.records.loadMarkOf(docId)
    let seen = this.insideSeen.get(docId)
    if (seen?.mark !== mark) this.insideSeen.set(docId, (seen = { mark, keys: new Set() }))
    if (seen.keys.has(key)) return false
    seen.keys.add(key)
    return !apiInsideKey(key)
  }

  /** Edits that Live might have made itself: the log keeps the clocks that spoke for the person. */
  private logCloseCall({ key, session }: ReportedValue, { node }: Report): void {
    const { log, personAgo } = this.scope.ctx
    const { reads, patches } = this.trackers
    const madeAgo = reads.madeAgo(node.id)
    const say = (message: string): void =>
      log.debug(message, { node: node.id, key, madeAgo, personAgo: personAgo() })
    if (key === 'warps') {
      say("new warp markers of a clip this Live made from the session: the person's")
    } else if (isMaxMapKey(key) && session === undefined) {
      say("a Map target of a Max device this Live made from the session is taken for the person's")
    } else if (
      isMaxClass(node.props.className) &&
      key.startsWith('p:') &&
      madeAgo <= patches.loadMs
    ) {
      say("a knob of a Max device this Live made a moment ago is taken for the person's")
    }
  }
}
