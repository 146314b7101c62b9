// An evening of several people who edit one Set at random and at the same time, while connections break
// and Lives hang. When everyone has stopped, the Sets must be equal, quiet, and hold everyone's own
// work.
import { deepEqual } from 'node:assert/strict'
import { HOUR_MS, isFileRef, pause } from '@vantoro/core'
import { Absences } from './absences.ts'
import { ACTIONS, PLUGINS, drift, picker, setting, unlessRefused } from './actions.ts'
import type { Action, Turn } from './actions.ts'
import {
  addScenesForMoves,
  band,
  removeUnsharedClips,
  waitOutHealLimit,
  waitOutThawLimit,
} from './band.ts'
import type { Band } from './band.ts'
import { byHandActions } from './by-hand.ts'
import { CLIP_ACTS } from './clip-acts.ts'
import { CONTROLLER_ACTS } from './controller-acts.ts'
import { DEVICE_ACTS } from './device-acts.ts'
import { everydayHabits, randomHabits } from './habits.ts'
import { assertIdleReturn } from './idle-return.ts'
import { answerOnMacs, differencesOf, fullestOf, saveOnMacs } from './macs.ts'
import type { Musician, MusicianOptions } from './musician.ts'
import { SampleFiles } from './sample-files.ts'
import { assertNoDifferences } from './same-sets.ts'
import { SONG_ACTS } from './song-acts.ts'
import { Troubles, bigSample, troublesOf } from './troubles.ts'
import type { Trouble } from './troubles.ts'
import { UNWARPED_ACTS } from './unwarped-acts.ts'

const NAMES = ['ann', 'ben', 'cat', 'dan']
const NEED_THE_APP = new Set(['undo', 'flip'])
const LATE_ROUNDS = 4
const LATE_BEAT = 8000
const OWN = 'Own '
const LACKED = PLUGINS[1]!
export const EVERY_WORKER: MusicianOptions = {
  render: true,
  session: { watchdog: {}, content: {}, shares: {}, lend: { enabled: true }, setName: {} },
}

export interface EveningOptions {
  seed: number
  /** For each person. */
  actions?: number
  /** Themes or single actions by name; all unless given. */
  only?: readonly string[]
  /** People also go away and come back, and decide the conflicts of that. */
  away?: boolean
  /**
   * Everyone runs what the app runs, and also changes settings that only the watchdog carries. In
   * every fourth evening somebody lacks a plug-in.
   */
  everyWorker?: boolean
  /** The drives with people's storage folders come and go. */
  drives?: boolean
  /** People delete, rename and edit the samples that they play, or take them along. */
  files?: boolean
  /** People also change any property of anything. */
  settings?: boolean
  /** Their laptops sleep for a while, and wake up in another network or with another time. */
  laptops?: boolean
  /** What goes wrong around them; with `true` the seed chooses. */
  troubles?: boolean | readonly Trouble[]
  /** They work on what Live or a collaborator changes at that moment. */
  byHand?: boolean
  /** People work an hour into the song, where they also move clips by thousandths of a beat. */
  late?: boolean
  /** They also do what else musicians do each week or month. */
  everyday?: boolean
  /** The places of those who have a Mac. */
  macs?: readonly number[]
}

/** A track that nobody else touches: every clip drawn on it must reach every Set. */
class OwnWork {
  readonly clips: string[] = []
  private readonly musician: Musician

  constructor(musician: Musician) {
    this.musician = musician
  }

  async begin(): Promise<void> {
    const { live, name, session } = this.musician
    await this.musician.do.addTracks({
      name: OWN + name,
      index: live.set.tree.order('tracks').length,
    })
    await this.musician.computer.clock.runAsync('2 s')
    session.undo.clear()
  }

  async draw(): Promise<void> {
    const { live, name: who } = this.musician
    const track = [...live.set.tree.all()].find(({ props }) => props.name === OWN + who)
    if (!track) return
    const start = 8 * this.clips.length
    const name = `${who} at ${start}`
    await live.do.addClips({
      track: track.id,
      props: { view: 'arrangement', start, length: 4, name },
      notes: [{ pitch: 60 }],
    })
    this.clips.push(name)
  }
}

