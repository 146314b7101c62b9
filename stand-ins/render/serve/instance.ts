// A chain of plug-ins that stays open and is played live. An event's `at` counts frames from now.
import type { Cancel, Clock } from '@vantoro/core'
import { stereoBytes } from '../jobs/wav.ts'
import type { Plugin } from '../plugins/plugin.ts'
import { RELEASE_S, UNTOUCHED, applyEffect, playTones } from '../plugins/sound.ts'
import type { Tone } from '../plugins/sound.ts'
import type { Editor } from './editor.ts'

const STREAM_MS = 20

export class Instance {
  readonly chain: Plugin[]
  readonly rate: number
  readonly editors = new Map<Plugin, Editor>()
  /** In frames. */
  position = 0
  private tones: Tone[] = []
  private cancelStream: Cancel | undefined

  constructor(chain: Plugin[], rate: number) {
    this.chain = chain
    this.rate = rate
  }

  /** Notes are played; controllers are accepted and not heard. */
  event([kind, ...fields]: string[]): void {
    const [at = 0, pitch = 0, third = 0, fourth = 0] = fields.map(Number)
    // Tones are kept in absolute frames. At position 1000, a `note` with `at` 10 and a length of
    // 500 sounds from 1010 to 1510; an `on` has no end until an `off` sets one.
    const start = this.position + at
    if (kind === 'note') this.tones.push({ pitch, velocity: fourth, start, end: start + third })
    if (kind === 'on') this.tones.push({ pitch, velocity: third, start, end: Infinity })
    if (kind !== 'off') return
    // The smaller end wins, so an `off` can't lengthen a `note` that stops sooner.
    for (const tone of this.tones) if (tone.pitch === pitch) tone.end = Math.min(tone.end, start)
  }

  /** Interleaved stereo. An effect's echo doesn't reach beyond the piece. */
  render(frames: number, input: Float32Array = new Float32Array()): Buffer {
    const { rate, position: from } = this
    let sound: Float32Array = new Float32Array(frames)
    // Short input is followed by silence. Long input is cut, since `set` throws when the source
    // doesn't fit.
    sound.set(input.subarray(0, frames))
    // An instrument replaces the sound that reached it, while an effect works on it, so the order
    // of the chain matters.
    for (const plugin of this.chain) {
      sound =
        plugin.role === 'instrument'
          ? playTones(plugin, this.tones, UNTOUCHED, { rate, frames, from })
          : applyEffect(plugin, sound, UNTOUCHED, rate)
    }
    this.position += frames
    // A tone stays for its release after its end, which may reach into the next piece.
    this.tones = this.tones.filter(({ end }) => end + RELEASE_S * rate > this.position)
    return stereoBytes(sound)
  }

  /** Without `send` the stream stops. */
  stream(clock: Clock, send?: (piece: object, audio: Buffer) => void): void {
    this.cancelStream?.()
    const frames = Math.round((this.rate * STREAM_MS) / 1000)
    // `pos` is read before `render` moves the position, so it names the block's first frame. At a
    // rate of 44100, a block is 882 frames.
    this.cancelStream =
      send &&
      clock.every(STREAM_MS, () => send({ pos: this.position, frames }, this.render(frames)))
  }

  reset(): void {
    this.tones = []
  }

  close(): void {
    this.cancelStream?.()
    for (const editor of this.editors.values()) editor.close()
  }
}
