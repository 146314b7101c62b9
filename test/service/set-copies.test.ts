import { deepEqual, equal, match, ok } from 'node:assert/strict'
import { test } from 'node:test'
import { parseLink } from '../../app/engine/access/index.ts'
import { assertSameSets } from '../world/index.ts'
import { apps, together } from './apps.ts'

test('a resync is shown while it runs, and told on both sides', async (t) => {
  const { ann, ben, clock } = await together(t)
  equal(
    await ben.call('session.resync', { peerId: 'gone' }),
    "That collaborator isn't in the session any more.",
  )
  ben.computer.network.latency = [100, 100]
  const asked = ben.service.call('session.resync')
  await ben.until(({ session }) => session?.resync?.running === 'your collaborator')
  equal(await ben.service.call('session.resync'), 'A resync is under way already.')
  const text = await clock.finish(asked)
  await clock.runAsync('1 s')
  match(text, /nothing to replace; your Set is now the same as theirs\.$/)
  deepEqual({ ...ben.view.resync, last: ben.view.resync?.last?.ok }, { last: true })
  ok(ben.activity.includes(text))

  await clock.runAsync('3 min')
  await ben.call('session.resync')
  const gave = ann.activity.filter((line) => line.endsWith('who asked to resync from you'))
  equal(gave.length, 1, 'the first ask came so soon that it was taken for a join')
})

test('a guest whose Set was made for the session is shown the way of the copy', async (t) => {
  const made = await apps(t, { ann: { live: { demo: true } } })
  const { ann, clock } = made
  await ann.call('session.host')
  await made.settle()
  const openInLive = async (path: string): Promise<void> => {
    clock.after(1000, () => ben.live.open(path))
  }
  const ben = await made.add('ben', { service: { joinCopy: { openInLive } } })
  const set = ben.computer.writeFile('Jam Project/Jam.als', '')
  await ben.do.save({ path: set })
  const { server, room } = parseLink(ann.link)!
  const record = { link: ann.link, room, server, name: 'Jam', usedAt: 1, set, fresh: true }
  ben.computer.writeFile('.kestrin/joined.json', JSON.stringify({ sessions: [record] }))

  const joining = ben.service.call('session.join', { link: ann.link })
  await ben.until(({ session }) => session?.joining?.stage === 'opening')
  equal(ben.view.joining?.way, 'copy')
  match(ben.state.pending?.step ?? '', /^Opening .*'s Set in Live…$/)
  await clock.finish(joining)
  await made.settle()
  equal(ben.view.joining, undefined)
  assertSameSets(ann, ben)
})
