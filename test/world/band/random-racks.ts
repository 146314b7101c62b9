// Two to four people work in one rack at random and at the same time. Its chains come, go and change places
// under their hands, and each must end with what its last editor gave to that very chain.
import { deepEqual } from 'node:assert/strict'
import { join } from 'node:path'
import { pause } from '@vantoro/core'
import type { SeededRandom } from '@vantoro/core/testing'
import { PLUGINS, unlessRefused } from './actions.ts'
import { band } from './band.ts'
import type { Band } from './band.ts'
import { randomHabits } from './habits.ts'
import { assertIdleAfterSave } from './idle-return.ts'
import type { Musician } from './musician.ts'
import { decideConflicts } from './random-band.ts'
import { assertSameSets } from './same-sets.ts'

type Json = string | number | boolean
type LiveObject = ReturnType<Musician['live']['set']['get']>
type Chain = NonNullable<NonNullable<LiveObject['inside']>['chains']>[number]

const NAMES = ['ann', 'ben', 'cat', 'dan']
/** Whoever edits the same so soon after somebody else may be refused, and is told so. */
const CROSSING_MS = 5000

interface Kind {
  name: string
  /** A chain's zone. */
  zone: string
  plugin: string
}

const KINDS: readonly Kind[] = [
  { name: 'Drum Rack', zone: 'in', plugin: 'audio_effect' },
  { name: 'Instrument Rack', zone: 'z.key_max', plugin: 'audio_effect' },
]

/** What a new chain has until somebody changes it. */
const UNTOUCHED = { mute: false, volume: 0.85 }

interface Edit {
  who: string
  value: Json
  at: number
  isSure: boolean
}

/** A chain is known by the sample of its first device, which stays. */
const markOf = ({ devices }: Chain): string => devices[0]?.path?.split('/').at(-1) ?? ''

class Rack {
  /** By chain and setting: what the last editor gave to it. */
  readonly edits = new Map<string, Edit>()
  private readonly group: Band
  private readonly kind: Kind
  private readonly id: string
  private marks = 0

  static async load(group: Band, kind: Kind): Promise<Rack> {
    const [ann] = group.musicians as [Musician]
    const rack = new Rack(group, kind, '')
    const chains = Array.from({ length: 4 }, () => rack.newChain(ann))
    const track = ann.live.set.tree.order('tracks')[0]!
    const id = await ann.do.load({ track, device: kind.name, chains })
    return Object.assign(rack, { id })
  }

  private constructor(group: Band, kind: Kind, id: string) {
    this.group = group
    this.kind = kind
    this.id = id
  }

  /** One thing that somebody does in the rack. */
  async work(musician: Musician): Promise<void> {
    const { random } = this.group
    const { live, do: hand } = musician
    const id = this.idFor(musician)
    const chains = live.set.tree.get(id)?.inside?.chains ?? []
    if (chains.length === 0) return
    const place = random.int(chains.length)
    const chain = `${place}`
    const { devices } = chains[place]!
    const at = 1 + random.int(devices.length)
    const actions: Record<string, () => unknown> = {
      add: () => hand.addChain({ id, chain: this.newChain(musician) }),
      move: () => hand.moveChain({ id, chain, to: random.int(chains.length) }),
      erase: () => chains.length > 2 && hand.eraseChain({ id, chain }),
      load: () => hand.addInner({ id, at: `${chain}.${at}`, device: this.effect(random) }),
      remove: () => at < devices.length && hand.eraseInner({ id, at: `${chain}.${at}` }),
      sound: () => this.pickSound(musician, id, chains),
      macro: () => hand.set({ id, props: { [`p:${1 + random.int(3)}`]: random.int(128) } }),
      map: () => this.mapMacro(musician, id, chains),
      call: () => hand.rename({ id, name: random.pick(['Kit', 'Layers']) }),
      undo: () => this.undo(musician),
    }
    const set = (): unknown => this.set(musician, place, chains)
    const [name, action] = random.chance(0.4)
      ? (['set', set] as const)
      : random.pick(Object.entries(actions))
    musician.computer.log.debug('does', { action: name, chain })
    await unlessRefused(action)
  }

