// People arrange one place of a small song within half a second, or one of them does so at home. Each round begins
// with the same song and is judged by itself: only what somebody removed is gone, and only what they copied is doubled.
import { deepEqual } from 'node:assert/strict'
import { join } from 'node:path'
import { pause, textOf } from '@vantoro/core'
import type { Live } from '../../../stand-ins/live/index.ts'
import { picker, unlessRefused } from './actions.ts'
import { band, liveFarApart } from './band.ts'
import type { Band } from './band.ts'
import { ACTS, SLOT_ACTS } from './crossing-acts.ts'
import { assertSameSongs, differencesOf, fullestOf, isOnMac, saveOnMacs } from './macs.ts'
import type { Musician } from './musician.ts'
import * as song from './numbered-song.ts'
import { JUST_MS, REACH_MS } from './random-arranging.ts'
import { decideConflicts } from './random-band.ts'

const TOGETHER_MS = 500
/** What others do sooner than that may have reached the Live of somebody who goes home. */
const GONE_MS = 6000
const LAYOUTS: song.Layout[] = ['song', 'song', 'song', 'loops', 'slots']
/** Sounds at the start and in the middle of a clip that has others around it. */
const PLACES = [4100, 4140, 4200, 4240]
const LOOP_PLACES = [4100, 4140]
const AT_WORK_IN_SLOTS = ['41', '42']

interface Act {
  by: Musician
  /** What came and went in their own Live as they did it. */
  changes: Map<string, number>
}

const countIn = (contents: string[], thing: string): number =>
  contents.filter((one) => one === thing).length

const partOf = (thing: string): number => Math.floor(Number(/\d+$/.exec(thing)) / 100)

/** Their hands, of which each act is noted. */
function watched({ by, changes }: Act, recordedOver: string[]): Live['do'] {
  return new Proxy(by.live.do, {
    get: (levers, name: keyof Live['do']) => (given: never) => {
      const before = song.contentsOf(by)
      const done = (levers[name] as (given: never) => Promise<unknown>)(given)
      const after = song.contentsOf(by)
      const changeOf = (thing: string): number => countIn(after, thing) - countIn(before, thing)
      for (const thing of new Set([...before, ...after])) {
        const change = changeOf(thing)
        // Automation that was yet to follow its clip isn't new.
        const followed = change > 0 ? Math.min(change, Math.max(0, -changeOf(`stray ${thing}`))) : 0
        changes.set(thing, (changes.get(thing) ?? 0) + change - followed)
      }
      if (name === 'record')
        recordedOver.push(...song.soundsUnderTake(by).map(({ number }) => `sound ${number}`))
      return done
    },
  })
}

/** Two or three acts at one place. */
class Round {
  /** For whoever reads of a round that went wrong. */
  readonly done: string[] = []
  private readonly group: Band
  private readonly before: string[]
  private readonly layout: song.Layout
  /** The sound at which people work, wherever others move it. */
  private readonly place: number
  /** Automation doesn't follow what others slide under it. */
  private readonly leftOut: string
  private readonly acts: Act[] = []
  /** The parts of slid clips. */
  private readonly slid = new Set<number>()
  /** Nobody does two things at once. */
  private readonly atWork = new Set<Musician>()

  constructor(group: Band, layout: song.Layout) {
    this.group = group
    this.layout = layout
    this.before = song.contentsOf(group.musicians[0]!)
    this.place = group.random.pick(layout === 'loops' ? LOOP_PLACES : PLACES)
    this.leftOut = group.random.pick(['mark', 'slide'])
    for (const musician of group.musicians) {
      musician.problems.length = musician.live.record.length = 0
      musician.takesMoved = 0
    }
  }

  async play(): Promise<void> {
    const { musicians, random, clock } = this.group
    const atHome = random.chance(0.3) ? random.pick(musicians) : undefined
    const keepsLive = random.chance(0.3)
    if (atHome) {
      this.done.push(`${atHome.name} is at home${keepsLive ? ' with Live open' : ''}`)
      await atHome.do.save({})
      await atHome.leave()
      if (!keepsLive) await atHome.restartLive()
      await pause(clock, GONE_MS)
    }
    const people = random.shuffle(musicians)
    const acts = Array.from({ length: 2 + random.int(2) }, async (_, turn) => {
      const [by, ms] = [people[turn % people.length]!, random.int(TOGETHER_MS)]
      await pause(clock, ms)
      while (this.atWork.has(by)) await pause(clock, JUST_MS)
      this.atWork.add(by)
      await this.act(by, ms)
      await pause(clock, REACH_MS)
      this.atWork.delete(by)
    })
    await Promise.all(acts)
    if (atHome) {
      await pause(clock, random.pick([0, 20_000]))
      await atHome.do.save({})
      if (!keepsLive) await atHome.restartLive()
      await atHome.join()
    }
  }

