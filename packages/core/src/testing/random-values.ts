// Values that a key accepts, found through its spec: a new key of the schema needs nothing here.
import { BASE62 } from '../base/index.ts'
import type { Json, Point } from '../base/index.ts'
import { validateValue } from '../schema/index.ts'
import type { FileRef, ValueSpec } from '../schema/index.ts'
import type { SeededRandom } from './random.ts'

const randomText = (random: SeededRandom, length: number, alphabet: string): string =>
  Array.from({ length }, () => alphabet.charAt(random.int(alphabet.length))).join('')

export const randomId = (random: SeededRandom): string => randomText(random, 16, BASE62)

const randomFileRef = (random: SeededRandom): FileRef => ({
  sha256: randomText(random, 64, '0123456789abcdef'),
  name: `Take ${random.int(100)}.wav`,
  size: random.int(50_000_000),
})

/** A rising list in which some points share a time. */
export function randomPoints(random: SeededRandom, count: number, from = 0, to = 64): Point[] {
  // Times fall on 17 evenly spaced places, both ends included: 0, 4, 8 up to 64 by default. More
  // than 17 points are therefore sure to share some, and an empty range puts all of them on one.
  const times = Array.from({ length: count }, () => from + (random.int(17) * (to - from)) / 16)
  // One point in five has six numbers instead of two.
  return times
    .sort((a, b) => a - b)
    .map((time) => (random.chance(0.2) ? [time, random(), 0, 0.5, 1, 0.5] : [time, random()]))
}

/**
 * Text that is easily damaged on its way: characters beyond ASCII, a control character, quotes and
 * backslashes, half of a surrogate pair, and a key that plain objects treat specially.
 */
const TEXTS = ['', 'Bass', 'Große Trommel 🥁', 'a\u0001"\\\n', '\ud800', '__proto__']

/** One for each kind of structured value that the schema checks. */
const STRUCTURED: ((random: SeededRandom, ids: readonly string[]) => unknown)[] = [
  (random) => randomFileRef(random),
  (random) => [randomFileRef(random)],
  (random) => randomPoints(random, random.int(6)),
  (random) => [
    [0, 0],
    [1 + random.int(8), 1 + random()],
  ],
  (random) => ({ in: random(), inCurve: [random(), 0.5] }),
  (random) => [
    [0, random(), 0],
    [1.5, 2, 1],
  ],
  (random) => ({ '10': [[random(), 0, 0, 0, 1, 1]], '2': [[0, random(), 0, 0, 1, 1]] }),
  (random) => ({
    name: 'Just',
    octave: 1200,
    cents: [0, 386.3, 702],
    ref: [3, 9, 430 + random.int(20)],
    range: [0, 0, 8, 0],
  }),
  (random) => [0, 4 + random.int(4), 0, 0, random.int(2), 0, 0, 4],
  (random) =>
    Array.from({ length: 8 }, (_, i) => ({ n: `Macro ${i}`, min: 0, max: 1 + random.int(127) })),
  (random, ids) => [{ op: 'delete', id: random.pick(ids) }],
  (random) => ['name', `p:${random.int(9)}`],
  (random, ids) => [random.pick(ids)],
  (random) => random.pick(['main', 'none', 'none:2', 'ext', 'group']),
  (random, ids) => `t:${random.pick(ids)}`,
  (random) => [[0, 3, 64, 0, 0, random.int(17), 0]],
  (random) => `${random.int(9)} -12`,
  (random) => `${random.int(6)}|song:x`,
  (random) => random(),
  (random) => random.chance(0.5),
  (random, ids) => ({
    v: 1,
    state: 'a'.repeat(64),
    libs: [{ name: 'Strings', files: random.int(9), bytes: 1, fp: random.pick(ids) }],
    dllsMissing: [],
    silent: false,
  }),
  (random) => ({
    v: 1,
    drive: 'C',
    libs: [{ name: 'Kit', dir: 'Kits/One', files: 1, bytes: 1, list: randomFileRef(random) }],
  }),
]

/** `ids` are those that a reference may name. */
export function randomValue(random: SeededRandom, spec: ValueSpec, ids: readonly string[]): Json {
  if (spec.nullable && random.chance(0.2)) return null
  switch (spec.kind) {
    case 'number':
      // Each end comes up as often as everything between them, since limits are where mistakes
      // show.
      return random.pick([spec.min, spec.max, spec.min + random() * (spec.max - spec.min)])
    case 'int':
      // At most the 1000 lowest values are drawn: from 0 to 127 all can occur, from 0 to
      // 16,777,215 only 0 to 999.
      return spec.min + random.int(Math.min(spec.max - spec.min + 1, 1000))
    case 'boolean':
      return random.chance(0.5)
    case 'enum':
      return random.pick(spec.values)
    case 'id':
      return random.pick(ids)
    case 'string':
      // A string with a check of its own leaves the switch and is sought among the structured
      // values, as are the kinds without a case. The cut to `maxLength` may split an emoji.
      if (!spec.check) return random.pick(TEXTS).slice(0, spec.maxLength)
  }
  // Makes one value of every sort and keeps those that the schema accepts, so no table has to link
  // specs to makers. A new check that none of them passes leaves nothing to pick from, and needs
  // an entry in `STRUCTURED`.
  const fitting = STRUCTURED.map((make) => make(random, ids)).filter(
    (value) => validateValue(spec, value) === null,
  )
  return random.pick(fitting) as Json
}
