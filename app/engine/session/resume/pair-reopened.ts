// Another run of Live has given every object a new id. An object that isn't recognised would be merged as
// the person's new one, beside the node that it already is.
import { NAME_OWN, SONG_ID, deriveId } from '@vantoro/core'
import type { Doc, DocNode, Props } from '@vantoro/core'
import { SAME_BEAT } from '../../context/index.ts'
import { IdMap } from '../../live/index.ts'
import type { LiveNode, Shadow } from '../../live/index.ts'
import { resumeKeyOf } from '../../return/index.ts'
import { adopt, heldIn, isUnheard, sameNotes } from '../pairing/index.ts'
import { same } from './corrections.ts'

export interface KnownDocs {
  /** Live's mirror at the point, with the work that the relay had not confirmed. */
  mirror: Doc
  /** The confirmed document at the point, and now. */
  point: Doc
  session: Doc
  /** As the clips were moved on the way from one to the other, while the app may still have run. */
  between: readonly Doc[]
  /** What this person's app had last created there. */
  made: ReadonlySet<string>
  /** What the session deleted in the last moments before the app closed. */
  deleted: ReadonlySet<string>
  /** What others made once the app had closed. */
  later: ReadonlySet<string>
  /** The session soon after the point, if it got more by then: this may have been changed or deleted since. */
  soon: Doc | undefined
  /** The point is of a saved file, and `point` may have what was made long after that. */
  isSave: boolean
  /** What Live had before the file was saved, if `mirror` is of a later moment. */
  former: Doc | undefined
  /** The names of the sound files that Live's clips played then, by document id. */
  samples: ReadonlyMap<string, string>
}

/** `ids` holds the point's pairs, and is filled anew. */
export function pairReopened(shadow: Shadow, ids: IdMap, known: KnownDocs): void {
  const { mirror, point, session, made, later, soon, isSave, former } = known
  pairInOrder(shadow, ids, former ?? mirror, known)
  if (former) {
    // The file may have been saved before the rest was made: what is new in it mustn't pass for that.
    const isRest = (node: DocNode, live: LiveNode): boolean =>
      !former.has(node.id) && !former.has(ids.toDoc(live.id)) && isTwin(ids, node, live)
    pairMore(shadow, ids, mirror, isRest)
  }
  partFromGone(shadow, ids, known)
  pairStanding(shadow, ids, known)
  const isUnknown = (docId: string): boolean => !mirror.has(docId) && !point.has(docId)
  const isRest = (node: DocNode, live: LiveNode): boolean =>
    !mirror.has(node.id) && isUnknown(ids.toDoc(live.id))
  // What was on its way into Live at the point.
  pairMore(
    shadow,
    ids,
    point,
    (node, live) =>
      isRest(node, live) && !isOther(node, live) && (!isSave || isTwin(ids, node, live)),
  )
  // What was made, here or elsewhere, in the seconds between the point and the save or the app's end.
  if (shadow.nodes.keys().some((liveId) => isUnknown(ids.toDoc(liveId))))
    pairMore(
      shadow,
      ids,
      session,
      (node, live) =>
        isRest(node, live) &&
        isUnknown(node.id) &&
        !later.has(node.id) &&
        // Of a new sample Live works out the warp markers, and the length with them.
        ((made.has(node.id) && isUnheard(node)) || isTwin(ids, node, live)),
    )
  if (soon)
    pairMore(shadow, ids, soon, (node, live) => isRest(node, live) && isTwin(ids, node, live))
  if (!former) pairDragged(shadow, ids, { mirror, point, session })
  // No note moves to another clip: one that has its id there is another note.
  for (const { id, type, parent } of shadow.nodes.values()) {
    const known = type === 'note' && session.get(ids.toDoc(id))
    if (known && known.parent !== ids.toDoc(parent)) ids.bind(id, deriveId(id, 'apart', parent!))
  }
}

/**
 * Scenes without names are known by their order. Where the session has another one than the point, their clips tell which
 * of the two the Set has: its person may have moved a scene just before the app ended.
 */
function pairInOrder(
  shadow: Shadow,
  ids: IdMap,
  doc: Doc,
  { session, samples }: Pick<KnownDocs, 'session' | 'samples'>,
): void {
  const orderOf = (one: Doc, other: Doc): string[] =>
    one.children(SONG_ID, 'scene').flatMap(({ id }) => (other.has(id) ? id : []))
  const order = orderOf(session, doc)
  const isMoved = order.join() !== orderOf(doc, session).join()
  const moved = isMoved && IdMap.from(ids.pairs())
  adopt(doc, shadow, ids, { keep: true, former: { samples } })
  if (!moved) return
  const places = new Map(order.map((id, place) => [id, place]))
  adopt(doc, shadow, moved, { keep: true, former: { samples, places } })
  const clipsInPlace = (pairs: IdMap): number =>
    [...shadow.exceptNotes()].filter(({ id, type, props: { view, scene } }) => {
      if (type !== 'clip' || view !== 'session') return false
      return doc.get(pairs.toDoc(id))?.props.scene === pairs.toDoc(scene as string)
    }).length
  if (clipsInPlace(moved) > clipsInPlace(ids)) ids.replace(moved)
}

