// Whatever differs between the base of a return's merge and the person's version counts as their work.
// These put into the base, or take out of their version, what they didn't change themselves.
import {
  OVERRIDE_PREFIX,
  automatedLayout,
  chainMoves,
  chainPlaceOf,
  cloneValue,
  createOpOf,
  createOpsOf,
  followChains,
  inCreationOrder,
  isFileRef,
  isObjectSettingKey,
  isPlainObject,
  isPluginKnobKey,
  moveOpOf,
  recreateOps,
  renamedLanes,
  specFor,
} from '@vantoro/core'
import type { Doc, DocNode, DocOp, Json, Logger, NodeType, Props } from '@vantoro/core'
import { innerPlugins, lanedKeys, sameValue, textProp } from '../../context/index.ts'
import { IdMap, PARAM_KEY, liveOwnDevice } from '../../live/index.ts'
import { innerPowerKey } from '../../render/index.ts'
import { NOT_KNOWN, clearedValue, resumeKeyOf, sameByHash, setBase } from '../../return/index.ts'
import type { ResumePoint } from '../store/index.ts'

export const FILE_CLASSES = new Set(['file', 'derived'])

export const same = sameByHash(sameValue)

/** The documents of a return's merge. */
export interface MergeDocs {
  /** Live at the point, without what the relay had not confirmed. */
  base: Doc
  /** Live now. */
  mine: Doc
  /** The confirmed document at the point, and now. */
  point: Doc
  session: Doc
}

const isMutable = ({ type }: DocNode, key: string): boolean => !specFor(type, key)?.immutable

/** The keys in which Live's node differs from what it was made with, and that a person can change. */
export const changedKeys = (node: DocNode, made: Props): string[] =>
  Object.keys(made).filter(
    (key) =>
      key in node.props &&
      !same(node.props[key], made[key], key) &&
      isMutable(node, key) &&
      resumeKeyOf(node.type, key).class !== 'derived',
  )

/** Gives one key a value, or takes it away. One at a time: a bad value drops a whole `set`. */
export function putValue(doc: Doc, id: string, key: string, value: Json | undefined): void {
  if (value === undefined) doc.unset(id, [key])
  else doc.apply({ op: 'set', id, props: { [key]: cloneValue(value) } })
}

/** Makes `doc` like `toward` in everything that the operations touch. */
export function revertOps(doc: Doc, toward: Doc, ops: readonly DocOp[]): void {
  const back = ops.toReversed()
  // Twice, as a clip's former slot may only be free once the others are back in theirs.
  for (const op of [...back, ...back]) {
    const node = toward.get(op.id)
    if (!node) {
      if (op.op === 'create') doc.apply({ op: 'delete', id: op.id })
    } else if (op.op === 'delete') {
      if (!doc.has(op.id)) for (const step of recreateOps(toward, op.id)) doc.apply(step)
    } else if (op.op === 'move') {
      if (node.parent !== null) doc.apply(moveOpOf(node, node.parent))
      // Where its slot on the other track was taken, the document has put the clip into another scene.
      if (node.props.scene !== undefined) putValue(doc, op.id, 'scene', node.props.scene)
    } else if (op.op !== 'create') {
      const keys = op.op === 'set' ? Object.keys(op.props) : ['points']
      for (const key of keys) if (isMutable(node, key)) putValue(doc, op.id, key, node.props[key])
    }
  }
}

/** Has the base what the session had of all that the operations touch. */
export function baseAsConfirmed({ base, mine, point }: MergeDocs, ops: readonly DocOp[]): void {
  for (const { id } of ops) {
    const node = point.get(id)
    // Of some lanes Live only ever had the person's version.
    if (node && mine.has(id) && !base.has(id)) base.apply(createOpOf(node))
  }
  revertOps(base, point, ops)
}

/** Without its helper Live tells less: the rest stands as it was. */
export function untoldAsBefore({ base, mine }: MergeDocs): void {
  for (const { id, type, props } of base.all()) {
    const now = type === 'note' ? undefined : mine.get(id)?.props
    if (!now) continue
    for (const [key, value] of Object.entries(props))
      if (!(key in now) && clearedValue(type, key) !== null) putValue(mine, id, key, value)
  }
}

/** What Live tells only now, with its helper or in another version, is nobody's work if its Set is as saved. */
export function toldOnlyNow({ base, mine }: MergeDocs, pending: readonly DocOp[]): void {
  const own = new Set(
    pending.flatMap((op) =>
      (op.op === 'set' ? Object.keys(op.props) : []).map((key) => op.id + key),
    ),
  )
  for (const { id, type, props } of base.all()) {
    const now = type === 'note' ? undefined : mine.get(id)?.props
    const isNew = (key: string): boolean =>
      !(key in props) && !own.has(id + key) && !FILE_CLASSES.has(resumeKeyOf(type, key).class)
    mine.unset(id, Object.keys(now ?? {}).filter(isNew))
  }
}

