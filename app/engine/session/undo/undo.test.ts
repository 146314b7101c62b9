import { deepEqual, equal, match, ok } from 'node:assert/strict'
import { test } from 'node:test'
import { setImmediate } from 'node:timers/promises'
import {
  Doc,
  Emitter,
  NO_CHAIN,
  canonicalJson,
  envelopeId,
  inverseOps,
  laneId,
  noopLogger,
  parseOp,
} from '@vantoro/core'
import type {
  BatchMessage,
  CreateOp,
  DocChange,
  DocNode,
  DocOp,
  Props,
  SyncEvents,
} from '@vantoro/core'
import { ManualClock, randomOp, randomSong, seededRandom } from '@vantoro/core/testing'
import type { BridgeEvents, LiveBridge, UndoHist } from '../../live/index.ts'
import type { Workers } from '../live-sync/workers.ts'
import { UndoHistory } from './index.ts'
import { planInverse } from './plan-inverse.ts'

const set = (id: string, props: Props): DocOp => ({ op: 'set', id, props })
const track = (id: string, props: Props = {}): DocOp => ({
  op: 'create',
  id,
  type: 'track',
  parent: 'song',
  order: 'a0',
  props: { kind: 'midi', name: 'Keys', volume: 0.5, pan: 0, ...props },
})
const device = (id: string, parent: string, kind = 'audio_effect'): DocOp => ({
  op: 'create',
  id,
  type: 'device',
  parent,
  order: 'a0',
  props: { className: 'Any', kind },
})
const scene = (id: string): DocOp => ({
  op: 'create',
  id,
  type: 'scene',
  parent: 'song',
  order: `a${id.at(-1)}`,
  props: {},
})
const slotClip = (id: string, parent: string, slot: string): DocOp => ({
  op: 'create',
  id,
  type: 'clip',
  parent,
  props: { view: 'session', kind: 'midi', scene: slot, length: 4 },
})
const NOTE = { pitch: 60, start: 0, duration: 1 }
const clipAt = (id: string, start: number, startMarker = 0): DocOp => {
  const props = { view: 'arrangement', kind: 'midi', start, length: 8 - startMarker, startMarker }
  return { op: 'create', id, type: 'clip', parent: 't001', props }
}
const lane = (target: string, points: number[][]): DocOp => ({
  op: 'create',
  id: laneId('t001', target),
  type: 'lane',
  parent: 't001',
  props: { target, kind: 'float', points },
})

function changesOf(doc: Doc, ops: DocOp[]): DocChange[] {
  return ops.flatMap((op) => {
    const result = doc.apply(op)
    return result.status === 'applied' ? result.changes : []
  })
}

test('taking back a random step restores every node and every value that the song had', () => {
  for (let seed = 70; seed < 110; seed++) {
    const random = seededRandom(seed)
    const doc = randomSong(random, 120)
    const before = doc.toSnapshot().nodes
    const ops = Array.from({ length: 1 + random.int(4) }, () => parseOp(randomOp(random, doc)))
    const changes = changesOf(
      doc,
      ops.filter((op) => typeof op !== 'string'),
    )
    const plan = planInverse(changes, doc)
    equal(plan.kept, 0, `seed ${seed}`)
    changesOf(doc, plan.ops)
    equal(doc.size, before.length, `seed ${seed}`)
    for (const node of before) {
      const now = doc.get(node.id)
      // A key that the step added may stay: an operation can't remove one.
      const expected = { ...node, props: { ...now?.props, ...node.props } }
      equal(canonicalJson(now), canonicalJson(expected), `seed ${seed}`)
    }
  }
})

test('what somebody else changed since is left alone and counted', () => {
  const pan = lane('mixer:pan', [[0, 0.2]])
  const synth = device('d008', 't009', 'instrument')
  const cases: [own: DocOp[], theirs: DocOp[], left: DocOp[]][] = [
    [
      [set('t001', { name: 'Lead', volume: 0.1 })],
      [set('t001', { name: 'Bass' })],
      [set('t001', { volume: 0.5 })],
    ],
    [[track('t002')], [device('d001', 't002')], []],
    [[device('d001', 't001'), set('t001', { name: 'Lead' })], [{ op: 'delete', id: 't001' }], []],
    [[scene('s001')], [slotClip('c001', 't001', 's001')], []],
    [[pan], [{ op: 'splice', id: pan.id, from: 4, to: 4, points: [[4, 0.7]] }], []],
    // A track plays one instrument.
    [[{ op: 'delete', id: 'd009' }], [synth], []],
    [[{ op: 'move', id: 'd009', parent: 't001', order: 'a0' }], [synth], []],
  ]
  for (const [own, theirs, left] of cases) {
    const doc = Doc.empty()
    changesOf(doc, [track('t001'), track('t009'), device('d009', 't009', 'instrument')])
    const changes = changesOf(doc, own)
    changesOf(doc, theirs)
    deepEqual(planInverse(changes, doc), { ops: left, kept: 1 })
  }
})

test('each clip gets its own slot back', () => {
  const replaced: DocOp = { op: 'delete', id: 'c001' }
  const steps: DocOp[][] = [
    [replaced, slotClip('c009', 't001', 's001')],
    [replaced, set('c002', { scene: 's001' })],
    [{ op: 'move', id: 'c001', parent: 't002', order: null }, set('c001', { scene: 's003' })],
  ]
  for (const step of steps) {
    const doc = Doc.empty()
    changesOf(doc, [track('t001'), track('t002'), ...['s001', 's002', 's003'].map(scene)])
    const clips = [slotClip('c001', 't001', 's001'), slotClip('c002', 't001', 's002')]
    changesOf(doc, [...clips, slotClip('c003', 't002', 's001')])
    const slots = () =>
      doc
        .all()
        .flatMap(({ id, parent, props }) =>
          props.scene ? JSON.stringify([id, parent, props.scene]) : [],
        )
        .sort()
    const before = slots()
    changesOf(doc, planInverse(changesOf(doc, step), doc).ops)
    deepEqual(slots(), before)
  }
})

