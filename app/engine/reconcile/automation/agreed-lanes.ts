// The lanes on which Live and the session last agreed. Resume points keep them, and when the person
// returns they are the base against which their own work on automation is merged.
import { pointsOf } from '@vantoro/core'
import type { Doc, DocNode, SyncClient } from '@vantoro/core'
import { samePoints } from '../../context/index.ts'
import type { OwnTime } from '../../context/index.ts'
import { isDefaultPoint, ownPoints } from '../../sets/index.ts'
import type { LaneRecord } from '../../sets/index.ts'
import { sameLoop } from './compare-lanes.ts'
import { createLane, lanesUnder, loopOf } from './doc-lanes.ts'
import { isUnread, lacksDevice } from './lane-baseline.ts'
import type { LaneRead, LanesById } from './lane-baseline.ts'
import { withTime } from './lane-edits.ts'
import { hasTwin } from './lane-twins.ts'

/** Of an envelope of the scripting interface only the loop is kept: its points are in Live's mirror. */
export const withoutMirrored = (lane: LaneRecord): LaneRecord =>
  lane.api ? { ...lane, points: [] } : lane

const hasPointsOf = (lane: LaneRecord, node: DocNode): boolean =>
  samePoints(ownPoints(pointsOf(node)), ownPoints(lane.points))

export class AgreedLanes {
  private readonly client: Pick<SyncClient, 'confirmedDoc' | 'seq'>
  private agreed: LanesById = new Map()
  /** The resume point was too old to say. */
  private unknown = false
  private cached: { baseline: LanesById; seq: number; list: LaneRecord[] } | null = null
  /** Live's lane and the checksum of the session's, as they were last compared. */
  private compared = new Map<string, { lane: LaneRecord; sum: string }>()

  /** What was sent to Live, which hasn't answered yet. */
  onTheWay: ReadonlyMap<string, DocNode> = new Map()

  constructor(client: Pick<SyncClient, 'confirmedDoc' | 'seq'>) {
    this.client = client
  }

  get count(): number | 'unknown' {
    return this.unknown ? 'unknown' : this.agreed.size
  }

  set(lanes: LanesById | 'unknown'): void {
    this.unknown = lanes === 'unknown'
    this.agreed = lanes === 'unknown' ? new Map() : lanes
    this.cached = null
    this.compared.clear()
  }

  list(baseline: LanesById): LaneRecord[] {
    const { confirmedDoc, seq } = this.client
    if (this.cached?.baseline === baseline && this.cached.seq === seq) return this.cached.list
    const agreed = new Map(
      [...this.agreed].filter(([id]) => baseline.has(id) || confirmedDoc.has(id)),
    )
    const before = this.compared
    this.compared = new Map()
    for (const [id, lane] of baseline) {
      const node = confirmedDoc.get(id)
      if (!node) continue
      // This is asked at every change of Live's, and a Set may have many thousands of points.
      const [sum, last] = [confirmedDoc.subtreeChecksum(id), before.get(id)]
      this.compared.set(id, { lane, sum })
      if ((last?.lane === lane && last.sum === sum) || !sameLoop(lane.loop, loopOf(node))) continue
      if (lane.api ? lane.loop !== undefined : this.hasSessionsPoints(id, lane))
        agreed.set(id, withoutMirrored(lane))
    }
    this.agreed = agreed
    this.cached = { baseline, seq, list: [...agreed.values()] }
    return this.cached.list
  }

  /** Both have moved with the person's time. */
  follow(own: OwnTime): void {
    this.agreed = withTime(this.agreed, own)
    this.cached = null
  }

  /** By the time that Live has these lanes, the session may have gone on. */
  sending(ids: Iterable<string>): void {
    const nodes = Array.from(ids, (id) => this.client.confirmedDoc.get(id) ?? []).flat()
    // The document changes points in place.
    const copyOf = (node: DocNode): DocNode => ({
      ...node,
      props: { ...node.props, points: [...pointsOf(node)] },
    })
    this.onTheWay = new Map(nodes.map((node) => [node.id, copyOf(node)]))
  }

