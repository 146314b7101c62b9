import { deepEqual, equal, match, ok, rejects } from 'node:assert/strict'
import { existsSync, mkdirSync, renameSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { HostedRelay } from '../../stand-ins/cloud/index.ts'
import { assertSameSets } from '../world/index.ts'
import { apps } from './apps.ts'
import type { App } from './apps.ts'

/** Ann hosts on the maker's relay, or privately across it, and Ben has joined. */
async function hosted(t: TestContext, privately: boolean) {
  const maker: HostedRelay = new HostedRelay(() => made.relay.running)
  const made = await apps(t, {}, { relay: { onServer: maker.attach } })
  maker.passages.clock = made.clock
  const env = { KESTRIN_RELAY_URL: made.relay.url }
  const [ann, ben] = [await made.add('ann', { live: { demo: true }, env }), await made.add('ben')]
  await ann.call('session.host', { private: privately })
  await made.settle()
  await ben.call('session.join', { link: ann.link })
  await made.settle()
  equal(ben.view.relay.private ?? false, privately)
  return { ...made, ann, ben }
}

const guestOf = (host: App): string => host.view.peers.find(({ me }) => !me)!.id

for (const privately of [false, true]) {
  const where = privately ? 'in a private session' : 'on a relay'

  test(`${where}, whoever comes back by a replaced link reads so, and keeps the session in the list`, async (t) => {
    const { ann, ben, settle, clock } = await hosted(t, privately)
    const { id } = ben.view
    await ben.call('session.leave')
    await settle()
    await ann.call('session.rekey')
    await rejects(clock.finish(ben.service.call('recent.open', { id })), /made new invite links/)
    deepEqual([ben.state.opening, ben.state.recent.map((entry) => entry.id)], [undefined, [id]])
  })

  test(`${where}, a removed guest reads why and keeps their copies, and only a ban keeps them out`, async (t) => {
    const { ann, ben, clock, settle } = await hosted(t, privately)
    const set = ben.computer.writeFile('Song Project/Song.als', '')
    await ben.do.save({ path: set })
    await settle()
    await ben.call('session.leave')
    const { dataDir } = ben.computer
    await ben.restart(() => renameSync(join(dataDir, 'sessions'), join(dataDir, 'lost')))
    await ben.do.addTracks({ name: 'Unshared' })
    const joinReplacing = async () => {
      const joining = ben.service.call('session.join', { link: ann.link })
      await ben.until(({ session }) => session?.joining?.replace)
      const { id, copy, backup } = ben.view.joining!.replace!
      await ben.call('session.replace', { id, use: true })
      await clock.finish(joining)
      await settle()
      return [copy!, backup!]
    }
    const kept = [set, ...(await joinReplacing())]
    mkdirSync(join(dirname(set), 'Ableton Project Info'))
    await ben.do.save({})
    await settle()

    const { text } = await ann.call('session.remove', { peerId: guestOf(ann) })
    equal(text, 'Ben was removed. They can join again with the invite link.')
    await settle()
    deepEqual([ben.state.session, ben.state.notices.map(({ level }) => level)], [null, ['warning']])
    match(ben.state.notices[0]!.body, /keeps everything it has\. Every change .* join it again/)
    ok(ann.activity.includes('Ann removed Ben from the session'))
    assertSameSets(ann, ben)

    await ben.do.addTracks({ name: 'Later' })
    kept.push(...(await joinReplacing()))
    await ann.call('session.remove', { peerId: guestOf(ann), ban: true })
    await settle()
    deepEqual([ben.state.session, ben.state.recent], [null, []])
    deepEqual(
      ben.state.notices.map(({ level }) => level),
      ['error'],
    )
    // Another computer isn't banned, and only new links keep it out.
    const { action } = ann.state.notices.find(({ title }) => title === 'Ben is banned')!
    deepEqual(action, { label: 'Make new links', command: 'session.rekey' })
    await ben.restart()
    await ben.call('storage.clean', { what: 'caches' })
    deepEqual(
      kept.filter((path) => !existsSync(path)),
      [],
    )
    await rejects(ben.call('session.join', { link: ann.link }))
  })

  test(`${where}, new links keep those who are in and shut out the old link`, async (t) => {
    const { ann, ben, add, settle } = await hosted(t, privately)
    const old = ann.link
    const { edit, view } = await ann.call('session.rekey')
    for (const link of [edit!, view!]) equal(link.split('#')[0], old.split('#')[0])
    await settle()
    equal(ben.link, edit)
    await ben.do.addClips({
      track: await ben.do.addTracks({ kind: 'audio' }),
      props: { view: 'arrangement', start: 0, length: 4 },
      path: ben.computer.writeFile('Samples/Vocal.wav', 'RIFF vocal'),
    })
    const cy = await add('cy')
    await rejects(cy.call('session.join', { link: old }), /doesn't open .* ask the host/i)
    await cy.call('session.join', { link: view! })
    await settle()
    assertSameSets(ann, ben, cy)
  })
}

test('a host whose connection breaks before the new links arrive still gets them', async (t) => {
  const { ann, ben, clock, settle } = await hosted(t, false)
  const [{ network }, { id }, old] = [ann.computer, ann.view, ann.link]
  network.latency = [100, 100]
  const asked = rejects(ann.service.call('session.rekey'), /connection to the session was lost/)
  await clock.runAsync('150 ms')
  network.cut()
  await clock.finish(asked)
  network.restore()
  await settle()
  deepEqual([ann.view.sync, ann.link === ben.link, ann.link === old], ['in-sync', true, false])
  await ann.call('session.leave')
  await ann.call('session.host')
  equal(ann.view.id, id)
})

test('a host whose app closes before the new links arrive still opens the session', async (t) => {
  const { ann, ben, clock, settle } = await hosted(t, false)
  const [{ network }, { id }] = [ann.computer, ann.view]
  network.latency = [100, 100]
  const asked = rejects(ann.service.call('session.rekey'))
  await clock.runAsync('150 ms')
  network.cut()
  await ann.restart()
  await clock.finish(asked)
  network.restore()
  await settle()
  await ann.call('session.host')
  await settle()
  deepEqual([ann.view.id, ann.link === ben.link], [id, true])
  assertSameSets(ann, ben)
})

test("a private session's link is never mailed, and no invite goes to half an address", async (t) => {
  const { ann, ben } = await hosted(t, true)
  const invite = (app: App, email: string) =>
    app.call('invites.send', { email, access: 'edit', emailLink: true })
  await rejects(invite(ann, 'cy@example.com'), /hosted from this computer, so its link isn't sent/)
  await rejects(invite(ben, 'cy@example.com'), /hosted from the host's computer/)
  for (const email of ['cy', 'cy@example', 'cy@mail.example.c', 'cy @example.com'])
    await rejects(invite(ann, email), /doesn't look like an email address/)
})