test('a track that was flattened takes its clips back', () => {
  const doc = Doc.empty()
  changesOf(doc, [track('t001'), scene('s001'), slotClip('c001', 't001', 's001')])
  const changes = changesOf(doc, [{ op: 'delete', id: 'c001' }, set('t001', { kind: 'audio' })])
  changesOf(doc, planInverse(changes, doc).ops)
  deepEqual([doc.get('t001')?.props.kind, doc.has('c001')], ['midi', true])
})

test('a track that was flattened stays so once somebody else has put audio there', () => {
  const doc = Doc.empty()
  const synth = device('d001', 't001', 'instrument')
  const audio = (id: string, slot: string): DocOp => {
    const props = { view: 'session', kind: 'audio', scene: slot, length: 4 }
    return { op: 'create', id, type: 'clip', parent: 't001', props }
  }
  changesOf(doc, [track('t001'), synth, scene('s001'), scene('s002')])
  changesOf(doc, [slotClip('c001', 't001', 's001')])
  const changes = changesOf(doc, [
    { op: 'delete', id: 'c001' },
    { op: 'delete', id: 'd001' },
    set('t001', { kind: 'audio' }),
    audio('c002', 's001'),
  ])
  changesOf(doc, [audio('c003', 's002')])
  deepEqual(planInverse(changes, doc).ops, [])
})

test('a lane that one step deleted and drew again comes back as it was', () => {
  const doc = Doc.empty()
  const drawn = lane('mixer:volume', [[0, 0.2]])
  const { id } = drawn
  changesOf(doc, [track('t001'), drawn])
  const changes = changesOf(doc, [{ op: 'delete', id }, lane('mixer:volume', [[0, 0.9]])])
  changesOf(doc, planInverse(changes, doc).ops)
  deepEqual(doc.get(id)?.props.points, [[0, 0.2]])
})

interface Answers {
  applyEdits?: Workers['gate']['applyEdits']
  undoLive?: LiveBridge['undoLive']
}

function history({ applyEdits, undoLive = async () => ({ done: false }) }: Answers = {}) {
  const clock = new ManualClock()
  const doc = Doc.empty()
  const confirmed = { confirmedDoc: doc, hasPendingWrite: () => false }
  const nothingUnsent = {
    isMerging: false,
    unconfirmedEdits: () => [],
    submitLate() {},
    holdsTouchedBy: () => [],
  }
  const client = Object.assign(new Emitter<SyncEvents>(), { doc, ...confirmed, ...nothingUnsent })
  client.doc.apply(track('t001'))
  const edit = (...ops: DocOp[]) =>
    ops.map((op) => {
      // Else the session refuses it.
      equal(typeof parseOp(op), 'object')
      const result = client.doc.apply(op)
      const changes = result.status === 'applied' ? result.changes : []
      client.emit('change', { origin: 'local', kind: 'edit', changes })
      return result
    })
  const byOthers = (...ops: DocOp[]): void => {
    const changes = changesOf(doc, ops)
    const batch = {} as BatchMessage
    client.emit('change', { origin: 'remote', changes, committed: changes, batch })
  }
  const no = (): undefined => {}
  const bridge = Object.assign(new Emitter<BridgeEvents>(), {
    heardAll: async () => true,
    undoLive,
  })
  const ctx = { bridge, client, clock, log: noopLogger, pointsInLive: no, failed: new Map() }
  const workers = {
    build: { asPerson: <Result>(work: () => Result) => work() },
    capture: {
      contentsTakenBack: no,
      isSharing: no,
      priorValue: no,
      rackLayout: no,
      shareTakes() {},
      takesOn: () => [],
      wasRecording: no,
    },
    gate: { applyEdits: applyEdits ?? ((ops: DocOp[]) => edit(...ops)), shareDone: no },
    presets: { records: { loadedOf: no }, besideOthers: async () => new Map() },
    reconciler: { awaits: no, cutsFor: null },
  }
  const undo = new UndoHistory(ctx as never, workers as never, true)
  return {
    clock,
    client,
    doc: client.doc,
    edit,
    byOthers,
    hist: (report: UndoHist) => bridge.emit('hist', report),
    undo,
    props: () => client.doc.get('t001')!.props,
  }
}

const file = (name: string) => ({ sha256: name.repeat(64), name: 'Kit.adg', size: 1 })
const KIT = { 'c:0:name': 'Kick', 'c:0:mute': true, 'c:1:name': 'Hat', 'c:1:mute': false }
const HAT_ALONE = { 'c:0:name': 'Hat', 'c:0:mute': false, 'c:1:name': NO_CHAIN }

test('steps follow the chains of a rack, and the sounds in it, to their new places', async () => {
  const { client, edit, undo } = history()
  const [sound, soundNow] = [`np:aaaaaa:1.0:s`, `np:bbbbbb:0.0:s`]
  const props = { ...KIT, preset: file('a'), [sound]: file('1') }
  edit(device('rack', 't001'), set('rack', props))
  undo.clear()
  edit(set('rack', { 'c:1:mute': true, [sound]: file('2') }))
  const changes = changesOf(client.doc, [
    set('rack', { ...HAT_ALONE, 'c:0:mute': true, preset: file('b') }),
    set('rack', { [sound]: file('0'), [soundNow]: file('2') }),
  ])
  client.emit('change', {
    origin: 'remote',
    changes,
    committed: changes,
    batch: {} as BatchMessage,
  })
  ok((await undo.undoStep()).done)
  const rack = client.doc.get('rack')!.props
  deepEqual([rack['c:0:mute'], rack[soundNow]], [false, file('1')])
})

test('a chain that comes back gets its place, and the others keep what was said of them since', () => {
  const doc = Doc.empty()
  changesOf(doc, [
    track('t001'),
    device('rack', 't001'),
    set('rack', { ...KIT, preset: file('a') }),
  ])
  const changes = changesOf(doc, [set('rack', { ...HAT_ALONE, preset: file('b') })])
  changesOf(doc, [set('rack', { 'c:0:mute': true })])
  const { ops, kept } = planInverse(changes, doc)
  changesOf(doc, ops)
  const { className: _, kind: __, ...rack } = doc.get('rack')!.props
  deepEqual([kept, rack], [0, { ...KIT, 'c:1:mute': true, preset: file('a') }])
})

