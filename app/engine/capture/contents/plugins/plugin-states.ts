// The sounds of plug-ins, on tracks and inside racks. A facade: the ledger records what each plug-in
// holds, the judge decides who caused a change, the planner decides what to load, and the export shares
// a state.
import { join } from 'node:path'
import type { DocNode } from '@vantoro/core'
import { innerPlugins, innerSlot, isViewer, textProp } from '../../../context/index.ts'
import type {
  InnerPluginPlan,
  PluginPlan,
  PluginStateManager,
  SoundVerdict,
} from '../../../context/index.ts'
import { livePluginStateReady } from '../../../live/index.ts'
import type { LiveNode } from '../../../live/index.ts'
import type { LocalCopies, ManagerContext, SessionFiles } from '../manager-parts.ts'
import { ShareCopies } from '../share-copies.ts'
import { Motions } from './knob-motions.ts'
import { KnobRecords } from './knob-records.ts'
import { RackLoads } from './rack-loads.ts'
import { SoundJudge } from './sound-judge.ts'
import { KEEP_MS, StateBackups } from './state-backups.ts'
import { StateExport } from './state-export.ts'
import { StateLedger } from './state-ledger.ts'
import { StatePlanner } from './state-planner.ts'
import { timingsOf } from './timings.ts'
import type { PluginStatesOptions } from './timings.ts'

export class PluginStates implements PluginStateManager {
  readonly settleMs: number
  readonly uploadRetryMs: number
  readonly knobs: KnobRecords
  readonly motions: Motions
  readonly inner: RackLoads
  private readonly ctx: ManagerContext
  private readonly sharesFiles: boolean
  private readonly out: ShareCopies
  private readonly ledger: StateLedger
  private readonly backups: StateBackups
  private readonly judging: SoundJudge
  private readonly planner: StatePlanner
  private readonly exports: StateExport
  private gate: ((slot: string, sha: string) => boolean) | undefined

  constructor(
    ctx: ManagerContext,
    files: SessionFiles | undefined,
    samples: LocalCopies,
    dir: string,
    options: PluginStatesOptions = {},
  ) {
    const timings = timingsOf(options)
    const folder = join(dir, 'pluginstate')
    this.ctx = ctx
    this.sharesFiles = files !== undefined
    this.settleMs = timings.settleMs
    this.uploadRetryMs = timings.uploadRetryMs
    this.out = new ShareCopies(ctx, join(folder, 'out'))
    this.ledger = new StateLedger(ctx, folder)
    this.backups = new StateBackups(ctx, join(folder, 'backups'))
    this.knobs = new KnobRecords(ctx.clock, this.ledger)
    this.motions = new Motions(ctx.clock)
    this.inner = new RackLoads(ctx.clock, (rackId) => this.forgetInner(rackId))
    this.judging = new SoundJudge(ctx.clock, timings, this.knobs)
    this.exports = new StateExport(ctx, files, this.out, timings.retryMs)
    this.planner = new StatePlanner({
      ctx,
      samples,
      ledger: this.ledger,
      knobs: this.knobs,
      backups: this.backups,
      derivedCheckMs: timings.derivedCheckMs,
      allowedBy: (id, sha) => this.allowedBy(id, sha),
    })
    this.tidy()
  }

  get available(): boolean {
    return this.sharesFiles && livePluginStateReady(this.ctx.bridge.welcome)
  }

  wants({ type, props }: LiveNode): boolean {
    const hasState = type === 'device' && typeof props._pstate === 'string'
    return hasState && this.available && !isViewer(this.ctx)
  }

  // ---- lifecycle ----

  attach(room: string, instance: string | null | undefined): void {
    this.ledger.attach(room, instance)
  }

  prune(exists: (docId: string) => boolean): void {
    const gone = Array.from(this.ledger.slots()).filter((slot) => !exists(slot.split('#', 1)[0]!))
    for (const slot of gone) this.forget(slot)
  }

  flush(): Promise<void> {
    return this.ledger.flush()
  }

  forget(slot: string): void {
    if (!slot.includes('#')) this.forgetInner(slot)
    for (const part of this.slotKeepers()) part.forget(slot)
  }

  private forgetInner(rackId: string): void {
    const prefix = innerSlot(rackId, '')
    const slots = [...this.ledger.slots(), ...this.judging.slots(), ...this.planner.slots()]
    for (const slot of slots) if (slot.startsWith(prefix)) this.forget(slot)
  }

  reset(): void {
    for (const part of this.slotKeepers()) part.reset()
  }

  private slotKeepers(): { forget(slot: string): void; reset(): void }[] {
    return [this.ledger, this.knobs, this.inner, this.judging, this.planner]
  }

