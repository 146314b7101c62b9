// What a return asks the person, as the window sees and answers it.
import { deepEqual, equal, ok } from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import type { ServiceOptions } from '../../app/engine/service/index.ts'
import { assertSameSets } from '../world/index.ts'
import { apps, saveAs, trackNames } from './apps.ts'
import type { App } from './apps.ts'

const plugins = ['Glass']

/** Ben has left Ann's session, and added a track since. */
async function away(t: TestContext, service: ServiceOptions = {}) {
  const made = await apps(t, { ann: { live: { plugins } }, ben: { live: { plugins }, service } })
  const { ann, ben, settle } = made
  await ann.do.load({ track: await ann.do.addTracks({}), device: 'Glass', plugin: true })
  await ann.call('session.host')
  await ben.call('session.join', { link: ann.link })
  await settle()
  const setFile = await saveAs(ben, 'Song')
  await settle()
  await ben.call('session.leave')
  await ben.do.addTracks({ name: 'Offline' })

  /** Cancels the question once, and then lets `resolve` make it moot. */
  const cancelThen = async (key: 'save' | 'stop' | 'stalled', resolve: () => unknown) => {
    for (const cancels of [true, false]) {
      const joining = ben.service.call('session.join', { link: ann.link })
      await ben.until(({ session }) => session?.joining?.[key])
      if (cancels) await ben.call('session.replace', { id: ben.view.joining![key]!.id, use: false })
      else await resolve()
      await made.clock.finish(joining)
      await settle()
      if (cancels) deepEqual([ben.state.session, ben.state.pending], [null, null])
      deepEqual([ann, ben].map(hasOffline), [!cancels, true])
    }
    deepEqual([ben.view.sync, ben.view.joining], ['in-sync', undefined])
  }
  return { ...made, setFile, cancelThen }
}

const hasOffline = (app: App): boolean => trackNames(app).includes('Offline')

test('the question to save the Set is cancelled, or ends with the save', async (t) => {
  const { ben, cancelThen } = await away(t, { automation: { live: false } })
  await cancelThen('save', () => ben.do.save({}))
})

test('the question to stop playback is cancelled, or ends when the sound can be read', async (t) => {
  const { ben, cancelThen } = await away(t)
  const { set } = ben.live
  const plugin = [...set.tree.all()].find(({ props }) => props.name === 'Glass')!
  await ben.do.pickSound({ id: plugin.id, sound: 'bells' })
  set.build(() => set.tree.set(plugin, '_hwait', 'ps!'))
  await cancelThen('stop', () => set.later(0, () => set.tree.set(plugin, '_hwait', '')))
})

test('a return that waits on a silent helper is cancelled, or goes on by itself', async (t) => {
  const { ben, clock, settle, setFile, cancelThen } = await away(t)
  await ben.do.save({})
  await clock.finish(ben.computer.startLive({ plugins, setFile, habits: { helperSlow: 'never' } }))
  await settle()
  await cancelThen('stalled', () => {})
})

test("a copy of the session's Set that is opened in a running session can be merged", async (t) => {
  const { ann, ben, settle } = await away(t)
  await ben.do.save({ path: ben.live.set.record.path!.replace('Song.als', 'Song v2.als') })
  const copy = ben.live.set.record.path!
  await ben.do.open({ path: copy.replace(' v2', '') })
  await settle()
  await ben.call('session.join', { link: ann.link })
  await settle()
  equal(hasOffline(ann), false)
  await ben.do.open({ path: copy, save: true })
  await ben.until(({ session }) => session?.joining?.replace)
  const { id, merge } = ben.view.joining!.replace!
  equal(merge, true)
  await ben.call('session.replace', { id, use: false, merge: true })
  await settle()
  deepEqual([ben.view.sync, hasOffline(ann), hasOffline(ben)], ['in-sync', true, true])
  assertSameSets(ann, ben)
})

test('a Set that was kept in a running session pauses it, until the person syncs again', async (t) => {
  const { ann, ben, settle, setFile } = await away(t)
  await ben.call('session.join', { link: ann.link })
  await settle()
  await ben.do.save({})
  const copy = ben.computer.writeFile('Copy.als', readFileSync(setFile))
  await ann.do.addTracks({ name: 'Later' })
  await settle()
  await ben.do.open({ path: copy, save: false })
  const answer = async (use: boolean) => {
    await ben.until(({ session }) => session?.joining?.replace)
    const { id, why, running } = ben.view.joining!.replace!
    deepEqual([why, running], ['copy', true])
    await ben.call('session.replace', { id, use })
    await settle()
    equal(ben.view.joining, undefined)
  }
  await answer(false)
  deepEqual([ben.view.sync, ben.view.kept], ['paused', true])
  ok(!trackNames(ben).includes('Later'))

  await ben.call('session.syncAgain')
  await answer(true)
  deepEqual([ben.view.sync, ben.view.kept], ['in-sync', undefined])
  assertSameSets(ann, ben)
})