test('steps go back to where their clips lie now that somebody inserted time or cut them, but silence nobody who worked in it', async () => {
  const { clock, doc, edit, byOthers, undo } = history()
  const starts = (): unknown[] => doc.children('t001', 'clip').map(({ props }) => props.start)
  changesOf(doc, [clipAt('c001', 0), clipAt('c002', 8), clipAt('c003', 16), clipAt('c004', 24)])
  edit({ op: 'delete', id: 'c003' })
  byOthers(set('c004', { start: 32 }), set('c002', { start: 16 }))
  await undo.undoStep()
  deepEqual(starts(), [0, 16, 24, 32])
  const insert = (...ends: number[]): DocOp[] =>
    ends.map((start, i) => set(`c00${4 - i}`, { start }))
  clock.run('1 s')
  edit(...insert(40, 32, 24))
  byOthers(...insert(44, 36))
  await undo.undoStep()
  deepEqual(starts(), [0, 16, 28, 36])
  edit(...insert(44, 36, 24))
  byOthers(clipAt('c005', 16))
  match((await undo.undoStep()).message, /by somebody else: it is left as it is/)
  deepEqual(starts(), [0, 24, 36, 44, 16])
  clock.run('1 s')
  edit({ op: 'delete', id: 'c005' }, set('c002', { start: 16 }), set('c003', { start: 28 }))
  byOthers(set('c003', { length: 2 }), clipAt('c006', 30, 2))
  await undo.undoStep()
  deepEqual(starts(), [0, 24, 36, 44, 16, 38])
})

test('what was dragged or removed goes back to where its music lies now that others changed time in several places', async () => {
  const { clock, doc, edit, byOthers, undo } = history()
  const moveTo = (places: Record<string, number>): DocOp[] =>
    Object.entries(places).map(([id, start]) => set(id, { start }))
  const locator = { op: 'create', id: 'l001', type: 'locator', parent: 'song' } as const
  const drawn = lane(
    'mixer:pan',
    [2, 18, 33, 42].map((beat) => [beat, beat / 100]),
  )
  const clips = [0, 8, 16, 24, 32, 40, 48].map((beat, place) => clipAt(`c00${place + 1}`, beat))
  changesOf(doc, [...clips, drawn, { ...locator, props: { time: 18 } }])
  edit(...moveTo({ c004: 88, c003: 80 }))
  clock.run('1 s')
  edit({ op: 'delete', id: drawn.id }, { op: 'delete', id: 'l001' })
  // Four beats come in front, and eight go with a clip.
  const later = moveTo({ c002: 12, c001: 4, c006: 36, c007: 44, c003: 76, c004: 84 })
  byOthers({ op: 'delete', id: 'c005' }, ...later)
  await undo.undoStep()
  const beats = (doc.get(drawn.id)!.props.points as number[][]).map(([beat]) => beat)
  deepEqual([doc.get('l001')?.props.time, ...beats], [22, 6, 22, 38])
  await undo.undoStep()
  deepEqual(
    ['c003', 'c004'].map((id) => doc.get(id)?.props.start),
    [20, 28],
  )
})

test('removed automation also follows time that moved a single clip, with a locator', async () => {
  const { doc, edit, byOthers, undo } = history()
  const drawn = lane('mixer:pan', [[26, 0.5]])
  const locator = { op: 'create', id: 'l001', type: 'locator', parent: 'song' } as const
  changesOf(doc, [
    drawn,
    clipAt('c001', 8),
    clipAt('c002', 24),
    { ...locator, props: { time: 24 } },
  ])
  edit({ op: 'delete', id: drawn.id })
  byOthers(set('c002', { start: 28 }), set('l001', { time: 28 }))
  await undo.undoStep()
  deepEqual(doc.get(drawn.id)?.props.points, [[30, 0.5]])
})

test('removed automation also follows time that came where as much went elsewhere', async () => {
  const { doc, edit, byOthers, undo } = history()
  const drawn = lane('mixer:pan', [[26, 0.5]])
  changesOf(doc, [drawn, ...[0, 8, 16, 24, 32, 40].map((beat) => clipAt(`c0${beat + 10}`, beat))])
  edit({ op: 'delete', id: drawn.id })
  const moves = [24, 16, 8].map((beat) => set(`c0${beat + 10}`, { start: beat + 8 }))
  byOthers({ op: 'delete', id: 'c042' }, ...moves)
  await undo.undoStep()
  deepEqual(doc.get(drawn.id)?.props.points, [[34, 0.5]])
})

test('removed automation also follows when others take back time that they had inserted amid its clip', async () => {
  const { doc, edit, byOthers, undo } = history()
  const drawn = lane('mixer:pan', [[14, 0.5]])
  const clips = [
    clipAt('c001', 0, 4),
    clipAt('c002', 12, 4),
    clipAt('c003', 16),
    clipAt('c004', 24),
  ]
  changesOf(doc, [drawn, ...clips])
  edit({ op: 'delete', id: drawn.id })
  const moves = [set('c003', { start: 8 }), set('c004', { start: 16 })]
  byOthers({ op: 'delete', id: 'c002' }, ...moves, set('c001', { length: 8 }))
  await undo.undoStep()
  deepEqual(doc.get(drawn.id)?.props.points, [[6, 0.5]])
})

test('a clip gets back the beginning that a step trimmed, wherever others have put it or its end since', async () => {
  const cases: [byOthers: Props, place: unknown[]][] = [
    [{ start: 40 }, [38, 8, 0]],
    [{ length: 3 }, [8, 5, 0]],
    [{ startMarker: 3, start: 11, length: 5 }, [11, 5, 3]],
  ]
  for (const [byOthers, place] of cases) {
    const song = history()
    changesOf(song.doc, [clipAt('c001', 8)])
    song.edit(set('c001', { start: 10, startMarker: 2, length: 6 }))
    song.byOthers(set('c001', byOthers))
    await song.undo.undoStep()
    const { start, length, startMarker } = song.doc.get('c001')!.props
    deepEqual([start, length, startMarker], place)
  }
})

