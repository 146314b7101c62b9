// A lent window of 1,280 × 800 in which a knob turns: one picture's work on each side, of the 33 ms that
// it has. Some plug-ins report the knob's rectangle as changed, others always the whole window.
import { systemClock } from '@vantoro/core'
import { seededRandom } from '@vantoro/core/testing'
import {
  FRAME_DECODES,
  Picture,
  PictureSender,
  decodeBody,
  decodeRect,
  encodeBody,
  parseLenderMsg,
} from '../app/engine/content/index.ts'
import type { Rect } from '../app/engine/content/index.ts'
import { amount, durations, median, report } from './tools/index.ts'

const [W, H] = [1280, 800]
const KNOB = { x: 600, y: 380, w: 64, h: 64 }
const PICTURES = 150

/** Shaded panels with some grain. */
function editor(): Picture {
  // The fixed seed gives the same grain on each call, so runs stay comparable.
  const random = seededRandom(1)
  const picture = new Picture(W, H)
  picture.pixels.forEach((_, i) => {
    // The shade stays between 30 and 104, so the multiplication below repeats it in three bytes
    // without a carry: 64 becomes 0x404040.
    const shade = 30 + (Math.floor(i / W) % 200) / 4 + ((i % W) % 160) / 8 + random() * 4
    picture.pixels[i] = Math.floor(shade) * 0x010101
  })
  return picture
}

const knobAt = (turn: number): Uint8Array =>
  new Uint8Array(
    new Uint32Array(KNOB.w * KNOB.h).map((_, i) => {
      const angle = Math.atan2((i % KNOB.w) - 32, Math.floor(i / KNOB.w) - 32)
      // Each turn adds 4 to the shade, so the knob's picture changes every time. The mask folds
      // negative and large values into one byte: angle 0 at turn 10 gives 40, or 0x282828.
      return (Math.floor((angle + turn / 10) * 40) & 0xff) * 0x010101
    }).buffer,
  )

function turning(what: string, reported: Rect): void {
  // The lender draws into the first, and the borrower decodes into the second.
  const [shown, held] = [editor(), new Picture(W, H)]
  const bodies: Uint8Array[] = []
  const sender = new PictureSender(
    {
      driver: { codec: FRAME_DECODES[0]!, playing: false },
      // `push` returns the new length, so this reports success each time.
      send: (piece, payload) =>
        bodies.push(encodeBody({ ...piece, dev: 'd001', n: 1 }, payload)) > 0,
      buffered: () => 0,
      clock: systemClock,
    },
    W,
    H,
  )
  // The extra first picture carries the whole window, which the borrower needs to start from. It
  // is cut off afterwards, leaving 150.
  const pictures = Array.from({ length: PICTURES + 1 }, (_, turn) => {
    const knob = knobAt(turn)
    shown.put(KNOB, knob)
    const rect = turn === 0 ? shown.whole : reported
    const start = performance.now()
    // The comparison is by identity: only the constant itself sends the knob's own pixels, while
    // any other rectangle comes with the pixels of the whole window.
    sender.show({ W, H, ...rect, bgra: rect === KNOB ? knob : shown.bgra })
    const coded = performance.now()
    let bytes = 0
    // Emptying the list here keeps one picture's pieces out of the next one's figures.
    for (const body of bodies.splice(0)) {
      const { head, payload } = decodeBody(body)!
      const piece = parseLenderMsg(head)
      if (piece?.k !== 'frame' || !decodeRect(held, piece, piece.c, payload))
        throw new Error('a piece was lost')
      sender.acknowledged(piece.seq)
      bytes += body.length
    }
    return { lender: coded - start, borrower: performance.now() - coded, kB: bytes / 1000 }
  }).slice(1)
  // Each figure has its own median, so time and size may come from different pictures.
  const middle = (figure: keyof (typeof pictures)[number]): number =>
    median(pictures.map((one) => one[figure]))
  report(`${what}, lender`, middle('lender'), 'ms', {
    atMost: 10,
    beside: amount(middle('kB'), 'kB'),
  })
  report(`${what}, borrower`, middle('borrower'), 'ms', { atMost: 10 })
}

turning("the knob's rectangle", KNOB)
turning('the whole window', { x: 0, y: 0, w: W, h: H })
const [from, to] = [editor(), new Picture(W, H)]
report('a bare copy of the window', median(durations(PICTURES, () => to.bgra.set(from.bgra))), 'ms')
