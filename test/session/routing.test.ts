// Where tracks and devices hear others from, while several people work on the song.
import { deepEqual, equal } from 'node:assert/strict'
import { test } from 'node:test'
import { textOf } from '@vantoro/core'
import { assertSameSets, band } from '../world/index.ts'
import type { Musician } from '../world/index.ts'
import { change, named, statuses, valueOf } from './returning.testing.ts'

const [MONITOR_IN, MONITOR_AUTO] = [0, 1]
const SOURCE = 'x:input_routing_type'

for (const ending of ['hears its person again', 'has lost what it heard'])
  test(`a track that was a bus and ${ending} turns nobody else's microphone on`, async (t) => {
    const { ann, ben, clock, settle } = await band(t, {
      people: { ann: { live: { tracks: 2 } }, ben: {} },
    })
    const drums = ann.live.set.tree.order('tracks')[0]!
    const bus = await ann.do.addTracks({ kind: 'audio', name: 'Crush' })
    await settle()
    await ann.do.set({ id: bus, props: { inType: `t:${drums}`, monitor: MONITOR_IN } })
    await settle()
    equal(valueOf(ben, 'Crush', 'monitor'), MONITOR_IN)
    if (ending.startsWith('hears')) await ann.do.set({ id: bus, props: { inType: 'ext' } })
    else await ann.do.erase({ id: drums })
    await settle()
    await clock.runAsync('2 min')
    deepEqual(
      [ann, ben].map((who) => [valueOf(who, 'Crush', 'inType'), valueOf(who, 'Crush', 'monitor')]),
      [
        ['ext', MONITOR_IN],
        ['ext', MONITOR_AUTO],
      ],
    )
  })

/** The rack in the musician's Live, and the key of what the first device inside listens to. */
function rackIn({ live, session }: Musician, rack: string) {
  const { id, props } = live.set.get(session.sync.ids.toLive(rack))
  return { id, props, key: `n:${textOf(props._nsig)}:0.0:Compressor2:e.input_routing_type` }
}

test('a side chain inside a rack stays when somebody rearranges the rack that has just come', async (t) => {
  const { ann, ben, add, clock, settle } = await band(t, {
    people: { ann: { live: { tracks: 2 } }, ben: {} },
  })
  const [drums, pad] = ann.live.set.tree.order('tracks') as [string, string]
  await ann.do.rename({ id: drums, name: 'Drums' })
  const chains = [{ name: 'Pump', devices: [{ className: 'Compressor2', name: 'Squash' }] }]
  const rack = await ann.do.load({ track: pad, device: 'Audio Effect Rack', chains })
  await settle()
  await ann.do.set({ id: rack, props: { [rackIn(ann, rack).key]: 'Drums' } })
  await settle()
  const device = { className: 'Reverb', name: 'Reverb' }
  await ben.do.addInner({ id: rackIn(ben, rack).id, at: '0.1', device })
  await settle()
  await clock.runAsync('2 min')
  const shownBy = (who: Musician): unknown => rackIn(who, rack).props[rackIn(who, rack).key]
  deepEqual([ann, ben].map(shownBy), ['Drums', 'Drums'])
  await ben.do.rename({ id: named(ben, 'Drums'), name: 'Beat' })
  await settle()
  const cat = await add('cat')
  await clock.finish(cat.join())
  await settle()
  deepEqual([ann, ben, cat].map(shownBy), ['Beat', 'Beat', 'Beat'])
})

test("what somebody picks for a side chain in a friend's new rack stays", async (t) => {
  const { ann, ben, clock, settle } = await band(t, {
    people: { ann: { live: { tracks: 2 } }, ben: {} },
  })
  const [drums, pad] = ann.live.set.tree.order('tracks') as [string, string]
  await ann.do.rename({ id: drums, name: 'Drums' })
  const chains = [{ name: 'Pump', devices: [{ className: 'Compressor2', name: 'Squash' }] }]
  const rack = await ann.do.load({ track: pad, device: 'Audio Effect Rack', chains })
  await clock.runAsync('20 s')
  const { id, key } = rackIn(ben, rack)
  await ben.do.set({ id, props: { [key]: 'Drums' } })
  await settle()
  for (const one of [ann, ben]) equal(rackIn(one, rack).props[key], 'Drums')
})

