// What people do to whole stretches of the Arrangement. Each is one step of Live's history, and is reported
// as what it does to the clips, lanes and locators.
import type { Point } from '@vantoro/core'
import { drawLane } from '../actions/automation.ts'
import { addClip, endOf, splitClip, startOf, trimClip } from '../actions/clips.ts'
import { Copier } from '../actions/copy.ts'
import { changeNotes } from '../actions/notes.ts'
import { remove } from '../actions/remove.ts'
import type { Live } from '../live.ts'
import { Refusal } from '../set/objects.ts'
import type { LiveObject, Props } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import { byHand, writeSample } from './lever.ts'

interface Stretch {
  at: number
  length: number
}

const arranged = (set: OpenSet, track?: string): LiveObject[] =>
  [...set.tree.all()].filter(
    ({ type, props, parent }) =>
      type === 'clip' && props.view === 'arrangement' && (track === undefined || parent === track),
  )

function splitAt(set: OpenSet, beat: number, track?: string): void {
  for (const clip of arranged(set, track))
    if (startOf(clip) < beat && endOf(clip) > beat) splitClip(set, clip, beat)
}

/** The nearest to where they go first. */
function shiftClips(set: OpenSet, clips: LiveObject[], by: number): void {
  const order = by > 0 ? -1 : 1
  for (const clip of clips.sort((a, b) => order * (startOf(a) - startOf(b))))
    set.put(clip, { start: startOf(clip) + by })
}

/** Moves all that lies at or behind `from`. */
function shift(set: OpenSet, from: number, by: number): void {
  const order = by > 0 ? -1 : 1
  const behind = arranged(set).filter((clip) => startOf(clip) >= from)
  shiftClips(set, behind, by)
  const timeOf = ({ props }: LiveObject): number => props.time as number
  const locators = set.tree.children('song', 'locator').filter((one) => timeOf(one) >= from)
  for (const one of locators.sort((a, b) => order * (timeOf(a) - timeOf(b))))
    set.put(one, { time: timeOf(one) + by })
}

function redraw(set: OpenSet, from: number, change: (points: Point[]) => Point[]): void {
  const drawn = [...set.tree.allLanes()].filter(
    (lane) => !lane.clip && lane.points.some(([beat]) => beat! >= from),
  )
  for (const lane of drawn) drawLane(set, set.get(lane.parent), lane.target, change(lane.points))
}

const moved = ([beat, ...values]: Point, by: number): Point => [beat! + by, ...values]

export const insertTime = (live: Live, { at, length }: Stretch): void =>
  byHand(live, 'Insert Time', () => {
    const { set } = live
    splitAt(set, at)
    shift(set, at, length)
    redraw(set, at, (points) =>
      points.map((point) => (point[0]! >= at ? moved(point, length) : point)),
    )
  })

export const deleteTime = (live: Live, { at, length }: Stretch): void =>
  byHand(live, 'Delete Time', () => {
    const { set } = live
    const end = at + length
    splitAt(set, at)
    splitAt(set, end)
    for (const clip of arranged(set))
      if (startOf(clip) >= at && startOf(clip) < end) remove(set, clip)
    for (const one of set.tree.children('song', 'locator')) {
      const time = one.props.time as number
      if (time >= at && time < end) remove(set, one)
    }
    shift(set, end, -length)
    redraw(set, at, (points) =>
      points
        .filter(([beat]) => beat! < at || beat! >= end)
        .map((point) => (point[0]! >= end ? moved(point, -length) : point)),
    )
  })

/** Deletes what is selected on these tracks, with the automation under it. */
export const eraseStretch = (
  live: Live,
  { tracks, at, length }: Stretch & { tracks: readonly string[] },
): void =>
  byHand(live, 'Delete', () => {
    const { set } = live
    const isIn = (beat: number): boolean => beat >= at && beat < at + length
    for (const track of tracks) {
      for (const beat of [at, at + length]) splitAt(set, beat, track)
      for (const clip of arranged(set, track)) if (isIn(startOf(clip))) remove(set, clip)
      for (const { target, points } of set.tree.lanesOf(track)) {
        const left = points.filter(([beat]) => !isIn(beat!))
        if (left.length < points.length) drawLane(set, set.get(track), target, left)
      }
    }
  })

