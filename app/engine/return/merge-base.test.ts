/*
 * Checks how a merge base is filled in and how keys that share one file merge together, using real
 * core documents. One helper builds each side of a merge, so base, mine and theirs hold the same
 * node id and merge3 can compare them. The pairing rules run on those documents before merge3
 * reads them. The last tests need no document and check key classes and a stored ledger.
 */
import { deepEqual, equal } from 'node:assert/strict'
import { test } from 'node:test'
import { Doc, merge3, noopLogger, valuesEqual, nestedSoundKey } from '@vantoro/core'
import type { NodeType, Props } from '@vantoro/core'
import {
  NOT_KNOWN,
  agreedOf,
  carriedKey,
  carrierOf,
  presetTogether,
  resumeKeyOf,
  sameByHash,
  setBase,
  soundTogether,
} from './index.ts'

const same = sameByHash(valuesEqual)
const file = (digit: string) => ({ sha256: digit.repeat(64), name: `file ${digit}`, size: 1 })
const KNOB = 'vp:d90a905b.3'
const ZONE = 'x:delay_mode'

function docWith(props: Props): Doc {
  const doc = Doc.empty()
  const device = { className: 'PluginDevice', kind: 'audio_effect', ...props }
  // Checked at once, since a refused create would otherwise only show later as a missing device.
  equal(
    doc.apply({
      op: 'create',
      id: 'device',
      type: 'device',
      parent: 'master',
      order: 'a0',
      props: device,
    }).status,
    'applied',
  )
  return doc
}

test('a base that is not known is neither side’s, and a bad value takes no good one along', () => {
  const base = docWith({ [KNOB]: 0.1 })
  base.apply({ op: 'set', id: 'song', props: { metronome: true } })
  const sides = [
    { pluginState: file('a'), [KNOB]: 0.5, metronome: true },
    { [KNOB]: 0.25, metronome: false },
  ]
  // The knob stood at 0.1 and the sides say 0.5 and 0.25; it must end at a value unlike both. The
  // number as a name makes setBase return false, yet the other keys are still set.
  const wanted = {
    pluginState: NOT_KNOWN,
    [KNOB]: NOT_KNOWN,
    preset: { sha256: 'c'.repeat(64) },
    name: 7,
  }
  equal(setBase(base, 'device', wanted, sides, noopLogger), false)
  const { props } = base.get('device')!
  deepEqual(
    [
      same(props.pluginState, file('0'), 'pluginState'),
      props[KNOB],
      same(props.preset, file('c'), 'preset'),
    ],
    [true, 0.75, true],
  )
  // The sides hold true and false, which leaves no third boolean, so the key must end up unset.
  setBase(base, 'song', { metronome: NOT_KNOWN }, sides, noopLogger)
  equal(base.get('song')!.props.metronome, undefined)
  const track = { type: 'track', parent: 'song', order: 'a0', props: { kind: 'midi' } } as const
  base.apply({ op: 'create', id: 'track', ...track })
  equal(setBase(base, 'track', { group: NOT_KNOWN }, [{ group: 'one' }, {}], noopLogger), true)
})

