// FL_SEEDS=500 runs more of them.
import { deepEqual } from 'node:assert/strict'
import { test } from 'node:test'
import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises'
import { seededRandom } from '@vantoro/core/testing'
import { Studio } from './studio.ts'
import type { Member } from './studio.ts'

const SHARED = ['tempo', 'mx.1.vol', 'mx.2.pan', 'pat.1.length']

const contents = ({ fl }: Member): unknown => ({
  song: SHARED.map((key) => fl.get(key)),
  names: fl.channels(),
  levels: fl.channels('vol'),
  notes: fl.project.rack.map((token) => fl.get(`nt.1.${token}`)),
})

async function play(studio: Studio, seed: number): Promise<void> {
  const random = seededRandom(seed)
  const below = (count: number): number => Math.floor(random() * count)
  for (const name of ['Ann', 'Ben', 'Cy'].slice(seed % 2))
    await studio.enter(name, (fl) => fl.addChannel(name))
  const { members } = studio
  // Only one person sets each of these keys, so nothing may undo it.
  const own = new Map<string, number>()
  for (let step = 0; step < 80; step++) {
    const who = below(members.length)
    const { fl, session } = members[who]!
    const token = fl.project.rack[below(fl.project.rack.length)]
    const edits = [
      () => fl.set(SHARED[below(SHARED.length)]!, below(4)),
      () => {
        own.set(`pl.${who}.height`, below(3))
        fl.set(`pl.${who}.height`, own.get(`pl.${who}.height`)!)
      },
      () => fl.addChannel(`Channel ${step}`),
      () => token && below(2) && fl.deleteChannel(token),
      () => token && fl.moveChannel(token, below(fl.project.rack.length)),
      () => token && fl.set(`ch.${token}.vol`, below(4)),
      () => token && fl.set(`nt.1.${token}`, [[step, 60]]),
      () => below(2) && session.client.drop(),
    ]
    edits[below(edits.length)]!()
    if (below(2)) await (below(4) ? nextTurn() : sleep(2))
    // A hold of the person's own earlier connection has ended by the time they are back.
    if (members.some((member) => !member.session.client.online) || !below(4)) studio.time += 1000
  }
  const passing = setInterval(() => (studio.time += 1000), 1)
  await studio.settle().finally(() => clearInterval(passing))
  for (const member of members) {
    deepEqual(contents(member), contents(members[0]!))
    for (const [key, value] of own) deepEqual([key, member.fl.get(key)], [key, value])
  }
  for (const [index, { fl }] of members.entries()) {
    studio.time += 1000
    for (const key of SHARED) fl.set(key, 100 + index)
    await studio.settle()
    for (const member of members)
      for (const key of SHARED) deepEqual(member.fl.get(key), 100 + index)
  }
}

for (let seed = 1; seed <= Number(process.env.FL_SEEDS ?? 10); seed++)
  test(`random edits and cut connections end in equal projects, seed ${seed}`, async (t) => {
    const studio = new Studio()
    t.after(() => studio.close())
    await play(studio, seed)
  })
