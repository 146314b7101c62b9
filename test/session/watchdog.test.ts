import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { band } from '../world/index.ts'
import type { Musician, MusicianOptions } from '../world/index.ts'

async function watched(t: TestContext, guests: string[], drift: boolean) {
  const session = { watchdog: {} }
  const people: Record<string, MusicianOptions> = {
    ann: { live: { fill: { tracks: 2, clips: 2, notes: 6 } }, session },
  }
  for (const name of guests) people[name] = { live: { habits: { drift } }, session }
  const group = await band(t, { people })
  const reports: string[] = []
  const listen = ({ name, session: { sync } }: Musician) =>
    sync.on('watchdog', ({ kind }) => reports.push(`${name} ${kind}`))
  group.musicians.forEach(listen)
  const ann = group.musicians[0]!
  const device = await ann.do.load({
    track: ann.live.set.tree.order('tracks')[0]!,
    device: 'Reverb',
  })
  await group.clock.runAsync('3 min')
  const id = ann.session.sync.ids.toDoc(device)
  const signatures = () =>
    new Set(group.musicians.map((one) => one.session.sync.watchdog!.looked(id)!.live))
  return { reports, signatures }
}

for (const guests of [['ben'], ['ben', 'cat', 'dan']]) {
  test(`a device that drifted in ${guests.length} Lives is sent once, and healed once in each`, async (t) => {
    const { reports, signatures } = await watched(t, guests, true)
    assert.deepEqual(reports.sort(), ['ann sent', ...guests.map((name) => `${name} healed`)])
    assert.equal(signatures().size, 1)
  })
}

test('equal Lives are left alone', async (t) => {
  const { reports, signatures } = await watched(t, ['ben'], false)
  assert.deepEqual(reports, [])
  assert.equal(signatures().size, 1)
})