test('a clip gets back the beginning that a step trimmed, and what others have cut off it stays in place', async () => {
  const { doc, edit, byOthers, undo } = history()
  changesOf(doc, [clipAt('c001', 8)])
  edit(set('c001', { start: 10, startMarker: 2, length: 6 }))
  byOthers(set('c001', { length: 2 }), clipAt('c002', 12, 4))
  await undo.undoStep()
  deepEqual(
    doc.children('t001', 'clip').map(({ props }) => [props.start, props.length]),
    [
      [8, 4],
      [12, 4],
    ],
  )
})

test("a clip that an Undo brings back over another's lies in a take lane, and a Redo takes it away", async () => {
  const { doc, edit, byOthers, undo } = history()
  const note = (id: string, parent: string): DocOp => ({
    op: 'create',
    id,
    type: 'note',
    parent,
    props: NOTE,
  })
  const heard = (): string[] =>
    doc.children('t001', 'clip').flatMap(({ id, props }) => (props.take ? 'aside' : id))
  changesOf(doc, [clipAt('c001', 8), note('n001', 'c001')])
  edit({ op: 'delete', id: 'c001' })
  byOthers(clipAt('c002', 12))
  await undo.undoStep()
  deepEqual(heard().sort(), ['c001', 'c002'], 'an empty clip silences none')
  await undo.redoStep()
  byOthers(note('n002', 'c002'))
  match((await undo.undoStep()).message, /is in a take lane/)
  deepEqual(heard().sort(), ['aside', 'c002'])
  await undo.redoStep()
  deepEqual(heard(), ['c002'])
})

test("a clip that was dragged over one and comes back over another's lies in a take lane, and a Redo drags it again", async () => {
  const { doc, edit, byOthers, undo } = history()
  const note = { op: 'create', id: 'n003', type: 'note', parent: 'c003', props: NOTE } as const
  const starts = (): string[] =>
    doc
      .children('t001', 'clip')
      .map(({ props }) => `${Number(props.start)}${props.take ? ' aside' : ''}`)
      .sort()
  changesOf(doc, [clipAt('c001', 8), clipAt('c002', 16)])
  edit({ op: 'delete', id: 'c002' }, set('c001', { start: 16 }))
  byOthers(clipAt('c003', 8), note)
  const dragged = starts()
  match((await undo.undoStep()).message, /is in a take lane/)
  deepEqual(starts(), ['16', '8', '8 aside'])
  await undo.redoStep()
  deepEqual(starts(), dragged)
})

test('deleted time comes back between what others have left of both its sides', async () => {
  const { clock, doc, edit, byOthers, undo } = history()
  const start = (id: string, beat: number): DocOp => set(id, { start: beat })
  const starts = (): unknown[] => doc.children('t001', 'clip').map(({ props }) => props.start)
  changesOf(
    doc,
    [0, 8, 16, 24, 32].map((beat, place) => clipAt(`c00${place + 1}`, beat)),
  )
  edit(start('c005', 36))
  clock.run('1 s')
  edit({ op: 'delete', id: 'c002' }, start('c003', 8), start('c004', 16), start('c005', 28))
  clock.run('1 s')
  byOthers(
    set('c001', { length: 4 }),
    { op: 'delete', id: 'c003' },
    start('c004', 4),
    start('c005', 16),
  )
  byOthers(set('c005', { length: 4 }), clipAt('c006', 24, 4))
  await undo.undoStep()
  await undo.undoStep()
  deepEqual(starts(), [0, 4, 12, 20, 28])
})

test('automation comes back with deleted time now that others have inserted some in front', async () => {
  const { doc, edit, byOthers, undo } = history()
  const points = [18.05, 26.05].map((beat) => [beat, beat / 100])
  const drawn = lane('mixer:pan', points)
  const { id } = drawn
  const splice = { op: 'splice', id } as const
  changesOf(doc, [drawn, ...[8, 16, 24, 32].map((beat) => clipAt(`c0${beat + 10}`, beat))])
  edit({ op: 'delete', id: 'c026' }, set('c034', { start: 16 }), set('c042', { start: 24 }))
  edit({ ...splice, from: 18.05, to: 26.05, points: [[18.05, 0.2605]] })
  byOthers(...[18, 34, 42].map((clip, place) => set(`c0${clip}`, { start: 12 + 8 * place })))
  byOthers({ ...splice, from: 18.05, to: 22.05, points: [[22.05, 0.2605]] })
  await undo.undoStep()
  const beats = (doc.get(id)!.props.points as number[][]).map(([beat]) => beat!.toFixed(2))
  deepEqual(beats, ['22.05', '30.05'])
})

