// What follows when a plug-in is given the session's state or its knobs are written: the manager's
// records, the knobs once more, and the state once more when the plug-in didn't keep it.
import { nodePath, valuesEqual } from '@vantoro/core'
import type { Clock, DocNode } from '@vantoro/core'
import {
  KeyedTimers,
  baseOfSound,
  fileHash,
  innerPluginPlace,
  innerPlugins,
  innerSlot,
  soundNotSetMessage,
  soundTakenMessage,
  textProp,
  writesListedKnobs,
  writesOwnKnobs,
} from '../../context/index.ts'
import type {
  HasStatePlan,
  PluginPlan,
  PluginStateManager,
  SyncContext,
} from '../../context/index.ts'
import type { LiveNode } from '../../live/index.ts'
import type { DirtySet, Work } from '../dirty-set.ts'
import { increment, liveOf } from '../lookups.ts'
import { slotOf } from '../run/batches.ts'
import type { OutcomeOf } from './outcome.ts'

/** A plug-in may still be loading a state when the knobs behind it are written. */
const RESOUND_MS = 1500
const RETAKE_MS = 4000
const RETAKES_KEPT = 1024
/** A full disk, for one, may have room again. Each further wait is twice as long. */
const FAILED_MS = 60_000

type Context = Pick<
  SyncContext,
  'client' | 'shadow' | 'ids' | 'log' | 'problem' | 'building' | 'capture'
>

export class PluginSounds {
  private readonly ctx: Context
  private readonly clock: Clock
  private readonly dirty: DirtySet
  private readonly plugins: PluginStateManager
  /** Devices whose knobs are to be written again. */
  private readonly resoundDue = new Set<string>()
  private readonly retaken = new Set<string>()
  private readonly checks: KeyedTimers
  /** By slot. */
  private readonly retries: KeyedTimers
  /** By slot: how often in a row its sound could not be set. */
  private readonly failures = new Map<string, number>()

  constructor(ctx: Context, clock: Clock, dirty: DirtySet, plugins: PluginStateManager) {
    this.ctx = ctx
    this.clock = clock
    this.dirty = dirty
    this.plugins = plugins
    this.checks = new KeyedTimers(clock)
    this.retries = new KeyedTimers(clock)
  }

  // ---- for the planner ----

  plan(node: DocNode, live: LiveNode): Exclude<PluginPlan, HasStatePlan> | undefined {
    const plan = this.plugins.plan(node, live)
    if (plan?.kind !== 'has') {
      if (!plan) this.planAgainIn(node.id, this.plugins.leftWait(node.id))
      return plan
    }
    this.plugins.noteDerived(node.id, plan.sha, plan.base)
    this.planAgainIn(node.id, plan.again)
    this.ctx.log.info(
      "a plug-in holds the sound the session's was made from by knob turns alone: nothing set",
      { node: node.id },
    )
    return undefined
  }

  isResoundDue(docId: string): boolean {
    return this.resoundDue.has(docId)
  }

  /** Only a plan that went through uses a rewrite up. */
  notePlan({ ids }: Work, held: ReadonlySet<string>): void {
    for (const id of this.resoundDue) if (ids.has(id) && !held.has(id)) this.resoundDue.delete(id)
  }

  // ---- results ----

  afterKnobs({ cmd: { id, props, preset }, docId, before }: OutcomeOf<'set'>): void {
    const { plugins } = this
    const [own, listed] = [writesOwnKnobs(props), writesListedKnobs(props)]
    const followsLoad = (slot: string): boolean =>
      this.ctx.building() || plugins.settingOrSetLately(slot, 3 * RESOUND_MS)
    if (own || (listed && !followsLoad(docId))) plugins.knobs.noteKnobsSet(docId)
    if (own) plugins.knobs.noteKnobsHeld(docId, props)
    if (listed) plugins.knobs.noteKnobsAnswered(docId)
    const live = this.ctx.shadow.get(id)
    // After a load, all that the rack has is written once more.
    const turned = Object.keys(props).filter((key) => !valuesEqual(props[key], before?.props[key]))
    const paths = new Set(turned.map((key) => key.split(':')[2]))
    for (const { path } of innerPlugins(live)) {
      const slot = innerSlot(docId, path)
      if (paths.has(path) && !followsLoad(slot)) plugins.knobs.noteKnobsSet(slot)
    }
    // A state that the knobs gave it, left unjudged, would keep every later sound of the session's out.
    if (!live || preset !== undefined) return
    for (const key of ['_pstate', '_np']) {
      const told = live.props[key]
      if (told !== undefined && !valuesEqual(told, before?.props[key]))
        this.ctx.capture.soundTold(live, { [key]: told })
    }
  }