  private async act(by: Musician, ms: number): Promise<void> {
    const { random, clock } = this.group
    const { live } = by
    const isInSlots = this.layout === 'slots'
    const acts = isInSlots ? SLOT_ACTS : ACTS
    const name = random.pick(Object.keys(acts).filter((one) => one !== this.leftOut))
    const startsNow = (): string =>
      JSON.stringify(song.clipsOf(by).map(({ props: { start } }) => start))
    // Nobody draws at clips that are just moving.
    if (name === 'mark')
      for (let starts; starts !== startsNow(); await pause(clock, JUST_MS)) starts = startsNow()
    // Nor records where the session may be about to take back what they have just moved.
    if (name === 'record')
      while (by.inSession && by.session.client.pendingOps > 0) await pause(clock, JUST_MS)
    const sounds = live.set.tree.order('tracks').flatMap((track) => song.soundsOf(by, track))
    const places = sounds.filter(({ number }) => number === this.place)
    const beat = Math.floor(places[this.layout === 'loops' ? 1 : 0]?.beat || 0)
    const isElsewhere = (id: string): boolean => {
      const { type, props } = live.set.get(id)
      const start = Number(props.start)
      if (isInSlots) return type === 'clip' && !AT_WORK_IN_SLOTS.includes(textOf(props.name))
      return type === 'clip' && (start > beat || start + Number(props.length) < beat)
    }
    const pick = picker(live, random, isElsewhere)
    const any: typeof pick = (...wanted) => {
      const id = pick(...wanted)
      const inClip = sounds.filter(({ clip }) => clip === id)
      if (name === 'slide') for (const { number } of inClip) this.slid.add(partOf(`${number}`))
      return id
    }
    this.done.push(`${by.name}: ${name} at beat ${beat} after ${ms} ms`)
    const changes = new Map<string, number>()
    const recordedOver: string[] = []
    this.acts.push({ by, changes })
    const hand = watched({ by, changes }, recordedOver)
    await unlessRefused(() =>
      acts[name]!({ musician: by, hand, random, any, beat, later: () => {} }),
    )
    // Others may have moved it away from under the take.
    for (const thing of recordedOver)
      changes.set(thing, Math.min(changes.get(thing) ?? 0, -countIn(recordedOver, thing)))
  }

  /** Others' cuts take other beats of a clip that somebody slides: only how many it has left can be told. */
  private asJudged(thing: string): string {
    const part = partOf(thing)
    return this.slid.has(part) ? thing.replace(/\d+$/, `${part}00`) : thing
  }