/**
 * A rack whose session contents this Live couldn't load holds older ones, or chains that its person made. Those have
 * the numbers of the session's, so what Live tells of them only now would be taken for work on the session's.
 */
export function otherChainsApart({ base, mine, point }: MergeDocs): void {
  for (const { id, type, props } of mine.all()) {
    const before = type === 'device' && base.get(id)?.props
    const session = point.get(id)?.props.preset
    if (!before || !isFileRef(session) || same(props.preset, session, 'preset')) continue
    // New contents take what is said of their chains along.
    if (!same(props.preset, before.preset, 'preset')) continue
    for (const key in props)
      if (/^[cn]:/.test(key) && !(key in before)) putValue(base, id, key, props[key])
  }
}

/**
 * At the point the person had moved chains of a rack, and the session didn't have that yet. What was agreed of a chain
 * is put where the session has it, like the contents: the merge finds out from there where the person has it now.
 */
export function movedChainsAsAgreed({ base, mine, point }: MergeDocs): void {
  for (const { id, type, props } of base.all()) {
    const session = type === 'device' && point.get(id)?.props
    if (!session || !isFileRef(props.preset)) continue
    const hasNew = !same(mine.get(id)?.props.preset, props.preset, 'preset')
    const isAgreed = same(session.preset, props.preset, 'preset')
    const moves = hasNew && isAgreed && chainMoves(props, session)
    if (!moves) continue
    const chains = Object.entries(props).filter(([key]) => chainPlaceOf(key) !== undefined)
    for (const [key] of chains) putValue(base, id, key, undefined)
    const agreed = followChains(Object.fromEntries(chains), moves)
    for (const [key, value] of Object.entries(agreed)) putValue(base, id, key, value)
  }
}

/**
 * Others have rearranged a rack, and this Live has yet to load that. What is automated in there is compared, and kept,
 * under the names that the session has for it. `shared`: another copy of the point's document.
 */
export function renameLanesInRacks({ base, mine, point, session }: MergeDocs, shared: Doc): void {
  for (const { id, type, props } of base.all()) {
    const [now, rack] = [mine.get(id), session.get(id)]
    if (type !== 'device' || !now || !rack || same(rack.props.preset, props.preset, 'preset'))
      continue
    const layout = automatedLayout(session, rack)
    if (layout === undefined || !same(now.props.preset, props.preset, 'preset')) continue
    const chains = chainMoves(props, rack.props)
    for (const doc of [base, mine, point, shared])
      for (const lane of doc.has(id) ? renamedLanes(doc, rack, layout, chains) : []) {
        if (!lane.now) continue
        doc.apply(createOpOf(lane.now))
        doc.apply({ op: 'delete', id: lane.id })
      }
  }
}

/** Live omits some keys once they are cleared. Gives "<id> <key>" of each. */
export function clearedKeys({ base, mine }: MergeDocs): string[] {
  const cleared: string[] = []
  for (const { id, type, props } of base.all()) {
    const now = type === 'note' ? undefined : mine.get(id)?.props
    if (!now) continue
    for (const [key, value] of Object.entries(props)) {
      const empty =
        value === null || value === false || key in now ? undefined : clearedValue(type, key)
      if (empty === undefined) continue
      putValue(mine, id, key, empty)
      cleared.push(`${id} ${key}`)
    }
  }
  return cleared
}

/**
 * Live is never given a value that a lane moves, or one of a rack's chain that is gone. What the person
 * then does to it crosses nobody's work.
 */
function isLeftToLive({ base, point }: MergeDocs, node: DocNode, key: string): boolean {
  const isTold = base.get(node.id)?.props[key] !== undefined
  return isTold ? lanedKeys(point, node).has(key) : /^[cn]:/.test(key)
}

/**
 * Live is exactly the file of a save. Its lanes were noted a moment later, and what had come by then isn't deleted; nor
 * does a file say which controls a hand had taken from their lanes.
 */
export function lanesAsSaved({ base, mine }: MergeDocs): void {
  for (const { id, type, props } of base.all()) {
    const now = mine.get(id)
    if (!now) {
      if (type === 'lane' || type === 'envelope') base.apply({ op: 'delete', id })
      continue
    }
    for (const key in props)
      if (key.startsWith(OVERRIDE_PREFIX)) putValue(mine, id, key, props[key])
  }
}