test('a sound goes with its knobs, and a preset with what it carries', () => {
  const sound = { pluginState: file('a'), [KNOB]: 0.1 }
  const inside = nestedSoundKey('00ff00', '0.0', 's')
  const rack = { preset: file('a'), [ZONE]: 0, [inside]: file('a') }
  // In the first row only mine has a new sound, so the old knob value is cleared with null. In the
  // second, theirs also moved the knob to 0.9, so both keys clash and nothing is applied.
  const cases: [base: Props, mine: Props, theirs: Props, clashing: string[], applied: Props][] = [
    [sound, { pluginState: file('b') }, sound, [], { pluginState: file('b'), [KNOB]: null }],
    [sound, { pluginState: file('b') }, { ...sound, [KNOB]: 0.9 }, ['pluginState', KNOB], {}],
    [
      sound,
      { ...sound, [KNOB]: 0.9 },
      { pluginState: file('b'), [KNOB]: null },
      ['pluginState', KNOB],
      {},
    ],
    [
      sound,
      { pluginState: file('b') },
      { pluginState: { ...file('b'), name: 'other' }, [KNOB]: null },
      [],
      {},
    ],
    [rack, { ...rack, preset: file('b') }, { ...rack, [ZONE]: 1 }, ['preset', ZONE], {}],
    [
      rack,
      { ...rack, preset: file('b'), [inside]: null },
      { ...rack, [ZONE]: 1 },
      [inside, 'preset', ZONE],
      {},
    ],
    [rack, { ...rack, preset: file('b') }, { ...rack, name: 'Wide' }, [], { preset: file('b') }],
  ]
  for (const [before, ours, theirs, clashing, applied] of cases) {
    const [base, mine, current] = [docWith(before), docWith(ours), docWith(theirs)]
    // The results are ignored here, so what the rules do must show in the three documents that
    // merge3 reads next.
    for (const rule of [soundTogether, presetTogether]) rule(base, mine, current, same, noopLogger)
    const { ops, conflicts } = merge3(base, mine, current, { author: { name: 'Ben' }, same })
    deepEqual(
      conflicts.flatMap(({ keys }) => keys),
      clashing,
    )
    deepEqual(Object.assign({}, ...ops.map((op) => op.op === 'set' && op.props)), applied)
  }
})

test("what came with the person's own earlier file is no collaborator's change", () => {
  const [base, mine, current] = ['a', 'c', 'b'].map((digit) => docWith({ preset: file(digit) }))
  mine!.apply({ op: 'set', id: 'device', props: { [ZONE]: 1 } })
  equal(presetTogether(base!, mine!, current!, same, noopLogger), 1)
  // Says that Ben himself wrote the current preset "b", so his newer "c" replaces it without a
  // conflict and brings the zone setting along.
  const writer = (_: string, key: string) => (key === 'preset' ? { name: 'Ben', own: true } : null)
  const settings = { author: { name: 'Ben' }, same, provenance: { writer }, carrier: carrierOf }
  const { ops } = merge3(base!, mine!, current!, settings)
  deepEqual(ops, [{ op: 'set', id: 'device', props: { preset: file('c'), [ZONE]: 1 } }])
})

test('where the classes of keys overlap, the more special one holds', () => {
  // "c:0:z.key" also fits the snapshot prefix "c:*", but helpers are tested first. "constructor"
  // stays unknown because the lookups by key use maps and sets, which ignore inherited names.
  const cases: [NodeType, string, string][] = [
    ['device', 'np:00ff00:0.1:s', 'file'],
    ['device', 'np:00ff00:0.1:v', 'derived'],
    ['device', 'c:0:z.key', 'helper'],
    ['device', 'c:0:volume', 'snapshot'],
    ['device', 'constructor', 'unknown'],
    ['song', 'pas@ann', 'derived'],
    ['song', 'quantizeTo', 'helper'],
    ['envelope', 'points', 'lane'],
    ['clip', 'grooveId', 'cleared'],
  ]
  deepEqual(
    cases.map(([type, key]) => [type, key, resumeKeyOf(type, key).class]),
    cases,
  )
  // The knob is a helper key too, but carriedKey excludes the "vp:" prefix; "p:1" is a snapshot
  // key.
  deepEqual([ZONE, KNOB, 'p:1'].map(carriedKey), [true, false, false])
})

test('a stored ledger loses only what is malformed, whatever its ids are', () => {
  // Parsed from text because JSON.parse makes "__proto__" an own key, while an object literal
  // would set the prototype. The numeric key is dropped but its word stays.
  const stored = '{"__proto__":{"sound":{"word":"w","key":7},"other":{},"blob":3},"gone":[]}'
  deepEqual(
    agreedOf(JSON.parse(stored)),
    new Map([['__proto__', new Map([['sound', { word: 'w' }]])]]),
  )
})
