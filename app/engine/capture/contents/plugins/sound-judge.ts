// Distinguishes the person's change of a plug-in's sound from the plug-in's reaction to a state that
// the session set. A plug-in that keeps reacting is paused, or two computers would send its state back
// and forth for ever.
import type { Clock } from '@vantoro/core'
import type { SoundVerdict } from '../../../context/index.ts'
import type { KnobRecords } from './knob-records.ts'
import { NEVER, SlotMap } from './slot-map.ts'
import type { PluginTimings } from './timings.ts'

const SETTING_MAX_MS = 30_000
const KNOBS_EARLY_MS = 2000
const SUSPECT_WINDOW_MS = 300_000
const SUSPECTS_TO_PAUSE = 3

interface SlotClocks {
  /** The session's state was set; a command to set it went out and has no answer yet. */
  setAt: number
  settingAt: number
  sharedAt: number
  suspects: { times: number[]; word: string }
  pausedUntil: number
}

export class SoundJudge {
  private readonly clock: Clock
  private readonly timings: PluginTimings
  private readonly knobs: KnobRecords
  private readonly clocks = new SlotMap<SlotClocks>()
  private readonly judgedAt = new Map<string, number>()

  constructor(clock: Clock, timings: PluginTimings, knobs: KnobRecords) {
    this.clock = clock
    this.timings = timings
    this.knobs = knobs
  }

  /** `isIdle`: Live says that nobody is at work in it. */
  judge(slot: string, attended: boolean, word: string, isIdle = false): SoundVerdict {
    if (this.paused(slot)) return 'paused'
    const { ownMs, quietMs, suspectMs } = this.timings
    const now = this.clock.monotonic()
    const excused = this.excusedByKnobWrites(slot, attended, now)
    this.judgedAt.set(slot, now)
    const sinceSet = now - (this.clocks.get(slot)?.setAt ?? NEVER)
    if (excused || sinceSet < ownMs) return 'own'
    if (attended) return 'edit'
    if (sinceSet >= suspectMs) return 'edit'
    const isOwn = isIdle && !this.knobs.knobEditedSince(slot)
    return isOwn || sinceSet < quietMs ? 'own' : this.suspect(slot, word, now)
  }

  private excusedByKnobWrites(slot: string, attended: boolean, now: number): boolean {
    const { quietMs, knobsSeenMs, knobsSettleMs } = this.timings
    const write = this.knobs.lastWrite(slot)
    if (!write || this.editedHere(slot)) return false
    const age = now - write.at
    // A word that came while the writes were still arriving is followed by a second one.
    if (write.excusedEarly && !attended && age < knobsSettleMs) {
      write.excusedEarly = false
      return true
    }
    const judgedSince = write.at < (this.judgedAt.get(slot) ?? NEVER)
    if (judgedSince || age >= (attended ? quietMs : knobsSeenMs)) return false
    write.excusedEarly = age < KNOBS_EARLY_MS
    return true
  }

  private editedHere(slot: string): boolean {
    return this.knobs.editedAt(slot) > NEVER && this.knobs.knobEditedSince(slot)
  }

  private suspect(slot: string, word: string, now: number): SoundVerdict {
    const clocks = this.clocks.of(slot)
    if (clocks.suspects?.word === word) return 'edit'
    const recent = clocks.suspects?.times.filter((at) => now - at < SUSPECT_WINDOW_MS) ?? []
    // Whoever turns its knobs changes it many times, but it is set only once.
    const isSuspected = recent.some((at) => at >= (clocks.setAt ?? NEVER))
    if (isSuspected && this.editedHere(slot)) return 'edit'
    if (recent.length + 1 < SUSPECTS_TO_PAUSE) {
      clocks.suspects = { times: [...recent, now], word }
      return 'edit'
    }
    delete clocks.suspects
    clocks.pausedUntil = now + this.timings.pauseMs
    return 'pause'
  }

  paused(slot: string): boolean {
    return this.clock.monotonic() < (this.clocks.get(slot)?.pausedUntil ?? NEVER)
  }

  /** Notes that it happened now. */
  stamp(slot: string, event: 'setAt' | 'settingAt' | 'sharedAt'): void {
    this.clocks.of(slot)[event] = this.clock.monotonic()
  }

  noteSettingOver(slot: string): void {
    delete this.clocks.get(slot)?.settingAt
  }

  setLately(slot: string, ms: number): boolean {
    return this.since(slot, 'setAt') <= ms
  }

  settingOrSetLately(slot: string, ms: number): boolean {
    return this.since(slot, 'settingAt') <= SETTING_MAX_MS || this.setLately(slot, ms)
  }

  shareDelay(slot: string): number {
    return Math.max(this.timings.settleMs, this.timings.shareGapMs - this.since(slot, 'sharedAt'))
  }

  private since(slot: string, event: 'setAt' | 'settingAt' | 'sharedAt'): number {
    return this.clock.monotonic() - (this.clocks.get(slot)?.[event] ?? NEVER)
  }

  slots(): string[] {
    return [...this.clocks.keys(), ...this.judgedAt.keys()]
  }

  forget(slot: string): void {
    this.clocks.delete(slot)
    this.judgedAt.delete(slot)
  }

  reset(): void {
    this.clocks.clear()
  }
}