/**
 * The Set's file was saved at some time between `former` and the point, and all that was done by then is merged. So
 * what the Set has as either of them is no new work. What has changed in between, and is like neither, was changed
 * either before that save or after it: the merge asks.
 */
export function savedBetween({ base, mine, session }: MergeDocs, former: Doc, log: Logger): void {
  for (const { id } of base.all())
    if (!mine.has(id) && !former.has(id)) base.apply({ op: 'delete', id })
  const back = mine.all().filter(({ id }) => former.has(id) && !base.has(id))
  for (const op of createOpsOf(inCreationOrder(mine, back))) base.apply(op)
  // Work on what the session has deleted since. Only the former document has the files.
  for (const { id, props } of back)
    for (const [key, first] of Object.entries(former.get(id)!.props))
      if (key in props && !same(props[key], first, key)) putValue(base, id, key, first)
  for (const { id, props: before } of base.all()) {
    const [now, first] = [mine.get(id)?.props, former.get(id)?.props]
    for (const key of now ? new Set([...Object.keys(before), ...Object.keys(now)]) : []) {
      if (same(now![key], before[key], key)) continue
      if (first && same(now![key], first[key], key)) putValue(base, id, key, now![key])
      else if (key in before && !(first && same(before[key], first[key], key)))
        setBase(base, id, { [key]: NOT_KNOWN }, [now, session.get(id)?.props], log)
    }
  }
}

/**
 * Whether the Set may have a clip or note from between those two, that was moved or edited again after it was saved: as
 * new work it would stand beside what it has become.
 */
export function hasFormerClips(
  { base, mine }: Pick<MergeDocs, 'base' | 'mine'>,
  former: Doc,
): boolean {
  const placeOf = ({ type, parent, props }: DocNode): string =>
    JSON.stringify([type, parent, props.name])
  const isChanged = (node: DocNode): boolean => {
    const before = former.get(node.id)
    return !before || changedKeys(node, before.props).length > 0
  }
  const clips = (doc: Doc, others: Doc): DocNode[] =>
    doc.all().filter(({ id, type }) => (type === 'clip' || type === 'note') && !others.has(id))
  const gone = new Set(clips(base, mine).filter(isChanged).map(placeOf))
  return clips(mine, base).some((node) => !former.has(node.id) && gone.has(placeOf(node)))
}

/** What the session had confirmed at the point and Live received only afterwards. */
export function onTheWay(
  docs: MergeDocs,
  { pending, outdated = {}, previews = {} }: Pick<ResumePoint, 'pending' | 'outdated' | 'previews'>,
): { ids: string[]; values: string[] } {
  const { base, mine, point } = docs
  // There Live was to play the person's version. If it has the session's now, they chose that by hand.
  const played = new Set(
    Object.values(previews).flatMap((ops) =>
      ops.flatMap((op) => (op.op === 'set' ? Object.keys(op.props).map((key) => op.id + key) : [])),
    ),
  )
  const late = inCreationOrder(
    mine,
    mine.all().filter(({ id }) => point.has(id) && !base.has(id)),
  )
  // Before the values, of which some refer to them.
  for (const op of createOpsOf(late)) base.apply(op)
  const values: string[] = []
  for (const [id, sent] of Object.entries(outdated)) {
    const [before, now] = [base.get(id), mine.get(id)]
    if (!before || !now) continue
    for (const key in sent) {
      if (same(before.props[key], sent[key], key) || !same(now.props[key], sent[key], key)) continue
      putValue(base, id, key, sent[key])
      values.push(`${id} ${key}`)
    }
  }
  for (const node of point.all()) {
    const { id, props } = node
    const [before, now] = [base.get(id), mine.get(id)]
    if (!before || !now) continue
    // Whoever trimmed a clip's beginning may have put it where others dragged the clip.
    const isTrimmed = !same(now.props.startMarker, props.startMarker, 'startMarker')
    for (const key in props) {
      if (same(before.props[key], props[key], key) || played.has(id + key)) continue
      if (key === 'start' && isTrimmed) continue
      const isNew = !same(now.props[key], before.props[key], key) && isLeftToLive(docs, node, key)
      if (!isNew && !same(now.props[key], props[key], key)) continue
      putValue(base, id, key, props[key])
      values.push(`${id} ${key}`)
    }
  }
  const arrived = late.map(({ id }) => id).filter((id) => base.has(id))
  for (const id of arrived) {
    const node = point.get(id)!
    baseOfLate(docs, { ...node, props: { ...node.props, ...outdated[id] } })
  }
  // After all of them, as it may delete one that others lie in.
  const own = pending.filter(({ id }) => arrived.includes(id))
  for (const op of own) mine.apply(cloneValue(op))
  revertOps(base, point, own)
  return { ids: arrived, values }
}

