// Creating a node. What it refers to may be gone by the time it arrives: a clip then finds another
// slot, a track comes without the group or the sends that are missing.
import { cloneValue, envelopeId, isValidId, isValidOrderKey, laneId } from '../base/index.ts'
import { LIMITS, SCHEMA, validateProps } from '../schema/index.ts'
import type { NodeType } from '../schema/index.ts'
import { targetExists } from './envelope-targets.ts'
import type { NodeStore } from './node-store.ts'
import { isGroupTrack, isReturn, isScene, sendLevelReturn } from './references.ts'
import { cloneNode, drop } from './results.ts'
import type { Refusal } from './results.ts'
import { resolveSlot } from './session-slots.ts'
import type { ApplyResult, CreateOp, DocNode, Props } from './types.ts'

/**
 * Working state of one create. A refusal just discards it, since nothing reaches the store before
 * store.insert.
 */
interface Draft {
  id: string
  parent: DocNode
  /** A copy that the placement may rewrite. */
  props: Props
  /**
   * Must be set with each edit of props; otherwise applyCreate hands back an op that differs from
   * the node it stored.
   */
  rewritten: boolean
}

/**
 * Checks that depend on what the store holds. Null lets the create go on. A placement may edit
 * draft.props but not the store, because a refusal undoes nothing.
 */
type Placement = (store: NodeStore, draft: Draft) => Refusal | null

/**
 * Runs the checks from general to specific, then inserts the node. The op in the result describes
 * what was stored, so applying that one elsewhere needs no second rewrite.
 */
export function applyCreate(store: NodeStore, op: CreateOp): ApplyResult {
  const { id, type } = op
  const { parents, ordered, singleton } = SCHEMA[type]
  // Files of a computer are named after nodes, and what a Set brings along may be a stranger's.
  if (!isValidId(id)) return drop(op, ['invalid', 'id invalid'])
  // A repeated create is dropped and the node that came first keeps its props.
  if (store.has(id)) return drop(op, ['exists', `node ${id} already exists`])
  if (singleton !== undefined) return drop(op, ['singleton', `${type} cannot be created`])
  const parent = store.get(op.parent)
  if (!parent) return drop(op, ['parent_missing', `parent ${op.parent} does not exist`])
  if (!parents.includes(parent.type)) {
    return drop(op, ['bad_parent', `${type} cannot be a child of ${parent.type}`])
  }
  // Has to come before the placement, which casts props such as target to string without looking.
  const error = validateProps(type, op.props, 'create')
  if (error !== null) return drop(op, ['invalid', error])
  if (ordered && !isValidOrderKey(op.order)) {
    return drop(op, ['invalid', `${type} requires an order key`])
  }
  if (store.size >= LIMITS.maxNodes) return drop(op, ['limit', 'document is full'])

  // The copy keeps op.props intact when the placement moves a clip or drops a send.
  const draft: Draft = { id, parent, props: cloneValue(op.props), rewritten: false }
  // A type without an entry gives undefined, which passes just like null.
  const refusal = PLACEMENTS[type]?.(store, draft)
  if (refusal) return drop(op, refusal)

  const order = ordered ? op.order! : null
  const node: DocNode = { id, type, parent: parent.id, order, props: draft.props }
  store.insert(node)
  // An unordered type is stored with order null. If its op carried an order key, the op returned
  // is rebuilt without it, even when no prop changed.
  const isAsGiven = !draft.rewritten && (ordered || op.order === undefined)
  const effective: CreateOp = isAsGiven
    ? op
    : {
        op: 'create',
        id,
        type,
        parent: parent.id,
        ...(ordered && { order }),
        props: cloneValue(draft.props),
      }
  return { status: 'applied', op: effective, changes: [{ kind: 'create', node: cloneNode(node) }] }
}

const PLACEMENTS: Partial<Record<NodeType, Placement>> = {
  clip: placeClip,
  note: placeNote,
  envelope: placeEnvelope,
  lane: placeLane,
  track: placeTrack,
  return: dropGoneSends,
}

/**
 * The clip must match its track's kind, then exactly one of two forms: a session clip with a scene
 * and no start, or an arrangement clip with a start and no scene.
 */
function placeClip(store: NodeStore, draft: Draft): Refusal | null {
  const { id, parent, props } = draft
  const trackKind = parent.props['kind'] as string
  const kind = props['kind'] as string
  if (trackKind === 'group') return ['kind_mismatch', 'group tracks cannot hold clips']
  if (trackKind !== kind) {
    return ['kind_mismatch', `${kind} clip on ${trackKind} track`]
  }
  const { scene, start, take } = props
  const isSession = props['view'] === 'session'
  if (isSession) {
    if (!isScene(store, scene)) return ['missing', 'session clip requires an existing scene']
    if (start != null) return ['invalid', 'session clips have no start position']
    const free = resolveSlot(store, parent.id, scene, id)
    if (free === null) return ['slot_occupied', 'no free clip slot on this track']
    // For example, a clip sent for scene1 that gets scene2 is stored with scene2, and the returned
    // op says scene2 too.
    if (free !== scene) {
      props['scene'] = free
      draft.rewritten = true
    }
  } else {
    if (typeof start !== 'number') {
      return ['invalid', 'arrangement clips require a start position']
    }
    if (scene != null) return ['invalid', 'arrangement clips have no scene']
  }
  // Only an absent take ends here; a null one goes on and has to pass as an id.
  if (take === undefined) return null
  if (isSession) return ['invalid', 'only Arrangement clips are in take lanes']
  const lane = store.get(take as string)
  return lane?.type === 'take' && lane.parent === parent.id
    ? null
    : ['missing', "a take lane's clip requires a take lane of its track"]
}

function placeNote(store: NodeStore, { parent }: Draft): Refusal | null {
  if (parent.props['kind'] !== 'midi') return ['kind_mismatch', 'notes require a MIDI clip']
  // Counted before the insert, so a clip one short of the limit still takes a note.
  return store.noteCount(parent.id) < LIMITS.maxNotesPerClip
    ? null
    : ['limit', `clip already has ${LIMITS.maxNotesPerClip} notes`]
}

function placeEnvelope(store: NodeStore, { id, parent, props }: Draft): Refusal | null {
  const target = props['target'] as string
  // With a derived id, two creates for the same clip and target collide, and the second is dropped
  // as existing.
  if (id !== envelopeId(parent.id, target)) {
    return ['invalid', 'envelope id must be derived from its clip and target']
  }
  return targetExists(store, parent, target) ? null : ['missing', 'envelope target does not exist']
}

function placeLane(_store: NodeStore, { id, parent, props }: Draft): Refusal | null {
  return id === laneId(parent.id, props['target'] as string)
    ? null
    : ['invalid', 'lane id must be derived from its parent and target']
}

/**
 * Never refuses: a group or send level that points at nothing is taken off and the track is
 * created anyway. A null group stays as given.
 */
function placeTrack(store: NodeStore, draft: Draft): null {
  const { group } = draft.props
  if (group != null && !isGroupTrack(store, group)) {
    delete draft.props['group']
    draft.rewritten = true
  }
  return dropGoneSends(store, draft)
}

function dropGoneSends(store: NodeStore, draft: Draft): null {
  // Object.keys returns its own array, so deleting props inside the loop skips none.
  for (const key of Object.keys(draft.props)) {
    const returnId = sendLevelReturn(key)
    if (returnId === undefined || isReturn(store, returnId)) continue
    delete draft.props[key]
    draft.rewritten = true
  }
  return null
}
