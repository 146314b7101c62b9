// Several musicians in one session: whole `Session`s with their Lives and a real relay, in one process.
//
//   const { ann, ben, settle } = await band(t)
//   await ann.do.addTracks({ name: 'Lead' })
//   await settle()
//   assertSameSets(ann, ben)
import type { Problem } from '../../../app/engine/context/index.ts'
import { simulation } from '../simulation/index.ts'
import type { SimSession, Simulation, SimulationOptions } from '../simulation/index.ts'
import { onMac } from './macs.ts'
import { Musician } from './musician.ts'
import type { MusicianOptions } from './musician.ts'

const SETTLE_LIMIT_S = 1800

export interface BandOptions<Names extends string> extends Pick<
  SimulationOptions<never>,
  'seed' | 'relay' | 'onDisk'
> {
  /** The first one hosts their Set. Ann with a demo Set and Ben with a new one, unless said otherwise. */
  people?: Record<Names, MusicianOptions>
  /** The places of those who have a Mac. */
  macs?: readonly number[]
}

export interface Band extends Pick<Simulation, 'clock' | 'random' | 'relay' | 'logged' | 'close'> {
  room: SimSession
  musicians: Musician[]
  /** Someone who isn't in the session yet: `join` them. */
  add: (name: string, options?: MusicianOptions) => Promise<Musician>
  /** Runs the clock until neither the relay nor any Live got anything for so many seconds; throws if that never happens. */
  settle: (quietSeconds?: number) => Promise<void>
}

/** Everyone is in the session, and the host's Set stands in every Live. */
export async function band<const Names extends string = 'ann' | 'ben'>(
  test: Parameters<typeof simulation>[0],
  { people, macs = [], ...options }: BandOptions<Names> = {},
): Promise<Band & Record<Names, Musician>> {
  const sim = await simulation(test, { ...options, computers: {} })
  const { clock, random, relay, logged, close } = sim
  const room = relay.createSession()
  const musicians: Musician[] = []

  const add = async (name: string, own: MusicianOptions = {}): Promise<Musician> => {
    const musician = new Musician(await sim.addComputer(name, own), room, own)
    musicians.push(musician)
    sim.defer(() => musician.drive?.storage.stop())
    if (musician.drive) await clock.finish(musician.drive.start())
    sim.defer(() => musician.leave())
    return musician
  }

  const traffic = (): string =>
    musicians
      .filter(({ inSession }) => inSession)
      .map(
        ({ name, commandCount, session: { client } }) =>
          `${name}: batch ${client.seq}, ${client.pendingOps} unsent, ${commandCount} commands`,
      )
      .join('; ')

  const settle = async (quietSeconds = 12): Promise<void> => {
    let before = traffic()
    for (let quiet = 0, second = 0; quiet < quietSeconds; second++) {
      if (second > SETTLE_LIMIT_S) throw new Error(`the session doesn't fall quiet (${before})`)
      await clock.runAsync('1 s')
      const now = traffic()
      quiet = now === before ? quiet + 1 : 0
      before = now
    }
  }

  const wanted: Record<string, MusicianOptions> = people ?? {
    ann: { live: { demo: true } },
    ben: {},
  }
  for (const [place, [name, own]] of Object.entries(wanted).entries()) {
    const all = place === 0 ? { role: 'host' as const, ...own } : own
    const musician = await add(name, macs.includes(place) ? onMac(all) : all)
    await clock.finish(musician.join())
    await clock.until(() => musician.session.client.pendingOps === 0)
  }
  await settle()
  const byName = Object.fromEntries(musicians.map((musician) => [musician.name, musician]))
  return {
    clock,
    random,
    relay,
    logged,
    close,
    room,
    musicians,
    add,
    settle,
    ...(byName as Record<Names, Musician>),
  }
}

/** From now on their lines to the relay take up to 300 ms each way. */
export function liveFarApart({ musicians, random }: Band): void {
  for (const { computer } of musicians) {
    const latency = 5 + random.int(295)
    computer.network.latency = [latency, latency]
  }
}

/** A track that was unfrozen too often takes nothing for ten minutes, and the person is told so. */
export async function waitOutThawLimit({ musicians, clock, settle }: Band): Promise<void> {
  const isFrozen = ({ code }: Problem): boolean => code === 'frozen' || code === 'retype_wait'
  if (!musicians.some(({ problems }) => problems.some(isFrozen))) return
  await clock.runAsync('10 min')
  await settle()
}

/** The watchdog heals one object only so often an hour, lest two Lives overwrite each other without end. */
export async function waitOutHealLimit({ clock, logged, settle }: Band): Promise<void> {
  if (!logged.some(({ fields }) => fields?.why === 'too many heals of it this hour')) return
  await clock.runAsync('65 min')
  await settle()
}

/** Clips can't change places on a full track. Whoever was told of it makes room with another scene. */
export async function addScenesForMoves({ musicians, settle }: Band): Promise<void> {
  for (const { problems, do: hand } of musicians) {
    const isFull = problems.some(
      ({ code, message }) => code === 'slot_occupied' && !message.startsWith('Not shared'),
    )
    if (!isFull) continue
    await hand.add({ type: 'scene' })
    await settle()
  }
}

/** A clip for which the session had no slot stays in its maker's Live alone. They were told so, and remove it. */
export async function removeUnsharedClips({ musicians, settle }: Band): Promise<void> {
  for (const musician of musicians) {
    const { client, sync } = musician.session
    for (const { code, message, nodeId } of musician.problems) {
      const isRefused = code === 'slot_occupied' && message.startsWith('Not shared')
      if (!nodeId || !isRefused || client.confirmedDoc.has(nodeId)) continue
      const id = sync.ids.toLive(nodeId)
      if (musician.live.set.tree.has(id)) await musician.do.erase({ id })
    }
  }
  await settle()
}