export async function runRandomBand({
  seed,
  actions = 30,
  only,
  away,
  everyWorker = false,
  drives = false,
  files = false,
  settings = false,
  troubles = false,
  byHand = false,
  late = false,
  laptops = false,
  everyday = false,
  macs = [],
}: EveningOptions): Promise<void> {
  const kinds = new Set(troubles === true ? troublesOf(seed) : troubles || [])
  away ||= kinds.has('away')
  drives ||= kinds.has('drives')
  laptops ||= kinds.has('laptops')
  /** Or the evening would be over before anything goes wrong. */
  const slowly = kinds.size > 0
  const names = NAMES.slice(0, 2 + (seed % 3))
  // Mostly a small Set: it is quicker, and people get in each other's way more often.
  const song = seed % 10 === 0 ? { demo: true } : { fill: { tracks: 3, clips: 6, notes: 18 } }
  /** Live opens with it, and some songs begin with it. */
  const template = { fill: { tracks: 3, clips: seed % 2, notes: 4 } }
  const lacking = everyWorker && seed % 4 === 3 ? names.at(-1) : undefined
  const people = names.map((name, place) => {
    const plugins = PLUGINS.filter((plugin) => name !== lacking || plugin !== LACKED)
    const habits = { ...randomHabits(seed, place), ...(everyday && everydayHabits(seed, place)) }
    const begun = place === 0 && !(everyday && seed % 5 === 1) ? song : everyday && template
    const live = { ...begun, habits, plugins }
    // On Windows a held file is refused in another way.
    const platform = kinds.has('held') && place % 2 === 1 ? 'win32' : 'linux'
    const drive = drives || kinds.has('full')
    return [name, { live, platform, drive, ...(everyWorker && EVERY_WORKER) }]
  })
  const group = await band(null, {
    seed,
    people: Object.fromEntries(people),
    onDisk: everyWorker,
    macs,
  })
  const { clock, musicians, logged } = group
  const fullest = fullestOf(musicians)
  const unlike = (one: Musician): string[] => {
    const isLacked = [one, fullest].some(({ name }) => name === lacking)
    return differencesOf(fullest, one, isLacked ? { lackedPlugin: LACKED } : {})
  }
  const sampleFiles = files ? new SampleFiles(group) : undefined
  const absences = away ? new Absences(group) : undefined
  const trouble = new Troubles(group, kinds)
  const stopAnswering = answerOnMacs(group)
  try {
    const own = musicians.map((musician) => new OwnWork(musician))
    for (const work of own) await work.begin()
    await absences?.begin()
    const crossings = byHand ? byHandActions(musicians) : undefined
    const chosen = chooseActions({
      only,
      everyWorker,
      settings,
      everyday,
      kinds,
      crossings,
      sampleFiles,
    })
    const spells = trouble.begin(seed)
    await clock.finish(
      Promise.all(
        musicians.map((one, i) =>
          work(group, one, own[i]!, chosen, { actions, late, laptops, drives, slowly }, absences),
        ),
      ),
      laptops ? '100 h' : '2 h',
    )
    trouble.end()
    await clock.finish(spells)
    await stopEverything(group)
    // Nothing new happens from here on, though whoever lacks a plug-in works on without a pause.
    for (const { computer } of musicians) computer.texts.news()
    const busy = musicians.find(({ name }) => name === lacking)
    busy?.live.inputTracker.hold()
    if (everyWorker || slowly) await clock.runAsync('8 min')
    busy?.live.inputTracker.release()
    await group.settle(60)
    assertToldOnce(group)
    await removeUnsharedClips(group)
    // What somebody edited in place reaches a Live that lacks the sample only when it has that again.
    if (sampleFiles?.hasEdited) await sampleFiles.openSetsAnew()
    await assertIdleReturn(group, musicians[seed % musicians.length]!)
    const hadRecords = musicians.some(hasOpenRecord)
    await decideConflicts(group)
    await waitOutThawLimit(group)
    await addScenesForMoves(group)
    await sampleFiles?.openSetsAnew()
    // What an open record kept the watchdog from healing takes another pass of it. So does what it had
    // healed after the save that somebody returned with.
    const isForWatchdog = (difference: string): boolean =>
      hadRecords || difference.includes(' hidden setting: ')
    if (everyWorker && musicians.some((one) => unlike(one).some(isForWatchdog))) {
      await clock.runAsync('8 min')
      await waitOutHealLimit(group)
    }
    if (everyWorker || drives) await decideLateConflicts(group)
    await saveOnMacs(group)
    await assertFilesDelivered(group)
    await thawIncompleteTracks(group)
    for (const one of musicians) assertNoDifferences(fullest, one, unlike(one))
    assertOwnWork(own, musicians[0]!, absences)
    absences?.assertNothingLost()
    deepEqual(
      logged.filter(({ level }) => level === 'error'),
      [],
    )
  } catch (error) {
    const wrong = slowly ? ` with trouble: ${[...kinds].join(', ')}` : ''
    throw new Error(`the evening of seed ${seed} went wrong${wrong}`, { cause: error })
  } finally {
    stopAnswering()
    trouble.stop()
    absences?.stop()
    await group.close()
  }
}

