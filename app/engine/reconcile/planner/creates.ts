// The order of the creates, and what each of them waits for.
import { clipSpan, isArrangementClip, laneOf } from '@vantoro/core'
import type { DocNode, NodeType } from '@vantoro/core'
import { fileHash, isInstrument } from '../../context/index.ts'
import { createCommand } from './create-command.ts'
import type { Findings } from './findings.ts'
import { planned } from './plan-result.ts'
import type { Planning } from './planning.ts'
import { kindDiffers } from './retype.ts'

/** Making one of these takes the selection, or the control that the person holds. */
const INTERRUPTS: ReadonlySet<NodeType> = new Set(['device', 'track', 'return'])

export function emitCreates(p: Planning, found: Findings): void {
  const { pauseWaits, laneWaits } = p.result
  const retyped = new Set(found.retypes.map(({ docId }) => docId))
  for (const dn of parentsFirst(found.creates)) {
    const parent = dn.parent!
    if (pauseWaits.has(parent)) pauseWaits.add(dn.id)
    else if (laneWaits.has(parent)) laneWaits.add(dn.id)
    else if (!p.willExist(parent)) p.defer(dn.id)
    else if (dn.type === 'note') found.contents.addNote(dn)
    else if (dn.type === 'envelope') found.contents.writeEnvelope(dn)
    else if (!retyped.has(parent) && waitsForKind(p, dn)) p.defer(dn.id)
    else if (!waitsForInstrument(p, dn)) emitCreate(p, found, dn)
  }
  deferContents(p, found)
}

/** An object that Live lost is made again: what it holds hasn't changed, and must follow all the same. */
function deferContents(p: Planning, { creates }: Findings): void {
  if (p.created.size === 0) return
  const byParent = Map.groupBy(creates, ({ parent }) => parent)
  for (const liveId of p.created.keys()) {
    const id = p.ids.toDoc(liveId)
    if (p.doc.childCount(id) === (byParent.get(id)?.length ?? 0)) continue
    for (const child of p.doc.children(id)) if (!p.dirty.has(child.id)) p.defer(child.id)
  }
}

function emitCreate(p: Planning, found: Findings, dn: DocNode): void {
  const cmd = createCommand(p, dn)
  if (!cmd) return
  if (found.remade.has(dn.id)) {
    p.emit(planned(dn.id, { c: 'delete', id: cmd.id }))
    found.contents.rewriteEnvelopes(dn.id, 'all')
  }
  const loads = 'preset' in cmd ? fileHash(dn.props.preset) : null
  p.emitUnless(p.deps.pause && INTERRUPTS.has(dn.type), planned(dn.id, cmd, loads ?? undefined))
}

function parentsFirst(creates: readonly DocNode[]): DocNode[] {
  const ofSong: DocNode[] = []
  const ofTracks: DocNode[] = []
  const ofClips: DocNode[] = []
  for (const dn of creates) {
    if (dn.type === 'note' || dn.type === 'envelope') ofClips.push(dn)
    else if (dn.type === 'clip' || dn.type === 'device' || dn.type === 'take') ofTracks.push(dn)
    else ofSong.push(dn)
  }
  return ofSong.concat(earliestFirst(ofTracks), ofClips)
}

/** The Arrangement clips of each lane change places so that they come in the order of their starts. */
function earliestFirst(nodes: readonly DocNode[]): DocNode[] {
  const laneKey = (clip: DocNode): string => `${clip.parent}|${laneOf(clip)}`
  const lanes = Map.groupBy(nodes.filter(isArrangementClip), laneKey)
  for (const clips of lanes.values()) {
    clips.sort((a, b) => clipSpan(b)[0] - clipSpan(a)[0] || (a.id < b.id ? 1 : -1))
  }
  return nodes.map((dn) => (isArrangementClip(dn) ? lanes.get(laneKey(dn))!.pop()! : dn))
}

/** Whether Live's track is of a kind that doesn't take the clip or the device. */
function waitsForKind(p: Planning, dn: DocNode): boolean {
  if (dn.type !== 'clip' && dn.type !== 'device') return false
  const [track, ln] = [p.doc.get(dn.parent!), p.live(dn.parent!)]
  if (track?.type !== 'track' || !ln) return false
  if (kindDiffers(track, ln)) {
    p.result.kindWaits.add(track.id)
    return true
  }
  const { kind } = dn.props
  if (dn.type === 'clip') return kind !== ln.props.kind
  return ln.props.kind === 'audio' && (kind === 'instrument' || kind === 'midi_effect')
}

/** A new instrument replaces the one that Live's track holds, so that one must go or move first. */
function waitsForInstrument(p: Planning, dn: DocNode): boolean {
  if (!isInstrument(dn)) return false
  const losers = p.instrumentLosers(dn.parent!)
  if (!losers.has(dn.id)) {
    const isTaken =
      losers.values().some((id) => p.inLive(id)) ||
      p.shadow
        .children(p.ids.toLive(dn.parent!), 'device')
        .some((ln) => isInstrument(ln) && !p.deleting.has(ln.id) && !p.deps.localOnly.has(ln.id))
    if (!isTaken) return false
    p.defer(dn.id)
  }
  p.result.instrumentWaits.add(dn.id)
  return true
}