test('what a step deleted or covered comes back in parts where others have inserted time in it, unless they took that back', async () => {
  const cases: DocOp[][] = [
    [{ op: 'delete', id: 'c002' }],
    [
      clipAt('c009', 10),
      set('c002', { length: 2 }),
      set('c003', { start: 18, startMarker: 2, length: 6 }),
    ],
    [
      clipAt('c009', 10),
      set('c009', { length: 4 }),
      set('c002', { length: 2 }),
      clipAt('c004', 14, 6),
    ],
    [set('c002', { start: 13, startMarker: 5, length: 3 })],
  ]
  const rounds = [
    ...cases.map((step) => ({ step, isBack: false })),
    { step: cases[0]!, isBack: true },
  ]
  for (const { step, isBack } of rounds) {
    const { doc, edit, byOthers, undo } = history()
    const clips = [clipAt('c001', 0), clipAt('c002', 8), clipAt('c003', 16)]
    const others = clips.map((op) => ({ ...op, id: `${op.id}b`, parent: 't002' }) as DocOp)
    changesOf(doc, [track('t002'), ...clips, ...others])
    const placesOf = ({ props }: DocNode): [number, number, number] => [
      Number(props.start),
      Number(props.length),
      Number(props.startMarker),
    ]
    /** Each beat, and what is heard there. */
    const beatsOf = (id: string): string[] =>
      doc.children(id, 'clip').flatMap((clip) => {
        const [start, length, marker] = placesOf(clip)
        return Array.from({ length }, (_, beat) => `${start + beat}: ${marker + beat}`)
      })
    edit(...step)
    const insertion = ['t001', 't002'].flatMap((id) =>
      doc.children(id, 'clip').flatMap((clip): DocOp[] => {
        const [start, length, marker] = placesOf(clip)
        const left = 12 - start
        if (left <= 0) return [set(clip.id, { start: start + 4 })]
        if (left >= length) return []
        const cut = { start: 16, length: length - left, startMarker: marker + left }
        const props = { ...clip.props, ...cut }
        const piece = { op: 'create', id: `${clip.id}x`, type: 'clip', parent: id, props } as const
        return [piece, set(clip.id, { length: left })]
      }),
    )
    const removal = inverseOps(doc, insertion)
    byOthers(...insertion)
    if (isBack) byOthers(...removal)
    await undo.undoStep()
    deepEqual(beatsOf('t001').sort(), beatsOf('t002').sort())
    if (isBack) equal(doc.children('t001', 'clip').length, 3)
  }
})

test('what others have put behind deleted time goes back with all the rest, and again with a Redo', async () => {
  const { clock, doc, edit, byOthers, hist, undo } = history()
  const start = (id: string, beat: number): DocOp => set(id, { start: beat })
  const starts = (): unknown[] => ['c003', 'c004', 'c005'].map((id) => doc.get(id)?.props.start)
  changesOf(
    doc,
    [0, 8, 16, 24].map((beat, place) => clipAt(`c00${place + 1}`, beat)),
  )
  hist({ seq: 1, serial: 1, top: 1, redo: 0, open: false, steps: [] })
  edit({ op: 'delete', id: 'c002' }, start('c003', 8), start('c004', 16))
  // Live has nothing more to report.
  clock.run('1 s')
  byOthers(clipAt('c005', 24))
  byOthers(start('c004', 32))
  await undo.undoStep()
  deepEqual(starts(), [16, 40, 32])
  await undo.redoStep()
  deepEqual(starts(), [8, 32, 24])
})

test('what others have drawn in a lane goes back with inserted time also where the same step made that lane', async () => {
  const { clock, doc, edit, byOthers, undo } = history()
  const drawn = lane('mixer:pan', [[18, 0.2]])
  const starts = { c001: 0, c002: 8, c003: 16 }
  changesOf(
    doc,
    Object.entries(starts).map(([id, beat]) => clipAt(id, beat)),
  )
  edit(drawn, set('c002', { start: 16 }), set('c003', { start: 24 }))
  edit({ op: 'splice', id: drawn.id, from: 18, to: 26, points: [[26, 0.2]] })
  byOthers({ op: 'splice', id: drawn.id, from: 20, to: 20, points: [[20, 0.7]] })
  clock.run('1 s')
  await undo.undoStep()
  deepEqual(doc.get(drawn.id)?.props.points, [[12, 0.7]])
})

test('of a clip that a step cut, only that comes back which nobody else has deleted since', () => {
  const doc = Doc.empty()
  changesOf(doc, [track('t001'), clipAt('whole', 8)])
  const changes = changesOf(doc, [clipAt('rest', 8, 2), { op: 'delete', id: 'whole' }])
  changesOf(doc, [{ op: 'delete', id: 'rest' }])
  const [again] = planInverse(changes, doc).ops
  equal(again?.op === 'create' && again.props.length, 2)
})

test('what a step cut in two is whole again, unless others have put, trimmed, deleted or edited a part of it since', async () => {
  const [cut, end] = ['c001', 'c002']
  const noteIn = (id: string, parent: string): DocOp => {
    return { op: 'create', id, type: 'note', parent, props: { ...NOTE, start: 6 } }
  }
  const cases: [byOthers: DocOp[], clips: string][] = [
    [[set(end, { startMarker: 5, start: 13, length: 3 })], '8+4 13+3'],
    [[set(cut, { start: 10, startMarker: 2, length: 2 })], '10+6'],
    [[set(cut, { start: 40 }), set(end, { start: 44 })], '40+8'],
    [[set(cut, { start: 40 })], '40+4 12+4'],
    [[{ op: 'delete', id: cut }], '12+4'],
    [[set(end, { start: 40 })], '8+4 40+4'],
    [[set(end, { length: 1 })], '8+5'],
    [[set('n001', { pitch: 70 })], '8+8'],
    [[set('n002', { pitch: 70 })], '8+4 12+4'],
    [[set('n001', { pitch: 70 }), set('n002', { pitch: 70 })], '8+8'],
    [[set('n002', { mute: true })], '8+4 12+4'],
    // What Live's own Undo brought back says so.
    [[set('n002', { expr: null })], '8+8'],
    [[set(end, { gain: 0.2 })], '8+4 12+4'],
    [[set(cut, { gain: 0.2 })], '8+8'],
  ]
  for (const insertedBeats of [0, 4])
    // The first ones go by where the parts lie without inserted time.
    for (const [others, clips] of cases.slice(insertedBeats ? 3 : 0)) {
      const { doc, edit, byOthers, undo } = history()
      // What lies behind inserted time goes back with it.
      const moved = others.map((op) =>
        op.op === 'set' && Number(op.props.start) > 16
          ? set(op.id, { start: Number(op.props.start) + insertedBeats })
          : op,
      )
      changesOf(doc, [clipAt(cut, 8), noteIn('n001', cut), clipAt('c003', 16), clipAt('c004', 24)])
      edit(
        set('c003', { start: 16 + insertedBeats }),
        set('c004', { start: 24 + insertedBeats }),
        clipAt(end, 12 + insertedBeats, 4),
        noteIn('n002', end),
        set(cut, { length: 4 }),
      )
      byOthers(...moved)
      await undo.undoStep()
      const left = [cut, end].flatMap((id) => doc.get(id) ?? [])
      equal(
        left.map(({ props: { start, length } }) => `${Number(start)}+${Number(length)}`).join(' '),
        clips,
        JSON.stringify([insertedBeats, others]),
      )
    }
})

