// What people with a slow line or a busy Live still get.
import { deepEqual, equal } from 'node:assert/strict'
import { join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { assertSameSets, band } from '../world/index.ts'
import type { Musician } from '../world/index.ts'

test('an upload over a slow line goes on while its person draws automation', async (t) => {
  const { ben, clock, settle, logged } = await band(t, { seed: 1 })
  await settle()
  ben.computer.network.bytesPerSecond = 30_000
  const track = await ben.do.addTracks({ kind: 'audio', name: 'Take' })
  const path = ben.computer.writeFile('Samples/take.wav', 'x'.padEnd(900_000))
  await ben.do.addClips({ track, props: { view: 'arrangement', start: 0, length: 4 }, path })
  const count = (text: string): number =>
    logged.filter(({ message, fields }) => message === text && fields?.name === 'take.wav').length
  for (let n = 0; n < 8; n++) {
    await clock.runAsync('5 s')
    await ben.do.draw({ id: track, target: 'mixer:pan', points: [[n, n / 10]] })
  }
  await clock.until(() => count('uploaded sample'))
  equal(count('uploading sample'), 1)
})

test('automation is live for someone whose Live stood still while they joined', async (t) => {
  const { ann, clock, add } = await band(t, { seed: 1, people: { ann: { live: { demo: true } } } })
  const ben = await add('ben')
  await ben.do.save({ path: join(ben.computer.homeDir, 'Song.als') })
  const joined = ben.join()
  await clock.until(() => ben.inSession && ben.session.automation?.lanes.current)
  void ben.live.do.hang({ ms: 25_000 })
  await clock.finish(joined)
  await clock.runAsync('1 min')
  await ann.do.draw({
    id: ann.live.set.tree.order('tracks')[0]!,
    target: 'mixer:pan',
    points: [[4, 0.5]],
  })
  await clock.until(() =>
    ben.live.set.tree
      .allLanes()
      .some(({ target, points }) => target === 'mixer:pan' && points.length > 1),
  )
})

/** Beats 0 to 32 of the song: what a take of 24 beats, sung from beat 8, is heard with at every fourth one. */
const whole = [null, null, 0, 4, 8, 12, 16, 20]
const WHILE_UPLOADING = {
  'duplicates a bar': {
    act: ({ do: hand }) => hand.duplicateTime({ at: 12, length: 4 }),
    heard: [null, null, 0, 4, 4, 8, 12, 16],
  },
  'inserts a bar': {
    act: ({ do: hand }) => hand.insertTime({ at: 12, length: 4 }),
    heard: [null, null, 0, null, 4, 8, 12, 16],
  },
  'deletes a bar': {
    act: ({ do: hand }) => hand.deleteTime({ at: 12, length: 4 }),
    heard: [null, null, 0, 8, 12, 16, 20, null],
  },
} satisfies Record<string, { act: (who: Musician) => unknown; heard: (number | null)[] }>

/** Ann's take is on its way, beside clips of `length` beats. `sung` gives what is heard of it. */
async function takeUploading(t: TestContext, length = 64) {
  const session = await band(t, { people: { ann: {}, ben: {} } })
  const { ann, ben, clock, settle } = session
  const [drums, bass, voice] = ann.live.set.tree.order('tracks')
  for (const track of [drums!, bass!])
    for (let start = 0; start < 64; start += length)
      await ann.do.addClips({ track, props: { view: 'arrangement', start, length } })
  await settle()
  ann.computer.network.bytesPerSecond = 30_000
  const path = ann.computer.writeFile('Samples/take.wav', Buffer.alloc(900_000, 1))
  const props = { view: 'arrangement', start: 8, length: 24 }
  await ann.do.addClips({ track: voice!, props, path })
  await clock.runAsync('5 s')
  const sung = () => {
    assertSameSets(ann, ben)
    const clips = ann.live.set.tree.children(voice!, 'clip').map((clip) => clip.props)
    return whole.map((_, i) => {
      const at = clips.flatMap(({ start, length, startMarker }) => {
        const by = 4 * i - Number(start)
        return by >= 0 && by < Number(length) ? Number(startMarker) + by : []
      })
      return at.length > 1 ? NaN : (at[0] ?? null)
    })
  }
  return { ...session, sung }
}

for (const [what, { act, heard }] of Object.entries(WHILE_UPLOADING)) {
  test(`who ${what} while a friend's take is uploading does so to the take as well, and Undo gives it back whole`, async (t) => {
    const { ben, clock, settle, sung } = await takeUploading(t)
    await act(ben)
    await settle(40)
    deepEqual(sung(), heard)
    await clock.finish(ben.session.undo.undoStep())
    await settle()
    deepEqual(sung(), whole)
  })
}

test("time that somebody duplicates and takes back in Live leaves a friend's take whole", async (t) => {
  const { ben, clock, settle, sung } = await takeUploading(t, 4)
  await ben.do.duplicateTime({ at: 12, length: 4 })
  await clock.runAsync('2 s')
  await ben.do.undo()
  await settle(40)
  deepEqual(sung(), whole)
})

test("a scene that somebody duplicates while a friend's loop is uploading has the loop too", async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: {}, ben: {} } })
  const [drums, , voice] = ann.live.set.tree.order('tracks')
  const [scene, other] = ann.live.set.tree.order('scenes')
  const props = { view: 'session', length: 4 }
  await ann.do.addClips({ track: drums!, props: { ...props, scene: scene! } })
  const fill = await ann.do.addClips({
    track: drums!,
    props: { ...props, scene: other! },
    notes: [{ pitch: 38 }],
  })
  await settle()
  ann.computer.network.bytesPerSecond = 30_000
  const path = ann.computer.writeFile('Samples/loop.wav', Buffer.alloc(900_000, 1))
  await ann.do.addClips({ track: voice!, props: { ...props, scene: scene! }, path })
  await clock.runAsync('5 s')
  const loops = () => {
    assertSameSets(ann, ben)
    return ann.live.set.tree.children(voice!, 'clip').length
  }
  const inBens = (id: string): string => ben.session.sync.ids.toLive(ann.session.sync.ids.toDoc(id))
  await ben.do.duplicate({ id: inBens(scene!) })
  // An empty one is no copy, nor is one of other clips.
  await ben.do.add({ type: 'scene', index: 1 })
  await ben.do.captureScene({ id: inBens(scene!), clips: [inBens(fill)] })
  await settle(40)
  equal(loops(), 2)
})
