// The drive with the app's files is unplugged while people go on working.
import { deepEqual, equal, match, ok } from 'node:assert/strict'
import { renameSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { assertSameSets } from '../world/index.ts'
import { apps } from './apps.ts'
import type { App } from './apps.ts'

const MISSING = "The folder with Vantoro's files isn't there"
const plugins = ['Glass']

const soundOf = ({ live }: App): string =>
  Buffer.from(
    [...live.set.tree.all()].find(({ props }) => props.name === 'Glass')!.inside!.sound!,
  ).toString('latin1')
const lost = ({ state }: App): string[] =>
  state.notices
    .filter(({ title }) => title === "Your change wasn't shared")
    .map(({ body }) => body!)

/** Ben's files lie on a drive, which has just been unplugged. Both have saved a plug-in's first sound. */
async function unplugged(t: TestContext) {
  const person = { platform: 'darwin', live: { plugins } } as const
  const { ann, ben, clock } = await apps(t, { ann: person, ben: person })
  const folder = join(ben.computer.homeDir, 'Drive')
  await ben.call('storage.move', { folder })
  await ann.call('session.host')
  await ben.call('session.join', { link: ann.link })
  const pass = () => clock.runAsync('40 s')
  await pass()
  const track = ann.live.set.tree.order('tracks')[0]!
  await ann.do.load({ track, device: 'Glass', plugin: true })
  await pass()
  const setFile = join(ben.computer.homeDir, 'Song.als')
  await ben.do.save({ path: setFile })
  await pass()
  for (const { id } of ben.state.notices) await ben.call('notice.dismiss', { id })
  renameSync(folder, `${folder} away`)
  return {
    ann,
    ben,
    pass,
    pick: async (app: App, sound: string) => {
      const { id } = [...app.live.set.tree.all()].find(({ props }) => props.name === 'Glass')!
      await app.do.pickSound({ id, sound })
      await pass()
    },
    restartLive: async () => {
      await ben.computer.startLive({ plugins, setFile })
      await pass()
    },
    plug: async () => {
      renameSync(`${folder} away`, folder)
      await pass()
    },
  }
}

test('a sound picked meanwhile is shared when the drive is back, under one notice', async (t) => {
  const { ann, ben, pick, plug } = await unplugged(t)
  await pick(ben, 'bells')
  deepEqual(
    ben.state.notices.map(({ title }) => title),
    [MISSING],
  )
  ok(!soundOf(ann).includes('bells'))
  await plug()
  match(soundOf(ann), /bells/)
  assertSameSets(ann, ben)
})

test("a collaborator's sound is loaded when the drive is back", async (t) => {
  const { ann, ben, pick, plug } = await unplugged(t)
  await pick(ann, 'gongs')
  ok(!soundOf(ben).includes('gongs'))
  await plug()
  match(soundOf(ben), /gongs/)
})

for (const restarts of [false, true]) {
  test(`sounds picked on both sides are a conflict${restarts ? ', also across a saved restart' : ''}`, async (t) => {
    const { ann, ben, pick, plug, pass, restartLive } = await unplugged(t)
    await pick(ben, 'bells')
    await pick(ann, 'gongs')
    if (restarts) await ben.do.save({}).then(restartLive)
    await plug()
    equal(ben.view.conflicts.length, 1)
    deepEqual([/gongs/.test(soundOf(ann)), /bells/.test(soundOf(ben))], [true, true])
    await ben.call('conflict.keep', { id: ben.view.conflicts[0]!.id, which: 'mine' })
    await pass()
    match(soundOf(ann), /bells/)
  })
}

test('a sound that was saved before Live restarted is shared', async (t) => {
  const { ann, ben, pick, plug, restartLive } = await unplugged(t)
  await pick(ben, 'bells')
  await ben.do.save({})
  await restartLive()
  await plug()
  match(soundOf(ann), /bells/)
  deepEqual(lost(ben), [])
})

test("Live restarted without the sound: the person is told that a collaborator's stands", async (t) => {
  const { ann, ben, pick, plug, restartLive } = await unplugged(t)
  await pick(ben, 'bells')
  await pick(ann, 'gongs')
  await restartLive()
  await plug()
  match(lost(ben).join(), /Glass.* wasn't shared: .* changed it while .*, and their version is/)
  match(soundOf(ben), /gongs/)
})

test("Live restarted with an older sound: the person is told, and gets the session's", async (t) => {
  const { ann, ben, pick, plug, restartLive } = await unplugged(t)
  await pick(ann, 'gongs')
  await pick(ben, 'bells')
  await restartLive()
  await plug()
  match(lost(ben).join(), /wasn't shared: Live was restarted while/)
  match(soundOf(ben), /gongs/)
})
