// What a version of a conflict needs, and what stands in its way, in the session as it is now.
import {
  SONG_ID,
  isFileRef,
  isNestedSoundKey,
  lastOne,
  parseNestedSoundKey,
  specFor,
  valuesEqual,
} from '@vantoro/core'
import type { CreateOp, Doc, DocNode, DocOp, Props } from '@vantoro/core'
import { textProp } from '../../context/index.ts'
import type { ConflictRecord } from './records.ts'

const DEEPEST_GROUP = 64

export function withOps(doc: Doc, ops: readonly DocOp[]): Doc {
  const copy = doc.clone()
  for (const op of ops) copy.apply(op)
  return copy
}

/**
 * What a version does in the session as it is now. An undo may have brought back what the other version
 * deletes: this one then changes it, since it can't make it again.
 */
export function versionNow(doc: Doc, version: DocOp[], other: readonly DocOp[]): DocOp[] {
  const back = new Set(
    other.flatMap(({ op, id }) => (op === 'delete' ? [...doc.deletionEffects(id).deleted] : [])),
  )
  const ops = version.flatMap((op) =>
    op.op === 'create' && back.has(op.id) ? changesTo(doc.get(op.id)!, op) : op,
  )
  return instrumentNow(doc, scenesNow(doc, soundsNow(doc, ops)))
}

const soundsIn = (props: Props): string[] =>
  Object.keys(props).filter((key) => props[key] !== null && isNestedSoundKey(key))

const layoutOf = (key: string): string | undefined => parseNestedSoundKey(key)?.sig

/**
 * A rack's contents take away the sounds for another layout, which a collaborator may have given it since: those
 * would pass for the sounds of the plug-ins that are in their places now.
 */
function soundsNow(doc: Doc, ops: DocOp[]): DocOp[] {
  return ops.map((op) => {
    if (op.op !== 'set' || !isFileRef(op.props.preset)) return op
    const layouts = new Set(soundsIn(op.props).map(layoutOf))
    const others = soundsIn(doc.get(op.id)?.props ?? {}).filter(
      (key) => !layouts.has(layoutOf(key)),
    )
    // Without a sound the version doesn't say of which layout it is.
    if (layouts.size === 0 || others.length === 0) return op
    const gone = Object.fromEntries(others.map((key) => [key, null]))
    return { ...op, props: { ...gone, ...op.props } }
  })
}

/** A clip whose scene was removed since comes into the last one, or next to it. */
export function scenesNow(doc: Doc, ops: DocOp[]): DocOp[] {
  const made = new Set(ops.flatMap(({ op, id }) => (op === 'create' ? id : [])))
  const isThere = (id: string): boolean => doc.has(id) || made.has(id)
  return ops.map((op) => {
    if (op.op !== 'create' || typeof op.props.scene !== 'string' || isThere(op.props.scene))
      return op
    const scene = doc.children(SONG_ID, 'scene').at(-1)!.id
    return { ...op, props: { ...op.props, scene } }
  })
}

/** Gives the node the place and the props that the `create` has. */
function changesTo(node: DocNode, { id, parent, order = node.order, props }: CreateOp): DocOp[] {
  const changed = Object.entries(props).filter(
    ([key, value]) =>
      !valuesEqual(value, node.props[key]) && specFor(node.type, key)?.immutable !== true,
  )
  const isThere = node.parent === parent && node.order === order
  return [
    ...(isThere ? [] : [{ op: 'move', id, parent, order } as const]),
    ...(changed.length > 0 ? [{ op: 'set', id, props: Object.fromEntries(changed) } as const] : []),
  ]
}

