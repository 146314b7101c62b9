// Which song is it? The same answers on a computer that only has the project as on the one that was in the session.
import { deepEqual, equal, ok, rejects } from 'node:assert/strict'
import {
  cpSync,
  existsSync,
  mkdirSync,
  readFileSync,
  readdirSync,
  rmSync,
  utimesSync,
} from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { onMac } from '../world/index.ts'
import { apps, saveAs, trackNames } from './apps.ts'
import type { App } from './apps.ts'

const pathOf = ({ live }: App): string => live.set.record.path!
const ownTracks = (app: App) => trackNames(app).filter((name) => !/^\d+-/.test(name as string))

/** Ann and Ben have made "Song" in her session, and were the last in it an hour ago. */
async function evening(t: TestContext, { isOnline = true } = {}) {
  const made = await apps(t, {})
  const { clock, settle, relay } = made
  const add = async (name: string): Promise<App> => {
    const openInLive = async (path: string) => app.live.openFor(path)
    const app: App = await made.add(name, {
      env: isOnline ? { KESTRIN_RELAY_URL: relay.url } : {},
      service: { openInLive, joinCopy: false },
    })
    return app
  }
  const [ann, ben] = [await add('ann'), await add('ben')]
  const leave = async (...all: App[]) => {
    for (const app of all) {
      await app.do.save({})
      await app.call('session.leave')
    }
    await clock.runAsync('1 h')
  }
  const work = async (app: App, name: string) => {
    await app.do.addTracks({ name })
    await app.do.save({})
    await settle()
  }
  /** What a sync program does with a project. */
  const sync = (from: App, to: App): string => {
    const path = join(to.computer.homeDir, relative(from.computer.homeDir, pathOf(from)))
    mkdirSync(dirname(path), { recursive: true })
    cpSync(dirname(pathOf(from)), dirname(path), { recursive: true, preserveTimestamps: true })
    return path
  }
  await ann.do.addTracks({ name: 'Bass' })
  await saveAs(ann, 'Song')
  await ann.call('session.host')
  const { link } = ann
  const room = ann.view.id
  await ben.call('session.join', { link })
  await settle()
  await leave(ben, ann)
  return { ann, ben, add, leave, work, sync, link, room, settle, clock }
}

test('whoever comes as soon as there is a link brings along what they did at home', async (t) => {
  const { ann, ben, work, settle } = await evening(t)
  await work(ben, 'From home')
  const hosting = ann.service.call('session.host', { fresh: true })
  await ann.until(({ session }) => session?.invite.edit)
  await ben.call('session.join', { link: ann.link })
  await settle()
  await hosting
  deepEqual(ownTracks(ann), ['Bass', 'From home'])
})

test('the link is there while a host without the helper is still asked to save the Set', async (t) => {
  const { ann } = await apps(t, { ann: onMac({}) })
  await saveAs(ann, 'Song')
  await ann.call('session.host')
  await ann.do.save({})
  await ann.call('session.leave')
  await ann.do.addTracks({ name: 'From home' })
  void ann.service.call('session.host', { fresh: true })
  await ann.until(({ session }) => session?.joining?.save)
  ok(ann.link)
})

test('a song that was made from the last one on a laptop takes nothing of that, nor its place', async (t) => {
  const { ann, ben, add, leave, work, sync, settle } = await evening(t)
  await work(ben, 'From home')
  const laptop = await add('laptop')
  const song = sync(ann, laptop)
  await laptop.do.open({ path: song })
  await settle()
  await saveAs(laptop, 'Waltz')
  await laptop.do.erase({ id: laptop.live.set.tree.order('tracks').at(-1)! })
  await work(laptop, 'Accordion')
  await laptop.call('session.host')
  await ben.call('session.join', { link: laptop.link })
  const { id, merges } = ben.state.opening!
  equal(merges, 'Song')
  await ben.call('opening.confirm', { id, merge: false })
  await settle()
  deepEqual([ownTracks(laptop), ownTracks(ben)], [['Accordion'], ['Accordion']])
  await leave(ben, laptop)

  await laptop.do.open({ path: song })
  await settle()
  await laptop.call('session.host')
  await ben.call('session.join', { link: laptop.link })
  await settle()
  deepEqual([ben.state.opening, ownTracks(laptop)], [undefined, ['Bass', 'From home']])
})

