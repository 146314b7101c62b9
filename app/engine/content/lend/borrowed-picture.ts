// The borrower's copy of a lent editor, rebuilt from pieces. Each piece changes what the one before
// left, so after a gap nothing applies until the next keyframe.
import type { Clock } from '@vantoro/core'
import type { FrameBody } from './messages.ts'
import { Picture, decodeRect, rgbaOf } from './picture-coding.ts'
import { oneDecimal } from './sound-meter.ts'

const ARRIVALS_KEPT = 240
const FPS_WINDOW_MS = 2000
const KEY_TIMEOUT_MS = 4000

export interface LendPicture {
  W: number
  H: number
  rgba: Uint8Array
}

/** "gap" and "undecodable" call for a keyframe; "skipped" pieces come while it is awaited. */
export type PieceOutcome = Uint8Array | 'gap' | 'undecodable' | 'skipped'

export class BorrowedPicture {
  private readonly clock: Clock
  private picture: Picture
  private lastSeq = 0
  /** While a keyframe is awaited. */
  private keyAskedAt: number | undefined
  private arrivals: number[] = []

  constructor(clock: Clock, W: number, H: number) {
    this.clock = clock
    this.picture = new Picture(W, H)
  }

  /** The piece's rectangle as RGBA, when it applies. */
  apply(piece: FrameBody, payload: Uint8Array): PieceOutcome {
    const { seq, W, H, c, key } = piece
    if (key) this.picture = new Picture(W, H)
    else if (this.keyAskedAt !== undefined) return 'skipped'
    const follows =
      key || (seq === this.lastSeq + 1 && W === this.picture.W && H === this.picture.H)
    const rgba = follows && decodeRect(this.picture, piece, c, payload)
    this.lastSeq = seq
    this.keyAskedAt = rgba ? undefined : this.clock.monotonic()
    if (!rgba) return follows ? 'undecodable' : 'gap'
    if (this.arrivals.push(this.clock.monotonic()) > ARRIVALS_KEPT) this.arrivals.shift()
    return rgba
  }

  /** Whether to ask again now. Skipped pieces are acknowledged, so the lender can't tell that the ask was lost. */
  takeOverdueKey(): boolean {
    const now = this.clock.monotonic()
    if (now - (this.keyAskedAt ?? now) < KEY_TIMEOUT_MS) return false
    this.keyAskedAt = now
    return true
  }

  whole(): LendPicture {
    const { picture } = this
    return { W: picture.W, H: picture.H, rgba: rgbaOf(picture, picture.whole) }
  }

  fps(): number {
    const now = this.clock.monotonic()
    this.arrivals = this.arrivals.filter((at) => now - at <= FPS_WINDOW_MS)
    return oneDecimal(this.arrivals.length / (FPS_WINDOW_MS / 1000))
  }
}