test('a clip that was cut into three is whole again, whoever made the second cut or took it back', async () => {
  const second = [clipAt('c003', 14, 6), set('c002', { length: 2 })]
  const takenBack = [{ op: 'delete', id: 'c003' } as const, set('c002', { length: 4 })]
  const cases: [own: DocOp[], byOthers: DocOp[][]][] = [
    [
      second,
      [[set('c001', { start: 40 }), set('c002', { start: 44 }), set('c003', { start: 46 })]],
    ],
    [[], [second]],
    [[], [second, takenBack]],
  ]
  for (const [own, byOthers] of cases) {
    const { doc, edit, byOthers: others, undo } = history()
    changesOf(doc, [clipAt('c001', 8)])
    edit(clipAt('c002', 12, 4), set('c001', { length: 4 }), ...own)
    for (const batch of byOthers) others(...batch)
    await undo.undoStep()
    const clips = doc.children('t001', 'clip')
    deepEqual(
      clips.map(({ id, props }) => [id, props.length]),
      [['c001', 8]],
    )
  }
})

test('a clip is whole again once a take is undone that has grown over it', async () => {
  const { doc, edit, undo } = history()
  changesOf(doc, [clipAt('c001', 8)])
  edit(clipAt('c002', 11, 3), set('c001', { length: 2 }), clipAt('c003', 10))
  edit(set('c002', { start: 14, startMarker: 6, length: 2 }))
  await undo.undoStep()
  const clips = doc.children('t001', 'clip')
  deepEqual(
    clips.map(({ id, props }) => [id, props.length]),
    [['c001', 8]],
  )
})

test('what a clip had covered is heard again, though others have put the rest of the lower one elsewhere', async () => {
  const { doc, edit, byOthers, undo } = history()
  changesOf(doc, [clipAt('c001', 8)])
  edit(clipAt('c002', 14, 6), set('c001', { length: 2 }), clipAt('c003', 10))
  byOthers(set('c002', { start: 40 }))
  await undo.undoStep()
  const clips = doc.children('t001', 'clip')
  deepEqual(
    clips.map(({ id, props }) => [id, props.start, props.length]),
    [
      ['c001', 8, 6],
      ['c002', 40, 2],
    ],
  )
})

test('what a step changed in a clip is taken back in both parts once others have cut that in two', async () => {
  const note = (id: string, parent: string, start: number): DocOp => {
    return { op: 'create', id, type: 'note', parent, props: { ...NOTE, start } }
  }
  const edits: DocOp[] = [
    note('n003', 'c001', 2),
    set('n002', { start: 7 }),
    { op: 'delete', id: 'n002' },
    set('c001', { color: 5, name: 'Verse' }),
  ]
  for (const made of edits) {
    const { doc, edit, byOthers, undo } = history()
    const notes = (id: string): DocNode[] => doc.children(id, 'note')
    const contents = (): unknown[] =>
      doc.children('t001', 'clip').map(({ id, props }) => [
        props.color,
        props.name,
        notes(id)
          .map((one) => `${Number(one.props.start)}`)
          .sort(),
      ])
    changesOf(doc, [clipAt('c001', 8), set('c001', { color: 1, name: 'Part' })])
    changesOf(doc, [note('n001', 'c001', 1), note('n002', 'c001', 5)])
    const [before] = contents()
    edit(made)
    const copy = clipAt('c002', 12, 4) as CreateOp
    const { color, name } = doc.get('c001')!.props
    byOthers(
      { ...copy, props: { ...copy.props, color: color!, name: name! } },
      ...notes('c001').map(({ id, props }) => note(`${id}b`, 'c002', Number(props.start))),
      set('c001', { length: 4 }),
    )
    const after = contents()
    await undo.undoStep()
    deepEqual(contents(), [before, before], JSON.stringify(made))
    await undo.redoStep()
    deepEqual(contents(), after)
  }
})

test('what went with new contents of a rack stays where others have changed those since', () => {
  const doc = Doc.empty()
  const said = { 'np:aaaaaa:0.0:s': file('1'), presetFiles: [file('2')], 'c:0:mute': false }
  const rack = set('rack', { ...KIT, preset: file('a') })
  changesOf(doc, [track('t001'), device('rack', 't001'), rack])
  const changes = changesOf(doc, [set('rack', { ...said, preset: file('b') })])
  changesOf(doc, [set('rack', { preset: file('c') })])
  deepEqual(planInverse(changes, doc), { ops: [], kept: 1 })
})

/** Deletes the track in a step that Live's own Undo could take back. */
function eraseInLive(hist: (report: UndoHist) => void, edit: (op: DocOp) => void): void {
  const report = { seq: 1, serial: 5, top: 5, redo: 0, open: false, steps: [] }
  hist(report)
  edit({ op: 'delete', id: 't001' })
  const steps: UndoHist['steps'] = [{ serial: 6, kind: 'person' }]
  hist({ ...report, seq: 2, serial: 6, top: 6, steps, ack: { seq: 1, serial: 6 } })
}

test('quiet time cuts steps; undo and redo walk them; a new edit ends redo', async () => {
  const { clock, edit, undo, props } = history()
  edit(set('t001', { volume: 0.6 }))
  clock.run(700)
  edit(set('t001', { volume: 0.7 }))
  clock.run(701)
  edit(set('t001', { name: 'Lead' }))
  equal((await undo.undoStep()).message, 'Undid: renamed track “Keys” to “Lead”.')
  await undo.undoStep()
  deepEqual([props().name, props().volume], ['Keys', 0.5])
  equal((await undo.undoStep()).message, 'There is nothing of yours to undo.')
  await undo.redoStep()
  equal(props().volume, 0.7)
  equal((await undo.redoStep()).message, 'Redid: renamed track “Keys” to “Lead”.')
  edit(set('t001', { mute: true }))
  equal(undo.state().canRedo, false)
})

