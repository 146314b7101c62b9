import { deepEqual, equal } from 'node:assert/strict'
import {
  cpSync,
  mkdirSync,
  readdirSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import { Doc } from '@vantoro/core'
import { ManualClock } from '@vantoro/core/testing'
import { thisComputer } from '../../live/index.ts'
import { temporaryFolder } from '../../temporary-folder.testing.ts'
import { SessionStore } from './index.ts'
import type { ResumePoint } from './index.ts'
import { takenPoint } from './resume-point.ts'

test("a computer takes what lies beside a Set if that is newer and can be read, and not of somebody else's Set", async (t) => {
  const clock = new ManualClock(Date.UTC(2026, 4, 1))
  const home = (name: string) => {
    const dir = temporaryFolder(t)
    const set = join(dir, `${name} Project`, 'Song 1.als')
    mkdirSync(join(dirname(set), 'Ableton Project Info'), { recursive: true })
    writeFileSync(set, '')
    const computer = thisComputer({ clock, homeDir: dir, env: {} })
    const store = SessionStore.forRoom('jam', computer)
    const work = async (id: string): Promise<void> => {
      await clock.runAsync(60_000)
      const point: ResumePoint = {
        version: 3,
        id,
        at: clock.now(),
        seq: 1,
        doc: Doc.empty().snapshotView(),
        pending: [],
        live: { nodes: [], orders: { tracks: [join(dirname(set), 'Samples', 'kick.wav')] } },
        ids: [],
        set,
      }
      const session = SessionStore.forRoom('jam', computer)
      await session.saveLatest(takenPoint(point))
      await session.saveSaved(takenPoint({ ...point, file: { path: set, mtimeMs: 1, size: 1 } }))
      await session.layBeside()
    }
    const known = async () => [(await store.loadLatest())?.id, (await store.loadSaved())?.id]
    return { dir, set, store, work, known }
  }
  const [desk, laptop] = [home('Jam'), home('$$ Jam')]
  const carry = (from: typeof desk, to: typeof desk, set = to.set) => {
    rmSync(dirname(set), { recursive: true, force: true })
    cpSync(dirname(from.set), dirname(set), { recursive: true, preserveTimestamps: true })
    return to.store.takeFromBeside(set)
  }
  await desk.work('desk-1')
  await carry(desk, laptop)
  deepEqual(await laptop.known(), ['desk-1', 'desk-1'])
  const { set, live } = (await laptop.store.loadLatest())!
  deepEqual(
    [set, live.orders.tracks],
    [laptop.set, [join(dirname(laptop.set), 'Samples', 'kick.wav')]],
  )

  await laptop.work('laptop-1')
  await laptop.store.takeFromBeside(laptop.set)
  await carry(laptop, desk)
  deepEqual(await desk.known(), ['laptop-1', 'laptop-1'])
  equal((await desk.store.loadById('desk-1'))?.id, 'desk-1')

  await desk.work('desk-2')
  const sent = join(laptop.dir, 'Sent Project', 'Song 1.als')
  await carry(desk, laptop, sent)
  await laptop.store.takeFromBeside(sent, 'desk-2')
  deepEqual(await laptop.known(), ['laptop-1', 'laptop-1'])
  // What is done in that Set can be merged all the same.
  equal((await laptop.store.loadById('desk-2'))?.id, 'desk-2')

  const tablet = home('Jam')
  const state = join(dirname(desk.set), 'Ableton Project Info', 'Vantoro', 'jam')
  await desk.work('desk-3')
  truncateSync(join(state, 'latest.json.gz'), 100)
  equal(await carry(desk, tablet), false)
  await desk.work('desk-4')
  equal(await carry(desk, tablet), true)
  deepEqual(await tablet.known(), ['desk-4', 'desk-4'])

  // The Set got a new name on the other computer.
  await desk.work('desk-5')
  await carry(desk, tablet, join(dirname(tablet.set), 'Song 2.als'))
  deepEqual(await tablet.known(), ['desk-5', 'desk-5'])

  // The open Set comes from before what this computer did last.
  await desk.work('desk-6')
  await laptop.work('laptop-6')
  await carry(desk, laptop)
  await laptop.store.takeFromBeside(laptop.set, 'desk-6')
  equal((await laptop.store.loadById('desk-6'))?.id, 'desk-6')
  deepEqual(await laptop.known(), ['laptop-6', 'laptop-6'])

  // The Set was never opened here, and a backup of its project lies beside that.
  const cellar = home('Jam')
  for (const [id, name] of [
    ['desk-7', 'Backup Jam Project'],
    ['desk-8', 'Jam Project'],
  ] as const) {
    await desk.work(id)
    const project = join(cellar.dir, name)
    cpSync(dirname(desk.set), project, { recursive: true, preserveTimestamps: true })
  }
  await cellar.store.takeFromProjects(cellar.dir)
  deepEqual(await cellar.known(), ['desk-8', 'desk-8'])
})

test('a link in a project that somebody sent is not followed', async (t) => {
  for (const link of ['', 'Vantoro', 'Vantoro/jam', 'Vantoro/jam/latest.json.gz']) {
    const dir = temporaryFolder(t)
    const [songs, set] = [join(dir, 'Songs'), join(dir, 'Sent Project', 'Song.als')]
    for (const name of ['One', 'Two', 'Three'])
      mkdirSync(join(songs, 'Vantoro', name), { recursive: true })
    const computer = thisComputer({ homeDir: dir, env: {} })
    const point: ResumePoint = {
      version: 3,
      id: 'sent-1',
      at: 1,
      seq: 1,
      doc: Doc.empty().snapshotView(),
      pending: [],
      live: { nodes: [], orders: {} },
      ids: [],
      set,
    }
    await new SessionStore(join(songs, 'Vantoro/jam'), computer).saveLatest(takenPoint(point))
    const before = readdirSync(songs, { recursive: true })
    const place = join(dirname(set), 'Ableton Project Info', link)
    mkdirSync(dirname(place), { recursive: true })
    symlinkSync(join(songs, link), place, 'junction')

    const store = SessionStore.forRoom('jam', computer)
    await store.takeFromBeside(set)
    equal(await store.loadLatest(), null, link)
    await store.saveLatest(takenPoint(point))
    await store.layBeside()
    await store.clear()
    deepEqual(readdirSync(songs, { recursive: true }), before, link)
  }
})
