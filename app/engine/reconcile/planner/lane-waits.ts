// Live plays one clip at a time in a lane, and a clip put over another would cut it. What others have put where a clip
// still lies in Live waits until that leaves: because the person is busy, or for a take lane, where two clips overlap.
import { clipSpan, isArrangementClip, laneOf, spansOverlap } from '@vantoro/core'
import type { DocNode } from '@vantoro/core'
import { standsInLive } from '../lookups.ts'
import type { Planning } from './planning.ts'

export function waitsForLane(p: Planning, clip: DocNode): boolean {
  const track = clip.parent!
  if (standsInLive(p, clip)) return false
  const isKeptOut = p.keptOutOfLane(track).has(clip.id)
  if (!isKeptOut && !p.laneLosers(track).has(clip.id) && !isAheadOfTake(p, clip)) return false
  p.result.laneWaits.add(clip.id)
  if (isKeptOut) p.defer(clip.id)
  return true
}

/** Others have moved parts of the song while the person records: Live keeps it as it is until the take ends. */
export function waitsForTake(p: Planning, node: DocNode): boolean {
  const isPlaced = node.type === 'locator' || isArrangementClip(node)
  if (!p.deps.staysForTake || !isPlaced || isInPlace(p, node)) return false
  p.result.laneWaits.add(node.id)
  return true
}

const isInPlace = (p: Planning, node: DocNode): boolean =>
  p.doc.has(node.id) &&
  (node.type === 'locator' ? p.liveOf(node)?.props.time === node.props.time : standsInLive(p, node))

/** A running take records over whatever is put in front of it, however far that is. */
function isAheadOfTake(p: Planning, clip: DocNode): boolean {
  if (laneOf(clip) !== '') return false
  const [, end] = clipSpan(clip)
  return p.runningTakes(p.ids.toLive(clip.parent!)).some((take) => end > clipSpan(take)[0])
}

/** Those that would cut a clip which isn't to leave its place in Live yet, or one that is kept out itself. */
export function keptOutOfLane(p: Planning, track: string): Set<string> {
  const losers = p.laneLosers(track)
  const isStaying = ({ id }: DocNode): boolean => losers.has(id) || !p.dirty.has(id)
  const clips = p.doc.children(track, 'clip').filter(isArrangementClip)
  const misplaced = clips.filter((clip) => losers.has(clip.id) || !standsInLive(p, clip))
  const staying = misplaced.filter(isStaying)
  const moving = new Set(misplaced).difference(new Set(staying))
  const keptOut = new Set<string>()
  for (const one of staying) {
    const live = p.liveOf(one)
    if (!live) continue
    for (const clip of moving) {
      if (laneOf(clip) !== laneOf(one) || !spansOverlap(clipSpan(clip), clipSpan(live))) continue
      moving.delete(clip)
      keptOut.add(clip.id)
      staying.push(clip)
    }
  }
  return keptOut
}
