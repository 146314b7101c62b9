// How far a track's clips went back as the session refused what the person did to them.
import { isArrangementClip, zeroOf } from '@vantoro/core'
import type { Doc, DocChange, DocNode } from '@vantoro/core'
import { SAME_BEAT } from '../../context/index.ts'
import type { ChangedTime } from '../../context/index.ts'

/** Those that begin there or before, the last one last. */
export const clipsUntil = (doc: Doc, track: string, beat = Infinity): DocNode[] =>
  doc
    .children(track, 'clip')
    .filter((clip) => isArrangementClip(clip) && Number(clip.props.start) < beat + SAME_BEAT)
    .sort((a, b) => Number(a.props.start) - Number(b.props.start))

function holdsNotes(doc: Doc, { id }: DocNode, notes: readonly DocNode[]): boolean {
  const textOf = ({ props: { pitch, start } }: DocNode): string =>
    `${Number(pitch)} ${Number(start)}`
  const there = new Set(doc.children(id, 'note').map(textOf))
  return notes.every((note) => there.has(textOf(note)))
}

/** How the track's clips went back. Where others had moved them as far, they stay. */
export function goneBack(changes: readonly DocChange[], doc: Doc, track: string): ChangedTime {
  const formerValues = new Map(
    changes.flatMap((one) => (one.kind === 'set' ? [[`${one.id} ${one.key}`, one.prev]] : [])),
  )
  const former = (id: string, key: string): number | undefined => {
    const value = formerValues.get(`${id} ${key}`)
    return value === undefined ? undefined : Number(value)
  }
  const made = new Set(changes.flatMap((one) => (one.kind === 'create' ? one.node.id : [])))
  const clips = clipsUntil(doc, track)
  const moves = clips
    .filter(({ id }) => !made.has(id))
    .map(({ id, props }) => {
      const [start, marker] = [Number(props.start), Number(props.startMarker)]
      const from = former(id, 'start') ?? start
      // Whoever trims a clip's beginning moves nothing under it.
      return { from, by: start - marker - from + (former(id, 'startMarker') ?? marker) }
    })
  // What time had cut off a clip is a part of it again. Others may have written there since.
  const whole = clips.filter(({ id }) => made.has(id) || former(id, 'length') !== undefined)
  const gone = changes.flatMap((change) => (change.kind === 'delete' ? change.node : []))
  for (const piece of gone) {
    if (piece.parent !== track || !isArrangementClip(piece)) continue
    const notes = gone.filter(({ type, parent }) => type === 'note' && parent === piece.id)
    const shifts = whole
      .filter((clip) => holdsNotes(doc, clip, notes))
      .map((clip) => zeroOf(clip) - zeroOf(piece))
    const [by] = shifts.sort((a, b) => Math.abs(a) - Math.abs(b))
    if (by !== undefined) moves.push({ from: Number(piece.props.start), by })
  }
  moves.sort((a, b) => a.from - b.from)
  const placeOf = (beat: number): number =>
    beat + (moves.findLast(({ from }) => from < beat + SAME_BEAT)?.by ?? 0)
  return { ids: [], steps: [], placeOf, nearestTo: placeOf }
}

/** The same for all automation. `time`: what the clips tell of that. */
export function allGoneBack(
  changes: readonly DocChange[],
  doc: Doc,
  time: ChangedTime | null,
): ChangedTime | null {
  const clips = changes.flatMap((change) => {
    const clip = change.kind === 'set' && change.key === 'start' && doc.get(change.id)
    return clip && isArrangementClip(clip) ? clip : []
  })
  if (clips.length === 0) return time
  const stay = (beat: number): number => beat
  const ids = clips.map(({ id }) => id)
  const drags = new Map(clips.map(({ parent }) => [parent, goneBack(changes, doc, parent!)]))
  return { ...(time ?? { ids, steps: [], placeOf: stay, nearestTo: stay }), drags }
}
