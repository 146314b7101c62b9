// People arrange one place of a small song within half a second, or one of them does so at home. Each round begins
// with the same song and is judged by itself: only what somebody removed is gone, and only what they copied is doubled.
import { deepEqual } from 'node:assert/strict'
import { join } from 'node:path'
import { pause } from '@vantoro/core'
import { picker, unlessRefused } from './actions.ts'
import type { Action, Turn } from './actions.ts'
import { band, liveFarApart } from './band.ts'
import type { Band } from './band.ts'
import type { Musician } from './musician.ts'
import * as song from './numbered-song.ts'
import { ARRANGING, JUST_MS } from './random-arranging.ts'
import { decideConflicts } from './random-band.ts'
import { assertSameSets, differences } from './same-sets.ts'

const TOGETHER_MS = 500
/** What others do sooner than that may have reached the Live of somebody who goes home. */
const GONE_MS = 6000
/** Sounds at the start and in the middle of a clip that has others around it. */
const PLACES = [4100, 4140, 4200, 4240]

/** One of those that a clip at their place plays. */
function anySound({ musician, any, random }: Turn, test?: Parameters<Turn['any']>[1]) {
  const clip = any('clip', test)
  const track = musician.live.set.get(clip).parent!
  const sounds = song.soundsOf(musician, track).filter((sound) => sound.clip === clip)
  return { track, ...random.pick(sounds) }
}

const ACTS: Record<string, Action> = {
  insertTime: ARRANGING.insertTime!,
  deleteTime: ARRANGING.deleteTime!,
  duplicateTime: ARRANGING.duplicateTime!,
  moveTime: ARRANGING.moveTime!,
  duplicate: ARRANGING.duplicate!,
  split: ARRANGING.split!,
  crop: ARRANGING.crop!,
  consolidate: ARRANGING.consolidate!,
  erase: ARRANGING.erase!,
  drag: ({ hand, any, beat, random }) =>
    hand.set({ id: any('clip'), props: { start: beat + random.int(9) } }),
  /** Over whatever lies there. */
  draw: ({ musician, hand, beat, random }) => {
    const [track] = musician.live.set.tree.order('tracks')
    const [part, start] = [60 + random.int(30), beat + random.int(5)]
    const props = { view: 'arrangement', start, length: 4, name: `${part}` }
    return hand.addClips({ track: track!, props, notes: song.notesOf(part).slice(0, 4) })
  },
  write: (turn) => {
    const { clip, number } = anySound(turn, ({ kind }) => kind === 'midi')
    const props = song.noteOf(song.firstOfBeat(number) + 1 + turn.random.int(9))
    return turn.hand.notes({ clip, add: [{ props }] })
  },
  mark: (turn) => {
    const { track, beat, number } = anySound(turn, ({ take }) => !take)
    const lane = turn.musician.live.set.tree.lane(track, song.LANE)?.points ?? []
    const points = [...lane.filter(([at]) => at !== beat), [beat, song.valueOf(number)]]
    return turn.hand.draw({
      id: track,
      target: song.LANE,
      points: points.sort(([a], [b]) => a! - b!),
    })
  },
}

interface Act {
  by: Musician
  /** What was in their own Live just before and after it. */
  before: string[]
  after: string[]
}

/** Two or three acts at one place. */
class Round {
  /** For whoever reads of a round that went wrong. */
  readonly done: string[] = []
  private readonly group: Band
  private readonly before: string[]
  /** The sound at which people work, wherever others move it. */
  private readonly place: number
  private readonly acts: Act[] = []

  constructor(group: Band) {
    this.group = group
    this.before = song.contentsOf(group.musicians[0]!)
    this.place = group.random.pick(PLACES)
    for (const musician of group.musicians) {
      musician.problems.length = musician.live.record.length = 0
      musician.takesMoved = 0
    }
  }

  async play(): Promise<void> {
    const { musicians, random, clock } = this.group
    const atHome = random.chance(0.3) ? random.pick(musicians) : undefined
    if (atHome) {
      this.done.push(`${atHome.name} is at home`)
      await atHome.do.save({})
      await atHome.leave()
      await atHome.restartLive()
      await pause(clock, GONE_MS)
    }
    const people = random.shuffle(musicians)
    const acts = Array.from({ length: 2 + random.int(2) }, async (_, turn) => {
      const ms = random.int(TOGETHER_MS)
      await pause(clock, ms)
      await this.act(people[turn % people.length]!, ms)
    })
    await Promise.all(acts)
    if (atHome) {
      await atHome.do.save({})
      await atHome.restartLive()
      await atHome.join()
    }
  }

