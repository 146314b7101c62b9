// Whatever the schema allows must have a readable description: never an empty line, "undefined" or a
// raw key.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { envelopeId, laneId } from '../base/index.ts'
import type { Json } from '../base/index.ts'
import {
  CLIP_SETTINGS,
  NODE_TYPES,
  NOTE_TOOLS,
  SCHEMA,
  ZONE_FIELDS,
  specFor,
  validateValue,
} from '../schema/index.ts'
import type { NodeType, ValueSpec } from '../schema/index.ts'
import { randomValue, seededRandom } from '../testing/index.ts'
import { summarizeChanges } from './change-lines.ts'
import { DEVICE_SETTING_LABELS } from './device-settings.ts'
import { conflictLabel } from './node-paths.ts'
import { MIDI_CLIP, Session, create, envelope, lane, notes, set } from './session.testing.ts'

/**
 * Trimming first matters for the lists written over several lines, whose outer line breaks would
 * otherwise give empty keys.
 */
const list = (keys: string): string[] => keys.trim().split(/\s+/)
/**
 * A plain string is taken letter by letter: "svknc" makes five keys, one for each letter.
 */
const prefixed = (prefix: string, names: Iterable<string>): string[] =>
  Array.from(names, (name) => prefix + name)

/** At least one key of each family that the schema knows. */
const FAMILY_KEYS: Partial<Record<NodeType, string[]>> = {
  song: [...list('nt:stacks.chords ov:tempo'), ...prefixed('nt:', Object.keys(NOTE_TOOLS))],
  master: list('ov:volume ov:panL ov:crossfader pas@d001.0'),
  track: list('send:r001 sendOn:r001 ov:mute ov:panR ov:send:r001 pas@d001.0'),
  return: list('send:r002 sendOn:r002 ov:mute ov:panR ov:send:r002 pas@d001.0'),
  clip: [
    ...list('render@d001 renderSig@d001 cap@d001 capSig@d001 pas@d001.0'),
    ...prefixed('ws:', Object.keys(CLIP_SETTINGS)),
  ],
  device: [
    ...prefixed('x:', Object.keys(DEVICE_SETTING_LABELS)),
    ...prefixed('x:zone.0a1b2c3d.0.', ZONE_FIELDS),
    ...prefixed('np:0a1b2c:1.0:', 'svknc'),
    ...list(`
      p:0 x:macro_info.1 x:new_setting.2 vp:0a1b2c3d.5 ov:p:0 ov:c:0:volume
      c:0:volume c:0:choke c:0:in c:0:info c:0:send1 c:0:z.send_on.0 c:0:z.vel_fade_min
      c:0:z.audio_to c:r1:mute c:0a1b2c:0.1.2:choke
      n:0a1b2c:1.0:Eq8:7 n:0a1b2c:1.0:Eq8:x.voices n:0a1b2c:1.0:Eq8:e.wtmod.3
      n:0a1b2c:1.0:Eq8:e.hi_quality
      mx:obj-7.1::x mx:obj-90 nm:0a1b2c:0.1:MxDeviceInstrument:obj-7.1::x
    `),
  ],
}

/**
 * Candidate values for one property. Specs of kind "json" get five generated values, the same on
 * each run because the seed is fixed. The rest draw on one mixed pool of limits, choices and
 * samples, from which `validateValue` drops what the spec does not accept.
 */
function values(spec: ValueSpec): Json[] {
  if (spec.kind === 'json') {
    const random = seededRandom(1)
    return Array.from({ length: 5 }, () => randomValue(random, spec, ['s001', 't001']))
  }
  const bounds = 'min' in spec ? [spec.min, spec.max] : []
  const choices = 'values' in spec ? spec.values : []
  return [...bounds, ...choices, true, false, 'Sub', '', 's001', null].filter(
    (value) => validateValue(spec, value) === null,
  )
}

/** The nodes on which each type's keys are tried; clips in both views. */
const SUBJECTS: Record<NodeType, string> = {
  song: 'song',
  master: 'master',
  track: 't002',
  return: 'r001',
  scene: 's001',
  clip: 'c001 c002',
  note: 'c001-n0',
  envelope: envelopeId('c001', 'mixer:volume'),
  device: 'd001',
  lane: laneId('t001', 'd001:0'),
  locator: 'l001',
  groove: 'gr01',
  take: 'k001',
  conflict: 'x001',
}

