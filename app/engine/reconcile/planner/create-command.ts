// The "create" of a node that Live hasn't got.
import { clipSpan, isFileRef, laneOf, spansOverlap } from '@vantoro/core'
import type { DocNode, Props, Span } from '@vantoro/core'
import { textProp } from '../../context/index.ts'
import type { CreateClipCommand, CreateCommand } from '../../live/index.ts'
import { insertInOrder, listKeyOf, siblingsOf } from './child-order.ts'
import { pathOrFetch } from './content-loads.ts'
import { deviceFields } from './create-device.ts'
import { grooveState } from './grooves.ts'
import { isPeersKey, isPlanned } from './planned-keys.ts'
import type { Planning } from './planning.ts'
import { deferRouting, deferSources } from './routing.ts'
import { liveGroupOf } from './track-tree.ts'

/** In beats: what Live gives a clip that has no length. */
const DEFAULT_LENGTH = 4

interface Base {
  c: 'create'
  id: string
  props: Props
}

/** Null when it can't be made, or not yet: the plan's result says why. */
export function createCommand(p: Planning, dn: DocNode): CreateCommand | null {
  const { type } = dn
  const id = p.ids.toLive(dn.id)
  const parent = p.ids.toLive(dn.parent!)
  const base: Base = { c: 'create', id, props: p.liveProps(dn, (key) => isPeersKey(dn, key)) }
  switch (type) {
    case 'track':
      deferRouting(p, dn, base.props)
      // It is frozen once its clips and devices are there.
      if (dn.props.frozen === true) p.defer(dn.id)
      if (dn.props.kind === 'group') return createGroup(p, dn, base)
      return { ...base, type, index: indexFor(p, dn) }
    case 'return':
      deferRouting(p, dn, base.props)
      // Live appends it: it is moved before the others once it is there.
      if (indexFor(p, dn) < p.list('returns').length - 1) p.defer(dn.id)
      return { ...base, type }
    case 'scene':
      return { ...base, type, index: indexFor(p, dn) }
    case 'locator':
      return { ...base, type }
    case 'take':
      p.list(listKeyOf(p, dn)).push(id)
      return { ...base, type, parent }
    case 'device': {
      deferSources(p, dn, base.props)
      const fields = deviceFields(p, dn, base.props)
      return fields && { ...base, ...fields, type, parent, index: indexFor(p, dn) }
    }
    case 'clip':
      return createClip(p, dn, { ...base, type, parent })
    case 'groove':
      return prepareGroove(p, dn, base.props) ? { ...base, type, parent } : null
    default:
      return null
  }
}

/** Where the new object goes in its list; later creates of the plan count it. */
function indexFor(p: Planning, dn: DocNode): number {
  const siblings = dn.type === 'track' ? p.tree.map(([track]) => track) : siblingsOf(p.doc, dn)
  const wanted = siblings.map(({ id }) => p.ids.toLive(id))
  return insertInOrder(p.list(listKeyOf(p, dn)), p.ids.toLive(dn.id), wanted)
}

function createGroup(p: Planning, dn: DocNode, base: Base): CreateCommand | null {
  if (!p.deps.structure) {
    const message = "Vantoro can't create group tracks in this Live"
    p.result.unsupported.push({ docId: dn.id, code: 'unsupported', message })
    return null
  }
  // Somebody else has just put its tracks into another group. It is made if it gets a track again.
  if (!p.tracks.some(({ props }) => props.group === dn.id)) return null
  const members = groupMembers(p, dn)
  if (members.length === 0) {
    p.defer(dn.id)
    return null
  }
  const list = p.list('tracks')
  const first = list.findIndex((id) => members.includes(id))
  list.splice(Math.max(first, 0), 0, base.id)
  return { ...base, type: 'track', members }
}

/** Live groups only tracks of one level; the others are dragged in later. */
function groupMembers(p: Planning, group: DocNode): string[] {
  const present = p.tracks
    .filter(({ id, props }) => props.group === group.id && p.inLive(id))
    .map(({ id }) => p.ids.toLive(id))
  return present.filter((id) => liveGroupOf(p.shadow, id) === liveGroupOf(p.shadow, present[0]!))
}

function createClip(p: Planning, dn: DocNode, cmd: CreateClipCommand): CreateCommand | null {
  const { deps } = p
  const { props } = cmd
  const later = (): null => {
    p.defer(dn.id)
    return null
  }
  const scene = textProp(dn, 'scene')
  const take = textProp(dn, 'take')
  if (dn.props.view === 'session' && !(scene && (p.inLive(scene) || p.doc.has(scene))))
    return later()
  if (take !== undefined && !p.inLive(take)) return p.doc.has(take) ? later() : null
  // The session has found another slot for the take, which goes there once it has ended.
  if (scene && p.recordedScenes(cmd.parent).has(props.scene)) {
    p.result.laneWaits.add(dn.id)
    return later()
  }

  const { groove, grooveId, file } = dn.props
  if (!deps.grooveIds) delete props.grooveId
  const state = grooveState(p, groove, grooveId)
  if (state !== 'here') {
    delete props.groove
    delete props.grooveId
  }
  if (state === 'coming') p.defer(dn.id)
  // Live would give it the pool's default groove.
  const hasNone = state === 'lacking' || (groove === undefined && grooveId === undefined)
  if (hasNone && deps.clipGroove && isPlanned(dn, 'groove', deps.held)) props.groove = null

  if (dn.props.kind === 'audio') {
    if (!isFileRef(file)) {
      p.result.fileless.add(dn.id)
      return later()
    }
    const path = pathOrFetch(p, dn, file)
    if (!path) return later()
    cmd.path = path
  }
  if (dn.props.view === 'arrangement' && !deps.cutUntold?.(dn.id)) cmd.over = covered(p, cmd)
  return cmd
}

function covered(p: Planning, cmd: CreateClipCommand): string[] {
  const [start, end] = clipSpan(cmd)
  const span: Span = [start, end > start ? end : start + DEFAULT_LENGTH]
  return p.shadow
    .children(cmd.parent, 'clip')
    .filter((ln) => ln.props.view === 'arrangement' && laneOf(ln) === laneOf(cmd))
    .filter((ln) => spansOverlap(span, clipSpan(ln)))
    .map(({ id }) => id)
}

/** Puts the local path in place of the groove's file. False when it can't be made, or not yet. */
function prepareGroove(p: Planning, dn: DocNode, props: Props): boolean {
  delete props.file
  const file = isFileRef(dn.props.file) ? p.deps.grooveFile?.(dn) : undefined
  switch (file?.kind) {
    case 'unsupported':
      p.result.unsupported.push({ docId: dn.id, code: 'groove_file', message: file.message })
      return false
    case 'need':
      p.needFile(dn.id, file.ref, true)
      p.defer(dn.id)
      return false
    case 'path':
      props.file = file.path
  }
  return true
}
