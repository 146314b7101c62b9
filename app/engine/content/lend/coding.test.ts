/*
 * Checks the coding of picture and sound, the message format and the cleaning of box texts,
 * without a connection. Most tests send a value through the encoder and decoder and compare it
 * with what went in, then give the decoder damaged or oversized input and expect null. The picture
 * test runs once for each codec.
 */
import { deepEqual, equal, ok, throws } from 'node:assert/strict'
import { test } from 'node:test'
import { seededRandom } from '@vantoro/core/testing'
import { decodeAudio, encodeAudio } from './audio-coding.ts'
import { cleanBoxText } from './lender/box-text.ts'
import { MAX_HEAD, decodeBody, encodeBody, parseBorrowerMsg, parseLenderMsg } from './messages.ts'
import { FRAME_CODECS, Picture, codeRect, compress, decodeRect, rgbaOf } from './picture-coding.ts'

for (const codec of FRAME_CODECS) {
  test(`${codec}: the borrower holds the lender's picture after any rectangles, however they are split`, () => {
    // The fixed seed gives the same rectangles at each run, so a failure can be repeated.
    const random = seededRandom(7)
    const below = (limit: number): number => Math.floor(random() * limit)
    // The lender's picture now, what the lender has sent of it, and the borrower's copy. Pieces
    // are coded from the first two and applied to the third.
    const [shown, sent, held] = [new Picture(37, 23), new Picture(37, 23), new Picture(37, 23)]
    for (let i = 0; i < 200; i++) {
      const [x, y] = [below(37), below(23)]
      // Keeps the rectangle inside the picture: at x 36 the width can only be 1.
      const rect = { x, y, w: 1 + below(37 - x), h: 1 + below(23 - y) }
      shown.put(
        rect,
        new Uint8Array(rect.w * rect.h * 4).map(() => below(256)),
      )
      // The limit of 200 bytes forces larger rectangles into several pieces, and each must fit and
      // decode by itself.
      for (const piece of codeRect(shown, sent, rect, codec, 200)) {
        ok(piece.payload.length <= 200)
        deepEqual(decodeRect(held, piece.rect, codec, piece.payload), rgbaOf(shown, piece.rect))
      }
    }
    // Taken before the bad pieces, to show at the end that none of them changed the borrower's
    // copy.
    const right = rgbaOf(shown, shown.whole)
    const rect = { x: 0, y: 0, w: 2, h: 2 }
    // A 2 by 2 rectangle needs 12 bytes, three for each pixel. One less, one more and a payload
    // that unpacks to 50 million must all fail.
    for (const size of [11, 13, 50e6])
      equal(decodeRect(held, rect, codec, compress(codec, Buffer.alloc(size, 1))), null)
    // The length is right here, but the rectangle reaches column 38 of 37.
    equal(decodeRect(held, { ...rect, x: 36 }, codec, compress(codec, Buffer.alloc(12, 1))), null)
    deepEqual(rgbaOf(held, held.whole), right)
  })
}

test('a piece holds blue, green and red, and gives red, green, blue and alpha', () => {
  const picture = new Picture(1, 1)
  const rgba = decodeRect(picture, picture.whole, 'xd', compress('xd', Uint8Array.of(1, 2, 3)))
  deepEqual(
    [[...rgba!], [...picture.bgra]],
    [
      [3, 2, 1, 255],
      [1, 2, 3, 255],
    ],
  )
})

test('sound is rounded upward to 16 bits, and only exact silence costs nothing', () => {
  // Half of 32767 is 16383.5, and Math.round goes up: 16384 for 0.5, but -16383 for -0.5. 1.5 is
  // clamped and NaN becomes 0.
  const { c, payload } = encodeAudio(Float32Array.of(1.5, -1, 0.5, -0.5, NaN, 0))
  deepEqual(
    [c, ...new Int16Array(Uint8Array.from(payload).buffer)],
    ['s16', 32767, -32767, 16384, -16383, 0, 0],
  )
  equal(decodeAudio(c, payload, 3)![0], 1)
  const block = new Float32Array(1024)
  deepEqual(encodeAudio(block), { c: 'zero', payload: new Uint8Array() })
  // 1e-9 rounds to 0, so the block decodes as silence, yet it isn't sent as 'zero' because one
  // sample wasn't exactly 0.
  const faint = encodeAudio(block.with(9, 1e-9))
  deepEqual([faint.c, decodeAudio(faint.c, faint.payload, 512)], ['s16z', block])
  deepEqual(
    [decodeAudio('zero', Uint8Array.of(0), 1), decodeAudio('s16', payload, 4)],
    [null, null],
  )
})

