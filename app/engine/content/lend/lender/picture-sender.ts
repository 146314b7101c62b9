// Sends an open editor's picture to its driver. What changes while too much is unacknowledged only
// grows the dirty rectangle, so a slow connection costs pictures and never delays the session's edits.
import type { Cancel, Clock } from '@vantoro/core'
import { MAX_SIDE } from '../messages.ts'
import type { FrameBody } from '../messages.ts'
import { Picture, codeRect, union } from '../picture-coding.ts'
import type { Rect } from '../picture-coding.ts'
import type { LendDriver } from './types.ts'

/** The payload bytes that may wait for their acknowledgement; fewer while sound must get through. */
const WINDOW = 512 * 1024
const PLAY_WINDOW = 128 * 1024
const ACK_TIMEOUT_MS = 4000
const MAX_BUFFERED = 2 * 2 ** 20
const BUFFERED_RETRY_MS = 20

export const isSide = (side: number): boolean =>
  Number.isInteger(side) && side >= 1 && side <= MAX_SIDE

export interface PictureSenderDeps {
  driver: Pick<LendDriver, 'codec' | 'playing'>
  send(piece: FrameBody, payload: Uint8Array): boolean
  buffered(): number
  clock: Clock
}

export class PictureSender {
  private readonly deps: PictureSenderDeps
  /** By sequence number, oldest first. */
  private readonly inflight = new Map<number, { bytes: number; at: number }>()
  private inflightBytes = 0
  private shown: Picture
  /** What the driver holds once everything has arrived; none when a keyframe is due. */
  private sent: Picture | undefined
  private dirty: Rect | undefined
  private seq = 0
  private cancelRetry: Cancel | undefined

  constructor(deps: PictureSenderDeps, W: number, H: number) {
    this.deps = deps
    this.shown = new Picture(W, H)
  }

  /** A rectangle of the editor changed. */
  show(frame: Rect & { W: number; H: number; bgra: Uint8Array }): void {
    const { W, H, x, y, w, h, bgra } = frame
    if (!isSide(W) || !isSide(H)) return
    if (W !== this.shown.W || H !== this.shown.H) {
      this.shown = new Picture(W, H)
      this.startOver()
    }
    const rect = { x, y, w, h }
    if (!this.shown.holds(rect) || bgra.length < w * h * 4) return
    this.shown.put(rect, bgra)
    this.dirty = union(this.dirty, rect)
    this.pump()
  }

  acknowledged(seq: number): void {
    this.inflightBytes -= this.inflight.get(seq)?.bytes ?? 0
    this.inflight.delete(seq)
    this.pump()
  }

  keyframe(): void {
    this.startOver()
    this.inflight.clear()
    this.inflightBytes = 0
    this.pump()
  }

  /** Makes up for pieces and acknowledgements that were lost, and for a send that failed. */
  beat(): void {
    const [oldest] = this.inflight.values()
    if (oldest && this.deps.clock.monotonic() - oldest.at > ACK_TIMEOUT_MS) this.keyframe()
    else this.pump()
  }

  stop(): void {
    this.cancelRetry?.()
  }

  private startOver(): void {
    this.sent = undefined
    this.dirty = this.shown.whole
  }

  private pump(): void {
    const { deps, shown, dirty } = this
    const { codec: c, playing } = deps.driver
    if (!dirty || this.inflightBytes >= (playing ? PLAY_WINDOW : WINDOW)) return
    if (deps.buffered() > MAX_BUFFERED) {
      this.cancelRetry ??= deps.clock.after(BUFFERED_RETRY_MS, () => {
        this.cancelRetry = undefined
        this.pump()
      })
      return
    }

    const { W, H } = shown
    const fresh = !this.sent
    this.sent ??= new Picture(W, H)
    this.dirty = undefined
    for (const [i, { rect, payload }] of codeRect(shown, this.sent, dirty, c).entries()) {
      const [seq, key] = [++this.seq, fresh && i === 0] as const
      if (!deps.send({ k: 'frame', seq, W, H, ...rect, c, ...(key && { key }) }, payload))
        return this.startOver()
      this.inflight.set(seq, { bytes: payload.length, at: deps.clock.monotonic() })
      this.inflightBytes += payload.length
    }
  }
}
