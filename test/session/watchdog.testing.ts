// A band that runs the settings watchdog, with the track "Lead", its device "Saturator" and its clip "Riff".
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import type { WatchdogOptions } from '../../app/engine/watchdog/index.ts'
import type { LiveOptions } from '../../stand-ins/live/index.ts'
import { band } from '../world/index.ts'
import type { Musician, MusicianOptions } from '../world/index.ts'
import { named } from './returning.testing.ts'

export const drift = (who: Musician, name: string, value: number) =>
  who.do.drift({ id: named(who, name), value })

/** The setting that `drift` changes, in each Live. */
export const hidden = (name: string, ...people: Musician[]): (number | undefined)[] =>
  people.map((who) => who.live.set.get(named(who, name)).inside?.hidden)

export const docId = (who: Musician, name: string): string =>
  who.session.sync.ids.toDoc(named(who, name))

interface Setting {
  guests?: string[]
  /** Of the guests. */
  live?: LiveOptions
  /** Of the guests: their files lie on one. */
  drive?: boolean
  watchdog?: WatchdogOptions
  seed?: number
}

export async function watched(
  t: TestContext,
  { guests = [], live = {}, drive = false, watchdog, seed }: Setting = {},
) {
  // A short pass: the tests wait for several.
  const session = { watchdog: { passMs: 20_000, ...watchdog } }
  const people: Record<string, MusicianOptions> = { ann: { session } }
  for (const name of ['ben', ...guests]) people[name] = { live, session, drive }
  const group = await band(t, { people, ...(seed && { seed }) })
  const { clock, musicians } = group
  const [ann, ben] = musicians as [Musician, Musician]

  const reports: string[] = []
  const listen = ({ name, session: { sync } }: Musician) =>
    sync.on('watchdog', ({ kind, why }) => reports.push([name, kind, why].join(' ').trim()))
  musicians.forEach(listen)
  const pass = () => clock.runAsync('70 s')

  const track = await ann.do.addTracks({ name: 'Lead' })
  await ann.do.load({ track, device: 'Saturator' })
  await ann.do.addClips({
    track,
    props: { view: 'session', scene: ann.live.set.tree.order('scenes')[0]!, name: 'Riff' },
    notes: [{ pitch: 60 }],
  })
  await pass()
  const save = async (who: Musician): Promise<void> => {
    await who.do.save({ path: join(who.computer.homeDir, 'Song.als') })
    await clock.runAsync('3 s')
  }
  await save(ben)

  const comeIn = async (who: Musician): Promise<void> => {
    await clock.finish(who.join(session))
    listen(who)
    await pass()
  }
  /** Ben's app is closed during the work. */
  const away = async (work: () => Promise<unknown>): Promise<void> => {
    await clock.finish(ben.leave())
    await work()
    await comeIn(ben)
  }
  /** Those since the last call. */
  const told = (): string[] => reports.splice(0).sort()
  return { ...group, ann, ben, track, pass, save, comeIn, away, told }
}
