// The walk over the dirty nodes: each is found to be gone, new, changed, or waiting.
import { SONG_ID, isArrangementClip, laneOf } from '@vantoro/core'
import type { DocNode } from '@vantoro/core'
import type { LiveNode } from '../../live/index.ts'
import { ClipContents, isLeftToModule } from './clip-contents.ts'
import { newSample, planContentLoads } from './content-loads.ts'
import { diffNode } from './diff-node.ts'
import type { Findings } from './findings.ts'
import { waitsForLane, waitsForTake } from './lane-waits.ts'
import { CLIP_ENVELOPES_NOT_APPLIED } from './messages.ts'
import { planned } from './plan-result.ts'
import type { Planning } from './planning.ts'
import { kindDiffers, planRetype } from './retype.ts'
import { tracksInside } from './track-tree.ts'

export function walk(p: Planning): Findings {
  const found: Findings = {
    touched: new Set(),
    smallDeletes: [],
    structuralDeletes: [],
    ungroups: [],
    retypes: [],
    creates: [],
    remade: new Set(),
    updates: new Set(),
    misplaced: [],
    contents: new ClipContents(p),
  }
  for (const id of p.dirty) {
    const dn = p.doc.get(id)
    const type = (dn ?? p.removed.get(id))?.type
    if (type) found.touched.add(type)
    if (dn) visit(p, found, dn)
    else visitRemoved(p, found, id)
  }
  // Live moves a clip's envelopes along with its warp markers.
  for (const { cmd, docId } of found.updates) {
    if (cmd.c === 'set' && 'warps' in cmd.props) found.contents.rewriteEnvelopes(docId, 'in Live')
  }
  return found
}

function visitRemoved(p: Planning, found: Findings, docId: string): void {
  const was = p.removed.get(docId)
  const ln = was ? p.liveOf(was) : p.live(docId)
  if (!ln || p.deps.localOnly.has(ln.id) || (was && waitsForTake(p, was))) return
  const removal = { docId, ln }
  switch (ln.type) {
    case 'song':
    case 'master':
      return
    case 'note':
      return found.contents.removeNote(ln)
    case 'envelope':
      return found.contents.writeLiveEnvelope(docId, ln, null)
    case 'track':
    case 'return':
    case 'scene':
      if (p.deps.structure && holdsKnownTrack(p, ln)) found.ungroups.push(removal)
      else found.structuralDeletes.push(removal)
      return
    default:
      found.smallDeletes.push(removal)
  }
}

const holdsKnownTrack = (p: Planning, ln: LiveNode): boolean =>
  ln.props.kind === 'group' && tracksInside(p.shadow, ln.id).some((id) => p.docOf(id))

function visit(p: Planning, found: Findings, dn: DocNode): void {
  const { deps } = p
  if (dn.type === 'lane' || dn.type === 'conflict') return
  if (dn.type === 'song' || dn.type === 'master') {
    const ln = p.shadow.get(dn.id)
    if (ln) diffNode(p, found, dn, ln, {})
    return
  }
  if (dn.type === 'envelope' && isLeftToModule(p.doc, dn)) {
    if (deps.clipEnvelopes) return
    return p.notice({ docId: '', code: 'clipenv_native', message: CLIP_ENVELOPES_NOT_APPLIED })
  }
  const ln = p.liveOf(dn)
  const isDraggable = dn.type === 'device' || (dn.type === 'clip' && ln?.props._recording !== true)
  // It was dragged there, and comes back once this Live has room.
  if (ln && isDraggable && deps.isInRoomless?.(dn.id)) {
    found.smallDeletes.push({ docId: dn.id, ln })
    return
  }
  if (p.hasFailed(dn)) return

  if (dn.type === 'device' && (deps.keptOut?.(dn.id) || (ln && isOnEmptyGroup(p, dn)))) {
    if (ln) found.smallDeletes.push({ docId: dn.id, ln })
    return
  }
  if (waitsForTake(p, dn) || (isArrangementClip(dn) && waitsForLane(p, dn))) return
  // It leaves the session in a moment; until then it must not take the later one's place.
  if (dn.type === 'locator' && p.locatorLosers(SONG_ID).has(dn.id)) return
  if (ln) visitPresent(p, found, dn, ln)
  else found.creates.push(dn)
}

/** No Live has a group without tracks, so none has its devices until it gets a track again. */
const isOnEmptyGroup = (p: Planning, { parent }: DocNode): boolean =>
  !p.inLive(parent!) &&
  p.doc.get(parent!)?.props.kind === 'group' &&
  !p.tracks.some(({ props }) => props.group === parent)

function visitPresent(p: Planning, found: Findings, dn: DocNode, ln: LiveNode): void {
  if (dn.type === 'note') return visitNote(p, found, dn, ln)
  // Live can't move a clip into which it records, and a copy in its place would end the take.
  if (dn.type === 'clip' && ln.props._recording === true) {
    p.result.laneWaits.add(dn.id)
    return
  }
  // A move would bring it into the track's main lane, over what lies there: it is made anew in its own.
  if (dn.type === 'clip' && laneOf(dn) !== '' && p.ids.toLive(dn.parent) !== ln.parent) {
    found.smallDeletes.push({ docId: dn.id, ln })
    p.defer(dn.id)
    return
  }
  if (kindDiffers(dn, ln)) return changeKind(p, found, dn, ln)
  if (dn.type === 'device' && ln.props._deleting === true) {
    found.updates.add(planned(dn.id, { c: 'hold', id: ln.id, on: false, why: 'delete' }))
  }
  const file = newSample(p.deps, dn, ln)
  if (file && p.deps.filePath(file)) {
    found.remade.add(dn.id)
    found.creates.push(dn)
    return
  }
  if (file) {
    p.needFile(dn.id, file)
    p.defer(dn.id)
  }
  const loads = planContentLoads(p, found.updates, dn, ln)
  if (loads) diffNode(p, found, dn, ln, loads)
}

function visitNote(p: Planning, found: Findings, dn: DocNode, ln: LiveNode): void {
  const { losers, cuts } = p.noteLimits(dn.parent!)
  if (losers.has(dn.id)) return
  // Nearly every note is as it should be when a whole Set is planned.
  const isSame = Object.keys(dn.props).every((key) => dn.props[key] === ln.props[key])
  if (!isSame || cuts.has(dn.id)) diffNode(p, found, dn, ln, {})
}

/** Live changes no frozen track's kind. One that the session wants frozen is thawed at the last moment. */
function changeKind(p: Planning, found: Findings, dn: DocNode, ln: LiveNode): void {
  const isFrozen = ln.props.frozen === true
  const thaw = (): void => {
    found.updates.add(planned(dn.id, { c: 'set', id: ln.id, props: { frozen: false } }))
    p.defer(dn.id)
  }
  if (isFrozen && dn.props.frozen !== true) return thaw()
  const retype = planRetype(p, dn, ln)
  if (!retype) p.result.kindWaits.add(dn.id)
  else if (p.removalsWait) p.result.pauseWaits.add(dn.id)
  else if (p.deps.toRemake?.has(dn.id)) {
    found.remade.add(dn.id)
    found.creates.push(dn)
  } else if (!isFrozen || p.deps.thawLimit?.(dn.id)) found.retypes.push(retype)
  else {
    p.result.thawed.add(dn.id)
    thaw()
  }
}
