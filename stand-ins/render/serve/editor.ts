// A plug-in's window: a slider for knob 1 across the top, on a ground whose colour follows the state.
// The mouse drags it anywhere in the window.
import { createHash } from 'node:crypto'
import type { Cancel, Clock } from '@vantoro/core'
import type { Plugin } from '../plugins/plugin.ts'

export const SLIDER_KNOB = 1
const SLIDER_HEIGHT = 24

export class Editor {
  size = { w: 320, h: 200 }
  private readonly plugin: Plugin
  private dragging = false
  private drawn = 0
  private cancelCapture: Cancel | undefined

  constructor(plugin: Plugin) {
    this.plugin = plugin
  }

  /** BGRA, of the first `rows` rows. */
  picture(rows = this.size.h): Buffer {
    const { w } = this.size
    const pixels = Buffer.alloc(
      w * rows * 4,
      Buffer.from([Math.floor(this.plugin.timbre * 256), 48, 32, 255]),
    )
    const noisy = Math.max(0, Math.min(rows - SLIDER_HEIGHT, this.plugin.spec.noisyRows ?? 0))
    const noise = createHash('shake128', { outputLength: w * noisy * 4 })
    if (noisy > 0) pixels.set(noise.update(`${++this.drawn}`).digest(), w * SLIDER_HEIGHT * 4)
    const filled = Math.round(w * this.value)
    for (let row = 0; row < Math.min(rows, SLIDER_HEIGHT); row++)
      pixels.fill(255, row * w * 4, (row * w + filled) * 4)
    return pixels
  }

  /** Sends the whole window first, and after that what has changed. 0 stops. */
  capture(clock: Clock, fps: number, send: (rectangle: object, bgra: Buffer) => void): void {
    this.cancelCapture?.()
    if (fps <= 0) return
    let sent: { ground: string; value: number } | undefined
    this.cancelCapture = clock.every(1000 / fps, () => {
      const { w, h } = this.size
      const now = { ground: `${w} ${h} ${this.plugin.timbre}`, value: this.value }
      const slider = now.value === sent?.value ? 0 : Math.min(h, SLIDER_HEIGHT)
      const rows = now.ground === sent?.ground && !this.plugin.spec.noisyRows ? slider : h
      sent = now
      if (rows > 0) send({ W: w, H: h, x: 0, y: 0, w, h: rows }, this.picture(rows))
    })
  }

  /** The knob's new value, if the mouse moved it. */
  mouse(kind: string, x: number): number | undefined {
    if (kind === 'down' || kind === 'up') this.dragging = kind === 'down'
    if (!this.dragging) return undefined
    const value = Math.max(0, Math.min(1, x / this.size.w))
    this.plugin.turnKnob(SLIDER_KNOB, value)
    return value
  }

  close(): void {
    this.cancelCapture?.()
  }

  private get value(): number {
    return this.plugin.patch.knobs.get(SLIDER_KNOB) ?? 1
  }
}
