import { deepEqual, equal, match, ok, rejects } from 'node:assert/strict'
import { copyFileSync, cpSync, existsSync, mkdirSync, renameSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import { parseLink } from '../../app/engine/access/index.ts'
import { HostedRelay } from '../../stand-ins/cloud/index.ts'
import { assertSameSets } from '../world/index.ts'
import { apps, saveAs, together, trackNames } from './apps.ts'
import type { App } from './apps.ts'

const records = (app: App, file: string) =>
  app.stored<{ sessions: Record<string, unknown>[] }>(file).sessions

function assertNoTrace(app: App): void {
  const { session, pending, live } = app.state
  deepEqual([session, pending, live.status], [null, null, 'connected'])
  ok(app.service.liveWatcher?.connected)
}

test('host and guest see each other, their edits, their switches and their transfers', async (t) => {
  const env = { KESTRIN_SITE_URL: 'https://site.test/' }
  const { ann, ben, settle, logged } = await apps(t, {
    ann: { live: { demo: true }, env },
    ben: {},
  })
  const steps: string[] = []
  for (const app of [ann, ben])
    app.service.on('state', ({ pending }) => pending && steps.push(pending.step))
  await ann.call('session.host', { name: '  Jam ' })
  const link = ann.view.invite.share!.edit!
  match(link, /^https:\/\/site\.test\/join#l=.+&n=Jam&h=Ann$/)
  const { who, ...preview } = await ben.call('session.check', { link })
  deepEqual(preview, {
    name: 'Jam',
    server: new URL(ann.link).host,
    local: true,
    peers: ['Ann'],
    resume: false,
    access: 'editor',
    kind: 'full',
    liveMajor: 12,
  })
  await ben.call('session.join', { link })
  await settle()
  assertSameSets(ann, ben)
  ok(steps.includes('Checking the link…') && who[0]!.host)
  deepEqual(
    ben.view.peers.map(({ name, me, host }) => [name, me, host]),
    [
      ['Ben', true, undefined],
      ['Ann', false, true],
    ],
  )
  deepEqual(
    [ann.view.sync, ben.view.sync, ben.view.joining, ann.view.canRemove, ben.view.canRemove],
    ['in-sync', 'in-sync', undefined, true, false],
  )
  ok(ben.view.transfers.some(({ direction, state }) => direction === 'down' && state === 'done'))
  deepEqual(Object.keys(ben.view.invite), ['edit'])

  await ann.do.addTracks({ name: 'Lead' })
  await settle()
  await ben.call('session.switch', { name: 'play', on: true })
  await ben.call('profile.update', { name: 'Benny' })
  await settle()
  deepEqual([ann.view.switches.play, ann.view.switches.launch.on], [{ on: true, by: 'Ben' }, true])
  equal(ann.view.peers[1]!.name, 'Benny')
  const added = ann.activity[1]!
  match(added, /^Ann added .*Lead/)
  deepEqual(ann.activity, [
    'Ben turned on play, stop and clip launches for everyone',
    added,
    'Ben joined the session',
    'You started the session',
  ])
  deepEqual(ben.activity, [
    'You turned on play, stop and clip launches for everyone',
    added,
    `Your Set is now saved as “Jam”, the session's name for it, in ${ben.view.setName?.folder}.`,
    'You joined',
  ])

  await Promise.all([ben.service.call('session.leave'), ben.call('session.leave')])
  await settle()
  assertNoTrace(ben)
  equal(ann.activity[0], 'Benny left the session')
  deepEqual(
    ben.state.recent.map(({ name, role, link: kept }) => [name, role, kept]),
    [['Jam', 'guest', ann.link]],
  )
  deepEqual([ben.state.hostPreview?.plan, ben.state.hostPreview?.session?.host], ['rejoin', 'Ann'])
  deepEqual(
    logged.filter(({ level }) => level === 'error'),
    [],
  )
})

test('a viewer link lets its holder watch, and pass only that link on', async (t) => {
  const { ann, ben, settle } = await apps(t)
  await ann.call('session.host')
  const link = ann.view.invite.view!
  equal((await ben.call('session.check', { link })).access, 'viewer')
  await ben.call('session.join', { link })
  await settle()
  assertSameSets(ann, ben)
  deepEqual(
    [ben.view.access, ben.view.invite, ben.view.undo.keys],
    ['viewer', { view: link }, undefined],
  )
  await rejects(
    ben.call('session.switch', { name: 'solo', on: true }),
    /You're viewing this session, so you can't/,
  )
  await rejects(ben.call('session.undo'), /nothing of yours to undo/)
  await ben.do.addTracks({ name: 'Mine' })
  await settle()
  ok(!trackNames(ann).includes('Mine'))
})

test('the guest works on while the host is away, and is back by itself', async (t) => {
  const { ann, ben, settle } = await together(t)
  const { id, invite } = ann.view
  await ann.call('session.leave')
  await settle()
  equal(ben.view.sync, 'offline')
  equal(
    ben.view.syncDetail,
    'Ann left the session. Keep working: your changes are kept, and merge when Ann opens it again.',
  )
  await ben.do.addTracks({ name: 'Offline' })
  await ann.restart()
  equal(ann.state.hostPreview?.plan, 'resume')
  await ann.call('session.host')
  deepEqual([ann.view.id, ann.view.invite], [id, invite])
  await ben.until(({ session }) => session?.sync === 'in-sync')
  await settle()
  ok(trackNames(ann).includes('Offline'))
  assertSameSets(ann, ben)
})

test('while the relay restarts nobody hears of a firewall, and nothing of it stays', async (t) => {
  const { ann, ben, clock, relay, settle } = await apps(t)
  await ann.call('settings.update', { hosting: { mode: 'server', url: relay.url } })
  await ann.call('session.host')
  await ben.call('session.join', { link: ann.link })
  await settle()
  const reasons = new Set<string>()
  ann.service.on('state', ({ session }) => {
    if (session?.relay.offline) reasons.add(session.relay.offline.reason)
  })
  // The relay waits for his app to go, and answers meanwhile.
  ben.computer.network.latency = [1000, 1000]
  await clock.finish(relay.stop())
  await clock.runAsync('40 s')
  deepEqual([...reasons], ['restarting', 'unknown', 'refused'])
  equal(ann.state.notices[0]?.title, 'The session server says')
  await clock.finish(relay.start())
  await ann.until(({ session }) => session?.sync === 'in-sync')
  await settle()
  deepEqual([ann.state.notices, ben.state.notices], [[], []])
  // She was back before him, and had only gone with the relay.
  equal(ann.activity[0], 'Ben joined the session')
  ok(!ben.activity.some((line) => line.startsWith('Ann')))
})

test('a start that fails or is abandoned leaves no view, no step and no relay', async (t) => {
  const { ann, ben, clock, relay, settle } = await apps(t)
  await ann.call('settings.update', { hosting: { mode: 'server', url: 'http://nowhere.test' } })
  await rejects(
    ann.call('session.host'),
    /The session server at http:\/\/nowhere.test doesn't answer/,
  )
  assertNoTrace(ann)

  const { server, room, editorKey } = relay.createSession()
  await rejects(
    ben.call('session.join', { link: `${server}/r/${room}#k=wrong` }),
    /doesn't open a session/,
  )
  ben.computer.network.cut()
  await rejects(ben.call('session.join', { link: `${server}/r/${room}#k=${editorKey}` }), {
    code: 'relay_unreachable',
  })
  ben.computer.network.restore()
  assertNoTrace(ben)

  // Live stands still, so that the start can't finish before the person leaves.
  await ann.call('settings.update', { hosting: { mode: 'local', port: 9000 } })
  await ann.do.hang({ ms: 4000 })
  const hosting = ann.service.call('session.host')
  await ann.until(({ pending }) => pending)
  await rejects(ann.call('session.host'), /Wait a moment|Leave the session/)
  await ann.until(({ session }) => session)
  const { link } = ann
  await ann.call('session.leave')
  await clock.finish(hosting)
  await settle()
  assertNoTrace(ann)
  await rejects(ben.call('session.check', { link }), { code: 'relay_unreachable' })
})

test('a join that waits for a file of its own which another program holds can be left', async (t) => {
  const { ben, clock, settle } = await together(t)
  await ben.do.addTracks({ name: 'Lead' })
  await settle()
  const { link } = ben
  await ben.call('session.leave')
  const file = join(ben.computer.dataDir, 'sessions', parseLink(link)!.room, 'latest.json.gz')
  rmSync(file)
  mkdirSync(file)
  const joined = ben.service.call('session.join', { link })
  await clock.runAsync('30 s')
  await ben.call('session.leave')
  await clock.finish(joined)
  await settle()
  deepEqual([ben.state.session, ben.state.pending], [null, null])
})

test("a host who leaves while the start still reads Live's automation passes on the last change", async (t) => {
  const { ann, ben, clock } = await apps(t)
  const hosting = ann.service.call('session.host')
  await clock.until(() => Boolean(ann.service.activeSession))
  const { bridge } = ann.service.activeSession!
  const request = bridge.request.bind(bridge)
  bridge.request = (message, ...rest) =>
    message.t === 'automation' ? new Promise(() => {}) : request(message, ...rest)
  await ann.until(({ session }) => session?.sync === 'in-sync')
  await ben.call('session.join', { link: ann.link })
  await clock.runAsync('300 ms')
  ok(ann.state.pending)
  ann.computer.loopback.latency = [100, 100]
  await ann.do.addTracks({ name: 'Last' })
  await ann.call('session.leave')
  await clock.finish(hosting)
  await clock.runAsync('5 s')
  ok(trackNames(ben).includes('Last'))
})

test('a Live that fits neither the session nor the app is refused before anything is written', async (t) => {
  const { ann, lite } = await apps(t, { ann: {}, lite: { live: { edition: 'lite' } } })
  await ann.call('session.host')
  match((await lite.call('session.check', { link: ann.link })).refused!, /your Live is Lite/)
  await rejects(lite.call('session.join', { link: ann.link }), { code: 'edition_refused' })
  ok(!existsSync(join(lite.computer.dataDir, 'joined.json')))
  assertNoTrace(lite)

  const path = await saveAs(ann, 'Song')
  await ann.call('session.leave')
  await ann.do.edition({ product: 'lite' })
  await ann.until(({ hostPreview }) => hostPreview?.other)
  const { plan, other } = ann.state.hostPreview!
  deepEqual(
    [plan, other?.sessionFor, other?.newFor],
    ['start', 'Live Standard and Suite', 'Live Lite'],
  )
  match(ann.state.recent[0]!.refused!, /your Live is Lite/)
  await rejects(ann.call('session.host'), { code: 'edition_refused' })
  await ann.call('session.host', { fresh: true })
  deepEqual(
    records(ann, 'hosted.json').map(({ kind, set }) => [kind, set]),
    [
      ['lite', path],
      ['full', undefined],
    ],
  )
})

test("someone's own project is never joined into", async (t) => {
  const { ann, ben } = await apps(t)
  await ann.call('session.host')
  await ben.do.load({ track: ben.live.set.tree.order('tracks')[0]!, device: 'Operator' })
  equal((await ben.call('session.check', { link: ann.link })).opens?.closes, 'Untitled')
  await saveAs(ben, 'Mine')
  // Without Live's factory Set no new one can be made.
  rmSync(ben.live.install.newSet)
  equal((await ben.call('session.check', { link: ann.link })).opens?.closes, 'Mine')
  await rejects(
    ben.call('session.join', { link: ann.link }),
    /Open a new Set in Live \(File › New Live Set\), then join/,
  )
  assertNoTrace(ben)
})

test('the host preview follows a Set that is copied or moved, and a room that is gone is made anew', async (t) => {
  const { ann, relay, settle } = await apps(t, { ann: { live: { demo: true } } })
  await ann.call('settings.update', { hosting: { mode: 'server', url: relay.url } })
  await ann.call('session.host')
  const path = await saveAs(ann, 'Song')
  const { id } = ann.view
  await ann.call('session.leave')
  const open = async (other: string) => {
    await ann.do.open({ path: other, save: false })
    await settle()
    return ann.state.hostPreview!
  }
  const [copy, moved] = [join(dirname(path), 'Copy.als'), join(dirname(path), 'Moved.als')]
  copyFileSync(path, copy)
  deepEqual((await open(copy)).copyOf, { path })
  renameSync(path, moved)
  equal((await open(moved)).plan, 'resume')
  deepEqual([ann.state.recent[0]!.set, records(ann, 'hosted.json')[0]!.set], [moved, moved])

  await ann.call('settings.update', { hosting: { mode: 'local', port: 9000 } })
  await ann.call('session.host')
  ok(ann.view.id !== id)
  match(
    ann.state.notices[0]!.body,
    /previous session \(“Untitled”\) wasn't found where sessions run now/,
  )
  await ann.call('session.leave')
  deepEqual(ann.state.notices, [])
  await ann.call('recent.forget', { id })
  equal(ann.state.recent.length, 1)
})

test("the session's version replaces a Set only after the person agreed, and the Set is kept", async (t) => {
  const { ann, ben, clock, settle } = await together(t)
  await saveAs(ben, 'Song')
  await ben.call('session.leave')
  await ben.restart(() => {
    renameSync(join(ben.computer.dataDir, 'sessions'), join(ben.computer.dataDir, 'lost'))
    const project = join(ben.computer.homeDir, 'Song Project')
    rmSync(join(project, 'Ableton Project Info', 'Vantoro'), { recursive: true })
  })
  await ben.do.addTracks({ name: 'Unshared' })
  equal((await ben.call('session.check', { link: ann.link })).replaces, 'Song')
  const ask = async () => {
    const joining = ben.service.call('session.join', { link: ann.link })
    await ben.until(({ session }) => session?.joining?.replace)
    return { joining, question: ben.view.joining!.replace! }
  }

  for (const decline of [
    (id: string) => ben.call('session.replace', { id, use: false }),
    () => ben.call('session.leave'),
  ]) {
    const { joining, question } = await ask()
    await ben.call('session.replace', { id: 'another', use: true })
    await decline(question.id)
    await clock.finish(joining)
    await settle()
    assertNoTrace(ben)
    ok(trackNames(ben).includes('Unshared'))
  }

  const { joining, question } = await ask()
  ok(existsSync(question.backup!) && existsSync(question.copy!))
  await ben.call('session.replace', { id: question.id, use: true })
  await clock.finish(joining)
  await settle()
  assertSameSets(ann, ben)
  equal(ben.view.joining, undefined)
  ok(
    ben.activity.includes(
      `The session's version replaced what was in your Set. A copy of your Set as it was is in ${question.copy}`,
    ),
  )
})

test('a mark of an unfinished first start goes when the session is joined in another Set', async (t) => {
  const { ann, ben } = await apps(t)
  await ann.call('session.host')
  const { server, room } = parseLink(ann.link)!
  const record = {
    link: ann.link,
    room,
    server,
    name: 'Jam',
    usedAt: 1,
    set: '/gone/Jam.als',
    fresh: true,
    later: 1,
  }
  ben.computer.writeFile('.kestrin/joined.json', JSON.stringify({ sessions: [record] }))
  await ben.call('session.join', { link: ann.link })
  const path = await saveAs(ben, 'Other')
  const [{ set, fresh, later } = {}] = records(ben, 'joined.json')
  deepEqual([set, fresh, later], [path, undefined, 1])

  await ben.call('session.leave')
  await rejects(ben.call('session.check', { link: `${server}/r/${room}#k=older` }))
  equal(ben.state.recent.length, 1)
})

test('in a session the phase follows Live: another Set, a quit, a return', async (t) => {
  const { ann, settle } = await together(t)
  const path = await saveAs(ann, 'Song')
  await ann.do.open({ save: false })
  await ann.until(({ session }) => session?.sync === 'paused')
  match(
    ann.view.syncDetail!,
    /^Live opened another Set \(an unsaved Set\).* Reopen Song.als to continue.$/,
  )
  await ann.do.open({ path, save: false })
  await settle()
  deepEqual(
    [ann.view.sync, ann.view.joining, ann.state.live.set?.name],
    ['in-sync', undefined, 'Song'],
  )
  await ann.do.quit({ save: true })
  await ann.until(({ session }) => session?.sync === 'live-lost')
  await ann.call('session.leave')
  await rejects(ann.call('session.host'), { message: 'Open Ableton Live first.' })
})

test("undo takes back the person's own change, from the window and from Live's key", async (t) => {
  const { ann, ben, settle } = await together(t)
  await ann.do.addTracks({ name: 'Mine' })
  await settle()
  await ben.do.addTracks({ name: 'Theirs' })
  await settle()
  deepEqual([ann.view.undo.canUndo, ann.view.undo.keys], [true, { state: 'on' }])
  await ann.do.undo()
  await settle()
  deepEqual(
    ['Mine', 'Theirs'].map((name) => trackNames(ben).includes(name)),
    [false, true],
  )
  match(await ann.call('session.redo'), /^Redid/)
  match(ann.view.undo.last!.text, /^Redid/)
  await ann.call('settings.update', { undoMine: false })
  deepEqual(
    [ann.view.undo, ann.live.undoKeys.undo],
    [{ enabled: false, canUndo: false, canRedo: false }, false],
  )
})

test('tracks that were grouped before the session began are grouped for everyone', async (t) => {
  const { ann, ben, settle } = await apps(t, { ann: { live: { tracks: 2 } }, ben: {} })
  await ann.do.group({ tracks: [...ann.live.set.tree.order('tracks')] })
  await ann.call('session.host')
  await ben.call('session.join', { link: ann.link })
  await settle()
  assertSameSets(ann, ben)
})

test('guests read that a song goes on in another place, also if only its former session was private', async (t) => {
  const maker: HostedRelay = new HostedRelay(() => relay.running)
  const { relay, clock, add, settle } = await apps(t, {}, { relay: { onServer: maker.attach } })
  maker.passages.clock = clock
  const env = { KESTRIN_RELAY_URL: relay.url }
  const [ann, ben] = [await add('ann', { env }), await add('ben', { env })]
  for (const [wanted, hasMoved] of [
    [true, false],
    [false, true],
    [false, false],
    [true, false],
  ] as const) {
    await ann.call('session.host', { fresh: true, private: wanted })
    const { former } = await ben.call('session.check', { link: ann.link })
    equal(former !== undefined, hasMoved)
    await ben.call('session.join', { link: ann.link })
    await settle()
    for (const app of [ben, ann]) await app.call('session.leave')
  }
})

test("a host who opens their own link reads how to host again, or that a friend's server is off", async (t) => {
  const { ann, add, relay, clock } = await apps(t, { ann: {} })
  const nearby = { KESTRIN_RELAY_URL: 'http://192.168.7.11:8787' }
  const rejected = async (app: App, reason: RegExp) => {
    await app.call('session.host')
    const { link } = app
    await app.call('session.leave')
    await clock.finish(relay.stop())
    for (const call of ['session.check', 'session.join'] as const)
      await rejects(app.call(call, { link }), reason)
  }
  await rejected(await add('ben', { env: nearby }), /Can't reach the session server/)
  await rejected(ann, /You host this session yourself/)
})

test('someone whom the host removes leaves at once, and reads why', async (t) => {
  const { ann, ben, clock, settle } = await together(t)
  await clock.finish(
    ann.service.activeSession!.client.request({
      t: 'remove',
      clientId: ann.view.peers[1]!.id,
      ban: true,
    }),
  )
  await settle()
  assertNoTrace(ben)
  deepEqual(
    [ben.state.notices[0]?.title, ben.state.recent],
    ['Ann removed you from “Untitled” and banned you', []],
  )
  deepEqual(ann.activity.slice(0, 2), [
    'Ann removed Ben from the session and banned them',
    'Ben joined the session',
  ])
})

test('a laptop that was set up from another takes part beside it', async (t) => {
  const { ann, ben, add, settle } = await together(t)
  const laptop = await add('laptop')
  await laptop.restart(() => {
    const filter = (path: string): boolean => !/(joined\.json|bridge\.json|sessions)$/.test(path)
    cpSync(ben.computer.dataDir, laptop.computer.dataDir, { recursive: true, filter })
  })
  await laptop.call('session.join', { link: ann.link })
  for (const app of [ben, laptop]) await app.do.addTracks({ name: `On ${app.name}` })
  await settle()
  equal(ann.view.peers.length, 3)
  assertSameSets(ann, ben)
  assertSameSets(ann, laptop)
  const { id } = laptop.view.peers.find(({ me }) => me)!
  await ann.call('session.remove', { peerId: id, ban: true })
  await settle()
  deepEqual(
    [ben, laptop].map(({ state }) => state.session !== null),
    [true, false],
  )
})

test("the notice of a file that doesn't come goes when it has come", async (t) => {
  const { ann, ben, clock, relay, settle } = await apps(t)
  await ann.call('settings.update', { hosting: { mode: 'server', url: relay.url } })
  await ann.call('session.host')
  await ben.call('session.join', { link: ann.link })
  await settle()
  const track = await ann.do.addTracks({ kind: 'audio' })
  const { network } = ann.computer
  network.bytesPerSecond = 50_000
  const path = ann.computer.writeFile('take.wav', Buffer.alloc(1_000_000, 1))
  const props = { view: 'arrangement', start: 0, length: 4 } as const
  const clip = await ann.do.addClips({ track, props, path })
  await clock.runAsync('10 s')
  network.cut()
  await clock.runAsync('15 min')
  match(ben.state.notices[0]!.body, /^take.wav couldn't be downloaded/)
  network.restore()
  await clock.runAsync('6 min')
  deepEqual([ben.live.set.tree.has(clip), ben.state.notices], [true, []])
})

test('offline work that collides shows as a conflict, which its author decides', async (t) => {
  const { ann, ben, settle } = await together(t)
  await ben.call('session.leave')
  for (const app of [ann, ben])
    await app.do.rename({ id: app.live.set.tree.order('tracks')[0]!, name: app.name })
  await settle()
  equal((await ben.call('session.check', { link: ann.link })).resume, true)
  await ben.call('session.join', { link: ann.link })
  await settle()
  const shown = ({ view }: App) =>
    view.conflicts.map(({ status, mine, canKeepBoth }) => [status, mine, canKeepBoth])
  deepEqual(
    [shown(ann), shown(ben), ben.view.joining],
    [[['open', false, false]], [['open', true, false]], undefined],
  )
  ok(ben.activity.some((line) => line.includes("1 change collided with others': review it")))

  await rejects(ben.call('conflict.ab', { id: 'other' }), /isn't there any more/)
  await ben.call('conflict.keep', { id: ben.view.conflicts[0]!.id, which: 'mine' })
  await settle()
  deepEqual(
    [trackNames(ann)[0], ann.view.conflicts[0]!.status, ben.view.conflicts[0]!.decided?.byMe],
    ['ben', 'mine', true],
  )
})

test('a host whose computer gets another address stays in the session, and reads that the link is another', async (t) => {
  const { ann, clock, settle } = await apps(t, { ann: { live: { demo: true } } })
  await ann.call('session.host', { name: 'Jam' })
  await settle()
  ann.computer.moveTo('192.168.7.99')
  await clock.runAsync('2 min')
  deepEqual(
    [ann.view.relay.status, ann.state.notices.map(({ title }) => title)],
    ['synced', ['Your invite link has changed']],
  )
  equal(URL.parse(ann.link)?.hostname, '192.168.7.99')

  for (const moves of [false, true]) {
    await ann.call('session.leave')
    if (moves) ann.computer.moveTo('192.168.8.5')
    await ann.call('session.host')
    equal(ann.state.notices.length, moves ? 1 : 0)
  }
})

test('whoever wants a session private that began on a server reads once where it runs', async (t) => {
  const { ann, relay } = await apps(t, { ann: { live: { demo: true } } })
  await ann.call('settings.update', { hosting: { mode: 'server', url: relay.url } })
  await saveAs(ann, 'Jam')
  for (const [wanted, told] of [
    [false, 0],
    [true, 1],
    [true, 0],
  ] as const) {
    await ann.call('session.host', { private: wanted })
    const stays = ann.state.notices.filter(({ body }) => body.includes(`at ${relay.url}.`))
    equal(stays.length, told)
    await ann.call('session.leave')
  }
})

test('that the Lives differ is told once, and again when one of them is another', async (t) => {
  const { ann, ben, clock, settle } = await apps(t, {
    ann: { live: { demo: true, liveVersion: '12.3.2' } },
    ben: { live: { liveVersion: '12.1.5' } },
  })
  await ann.call('session.host')
  const { link } = ann
  const toldInSession = async (): Promise<number> => {
    await ben.call('session.join', { link })
    await settle()
    const told = ben.state.notices.filter(({ title }) => title.includes('the same Live'))
    await ben.call('session.leave')
    return told.length
  }
  equal(await toldInSession(), 1)
  await ben.restart()
  equal(await toldInSession(), 0)
  await ben.do.save({})
  const setFile = ben.live.set.record.path!
  await clock.finish(ben.computer.startLive({ liveVersion: '12.2.7', setFile }))
  await settle()
  equal(await toldInSession(), 1)
})