/**
 * What others had deleted was still to leave Live at the point. If something stands in its place that has another name
 * and nothing of what it held, that is the person's, and new.
 */
function partFromGone(
  shadow: Shadow,
  ids: IdMap,
  { mirror, point, session, deleted }: KnownDocs,
): void {
  const isGone = (id: string): boolean => !session.has(id) && (!point.has(id) || deleted.has(id))
  const isKnown = ({ id }: LiveNode): boolean => mirror.has(ids.toDoc(id))
  for (const [type, name] of [
    ['track', NAME_OWN],
    ['scene', 'name'],
  ] as const) {
    for (const live of shadow.children(SONG_ID, type)) {
      const node = mirror.get(ids.toDoc(live.id))
      if (!node || !isGone(node.id) || node.props[name] === live.props[name]) continue
      if (![...shadow.children(live.id)].some(isKnown)) ids.forgetLive(live.id)
    }
  }
}

/**
 * The Set stayed open, so that `ids` holds all pairs, but for what was deleted and brought back by Live's
 * Undo: that has new ids too.
 */
export function pairUndone(
  shadow: Shadow,
  ids: IdMap,
  { mirror, point, session }: KnownDocs,
): void {
  const inLive = new Set(
    shadow.nodes.values().flatMap(({ id, type }) => (type === 'envelope' ? [] : [ids.toDoc(id)])),
  )
  const isNew = (docId: string): boolean => ![mirror, point, session].some((doc) => doc.has(docId))
  const isGone = ({ id, type }: DocNode): boolean => type !== 'envelope' && !inLive.has(id)
  if (!inLive.values().some(isNew) || !mirror.all().some(isGone)) return
  pairMore(
    shadow,
    ids,
    mirror,
    (node, live) => isGone(node) && isNew(ids.toDoc(live.id)) && isAlike(ids, node, live),
  )
}

/**
 * Others may have cut, copied and moved clips just before the point, and Live had not told of it yet. Compared with
 * what it had told, one copy passes for another; but each stands exactly where the session has it. If Live had told of
 * all those places, it was the person who moved other clips there.
 */
function pairStanding(shadow: Shadow, ids: IdMap, { mirror, point, between }: KnownDocs): void {
  const isChanged = (live: LiveNode): boolean => {
    const node = mirror.get(ids.toDoc(live.id))
    return live.type === 'clip' && !(node && isAlike(ids, node, live))
  }
  const changed = [...shadow.exceptNotes()].filter(isChanged)
  if (changed.length === 0) return
  const isTold = ({ id, parent, props }: DocNode): boolean => {
    const told = mirror.get(id)
    return told !== undefined && placeOf(told.parent, told.props) === placeOf(parent, props)
  }
  const single = between.length > 0 ? clipsHeldOnce(shadow) : []
  /** What others did then had reached Live, unless a clip that can't be a copy is still where it was. */
  const hadArrived = (doc: Doc): boolean =>
    !single.some((live) => {
      const [told, node] = [mirror, doc].map((one) => one.get(ids.toDoc(live.id)))
      return told && node && !isTold(node) && isAlike(ids, told, live)
    })
  for (const doc of [...between.toReversed().filter(hadArrived), point]) {
    const clips = doc.children(SONG_ID, 'track').flatMap(({ id }) => doc.children(id, 'clip'))
    const standing = new Map(clips.map((clip) => [placeOf(clip.parent, clip.props), clip]))
    const moved = new Set<string>()
    const inPlace = (live: LiveNode): { node: DocNode; live: LiveNode }[] => {
      const place = placeOf(ids.toDoc(live.parent), ids.props('clip', live.props, 'toDoc'))
      const node = standing.get(place)
      const isNext =
        node &&
        !moved.has(node.id) &&
        ids.toDoc(live.id) !== node.id &&
        isAlike(ids, node, live) &&
        sameNotes(doc.children(node.id, 'note'), [...shadow.children(live.id, 'note')])
      return isNext ? [{ node, live }] : []
    }
    let found = changed.flatMap(inPlace)
    if (found.every(({ node }) => isTold(node))) continue
    while (found.length > 0) {
      const former = found.flatMap(({ node }) => shadow.get(ids.toLive(node.id)) ?? [])
      for (const { node, live } of found) {
        ids.bind(live.id, node.id)
        moved.add(node.id)
        for (const note of shadow.children(live.id, 'note')) ids.forgetLive(note.id)
      }
      // Each of a row of copies may have passed for the next one.
      found = former.flatMap(inPlace)
      changed.push(...former)
    }
    pairMore(shadow, ids, doc, ({ type, parent }) => type === 'note' && moved.has(parent!))
  }
}