test('what somebody did in the last session also comes into the next version if they closed Live without saving', async (t) => {
  const { ann, ben, room, settle } = await evening(t)
  const song = pathOf(ben)
  await ben.call('recent.open', { id: room })
  await ben.do.addTracks({ name: 'Late' })
  await settle()
  await ben.call('session.leave')
  await ben.do.open({ path: song, save: false })
  await saveAs(ann, 'Song v2')
  await ann.call('session.host', { fresh: true })
  await ben.call('session.join', { link: ann.link })
  await ben.call('opening.confirm', { id: ben.state.opening!.id, merge: true })
  await settle()
  deepEqual(ownTracks(ann), ['Bass', 'Late'])
})

test('what was done at home in a new version of the Set is offered, whatever Live has open, until it is merged', async (t) => {
  const { ann, ben, leave, work, link, room, settle, clock } = await evening(t)
  const version = join(dirname(pathOf(ben)), 'Song v2.als')
  const joinWith = async (open: { path?: string }, merge?: boolean) => {
    await ben.do.open({ save: false, ...open })
    await settle()
    await ben.call('session.join', { link })
    const { id, merges } = ben.state.opening ?? {}
    if (id) await ben.call('opening.confirm', { id, ...(merge !== undefined && { merge }) })
    await settle()
    return merges
  }
  await ben.do.save({ path: version })
  await work(ben, 'Idea')
  await ann.call('recent.open', { id: room })
  equal(await joinWith({}), 'Song v2')
  await leave(ben)
  equal(await joinWith({}), undefined)
  deepEqual(ownTracks(ann), ['Bass'])
  await leave(ben)

  await ben.do.open({ path: version })
  await work(ben, 'Another idea')
  equal(await joinWith({}), 'Song v2')
  ok(ben.state.notices[0]!.body.includes(version))
  await leave(ben)
  await ben.restart()
  equal(await joinWith({ path: version }), 'Song v2')
  deepEqual(ownTracks(ann), ['Bass'])

  const merge = () => {
    const { command, params } = ben.state.notices[0]!.action!
    return ben.call(command as 'opening.confirm', params as { id: number })
  }
  const setFile = pathOf(ben)
  await ben.do.quit({ save: true })
  await settle()
  await rejects(merge(), /Open Ableton Live first/)
  equal(ben.view.id, room)
  await clock.finish(ben.computer.startLive({ setFile }))
  await settle()
  await merge()
  await settle()
  deepEqual(ownTracks(ann), ['Bass', 'Idea', 'Another idea'])
  deepEqual(ben.state.notices, [])
})

test('nobody is asked about mere copies beside the Set, nor twice about another song there', async (t) => {
  const { ann, ben, leave, work, settle, clock } = await evening(t)
  const hostAgain = () => ann.call('recent.open', { id: ann.state.recent[0]!.id })
  const joinNext = async () => {
    await ann.call('session.host', { fresh: true })
    await ben.call('session.join', { link: ann.link })
  }
  for (const [app, begin] of [
    [ann, hostAgain],
    [ben, joinNext],
  ] as const) {
    const song = pathOf(app)
    const asked = []
    for (const name of ['Song 1 May', 'Waltz', 'Waltz', 'Song v2']) {
      const path = join(dirname(song), `${name}.als`)
      if (!existsSync(path)) cpSync(song, path)
      utimesSync(path, clock.now() / 1000, clock.now() / 1000)
      await app.do.open({ path, save: false })
      if (name !== 'Song 1 May') await work(app, `Idea for ${name}`)
      await app.do.open({ save: false })
      await settle()
      await begin()
      const { id, merges } = app.state.opening ?? {}
      if (id) await app.call('opening.confirm', { id, merge: false })
      await settle()
      asked.push(merges)
      await leave(...[ben, ann].filter(({ state }) => state.session))
    }
    deepEqual(asked, [undefined, 'Waltz', undefined, 'Song v2'])
  }
})

