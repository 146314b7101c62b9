// What the app tells the person at one computer, each text with its time. A simulation tells it what is new, and
// fails if they read the same more than twice without news of it:
//
//   musician.computer.texts.news('Lead')
//   deepEqual(musician.computer.texts.repeated, [])
import type { Clock } from '@vantoro/core'

export interface ReadText {
  where: 'notice' | 'problem' | 'question' | 'status line'
  text: string
  /** What it is about, if the words don't say so: an id or a path. */
  about?: string | undefined
}

const MOST_TIMES = 2

/** Texts that are right although they come again and again, or still stand at the end. */
const RIGHT: readonly [RegExp, may: 'repeat' | 'stay', why: string][] = [
  [/^status line: (?!Vantoro)/, 'repeat', 'a collaborator has done something again'],
  [/^status line: Vantoro: (offline|back in sync)/, 'repeat', 'the connection went or came again'],
  [
    /^status line: Vantoro: rendering/,
    'repeat',
    'a render that failed is tried again, less and less',
  ],
  [/^notice: Still waiting for/, 'repeat', 'they wait for the host again'],
  [/^question: save$/, 'repeat', 'without the helper, each return reads the Set as it is saved'],
  [
    /^notice: (Some of Vantoro is off|Live's own Undo takes|Not everyone here has|Your Live keeps its own)/,
    'repeat',
    'it is told each evening on which somebody has a Mac',
  ],
  [
    /^notice: (Some of Vantoro is off|Live's own Undo takes)/,
    'stay',
    'it is, as long as they have this Live',
  ],
  [/^notice: “.*” can't be merged/, 'stay', 'what they did there is still in no session'],
]

const isRight = (line: string, what: 'repeat' | 'stay'): boolean =>
  RIGHT.some(([pattern, may]) => may === what && pattern.test(line))

/** Of the notices that are there at the end, those whose reason is gone. */
export const outdatedNotices = (texts: readonly string[]): string[] =>
  texts.filter((text) => !isRight(`notice: ${text}`, 'stay'))

export class ReadTexts {
  /** `at`: simulated milliseconds since the start. */
  readonly all: (ReadText & { at: number })[] = []
  /** What they were told too often, each with its times. */
  readonly repeated: string[] = []
  private readonly clock: Pick<Clock, 'monotonic'>
  /** Since the last news of it. */
  private told: (ReadText & { times: number[] })[] = []

  constructor(clock: Pick<Clock, 'monotonic'>) {
    this.clock = clock
  }

  add({ where, text, about }: ReadText): void {
    const at = this.clock.monotonic()
    this.all.push({ at, where, text, about })
    const line = `${where}: ${text}`
    if (isRight(line, 'repeat')) return
    const isSame = (other: ReadText): boolean =>
      other.where === where && other.text === text && other.about === about
    const told = this.told.find(isSame) ?? { where, text, about, times: [] }
    if (told.times.push(at) === 1) this.told.push(told)
    if (told.times.length !== MOST_TIMES + 1) return
    const times = told.times.map((time) => `${Math.round(time / 1000)} s`)
    this.repeated.push(`${line} (at ${times.join(', ')})`)
  }

  /** Something new has happened to what is called so, or to all: they may read of it again. */
  news(of = ''): void {
    this.told = this.told.filter(({ text, about }) => about !== of && !text.includes(of))
  }
}