  private async act(by: Musician, ms: number): Promise<void> {
    const { random, clock } = this.group
    const { live } = by
    const name = random.pick(Object.keys(ACTS))
    const startsNow = (): string =>
      JSON.stringify(song.clipsOf(by).map(({ props: { start } }) => start))
    // Nobody draws at clips that are just moving.
    if (name === 'mark')
      for (let starts; starts !== startsNow(); await pause(clock, JUST_MS)) starts = startsNow()
    const sounds = live.set.tree.order('tracks').flatMap((track) => song.soundsOf(by, track))
    const beat = Math.floor(sounds.find(({ number }) => number === this.place)?.beat ?? 0)
    const isElsewhere = (id: string): boolean => {
      const { type, props } = live.set.get(id)
      const start = Number(props.start)
      return type === 'clip' && (start > beat || start + Number(props.length) < beat)
    }
    const any = picker(live, random, isElsewhere)
    this.done.push(`${by.name}: ${name} at beat ${beat} after ${ms} ms`)
    const before = song.contentsOf(by)
    const done = unlessRefused(() =>
      ACTS[name]!({ musician: by, hand: live.do, random, any, beat, later: () => {} }),
    )
    this.acts.push({ by, before, after: song.contentsOf(by) })
    await done
  }

  /** `isAsked`: somebody chose between versions, and may have lost theirs. */
  assertKept(isAsked: boolean): void {
    const { acts, before } = this
    const { musicians } = this.group
    const now = song.contentsOf(musicians[0]!)
    const countIn = (contents: string[], thing: string): number =>
      contents.filter((one) => one === thing).length
    const changesOf = (thing: string): { by: Musician; change: number }[] =>
      acts.map((act) => ({
        by: act.by,
        change: countIn(act.after, thing) - countIn(act.before, thing),
      }))
    const isGone = (thing: string): boolean =>
      countIn(now, thing) < countIn(before, thing) ||
      changesOf(thing).some(({ change }) => change < 0)

    const judge = (thing: string): string[] => {
      const [, kind, name] = /^(.*) (.*)$/.exec(thing)!
      // With a beat goes what others have just put there.
      const beat = `sound ${song.firstOfBeat(Number(name))}`
      if (thing !== beat && isGone(beat)) return []
      const changes = changesOf(thing)
      const removed = changes.reduce((sum, { change }) => sum + Math.min(change, 0), 0)
      const made = changes.map(({ change }) => Math.max(change, 0))
      const most = made.reduce((sum, count) => sum + count, countIn(before, thing))
      // What two people make alike may be taken for one thing.
      const kept = made.filter((_, place) => !isAsked && !isTold(changes[place]!.by))
      const least = countIn(before, thing) + removed + Math.max(0, ...kept)
      const count = countIn(now, thing)
      // So may the version that wasn't chosen.
      const isMoved = isAsked || musicians.some(({ takesMoved }) => takesMoved > 0)
      const unheard = isMoved ? countIn(now, `unheard ${name}`) : 0
      const isWrong =
        kind === 'unheard'
          ? count > most && !isMoved
          : count > most || (kind !== 'stray automation' && count + unheard < least)
      return isWrong ? [`${thing} is there ${count} times, not ${count > most ? most : least}`] : []
    }
    const things = new Set([...before, ...now, ...acts.flatMap(({ after }) => after)])
    deepEqual([...things].sort().flatMap(judge), [])
  }
}

/** Some of their work was undone, or went with others', and they know. */
const isTold = ({ problems, live }: Musician): boolean =>
  problems.length > 0 ||
  live.record.some(
    ({ what, said }) => what === 'notify' && /^Vantoro: (?!back in sync)/.test(String(said)),
  )

export async function runRandomCrossings(seed: number, rounds = 10): Promise<void> {
  const lanesDelayMs = seed % 4 === 0 ? 80 : 0
  const busyTicks = seed % 7 === 0 ? [0, 40, 14] : []
  const names = ['ann', 'ben', 'cat'].slice(0, 2 + (seed % 2))
  const people = names.map((name, place) => {
    return [name, { live: { lanesDelayMs, slowApplyTicks: busyTicks[place] ?? 0 } }]
  })
  const group = await band(null, { seed, people: Object.fromEntries(people) })
  const { clock, musicians, settle } = group
  const [ann, ...others] = musicians
  let round: Round | undefined
  try {
    for (const { computer, do: hand } of musicians)
      await clock.finish(hand.save({ path: join(computer.homeDir, 'Song.als') }))
    song.writeSamples(ann!)
    liveFarApart(group)
    for (let count = 0; count < rounds; count++) {
      await clock.finish(song.layOutSong(ann!))
      await settle(3)
      round = new Round(group)
      await clock.finish(round.play())
      await settle()
      const isAsked = musicians.some(({ session }) =>
        session.sync.conflicts.list().some(({ status }) => status === 'open'),
      )
      if (isAsked) await decideConflicts(group)
      if (others.some(({ live }) => differences(ann!.live, live).length > 0)) {
        // A clip whose place was taken may come a little later.
        await settle(60)
        assertSameSets(ann!, ...others)
      }
      round.assertKept(isAsked)
    }
  } catch (error) {
    const done = round?.done.join(', ')
    throw new Error(`a round of seed ${seed} went wrong (${done})`, { cause: error })
  } finally {
    await group.close()
  }
}
