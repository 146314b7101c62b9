// When somebody inserts or deletes time, all that lies behind it moves. The steps from before go on to mean the
// same place in the song.
import { SONG_ID, isArrangementClip } from '@vantoro/core'
import type { Doc, DocChange, DocNode, Json } from '@vantoro/core'
import type { HistoryStep } from './step-lists.ts'

export interface MovedTime {
  from: number
  by: number
}

const SAME_BEAT = 1e-6

/** Null unless several clips have moved as one, and none behind them stayed. `doc` is the document afterwards. */
export function movedTime(changes: readonly DocChange[], doc: Doc): MovedTime | null {
  const moves = changes.flatMap((change) => {
    if (change.kind !== 'set' || change.key !== 'start') return []
    if (!isArrangementClip(doc.get(change.id))) return []
    const from = Number(change.prev)
    return { id: change.id, from, by: Number(change.value) - from }
  })
  const [first, another] = moves
  if (!another || moves.some(({ by }) => Math.abs(by - first!.by) > SAME_BEAT)) return null
  const from = moves.reduce((least, move) => Math.min(least, move.from), Infinity)
  const made = changes.flatMap((change) => (change.kind === 'create' ? change.node.id : []))
  const others = new Set([...made, ...moves.map(({ id }) => id)])
  const stayed = (clip: DocNode): boolean =>
    isArrangementClip(clip) && !others.has(clip.id) && isBehind(clip.props.start, from)
  const tracks = doc.children(SONG_ID, 'track')
  if (tracks.some(({ id }) => doc.children(id, 'clip').some(stayed))) return null
  return { from, by: first!.by }
}

const isBehind = (beat: Json | undefined, from: number): beat is number =>
  typeof beat === 'number' && beat > from - SAME_BEAT

export function followTime(step: HistoryStep, { from, by }: MovedTime, doc: Doc): void {
  const now = (beat: Json = null): Json => (isBehind(beat, from) ? beat + by : beat)
  step.changes = step.changes.map((change) => {
    if ('node' in change) {
      const { node } = change
      if (!isArrangementClip(node)) return change
      return {
        ...change,
        node: { ...node, props: { ...node.props, start: now(node.props.start) } },
      }
    }
    const isPlace = change.kind === 'set' && change.key === 'start'
    if (!isPlace || !isArrangementClip(doc.get(change.id))) return change
    return { ...change, value: now(change.value), prev: now(change.prev) }
  })
}