  afterSound(outcome: OutcomeOf<'pstate'>): void {
    const { ctx, plugins } = this
    const { cmd, docId, loads, node, result } = outcome
    if (loads === undefined) return
    const slot = slotOf(docId, cmd)
    const live = ctx.shadow.get(cmd.id)
    const inner = innerPlugins(live).find(({ path }) => path === cmd.inner)
    const device = node ? nodePath(ctx.client.doc, docId) : 'A plug-in'
    const place = cmd.inner === undefined ? device : innerPluginPlace(device, inner?.name)
    plugins.noteSettingOver(slot)
    this.retries.cancel(slot)
    if (result.ok) {
      this.failures.delete(slot)
      return this.stateSet(outcome, loads, place)
    }

    const { code, error } = result
    plugins.noteFailed(slot, loads, slot === docId ? textProp(live, '_pstate') : inner?.value)
    ctx.log.warn("a plug-in's sound could not be set", { node: docId, code, error })
    if (outcome.forFolder) return
    const failures = increment(this.failures, slot)
    this.retries.set(slot, FAILED_MS * 2 ** (failures - 1), () => {
      plugins.forgetFailed(slot)
      if (!this.replan(docId)) this.failures.delete(slot)
    })
    if (failures > 1) return
    const message = soundNotSetMessage(place, error ?? 'Live refused')
    ctx.problem({ nodeId: docId, code: 'plugin_state', message })
  }

  private stateSet(outcome: OutcomeOf<'pstate'>, sha: string, place: string): void {
    const { ctx, plugins } = this
    const { cmd, docId, node } = outcome
    const { same, pstate, backup } = outcome.result
    const slot = slotOf(docId, cmd)
    const whole = slot === docId
    const first = plugins.appliedOf(slot) === undefined
    plugins.noteApplied(slot, sha, pstate, whole ? baseOfSound(node?.props.pluginBase, sha) : null)
    if (!same) plugins.noteSet(slot)
    plugins.knobs.forgetKnobsHeld(slot)
    const said = same ? "a plug-in had the session's sound already" : "set a plug-in's sound"
    ctx.log.info(said, { node: docId, backup })
    if (backup) plugins.tidy()
    if (backup && first) {
      const { doc, confirmedDoc } = ctx.client
      const [isHere, isShared] = [doc, confirmedDoc].map((one) =>
        Object.values(one.get(docId)?.props ?? {}).some((value) => fileHash(value) === sha),
      )
      const message = soundTakenMessage(place, backup, isHere && !isShared)
      ctx.problem({ nodeId: docId, code: 'plugin_state_taken', message })
    }
    if (same) return
    this.clock.after(RESOUND_MS, () => {
      if (this.replan(docId)) this.resoundDue.add(docId)
    })
    if (whole && node && pstate !== undefined) this.retakeSoon(node, sha, pstate)
  }

  /** Some plug-ins take a state whole only the second time. */
  private retakeSoon(device: DocNode, sha: string, said: string): void {
    const { ctx, plugins } = this
    const { id } = device
    const wanted = textProp(device, 'pluginSig')
    const key = `${id}:${sha}`
    if (wanted === undefined || wanted === said || this.retaken.has(key)) return
    if (this.retaken.size >= RETAKES_KEPT) this.retaken.clear()
    this.retaken.add(key)
    this.clock.after(RETAKE_MS, () => {
      const { pluginState, pluginSig } = ctx.client.doc.get(id)?.props ?? {}
      if (fileHash(pluginState) !== sha || pluginSig !== wanted) return
      if (liveOf(ctx, id)?.props._pstate !== said || plugins.knobs.knobEditedSince(id)) return
      if (!plugins.retake(id, sha)) return
      ctx.log.info(
        "gave a plug-in the session's sound once more: it said another state after it was set",
        { node: id },
      )
      this.replan(id)
    })
  }

  private planAgainIn(docId: string, ms: number): void {
    if (ms <= 0) return
    this.checks.set(docId, ms, () => {
      if (this.replan(docId)) this.planAgainIn(docId, this.plugins.derivedWait(docId))
    })
  }

  private replan(docId: string): boolean {
    if (!this.ctx.client.doc.has(docId)) return false
    this.dirty.mark(docId)
    this.dirty.soon()
    return true
  }
}
