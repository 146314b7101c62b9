// FL_SEEDS=500 runs more of them.
import { deepEqual } from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { test } from 'node:test'
import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises'
import { textsOf } from '@vantoro/core'
import type { Json } from '@vantoro/core'
import { seededRandom } from '@vantoro/core/testing'
import { eventually, studioFor } from './studio.ts'
import type { Member, Studio } from './studio.ts'

const SHARED = ['tempo', 'mx.1.vol', 'mx.2.pan', 'pat.1.length']

const PLUGINS = ['Sampler', 'Nova', 'Pulse']
const GROUPS = ['Unsorted', 'Drums', 'Keys']

/** The project without what is empty, and with each channel named by its place in the rack. */
function contents({ fl }: Member): Record<string, Json> {
  const { rack, keys } = fl.project
  const places = new Map(rack.map((token, index) => [token, `#${index}`]))
  const nameOf = (text: string): string => places.get(text) ?? text
  const named = (value: Json): Json => {
    if (Array.isArray(value)) return value.map(named)
    return typeof value === 'string' ? nameOf(value) : value
  }
  /** FL drops what names a channel that is gone. */
  const isGone = (name: Json | undefined): boolean =>
    typeof name === 'string' && /^(Ann|Ben|Cy)\d+$/.test(name)
  const shown = (key: string, value: Json): Json => {
    if (/\.(sample|state)$/.test(key)) return basename((value as string[])[0]!)
    const plain = named(value)
    if (key.startsWith('cl.')) return (plain as Json[][]).filter((clip) => !isGone(clip[1]))
    return key.endsWith('.tie') && isGone((plain as Json[])[1]) ? 0 : plain
  }
  return Object.fromEntries(
    [...keys]
      .filter(([key]) => key !== 'rack')
      .map(([key, value]) => [key.split('.').map(nameOf).join('.'), shown(key, value)] as const)
      .filter(([, value]) => value && !(Array.isArray(value) && value.length === 0)),
  )
}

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
    const member = members[who]!
    const { fl, session } = member
    const set = setters[who]!
    const token = fl.project.rack[below(fl.project.rack.length)]
    const edits: (() => unknown)[] = [
      () => set(SHARED[below(SHARED.length)]!, step),
      () => {
        own.set(`pl.${who}.height`, below(3))
        fl.set(`pl.${who}.height`, own.get(`pl.${who}.height`)!)
      },
      () => fl.addChannel(`Channel ${step}`),
      () => token && below(2) && fl.deleteChannel(token),
      () => token && fl.moveChannel(token, below(fl.project.rack.length)),
      () => token && fl.set(`ch.${token}.vol`, below(4)),
      () => token && fl.set(`ch.${token}.plugin`, PLUGINS[below(3)]!),
      () => token && fl.set(`ch.${token}.p${below(2)}`, step),
      () => fl.set(`mx.1.fx${below(2)}`, ['Echo', 'Reverb', ''][below(3)]!),
      () => fl.get('mx.1.fx0') && fl.set(`mx.1.fx0p${below(2)}`, step),
      () => token && fl.set('cl.0.t1', below(4) ? [[step, token, 96]] : []),
      () => token && fl.set('pl.1.tie', ['ch', token]),
      () => fl.set('groups', GROUPS.slice(0, 1 + below(3))),
      () => token && fl.set(`ch.${token}.group`, textsOf(fl.get('groups'))[0] ?? ''),
      () => token && set(`ch.${token}.pan`, step),
      () => token && set(`nt.1.${token}`, [[step, 60]]),
      () => token && fl.set(`ch.${token}.sample`, [samples[below(samples.length)]!, '']),
      () => below(2) && session.client.drop(),
      async () => {
        if (below(3)) return
        await member.flushed()
        fl.close()
        await member.open()
      },
    ]
    await edits[below(edits.length)]!()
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
