// Somebody draws automation behind the beat at which somebody else inserts or deletes time, and hasn't seen that yet: the
// points go where they were meant. As with clips, whoever did the later of the two sees to it.
import { SONG_ID } from '@vantoro/core'
import type { Clock, Doc, Json, SyncChange } from '@vantoro/core'
import { movedPoint } from '../../context/index.ts'
import type { ChangedTime, SyncContext } from '../../context/index.ts'
import { isTaken, isUnseen, placesOf, standsIn } from './crossed-time.ts'
import type { LiveSight } from './crossed-time.ts'
import { asWords, drawnIn, movedWith, wordsIn } from './moved-lanes.ts'
import type { Drawn, MovedLanes } from './moved-lanes.ts'

const LOOK_MS = 50
/** Live tells of drawn automation a moment later. */
const TELLS_MS = 200
/** Until a Live shows what others have drawn. */
const SHOWS_MS = 500
/** Until Live's own automation has moved, also if the session refused that at first. */
const SETTLED_MS = 2000

const pointsSince = (before: Doc, now: Doc, id: string): Drawn => ({
  id,
  points: wordsIn(now, id).difference(wordsIn(before, id)),
})

const inTurn = (first: ChangedTime, ...others: ChangedTime[]): ChangedTime => ({
  ...first,
  placeOf: (beat) =>
    others.reduce((at, time) => (at === null ? null : time.placeOf(at)), first.placeOf(beat)),
})

/** Time that somebody moved, with where that put the clips: the session may refuse it. */
interface Moved {
  time: ChangedTime
  /** Where it takes other clips a moment later: else somebody has dragged some clips only. */
  following: ReadonlyMap<string, number>
  starts: Map<string, Json | undefined>
  /** Somebody may have dragged the song's end instead, and that takes nothing along of other tracks. */
  tracks: ReadonlySet<string | null | undefined>
}

export class CrossedLanes {
  private readonly client: SyncContext['client']
  private readonly clock: Clock
  private readonly sight: LiveSight
  private readonly lanes: Pick<MovedLanes, 'move'>
  /** What the person has just done. */
  private own: (Moved & { back: ChangedTime }) | null = null
  /** What others have done that this Live has yet to show, or has just shown. */
  private readonly unseenTime = new Set<Moved>()
  private readonly unseenPoints = new Set<Drawn>()
  /** What others have drawn that is about to follow the person's time. */
  private readonly due = new Set<Drawn>()

  constructor(
    { client }: Pick<SyncContext, 'client'>,
    clock: Clock,
    sight: LiveSight,
    lanes: Pick<MovedLanes, 'move'>,
  ) {
    this.client = client
    this.clock = clock
    this.sight = sight
    this.lanes = lanes
  }

  onDocChange(event: SyncChange): void {
    const { client, due, own, unseenTime } = this
    if (event.origin === 'remote' && own)
      for (const change of event.committed)
        // Time that somebody else moved by as much doesn't tell that the person's was taken.
        if (
          change.kind === 'set' &&
          change.key === 'start' &&
          change.value === own.starts.get(change.id)
        )
          own.starts.delete(change.id)
    if (event.origin !== 'local') {
      const theirs = drawnIn(event.origin === 'remote' ? event.committed : event.changes)
      this.noteUnseen(theirs)
      if (theirs.length === 0 || !own) return
      // Another edit of a clip that moved says nothing of that.
      const isFirst = client
        .unconfirmedEdits()
        .some((op) => 'props' in op && 'start' in op.props && own.starts.has(op.id))
      if (isFirst) this.follow(theirs, own)
      return
    }
    if (event.kind !== 'edit') return
    // This Live had those after all, and has moved them itself.
    for (const change of event.changes)
      if (change.kind === 'splice')
        for (const one of due)
          if (one.id === change.id) one.points = one.points.difference(asWords(change.removed))
    if (own) return
    for (const moved of unseenTime) {
      // The person may have moved the same time, and with it what Live tells of now.
      const carried = event.changes.flatMap((change) =>
        change.kind === 'splice'
          ? change.removed.flatMap((point) => movedPoint(point, moved.time))
          : [],
      )
      const drawn = drawnIn(event.changes).map(({ id, points }) => ({
        id,
        points: points.difference(asWords(carried)),
      }))
      this.follow(drawn, moved)
    }
  }

