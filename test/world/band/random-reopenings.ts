// People go home in any order of leaving, saving, opening a Set again, from the last save or an older one, working
// and coming back, while others work on. Everyone edits things of their own, all of which have names: so whatever is
// lost, doubled or taken back shows, and nobody is to be asked anything.
import { deepEqual } from 'node:assert/strict'
import { readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { PLUGINS, unlessRefused } from './actions.ts'
import { band } from './band.ts'
import type { Band } from './band.ts'
import { randomHabits } from './habits.ts'
import type { Musician } from './musician.ts'
import { assertSameSets } from './same-sets.ts'

const NAMED = /^[abc]\d+$/
const SHOWN = ['pan', 'mute', 'color', 'muted', 'length', 'p:1']
const OLDER = 3

type State = Map<string, string>

/** What somebody did, which the session has once it is merged. */
interface Work {
  key: string
  isMerged: boolean
}

interface Saved {
  bytes: Buffer
  time: number
  work: readonly Work[]
}

/** Every named thing, with what it holds. */
function stateOf({ live }: Musician): State {
  const { tree } = live.set
  const state: State = new Map()
  const add = (key: string, value: unknown): void => {
    const text = JSON.stringify(value) ?? 'nothing'
    state.set(key, state.has(key) ? `${state.get(key)} twice ${text}` : text)
  }
  const nameOf = (id: string | null): string | undefined => {
    const name = tree.get(id ?? '')?.props.name
    return typeof name === 'string' && NAMED.test(name) ? name : undefined
  }
  for (const { id, type, parent, props, inside } of tree.all()) {
    const [name, owner] = [nameOf(id), nameOf(parent)]
    if (type === 'note' && owner) add(`${owner} note ${props.pitch as number}`, props.start)
    if (!name) continue
    add(name, [type, owner, props.start])
    for (const key of SHOWN) if (key in props) add(`${name} ${key}`, props[key])
    if (inside?.sound) add(`${name} sound`, Buffer.from(inside.sound).toString('latin1'))
    const chains = inside?.chains?.map(({ devices }) => devices.map((one) => one.path))
    if (chains)
      add(
        `${name} chains`,
        chains.flat().map((path) => path?.split('/').at(-1)),
      )
  }
  for (const { parent, target, points } of tree.allLanes()) {
    const name = nameOf(parent)
    if (name && points.length > 1) add(`${name} lane ${target}`, points)
  }
  return state
}

/** The thing that the key is of, and whatever holds that. */
const thingsOf = (key: string, state: State): string[] => {
  const [name] = key.split(' ', 1) as [string]
  const [, holder] = JSON.parse(state.get(name) ?? '[]') as unknown[]
  return typeof holder === 'string' ? [name, ...thingsOf(holder, state)] : [name]
}

const changedKeys = (a: State, b: State): string[] =>
  [...new Set([...a.keys(), ...b.keys()])].filter((key) => a.get(key) !== b.get(key))

class Player {
  readonly musician: Musician
  readonly saves: Saved[] = []
  /** All that was ever done in the Set that is open. */
  work: readonly Work[] = []
  /** That Set comes from an older save than the last one. */
  isOlder = false

  constructor(musician: Musician) {
    this.musician = musician
  }

  get path(): string {
    return join(this.musician.computer.homeDir, 'Song.als')
  }

  get pending(): Set<string> {
    return new Set(this.work.filter((one) => !one.isMerged).map(({ key }) => key))
  }

  async save(): Promise<void> {
    await this.musician.do.save({ path: this.path })
    const time = statSync(this.path).mtimeMs / 1000
    this.saves.push({ bytes: readFileSync(this.path), time, work: this.work })
  }

  /** Live ends without a save, and opens one of the last saves. */
  async reopen(back = 0, keepsTime = true): Promise<void> {
    const { musician, saves, path } = this
    const place = Math.max(0, saves.length - 1 - back)
    const { bytes, time, work } = saves[place]!
    if (place < saves.length - 1) {
      this.isOlder = true
      writeFileSync(path, bytes)
      if (keepsTime) utimesSync(path, time, time)
      // What only those have would cross what is done from here on.
      saves.splice(place + 1, Infinity)
    }
    await musician.restartLive()
    this.work = work
  }
}

export async function runRandomReopenings(seed: number, steps = 40): Promise<void> {
  const live = (place: number) => ({ habits: randomHabits(seed, place), plugins: PLUGINS })
  const own = (place: number) => ({
    live: live(place),
    ...(seed % 2 === 1 && { session: { watchdog: {} } }),
  })
  const group = await band(null, {
    seed,
    people: {
      ann: { ...own(0), live: { ...live(0), fill: { tracks: 2, clips: 4, notes: 8 } } },
      ben: own(1),
    },
  })
  const { clock, random, settle, musicians } = group
  if (seed % 3 === 0) await clock.finish((await group.add('cat', own(2))).join())
  const players = musicians.map((musician) => new Player(musician))
  const done: string[] = []
  const present = (): Musician[] => musicians.filter(({ inSession }) => inSession)
  const note = ({ musician }: Player, what: string): void => {
    done.push(`${musician.name}: ${what}`)
    musician.computer.log.debug('does', { action: what })
  }
  const sessionOf = (player: Player): State =>
    stateOf(present().find((one) => one !== player.musician)!)
  const act = new Actions(group)

  const work = async (player: Player): Promise<void> => {
    const { musician } = player
    const before = stateOf(musician)
    // What has changed in the session since this Set was saved would be a conflict.
    const session = musician.inSession ? before : sessionOf(player)
    const { pending } = player
    const outdated = changedKeys(before, session).filter((key) => !pending.has(key))
    const left = new Set(
      outdated.flatMap((key) => [...thingsOf(key, before), ...thingsOf(key, session)]),
    )
    note(player, await act.any(musician, (name) => !left.has(name)))
    const keys = changedKeys(before, stateOf(musician))
    player.work = [...player.work, ...keys.map((key) => ({ key, isMerged: false }))]
  }
  const allMerged = (): void => {
    for (const player of players.filter(({ musician }) => musician.inSession)) {
      for (const one of player.work) one.isMerged = true
      player.isOlder = false
    }
  }
  /** What reached the session before an app was killed. */
  const noteMerged = (player: Player): void => {
    const [mine, session] = [stateOf(player.musician), sessionOf(player)]
    const isThere = (key: string): boolean => mine.get(key) === session.get(key)
    const shown = [...player.pending].filter((key) => mine.has(key))
    // What neither has may have been renamed before the session got it. Then the rest tells.
    const hasRest = shown.length > 0 && shown.every(isThere)
    for (const one of player.work)
      one.isMerged ||= isThere(one.key) && (hasRest || mine.has(one.key))
  }
  const comeBack = async (player: Player): Promise<void> => {
    await settle(3)
    const { musician } = player
    const { pending } = player
    const [mine, session] = [stateOf(musician), sessionOf(player)]
    let expected = new Map(session)
    for (const key of pending)
      if (mine.has(key)) expected.set(key, mine.get(key)!)
      else expected.delete(key)
    const asked = musician.asked.length
    note(player, `comes back with ${[...pending].join(', ') || 'nothing new'}`)
    const joined = musician.join()
    if (random.chance(0.3)) {
      await clock.runAsync(random.int(random.pick([100, 400, 2500])))
      const other = players.find((one) => one !== player && one.musician.inSession)!
      const before = stateOf(other.musician)
      await work(other)
      const after = stateOf(other.musician)
      for (const state of [expected, session])
        for (const key of changedKeys(before, after))
          if (after.has(key)) state.set(key, after.get(key)!)
          else state.delete(key)
    }
    await clock.finish(joined)
    await settle(15)
    // Only of the last few saves is it known what they held.
    const mayAsk = player.isOlder && musician.asked.length > asked
    if (mayAsk) expected = session
    else deepEqual(musician.asked.slice(asked), [], 'is asked')
    deepEqual(musician.session.sync.conflicts.list(), [], 'has conflicts')
    const [first] = present()
    for (const one of [first!, musician]) {
      const found = stateOf(one)
      const wrong = changedKeys(expected, found).map(
        (key) => `${key}: ${found.get(key)} instead of ${expected.get(key)}`,
      )
      deepEqual(wrong, [], one.name)
    }
    assertSameSets(first!, ...present().slice(1))
    allMerged()
  }

  try {
    for (const player of players) await player.save()
    await settle()
    while (done.length < steps) {
      const player = random.pick(players)
      const { musician } = player
      await clock.runAsync(random.pick([100, 3000, 20_000]))
      const dice = random()
      if (musician.inSession) {
        if (dice < 0.4) await work(player)
        else if (dice < 0.47) {
          note(player, 'saves')
          await player.save()
        } else if (dice < 0.55 || present().length === 1) {
          await settle()
          allMerged()
        } else {
          const how = random.pick(['leave', 'kill'] as const)
          note(player, how)
          await clock.finish(musician[how]())
          await settle()
          noteMerged(player)
        }
      } else if (dice < 0.35) await work(player)
      else if (dice < 0.5) {
        note(player, 'saves')
        await player.save()
      } else if (dice < 0.7) {
        note(player, 'opens the last save')
        await player.reopen()
      } else if (dice < 0.72) {
        note(player, 'opens an older save')
        await player.reopen(1 + random.int(OLDER), random.chance(0.5))
      } else if (dice < 0.8) {
        note(player, 'killed on return')
        const joined = musician.join().catch(() => {})
        await clock.runAsync(1 + random.int(random.pick([100, 400, 2500])))
        if (musician.inSession) await clock.finish(musician.kill())
        await clock.finish(joined)
        await settle()
        noteMerged(player)
      } else await comeBack(player)
    }
    for (const player of players) if (!player.musician.inSession) await comeBack(player)
  } catch (error) {
    const last = done.slice(-16).join('; ')
    throw new Error(`reopening in seed ${seed} went wrong (${last})`, { cause: error })
  } finally {
    await group.close()
  }
}

class Actions {
  private readonly group: Band
  private count = 0

  constructor(group: Band) {
    this.group = group
  }

  /** Adds, changes or deletes something of the musician's own, and says what. */
  async any(musician: Musician, isFree: (name: string) => boolean): Promise<string> {
    const { random, clock } = this.group
    const { live, do: hand, computer, name: who } = musician
    const { tree } = live.set
    const number = ++this.count
    const name = `${who[0]}${number}`
    const owns = (id: string | null): boolean => {
      const called = tree.get(id ?? '')?.props.name
      return (
        typeof called === 'string' &&
        NAMED.test(called) &&
        called.startsWith(who[0]!) &&
        isFree(called)
      )
    }
    const some = (type: string, test = (_: string): boolean => true): string =>
      random.pick([
        ...[...tree.all()]
          .filter((one) => one.type === type && owns(one.id))
          .filter((one) => (one.parent === 'song' || owns(one.parent)) && test(one.id))
          .map(({ id }) => id),
        '?',
      ])
    const track = some('track', (id) => tree.get(id)!.props.kind === 'midi')
    const file = (): string => computer.writeFile(`Samples/${name}.wav`, `sound ${number}`)
    const chain = () => ({
      name,
      devices: [{ className: 'OriginalSimpler', name: 'Simpler', path: file() }],
    })
    const load = async (device: string, more: object = {}): Promise<void> => {
      const id = await hand.load({ track, device, ...more })
      await hand.rename({ id, name })
    }
    const actions: Record<string, () => unknown> = {
      track: () => hand.addTracks({ name }),
      'another track': () => hand.addTracks({ name, index: 0 }),
      clip: () =>
        hand.addClips({
          track,
          props: { view: 'arrangement', start: 8 * number, length: 4, name },
          notes: [{ pitch: number % 100 }],
        }),
      scene: async () => hand.rename({ id: await hand.add({ type: 'scene' }), name }),
      device: () => load(random.pick(['Reverb', 'Delay'])),
      'plug-in': () => load(PLUGINS[0]!, { plugin: true }),
      rack: () => load('Drum Rack', { chains: [chain()] }),
      chain: () =>
        hand.addChain({
          id: some('device', (id) => !!tree.get(id)!.inside?.chains),
          chain: chain(),
        }),
      sound: () =>
        hand.pickSound({ id: some('device', (id) => !!tree.get(id)!.inside?.sound), sound: name }),
      knob: () => hand.set({ id: some('device'), props: { 'p:1': random() } }),
      note: () =>
        hand.notes({ clip: some('clip'), add: [{ props: { pitch: number % 100, start: 1 } }] }),
      pan: () => hand.set({ id: some('track'), props: { pan: number / 1024 } }),
      move: () => hand.set({ id: some('clip'), props: { start: 8 * number } }),
      color: () => hand.set({ id: some('clip'), props: { color: number } }),
      mute: () => hand.set({ id: some('clip'), props: { muted: random.chance(0.5) } }),
      trim: () => hand.set({ id: some('clip'), props: { length: 1 + (number % 4) } }),
      rename: () =>
        hand.rename({ id: some(random.pick(['track', 'clip', 'device', 'scene'])), name }),
      copy: async () =>
        hand.rename({
          id: await hand.duplicate({ id: some(random.pick(['clip', 'device'])) }),
          name,
        }),
      drag: () => hand.move({ id: some(random.pick(['clip', 'device'])), track }),
      lane: () =>
        hand.draw({
          id: some('track'),
          target: 'mixer:volume',
          points: [
            [0, 0.5],
            [number, 0.25],
          ],
        }),
      erase: () => hand.erase({ id: some(random.pick(['track', 'clip', 'device', 'scene'])) }),
    }
    const [what, action] = random.pick(Object.entries(actions))
    const { history } = live.set
    const { serial } = history
    await clock.finish(unlessRefused(action))
    // An Undo of nothing new would take back what others did.
    const isNew = (): boolean => {
      const last = history.top('undo')
      return last?.kind === 'person' && last.serial > serial
    }
    if (random.chance(0.9) || !isNew()) return `${what} ${name}`
    // A copy also got its name.
    while (isNew()) await hand.undo()
    return `${what} ${name}, and undoes it`
  }
}
