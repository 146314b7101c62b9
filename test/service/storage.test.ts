import { deepEqual, equal, match, ok, rejects } from 'node:assert/strict'
import { existsSync, readFileSync, readdirSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { AppConfig } from '../../app/engine/live/index.ts'
import { ServiceError } from '../../app/engine/service/index.ts'
import { isOwnFile, walk } from '../../app/engine/storage/index.ts'
import { assertSameSets } from '../world/index.ts'
import { apps } from './apps.ts'
import type { App } from './apps.ts'

const MiB = 2 ** 20
const NO_LIVE = { ann: { live: false } } as const
const MISSING = "The folder with Vantoro's files isn't there"

const titles = ({ state }: App): string[] => state.notices.map(({ title }) => title)
const transfer = ({ view }: App) => view.transfers.find(({ name }) => name === 'take.wav')

async function moveToDrive(app: App) {
  const folder = join(app.computer.homeDir, 'Drive')
  await app.call('storage.move', { folder })
  const [unplug, plug] = [
    () => renameSync(folder, `${folder} away`),
    () => renameSync(`${folder} away`, folder),
  ]
  return { folder, unplug, plug }
}

/** Ann hosts, and Ben has joined. */
async function meet(ann: App, ben: App): Promise<void> {
  await ann.call('session.host')
  await ben.call('session.join', { link: ann.link })
  await ann.computer.clock.runAsync('15 s')
}

async function recordTake(app: App, bytes: number): Promise<void> {
  await app.do.addTracks({ kind: 'audio' })
  const track = app.live.set.tree.order('tracks').at(-1)!
  const path = app.computer.writeFile('take.wav', Buffer.alloc(bytes, 1))
  await app.do.addClips({ track, props: { view: 'arrangement', start: 0, length: 4 }, path })
}

test('a download whose folder goes away says what it waits for, and ends when it is back', async (t) => {
  const { ann, ben, clock, settle } = await apps(t)
  const { folder, unplug, plug } = await moveToDrive(ben)
  await meet(ann, ben)
  ben.computer.network.bytesPerSecond = 200_000
  await recordTake(ann, 2_000_000)
  await ben.until(() => (transfer(ben)?.bytes ?? 0) > 0)
  unplug()
  await clock.runAsync('2 min')
  equal(
    transfer(ben)?.detail,
    `Waiting for the folder ${folder} to be back: Vantoro keeps its files in it.`,
  )
  equal(
    ben.state.notices.find(({ title }) => title === MISSING)?.body,
    `${folder} isn't there any more. Put it back and everything goes on by itself. A file of the ` +
      'session (1.9 MB) waits for it. Or leave the session to choose another place for them.',
  )
  ok(!existsSync(folder))

  plug()
  await settle()
  equal(transfer(ben)?.state, 'done')
  assertSameSets(ann, ben)
  // Or no cleanup would ever remove what a session writes.
  for (const { computer } of [ann, ben]) {
    const files = await walk(join(computer.dataDir, 'cache'))
    deepEqual(
      files.map(({ rel }) => rel).filter((rel) => !isOwnFile(rel)),
      [],
    )
  }
})

test('a download onto a short disk waits under one notice, and goes on when room is made', async (t) => {
  const { ann, ben, clock, settle } = await apps(t)
  const render = ben.computer.writeFile(
    join(ben.computer.dataDir, 'cache/render/out/ab.wav'),
    'old',
    3_600_000,
  )
  await meet(ann, ben)
  ben.computer.disk.free = 250 * MiB
  await settle()
  await recordTake(ann, MiB)
  await settle()
  const told =
    /^Not enough space on (.+) for “take\.wav” \(1\.0 MB\): free up 7 MB and it comes by itself\.$/
  const disk = told.exec(transfer(ben)!.detail!)?.[1]
  deepEqual(titles(ben), ['Vantoro made room', `Not enough space on ${disk}`])
  deepEqual([existsSync(render), ben.state.storage?.waiting], [false, { count: 1, bytes: MiB }])

  ben.computer.disk.free = 600 * MiB
  await clock.runAsync('30 s')
  deepEqual(titles(ben), [`There's room on ${disk} again`, 'Vantoro made room'])
  assertSameSets(ann, ben)
})

test('who joins with a full disk has joined, though a file still waits for room', async (t) => {
  const { ann, ben, clock, settle } = await apps(t)
  await recordTake(ann, MiB)
  ben.computer.disk.free = 250 * MiB
  await settle()
  await ann.call('session.host')
  await ben.call('session.join', { link: ann.link })
  await clock.runAsync('1 min')
  deepEqual([transfer(ben)?.state, ben.view.joining], ['waiting', undefined])
})

test('a folder missing for 9 s is not told; for 10 s it is, and so is its return', async (t) => {
  const { ann, clock } = await apps(t, NO_LIVE)
  const { unplug, plug } = await moveToDrive(ann)
  for (const [away, told] of [
    ['9 s', []],
    ['10.1 s', [MISSING]],
  ] as const) {
    unplug()
    await rejects(clock.finish(ann.service.call('session.host')), { code: 'storage_missing' })
    await clock.runAsync(away)
    deepEqual(titles(ann), told)
    if (told.length > 0) equal(ann.state.notices[0]?.action?.command, 'storage.choose')
    plug()
    await rejects(ann.call('session.host'), /Open Ableton Live first/)
    await clock.runAsync('20 s')
    deepEqual(titles(ann), told.length > 0 ? ["Vantoro's files are back"] : [])
  }
})

test('the storage calls, their answers and their refusals', async (t) => {
  const { ann, clock } = await apps(t, { ann: {} })
  const { dataDir, homeDir } = ann.computer
  const stored = () => ann.stored<AppConfig>('app.json').storage
  const render = (): string =>
    ann.computer.writeFile(join(dataDir, 'cache/render/out/ab.wav'), 'sound', 864e5 * 3)
  const refused = (name: string, params: unknown, message: string) =>
    rejects(clock.finish(ann.service.serve(name, params)), new ServiceError(message))
  const [a, b] = [join(homeDir, 'A'), join(homeDir, 'B')]
  const wholePath = 'Type the whole path of a folder, like D:\\Vantoro.'

  await refused('storage.clean', { what: 'all' }, 'Unknown cleanup.')
  await refused('storage.move', { folder: 7 }, wholePath)
  await refused('storage.choose', undefined, 'Choose this computer, or another folder.')
  await refused('storage.choose', { place: 'folder' }, wholePath)
  await refused('storage.oldCopy', { action: 'burn' }, 'Unknown answer.')
  await refused(
    'storage.oldCopy',
    { action: 'remove' },
    "There's no old copy of Vantoro's files to remove.",
  )
  await refused('storage.onlineRemove', { id: 'LOUD' }, "That isn't a session.")
  equal(await ann.call('storage.move'), "Vantoro's files are there already.")
  render()
  equal((await ann.call('storage.usage')).caches, 5)
  const answer = await ann.call('storage.clean', { what: 'caches' })
  equal(answer, 'Removed 5 bytes (1 file): renders, captures and working files.')

  // A change of the settings runs the cleanup, and neither write loses the other's part of the record.
  const file = render()
  await clock.finish(ann.service.call('settings.update', { storage: { keepDays: 2 } }))
  await clock.until(() => !existsSync(file), '1 s')
  render()
  const [moved] = await clock.finish(
    Promise.all([
      ann.service.call('storage.move', { folder: ` ${a} ` }),
      ann.service.call('settings.update', { storage: { auto: false } }),
      rejects(ann.service.call('session.host'), { code: 'storage_busy' }),
    ]),
  )
  equal(moved, `Moved 5 bytes to ${a}. Vantoro's folder points there now.`)
  const { id, serial, ...record } = stored()!
  deepEqual(record, { cap: 'auto', keepDays: 2, auto: false, location: a })
  ok(serial && readFileSync(join(a, '.vantoro-files.json'), 'utf8').includes(id!))
  deepEqual(await ann.call('system.open', { what: 'cache' }), { path: a })

  await ann.call('session.host')
  await refused(
    'storage.move',
    {},
    "Leave the session first: Live plays files of Vantoro's folder while it runs.",
  )
  await ann.call('session.leave')

  await ann.restart(() => renameSync(a, b))
  equal(ann.state.storage?.location.missing?.why, 'folder')
  equal(
    await ann.call('storage.choose', { place: 'computer' }),
    "Vantoro keeps its files in Vantoro's own folder on this computer now. Your sessions' files download again as they're needed.",
  )
  deepEqual([readdirSync(join(dataDir, 'cache')), stored()?.abandoned], [[], [{ path: a, id }]])
  renameSync(b, a)
  await ann.until(({ storage }) => storage?.oldCopy?.bytes)
  match(
    await ann.call('storage.oldCopy', { action: 'remove' }),
    /^Removed the old copy of Vantoro's files from this computer/,
  )
  deepEqual([existsSync(a), stored()], [false, { cap: 'auto', keepDays: 2, auto: false }])
})
