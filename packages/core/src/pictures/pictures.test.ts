/*
 * Builds tiny JPEG, PNG and WebP files byte by byte and runs the picture functions over them:
 * reading type and size, judging whether a picture may be shared, listing and removing metadata,
 * and surviving damage. The builders nest: `segment`, `chunk` and `riff` put a length around a
 * payload, and `jpeg`, `png` and `webp` join the results into a file. Only the structure is real;
 * checksums and pixel data are filler, so the tests rely on the code walking the parts without
 * decoding them.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { seededRandom } from '../testing/index.ts'
import {
  MAX_PICTURE_BYTES,
  pictureInfo,
  pictureMetadata,
  pictureProblem,
  stripPictureMetadata,
} from './index.ts'

const text = (value: string): Buffer => Buffer.from(value, 'latin1')
const number = (value: number, bytes: number): Buffer => {
  const buffer = Buffer.alloc(bytes)
  buffer.writeUIntBE(value, 0, bytes)
  return buffer
}
/**
 * `reverse` works in place, which is harmless because `number` returns a new buffer: `little(99,
 * 3)` gives 99, 0, 0.
 */
const little = (value: number, bytes: number): Buffer => number(value, bytes).reverse()

/**
 * A JPEG length counts its own two bytes but not the marker, so four bytes of data are stored with
 * length 6.
 */
const segment = (marker: number, data: Buffer): Buffer =>
  Buffer.concat([Buffer.from([255, marker]), number(data.length + 2, 2), data])
/**
 * Height stands before width in a frame header, so this picture is 30 wide and 20 high.
 */
const frame = segment(
  192,
  Buffer.concat([Buffer.from([8]), number(20, 2), number(30, 2), text('..')]),
)
/**
 * The data after the scan's header holds 255, 0 (an escaped 255) and 255, 208 (a restart marker).
 * A walk has to step over both; taking either for the next segment would cut the picture short.
 */
const scan = Buffer.concat([segment(218, text('scan')), Buffer.from([1, 255, 0, 2, 255, 208, 3])])
const jpeg = (...segments: Buffer[]): Buffer =>
  Buffer.concat([Buffer.from([255, 216]), ...segments, Buffer.from([255, 217])])

/**
 * The length counts the data alone; length, type and checksum add the 12 bytes that `pngParts`
 * allows for.
 */
const chunk = (type: string, data = text('')): Buffer =>
  Buffer.concat([number(data.length, 4), text(type), data, text('crc!')])
/**
 * No `IEND` is added here, so a case that needs a complete file has to pass one.
 */
const png = (width: number, height: number, ...chunks: Buffer[]): Buffer =>
  Buffer.concat([
    Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]),
    chunk('IHDR', Buffer.concat([number(width, 4), number(height, 4), text('\b\u0006\0\0\0')])),
    ...chunks,
  ])

/**
 * An odd payload gets a zero byte that its length leaves out: `odd` is stored with size 3 but
 * takes up 4 bytes.
 */
const riff = (type: string, data: Buffer): Buffer =>
  Buffer.concat([text(type), little(data.length, 4), data, Buffer.alloc(data.length % 2)])
const webp = (...chunks: Buffer[]): Buffer => {
  const body = Buffer.concat([text('WEBP'), ...chunks])
  return Buffer.concat([text('RIFF'), little(body.length, 4), body])
}
/**
 * The canvas size is stored less one, in three bytes a side: 99 and 49 mean 100 by 50.
 */
const extended = (flags: number): Buffer =>
  riff('VP8X', Buffer.concat([Buffer.from([flags, 0, 0, 0]), little(99, 3), little(49, 3)]))
/**
 * The upper two bits of each side hold a scale. The added 0x4000 sets one of them, so a reader
 * that doesn't mask it off would not get 64.
 */
const lossy = riff(
  'VP8 ',
  Buffer.concat([Buffer.from([0, 0, 0, 157, 1, 42]), little(0x4000 + 64, 2), little(32, 2)]),
)
/**
 * Both sides are stored less one in 14 bits each, the width lowest: 639 and 479 mean 640 by 480.
 */
const lossless = riff(
  'VP8L',
  Buffer.concat([Buffer.from([47]), little(639 + (479 << 14), 4), text('picture')]),
)

test('the header tells the kind and the size', () => {
  const cases: [bytes: Buffer, type: string, width: number, height: number][] = [
    [jpeg(segment(224, text('JFIF')), frame, scan), 'jpeg', 30, 20],
    [png(1, 2), 'png', 1, 2],
    [webp(lossy), 'webp', 64, 32],
    [webp(lossless), 'webp', 640, 480],
    [webp(extended(0), lossy), 'webp', 100, 50],
    [Buffer.concat([text('GIF89a'), little(3, 2), little(4, 2)]), 'gif', 3, 4],
  ]
  for (const [bytes, type, width, height] of cases) {
    assert.deepEqual(pictureInfo(bytes), { type, width, height })
  }
  // A zero side, a frame header that comes only after the scan, no frame header, and a WebP whose
  // first chunk gives no size.
  const none = [
    png(0, 5),
    jpeg(scan, frame),
    jpeg(scan),
    webp(riff('ALPH', text('0123456789abcd'))),
  ]
  for (const bytes of none) assert.equal(pictureInfo(bytes), null)
})