type Themes = [name: string, action: Action][][]

/** A theme is listed as often as its weight says. */
function chooseActions({
  only,
  everyWorker,
  settings,
  everyday,
  kinds,
  crossings,
  sampleFiles,
}: {
  only: readonly string[] | undefined
  everyWorker: boolean
  settings: boolean
  everyday: boolean
  kinds: ReadonlySet<Trouble>
  crossings: Record<string, Action> | undefined
  sampleFiles: SampleFiles | undefined
}): Themes {
  const themes: typeof ACTIONS = {
    ...ACTIONS,
    ...(kinds.has('line') && { samples: [1, { bigSample }] }),
    // What travels as files is what a disk can keep from travelling.
    ...((kinds.has('held') || kinds.has('full')) && { contents: [12, ACTIONS.contents![1]] }),
    ...(everyWorker && { drift: [1, { drift }] }),
    ...(settings && { settings: [8, { setting }] }),
    ...(everyday && {
      clipActs: [6, CLIP_ACTS],
      deviceActs: [6, DEVICE_ACTS],
      songActs: [4, SONG_ACTS],
      controllerActs: [4, CONTROLLER_ACTS],
      unwarpedActs: [3, UNWARPED_ACTS],
    }),
    ...(crossings && { byHand: [8, crossings] }),
    ...(sampleFiles && { files: [4, { files: (turn) => sampleFiles.happen(turn) }] }),
  }
  return Object.entries(themes).flatMap(([theme, [weight, rows]]) => {
    const wanted = Object.entries(rows).filter(
      ([name]) => !only || only.includes(theme) || only.includes(name),
    )
    return wanted.length > 0 ? Array.from({ length: weight }, () => wanted) : []
  })
}

/** Everyone is connected, no Live plays, and every drive is there. */
export async function stopEverything({ clock, musicians }: Band): Promise<void> {
  await clock.until(() => musicians.every(({ session }) => session.client.status === 'synced'))
  // A start that was followed late leaves a Live playing, and a playing Live freezes no track.
  do {
    await clock.runAsync('10 s')
    for (const musician of musicians) await musician.do.stop()
    await clock.runAsync('2 s')
  } while (musicians.some(({ live }) => live.set.ui.playing))
  for (const { drive } of musicians) {
    drive?.setPlugged(true)
    if (drive) await clock.finish(drive.findMissingFiles())
  }
}

/** Nobody was told the same thing again and again. */
export function assertToldOnce({ musicians }: Band): void {
  for (const { name, computer } of musicians)
    deepEqual(computer.texts.repeated, [], `${name} has read that too often`)
}

/** Each clip that someone drew on their own track is in the Set, once. */
function assertOwnWork(
  own: readonly OwnWork[],
  { live }: Musician,
  absences: Absences | undefined,
): void {
  const drawn = own.flatMap(({ clips }) => clips)
  const names = [...live.set.tree.all()].map(({ props }) => props.name)
  const lost = drawn.filter((name) => !names.includes(name) && !absences?.isAccountedFor(name))
  deepEqual(lost, [], 'own work is gone')
  const doubled = drawn.filter((name) => names.indexOf(name) < names.lastIndexOf(name))
  deepEqual(doubled, [], 'own work is doubled')
}

/** The relay has every file that the document names, or somebody was told about its node. */
async function assertFilesDelivered({ musicians, clock }: Band): Promise<void> {
  const { client, files } = musicians[0]!.session
  const lackedUntold = (): Promise<string[]> => {
    const told = new Set(musicians.flatMap(({ problems }) => problems.map(({ nodeId }) => nodeId)))
    const named = [...client.doc.all()]
      .filter(({ id }) => !told.has(id))
      .flatMap(({ props }) => Object.values(props).flat())
      .flatMap((value) => (isFileRef(value) && !('data' in value) ? [value.sha256] : []))
    return clock.finish(files!.missing(named))
  }
  if ((await lackedUntold()).length === 0) return
  // A download tells of a file that doesn't come only when it gives up.
  await clock.runAsync('10 min')
  deepEqual(await lackedUntold(), [], 'the relay lacks files')
}

