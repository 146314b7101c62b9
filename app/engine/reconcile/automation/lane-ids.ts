// A lane's id in the document is a hash of its parent and target. Every cycle asks for all of them.
import { envelopeId, laneId } from '@vantoro/core'
import type { LaneRecord } from '../../sets/index.ts'

type LaneName = Pick<LaneRecord, 'parent' | 'target' | 'type'>

export const laneKey = ({ parent, target, type }: LaneName): string =>
  type === 'envelope' ? envelopeId(parent, target) : laneId(parent, target)

/** `laneKey`, computed once for each lane. */
export class LaneIds {
  private readonly known = new Map<string, string>()

  of(lane: LaneName): string {
    const name = `${lane.type}\0${lane.parent}\0${lane.target}`
    let id = this.known.get(name)
    if (id === undefined) this.known.set(name, (id = laneKey(lane)))
    return id
  }

  byId(lanes: Iterable<LaneRecord>): Map<string, LaneRecord> {
    return new Map(Array.from(lanes, (lane) => [this.of(lane), lane]))
  }
}