  /** Somebody returns, and `inLive` is what their Live has. */
  noteBehind(inLive: Doc): void {
    const { doc } = this.client
    const isKnown = (id: string): boolean =>
      inLive.has(id) && inLive.subtreeChecksum(id) === doc.subtreeChecksum(id)
    const lanes = doc.all().filter(({ type, id }) => type === 'lane' && !isKnown(id))
    this.noteUnseen(lanes.map(({ id }) => pointsSince(inLive, doc, id)))
  }

  noteOwnTime(time: ChangedTime, back: ChangedTime): void {
    const own = (this.own = { ...this.asMoved(time), back })
    this.clock.after(SETTLED_MS, () => {
      if (this.own === own) this.own = null
    })
    this.follow([...this.unseenPoints], own)
  }

  noteOthersTime(time: ChangedTime, following?: Moved['following']): void {
    const { client, own } = this
    if (own) return
    const edited = new Set(client.unconfirmedEdits().map(({ id }) => id))
    const drawn = Array.from(edited, (id) => pointsSince(client.confirmedDoc, client.doc, id))
    this.follow(drawn, this.asMoved(time, following))
  }

  noteUnseenTime(time: ChangedTime, following?: Moved['following']): void {
    const { client, clock, sight, unseenTime } = this
    const moved = this.asMoved(time, following)
    const watch = (tracks: Moved['tracks'], ids: string[]): void => {
      const unseen = { ...moved, tracks }
      const look = (): void => {
        if (isUnseen({ ids }, client.doc, sight)) clock.after(LOOK_MS, look)
        else clock.after(TELLS_MS, () => unseenTime.delete(unseen))
      }
      unseenTime.add(unseen)
      look()
    }
    // Live may show one track later than another.
    const byTrack = Map.groupBy(time.ids, (id) => client.doc.get(id)?.parent)
    for (const [track, ids] of byTrack) watch(new Set([track]), ids)
    const others = moved.tracks.difference(new Set(byTrack.keys()))
    if (others.size > 0) watch(others, time.ids)
  }

  private noteUnseen(drawn: readonly Drawn[]): void {
    for (const one of drawn) {
      this.unseenPoints.add(one)
      this.clock.after(SHOWS_MS, () => this.unseenPoints.delete(one))
    }
  }

  private asMoved(time: ChangedTime, following: Moved['following'] = new Map()): Moved {
    const { doc } = this.client
    const clips = time.ids.flatMap((id) => doc.get(id) ?? [])
    return {
      time,
      following,
      starts: placesOf(time.ids, doc),
      tracks: new Set(
        time.isEverywhere
          ? doc.children(SONG_ID, 'track').map(({ id }) => id)
          : clips.map(({ parent }) => parent),
      ),
    }
  }

  private follow(all: readonly Drawn[], moved: Moved): void {
    const { client, clock, due, lanes, own } = this
    const { time, following, starts } = moved
    const movesWith = ({ tracks }: Moved, { id }: Drawn): boolean =>
      tracks.has(client.doc.get(id)?.parent)
    const drawn = all.filter((one) => movesWith(moved, one))
    if (drawn.length === 0) return
    if (moved === own) for (const one of drawn) due.add(one)
    const settle = (): void => {
      const { confirmedDoc } = client
      const isTime = [...following].every(standsIn(confirmedDoc))
      if (isTime && isTaken(starts, confirmedDoc)) lanes.move(drawn, time)
    }
    clock.after(SETTLED_MS, () => {
      for (const one of drawn) due.delete(one)
      // Where others may have only dragged clips, the places that those have now tell.
      const later = own || following.size > 0 ? null : this.own
      if (!later || !drawn.every((one) => movesWith(later, one))) return settle()
      // The person has moved time since, and what they drew with it, unless the session refuses that.
      clock.after(SETTLED_MS, () => {
        if (!isTaken(later.starts, client.confirmedDoc)) return settle()
        const now = drawn.map((one) => movedWith(one, later.time))
        lanes.move(now, inTurn(later.back, time, later.time))
      })
    })
  }
}