  tidy(): void {
    this.backups.tidy()
    void this.out.tidy(KEEP_MS)
  }

  stop(): Promise<void> {
    this.exports.stop()
    return this.flush()
  }

  // ---- what each plug-in holds ----

  knownOf(slot: string): string | undefined {
    return this.ledger.knownOf(slot)
  }

  noteKnown(slot: string, word: string): void {
    this.ledger.update(slot, { known: word, knownAt: this.ctx.clock.monotonic() })
  }

  appliedOf(slot: string): string | undefined {
    return this.ledger.appliedOf(slot)
  }

  appliedWordOf(slot: string): string | undefined {
    return this.ledger.get(slot).appliedWord
  }

  rootOf(slot: string): string | undefined {
    return this.ledger.get(slot).root
  }

  noteApplied(slot: string, sha: string, word?: string, base?: string | null, at?: number): void {
    const known =
      word === undefined ? {} : { known: word, knownAt: at ?? this.ctx.clock.monotonic() }
    this.ledger.update(slot, { applied: sha, root: base ?? sha, appliedWord: word, ...known })
    this.planner.noteApplied(slot)
  }

  retake(slot: string, sha: string): boolean {
    if (this.appliedOf(slot) !== sha) return false
    this.ledger.update(slot, { applied: undefined })
    return true
  }

  noteAuthored(slot: string, sha: string, { lent = false } = {}): void {
    this.ledger.update(slot, { authored: sha, lent: lent ? sha : undefined })
  }

  authoredOf(slot: string): string | undefined {
    return this.ledger.get(slot).authored
  }

  lentOf(slot: string): string | undefined {
    return this.ledger.get(slot).lent
  }

  ownDoing(slot: string, sha: string): boolean {
    return this.authoredOf(slot) === sha && this.lentOf(slot) !== sha
  }

  baseFor(slot: string, currentSha: string): string | null {
    const { applied, root } = this.ledger.get(slot)
    return applied === currentSha && this.knobs.knobsAlone(slot) ? (root ?? currentSha) : null
  }

  // ---- sharing ----

  prepare(...args: Parameters<StateExport['prepare']>): ReturnType<StateExport['prepare']> {
    return this.exports.prepare(...args)
  }

  judge(slot: string, attended: boolean, word: string, isIdle?: boolean): SoundVerdict {
    return this.judging.judge(slot, attended, word, isIdle)
  }

  paused(slot: string): boolean {
    return this.judging.paused(slot)
  }

  noteShared(slot: string): void {
    this.judging.stamp(slot, 'sharedAt')
  }

  shareDelay(slot: string): number {
    return this.judging.shareDelay(slot)
  }

  // ---- loading ----

  setGate(gate: ((slot: string, sha: string) => boolean) | undefined): void {
    this.gate = gate
  }

  allowedBy(slot: string, sha: string): boolean {
    return this.gate?.(slot, sha) ?? true
  }

  plan(node: DocNode, live: LiveNode | undefined): PluginPlan | undefined {
    return node.type === 'device' && live && this.available
      ? this.planner.plan(node, live)
      : undefined
  }

  planInner(node: DocNode, live: LiveNode | undefined): InnerPluginPlan[] {
    const sig = textProp(live, '_nsig')
    if (node.type !== 'device' || !sig || !this.available || this.inner.innerRemade(node.id))
      return []
    return innerPlugins(live).flatMap((plugin) => {
      const plan = this.planner.planInner(node, sig, plugin)
      return plan ? [{ path: plugin.path, plan }] : []
    })
  }

  noteSetting(slot: string): void {
    this.judging.stamp(slot, 'settingAt')
  }

  noteSettingOver(slot: string): void {
    this.judging.noteSettingOver(slot)
  }

  noteSet(slot: string): void {
    this.judging.stamp(slot, 'setAt')
    this.knobs.forgetKnobsHeld(slot)
  }

  setLately(slot: string, ms: number): boolean {
    return this.judging.setLately(slot, ms)
  }

  settingOrSetLately(slot: string, ms: number): boolean {
    return this.judging.settingOrSetLately(slot, ms)
  }

  noteFailed(slot: string, sha: string, word: string | undefined): void {
    this.planner.noteFailed(slot, sha, word)
  }

  forgetFailed(slot: string): void {
    this.planner.forgetFailed(slot)
  }

  noteDerived(slot: string, sha: string, base: string): void {
    this.planner.noteDerived(slot, sha, base)
  }

  derivedWait(slot: string): number {
    return this.planner.derivedWait(slot)
  }

  leftWait(slot: string): number {
    return this.planner.leftWait(slot)
  }
}
