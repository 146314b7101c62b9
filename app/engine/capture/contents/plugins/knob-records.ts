// Who turned a plug-in's knobs and when, and which of the document's knob values stand over its state.
import { PLUGIN_KNOB_PREFIX, valuesEqual } from '@vantoro/core'
import type { Clock, Json, Props } from '@vantoro/core'
import type { KnobWrite, KnobsSince, PluginKnobs } from '../../../context/index.ts'
import { NEVER, SlotMap } from './slot-map.ts'
import type { StateLedger } from './state-ledger.ts'

/** More listed knobs than this at once are a preset that was loaded, not a hand. */
const KNOBS_AT_ONCE = 3
export const KNOB_REFUSED_MS = 1000
/** After the session's knobs were written into a plug-in, unattended knobs report their echo. */
export const KNOBS_ECHO_MS = 4000
/** Those that Live lists do so sooner. Later they may be turned on a MIDI controller, which is no input to Live. */
const LISTED_ECHO_MS = 1000
/** Until a plug-in moves others along. The session then writes those, too. */
const LINKED_KNOBS_MS = 250
const VALUES_BEFORE_KEPT = 4
const SAME_KNOB_VALUE = 1e-6

interface HeldKnob {
  value: Json
  at: number
  seq: number
}

interface KnobFacts {
  editAt: number
  /** The last sign that more than Live's listed knobs may have changed. */
  beyondKnobsAt: number
  held: Map<string, HeldKnob>
  sent: Map<string, number>
  toldLast: number
  toldBefore: number
}

interface SessionWrite {
  at: number
  /** When the first of those began that came one upon the other. */
  since: number
  excusedEarly: boolean
}

interface WrittenKnobs {
  at: number
  knobs: Map<string, { written: Json; before: (Json | undefined)[] }>
}

function gotBefore({ seq, at }: Omit<HeldKnob, 'value'>, since: KnobsSince): boolean {
  if (since.after !== undefined && seq <= since.after) return false
  return seq < (since.seq ?? NEVER) || at < (since.at ?? NEVER)
}

const knobValues = (props: Props): [string, Json][] =>
  Object.entries(props).filter(
    ([key, value]) => key.startsWith(PLUGIN_KNOB_PREFIX) && value != null,
  )

const sameKnobValue = (a: unknown, b: unknown): boolean =>
  typeof a === 'number' && typeof b === 'number' ? Math.abs(a - b) <= SAME_KNOB_VALUE : a === b

export class KnobRecords implements PluginKnobs {
  private readonly clock: Clock
  private readonly ledger: Pick<StateLedger, 'get'>
  private readonly facts = new SlotMap<KnobFacts>()
  /** The session's writes outlast a `reset`: their echoes may still come. */
  private readonly sessionWrites = new Map<string, SessionWrite>()
  private readonly written = new Map<string, WrittenKnobs>()
  /** Numbers knob values and reports of the state word in one sequence. */
  private sequence = 0

  constructor(clock: Clock, ledger: Pick<StateLedger, 'get'>) {
    this.clock = clock
    this.ledger = ledger
  }

  noteKnobEdit(slot: string, { listed = 0, own = false } = {}): void {
    this.facts.of(slot).editAt = this.clock.monotonic()
    if (own || listed > KNOBS_AT_ONCE) this.noteWindow(slot)
  }

  noteWindow(slot: string): void {
    this.facts.of(slot).beyondKnobsAt = this.clock.monotonic()
  }

  hadWindow(slot: string): boolean {
    return this.facts.get(slot)?.beyondKnobsAt !== undefined
  }

  editedAt(slot: string): number {
    return this.facts.get(slot)?.editAt ?? NEVER
  }

  knobEditedSince(slot: string): boolean {
    return this.editedAt(slot) >= (this.ledger.get(slot).knownAt ?? NEVER)
  }

  touchedSince(slot: string): boolean {
    const { knownAt = NEVER } = this.ledger.get(slot)
    return this.knobEditedSince(slot) || (this.facts.get(slot)?.beyondKnobsAt ?? NEVER) >= knownAt
  }

  /** Whether knob turns alone explain what changed since the word was known. */
  knobsAlone(slot: string): boolean {
    const { knownAt } = this.ledger.get(slot)
    if (knownAt === undefined) return false
    return (
      this.editedAt(slot) >= knownAt && (this.facts.get(slot)?.beyondKnobsAt ?? NEVER) < knownAt
    )
  }

