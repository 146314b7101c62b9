// Two musicians with a small song, of whom Ben goes away and comes back.
import { readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import type { LiveOptions } from '../../stand-ins/live/index.ts'
import type { Musician } from '../world/index.ts'
import { duo } from './contents.testing.ts'

/** The id of the object with this name in the musician's Live. */
export function named({ live, name: who }: Musician, name: string): string {
  const found = [...live.set.tree.all()].find(({ props }) => props.name === name)
  if (!found) throw new Error(`${who}'s Live has nothing called ${name}`)
  return found.id
}

export const has = ({ live }: Musician, name: string): boolean =>
  [...live.set.tree.all()].some(({ props }) => props.name === name)

export const valueOf = (musician: Musician, name: string, key: string): unknown =>
  musician.live.set.get(named(musician, name)).props[key]

export const change = (
  musician: Musician,
  name: string,
  props: Record<string, number | string | boolean>,
) => musician.do.set({ id: named(musician, name), props })

export const conflictsOf = ({ session }: Musician) => session.sync.conflicts

export const statuses = (musician: Musician): string[] =>
  conflictsOf(musician)
    .list()
    .map(({ status }) => status)

/** They leave, and of what their saved Set holds no point is left. */
export async function leaveWithoutPoints(musician: Musician): Promise<void> {
  const { dir } = musician.session.store!
  await musician.computer.clock.finish(musician.leave())
  for (const name of readdirSync(dir)) if (/^(?:saved|left)/.test(name)) rmSync(join(dir, name))
}

/** The track "Lead" with the device "Operator" and the clip "Riff" in its first slot. Ben's Set has a file. */
export async function song(t: TestContext, lives: { ann?: LiveOptions; ben?: LiveOptions } = {}) {
  const group = await duo(t, lives)
  const { ann, ben, settle, clock } = group
  const track = await ann.do.addTracks({ name: 'Lead' })
  const scene = ann.live.set.tree.order('scenes')[0]!
  await ann.do.load({ track, device: 'Operator' })
  await ann.do.addClips({
    track,
    props: { view: 'session', scene, name: 'Riff' },
    notes: [{ pitch: 60 }],
  })
  await settle()
  await ben.do.save({ path: join(ben.computer.homeDir, 'Song.als') })
  await settle(3)

  /** Ben's app is closed while both work, and then it is started again. */
  const away = async (work: () => Promise<unknown> = async () => {}): Promise<void> => {
    await clock.finish(ben.leave())
    await work()
    await clock.runAsync('2 s')
    await clock.finish(ben.join())
    await settle()
  }
  return { ...group, track, away }
}
