/*
 * Runs the gate through the whole storage service on a rig with a played disk and a clock that the
 * tests move by hand. Most steps set the free space, ask for room, let time pass until a
 * measurement is due, and then compare who was admitted with what the view and the notices say.
 * The expected numbers rest on the 256 MB floor, the 4 s interval while something waits and the
 * pauses after a full disk, so a change to those constants shows up here.
 */
import { deepEqual, equal, rejects } from 'node:assert/strict'
import { tmpdir } from 'node:os'
import { join, parse } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { StorageRig, forever } from '../storage.testing.ts'
import { MiB } from './index.ts'
import type { SpaceGrant } from './index.ts'

/**
 * The name the notices use for the disk: on Windows the drive with its colon, such as C:,
 * elsewhere a phrase.
 */
const DISK =
  process.platform === 'win32' ? parse(tmpdir()).root.slice(0, 2) : "this computer's disk"

async function diskWith(t: TestContext, freeMb: number) {
  const rig = new StorageRig(t)
  rig.disk.free = freeMb * MiB
  const service = await rig.start()
  const gate = service.transfers().space
  const grants = new Map<string, SpaceGrant>()
  // Doesn't await the grant, which may stay pending for the whole test. The map keeps insertion
  // order, so admitted() also tells the order of admission.
  const ask = async (name: string, mb: number, kind = 'set', full = 0): Promise<void> => {
    void gate
      .whenFits(rig.cache, mb * MiB, kind, { name, full })
      .then((got) => grants.set(name, got))
    await rig.clock.runAsync(0)
  }
  const free = async (mb: number): Promise<void> => {
    rig.disk.free = mb * MiB
    // One short interval, which is enough for a measurement while something waits.
    await rig.clock.runAsync('4 s')
  }
  return { rig, service, gate, grants, ask, free, admitted: () => [...grants.keys()] }
}

// The three need 330 MB plus the 256 MB floor, less 200 MB free: 386, shown as 390. At 280 MB free
// the kick fits (276), which leaves 260 for a render that needs 266. The level stays full until
// 512 MB are free.
test('on a short disk writes queue under one notice, those for a Set first, smaller first', async (t) => {
  const { rig, service, ask, free, admitted } = await diskWith(t, 200)
  await ask('render', 10, 'recreatable')
  await ask('vocal', 300)
  await ask('kick', 20)
  deepEqual(
    Array.from(rig.notices.values(), ({ body }) => body),
    [
      '3 files of the session (330 MB in all) are waiting for room. ' +
        `Free up 390 MB on ${DISK} and they come by themselves.`,
    ],
  )
  await free(280)
  deepEqual([admitted(), service.view().volumes[0]?.level], [['kick'], 'full'])
  await free(600)
  deepEqual([admitted(), service.view().volumes[0]?.level], [['kick', 'vocal', 'render'], 'ok'])
  deepEqual(
    Array.from(rig.notices.values(), ({ title }) => title),
    [`There's room on ${DISK} again`],
  )
})

// 768 MB and the floor fill the 1024 MB exactly, so a single further megabyte has to wait. The
// minute of measurements changes nothing, because the first grant hasn't been released.
test('a grant counts until a measurement that began after its release', async (t) => {
  const { rig, grants, ask, admitted } = await diskWith(t, 1024)
  await ask('first', 768)
  await ask('second', 1)
  await rig.clock.runAsync('1 min')
  grants.get('first')!.release()
  await rig.clock.runAsync('249 ms')
  deepEqual(admitted(), ['first'])
  await rig.clock.runAsync('1 ms')
  deepEqual(admitted(), ['first', 'second'])
})

test('a write that filled its disk pauses, and a cancelled one leaves the queue', async (t) => {
  const { rig, gate, ask, admitted } = await diskWith(t, 1024)
  // A third full disk in a row means a pause of 8 s, so at 7 s it still waits although there is
  // room.
  await ask('third try', 1, 'set', 3)
  const leaving = new AbortController()
  const cancelled = gate.whenFits(rig.cache, 2000 * MiB, 'set', { signal: leaving.signal })
  await rig.clock.runAsync('7 s')
  deepEqual([admitted(), gate.disks()[0]?.count], [[], 2])
  leaving.abort(new Error('left'))
  await rejects(cancelled, /left/)
  await rig.clock.runAsync('5 s')
  deepEqual([admitted(), gate.disks()], [['third try'], []])
})

// Holds aren't served by the queue: render:b would fit too, but it counts until it asks again or
// its three minutes are over.
test('a hold counts as waiting until it is allowed, or not asked for any more', async (t) => {
  const { rig, service, gate, free } = await diskWith(t, 100)
  for (const id of ['take:a', 'render:b']) equal(await gate.allows(rig.cache, MiB, { id }), false)
  await free(1024)
  equal(await gate.allows(rig.cache, MiB, { id: 'take:a' }), true)
  deepEqual(service.view().waiting, { count: 1, bytes: MiB })
  await rig.clock.runAsync('3 min')
  deepEqual([service.view().waiting.count, rig.notices.size], [0, 0])
})

test('another drive that hangs holds up no write; space-test.json plays a short disk', async (t) => {
  const rig = new StorageRig(t)
  rig.overrides.volumeOf = async (path) =>
    path === join(rig.root, 'Documents') ? forever() : { key: 'one', name: 'One' }
  rig.write(rig.data, { 'space-test.json': '{"freeMb":100}' })
  const service = await rig.start()
  // Outlasts the 10 s that the hanging Documents folder is given to answer.
  await rig.clock.runAsync('30 s')
  const admitted = service.transfers().space.whenFits(rig.cache, 1, 'set')
  await rig.clock.runAsync('5 s')
  deepEqual(rig.told, ['Not enough space on One'])
  rig.write(rig.data, { 'space-test.json': '{"freeMb":-1}' })
  await rig.clock.finish(admitted, '5 s')
})