  noteKnobsSet(slot: string): void {
    const at = this.clock.monotonic()
    const last = this.sessionWrites.get(slot)
    const since = last && at - last.at < LISTED_ECHO_MS ? last.since : at
    this.sessionWrites.set(slot, { at, since, excusedEarly: false })
  }

  /** The session's last write of knob values; the judge marks in it how soon a word followed. */
  lastWrite(slot: string): { readonly at: number; excusedEarly: boolean } | undefined {
    return this.sessionWrites.get(slot)
  }

  knobsSetLately(slot: string, ms: number): boolean {
    return this.clock.monotonic() - (this.lastWrite(slot)?.at ?? NEVER) < ms
  }

  isListedEcho(slot: string, key: string, value: Json): boolean {
    const last = this.sessionWrites.get(slot)
    if (!last) return false
    const now = this.clock.monotonic()
    if (!this.written.get(slot)?.knobs.has(key)) return now - last.since < LINKED_KNOBS_MS
    // A busy one may refuse what was written later still.
    return now - last.at < LISTED_ECHO_MS || this.refusedKnob(slot, key, value, KNOBS_ECHO_MS)
  }

  noteKnobsSent(slot: string, props: Props): void {
    for (const [key] of knobValues(props)) {
      const sent = (this.facts.of(slot).sent ??= new Map<string, number>())
      sent.set(key, ++this.sequence)
    }
  }

  noteKnobsHeld(slot: string, props: Props): void {
    for (const [key, value] of knobValues(props)) {
      const facts = this.facts.of(slot)
      const seq = facts.sent?.get(key) ?? ++this.sequence
      facts.sent?.delete(key)
      facts.held ??= new Map()
      facts.held.set(key, { value, at: this.clock.monotonic(), seq })
    }
  }

  noteTold(slot: string): void {
    const facts = this.facts.of(slot)
    facts.toldBefore = facts.toldLast ?? 0
    facts.toldLast = ++this.sequence
  }

  toldBefore(slot: string): number {
    return this.facts.get(slot)?.toldBefore ?? 0
  }

  toldLast(slot: string): number {
    return this.facts.get(slot)?.toldLast ?? 0
  }

  knobsGone(slot: string, props: Props, since: KnobsSince): Record<string, null> {
    const gone: Record<string, null> = {}
    for (const [key, knob] of this.facts.get(slot)?.held ?? []) {
      if (gotBefore(knob, since) && valuesEqual(props[key], knob.value)) gone[key] = null
    }
    this.forgetKnobsHeld(slot, since)
    return gone
  }

  forgetKnobsHeld(slot: string, since?: KnobsSince): void {
    const held = this.facts.get(slot)?.held
    held?.forEach((knob, key) => {
      if (!since || gotBefore(knob, since)) held.delete(key)
    })
  }

  holdsKnobsLeft(slot: string, props: Props): boolean {
    return [...(this.facts.get(slot)?.held?.keys() ?? [])].some((key) => props[key] == null)
  }

  noteKnobsWritten(slot: string, writes: readonly KnobWrite[]): void {
    const at = this.clock.monotonic()
    const last = this.written.get(slot)
    const knobs: WrittenKnobs['knobs'] =
      last && at - last.at < KNOB_REFUSED_MS ? last.knobs : new Map()
    for (const [key, written, before] of writes) {
      const earlier = knobs.get(key)?.before ?? []
      knobs.set(key, { written, before: [...earlier, before].slice(-VALUES_BEFORE_KEPT) })
    }
    this.written.set(slot, { at, knobs })
  }

  noteKnobsAnswered(slot: string): void {
    const last = this.written.get(slot)
    if (last) last.at = this.clock.monotonic()
  }

  refusedKnob(slot: string, key: string, value: Json | undefined, ms: number): boolean {
    const last = this.written.get(slot)
    const knob = last && this.clock.monotonic() - last.at <= ms && last.knobs.get(key)
    if (!knob || sameKnobValue(value, knob.written)) return false
    return knob.before.some((before) => sameKnobValue(value, before))
  }

  forget(slot: string): void {
    this.facts.delete(slot)
    this.sessionWrites.delete(slot)
  }

  reset(): void {
    this.facts.clear()
  }
}