test('a shared picture is a small JPEG, PNG or WebP image', () => {
  // Given a total length, `concat` fills the rest with zeros, so a picture can be made to hit the
  // limit exactly or pass it by one byte.
  const filled = (bytes: Buffer, length: number) => Buffer.concat([bytes], length)
  const cases: [bytes: Buffer, problem: string | null][] = [
    [filled(png(1024, 1024), MAX_PICTURE_BYTES), null],
    [text(''), 'the picture is empty'],
    [filled(png(1, 1), MAX_PICTURE_BYTES + 1), 'the picture is larger than 64 KB'],
    [text('GIF89a\u0001\0\u0001\0'), "the picture isn't a JPEG, PNG or WebP image"],
    [text('<svg onload="alert(1)"/>'), "the picture isn't a JPEG, PNG or WebP image"],
    [png(1025, 1), 'the picture is larger than 1024 pixels a side'],
  ]
  for (const [bytes, problem] of cases) assert.equal(pictureProblem(bytes), problem)
})

test('metadata is found and removed, the picture stays', () => {
  const colours = segment(238, text('Adobe'))
  const end = chunk('IEND')
  const data = chunk('IDAT', text('pixels'))
  // The kinds come back sorted, not in file order. Stripping also drops fill bytes and whatever
  // follows the end. In the WebP case the flags 0x2c announce the three removed chunks and have to
  // be cleared, and the size in the file's header has to shrink with them.
  const cases: [bytes: Buffer, kinds: string[], stripped: Buffer][] = [
    [
      Buffer.concat([
        jpeg(
          segment(224, text('JFIF')),
          segment(225, text('Exif\0\0GPS')),
          segment(225, text('http://ns.adobe.com/xap')),
          colours,
          Buffer.from([255, 255]),
          frame,
          scan,
        ),
        text('hidden behind the end'),
      ]),
      ['exif', 'text', 'xmp'],
      jpeg(colours, frame, scan),
    ],
    [
      png(5, 5, chunk('eXIf'), chunk('tIME'), data, chunk('iTXt', text('me')), end, text('more')),
      ['exif', 'text', 'time'],
      png(5, 5, data, end),
    ],
    [
      webp(
        extended(0x2c),
        riff('ICCP', text('odd')),
        lossy,
        riff('EXIF', text('GPS')),
        riff('XMP ', text('me')),
      ),
      ['exif', 'icc', 'xmp'],
      webp(extended(0), lossy),
    ],
  ]
  for (const [bytes, kinds, stripped] of cases) {
    assert.deepEqual(pictureMetadata(bytes), kinds)
    // The strict comparison also looks at prototypes, so the result is turned into a `Buffer`
    // first.
    assert.deepEqual(Buffer.from(stripPictureMetadata(bytes)!), stripped)
    assert.deepEqual(pictureMetadata(stripped), [])
  }
})

test('a file without its end, and a GIF, cannot be stripped', () => {
  const whole = jpeg(frame, scan)
  const gif = text('GIF89a\u0001\0\u0001\0')
  // Cutting two bytes removes the JPEG's end marker, cutting one leaves a lone 255, and the PNG
  // has no `IEND`.
  for (const bytes of [
    whole.subarray(0, -2),
    whole.subarray(0, -1),
    png(5, 5, chunk('IDAT')),
    gif,
  ]) {
    assert.equal(stripPictureMetadata(bytes), null)
  }
})

test('no broken file makes a check throw', () => {
  const random = seededRandom(4711)
  const whole = [
    jpeg(segment(225, text('Exif')), frame, scan),
    png(5, 5, chunk('tEXt', text('me')), chunk('IEND')),
    webp(extended(0x2c), lossy, riff('EXIF', text('GPS'))),
    webp(lossless),
  ]
  const check = (bytes: Uint8Array): void => {
    pictureProblem(bytes)
    pictureMetadata(bytes)
    const stripped = stripPictureMetadata(bytes)
    // Null is a fine answer for a damaged file, but a file that is returned must hold no metadata.
    if (stripped) assert.deepEqual(pictureMetadata(stripped), [])
  }
  for (const bytes of whole) {
    for (let length = 0; length < bytes.length; length++) check(bytes.subarray(0, length))
    for (let run = 0; run < 5000; run++) {
      // Damage goes into a copy, so it doesn't add up over the runs.
      const broken = Uint8Array.from(bytes)
      for (let i = 0; i < 3; i++) {
        // Half of the writes are 255, which starts a JPEG marker, so the damage hits the structure
        // more often than even chance would.
        broken[random.int(broken.length)] = random.chance(0.5) ? 255 : random.int(256)
      }
      check(broken)
    }
  }
})