/** A track holds one instrument: a version that brings one first deletes the one that is there. */
function instrumentNow(doc: Doc, ops: DocOp[]): DocOp[] {
  const replaced = new Set<string>()
  for (const op of ops) {
    if (op.op !== 'create' && op.op !== 'move') continue
    const device = op.op === 'create' ? op : doc.get(op.id)
    if (device?.type !== 'device' || device.props.kind !== 'instrument') continue
    const { parent } = op
    if (
      doc.get(parent)?.type !== 'track' ||
      ops.some((other) => other.op === 'create' && other.id === parent)
    )
      continue
    for (const { id, props } of doc.children(parent, 'device')) {
      if (id !== op.id && props.kind === 'instrument') replaced.add(id)
    }
  }
  // One that the version moves to another track makes room by itself.
  for (const op of ops)
    if (op.op === 'move' && op.parent !== doc.get(op.id)?.parent) replaced.delete(op.id)
  return replaced.size === 0
    ? ops
    : [...Array.from(replaced, (id): DocOp => ({ op: 'delete', id })), ...ops]
}

/** Live has no empty group tracks: deletes for those that `versions` name and `ops` leave empty. */
export function emptiedGroups(
  doc: Doc,
  versions: readonly DocOp[],
  ops: readonly DocOp[],
): DocOp[] {
  const named = new Set<string>()
  for (const op of versions) {
    if (op.op === 'set' && typeof op.props.group === 'string') named.add(op.props.group)
    if (op.op === 'create' && op.type === 'track' && op.props.kind === 'group') named.add(op.id)
  }
  if (named.size === 0) return []
  const after = withOps(doc, ops)
  for (let group of Array.from(named) as (string | undefined)[]) {
    for (let depth = 0; group !== undefined && depth < DEEPEST_GROUP; depth++) {
      named.add(group)
      group = textProp(after.get(group), 'group')
    }
  }
  const deletes: DocOp[] = []
  for (;;) {
    const used = new Set(after.children(SONG_ID, 'track').map(({ props }) => props.group))
    const empty = [...named].filter((id) => after.get(id)?.props.kind === 'group' && !used.has(id))
    if (empty.length === 0) return deletes
    for (const id of empty) {
      deletes.push({ op: 'delete', id })
      after.apply({ op: 'delete', id })
    }
  }
}

/** The rule of the last scene or track that the operations would break. */
export function brokenRule(doc: Doc, ops: readonly DocOp[]): string | null {
  const trial = doc.clone()
  for (const [at, op] of ops.entries()) {
    const rule = lastOne(trial, ops, at)
    if (rule) return rule
    trial.apply(op)
  }
  return null
}

function takesUsedSlot(doc: Doc, op: DocOp): boolean {
  const clip = doc.get(op.id)
  if (op.op !== 'set' || clip?.type !== 'clip' || typeof op.props.scene !== 'string') return false
  const there = doc.sessionClipAt(clip.parent!, op.props.scene)
  return there !== undefined && there.id !== op.id
}

/**
 * Tries the author's version on a copy of the session. Returns why it can't be taken now, as a sentence;
 * null when it can.
 */
export function refusal(
  trial: Doc,
  { what, target }: ConflictRecord,
  ops: readonly DocOp[],
): string | null {
  const cantTake = (why: string): string =>
    `The session can't take your version of ${what} as it is now (${why}): it stays open.`
  for (const [at, op] of ops.entries()) {
    const rule = lastOne(trial, ops, at)
    if (rule) return cantTake(rule)
    if (takesUsedSlot(trial, op)) {
      return `The slot your version of ${what} puts a clip in has another clip now: free it, then keep yours again.`
    }
    const result = trial.apply(op)
    if (result.status !== 'dropped') continue
    if (op.op === 'create' ? result.code === 'exists' : op.id !== target) continue
    if (result.code === 'slot_occupied') {
      return `There is no free clip slot on that track for your version of ${what}: make room (a scene more, or a slot freed), then keep it again.`
    }
    if (result.code !== 'parent_missing') return cantTake(result.reason)
    return `The session can't take your version of ${what} any more: what it was in was deleted while this app wasn't running, and your version doesn't make that again. It stays open: keep theirs to let it go.`
  }
  return null
}