/**
 * A track isn't frozen while it lacks a clip, and a file that nobody has any more never comes. They
 * were told of it: whoever still has the track frozen unfreezes it.
 */
async function thawIncompleteTracks({ musicians, settle }: Band): Promise<void> {
  const problems = musicians.flatMap((one) => one.problems)
  const lacked = problems.flatMap(({ code, nodeId }) => (code === 'file' && nodeId) || [])
  for (const { live, session, do: hand } of musicians) {
    const { ids } = session.sync
    for (const clip of lacked) {
      const { type, parent } = session.client.doc.get(clip) ?? {}
      if (type !== 'clip' || !parent || live.set.tree.has(ids.toLive(clip))) continue
      const id = ids.toLive(parent)
      if (live.set.tree.get(id)?.props.frozen !== true) continue
      await hand.freeze({ id, on: false })
      await settle()
    }
  }
}

/** Until nobody hears a version of their own. */
export async function decideConflicts({ musicians, random, settle }: Band): Promise<void> {
  for (const { session } of musicians) {
    for (const side of [random.pick(['mine', 'theirs'] as const), 'theirs'] as const)
      session.sync.conflicts.keep(side, 'all')
    await settle(3)
  }
  await settle(30)
}

const hasOpenRecord = ({ session }: Musician): boolean =>
  session.sync.conflicts.list().some(({ status }) => status === 'open')

/** A decision frees what the watchdog or a folder pass left alone, which may open further records. */
async function decideLateConflicts(group: Band): Promise<void> {
  for (let round = 0; group.musicians.some(hasOpenRecord); round++) {
    if (round === LATE_ROUNDS) throw new Error('conflict records keep opening')
    await decideConflicts(group)
  }
}

/** They close the lid, and go on in another network or with another time. */
async function closeLid({ random, clock }: Band, { computer }: Musician): Promise<void> {
  if (random.chance(0.7)) {
    computer.sleep()
    await pause(clock, random.pick([3000, 20_000, 90_000, 900_000, HOUR_MS]))
    computer.wake({ elsewhere: random.chance(0.5) })
  }
  if (random.chance(0.5)) {
    const hours = random.pick([-9, -1, -0.1, 0.1, 1, 9])
    computer.log.debug('sets the clock', { hours })
    computer.clock.setWall(computer.clock.now() + hours * HOUR_MS)
  }
  await pause(clock, random.pick([0, 30, 2000]))
}

async function work(
  group: Band,
  musician: Musician,
  own: OwnWork,
  themes: Themes,
  {
    actions,
    late,
    laptops,
    drives,
    slowly,
  }: Required<Pick<EveningOptions, 'actions' | 'late' | 'laptops' | 'drives'>> & {
    slowly: boolean
  },
  absences: Absences | undefined,
): Promise<void> {
  const { clock, random } = group
  const afterwards: Promise<unknown>[] = []
  const later: Turn['later'] = (ms, run) =>
    void afterwards.push(pause(musician.computer.clock, ms).then(() => unlessRefused(run)))
  const undoes = random.chance(0.5)
  const reserved = (id: string): boolean =>
    JSON.stringify(musician.live.set.tree.get(id)?.props.name)?.startsWith(`"${OWN}`) ?? false
  const any = (): Turn['any'] => picker(musician.live, random, reserved)
  const act = async (): Promise<void> => {
    for (const { computer } of group.musicians) computer.texts.news()
    const [name, action] = random.pick(random.pick(themes))
    // Undo could take back own work, so a person does one or the other.
    if (!undoes && (name === 'undo' || random.chance(0.1))) return unlessRefused(() => own.draw())
    if (!musician.inSession && NEED_THE_APP.has(name)) return
    musician.computer.log.debug('does', { action: name })
    const beat = late ? LATE_BEAT + 4 * random.int(4) + random.int(4) / 200 : random.int(32)
    const run = (): Promise<void> =>
      unlessRefused(() =>
        action({ musician, hand: musician.live.do, random, any: any(), beat, later }),
      )
    await (absences ? absences.byHand(musician, run) : run())
  }
  for (let done = 0; done < actions; done++) {
    await pause(clock, random.pick(slowly ? [0, 300, 3000, 30_000] : [0, 30, 300, 3000]))
    if (laptops && random.chance(0.1)) await closeLid(group, musician)
    if (drives && random.chance(0.2)) musician.drive!.setPlugged(!musician.drive!.plugged)
    if (absences && random.chance(0.25)) await absences.happen(musician, act, any)
    else await act()
  }
  await Promise.all(afterwards)
}
