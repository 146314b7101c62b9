import { deepEqual, equal, notEqual } from 'node:assert/strict'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { Cloud } from '../../stand-ins/cloud/index.ts'
import { apps } from './apps.ts'

async function withCloud(t: TestContext, config = {}) {
  const { ann, add, clock, relay } = await apps(t, { ann: {} }, { relay: { config } })
  const cloud = new Cloud()
  ann.computer.env.KESTRIN_CLOUD_URL = `${ann.computer.serve(cloud.server)}/`
  const { received } = cloud.problemReports
  /** What arrives within one period. */
  const sent = async () => {
    const before = received.length
    await clock.runAsync('10 min')
    return received
      .slice(before)
      .flatMap(({ events }) => events)
      .map(({ kind, where, code, detail, count }) => [kind, where, code, detail, count])
  }
  return { ann, add, clock, relay, cloud, received, sent }
}

test('reports reach the account service scrubbed, and only while they are switched on', async (t) => {
  const { ann, sent, received } = await withCloud(t)
  const message =
    'Failed to read “Wedding of Ann and Bob – very long private song name.als”: disk error'
  const stack = `at open (${ann.computer.homeDir}/Music/Bob's song.js)`
  await ann.call('diagnostics.windowError', { message: 'before the question' })
  deepEqual(await sent(), [])

  await ann.call('settings.update', { telemetry: true })
  await ann.call('diagnostics.windowError', { message, stack })
  deepEqual(await sent(), [
    [
      'error',
      'window',
      'Failed_to_read_:_disk_error',
      "Failed to read '…': disk error at open (<path>)",
      1,
    ],
  ])
  const { install, live } = received[0]!
  deepEqual(
    [install, live],
    [ann.stored('app.json').telemetryId, `${ann.state.live.version} ${ann.live.editionName}`],
  )

  await ann.call('diagnostics.windowError', { message: 'taken back' })
  await ann.call('settings.update', { telemetry: false })
  await ann.call('settings.update', { telemetry: true })
  await ann.call('diagnostics.windowError', { message: 'anew' })
  deepEqual(await sent(), [['error', 'window', 'anew', 'anew', 1]])
  notEqual(received[1]?.install, install)
})

test("what couldn't be sent survives a crash and a restart, but not the switch going off", async (t) => {
  const { ann, sent, cloud } = await withCloud(t)
  const saved = () => existsSync(join(ann.computer.dataDir, 'telemetry.json'))
  await ann.call('settings.update', { telemetry: true })
  cloud.failWith = 503
  ann.service.crashed('TypeError at line 7')
  equal(saved(), true)
  await ann.restart()
  ann.service.crashed('TypeError at line 8')
  cloud.failWith = undefined
  deepEqual(await sent(), [['error', 'engine', 'crashed', 'TypeError at line 8', 2]])
  await ann.call('settings.update', { telemetry: false })
  equal(saved(), false)
})

test('a time without the relay is reported when it ends, or when the session is left', async (t) => {
  const { ann, sent, clock, relay } = await withCloud(t)
  await ann.call('settings.update', {
    telemetry: true,
    hosting: { mode: 'server', url: relay.url },
  })
  await ann.call('session.host')
  await clock.finish(relay.stop())
  await clock.runAsync('90 s')
  await clock.finish(relay.start())
  await ann.until(({ session }) => session?.relay.status === 'synced')
  await clock.finish(relay.stop())
  await clock.runAsync('20 s')
  await ann.call('session.leave')
  deepEqual(
    (await sent())
      .filter(([, , code]) => String(code).startsWith('offline:'))
      .map(([, , , detail]) => detail),
    ['under 10 minutes', 'under a minute, not reached again before the session was left'],
  )
})

test("a problem is reported by its code, as its text names people's things", async (t) => {
  const { ann, clock, relay, sent } = await withCloud(t, { maxBlobBytes: 4 })
  const hosting = { mode: 'server', url: relay.url } as const
  await ann.call('settings.update', { telemetry: true, hosting })
  await ann.call('session.host')
  await clock.runAsync('5 s')
  const track = await ann.do.addTracks({ kind: 'audio' })
  const path = ann.computer.writeFile('Wedding of Ann and Bob.wav', 'too much')
  await ann.do.addClips({ track, props: { view: 'arrangement', start: 0, length: 4 }, path })
  deepEqual(await sent(), [['problem', 'sync', 'file', undefined, 1]])
})

test('a resync is reported once', async (t) => {
  const { ann, add, clock, sent } = await withCloud(t)
  const ben = await add('ben')
  await ann.call('settings.update', { telemetry: true })
  await ann.call('session.host')
  await ben.call('session.join', { link: ann.link })
  await clock.runAsync('15 s')
  await ann.call('session.resync')
  await ann.call('session.leave')
  await ben.call('session.leave')
  deepEqual(await sent(), [['unsynced', 'resync', 'done', undefined, 1]])
})