/** Those that are like no other in Live. */
function clipsHeldOnce(shadow: Shadow): LiveNode[] {
  const clips = [...shadow.exceptNotes()].filter(({ type }) => type === 'clip')
  const alike = Map.groupBy(clips, (clip) =>
    JSON.stringify([clip.props.name, heldIn(clip, shadow.children(clip.id, 'note')).content]),
  )
  return [...alike.values()].flatMap((some) => (some.length === 1 ? some : []))
}

/** A clip that is gone from where it was, and stands elsewhere, is still the one that others edit. */
function pairDragged(
  shadow: Shadow,
  ids: IdMap,
  { mirror, point, session }: Pick<KnownDocs, 'mirror' | 'point' | 'session'>,
): void {
  const isNew = ({ id, type }: LiveNode): boolean =>
    type === 'clip' && ![mirror, point, session].some((doc) => doc.has(ids.toDoc(id)))
  const added = [...shadow.exceptNotes()].filter(isNew).map((live) => {
    const props = ids.props('clip', live.props, 'toDoc')
    return draggable(live, ids.toDoc(live.parent), props, shadow.children(live.id, 'note'))
  })
  if (added.length === 0) return
  const gone = mirror
    .children(SONG_ID, 'track')
    .flatMap(({ id }) => mirror.children(id, 'clip'))
    .filter(({ id }) => session.has(id) && !shadow.has(ids.toLive(id)))
    .map((node) => draggable(node, node.parent, node.props, mirror.children(node.id, 'note')))
  const paired = new Set<Draggable>()
  const dragged = new Set<string>()
  for (const likeness of ['moved', 'renamed', 'edited'] as const) {
    const keyOf = (one: Draggable): string => (paired.has(one) ? '' : one[likeness])
    const addedAs = Map.groupBy(added, keyOf)
    for (const [key, [former, another]] of Map.groupBy(gone, keyOf)) {
      if (key === '' || !former || another) continue
      const isSame = ({ notes, length }: Draggable): boolean =>
        likeness === 'moved' ||
        // A longer one was joined out of several.
        (length < former.length + SAME_BEAT && hasMost(notes, former.notes))
      const [live, twin] = (addedAs.get(key) ?? []).filter(isSame)
      if (!live || twin) continue
      ids.bind(live.clip.id, former.clip.id)
      paired.add(live).add(former)
      dragged.add(former.clip.id)
    }
  }
  if (dragged.size > 0)
    pairMore(shadow, ids, mirror, ({ type, parent }) => type === 'note' && dragged.has(parent!))
}

interface Draggable {
  clip: { id: string }
  length: number
  notes: string[]
  /** By what it is known in another track, and in its own lane under another name or with other notes. */
  moved: string
  renamed: string
  edited: string
}

function draggable(
  clip: { id: string },
  track: string | null,
  props: Props,
  held: { props: Props }[],
): Draggable {
  const { name } = props
  const lane = JSON.stringify([track, props.view, props.take ?? null])
  const { notes, content } = heldIn({ props }, held)
  return {
    clip,
    length: Number(props.length),
    notes,
    moved: JSON.stringify([placeOf(null, props), name, content]),
    renamed: JSON.stringify([lane, content]),
    edited: JSON.stringify([lane, name]),
  }
}

function hasMost(notes: readonly string[], former: readonly string[]): boolean {
  const has = new Set(notes)
  return 2 * former.filter((note) => has.has(note)).length > former.length
}

const placeOf = (track: string | null, { view, scene, take, start }: Props): string =>
  JSON.stringify([track, view, scene ?? take, Math.round(Number(start) * 1000)])

/** Adds the pairs made by likeness that fit. */
function pairMore(
  shadow: Shadow,
  ids: IdMap,
  doc: Doc,
  fits: (node: DocNode, live: LiveNode) => boolean,
): void {
  const trial = IdMap.from(ids.pairs())
  adopt(doc, shadow, trial, { keep: true })
  for (const [liveId, docId] of trial.pairs()) {
    const [node, live] = [doc.get(docId), shadow.get(liveId)]
    if (node && live && ids.toDoc(live.parent) === node.parent && fits(node, live))
      ids.bind(liveId, docId)
  }
}

/** Somebody has given each a name; what Live had only half built has none yet. */
const isOther = ({ props }: DocNode, live: LiveNode): boolean =>
  !!props[NAME_OWN] && !!live.props[NAME_OWN] && props[NAME_OWN] !== live.props[NAME_OWN]

/** Two people's new tracks or scenes look alike until they are named, and are two all the same. */
function isTwin(ids: IdMap, node: DocNode, live: LiveNode): boolean {
  const { type, props } = node
  const isStrip = type === 'track' || type === 'return'
  if (isStrip ? !props[NAME_OWN] : type === 'scene' && !props.name) return false
  return isAlike(ids, node, live)
}

function isAlike(ids: IdMap, { type, props }: DocNode, live: LiveNode): boolean {
  const isStrip = type === 'track' || type === 'return'
  return Object.entries(ids.props(type, live.props, 'toDoc')).every(
    ([key, value]) =>
      !(key in props) ||
      (isStrip && key === 'name') ||
      resumeKeyOf(type, key).class !== 'snapshot' ||
      same(value, props[key], key),
  )
}