  /** What this person did last may be gone, or may come back: an Undo of it is an edit too. */
  doubt(musician: Musician): void {
    const at = this.group.clock.monotonic()
    for (const edit of this.edits.values())
      if (edit.who === musician.name) Object.assign(edit, { isSure: false, at })
  }

  assertEdits(): void {
    const [first] = this.group.musicians as [Musician]
    const { props, inside } = first.live.set.get(this.idFor(first))
    const wrong: string[] = []
    for (const [place, chain] of (inside?.chains ?? []).entries()) {
      for (const [key, { who, value, isSure }] of this.edits) {
        const [mark, setting] = key.split(' ') as [string, string]
        const now = props[`c:${place}:${setting}`]
        const isKept =
          typeof value === 'number' ? Math.abs(value - Number(now)) < 1e-5 : now === value
        if (isSure && mark === markOf(chain) && !isKept)
          wrong.push(
            `${setting} of ${mark} at ${place}: ${who} gave it ${value}, it has ${now as Json}`,
          )
      }
    }
    deepEqual(wrong, [])
  }

  private idFor(musician: Musician): string {
    const { live } = musician
    const id = musician.inSession ? musician.session.sync.ids.toLive(this.id) : this.id
    if (live.set.tree.has(id)) return id
    return [...live.set.tree.all()].find(({ props }) => props._nsig !== undefined)?.id ?? ''
  }

  private newChain({ computer }: Musician): Chain {
    const mark = `chain-${++this.marks}.wav`
    const path = computer.writeFile(`Samples/${mark}`, mark)
    for (const [setting, value] of Object.entries(UNTOUCHED))
      this.edits.set(`${mark} ${setting}`, { who: 'nobody', value, at: -Infinity, isSure: true })
    const devices = [{ className: 'OriginalSimpler', name: 'Simpler', path }]
    return { name: `Chain ${this.marks}`, devices }
  }

  private effect(random: SeededRandom) {
    return random.pick([
      { className: 'Reverb', name: 'Reverb' },
      ...PLUGINS.map((name) => ({ className: 'PluginDevice', name })),
    ])
  }

  private async set(musician: Musician, place: number, chains: readonly Chain[]): Promise<void> {
    const { random, clock } = this.group
    const values: Record<string, Json> = {
      name: `Name ${random.int(1000)}`,
      mute: random.chance(0.5),
      volume: random(),
      [this.kind.zone]: 1 + random.int(120),
    }
    const chosen = random.pick(Object.keys(values))
    const value = values[chosen]!
    const id = this.idFor(musician)
    const key = `${markOf(chains[place]!)} ${chosen}`
    musician.computer.log.debug('gives', { key, value, place })
    await musician.do.set({ id, props: { [`c:${place}:${chosen}`]: value } })
    const [before, at] = [this.edits.get(key), clock.monotonic()]
    const isCrossing =
      before !== undefined &&
      (before.who !== musician.name || !before.isSure) &&
      at - before.at < CROSSING_MS
    this.edits.set(key, {
      who: musician.name,
      value,
      at,
      isSure: !isCrossing && musician.inSession,
    })
  }

  private async pickSound(musician: Musician, id: string, chains: readonly Chain[]): Promise<void> {
    const { random } = this.group
    const plugins = chains.flatMap(({ devices }, chain) =>
      devices.flatMap(({ className }, at) =>
        className === 'PluginDevice' ? `${chain}.${at}` : [],
      ),
    )
    if (plugins.length === 0) return
    const inner = random.pick(plugins)
    await musician.do.openWindow({ id, inner })
    await musician.do.pickSound({ id, inner, sound: `patch ${random.int(1000)}` })
    await musician.do.openWindow({ id, inner, open: false })
  }

