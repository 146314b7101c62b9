/*
 * Checks which controls `flashTargets` points out for a batch of edits. A table holds the expected
 * targets and the ops of each case, and a loop makes one test of each entry. Each test gets its
 * own session with the same track, return, clip and two devices, so cases cannot affect each
 * other. The order of the targets counts in the comparison.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { laneId } from '../base/index.ts'
import type { DocOp } from '../document/index.ts'
import { flashTargets } from './flash-targets.ts'
import type { FlashTarget } from './flash-targets.ts'
import { MIDI_CLIP, Session, create, envelope, lane, remove, set } from './session.testing.ts'

const FILE = { sha256: 'a'.repeat(64), name: 'Pad.adv', size: 9 }
/**
 * Builds the key of something inside a rack; the part passed in tells which nested device and
 * which setting.
 */
const rack = (key: string) => `n:0a1b2c:${key}`

/**
 * First the expected targets, then the ops. Repeated changes give one target: `name`, `info` and
 * `color` of t001 share a single "track". In the second case "p:3" is the fifth setting and is
 * dropped, and the repeated "p:0" adds nothing. Deleted nodes such as r001 give no target.
 */
const CASES: Record<string, [FlashTarget[], ...DocOp[]]> = {
  'the song and the mixer, each control once': [
    [
      { id: 'song', kind: 'tempo' },
      { id: 'song', kind: 'signature' },
      { id: 't001', kind: 'volume' },
      { id: 't001', kind: 'send', ref: 'r001' },
      { id: 't001', kind: 'track' },
    ],
    set('song', { tempo: 90, sigNum: 3, sigDen: 8, swing: 1 }),
    set('t001', { volume: 0.1, 'send:r001': 1, name: 'Lead', info: 'x' }),
    set('t001', { volume: 0.2, color: 5 }),
  ],
  'at most four settings of a device': [
    [
      ...[0, 1, 2].map((index): FlashTarget => ({ id: 'd001', kind: 'param', ref: 't001', index })),
      { id: 'd001', kind: 'param', ref: 't001', key: rack('1.0:Eq8:7') },
    ],
    set('d001', { 'p:0': 1, 'p:1': 1, 'p:2': 1, [rack('1.0:Eq8:7')]: 1, 'p:3': 1 }),
    set('d001', { 'p:0': 0 }),
  ],
  'one target for each device inside a rack': [
    [
      { id: 'd001', kind: 'device', ref: 't001', key: rack('1.0:Eq8:x.voices') },
      { id: 'd001', kind: 'device', ref: 't001', key: rack('2.0:Eq8:x.voices') },
      { id: 'd001', kind: 'device', ref: 't001' },
    ],
    set('d001', { [rack('1.0:Eq8:x.voices')]: 1, [rack('1.0:Eq8:x.graph')]: 1 }),
    set('d001', { [rack('2.0:Eq8:x.voices')]: 1, 'x:voices': 2, 'c:0:mute': true }),
  ],
  'the tracks of devices that came, went, moved or got new contents': [
    [
      { id: 't001', kind: 'track' },
      { id: 'master', kind: 'track' },
    ],
    set('d001', { preset: FILE }),
    create('device', 'd003', { className: 'Eq8' }),
    { op: 'move', id: 'd002', parent: 'master' },
    remove('d001'),
  ],
  'lanes, but no envelopes and nothing that is gone': [
    [{ id: 't001', kind: 'lane', ref: 'mixer:pan' }],
    lane('t001', 'mixer:pan'),
    { op: 'splice', id: laneId('t001', 'mixer:pan'), from: 1, to: 1, points: [[1, 1]] },
    envelope('c001', 'mixer:pan'),
    set('r001', { volume: 1 }),
    remove('r001'),
  ],
}

for (const [name, [targets, ...ops]] of Object.entries(CASES)) {
  test(`Live outlines ${name}`, () => {
    const session = new Session()
    // The setup is applied separately, so that its creations are not among the changes handed to
    // `flashTargets`.
    session.edit(
      create('track', 't001', { kind: 'midi' }),
      create('return', 'r001'),
      create('clip', 'c001', MIDI_CLIP),
      create('device', 'd001', { className: 'InstrumentGroupDevice' }),
      create('device', 'd002', { className: 'Eq8' }),
    )
    assert.deepEqual(flashTargets(session.ben, session.edit(...ops)), targets)
  })
}
