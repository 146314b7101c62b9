// A lane in Live's ids and in the document's.
import { isUnmappedTarget } from '../../live/index.ts'
import type { IdMap } from '../../live/index.ts'
import type { LaneRecord } from '../../sets/index.ts'
import type { Grants, LaneName, LiveLane } from './helper-protocol.ts'
import { LaneIds } from './lane-ids.ts'
import { isEmpty } from './lane-steps.ts'

export class LaneForms {
  readonly ids = new LaneIds()
  private readonly map: IdMap
  private readonly grants: Grants

  constructor(map: IdMap, grants: Grants) {
    this.map = map
    this.grants = grants
  }

  /** Whether lanes of this sort travel through the helper at all. */
  isCarried({ clip, api }: Pick<LiveLane, 'clip' | 'api'>): boolean {
    return (!clip || this.grants.clipsOn) && (!api || this.grants.loopsOn)
  }

  ownerOf({ parent }: LaneName): string {
    return this.map.toDoc(parent)
  }

  idOf(name: LaneName): string {
    return this.ids.of(this.toDoc(name))
  }

  toLive({ parent, target, type }: LaneRecord): LaneName {
    const { map } = this
    return {
      parent: map.toLive(parent),
      target: map.target(target, 'toLive'),
      clip: type === 'envelope',
    }
  }

  /** Null for a lane that is nothing to the session. */
  toRecord(lane: LiveLane): LaneRecord | null {
    const { kind, points, api, loop } = lane
    if (!this.isCarried(lane) || (!api && isEmpty(lane, this.grants))) return null
    const record: LaneRecord = { ...this.toDoc(lane), kind, points }
    if (this.grants.loopsOn && loop !== undefined) record.loop = loop
    if (api) record.api = true
    return isUnmappedTarget(record.target) ? null : record
  }

  private toDoc(name: LaneName): Pick<LaneRecord, 'parent' | 'target' | 'type'> {
    const target = this.map.target(name.target, 'toDoc')
    return { parent: this.ownerOf(name), target, ...(name.clip && { type: 'envelope' }) }
  }
}
