// People arrange a song together: whole stretches are moved, inserted and deleted while others split, trim,
// record and write notes in them, and some work on it at home for a day. Afterwards all Sets are equal, every
// note is in the clip into which it was written, and every take is there.
import { deepEqual } from 'node:assert/strict'
import { existsSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { pause } from '@vantoro/core'
import { picker, unlessRefused } from './actions.ts'
import type { Action, Turn } from './actions.ts'
import { band, liveFarApart, waitOutThawLimit } from './band.ts'
import type { Band } from './band.ts'
import { ClipSettings } from './clip-settings.ts'
import { singOverSong } from './long-take.ts'
import { assertSameSongs, saveOnMacs } from './macs.ts'
import type { Musician } from './musician.ts'
import { playParts } from './played-parts.ts'
import { EVERY_WORKER, decideConflicts, stopEverything } from './random-band.ts'

/** Sooner than that, nobody draws where they see a clip. */
export const JUST_MS = 160
/** From one thing that somebody does to the next. */
export const REACH_MS = 300
const PACES = [0, 0, 30, 100, 300, 1000, 3000]
const BAR = 4
const CLIP_BARS = 2
const CLIPS = 8
/** Takes are recorded behind everything that is deleted or cut. */
const TAKES_AT = 400
/** Beats between the takes of people who record at once. */
const APART = 64
const SONG_BARS = (CLIPS + 4) * CLIP_BARS

/** What is drawn there has the pitch of the clip above it. */
const MARKED = 'mixer:volume'

const midi = ({ kind }: Record<string, unknown>): boolean => kind === 'midi'
const isVoice = ({ name }: Record<string, unknown>): boolean => name === 'Voice'
/** Marks a clip with notes of several others. It may have the name that somebody gave one of those meanwhile. */
const JOINED = { velocityAmount: 1 }
/** Of a clip that was there from the start, which gave all of its notes their pitch. */
const pitchOf = ({ name, velocityAmount }: Record<string, unknown>): number | undefined =>
  typeof name === 'string' && name.startsWith('Part ') && velocityAmount !== JOINED.velocityAmount
    ? parseInt(name.slice(5))
    : undefined

/** So that several people have their hands on one clip. */
const isLastPart = (props: Record<string, unknown>): boolean => pitchOf(props) === 40 + CLIPS - 1

export const ARRANGING: Record<string, Action> = {
  insertTime: ({ hand, beat, random }) =>
    hand.insertTime({ at: beat, length: BAR * (1 + random.int(2)) }),
  deleteTime: ({ hand, beat }) => hand.deleteTime({ at: beat, length: BAR }),
  duplicateTime: ({ hand, beat }) => hand.duplicateTime({ at: beat, length: 2 * BAR }),
  moveTime: ({ hand, beat, random }) =>
    hand.moveTime({ at: beat, length: 4 * BAR, by: BAR * random.pick([-1, 1, 2, 6]) }),
  duplicate: ({ hand, any }) => hand.duplicate({ id: any('clip', midi) }),
  split: ({ musician: { live }, hand, any, random }) => {
    const clip = any('clip', midi)
    const { start } = live.set.tree.get(clip)?.props ?? {}
    return hand.split({ clip, at: Number(start) + 1 + random.int(BAR) })
  },
  crop: ({ musician: { live }, hand, any, random }) => {
    const clip = any('clip', midi)
    const { start } = live.set.tree.get(clip)?.props ?? {}
    return hand.crop({ clip, at: Number(start) + random.int(2), length: 2 + random.int(BAR) })
  },
  consolidate: ({ hand, any, beat }) =>
    hand.consolidate({ track: any('track', midi), at: beat, length: 2 * BAR, props: JOINED }),
  erase: ({ hand, any }) => hand.erase({ id: any('clip', midi) }),
  write: ({ musician: { live }, hand, any, random }) => {
    const clip = any('clip', (props) => pitchOf(props) !== undefined)
    const pitch = pitchOf(live.set.tree.get(clip)?.props ?? {})!
    return hand.notes({
      clip,
      add: [{ props: { pitch, start: random.int(32) / 4, duration: 0.2 } }],
    })
  },
  draw: ({ hand, any, beat, random }) =>
    hand.draw({
      id: any('track'),
      target: 'mixer:pan',
      points: [
        [beat, random()],
        [beat + 2, random()],
      ],
    }),
  drawInClip: ({ hand, any, random }) =>
    hand.draw({
      id: any('clip', midi),
      target: 'mixer:volume',
      points: [[random.int(8), random()]],
    }),
  mark: async ({ musician: { live, computer }, hand, any, random }) => {
    // Automation belongs to what is heard, and not to a clip in a take lane.
    const id = any('clip', (props) => pitchOf(props) !== undefined && !props.take)
    const startNow = (): unknown => live.set.tree.get(id)?.props.start
    // Nobody draws at a clip that is just moving.
    for (let start; start !== startNow(); await pause(computer.clock, JUST_MS)) start = startNow()
    const { parent, props } = live.set.get(id)
    const beat = Number(props.start) + random() * Number(props.length)
    const before = live.set.tree.lane(parent!, MARKED)?.points ?? []
    const points = [...before, [beat, pitchOf(props)! / 100]].sort(([a], [b]) => a! - b!)
    await hand.draw({ id: parent!, target: MARKED, points })
  },
  locator: ({ hand, beat }) => hand.add({ type: 'locator', props: { time: beat } }),
  freeze: ({ hand, any, random }) => hand.freeze({ id: any('track'), on: random.chance(0.5) }),
  flatten: ({ hand, any }) =>
    hand.flatten({ id: any('track', ({ kind, frozen }) => kind === 'midi' && frozen === true) }),
  colour: ({ hand, any, random }) =>
    hand.set({ id: any('clip', isLastPart), props: { color: random.int(60) } }),
  volume: ({ hand, any, random }) => hand.set({ id: any('track'), props: { volume: random() } }),
}

/** None of these puts a clip where the automation of another one is. */
const IN_PLACE = ['split', 'write', 'mark', 'mark', 'colour']
const MOVES_TIME = ['insertTime', 'deleteTime']

/** Others move time before they have what they removed back. */
const removeAndUndo = async (
  { musician, hand, any, random }: Turn,
  undo: () => Promise<void>,
): Promise<void> => {
  const id = any('clip', (props) => pitchOf(props) !== undefined)
  const { parent } = musician.live.set.get(id)
  if (!musician.inSession) return
  await (random.chance(0.5)
    ? hand.erase({ id })
    : hand.draw({ id: parent!, target: MARKED, points: [] }))
  await pause(musician.computer.clock, 1000 + random.int(9000))
  await undo()
}

const sizeOf = ({ _path }: Record<string, unknown>): number =>
  typeof _path === 'string' && existsSync(_path) ? statSync(_path).size : 0

/** Each take is a file of its own size, so that it is found again in every Set. */
class Takes {
  private begun = 0
  /** By size: how many beats each is long. */
  private readonly lengths = new Map<number, number>()

  async record(
    { live, computer: { clock } }: Musician,
    track: string,
    place: number,
    meanwhile: () => Promise<void>,
  ): Promise<void> {
    const seconds = 2 + this.begun++ / 100
    const freePlace = (): number => {
      const ends = [...live.set.tree.all()].map(
        ({ props }) => Number(props.start) + Number(props.length),
      )
      return Math.max(TAKES_AT, ...ends.filter(Number.isFinite)) + APART * (1 + place)
    }
    // A busy Live may show another's take there before it plays: nobody records over that.
    for (let at; at !== freePlace(); await live.do.play({ at })) at = freePlace()
    const clip = await live.do.record({ track })
    await Promise.all([pause(clock, seconds * 1000), meanwhile()])
    await live.do.finishTake({ clip, seconds })
    await live.do.stop()
    const { props } = live.set.get(clip)
    this.lengths.set(sizeOf(props), Number(props.length))
  }

  assertThere({ name, live }: Musician): void {
    const there = new Map<number, number>()
    for (const { props } of live.set.tree.all())
      there.set(sizeOf(props), (there.get(sizeOf(props)) ?? 0) + Number(props.length))
    const isShort = ([size, length]: [number, number]): boolean =>
      (there.get(size) ?? 0) < length - 0.01
    deepEqual([...this.lengths].filter(isShort), [], `${name} lacks takes, or parts of them`)
  }
}

/** Their line breaks for a while, or their app ends at once and is started again. */
async function breakOff({ random, clock }: Band, musician: Musician): Promise<void> {
  await pause(clock, random.int(1500))
  const { network } = musician.computer
  const away = random.pick([300, 2000, 8000])
  if (random.chance(0.5)) {
    network.cut()
    clock.after(away, () => network.restore())
    return
  }
  await musician.kill()
  await pause(clock, away)
  await musician.join()
}

/** They work on the saved Set without the app, mostly in a Live that was started again. */
async function workAtHome(
  { random, clock }: Band,
  musician: Musician,
  leaving: Set<Musician>,
  act: () => Promise<void>,
) {
  // Nobody goes as soon as they have come.
  await pause(clock, 3000)
  leaving.add(musician)
  await musician.do.save({})
  await musician.leave()
  leaving.delete(musician)
  if (random.chance(0.5)) await musician.restartLive()
  for (let edits = 1 + random.int(6); edits > 0; edits--) {
    await pause(clock, random.pick([300, 3000]))
    await act()
  }
  await musician.do.save({})
  if (random.chance(0.7)) await musician.restartLive()
  await musician.join()
}

/** What was flattened while others worked in its track may stay in one Live alone. Its person was told so. */
async function removeUnsharedAudio(
  { musicians, settle }: Band,
  settings: ClipSettings,
): Promise<void> {
  for (const musician of musicians) {
    const { live, session, problems, do: hand } = musician
    const { client, sync } = session
    const told = new Set(
      problems.flatMap(({ code, nodeId }) => (code === 'kind_mismatch' && nodeId) || []),
    )
    const kindHere = (track: string | null): unknown => live.set.tree.get(track ?? '')?.props.kind
    for (const { id, type, parent } of Array.from(live.set.tree.all())) {
      const track = client.doc.get(sync.ids.toDoc(parent ?? ''))
      const isTold =
        told.has(sync.ids.toDoc(id)) || (type === 'clip' && track?.props.kind !== kindHere(parent))
      if ((type === 'clip' || type === 'device') && isTold && !client.doc.has(sync.ids.toDoc(id)))
        await unlessRefused(() => settings.by(musician, 'erase', () => hand.erase({ id })))
    }
  }
  await settle()
}

function assertNotesInPlace({ live: { set } }: Musician): void {
  const strays = [...set.tree.all()].flatMap(({ id, type, props }) => {
    const pitch = type === 'clip' ? pitchOf(props) : undefined
    if (pitch === undefined) return []
    const notes = set.tree.children(id, 'note').filter((note) => note.props.pitch !== pitch)
    return notes.map((note) => JSON.stringify([props.name, props.start, note.props.pitch]))
  })
  deepEqual(strays, [], 'notes are in other clips than those into which they were written')
}

function assertMarksInPlace({ live: { set } }: Musician): void {
  const strays = set.tree.order('tracks').flatMap((track) => {
    const clips = set.tree.children(track, 'clip').filter(({ props }) => !props.take)
    return (set.tree.lane(track, MARKED)?.points ?? []).flatMap(([beat, value]) => {
      const above = clips.find(
        ({ props: { start, length } }) =>
          Number(start) <= beat! && beat! < Number(start) + Number(length),
      )
      const pitch = above && pitchOf(above.props)
      const isStray = pitch !== undefined && Math.abs(pitch / 100 - value!) > 0.001
      return isStray ? JSON.stringify([beat, value, above!.props.name, above!.props.start]) : []
    })
  })
  deepEqual(strays, [], 'automation is under other clips than those under which it was drawn')
}

export async function runRandomArranging(
  seed: number,
  macs: readonly number[] = [],
  actions = 25,
): Promise<void> {
  const names = ['ann', 'ben', 'cat'].slice(0, 2 + (seed % 2))
  /** Everyone runs all that the app runs. */
  const isWhole = seed % 5 === 0
  /** Whether a real script tells of automation before the clips or after them isn't known. */
  const lanesDelayMs = seed % 4 === 0 ? 80 : 0
  /** Some people's Lives are busy, and show up to a second later what others do. */
  const busyTicks = seed % 7 === 0 ? [0, 40, 14] : [0, 0, 0]
  const people = names.map((name, place) => {
    const live = {
      lanesDelayMs,
      slowApplyTicks: busyTicks[place]!,
      ...(place === 0 && { tracks: 2 }),
    }
    return [name, { live, ...(isWhole && EVERY_WORKER) }]
  })
  const group = await band(null, { seed, people: Object.fromEntries(people), macs })
  const { clock, random, musicians, settle, logged } = group
  const [ann] = musicians
  const hasDaysOff = seed % 4 > 1
  const takes = new Takes()
  const hasMacs = macs.length > 0
  const settings = new ClipSettings(seed, { envelopes: !hasMacs })
  /** They have saved their Set, and touch it no more. */
  const leaving = new Set<Musician>()
  /** One of them moves time, or both, and whatever anybody has drawn must go with the clips. */
  const isInPlace = seed % 3 === 0
  /** Most of that time is taken back. */
  const isUndecided = seed % 5 === 3
  const endsWithSinging = seed % 3 === 2
  const endsWithKeys = seed % 3 === 1
  const done: string[] = []
  /** Who does something just as another one arranges: once for each such thing. */
  const atWork: Musician[] = []
  const besides = async (other: Musician, act: () => Promise<void>): Promise<void> => {
    atWork.push(other)
    await act()
    clock.after(REACH_MS, () => atWork.splice(atWork.indexOf(other), 1))
  }
  /** Nobody does two things at once. */
  const untilFree = async (musician: Musician): Promise<void> => {
    while (atWork.includes(musician)) await pause(clock, JUST_MS)
  }

  const arrange = async (musician: Musician, place: number): Promise<void> => {
    const movesTime = isInPlace && (seed % 2 === 0 || place === 1)
    const undoes = !movesTime && random.chance(0.5)
    // Seldom, or the next removal hides what the last Undo has put in the wrong place.
    const more = movesTime ? MOVES_TIME : undoes ? [...IN_PLACE, 'remove'] : []
    const inPlace = [...IN_PLACE, ...more]
    const choice = isInPlace ? inPlace : Object.keys(ARRANGING)
    const undo = async (): Promise<void> => {
      await untilFree(musician)
      await settings.undo(musician)
    }
    const act = async (): Promise<void> => {
      const any = picker(musician.live, random, () => false)
      const isTake = !undoes && random.chance(0.1)
      const name = random.pick(choice)
      done.push(`${musician.name}: ${isTake ? 'take' : name}`)
      musician.computer.log.debug('does', { action: isTake ? 'take' : name })
      const beat = BAR * random.int(SONG_BARS)
      const turn = { musician, hand: musician.live.do, random, any, beat, later: () => {} }
      const other = musicians[(place + 1) % musicians.length]!
      const areHere = other.inSession && musician.inSession && !leaving.has(other)
      if (!isTake && areHere) await besides(other, () => settings.change(other, beat))
      const meanwhile = async (): Promise<void> => {
        if (!isInPlace && musician.inSession && random.chance(0.3)) await breakOff(group, musician)
      }
      await untilFree(musician)
      await unlessRefused(() =>
        isTake
          ? takes.record(musician, any('track', isVoice), place, meanwhile)
          : settings.by(musician, name, () =>
              (ARRANGING[name] ?? ((one: Turn) => removeAndUndo(one, undo)))(turn),
            ),
      )
      const hasMovedTime = isInPlace && MOVES_TIME.includes(name)
      // Others draw just as their Lives show that.
      if (hasMovedTime && !isTake && other.inSession && musician.inSession) {
        await pause(clock, random.int(500))
        const anyOther = picker(other.live, random, () => false)
        const theirs = { ...turn, musician: other, hand: other.live.do, any: anyOther }
        done.push(`${other.name}: mark`)
        await besides(other, () => unlessRefused(() => ARRANGING.mark!(theirs)))
      }
      if (hasMovedTime && !isTake && isUndecided && musician.inSession && random.chance(0.7)) {
        await pause(clock, 1000 + random.int(9000))
        done.push(`${musician.name}: undo`)
        await undo()
      }
      // Whoever moves time hears the song before they go on arranging.
      if (hasMovedTime)
        for (let second = 0; second < 5; second++) {
          await pause(clock, 1000)
          await unlessRefused(() => settings.by(musician, 'colour', () => ARRANGING.colour!(turn)))
        }
    }
    for (let count = 0; count < actions; count++) {
      await pause(clock, random.pick(PACES))
      if (hasDaysOff && random.chance(0.08)) {
        done.push(`${musician.name}: at home`)
        await workAtHome(group, musician, leaving, act)
      } else if (undoes && random.chance(0.15)) {
        done.push(`${musician.name}: undo`)
        await undo()
      } else await act()
    }
  }

  try {
    for (const { computer, do: hand } of musicians)
      await hand.save({ path: join(computer.homeDir, 'Song.als') })
    const tracks = [...ann!.live.set.tree.order('tracks')]
    await ann!.do.addTracks({ kind: 'audio', name: 'Voice' })
    for (const track of tracks) await ann!.do.load({ track, device: 'Operator' })
    for (const [line, track] of tracks.entries())
      for (let part = 0; part < CLIPS; part++) {
        const pitch = 40 + line * CLIPS + part
        const props = {
          start: part * CLIP_BARS * BAR,
          length: CLIP_BARS * BAR,
          name: `Part ${pitch}`,
        }
        const notes = [1, 5].map((start) => ({ pitch, start, duration: 1 }))
        await ann!.do.addClips({ track, props: { view: 'arrangement', ...props }, notes })
      }
    await settle()
    ann!.session.undo.clear()
    liveFarApart(group)
    await clock.finish(Promise.all(musicians.map(arrange)), '2 h')
    await stopEverything(group)
    if (isWhole) await clock.runAsync('8 min')
    await settle(60)
    await decideConflicts(group)
    await waitOutThawLimit(group)
    await removeUnsharedAudio(group, settings)
    await saveOnMacs(group)
    assertSameSongs(...musicians)
    // What somebody decides about a clip parts it from its automation.
    const isDecided = logged.some(({ fields }) => Number(fields?.conflicts) > 0)
    for (const musician of musicians) {
      assertNotesInPlace(musician)
      if (isInPlace && !isDecided && !hasMacs) assertMarksInPlace(musician)
      takes.assertThere(musician)
      if (!isDecided) settings.assertThere(musician)
    }
    if (endsWithSinging && !hasMacs) await singOverSong(group)
    if (endsWithKeys && !hasMacs) await playParts(group)
    deepEqual(
      logged.filter(({ level }) => level === 'error'),
      [],
    )
  } catch (error) {
    const last = done.slice(-15).join(', ')
    throw new Error(`the arranging of seed ${seed} went wrong (${last})`, { cause: error })
  } finally {
    await group.close()
  }
}
