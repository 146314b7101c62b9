// The person inserts or deletes time. Live's report of that is compared with what Live had: others may have moved the
// same clips in the session meanwhile.
import { isArrangementClip } from '@vantoro/core'
import type { DocChange, DocNode, Props } from '@vantoro/core'
import { draggedClips, movedTime } from '../../context/index.ts'
import type { OwnMoves, Song } from '../../context/index.ts'
import type { LiveNode, Shadow } from '../../live/index.ts'

const KEYS = ['start', 'length', 'time']

const asNode = (live: LiveNode): DocNode => ({ ...live, order: null }) as DocNode

/** Before the mirror has it. */
export function ownTime(
  upserts: readonly LiveNode[],
  /** What the mirror has already. */
  made: readonly LiveNode[],
  deleted: readonly LiveNode[],
  shadow: Shadow,
  propsBefore: (up: LiveNode) => Props | undefined,
  isHidden: (clip: DocNode) => boolean,
): OwnMoves {
  const changesIn = (key: string): boolean =>
    upserts.some(({ id, type, props }) => type === 'clip' && key in props && shadow.has(id))
  const hasMoved = changesIn('start')
  const isCut = changesIn('length') || deleted.some((live) => isArrangementClip(asNode(live)))
  if (!hasMoved && !isCut) return { time: null, drag: [] }
  const pieces = new Set(hasMoved ? [] : upserts.map(({ id }) => id))
  const song: Song = {
    has: (id) => shadow.has(id) || pieces.has(id),
    get: (id) => {
      const live = shadow.get(id)
      return live && asNode(live)
    },
    // The notes of a piece are told with it.
    children: (parent, type) =>
      (pieces.has(parent) && !shadow.has(parent)
        ? upserts.filter((up) => up.parent === parent && (!type || up.type === type))
        : shadow.children(parent, type)
      ).map(asNode),
  }
  const changes = upserts.flatMap((up): DocChange[] => {
    const before = propsBefore(up)
    if (!before) return [{ kind: 'create', node: asNode(up) }]
    return KEYS.filter((key) => key in up.props && up.props[key] !== before[key]).map((key) => ({
      kind: 'set',
      id: up.id,
      key,
      value: up.props[key]!,
      prev: before[key]!,
    }))
  })
  const created = made.map((live): DocChange => ({ kind: 'create', node: asNode(live) }))
  const gone = deleted.map((live): DocChange => ({ kind: 'delete', node: asNode(live) }))
  const time = movedTime([...changes, ...created, ...gone], song, [], isHidden)
  if (!hasMoved) return { time: null, drag: [], cut: time }
  return { time, drag: time ? [] : draggedClips(changes, song) }
}
