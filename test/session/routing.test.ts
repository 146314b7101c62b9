// Where tracks and devices hear others from, while several people work on the song.
import { deepEqual, equal } from 'node:assert/strict'
import { test } from 'node:test'
import { textOf } from '@vantoro/core'
import { assertSameSets, band } from '../world/index.ts'
import type { Musician } from '../world/index.ts'
import { change, named, statuses, valueOf } from './returning.testing.ts'

const [MONITOR_IN, MONITOR_AUTO] = [0, 1]

test("a track that was a bus gives nobody else their microphone, and leaves its person's as they want it", async (t) => {
  const { ann, ben, clock, settle } = await band(t, {
    people: { ann: { live: { tracks: 1 } }, ben: {} },
  })
  const drums = ann.live.set.tree.order('tracks')[0]!
  const bus = await ann.do.addTracks({ kind: 'audio', name: 'Crush' })
  await settle()
  const bens = ben.session.sync.ids.toLive(bus)
  await ann.do.set({ id: bus, props: { inType: `t:${drums}`, monitor: MONITOR_IN } })
  await settle()
  await ann.do.set({ id: bus, props: { inType: 'ext' } })
  await settle()
  await clock.runAsync('2 min')
  equal(ben.live.set.get(bens).props.monitor, MONITOR_AUTO)
  equal(ann.live.set.get(bus).props.monitor, MONITOR_IN)
})

/** The rack in the musician's Live, and the key of what the first device inside listens to. */
function rackIn({ live, session }: Musician, rack: string) {
  const { id, props } = live.set.get(session.sync.ids.toLive(rack))
  return { id, props, key: `n:${textOf(props._nsig)}:0.0:Compressor2:e.input_routing_type` }
}

test('a side chain inside a rack stays when somebody rearranges the rack that has just come', async (t) => {
  const { ann, ben, clock, settle } = await band(t, {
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
  for (const who of [ann, ben]) {
    const { props, key } = rackIn(who, rack)
    equal(props[key], 'Drums', who.name)
  }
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
