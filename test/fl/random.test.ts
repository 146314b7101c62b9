// FL_SEEDS=500 runs more of them.
import { deepEqual } from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { test } from 'node:test'
import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises'
import type { Json } from '@vantoro/core'
import { seededRandom } from '@vantoro/core/testing'
import { eventually, studioFor } from './studio.ts'
import type { Member, Studio } from './studio.ts'

const SHARED = ['tempo', 'mx.1.vol', 'mx.2.pan', 'pat.1.length']

const contents = ({ fl }: Member): unknown => ({
  song: SHARED.map((key) => fl.get(key)),
  names: fl.channels(),
  levels: fl.channels('vol'),
  pans: fl.channels('pan'),
  samples: fl.channels('sample').map((value) => value && basename((value as string[])[0]!)),
  notes: fl.project.rack.map((token) => fl.get(`nt.1.${token}`)),
})

/**
 * Returns a setter for values that never repeat. Such an edit may be overwritten only after a hold
 * refused it, or by another person's value that this FL had not held before.
 */
function watchedSetter({ fl, log }: Member, wronglyUndone: string[]) {
  const known = new Set<string>()
  const edits = new Map<string, string>()
  /** By key, the log's length at its last write: a hold's write may come after the next edit. */
  const writtenAt = new Map<string, number>()
  const stamp = (key: string): string => `${key}=${JSON.stringify(fl.get(key))}`
  fl.on('request', () => {
    for (const [key, value] of edits) {
      if (stamp(key) === value) continue
      const held = log
        .slice(writtenAt.get(key))
        .some((line) => line.includes('yours was undone') && line.includes(key))
      if (known.has(stamp(key)) && !held) wronglyUndone.push(`${value} became ${stamp(key)}`)
      edits.delete(key)
      writtenAt.set(key, log.length)
    }
    for (const key of fl.project.keys.keys()) known.add(stamp(key))
  })
  return (key: string, value: Json): void => {
    if (fl.get(key) !== undefined) known.add(stamp(key))
    fl.set(key, value)
    known.add(stamp(key))
    edits.set(key, stamp(key))
  }
}

async function play(studio: Studio, seed: number): Promise<void> {
  const random = seededRandom(seed)
  const below = (count: number): number => Math.floor(random() * count)
  for (const name of ['Ann', 'Ben', 'Cy'].slice(seed % 2))
    await studio.enter(name, (fl) => fl.addChannel(name))
  const { members } = studio
  const wronglyUndone: string[] = []
  const setters = members.map((member) => watchedSetter(member, wronglyUndone))
  const samples = ['kick', 'snare', 'hat'].map((name) => join(studio.folder, `${name}.wav`))
  for (const path of samples) writeFileSync(path, path)
  // Only one person sets each of these keys, so nothing may undo it.
  const own = new Map<string, number>()
  for (let step = 0; step < 80; step++) {
    const who = below(members.length)
    const { fl, session } = members[who]!
    const set = setters[who]!
    const token = fl.project.rack[below(fl.project.rack.length)]
    const edits = [
      () => set(SHARED[below(SHARED.length)]!, step),
      () => {
        own.set(`pl.${who}.height`, below(3))
        fl.set(`pl.${who}.height`, own.get(`pl.${who}.height`)!)
      },
      () => fl.addChannel(`Channel ${step}`),
      () => token && below(2) && fl.deleteChannel(token),
      () => token && fl.moveChannel(token, below(fl.project.rack.length)),
      () => token && fl.set(`ch.${token}.vol`, below(4)),
      () => token && set(`ch.${token}.pan`, step),
      () => token && set(`nt.1.${token}`, [[step, 60]]),
      () => token && fl.set(`ch.${token}.sample`, [samples[below(samples.length)]!, '']),
      () => below(2) && session.client.drop(),
    ]
    edits[below(edits.length)]!()
    if (below(2)) await (below(4) ? nextTurn() : sleep(2))
    if (!below(4)) studio.time += 1000
  }
  const passing = setInterval(() => (studio.time += 1000), 1)
  await studio.settle().finally(() => clearInterval(passing))
  // Files travel beside the batches, so they may still be under way.
  await eventually(() => {
    for (const member of members) deepEqual(contents(member), contents(members[0]!))
  })
  deepEqual(wronglyUndone, [])
  for (const { fl } of members)
    for (const [key, value] of own) deepEqual([key, fl.get(key)], [key, value])
  // No key stays blocked for anybody.
  const keysOf = ({ fl }: Member): string[] => [
    ...SHARED,
    ...fl.project.rack.flatMap((token) => [`ch.${token}.vol`, `ch.${token}.pan`, `nt.1.${token}`]),
  ]
  for (const [index, member] of members.entries()) {
    studio.time += 1000
    for (const key of keysOf(member)) member.fl.set(key, [[100 + index]])
    await studio.settle()
    for (const other of members)
      for (const key of keysOf(other)) deepEqual([key, other.fl.get(key)], [key, [[100 + index]]])
  }
}

for (let seed = 1; seed <= Number(process.env.FL_SEEDS ?? 10); seed++)
  test(`random edits and cut connections end in equal projects, seed ${seed}`, (t) =>
    play(studioFor(t), seed))
