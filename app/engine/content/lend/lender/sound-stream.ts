// Plays the driver's notes into a lent plug-in, and streams its sound back.
import type { WarmAudio, WarmMidiEvent } from '../../../render/index.ts'
import { encodeAudio } from '../audio-coding.ts'
import type { LendNoteEvent } from '../messages.ts'
import { SoundMeter } from '../sound-meter.ts'
import type { LendDriver, LendScope } from './types.ts'

const LOOKAHEAD_MS = 10

/**
 * Each event gets `at: 0`, so a batch keeps its order but no spacing. The place of the channel
 * differs by kind: `['off', 60, 0]` is pitch 60 on channel 0, while `['cc', 0, 64, 1]` starts with
 * the channel.
 */
function midiEventOf(event: LendNoteEvent): WarmMidiEvent {
  switch (event[0]) {
    case 'on':
      return { at: 0, kind: 'on', pitch: event[1], velocity: event[2], channel: event[3] }
    case 'off':
      return { at: 0, kind: 'off', pitch: event[1], channel: event[2] }
    case 'cc':
      return { at: 0, kind: 'cc', channel: event[1], controller: event[2], value: event[3] }
    case 'bend':
      return { at: 0, kind: 'bend', channel: event[1], value: event[2] }
  }
}

export class SoundStream {
  private readonly scope: LendScope
  /** While the stream is on. */
  private sound: { meter: SoundMeter; notes: number } | undefined

  constructor(scope: LendScope) {
    this.scope = scope
  }

  /**
   * True from the moment `play` is called, before the queued request has started the program's
   * stream.
   */
  get streaming(): boolean {
    return this.sound !== undefined
  }

  play(driver: LendDriver, on: boolean): void {
    const { scope } = this
    const { clock } = scope.deps
    // `PictureSender` reads this flag and lets fewer picture bytes wait while it is set.
    driver.playing = on
    if (!on) return this.stop()
    // Renewed even when the stream is already on, which keeps the beat from stopping it as quiet.
    driver.lastNote = clock.monotonic()
    if (this.sound) return
    this.sound = { meter: new SoundMeter(clock), notes: 0 }
    scope.log('info', 'playing a lent plug-in live', { on })
    void scope.instance.enqueue(async (open) => {
      const pos = await open.host().stream(open.inst, true, LOOKAHEAD_MS)
      scope.log('info', "a lent plug-in's stream started", { pos, lookaheadMs: LOOKAHEAD_MS })
    })
  }

  notes(driver: LendDriver, events: readonly LendNoteEvent[]): void {
    // Puts the start of the stream in the queue ahead of these notes, and makes sure `sound` is
    // set for the next line.
    this.play(driver, true)
    this.sound!.notes += events.filter(([kind]) => kind === 'on').length
    void this.scope.instance.enqueue((open) =>
      open.host().events(open.inst, events.map(midiEventOf)),
    )
  }

  onAudio({ pos, frames, audio }: WarmAudio): void {
    const { scope, sound } = this
    // Blocks still arriving after a stop or a release are dropped here.
    if (!scope.driver || !sound) return
    const { c, payload } = encodeAudio(audio)
    scope.tell(scope.driver, { k: 'audio', pos, frames, c }, payload)
    if (sound.meter.count(c, audio)) this.report("a lent plug-in's sound sent")
  }

  stop(): void {
    if (!this.sound) return
    // Reported before `sound` is cleared, since the figures come from it.
    this.report("a lent plug-in's stream stopped")
    this.sound = undefined
    void this.scope.instance.enqueue((open) => open.host().stream(open.inst, false))
  }

  exited(): void {
    // No request to stop the stream: it ended with the program. The next notes start a new one.
    this.sound = undefined
  }

  private report(message: string): void {
    this.scope.log('info', message, { ...this.sound?.meter.figures(), notes: this.sound?.notes })
  }
}
