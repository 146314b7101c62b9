// Edits that can be recognised wherever they end up: in a Live, on the way to the relay, in a file, or in
// the copy of a Set.
import type { SeededRandom } from '@vantoro/core/testing'
import type { Turn } from './actions.ts'
import type { Musician } from './musician.ts'

const NAMES = /mark\d+x|\w+ at \d+/g
/** Live keeps 32-bit floats, and everyone writes those in their own way. */
const NUMBERS = /(?<![\d.])0\.\d{4,}/g

const ofNumber = (value: unknown): string => `=${Number(value).toFixed(5)}`

/** Small files travel inside their reference. */
const INLINE_FILES = /(?<="data":")[^"]+/g

export const tracesIn = (text: string): string[] => [
  ...(text.match(INLINE_FILES) ?? []).flatMap((data) =>
    tracesIn(Buffer.from(data, 'base64').toString('latin1')),
  ),
  ...(text.match(NAMES) ?? []),
  ...(text.match(NUMBERS) ?? []).map(ofNumber),
]

/** What a Set file holds of a plug-in's sound or a Max device's data is written in hexadecimal digits. */
export const isInSetFile = (trace: string, xml: string): boolean =>
  tracesIn(xml).includes(trace) ||
  xml.replace(/\s+/g, '').toLowerCase().includes(Buffer.from(trace).toString('hex'))

export function tracesInLive({ live }: Musician): Set<string> {
  const texts = [...live.set.tree.all()].flatMap(({ type, props, inside }) => [
    JSON.stringify([props.name, type === 'track' && props.pan, type === 'note' && props.start]),
    ...[inside?.sound, inside?.blob].map((bytes) => Buffer.from(bytes ?? []).toString('latin1')),
  ])
  return new Set(texts.flatMap(tracesIn))
}

/** Makes the evening's edit number `n`, of any kind, and gives its trace. Live may refuse it. */
export async function leaveTrace(
  { live }: Musician,
  n: number,
  random: SeededRandom,
  any: Turn['any'],
): Promise<string> {
  const hand = live.do
  const [name, number] = [`mark${n}x`, 0.25 + n / 8192]
  const kinds: [trace: string, edit: () => Promise<unknown>][] = [
    [name, () => hand.rename({ id: any(random.pick(['clip', 'scene', 'track'])), name })],
    [ofNumber(number), () => hand.set({ id: any('track'), props: { pan: number } })],
    [
      ofNumber(number),
      () =>
        hand.notes({
          clip: any('clip', ({ kind }) => kind === 'midi'),
          add: [{ props: { pitch: 70, start: number, duration: 1 } }],
        }),
    ],
    [
      name,
      async () => {
        const id = any('device', (props) => '_pstate' in props)
        await hand.openWindow({ id })
        await hand.pickSound({ id, sound: name })
        await hand.openWindow({ id, open: false })
      },
    ],
    [
      name,
      () =>
        hand.drawData({ id: any('device', (props) => '_blobsig' in props), data: `["${name}"]` }),
    ],
  ]
  const [trace, edit] = random.pick(kinds)
  await edit().catch(() => {})
  return trace
}