for (const isAtHome of [true, false]) {
  const [grouping, routing] = isAtHome
    ? ['at home', 'in the session']
    : ['in the session', 'at home']
  test(`a track that somebody groups ${grouping} goes where another sends it ${routing}, unasked`, async (t) => {
    const { ann, ben, clock, settle } = await band(t, {
      people: { ann: { live: { tracks: 1 } }, ben: {} },
    })
    for (const name of ['Snare', 'Hat', 'Tape']) await ann.do.addTracks({ kind: 'audio', name })
    await settle()
    await clock.finish(ben.leave())
    const [groups, routes] = isAtHome ? [ben, ann] : [ann, ben]
    await groups.do.group({ tracks: [named(groups, 'Snare'), named(groups, 'Hat')] })
    await change(routes, 'Snare', { outType: `t:${named(routes, 'Tape')}` })
    await settle()
    await clock.finish(ben.join())
    await settle()
    deepEqual(statuses(ben), [])
    equal(typeof valueOf(ann, 'Snare', 'group'), 'string')
    equal(valueOf(ann, 'Snare', 'outType'), `t:${named(ann, 'Tape')}`)
    equal(valueOf(ann, 'Hat', 'outType'), 'group')
    assertSameSets(ann, ben)
  })
}

test('a track that somebody groups whose older Live lacks its instrument plays through the group', async (t) => {
  const { ann, ben, settle } = await band(t, {
    people: { ann: { live: { liveVersion: '12.2.7' } }, ben: { live: { liveVersion: '12.0.5' } } },
  })
  const beat = await ann.do.addTracks({ name: 'Beat' })
  await ann.do.load({ track: beat, device: 'Drum Sampler' })
  await ann.do.addTracks({ kind: 'audio', name: 'Tape' })
  await settle()
  await ben.do.group({ tracks: [named(ben, 'Beat'), named(ben, 'Tape')] })
  await settle()
  equal(valueOf(ann, 'Beat', 'outType'), 'group')
})

test('a side chain follows its track while others come, go and are renamed, at home and in the session', async (t) => {
  const { ann, ben, clock, settle } = await band(t, {
    people: { ann: { live: { tracks: 4 } }, ben: {} },
  })
  const [first, second, hat, pad] = ann.live.set.tree.order('tracks') as [
    string,
    string,
    string,
    string,
  ]
  const ducks = await ann.do.load({ track: pad, device: 'Compressor' })
  const gates = await ann.do.load({ track: pad, device: 'Compressor' })
  await ann.do.set({ id: ducks, props: { [SOURCE]: '3-MIDI' } })
  await settle()
  const idsOfBen = new Map(
    [first, hat, ducks, gates].map((id) => [id, ben.session.sync.ids.toLive(id)]),
  )
  const bens = (id: string): string => idsOfBen.get(id)!

  await clock.finish(ben.leave())
  await ben.do.erase({ id: bens(first) })
  await clock.runAsync('1 s')
  await ben.do.set({ id: bens(gates), props: { [SOURCE]: '2-MIDI' } })
  for (const index of [0, 1]) await ann.do.addTracks({ kind: 'midi', index })
  await ann.do.move({ id: second, before: null })
  await settle()
  await clock.finish(ben.join())
  await settle()
  deepEqual(statuses(ben), [])
  for (const name of ['', 'Hat']) {
    await ben.do.rename({ id: bens(hat), name })
    await settle()
    const shown = ann.live.set.get(hat).props.name
    for (const id of [ducks, gates]) equal(ann.live.set.get(id).props[SOURCE], shown)
    assertSameSets(ann, ben)
  }
})

for (const formerly of ['switched off', 'deleted', 'duplicated'])
  test(`a side chain whose former source was ${formerly} listens to what somebody picks at home, unasked`, async (t) => {
    const { ann, ben, clock, settle } = await band(t, {
      people: { ann: { live: { tracks: 2 } }, ben: {} },
    })
    const [hat, pad] = ann.live.set.tree.order('tracks') as [string, string]
    await ann.do.rename({ id: hat, name: 'Hat' })
    await ann.do.addTracks({ name: 'Kick' })
    const id = await ann.do.load({ track: pad, device: 'Compressor' })
    await ann.do.set({ id, props: { [SOURCE]: 'Hat' } })
    await settle()
    if (formerly === 'deleted') await ann.do.erase({ id: hat })
    else if (formerly === 'duplicated') await ann.do.duplicate({ id: hat })
    else await ann.do.set({ id, props: { [SOURCE]: 'No Input' } })
    await settle()
    const here = ben.session.sync.ids.toLive(id)
    await clock.finish(ben.leave())
    await ben.do.set({ id: here, props: { [SOURCE]: 'Kick' } })
    await clock.finish(ben.join())
    await settle()
    deepEqual([statuses(ben), ann.live.set.get(id).props[SOURCE]], [[], 'Kick'])
  })
