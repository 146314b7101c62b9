// Decides whether this Live must fetch, load, wait for or skip the session's state of a plug-in.
import { innerPluginId, isFileRef, nestedSoundKey } from '@vantoro/core'
import type { DocNode, FileRef } from '@vantoro/core'
import {
  baseOfSound,
  deviceName,
  fileHash,
  fileStanding,
  innerSlot,
  isViewer,
  pluginIdOfValue,
  textProp,
} from '../../../context/index.ts'
import type {
  ApplyStatePlan,
  InnerPlugin,
  InnerPluginPlan,
  PluginPlan,
} from '../../../context/index.ts'
import type { LiveNode } from '../../../live/index.ts'
import type { LocalCopies, ManagerContext } from '../manager-parts.ts'
import type { KnobRecords } from './knob-records.ts'
import { NEVER, SlotMap } from './slot-map.ts'
import type { StateBackups } from './state-backups.ts'
import type { StateLedger } from './state-ledger.ts'

/** A state isn't set again this soon after the person turned a knob. */
const KNOB_QUIET_MS = 8000
const LEFT_HANDS_MS = 2000
/** A plan that was put off is made this much after its time, not just before. */
const MARGIN_MS = 250

interface PlanFacts {
  /** The last load of that state failed while Live said that word. */
  failed: { sha: string; word: string | undefined }
  /** The state was taken as held, because knob turns alone should have led to it. */
  derived: { sha: string; at: number }
  /** When knob values that the session dropped may be cleared by setting the state again. */
  leftUntil: number
}

export interface PlannerParts {
  ctx: ManagerContext
  samples: LocalCopies
  ledger: StateLedger
  knobs: KnobRecords
  backups: StateBackups
  derivedCheckMs: number
  allowedBy: (id: string, sha: string) => boolean
}

export class StatePlanner {
  private readonly parts: PlannerParts
  private readonly facts = new SlotMap<PlanFacts>()
  /** Slots and states for which knob turns didn't lead to the state after all. */
  private readonly notDerived = new Set<string>()

  constructor(parts: PlannerParts) {
    this.parts = parts
  }

  plan(node: DocNode, live: LiveNode): PluginPlan | undefined {
    const { ledger, knobs, derivedCheckMs, allowedBy } = this.parts
    const { id, props } = node
    const ref = props.pluginState
    if (live.props._pmissing === true || !isFileRef(ref)) return undefined
    const sha = ref.sha256
    const word = textProp(live, '_pstate')
    const taken = ledger.get(id).applied === sha
    const knobsLeft = this.knobsLeft(node, live, taken)
    const setAgain = taken && knobsLeft
    if (taken && !this.derivationFailed(node, sha, word) && !setAgain) return undefined

    if (word !== undefined) {
      if (word === props.pluginSig && !setAgain) {
        // Else the state would be set again, to clear knob values that the session dropped.
        if (knobs.lastWrite(id) && !knobs.holdsKnobsLeft(id, props))
          this.noteReached(id, sha, word, baseOfSound(props.pluginBase, sha) ?? sha)
        return undefined
      }
      const base = knobsLeft ? null : this.heldBase(node, sha)
      if (base) return { kind: 'has', sha, base, again: derivedCheckMs + MARGIN_MS }
      if (this.changedHere(id, word)) return { kind: 'wait' }
    }
    if (this.failedAt(id, sha, word)) return undefined
    const path = this.parts.samples.cachedPath(ref)
    if (!path) return { kind: 'need', ref }
    if (!allowedBy(id, sha)) return undefined
    return this.load(id, ref, path, textProp(node, 'pluginId') ?? '', deviceName(live, 'plug-in'))
  }

  planInner(node: DocNode, sig: string, plugin: InnerPlugin): InnerPluginPlan['plan'] | undefined {
    const { path, value, missing, name } = plugin
    if (missing || (value === undefined && missing === undefined)) return undefined
    const slot = innerSlot(node.id, path)
    const ref = node.props[nestedSoundKey(sig, path, 's')]
    const sessionWord = textProp(node, nestedSoundKey(sig, path, 'v'))
    const session = { file: fileHash(ref), word: sessionWord }
    if (!isFileRef(ref)) return undefined
    if (value !== undefined && value === sessionWord) this.noteReached(slot, ref.sha256, value)
    if (!fileStanding(this.parts.ledger, slot, value, session).behind) return undefined
    if (!this.parts.allowedBy(innerPluginId(node.id, path) ?? slot, ref.sha256)) return undefined
    if (this.changedHere(slot, value)) return { kind: 'wait' }
    if (this.failedAt(slot, ref.sha256, value)) return undefined
    const cached = this.parts.samples.cachedPath(ref)
    if (!cached) return { kind: 'need', ref }
    return this.load(slot, ref, cached, pluginIdOfValue(sessionWord ?? ''), name || 'plug-in')
  }