/** A copy of the stretch behind it. */
export const duplicateTime = (live: Live, { at, length }: Stretch): void =>
  byHand(live, 'Duplicate Time', () => {
    const { set } = live
    const end = at + length
    splitAt(set, at)
    splitAt(set, end)
    const originals = arranged(set).filter((clip) => startOf(clip) >= at && startOf(clip) < end)
    shift(set, end, length)
    for (const clip of originals) {
      const copy = new Copier(set, set).copy(clip, clip.parent!)
      set.tree.set(copy, 'start', startOf(clip) + length)
    }
    redraw(set, at, (points) => [
      ...points.filter(([beat]) => beat! < end),
      ...points.filter(([beat]) => beat! >= at).map((point) => moved(point, length)),
    ])
  })

/** Puts a copy of the tracks' clips in the stretch over what lies at `to`. Their automation is locked to the song. */
export const copyOver = (
  live: Live,
  { tracks, at, length, to }: Stretch & { tracks: readonly string[]; to: number },
): void =>
  byHand(live, 'Paste', () => {
    const { set } = live
    for (const track of tracks) {
      const copies = arranged(set, track)
        .filter((clip) => startOf(clip) < at + length && endOf(clip) > at)
        .map((clip) => new Copier(set, set).copy(clip, track))
      for (const copy of copies)
        trimClip(set, copy, Math.max(at, startOf(copy)), Math.min(at + length, endOf(copy)))
      shiftClips(set, copies, to - at)
      for (const beat of [to, to + length]) splitAt(set, beat, track)
      const isCovered = (clip: LiveObject): boolean =>
        startOf(clip) >= to && startOf(clip) < to + length && !copies.includes(clip)
      for (const clip of arranged(set, track)) if (isCovered(clip)) remove(set, clip)
    }
  })

/** Drags the clips that begin in the stretch, and the automation under them. */
export const moveTime = (live: Live, { at, length, by }: Stretch & { by: number }): void =>
  byHand(live, 'Move Clips', () => {
    const { set } = live
    const isIn = (beat: number, from = at): boolean => beat >= from && beat < from + length
    const dragged = arranged(set).filter((clip) => isIn(startOf(clip)))
    shiftClips(set, dragged, by)
    redraw(set, at, (points) => {
      const left = points.filter(([beat]) => !isIn(beat!) && !isIn(beat!, at + by))
      const taken = points.filter(([beat]) => isIn(beat!)).map((point) => moved(point, by))
      return [...left, ...taken].sort(([a], [b]) => a! - b!)
    })
  })

/** One new clip in place of a track's clips in the stretch; sound is written to a new file. */
export const consolidate = (
  live: Live,
  { track: id, at, length, props: given }: Stretch & { track: string; props?: Props },
): string =>
  byHand(live, 'Consolidate', () => {
    const { set } = live
    const track = set.get(id, 'track')
    splitAt(set, at, id)
    splitAt(set, at + length, id)
    const parts = arranged(set, id).filter(
      (clip) => !clip.props.take && startOf(clip) >= at && startOf(clip) < at + length,
    )
    const notes = parts.flatMap((clip) => {
      const by = startOf(clip) - at - (clip.props.startMarker as number)
      const heard = set.tree.children(clip.id, 'note').map(({ props }) => ({
        ...structuredClone(props),
        start: (props.start as number) + by,
      }))
      return heard.filter(({ start }) => start >= startOf(clip) - at && start < endOf(clip) - at)
    })
    for (const clip of parts) remove(set, clip)
    const props = { view: 'arrangement', start: at, length, ...given }
    if (track.props.kind !== 'audio') {
      const clip = addClip(set, { track, props })
      changeNotes(set, clip, { add: notes.map((note) => ({ props: note })) })
      return clip.id
    }
    const path = writeSample(live, 'Processed/Consolidate', 'consolidated')
    return addClip(set, { track, props, path }).id
  })

/** Leaves of a clip what lies in the stretch. */
export const crop = (live: Live, { clip: id, at, length }: Stretch & { clip: string }): void =>
  byHand(live, 'Crop Clip', () => {
    const clip = live.set.get(id, 'clip')
    const [start, end] = [Math.max(at, startOf(clip)), Math.min(at + length, endOf(clip))]
    if (start >= end) throw new Refusal('failed', 'Nothing of the clip lies there')
    trimClip(live.set, clip, start, end)
  })
