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

/** How the track's clips went back. Where others had moved them as far, they stay. */
export function goneBack(changes: readonly DocChange[], doc: Doc, track: string): ChangedTime {
  const clips = clipsUntil(doc, track)
  const former = (id: string, key: string): number | undefined => {
    const change = changes.find((one) => one.kind === 'set' && one.id === id && one.key === key)
    return change?.kind === 'set' ? Number(change.prev) : undefined
  }
  const moves = clips.map(({ id, props }) => {
    const start = Number(props.start)
    const from = former(id, 'start') ?? start
    return { from, by: start - from }
  })
  // What inserted time had cut off a clip is a part of it again.
  const whole = clips.filter(({ id }) => former(id, 'length') !== undefined)
  for (const change of changes) {
    if (change.kind !== 'delete' || change.node.parent !== track) continue
    const { node } = change
    const by = whole.map((clip) => zeroOf(clip) - zeroOf(node))[0]
    if (isArrangementClip(node) && by !== undefined)
      moves.push({ from: Number(node.props.start), by })
  }
  moves.sort((a, b) => a.from - b.from)
  const placeOf = (beat: number): number =>
    beat + (moves.findLast(({ from }) => from < beat + SAME_BEAT)?.by ?? 0)
  return { ids: [], steps: [], placeOf, nearestTo: placeOf }
}