  /** The plug-in has come to the session's state by itself. It must not be loaded when knobs are turned. */
  private noteReached(slot: string, sha: string, word: string, root = sha): void {
    if (this.parts.ledger.appliedOf(slot) === sha) return
    this.parts.ledger.update(slot, { applied: sha, root, appliedWord: word })
    this.noteApplied(slot)
  }

  private load(
    slot: string,
    ref: FileRef,
    path: string,
    uid: string,
    name: string,
  ): ApplyStatePlan {
    const first = this.parts.ledger.get(slot).applied === undefined
    return {
      kind: 'apply',
      path,
      uid,
      sha: ref.sha256,
      backup: this.parts.backups.nextPath(name, first),
    }
  }

  /** Live holds a change that isn't shared yet. A viewer's never will be. */
  private changedHere(slot: string, word: string | undefined): boolean {
    const { known } = this.parts.ledger.get(slot)
    return known !== undefined && word !== known && !isViewer(this.parts.ctx)
  }

  private failedAt(slot: string, sha: string, word: string | undefined): boolean {
    const failed = this.facts.get(slot)?.failed
    return failed?.sha === sha && failed.word === word
  }

  /** The state from which the session's was made by knob turns alone, if the plug-in holds it. */
  private heldBase({ id, props }: DocNode, sha: string): string | null {
    const base = baseOfSound(props.pluginBase, sha)
    const { applied, root } = this.parts.ledger.get(id)
    return (base === applied || base === root) && !this.notDerived.has(`${id} ${sha}`) ? base : null
  }

  /** Whether the device holds knob values that the session dropped, and the person has let go of it. */
  private knobsLeft({ id, props }: DocNode, live: LiveNode, noteWait: boolean): boolean {
    const { knobs, ctx } = this.parts
    if (!knobs.holdsKnobsLeft(id, props)) return false
    const now = ctx.clock.monotonic()
    let until = knobs.editedAt(id) + KNOB_QUIET_MS
    if (until <= now && live.props._pedit === true) until = now + LEFT_HANDS_MS
    if (until <= now) delete this.facts.get(id)?.leftUntil
    else if (noteWait) this.facts.of(id).leftUntil = until
    return until <= now
  }

  leftWait(slot: string): number {
    const wait = (this.facts.get(slot)?.leftUntil ?? NEVER) - this.parts.ctx.clock.monotonic()
    return wait > 0 ? wait + MARGIN_MS : 0
  }

  noteDerived(slot: string, sha: string, base: string): void {
    this.parts.ledger.update(slot, { applied: sha, root: base })
    this.noteApplied(slot)
    this.facts.of(slot).derived = { sha, at: this.parts.ctx.clock.monotonic() }
  }

  derivedWait(slot: string): number {
    const derived = this.facts.get(slot)?.derived
    return derived ? Math.max(0, this.untilCheck(slot, derived.at)) + MARGIN_MS : 0
  }

  private untilCheck(slot: string, derivedAt: number): number {
    const { knobs, ctx, derivedCheckMs } = this.parts
    const due = Math.max(derivedAt + derivedCheckMs, knobs.editedAt(slot) + KNOB_QUIET_MS)
    return due - ctx.clock.monotonic()
  }

  /** True, once, when the knob values didn't bring the plug-in to the state: it is then loaded for real. */
  private derivationFailed({ id, props }: DocNode, sha: string, word: string | undefined): boolean {
    const { ledger } = this.parts
    const facts = this.facts.get(id)
    if (facts?.derived?.sha !== sha) return false
    const reached = word !== undefined && word === props.pluginSig
    const tooSoon = this.untilCheck(id, facts.derived.at) > 0 || word !== ledger.get(id).known
    if (!reached && tooSoon) return false
    delete facts.derived
    if (reached) return false
    ledger.update(id, { applied: undefined })
    this.notDerived.add(`${id} ${sha}`)
    return true
  }

  noteApplied(slot: string): void {
    delete this.facts.get(slot)?.derived
    this.forgetFailed(slot)
  }

  noteFailed(slot: string, sha: string, word: string | undefined): void {
    this.facts.of(slot).failed = { sha, word }
  }

  forgetFailed(slot: string): void {
    delete this.facts.get(slot)?.failed
  }

  slots(): Iterable<string> {
    return this.facts.keys()
  }

  forget(slot: string): void {
    this.facts.delete(slot)
  }

  reset(): void {
    this.facts.clear()
    this.notDerived.clear()
  }
}