  sent(lanes: LanesById): void {
    const taken = [...lanes].filter(([id, lane]) => {
      const node = this.onTheWay.get(id)
      return node && !lane.api && sameLoop(lane.loop, loopOf(node)) && hasPointsOf(lane, node)
    })
    this.onTheWay = new Map()
    this.agreed = new Map([...this.agreed, ...taken])
    this.cached = null
  }

  /** The read's lanes, and the agreed ones in place of those that couldn't be read. */
  asKnown(read: LaneRead): LanesById {
    return new Map([...this.agreed].filter(([id]) => isUnread(read, id)).concat([...read.lanes]))
  }

  /** Replaces the lanes in the two documents of a return's merge: agreed ones, and those Live has. */
  putReturn(read: LaneRead, base: Doc, mine: Doc, pointDoc: Doc | null | undefined): void {
    // Taken first: the point's document may be one of the two.
    const older = this.unknown ? this.presumedAgreed(read, pointDoc) : this.alikeIn(pointDoc, read)
    // A lane that couldn't be read, or only under its other name, or whose device wasn't in Live before
    // either, stays out of both sides, or it would look deleted.
    const isAway = (lane: LaneRecord): boolean =>
      hasTwin(lane, read.lanes) || lacksDevice(base, lane)
    const agreed = [...this.agreed, ...older].filter(
      ([id, lane]) => !isUnread(read, id) && (read.lanes.has(id) || !isAway(lane)),
    )
    this.replaceLanes(base, read, agreed)
    this.replaceLanes(mine, read, read.lanes)
    for (const [id, { api, loop }] of read.lanes)
      if (api && loop !== undefined) this.putLoop(id, loop, base, mine)
  }

  /** The scripting interface tells everything else of such an envelope. */
  private putLoop(id: string, loop: number[] | null, base: Doc, mine: Doc): void {
    const agreed = this.agreed.get(id)?.loop ?? null
    if (agreed) base.apply({ op: 'set', id, props: { loop: agreed } })
    // Without an agreed loop, Live may just not have been given the session's yet.
    if (loop || agreed) mine.apply({ op: 'set', id, props: { loop } })
  }

  private presumedAgreed(read: LaneRead, pointDoc: Doc | null | undefined): [string, LaneRecord][] {
    if (pointDoc) return [...lanesUnder(pointDoc, read.owners)]
    return [...read.lanes].filter(([id, lane]) => this.hasSessionsPoints(id, lane))
  }

  /** A file's lanes may have been shared only after it had counted as merged. */
  private alikeIn(pointDoc: Doc | null | undefined, { lanes }: LaneRead): [string, LaneRecord][] {
    return [...lanes].filter(([id, lane]) => {
      const node = this.agreed.has(id) ? undefined : pointDoc?.get(id)
      return node !== undefined && sameLoop(lane.loop, loopOf(node)) && hasPointsOf(lane, node)
    })
  }

  private replaceLanes(
    doc: Doc,
    { owners, lanes: inLive }: LaneRead,
    lanes: Iterable<[string, LaneRecord]>,
  ): void {
    for (const [id, lane] of lanesUnder(doc, owners)) if (!lane.api) doc.apply({ op: 'delete', id })
    for (const [id, lane] of lanes) {
      if (lane.api || !owners.has(lane.parent) || !doc.has(lane.parent) || doc.has(id)) continue
      // Each Live has its own default point, which is nobody's edit. A lane that the session lacks
      // brings Live's, which says what plays before its first point.
      const confirmed = this.client.confirmedDoc.get(id)
      const shared = confirmed ? pointsOf(confirmed) : (inLive.get(id) ?? lane).points
      const points = [...shared.filter(isDefaultPoint), ...ownPoints(lane.points)]
      doc.apply(createLane(id, { ...lane, points }))
    }
  }

  private hasSessionsPoints(id: string, lane: LaneRecord): boolean {
    const node = this.client.confirmedDoc.get(id)
    return node !== undefined && hasPointsOf(lane, node)
  }
}
