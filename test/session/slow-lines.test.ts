// What people with a slow line or a busy Live still get.
import { equal } from 'node:assert/strict'
import { join } from 'node:path'
import { test } from 'node:test'
import { band } from '../world/index.ts'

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