test('what others did in a track before the session heard of its delete comes back with it', async () => {
  const { client, doc, edit, hist, undo, props } = history({
    undoLive: () => Promise.reject(new Error("Live's own Undo lacks that work")),
  })
  eraseInLive(hist, edit)
  const late = [set('t001', { volume: 0.9 }), device('d001', 't001'), set('d001', { name: 'Hall' })]
  client.emit('batch', { ops: late } as BatchMessage, false)
  for (const isBack of [true, false, true]) {
    await (isBack ? undo.undoStep() : undo.redoStep())
    equal(doc.has('t001'), isBack)
  }
  deepEqual([props().volume, doc.get('d001')?.props.name], [0.9, 'Hall'])
})

test('a clip that others cut in two as it was deleted comes back beside what they cut off it', async () => {
  const { client, doc, edit, undo } = history()
  const note = { op: 'create', id: 'n001', type: 'note', parent: 'c001', props: NOTE } as const
  changesOf(doc, [clipAt('c001', 8), note])
  edit({ op: 'delete', id: 'c001' })
  const late = [set('c001', { length: 5 }), clipAt('c002', 13, 5)]
  const inside = { ...note, id: 'n002', parent: 'c002' }
  changesOf(doc, [late[1]!, inside])
  client.emit('batch', { ops: [...late, inside] } as BatchMessage, false)
  await undo.undoStep()
  deepEqual(
    doc.children('t001', 'clip').map(({ props }) => [props.start, props.length, props.take]),
    [
      [8, 5, undefined],
      [13, 3, undefined],
    ],
  )
})

test('values that Live tells late are no step', async () => {
  const { clock, edit, undo, props } = history()
  edit(set('t001', { name: 'Lead' }))
  clock.run('1 s')
  edit(set('t001', { frozen: false, delay: 4 }))
  await undo.undoStep()
  equal(props().name, 'Keys')
})

test('a long turn of two knobs at once is one change of each', async () => {
  const taken: DocOp[] = []
  const { edit, undo } = history({ applyEdits: (ops) => (taken.push(...ops), []) })
  for (let turn = 1; turn < 9; turn++) {
    edit(set('t001', { volume: turn / 9 }), set('t001', { pan: turn / 9 }))
  }
  await undo.undoStep()
  deepEqual(taken, [set('t001', { pan: 0 }), set('t001', { volume: 0.5 })])
})

test('drawn automation belongs to the step that Live reports just after it, moved or copied one to that of its clips', async () => {
  const report = (serial: number): UndoHist => {
    const steps = [{ serial, kind: 'person' }] as const
    return { seq: serial, serial, top: serial, redo: 0, open: false, steps: [...steps] }
  }
  const pan = lane('mixer:pan', [[8, 0.2]])
  const { clock, doc, edit, byOthers, hist, undo, props } = history()
  hist(report(5))
  edit(set('t001', { name: 'Lead' }))
  clock.run('1 s')
  edit(pan)
  byOthers(clipAt('c001', 8))
  clock.run(40)
  hist({ ...report(6), alone: true })
  await undo.undoStep()
  deepEqual([doc.has(pan.id), props().name], [false, 'Lead'])

  const moving = history()
  const volume = lane('mixer:volume', [[9, 0.2]])
  changesOf(moving.doc, [clipAt('c001', 8), pan, volume])
  moving.hist(report(5))
  moving.edit(set('c001', { start: 12 }))
  moving.clock.run(200)
  // At the same time Live tells of a lane that lost all.
  const changes = changesOf(moving.doc, [
    { op: 'splice', id: pan.id, from: 8, to: 12, points: [[12, 0.2]] },
    { op: 'delete', id: volume.id },
  ])
  moving.client.emit('change', { origin: 'local', kind: 'edit', changes })
  moving.clock.run(300)
  moving.hist({ ...report(6), ack: { seq: 5, serial: 5 } })
  moving.edit(set('t001', { name: 'Lead' }))
  moving.clock.run('1 s')
  await moving.undo.undoStep()
  deepEqual([moving.doc.get(pan.id)?.props.points, moving.props().name], [[[12, 0.2]], 'Keys'])

  const id = envelopeId('c001', 'mixer:pan')
  for (const after of [200, 2000]) {
    const copying = history()
    copying.hist(report(5))
    copying.edit(clipAt('c001', 8))
    copying.clock.run(after)
    const props = { target: 'mixer:pan', points: [[0, 0.2]] }
    copying.edit({ op: 'create', id, type: 'envelope', parent: 'c001', props })
    copying.hist({ ...report(6), ack: { seq: 5, serial: 5 } })
    copying.edit(set('t001', { name: 'Lead' }))
    copying.clock.run('1 s')
    await copying.undo.undoStep()
    deepEqual([copying.doc.has(id), copying.props().name], [after === 200, 'Keys'])
  }
})

test('what lost its scene since comes back elsewhere, or is left so that earlier steps can be undone', async () => {
  const { clock, doc, edit, undo, props } = history()
  for (const id of ['s001', 's002', 's003']) doc.apply(scene(id))
  doc.apply(slotClip('c001', 't001', 's001'))
  edit(set('t001', { name: 'Lead' }))
  clock.run('1 s')
  edit(set('c001', { scene: 's002' }))
  doc.apply({ op: 'delete', id: 's001' })
  match((await undo.undoStep()).message, /by somebody else: it is left as it is/)
  edit({ op: 'delete', id: 'c001' })
  doc.apply({ op: 'delete', id: 's002' })
  await undo.undoStep()
  equal(doc.get('c001')?.props.scene, 's003')
  await undo.undoStep()
  equal(props().name, 'Keys')
})

