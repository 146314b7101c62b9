import { deepEqual } from 'node:assert/strict'
import { test } from 'node:test'
import { Doc, SONG_ID, laneId } from '@vantoro/core'
import type { DocOp, Props } from '@vantoro/core'
import { previewsApart } from './previews-apart.ts'

test("an edit over one's version of a conflict stays one when the app ended before it noted the decision", () => {
  const withVolume = (volume: number): Doc => {
    const doc = Doc.empty()
    doc.apply({ op: 'set', id: 'master', props: { volume } })
    return doc
  }
  const editedWhen = (current: boolean): string[] => {
    const preview = {
      ops: [{ op: 'set', id: 'master', props: { volume: 0.25 } } as const],
      inBase: true,
      atPoint: true,
      current,
      recorded: true,
    }
    const [point, base, mine, session] = [0.5, 0.25, 0.75, 0.75].map(withVolume) as Doc[]
    const docs = { point: point!, base: base!, mine: mine!, session: session! }
    return previewsApart(docs, new Map([['conflict', preview]]), () => true)
  }
  // Live also shows the session's value once the person has switched to it.
  deepEqual([editedWhen(true), editedWhen(false)], [['conflict'], []])
})

test('a level that went with its return is no edit over the version of its track', () => {
  const level: DocOp = { op: 'set', id: 'track', props: { 'send:room': 0.5 } }
  const add = (id: string, type: 'return' | 'track', props: Props): DocOp => {
    return { op: 'create', id, type, parent: SONG_ID, order: 'a0', props }
  }
  const point = Doc.empty()
  point.apply(add('track', 'track', { kind: 'midi' }))
  const [session, base, mine] = [point.clone(), point.clone(), point.clone()]
  for (const op of [add('room', 'return', {}), level]) base.apply(op)
  const preview = { ops: [level], inBase: true, atPoint: true, current: true, recorded: true }
  const docs = { point, base, mine, session }
  const edited = previewsApart(docs, new Map([['conflict', preview]]), () => true)
  deepEqual(edited, [])
})

test("a plug-in of one's version comes with its sound where something else in that was edited over", () => {
  const add = (id: string, type: 'track' | 'device', parent: string, props: Props): DocOp => {
    return { op: 'create', id, type, parent, order: 'a0', props }
  }
  const smoke = { className: 'PluginDevice', kind: 'audio_effect', pluginId: '8887c67e' }
  const pluginState = { sha256: 'f'.repeat(64), name: 'Smoke sound.bin', size: 23 }
  const ops = [
    add('track', 'track', SONG_ID, { kind: 'midi' }),
    add('smoke', 'device', 'track', { ...smoke, pluginState }),
    { op: 'set', id: 'track', props: { volume: 0.25 } } as const,
  ]
  const [point, base, mine, session] = Array.from({ length: 4 }, () => Doc.empty()) as Doc[]
  for (const doc of [base!, mine!]) {
    doc.apply(ops[0]!)
    doc.apply(add('smoke', 'device', 'track', smoke))
    doc.apply(ops[2]!)
  }
  mine!.apply({ op: 'set', id: 'track', props: { volume: 0.75 } })
  const preview = { ops, inBase: true, atPoint: true, current: true, recorded: true }
  const docs = { point: point!, base: base!, mine: mine!, session: session! }
  deepEqual(
    previewsApart(docs, new Map([['conflict', preview]]), () => true),
    ['conflict'],
  )
  deepEqual(mine!.get('smoke')!.props.pluginState, pluginState)
})

test('a note in a clip of a late preview stays though its slot was taken before', () => {
  const clip = (id: string): DocOp => {
    const props = { kind: 'midi', view: 'session', scene: 'scene', length: 4 }
    return { op: 'create', id, type: 'clip', parent: 'track', props }
  }
  const point = Doc.empty()
  for (const type of ['track', 'scene'] as const) {
    const props = type === 'track' ? { kind: 'midi' } : {}
    point.apply({ op: 'create', id: type, type, parent: SONG_ID, order: 'a0', props })
  }
  const [session, base, mine] = [point.clone(), point.clone(), point.clone()]
  base.apply(clip('other'))
  mine.apply(clip('previewed'))
  const note = { pitch: 60, start: 1, duration: 1 }
  mine.apply({ op: 'create', id: 'note', type: 'note', parent: 'previewed', props: note })

  const preview = {
    ops: [clip('previewed')],
    inBase: true,
    atPoint: true,
    current: true,
    recorded: true,
  }
  previewsApart({ point, base, mine, session }, new Map([['conflict', preview]]), () => true)
  deepEqual([base.has('previewed'), mine.has('note')], [false, true])
})

test("automation that Live only ever had in one's version of a conflict is no new work", () => {
  const id = laneId('master', 'mixer:pan')
  const withLane = (...points: [number, number][]): Doc => {
    const doc = Doc.empty()
    const props = { target: 'mixer:pan', kind: 'float', points }
    doc.apply({ op: 'create', id, type: 'lane', parent: 'master', props })
    return doc
  }
  // Each Live has its own point before the song.
  const before = -63072000
  const points: [number, number][] = [
    [before, 0.5],
    [28, 1],
  ]
  const drawings: DocOp[] = [
    { op: 'splice', id, from: before, to: 28, points },
    { op: 'set', id, props: { points } },
  ]
  for (const op of drawings) {
    const session = withLane([before, 0], [22, 1])
    const [base, mine] = [Doc.empty(), withLane([before, 0], [28, 1])]
    const preview = { ops: [op], inBase: true, atPoint: true, current: true, recorded: true }
    previewsApart(
      { point: session, base, mine, session },
      new Map([['conflict', preview]]),
      () => true,
    )
    const sessions = session.get(id)!.props
    deepEqual([base.get(id)?.props, mine.get(id)?.props], [sessions, sessions])
  }
})