  /** `isAsked`: somebody chose between versions, and may have lost theirs. */
  assertKept(isAsked: boolean): void {
    const { musicians } = this.group
    const [before, now] = [this.before, song.contentsOf(musicians[0]!)].map((contents) =>
      contents.map((thing) => this.asJudged(thing)),
    ) as [string[], string[]]
    // With a beat goes what others have just put there.
    const beatOf = (thing: string): string =>
      thing.replace(/.* (.*)/, (_, name) => `sound ${song.firstOfBeat(Number(name))}`)
    const acts = this.acts.map(({ by, changes }) => {
      const isRemoved = (beat: string): boolean =>
        this.acts.some((act) => act.changes !== changes && Number(act.changes.get(beat)) < 0)
      const judged = new Map<string, number>()
      for (const [one, change] of changes) {
        // What a slid sound leaves behind stays, though.
        const goesAlong = one !== beatOf(one) && !one.startsWith('stray')
        if (change > 0 && goesAlong && isRemoved(beatOf(one))) continue
        const thing = this.asJudged(one)
        judged.set(thing, (judged.get(thing) ?? 0) + change)
      }
      return { by, changes: judged }
    })
    const changesOf = (thing: string): { by: Musician; change: number }[] =>
      acts.map(({ by, changes }) => ({ by, change: changes.get(thing) ?? 0 }))
    const mostOf = (thing: string): number =>
      changesOf(thing).reduce(
        (sum, { change }) => sum + Math.max(change, 0),
        countIn(before, thing),
      )
    const isGone = (thing: string): boolean =>
      countIn(now, thing) < countIn(before, thing) ||
      changesOf(thing).some(({ change }) => change < 0)

    const judge = (thing: string): string[] => {
      const [, kind, name] = /^(.*) (.*)$/.exec(thing)!
      const beat = beatOf(thing)
      if (thing !== beat && isGone(beat)) return []
      const changes = changesOf(thing)
      const removed = changes.reduce((sum, { change }) => sum + Math.min(change, 0), 0)
      const made = changes.map(({ change }) => Math.max(change, 0))
      const most = mostOf(thing)
      // What two people make alike may be taken for one thing.
      const kept = made.filter((_, place) => !isAsked && !isTold(changes[place]!.by))
      const least = countIn(before, thing) + removed + Math.max(0, ...kept)
      const count = countIn(now, thing)
      // So may the version that wasn't chosen.
      const isMoved = isAsked || musicians.some(({ takesMoved }) => takesMoved > 0)
      const unheard = isMoved ? countIn(now, `unheard ${name}`) : 0
      const inPlace = `automation ${name}`
      const parted = isAsked ? mostOf(inPlace) - countIn(now, inPlace) : 0
      // The automation of what went into a take lane stays where it is, and so does that of a clip whose place was chosen.
      const isLeft = kind === 'stray automation' && count - Math.max(unheard, parted) <= most
      // A copy of a stretched clip is stretched.
      const isMore = count > most && kind !== 'slow' && !isLeft && !(kind === 'unheard' && isMoved)
      const isLess = count + unheard < least && kind !== 'unheard' && kind !== 'stray automation'
      return isMore || isLess
        ? [`${thing} is there ${count} times, not ${isMore ? most : least}`]
        : []
    }
    const things = new Set([
      ...before,
      ...now,
      ...acts.flatMap(({ changes }) => [...changes.keys()]),
    ])
    // Automation that only a save shares doesn't hear that the session took back the move of its clips.
    const isJudged = (thing: string): boolean =>
      !musicians.some(isOnMac) || !thing.includes('automation')
    deepEqual([...things].sort().filter(isJudged).flatMap(judge), [])
  }
}

/** Some of their work was undone, or went with others', and they know. */
const isTold = ({ problems, live }: Musician): boolean =>
  problems.length > 0 ||
  live.record.some(
    ({ what, said }) => what === 'notify' && /^Vantoro: (?!back in sync)/.test(String(said)),
  )

export async function runRandomCrossings(
  seed: number,
  macs: readonly number[] = [],
  rounds = 10,
): Promise<void> {
  const lanesDelayMs = seed % 4 === 0 ? 80 : 0
  const busyTicks = seed % 7 === 0 ? [0, 40, 14] : []
  const names = ['ann', 'ben', 'cat'].slice(0, 2 + (seed % 2))
  const people = names.map((name, place) => {
    return [name, { live: { lanesDelayMs, slowApplyTicks: busyTicks[place] ?? 0 } }]
  })
  const group = await band(null, { seed, people: Object.fromEntries(people), macs })
  const { clock, random, musicians, settle } = group
  const [ann] = musicians
  const fullest = fullestOf(musicians)
  let round: Round | undefined
  try {
    for (const { computer, do: hand } of musicians)
      await clock.finish(hand.save({ path: join(computer.homeDir, 'Song.als') }))
    song.writeSamples(ann!)
    liveFarApart(group)
    for (let count = 0; count < rounds; count++) {
      const layout = random.pick(LAYOUTS)
      await clock.finish(song.layOutSong(ann!, layout))
      await settle(3)
      round = new Round(group, layout)
      await clock.finish(round.play())
      await settle()
      const isAsked = musicians.some(({ session }) =>
        session.sync.conflicts.list().some(({ status }) => status === 'open'),
      )
      if (isAsked) await decideConflicts(group)
      await saveOnMacs(group)
      if (musicians.some((one) => differencesOf(fullest, one).length > 0)) {
        // A clip whose place was taken may come a little later.
        await settle(60)
        assertSameSongs(...musicians)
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