  private async mapMacro(musician: Musician, id: string, chains: readonly Chain[]): Promise<void> {
    const { random } = this.group
    const reverbs = chains.flatMap(({ devices }, chain) =>
      devices.flatMap(({ className }, at) => (className === 'Reverb' ? `${chain}.${at}` : [])),
    )
    const mapping = { knob: 4, macro: random.int(3), min: 1, max: 9 }
    if (reverbs.length > 0)
      await musician.do.mapMacro({ id, inner: random.pick(reverbs), ...mapping })
  }

  private async undo(musician: Musician): Promise<void> {
    if (!musician.inSession) return
    this.doubt(musician)
    await musician.session.undo[this.group.random.chance(0.7) ? 'undoStep' : 'redoStep']()
  }
}

async function goAway(group: Band, rack: Rack, musician: Musician): Promise<void> {
  const { random, clock } = group
  rack.doubt(musician)
  await pause(clock, random.pick([0, 300, 3000, 20_000]))
  const saves = random.chance(0.7)
  if (saves) await musician.do.save({})
  musician.computer.log.debug('does', { action: 'go away', saves })
  const how = random.pick(['leave', 'kill', 'stay'] as const)
  if (how !== 'stay') await musician[how]()
  if (random.chance(0.5)) await musician.restartLive()
  for (let edits = random.int(3); edits > 0 && how !== 'stay'; edits--) {
    await pause(clock, random.pick([300, 3000]))
    await rack.work(musician)
  }
  await pause(clock, random.pick([300, 20_000]))
  if (how !== 'stay') await musician.join()
  while (!musician.session.sync.isReady || !musician.session.sync.broughtIn) await pause(clock, 100)
}

export interface RackOptions {
  seed: number
  /** For each person. */
  actions?: number
  /** People also leave, restart Live and come back. */
  away?: boolean
  /** It hides what the others did wrong. */
  watchdog?: boolean
}

export async function runRandomRacks({
  seed,
  actions = 25,
  away = false,
  watchdog = false,
}: RackOptions): Promise<void> {
  const people = NAMES.slice(0, 2 + (seed % 3)).map((name, place) => {
    const live = { habits: randomHabits(seed, place), plugins: PLUGINS }
    const fill = place === 0 && { fill: { tracks: 2 } }
    return [name, { live: { ...live, ...fill }, ...(watchdog && { session: { watchdog: {} } }) }]
  })
  const group = await band(null, { seed, people: Object.fromEntries(people) })
  const { clock, musicians, random, settle, logged } = group
  try {
    for (const { computer, do: hand } of musicians)
      await hand.save({ path: join(computer.homeDir, 'Song.als') })
    const rack = await Rack.load(group, KINDS[seed % KINDS.length]!)
    await settle(random.pick([1, 70]))
    musicians[0]!.session.undo.clear()
    const evening = async (musician: Musician): Promise<void> => {
      for (let done = 0; done < actions; done++) {
        await pause(clock, random.pick([0, 300, 1500, 3000, 10_000]))
        if (away && random.chance(0.1)) await goAway(group, rack, musician)
        else await rack.work(musician)
      }
    }
    await clock.finish(Promise.all(musicians.map(evening)), '2 h')
    await settle(70)
    const records = musicians[0]!.session.sync.conflicts.list()
    deepEqual(
      records.filter(({ author, other }) => author === other),
      [],
      'somebody has a conflict with themselves',
    )
    if (watchdog) await clock.runAsync('8 min')
    const one = musicians[seed % musicians.length]!
    for (let count = 0; count < 4; count++)
      await assertIdleAfterSave(group, one, () => rack.work(one))
    await decideConflicts(group)
    await settle(70)
    assertSameSets(musicians[0]!, ...musicians.slice(1))
    if (records.length === 0) rack.assertEdits()
    deepEqual(
      logged.filter(({ level }) => level === 'error'),
      [],
    )
  } catch (error) {
    throw new Error(`the rack of seed ${seed} went wrong`, { cause: error })
  } finally {
    await group.close()
  }
}