test('a backup of the Set that was saved during the session is no work from home', async (t) => {
  const { ann, ben, link, room, settle, clock } = await evening(t)
  await ann.call('recent.open', { id: room })
  await ben.call('session.join', { link })
  await settle()
  const backup = join(dirname(pathOf(ben)), 'Song backup.als')
  cpSync(pathOf(ben), backup)
  utimesSync(backup, clock.now() / 1000, clock.now() / 1000)
  await settle()
  await ben.call('session.leave')
  await ben.do.open({ save: false })
  await settle()
  await ben.call('session.join', { link })
  deepEqual([ben.state.opening, ben.view.id], [undefined, room])
})

for (const hosted of ['Song', 'Song v3'])
  test(`a new version of the Set is also offered to the next session, hosted from “${hosted}”`, async (t) => {
    const { ann, ben, work, settle } = await evening(t)
    await ben.do.save({ path: join(dirname(pathOf(ben)), 'Song v2.als') })
    await work(ben, 'Idea')
    await ben.do.open({ save: false })
    await ann.do.save({ path: join(dirname(pathOf(ann)), `${hosted}.als`) })
    await settle()
    await ann.call('session.host', { fresh: true })
    await ben.call('session.join', { link: ann.link })
    const { id, merges } = ben.state.opening!
    equal(merges, 'Song v2')
    await ben.call('opening.confirm', { id, merge: true })
    await settle()
    deepEqual(ownTracks(ann), ['Bass', 'Idea'])
  })

test('a new version is also offered if the last one, which had a session of its own, was put away since', async (t) => {
  const { ann, ben, leave, work, room, settle } = await evening(t)
  const [last, next] = ['Song v2', 'Song v3'].map((name) =>
    join(dirname(pathOf(ben)), `${name}.als`),
  )
  await ben.do.save({ path: last! })
  await ben.call('session.host', { fresh: true })
  await leave(ben)
  await ben.do.save({ path: next! })
  rmSync(last!)
  await work(ben, 'Idea')
  await ben.do.open({ save: false })
  await ann.call('recent.open', { id: room })
  await ben.call('recent.open', { id: room })
  const { id, merges } = ben.state.opening!
  equal(merges, 'Song v3')
  await ben.call('opening.confirm', { id, merge: true })
  await settle()
  deepEqual(ownTracks(ann), ['Bass', 'Idea'])
})

test('whoever says that a song beside the Set is another one is still asked about their work in the Set', async (t) => {
  const { ann, ben, work, settle } = await evening(t)
  await work(ben, 'From home')
  await ben.do.save({ path: join(dirname(pathOf(ben)), 'Waltz.als') })
  await work(ben, 'Accordion')
  await ben.do.open({ save: false })
  await saveAs(ann, 'Song v2')
  await ann.call('session.host', { fresh: true })
  const asked = []
  await ben.call('session.join', { link: ann.link })
  while (ben.state.opening) {
    const { id, merges } = ben.state.opening
    asked.push(merges)
    await ben.call('opening.confirm', { id, merge: merges === 'Song' })
    await settle()
  }
  deepEqual(asked, ['Waltz', 'Song'])
  const song = ['Bass', 'From home']
  deepEqual([ownTracks(ann), ownTracks(ben)], [song, song])
})

test('a song saved beside the last one, which was then put away, is merged with it only if its person says so', async (t) => {
  const { ann, ben, work, link, room, settle } = await evening(t)
  const song = pathOf(ben)
  const path = join(dirname(song), 'Waltz.als')
  const former = 'Documents/Vantoro/Former Project/Song.als'
  utimesSync(ben.computer.writeFile(former, readFileSync(song)), 0, 0)
  await ben.do.save({ path })
  await ben.do.erase({ id: ben.live.set.tree.order('tracks').at(-1)! })
  await work(ben, 'Accordion')
  rmSync(song)
  await ann.call('recent.open', { id: room })
  for (const open of [{ path }, {}]) {
    await ben.do.open({ save: false, ...open })
    await settle()
    for (const begin of [
      () => ben.call('recent.open', { id: room }),
      () => ben.call('session.join', { link }),
    ]) {
      await begin()
      equal(ben.state.opening?.merges, 'Waltz')
    }
  }
  await ben.call('opening.confirm', { id: ben.state.opening!.id, merge: false })
  await settle()
  deepEqual([ownTracks(ann), ownTracks(ben)], [['Bass'], ['Bass']])
})