test('a header is an object of at most 16 KiB', () => {
  // The JSON around the letters takes 8 bytes, so the header is exactly as long as asked.
  const head = (bytes: number) => ({ k: 'x'.repeat(bytes - 8) })
  deepEqual(decodeBody(encodeBody(head(MAX_HEAD)))?.head, head(MAX_HEAD))
  throws(() => encodeBody(head(MAX_HEAD + 1)), /too big/)
  // The two bytes in front are the length with the low byte first: 0x4001 is 16385, one over the
  // limit.
  const tooLong = Buffer.from(`\x01\x40${JSON.stringify(head(MAX_HEAD + 1))}`)
  // Besides the long header: a length of zero, a body too short to hold a length, and an array in
  // place of an object.
  for (const body of [tooLong, Uint8Array.of(0, 0), Uint8Array.of(9), encodeBody([])])
    equal(decodeBody(body), null)
})

test('a message keeps its checked fields, and one bad field drops it', () => {
  const key = ['k', 'down', 65, 0]
  const piece = { k: 'frame', seq: 1, W: 100, H: 9, x: 10, y: 0, w: 90, h: 9, c: 'xd' }
  const ref = { sha256: 'a'.repeat(64), name: 'a.bin', size: 1 }
  const state = { k: 'state', id: 'i', sig: 's' }
  // 'same' means that the message comes back as given, and null that it is dropped.
  const cases: [given: object, checked: object | 'same' | null][] = [
    [
      { k: 'open', codecs: ['new', 'xd'], more: 1 },
      { k: 'open', codecs: ['xd'] },
    ],
    [{ k: 'open', codecs: Array(9).fill('xd') }, null],
    [{ k: 'in', e: Array(64).fill(key) }, 'same'],
    [{ k: 'in', e: Array(65).fill(key) }, null],
    [{ k: 'in', e: [key, ['m', 'down', 1, 1, 'left\nquit', 0, 0]] }, null],
    [{ k: 'in', e: [['m', 'down', 1, 1, 'left', 0]] }, null],
    [
      {
        k: 'notes',
        e: [
          ['on', 60, 64.5, 0],
          ['bend', 15, -8192],
        ],
      },
      'same',
    ],
    [{ k: 'notes', e: [['on', 60, 0.5, 0]] }, null],
    [{ k: 'play', on: false }, 'same'],
    [{ k: 'key', dev: '../x' }, null],
    [{ k: 'constructor' }, null],
    [{ ...piece, key: false }, piece],
    [{ ...piece, W: 99 }, null],
    [
      { ...state, ref: { ...ref, path: '/etc' } },
      { ...state, ref },
    ],
    [{ k: 'refused', code: 'busy', why: '', by: null }, null],
  ]
  for (const [given, checked] of cases) {
    // The given fields come last, so a case can put in a bad device of its own.
    const head = { dev: 'd001', n: 0, ...given }
    const expected = checked && { dev: 'd001', n: 0, ...(checked === 'same' ? given : checked) }
    // A message counts if either side's parser takes it, so null means that both refused. The kind
    // 'constructor' is a name that plain objects inherit, and it must not pass for a known kind.
    deepEqual(parseBorrowerMsg(head) ?? parseLenderMsg(head), expected, JSON.stringify(given))
  }
  // A ping belongs to no device, so a bad dev is left out and doesn't drop the message.
  deepEqual(parseBorrowerMsg({ k: 'ping', t: 0.5, dev: 1 }), { k: 'ping', t: 0.5 })
})

// A Windows or network path shrinks to its file name, even with a space in a folder's name. In the
// other path only the user's name is replaced.
test("a message box gives away neither the lender's folders nor their name", () => {
  equal(
    cleanBoxText('Missing  C:\\Users\\mia\\My Samples\\kick.wav\n(\\\\nas\\mia\\b.wav)', 'mia'),
    'Missing kick.wav (b.wav)',
  )
  equal(cleanBoxText('/Users/mia/x.wav missing', 'mia'), '/Users/…/x.wav missing')
})
