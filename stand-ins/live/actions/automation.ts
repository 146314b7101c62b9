// Automation follows the object that it controls.
import type { OpenSet } from '../set/open-set.ts'
import { targetReferences } from '../set/targets.ts'

/** Takes the envelopes that move an object out of a track's clips. */
export function dropEnvelopes(set: OpenSet, track: string, id: string): void {
  for (const clip of set.tree.children(track, 'clip')) {
    for (const lane of set.tree.lanesOf(clip.id)) {
      if (targetReferences(lane.target, id)) set.tree.dropLane(lane)
    }
    for (const envelope of set.tree.children(clip.id, 'envelope')) {
      if (targetReferences(envelope.props.target, id)) set.tree.remove(envelope.id)
    }
  }
}

/** A device's lanes in the Arrangement follow it to another track; the old track's clips lose theirs. */
export function moveAutomation(set: OpenSet, device: string, from: string, to: string): void {
  for (const lane of set.tree.lanesOf(from)) {
    if (!targetReferences(lane.target, device)) continue
    set.tree.dropLane(lane)
    set.tree.putLane({ ...lane, parent: to })
  }
  dropEnvelopes(set, from, device)
}
