import { deepEqual, equal, match, ok } from 'node:assert/strict'
import { existsSync, readFileSync } from 'node:fs'
import { suite, test } from 'node:test'
import { eventually } from '@vantoro/core/testing'
import { formatShareLink, parseLink } from '../../app/engine/access/index.ts'
import { differences, rearrange } from '../world/index.ts'
import { ENGINE_MAIN, hostOnFreePort } from './forked-engine.ts'
import type { ForkedEngine } from './forked-engine.ts'
import { connected, newHome } from './forked-homes.ts'

suite('forked engines', { concurrency: true }, () => {
  test('the engine publishes, answers, logs and stops, and ignores what is malformed', async (t) => {
    const home = newHome(t)
    const engine = home.engine({
      program: ENGINE_MAIN,
      serialization: 'json',
      env: { KESTRIN_VIRTUAL_LIVE: 'demo' },
    })
    const malformed = [
      null,
      7,
      'stop',
      [],
      {},
      { t: 'call', id: '1', name: 'session.leave' },
      { t: 'call', id: 1 },
    ]
    for (const message of [
      ...malformed,
      { t: 'update' },
      { t: 'log', msg: 3 },
      { t: 'secret-result', id: 9 },
    ]) {
      engine.send(message)
    }
    engine.send({ t: 'log', msg: 'hello', fields: { n: 1 } })
    engine.send({ t: 'update', update: { status: 'ready', version: '2.0.0', required: true } })
    await connected(engine)

    deepEqual(await engine.answerTo('constructor'), {
      t: 'result',
      id: 1,
      ok: false,
      message: 'Unknown command: constructor',
    })
    deepEqual(await engine.answerTo('session.host'), {
      t: 'result',
      id: 2,
      ok: false,
      message:
        'This version of Vantoro has a problem that 2.0.0 fixes. Restart Vantoro to update, then try again.',
      code: 'update_required',
    })
    deepEqual(await engine.call('session.hostPreview'), { plan: 'start' })
    equal(await engine.stop(), 0)
    deepEqual(engine.messages.at(-1), { t: 'stopped' })
    equal(engine.messages.filter(({ t: type }) => type === 'result').length, 3)
    match(engine.log, /"level":"info","msg":"main: hello","n":1/)
    ok(!engine.log.includes('"level":"error"'), engine.log)
    ok(!existsSync(home.dataFile('app.lock')))
  })

  test('Ann hosts and Ben joins, and neither log holds a key', async (t) => {
    const [annHome, benHome] = [newHome(t), newHome(t)]
    const [annLive, benLive] = [await annHome.live({ demo: true }), await benHome.live()]
    const [ann, ben] = [annHome.engine(), benHome.engine()]
    await Promise.all([connected(ann), connected(ben), hostOnFreePort(ann)])
    await ann.call('session.host', { name: 'Jam' })
    const invite = await ann.until(({ session }) => session?.invite)
    const link = formatShareLink(invite.edit!)
    ben.send({ t: 'log', level: 'warn', msg: `opened ${link}`, fields: { link: invite.view } })
    equal((await ben.call('session.check', { link })).name, 'Jam')
    await ben.call('session.join', { link })
    for (const engine of [ann, ben]) {
      await engine.until(
        ({ session }) =>
          session?.sync === 'in-sync' && session.peers.length === 2 && !session.joining,
      )
    }
    for (const [live, other] of [
      [annLive, ben],
      [benLive, ann],
    ] as const) {
      await rearrange(live.do, live.set)
      await other.until(({ session }) =>
        session?.activity.some(({ text }) => text.includes('Lead')),
      )
      await eventually(t, () => differences(annLive, benLive).length === 0, 100)
    }

    equal(await ann.stop(), 0)
    await ben.until(({ session }) => session?.syncDetail?.includes('left the session'))
    equal(await ben.stop(), 0)
    const hosted = readFileSync(annHome.dataFile('hosted.json'), 'utf8')
    const keys = [
      parseLink(invite.edit!)!.key,
      parseLink(invite.view!)!.key,
      JSON.parse(hosted).sessions[0].ownerKey,
    ]
    for (const secret of [...keys, link.split('#l=')[1]]) ok(!(ann.log + ben.log).includes(secret))
  })

  test('of two engines on one data folder one talks to Live, until the other takes over', async (t) => {
    const home = newHome(t)
    await home.live()
    const first = home.engine()
    await connected(first)
    await hostOnFreePort(first)
    await first.call('session.host')
    const second = home.engine()
    const titles = ({ state }: ForkedEngine) => state!.notices.map(({ title }) => title)
    await second.until(({ live }) => live.status === 'taken')
    deepEqual(titles(second), ['Another Vantoro is connected to Live'])
    await second.call('live.reconnect')
    equal((await second.answerTo('session.host')).ok, false)

    await Promise.all([second.call('live.takeover'), second.call('live.takeover')])
    await connected(second)
    await first.until(({ live, notices }) => live.status === 'taken' && notices.length > 0)
    deepEqual([titles(first), titles(second)], [['Another Vantoro took over Live'], []])
    deepEqual(
      [first.state!.session, first.state!.live.detail],
      [null, 'Another Vantoro took over.'],
    )

    await first.call('live.takeover')
    await Promise.all([connected(first), second.until(({ live }) => live.status === 'taken')])

    // A holder that was killed leaves its lock behind.
    first.process.kill('SIGKILL')
    await first.exited
    await connected(home.engine())
  })

  test('an engine whose parent is gone stops in order', async (t) => {
    const home = newHome(t)
    const engine = home.engine()
    await engine.until(({ live }) => live.detail === 'Open Ableton Live 12.')
    ok(existsSync(home.dataFile('app.lock')))
    engine.process.disconnect()
    equal(await engine.exited, 0)
    ok(!existsSync(home.dataFile('app.lock')))
  })
})