/**
 * Parents stand before what they hold, and targets before the automation that points at them. The
 * first test deletes in reverse order, so each node goes by itself and not in a cascade. Several
 * nodes are unnamed on purpose for the test's sake, so that wordings without a name are tried too.
 */
const NODES = [
  create('track', 't001', { kind: 'midi' }),
  create('track', 't002', { kind: 'midi' }),
  create('return', 'r001'),
  create('return', 'r002', { name: 'Echo' }),
  create('scene', 's000'),
  create('scene', 's001'),
  create('clip', 'c001', MIDI_CLIP),
  create('clip', 'c002', { kind: 'midi', view: 'session', scene: 's000', length: 4 }),
  ...notes('c001', 1),
  create('device', 'd001', { className: 'Eq8' }),
  create('device', 'd002', { className: '' }),
  envelope('c001', 'mixer:volume'),
  lane('t001', 'd001:0'),
  create('locator', 'l001', { time: 1 }),
  create('groove', 'gr01', { name: '' }),
  create('take', 'k001'),
  create('conflict', 'x001', { target: 't001', kind: 'value', what: 'a track' }),
]

/**
 * Quoted names are emptied first, since a person may name a track anything.
 */
function assertReadable(text: string, key: string): void {
  // Names are the people's own; Live itself writes these two with a capital inside.
  const words = text.replace(/“[^”]*”/g, '“”').replace(/PlayThrough|HiQ/g, 'Live')
  // Looks for traces of code: a capital after a small letter, "_" or "@", a colon or a dot with no
  // space after it, as in "x:voices" or "scale.root". It also finds stray spaces and the empty
  // text. "review: a track" passes because of its space.
  const raw = /undefined|NaN|null|\[object|[a-z][A-Z]|[_@]|:\S|[a-z]\.[a-z]|^\s|\s$|\s\s|^$/.exec(
    words,
  )
  // An empty text matches `^$` with "", which is not undefined, so it fails as it must; a test for
  // a truthy match would let it through.
  assert.equal(raw?.[0], undefined, `${key}: "${text}"`)
}

test('every create and delete has a readable description', () => {
  const session = new Session()
  for (const op of NODES) {
    for (const text of session.lines(op)) assertReadable(text, `a new ${op.type}`)
  }
  for (const op of NODES.toReversed()) {
    for (const text of session.lines({ op: 'delete', id: op.id })) {
      assertReadable(text, `a deleted ${op.type}`)
    }
  }
})

for (const type of NODE_TYPES) {
  test(`every change of a ${type} has a readable description`, () => {
    const { props, dynamic = [] } = SCHEMA[type]
    const families = FAMILY_KEYS[type] ?? []
    for (const { prefix, spec } of dynamic) {
      // Compares the spec objects themselves, so a sample counts only if `specFor` resolves it to
      // this very family. A family added to the schema without a sample key fails here.
      const known = families.some((key) => specFor(type, key) === spec)
      assert.ok(known, `no sample of a "${prefix}" family`)
    }
    for (const key of [...props.keys(), ...families]) {
      const spec = specFor(type, key)
      assert.ok(spec, `"${key}" is no key`)
      // Such keys are not changed after creation, so there is no line to test.
      if (spec.immutable) continue
      // A new session for each key keeps the values of one key out of the lines of another. Within
      // a key the values follow on each other, so changes from one value to the next are covered
      // as well.
      const session = new Session()
      session.edit(...NODES)
      let tried = 0
      for (const id of SUBJECTS[type].split(' ')) {
        // The label of a conflict on the same key has to be readable too, and it needs no change
        // to be applied.
        if (type !== 'conflict') {
          assertReadable(conflictLabel(session.ben, id, [key], 'value'), key)
        }
        for (const value of values(spec)) {
          const result = session.ben.apply(set(id, { [key]: value }))
          // A value may fit its spec and still not be applied, for instance in one of the two clip
          // views.
          if (result.status !== 'applied') continue
          tried++
          for (const { text } of summarizeChanges(session.ben, result.changes)) {
            assertReadable(text, `${key} = ${JSON.stringify(value)}`)
          }
        }
      }
      // Without this, a key whose values were all turned down would pass without a single line
      // having been read.
      assert.ok(tried > 0, `no value of "${key}" was tried`)
    }
  })
}