const STRIP_KEYS = /^(?:name|nameOwn|color|mute|volume|pan|panMode|panL|panR|xfade)$/

/** What Live is given along with a new object, and leaves as it is. */
const GIVEN_AT_ONCE: Partial<Record<NodeType, RegExp>> = {
  track: STRIP_KEYS,
  return: STRIP_KEYS,
  scene: /^(?:name|color|tempo|sigNum|sigDen)$/,
  clip: /^(?:name|color|muted|start|length|startMarker|endMarker|looping|loopStart|loopEnd)$/,
  note: /^/,
  device: /^p:/,
}

function isGivenAtOnce({ type, props }: DocNode, key: string): boolean {
  // A plug-in's knobs follow its sound, and Simpler lists some of its own only once it has loaded.
  const { className } = props
  if (type === 'device' && (!liveOwnDevice(className) || className === 'OriginalSimpler'))
    return false
  // Live chooses a colour where it is given none.
  return props[key] !== null && GIVEN_AT_ONCE[type]?.test(key) === true
}

/**
 * A value in which Live differs from what it was sent is either the person's later work or was never
 * written. Where nothing says which, it becomes a conflict.
 */
function baseOfLate({ base, mine, session }: MergeDocs, sent: DocNode): void {
  const now = mine.get(sent.id)!
  const inSession = session.get(sent.id)?.props
  // Live was sent no such file: it is the first one, and the person's. Of a new device it tells some
  // settings a moment late, and the session may not have got them yet.
  const first = Object.keys(now.props).filter(
    (key) =>
      !(key in sent.props) &&
      (FILE_CLASSES.has(resumeKeyOf(now.type, key).class) ||
        (inSession && inSession[key] === undefined)),
  )
  const changed = changedKeys(now, sent.props)
  base.unset(sent.id, [...changed, ...first])
  for (const key of changed)
    if (isGivenAtOnce(sent, key)) putValue(base, sent.id, key, sent.props[key])
  // Live routes a MIDI track once that has an instrument, which came later on one of the sides.
  if (
    now.props.kind === 'midi' &&
    [now.props, sent.props].some(({ outType }) => outType === 'none')
  )
    putValue(base, sent.id, 'outType', 'none')
}

/**
 * The mirror lacks files, lanes and whatever this Live couldn't make. In what the person deleted those
 * would look like collaborators' new work, and every such delete would be a conflict.
 */
export function deletedAsConfirmed({ base, mine, point, session }: MergeDocs): void {
  // A collaborator's delete reached Live only after the point, and they have taken it back since: that is new.
  for (const { id } of base.all())
    if (!mine.has(id) && !point.has(id) && session.has(id)) base.apply({ op: 'delete', id })
  const lacking = point.all().filter(({ id }) => !mine.has(id))
  for (const node of inCreationOrder(point, lacking)) {
    const { id, parent, props } = node
    const before = base.get(id)?.props
    if (!before) {
      if (parent !== null && !mine.has(parent)) base.apply(createOpOf(node))
      continue
    }
    for (const key in { ...before, ...props }) {
      if (!same(before[key], props[key], key)) putValue(base, id, key, props[key])
    }
  }
}

/**
 * Live tells some settings of an object a moment after it, and a take from home is shared only after its merge. A point
 * from in between lacks them. That is no work in what the other side has deleted since.
 */
export function toldLate({ base, mine, session }: MergeDocs): void {
  for (const { id, type, props } of base.all()) {
    const [own, theirs] = [mine.get(id)?.props, session.get(id)?.props]
    const left = own && theirs ? undefined : (own ?? theirs)
    for (const key in left) {
      const isLate = key === 'frozen' || key === 'file' || isObjectSettingKey(type, key)
      if (isLate && props[key] === undefined) putValue(base, id, key, left[key])
    }
  }
}

/** What the person changed and the session never had: of that, no collaborator has another version. */
export function sharedByNobody({ base, mine, session }: MergeDocs): void {
  for (const { id, type, props } of base.all()) {
    const [now, shared] = type === 'note' ? [] : [mine, session].map((doc) => doc.get(id)?.props)
    if (!now || !shared) continue
    const isNew = (key: string): boolean =>
      !(key in shared) && key in now && !same(now[key], props[key], key)
    base.unset(id, Object.keys(props).filter(isNew))
  }
}