test('whoever saves a new version at home and puts the last one away goes on in it unasked', async (t) => {
  const { ann, ben, leave, work, link, room, settle } = await evening(t)
  const made = new Set(['Bass'])
  for (const version of ['Song v2', 'Song v3']) {
    for (const app of [ann, ben]) {
      const last = pathOf(app)
      await app.do.save({ path: join(dirname(last), `${version}.als`) })
      rmSync(last)
      const idea = `${version} by ${app.name}`
      await work(app, idea)
      made.add(idea)
    }
    await ben.do.open({ save: false })
    await settle()
    await ann.call('session.host')
    await ben.call('recent.open', { id: room })
    await settle()
    deepEqual([ann.link, ann.view.id, ben.view.id], [link, room, room])
    for (const app of [ann, ben]) deepEqual(new Set(ownTracks(app)), made)
    await leave(ben, ann)
  }
})

test('a second computer joins in the project that was synced to it, unless the link leads elsewhere', async (t) => {
  const { ann, ben, add, work, sync, link, room, settle } = await evening(t)
  await work(ben, 'From home')
  const laptop = await add('laptop')
  const song = sync(ben, laptop)
  await ann.call('recent.open', { id: room })

  await laptop.call('session.join', { link: link.replace('//', '//other.') }).catch(() => {})
  equal(laptop.state.opening?.stage, 'elsewhere')
  await laptop.call('session.join', { link })
  await settle()
  deepEqual([pathOf(laptop), ownTracks(ann)], [song, ['Bass', 'From home']])
})

test('a second computer is told that the song was at another address', async (t) => {
  const { ann, ben, add, sync, link, settle } = await evening(t)
  const laptop = await add('laptop')
  await laptop.do.open({ path: sync(ben, laptop) })
  await settle()
  await ann.call('settings.update', { hosting: { mode: 'local', port: 8787 } })
  await ann.call('session.host', { fresh: true })
  for (const app of [ben, laptop]) {
    const { resume, former } = await app.call('session.check', { link: ann.link })
    deepEqual([resume, former], [true, URL.parse(link)!.origin])
  }
})

test("a host's second computer joins in the project that was synced to it, by the link that the guests have", async (t) => {
  const { ann, add, sync, room, settle } = await evening(t, { isOnline: false })
  const laptop = await add('laptop')
  const song = sync(ann, laptop)
  await laptop.do.open({ path: song })
  await settle()
  await ann.call('recent.open', { id: room })
  await laptop.call('session.join', { link: ann.link })
  await settle()
  deepEqual([laptop.state.opening, pathOf(laptop)], [undefined, song])
})

test('who left before the others finds a copy of the Set if the next session lacks some of it', async (t) => {
  const { ann, ben, leave, link, room, settle } = await evening(t)
  await ann.call('recent.open', { id: room })
  await ben.call('session.join', { link })
  await settle()
  await leave(ben)
  await ann.do.erase({ id: ann.live.set.tree.order('tracks').at(-1)! })
  await settle()
  await leave(ann)
  await ann.call('session.host', { fresh: true })
  await ben.call('session.join', { link: ann.link })
  await settle()
  deepEqual([ben.state.opening, ownTracks(ann), ownTracks(ben)], [undefined, [], []])
  const [, folder] = /A copy of your Set as it was is in (.+)/.exec(ben.activity.join('\n'))!
  equal(readdirSync(folder!).length > 0, true)
})

test("an untitled Set from a template that was made of the song isn't saved as that song", async (t) => {
  const { ann, settle } = await evening(t)
  ann.live.open(pathOf(ann))
  const { path: _, ...record } = ann.live.set.record
  ann.live.set.record = { ...record, name: '' }
  await settle()
  await ann.call('session.host', { fresh: true })
  await settle()
  deepEqual([ann.view.name, ann.live.set.record.path], ['Untitled', undefined])
})

test("who has worked in a friend's Set is told that it can't be merged if only its file was sent", async (t) => {
  const { ann, ben, work, link, settle } = await evening(t)
  await work(ann, 'From home')
  const sent = ben.computer.writeFile('Downloads/Song.als', readFileSync(pathOf(ann)))
  await ben.do.open({ path: sent })
  await work(ben, 'Idea')
  await ben.call('session.join', { link })
  await settle()
  deepEqual(ownTracks(ben), ['Bass'])
  ok(ben.state.notices.some(({ body }) => body.includes(sent)))
})
