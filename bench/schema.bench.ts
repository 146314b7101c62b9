// Every key of every edit is looked up in the schema and its value validated, on each peer and relay.
import { specFor, validateProps, validateValue } from '@vantoro/core'
import type { NodeType } from '@vantoro/core'
import { amount, fastest, report } from './tools/index.ts'

const FILE = { sha256: 'ab'.repeat(32), name: 'kick.wav', size: 123_456 }
const PARAMS = Array.from({ length: 500 }, (_, i) => ({ n: `Parameter ${i}`, min: 0, max: 1 }))
/**
 * The x values grow by 1/7 from point to point and never repeat, and Math.abs keeps every y
 * between 0 and 1.
 */
const POINTS = Array.from({ length: 250_000 }, (_, i) => [i / 7, Math.abs(Math.sin(i))])

const EDITS: [NodeType, key: string, value: unknown][] = [
  ['track', 'volume', 0.4],
  ['clip', 'name', 'Bass line'],
  ['clip', 'file', FILE],
  ['track', 'send:abcdefgh12345678', 0.5],
  ['device', 'p:12', 0.3],
  ['device', 'x:voices', 4],
  ['device', 'n:0a1b2c:0.1:Operator:12', 4],
  ['song', 'nt:timefilter.repeat', 1],
]

/** Microseconds a call; the first run warms up. */
function cost(times: number, run: () => void): number {
  // The whole loop is run twice and the quicker pass counts, so `run` is called 2 * times. `run`
  // has to be synchronous, since nothing awaits it.
  const ms = fastest(2, () => {
    for (let i = 0; i < times; i++) run()
  })
  // From milliseconds for all calls to microseconds for one: 40 ms over 200,000 calls is 0.2 µs.
  return (ms * 1000) / times
}

const bare = new Map(EDITS.map(([, key, value]) => [key, value]))
/**
 * One call goes through all eight edits, so the figure is for eight keys with their values, not
 * for one.
 */
const judged = cost(200_000, () => {
  for (const [type, key, value] of EDITS) validateValue(specFor(type, key)!, value)
})
let found = 0
const looked = cost(200_000, () => {
  for (const [, key, value] of EDITS) if (bare.get(key) === value) found++
})
// Used, or the look-ups would be optimised away.
if (found === 0) throw new Error('the bare Map is empty')
report(`${EDITS.length} keys and values`, judged, 'µs', {
  beside: `a bare Map: ${amount(looked, 'µs')}`,
})
// `times` falls as the props grow, which keeps the run short: three calls over 250,000 points
// already visit 750,000 points a pass.
for (const [what, type, props, times] of [
  ['500 parameters', 'device', { params: PARAMS }, 500],
  ['250,000 points', 'lane', { points: POINTS }, 3],
] as const) {
  const checked = cost(times, () => validateProps(type, props))
  const written = cost(times, () => JSON.stringify(props))
  report(what, checked, 'µs', { beside: `JSON.stringify: ${amount(written, 'µs')}` })
}