/** Null, or that nobody has taken the control from its lane. */
const isNothing = (key: string, value: Json | undefined): boolean =>
  value === null || (value === false && key.startsWith(OVERRIDE_PREFIX))

/** Absent and nothing mean the same: both sides take the session's form. Gives the number of keys. */
export function nothingAsSession({ base, mine }: MergeDocs, current: Doc): number {
  let count = 0
  for (const { id, props } of base.all()) {
    // What the session no longer has takes the base's form.
    const now = current.get(id)?.props ?? props
    const own = mine.get(id)?.props ?? props
    const align = (key: string): void => {
      putValue(base, id, key, now[key])
      if (own[key] === undefined || isNothing(key, own[key])) putValue(mine, id, key, now[key])
      count++
    }
    for (const key in props) if (isNothing(key, props[key]) && now[key] === undefined) align(key)
    for (const key in now) if (isNothing(key, now[key]) && props[key] === undefined) align(key)
    for (const key in own)
      if (isNothing(key, own[key]) && now[key] === undefined && props[key] === undefined) align(key)
  }
  return count
}

/**
 * An update of Live gives its devices new knobs. Their defaults, taken for the person's doing, would cross
 * what collaborators with the newer Live have set there.
 */
export function newKnobsAsSession({ base, mine, session }: MergeDocs): number {
  let count = 0
  for (const { id, type, props } of base.all()) {
    // A device without its switch had told no knobs yet.
    if (type !== 'device' || !('p:0' in props) || !liveOwnDevice(props.className)) continue
    const now = session.get(id)?.props ?? {}
    for (const key in mine.get(id)?.props) {
      if (!PARAM_KEY.test(key) || key in props || !(key in now)) continue
      mine.unset(id, [key])
      count++
    }
  }
  return count
}

/**
 * Where the sound that the session has of a plug-in has its knobs inside, Live still tells where they stand. The session
 * has no value there that could have changed since.
 */
export function knobsInSounds({ base, mine, point, session }: MergeDocs): void {
  const isInside = (doc: Doc, id: string, key: string): boolean => doc.get(id)?.props[key] == null
  for (const { id, type, props } of base.all()) {
    if (type !== 'device') continue
    for (const [key, value] of Object.entries(props)) {
      if (value === null || !isPluginKnobKey(key)) continue
      if (!isInside(point, id, key) || !isInside(session, id, key)) continue
      if (same(mine.get(id)?.props[key], value, key)) mine.unset(id, [key])
      base.unset(id, [key])
    }
  }
}

/**
 * Live saves a plug-in that the app held off as switched off. Taken for the person's doing, that would
 * silence it for everyone. Gives "<id> <key>" of each.
 */
export function holdsAsAgreed({ base, mine }: MergeDocs, { live, ids }: ResumePoint): string[] {
  const atPoint = IdMap.from(ids)
  const agreed: string[] = []
  for (const device of live.nodes) {
    if (device.type !== 'device') continue
    const sig = textProp(device, '_nsig') ?? ''
    const inside = innerPlugins(device).filter((plugin) => plugin.held)
    const keys = inside.map(({ path }) => innerPowerKey({ sig, path }))
    if (device.props._held === true) keys.push('p:0')
    const id = atPoint.toDoc(device.id)
    for (const key of keys) {
      const before = base.get(id)?.props[key]
      if (mine.get(id)?.props[key] !== 0 || before === 0) continue
      putValue(mine, id, key, before)
      agreed.push(`${id} ${key}`)
    }
  }
  return agreed
}

/**
 * The base of values that the point's mirror lacks because the script's helper had not read them yet.
 * `first`: what it read when the Set loaded, with `_hands` naming the keys that the person touched since.
 */
export function firstReadBase(
  { base, mine, point, session }: MergeDocs,
  id: string,
  first: Props,
  log: Logger,
): void {
  const [before, now, then, shared] = [base, mine, point, session].map((doc) => doc.get(id)?.props)
  if (!before || !now || !then || !shared) return
  const hands = isPlainObject(first._hands) ? first._hands : {}
  const values: Props = {}
  for (const [key, value] of Object.entries(now)) {
    const theirs = shared[key]
    if (key in before || theirs == null || resumeKeyOf('device', key).class !== 'helper') continue
    if (key in hands) values[key] = NOT_KNOWN
    else if (!(key in first)) continue
    else if (same(value, first[key], key)) values[key] = value
    else values[key] = same(theirs, then[key], key) ? theirs : NOT_KNOWN
  }
  setBase(base, id, values, [now, shared], log)
}