test('a delete that the session refused is no step, even if somebody else has deleted the same', async () => {
  const { client, clock, doc, edit, undo } = history()
  edit(set('t001', { name: 'Lead' }))
  clock.run('1 s')
  doc.apply(track('t002'))
  doc.apply(device('d001', 't002'))
  const erase: DocOp = { op: 'delete', id: 't002' }
  edit(erase)
  const dropped = [{ i: 0, code: 'busy', reason: '' } as const]
  client.emit('dropped', { b: 'b001', ops: [erase], dropped })
  equal((await undo.undoStep()).message, 'Undid: renamed track “Keys” to “Lead”.')
  equal(doc.has('t002'), false)
})

test('an Undo that crosses an edit of others is done once they have let go, and no earlier step in its place', async () => {
  const { client, clock, doc, edit, undo } = history()
  changesOf(doc, [clipAt('c001', 8)])
  edit(set('t001', { name: 'Lead' }))
  clock.run('1 s')
  edit(set('c001', { start: 40 }))
  await undo.undoStep()
  doc.apply(set('c001', { start: 40 }))
  const ops = [set('c001', { start: 8 })]
  client.emit('dropped', { b: 'b001', ops, dropped: [{ i: 0, code: 'busy', reason: '' }] })
  clock.run('1 s')
  await setImmediate()
  equal(doc.get('c001')?.props.start, 8)
  equal(undo.state().undoLabel, 'renamed track “Keys” to “Lead”')
})

test('an Undo that the session has refused in part can be redone', async () => {
  const { client, clock, doc, edit, undo } = history()
  doc.apply(track('t002'))
  for (const id of ['t001', 't002']) edit(set(id, { volume: 0.1 }))
  await undo.undoStep()
  doc.apply(set('t001', { volume: 0.9 }))
  const ops = [set('t001', { volume: 0.5 })]
  client.emit('dropped', { b: 'b001', ops, dropped: [{ i: 0, code: 'busy', reason: '' }] })
  clock.run('1 s')
  await setImmediate()
  await undo.redoStep()
  const volumes = ['t001', 't002'].map((id) => doc.get(id)?.props.volume)
  deepEqual(volumes, [0.9, 0.1])
})

test('automation that the session refused to take out is not put back', () => {
  const { client, doc, edit, undo } = history()
  const pan = lane('mixer:pan', [[4, 0.5]])
  doc.apply(pan)
  const erase: DocOp = { op: 'splice', id: pan.id, from: 4, to: 4, points: [] }
  edit(erase)
  client.emit('dropped', { b: 'b001', ops: [erase], dropped: [{ i: 0, code: 'busy', reason: '' }] })
  equal(undo.state().canUndo, false)
})

test('a step stays when it can not be applied just now', async () => {
  const { edit, undo } = history({ applyEdits: () => [] })
  edit(set('t001', { name: 'Lead' }))
  equal((await undo.undoStep()).message, "Vantoro can't take that back just now.")
  ok(undo.state().canUndo)
})

test('a step that Live may still be taking back is not taken back here too', async () => {
  const { doc, edit, hist, undo } = history({
    undoLive: async () => ({ done: false, code: 'timeout' }),
  })
  eraseInLive(hist, edit)
  equal((await undo.undoStep()).message, "Vantoro can't take that back just now.")
  deepEqual([doc.has('t001'), undo.state().canUndo], [false, true])
})

test('an Undo that had to wait for Live takes back only the newest step', async () => {
  const report = (serial: number): UndoHist => {
    const steps = [{ serial, kind: 'person' }] as const
    const ack = { seq: serial - 1, serial: serial - 1 }
    return { seq: serial, serial, top: serial, redo: 0, open: false, steps: [...steps], ack }
  }
  const later = [set('t001', { name: 'Lead' }), set('t001', { pan: 0.5 })]
  const { edit, hist, undo, props } = history({
    undoLive: async (_which, serial) => {
      for (const op of later.splice(0)) {
        hist(report(++serial))
        edit(op)
      }
      return { done: false, code: 'stale' }
    },
  })
  hist(report(5))
  edit(set('t001', { volume: 0.1 }))
  await undo.undoStep()
  deepEqual([props().volume, props().name, props().pan], [0.1, 'Lead', 0])
})

test("Live's own Undo is used only for its top step, and only when nobody changed it since", async () => {
  const report = (seq: number, more: Partial<UndoHist>): UndoHist => ({
    seq,
    serial: 12,
    top: 12,
    redo: 0,
    open: false,
    steps: [],
    ...more,
  })
  for (const [top, overwritten, viaLive] of [
    [12, false, true],
    [13, false, false],
    [12, true, false],
  ] as const) {
    const asked: number[] = []
    const { clock, doc, edit, hist, undo, props } = history({
      undoLive: async (_which, serial) => {
        asked.push(serial)
        edit(set('t001', { name: 'Keys', volume: 0.5 }))
        return { done: true }
      },
    })
    hist(report(1, { serial: 11, top: 11 }))
    edit(set('t001', { name: 'Lead', volume: 0.1 }))
    const steps = [{ serial: 12, kind: 'person', text: 'Rename' }] as const
    hist(report(2, { steps: [...steps], ack: { seq: 1, serial: 12 }, top, alone: true }))
    if (overwritten) doc.apply(set('t001', { name: 'Bass' }))
    const pressed = undo.undoStep()
    await setImmediate()
    // This Live doesn't report what its Undo did.
    clock.run('1 s')
    const result = await pressed
    deepEqual(
      [asked, result.label],
      [viaLive ? [12] : [], 'renamed track “Keys” to “Lead” and more'],
    )
    deepEqual([props().name, props().volume], [overwritten ? 'Bass' : 'Keys', 0.5])
    deepEqual([undo.state().canUndo, undo.state().canRedo], [false, true])
  }
})

test("taking back a fader's move lets the track's automation play again", () => {
  const doc = Doc.empty()
  doc.apply(track('t001', { pan: 0 }))
  const changes = changesOf(doc, [set('t001', { pan: 0.5, 'ov:pan': true })])
  changesOf(doc, planInverse(changes, doc).ops)
  deepEqual([doc.get('t001')?.props.pan, doc.get('t001')?.props['ov:pan']], [0, false])
})
