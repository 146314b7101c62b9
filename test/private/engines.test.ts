import assert from 'node:assert/strict'
import { test } from 'node:test'
import { parseLink } from '../../app/engine/access/index.ts'
import { Cloud } from '../../stand-ins/cloud/index.ts'
import { apps } from '../service/apps.ts'
import { assertSameSets } from '../world/index.ts'

test('two engines work together privately, and the passage learns nothing', async (t) => {
  const { clock, add, settle } = await apps(t, {})
  const cloud = new Cloud()
  const seen: Buffer[] = []
  Object.assign(cloud.passages, { clock, seen })
  const url = (await add('cloud')).computer.serve(cloud.server)
  const ann = await add('annabelle', { live: { demo: true }, env: { KESTRIN_RELAY_URL: url } })
  const ben = await add('benedict')
  await ann.until((state) => state.settings.privateSessions)

  await ann.call('session.host', { private: true, name: 'Unreleased Song' })
  await ann.until(({ session }) => session?.relay.passage?.status === 'online')
  const { link } = ann
  assert.ok(link.includes('/p/'))
  await ben.call('session.join', { link })
  await settle()
  await ann.do.addClips({
    track: await ann.do.addTracks({ kind: 'audio' }),
    props: { view: 'arrangement', start: 0, length: 4 },
    path: ann.computer.writeFile('Samples/Vocal.wav', 'RIFF unreleased vocal'),
  })
  await settle()
  assert.deepEqual([ben.view.sync, ben.view.relay.private], ['in-sync', true])
  assertSameSets(ann, ben)

  cloud.passages.cut()
  await ben.do.rename({ id: ben.live.set.tree.order('tracks')[0]!, name: 'Secret Lead' })
  await settle()
  await settle()
  assert.equal(ben.view.sync, 'in-sync')
  assertSameSets(ann, ben)

  const recorded = Buffer.concat(seen)
  assert.ok(recorded.length > 10_000)
  const { key, room } = parseLink(link)!
  for (const secret of [
    key,
    room,
    'Unreleased Song',
    'Secret Lead',
    'annabelle',
    'benedict',
    '/api/rooms',
    'unreleased vocal',
    'Vocal.wav',
  ])
    assert.ok(!recorded.includes(secret), secret)

  // Picked up again, the session keeps its passage, and so its links.
  await ann.call('session.leave')
  await ann.call('session.host')
  await settle()
  assert.equal(ann.link, link)
  assert.equal(ann.view.relay.passage?.status, 'online')
})
