import { deepEqual } from 'node:assert/strict'
import { test } from 'node:test'
import { Doc } from '@vantoro/core'
import type { DocOp, Json, NodeType, Props } from '@vantoro/core'
import { nothingAsSession, onTheWay, revertOps, sharedByNobody } from './corrections.ts'

test('a control that is taken from its lane while away is no conflict with one that was given back', () => {
  const [base, mine, session] = [{}, { 'ov:pan': true }, { 'ov:pan': false }].map((props) => {
    const doc = Doc.empty()
    const lead = { type: 'track', id: 'lead', parent: 'song', order: 'a0' } as const
    doc.apply({ op: 'create', ...lead, props: { kind: 'midi', ...props } })
    return doc
  }) as [Doc, Doc, Doc]
  nothingAsSession({ base, mine, point: session, session }, session)
  deepEqual(base.get('lead')!.props, session.get('lead')!.props)
})

test('a clip goes back to its slot by way of a track where that scene has a clip', () => {
  const doc = Doc.empty()
  const add = (type: NodeType, id: string, parent: string, props: Props): unknown =>
    doc.apply({ op: 'create', type, id, parent, order: 'a0', props })
  for (const id of ['lead', 'bass']) add('track', id, 'song', { kind: 'midi' })
  for (const id of ['verse', 'chorus', 'coda']) add('scene', id, 'song', {})
  for (const [id, track] of [
    ['riff', 'lead'],
    ['line', 'bass'],
  ] as const)
    add('clip', id, track, { view: 'session', kind: 'midi', scene: 'verse', length: 4 })
  const before = doc.clone()
  const move: DocOp = { op: 'move', id: 'riff', parent: 'bass' }
  // Without the second, the document has put the clip into a free slot by itself.
  for (const ops of [
    [move, { op: 'set', id: 'riff', props: { scene: 'chorus' } }],
    [move],
  ] as const) {
    for (const op of ops) doc.apply(op)
    revertOps(doc, before, ops)
    const { parent, props } = doc.get('riff')!
    deepEqual([parent, props.scene], ['lead', 'verse'])
  }
})

const ROUTING = 'x:audio_inputs.0.routing_type'

function docWith(props?: Props): Doc {
  const doc = Doc.empty()
  const track = { type: 'track', id: 'lead', parent: 'song', order: 'a0' } as const
  doc.apply({ op: 'create', ...track, props: { kind: 'midi' } })
  const device = { type: 'device', id: 'shaper', parent: 'lead', order: 'a0' } as const
  if (props) doc.apply({ op: 'create', ...device, props: { className: 'MxDevice', ...props } })
  return doc
}

test("a setting that Live told of a new device only after the app had closed is the session's to get", () => {
  for (const [inSession, inBase] of [
    [{}, undefined],
    [{ [ROUTING]: 'Main' }, 'No Input'],
  ] as const) {
    const base = docWith()
    const docs = { base, mine: docWith({ [ROUTING]: 'No Input' }), point: docWith({}) }
    onTheWay({ ...docs, session: docWith(inSession) }, { pending: [] })
    deepEqual(base.get('shaper')?.props[ROUTING], inBase)
  }
})

test('only what Live may never have been given of an object that was just arriving is asked about', () => {
  const cases: [className: string, key: string, sent: Json, now: Json, inBase: Json | undefined][] =
    [
      ['Reverb', 'p:1', 0.25, 0.5, 0.25],
      ['Reverb', ROUTING, 'Main', 'No Input', undefined],
      ['PluginDevice', 'p:1', 0.25, 0.5, undefined],
    ]
  for (const [className, key, sent, now, inBase] of cases) {
    const [base, point] = [docWith(), docWith({ className, [key]: sent })]
    const mine = docWith({ className, [key]: now })
    onTheWay({ base, mine, point, session: point }, { pending: [] })
    deepEqual(base.get('shaper')?.props[key], inBase, `${className} ${key}`)
  }
})

test('what the person deleted while it was still arriving in Live stays deleted, with all that is in it', () => {
  const base = Doc.empty()
  const docs = { base, mine: docWith({}), point: docWith({}), session: docWith({}) }
  onTheWay(docs, { pending: [{ op: 'delete', id: 'lead' }] })
  deepEqual([docs.mine.has('lead'), base.has('shaper')], [false, true])
})

test('a setting that changes while away is no conflict with a session that never had it', () => {
  const [base, mine] = ['No Input', 'Main'].map((value) => docWith({ [ROUTING]: value }))
  for (const [inSession, inBase] of [
    [{}, undefined],
    [{ [ROUTING]: 'Kick' }, 'No Input'],
  ] as const) {
    const docs = {
      base: base!.clone(),
      mine: mine!,
      point: docWith({}),
      session: docWith(inSession),
    }
    sharedByNobody(docs)
    deepEqual(docs.base.get('shaper')?.props[ROUTING], inBase)
  }
})
