// Computers that sleep in the middle of a session, and whose clocks are set.
import { deepEqual, equal, ok } from 'node:assert/strict'
import { test } from 'node:test'
import { HOUR_MS } from '@vantoro/core'
import { assertSameSets } from '../world/index.ts'
import type { Musician } from '../world/index.ts'
import { duo } from './contents.testing.ts'
import { change, leaveWithoutPoints, song } from './returning.testing.ts'
import { drift, hidden, watched } from './watchdog.testing.ts'

const setClock = ({ computer: { clock } }: Musician, hours: number): void =>
  clock.setWall(clock.now() + hours * HOUR_MS)

test("a sound picked after the computer's clock was set back is shared", async (t) => {
  const { ann, ben, settle, track } = await duo(t)
  const id = await ann.do.load({ track, device: 'Glass', plugin: true })
  await settle()
  await ann.do.pickSound({ id, sound: 'bells' })
  await settle(60)
  setClock(ben, -3)
  await ben.do.pickSound({ id, sound: 'gongs' })
  await settle(60)
  assertSameSets(ann, ben)
  ok(Buffer.from(ann.live.set.get(id).inside!.sound!).includes('gongs'))
})

test("the last change of a hidden setting wins, although Ann's clock was set back", async (t) => {
  const { ann, ben, pass } = await watched(t)
  setClock(ann, -9)
  for (const [turn, who] of [ann, ben, ann].entries()) {
    await drift(who, 'Saturator', turn)
    await pass()
    deepEqual(hidden('Saturator', ann, ben), [turn, turn])
  }
})

test('work that was saved while away is never replaced unasked, although the clock was set back', async (t) => {
  const { ben, away, clock } = await song(t)
  setClock(ben, -9)
  await away(() => ben.do.save({}))
  await leaveWithoutPoints(ben)
  await ben.restartLive()
  await change(ben, 'Lead', { volume: 0.25 })
  await ben.do.save({})
  await ben.restartLive()
  await clock.finish(ben.join())
  equal(ben.asked.length, 1)
})

test('what is done right before a sleep and right after it reaches everyone', async (t) => {
  const { ann, ben, clock, settle, track } = await duo(t)
  await ann.do.rename({ id: track, name: 'Before' })
  ann.computer.sleep()
  await ben.do.add({ type: 'scene' })
  await clock.runAsync('1 h')
  ann.computer.wake({ elsewhere: true })
  const clip = { view: 'arrangement', start: 0, length: 4, name: 'After' }
  await ann.do.addClips({ track, props: clip, notes: [{ pitch: 60 }] })
  await settle(30)
  assertSameSets(ann, ben)
  equal(ann.live.set.get(track).props.name, 'Before')
  deepEqual(ann.session.sync.conflicts.list(), [])
})

test('what a collaborator launched before their line broke starts in no Live once more', async (t) => {
  const { ann, ben, clock, settle, track } = await duo(t)
  ann.session.setSwitch('launch', true)
  const scene = ann.live.set.tree.order('scenes')[0]!
  const clip = { view: 'session', scene, length: 4 }
  const id = await ann.do.addClips({ track, props: clip, notes: [{ pitch: 60 }] })
  await settle()
  await ann.do.launch({ what: 'clip', id })
  await clock.runAsync('3 s')
  ok(ben.live.set.ui.playing)
  await ann.do.stop()
  await ben.do.stop()
  ann.computer.sleep()
  await clock.runAsync('1 h')
  ann.computer.wake({ elsewhere: true })
  await clock.runAsync('2 min')
  equal(ben.live.set.ui.playing, false)
})
