// The document's lane and envelope nodes as lane records, and back.
import { hasPoints, isNativeEnvelope, pointsOf } from '@vantoro/core'
import type { CreateOp, Doc, DocChange, DocNode } from '@vantoro/core'
import type { LaneKind, LaneRecord } from '../../sets/index.ts'

export const loopOf = (node: DocNode): number[] | null =>
  Array.isArray(node.props.loop) ? (node.props.loop as number[]) : null

/** The record shares the node's points, which the document changes in place. */
function recordOf(doc: Doc, node: DocNode): LaneRecord | null {
  const { parent, type, props } = node
  const { target, kind = 'float' } = props
  if (parent === null || typeof target !== 'string' || !hasPoints(type)) return null
  const lane = { parent, target, kind: kind as LaneKind, points: pointsOf(node) }
  if (type === 'lane') return lane
  const isNative = isNativeEnvelope(doc.get(parent)?.props.view, target)
  return { ...lane, type: 'envelope', loop: loopOf(node), ...(!isNative && { api: true }) }
}

/** Every lane and envelope under these owners, by id. */
export function lanesUnder(
  doc: Doc,
  owners: ReadonlySet<string>,
  ids: Iterable<string> = doc.all().map(({ id }) => id),
): Map<string, LaneRecord> {
  const lanes = new Map<string, LaneRecord>()
  for (const id of ids) {
    const node = doc.get(id)
    const lane = node && recordOf(doc, node)
    if (lane && owners.has(lane.parent)) lanes.set(id, lane)
  }
  return lanes
}

export function createLane(id: string, lane: LaneRecord): CreateOp {
  const { parent, target, kind, points, type, loop } = lane
  return type === 'envelope'
    ? { op: 'create', id, type, parent, props: { target, points, ...(loop && { loop }) } }
    : { op: 'create', id, type: 'lane', parent, props: { target, kind, points } }
}

/** Knows the document's lanes and envelopes, so that a cycle needn't walk past every note. */
export class DocLaneIndex {
  private doc: Doc | null = null
  /** By id: when others last drew there. */
  private lanes = new Map<string, number>()

  under(doc: Doc, owners: ReadonlySet<string>): Map<string, LaneRecord> {
    if (doc !== this.doc) {
      this.doc = doc
      const drawn = doc.all().filter(({ type }) => hasPoints(type))
      this.lanes = new Map(drawn.map(({ id }) => [id, this.drawnAt(id)]))
    }
    return lanesUnder(doc, owners, this.lanes.keys())
  }

  drawnAt(id: string): number {
    return this.lanes.get(id) ?? -Infinity
  }

  /** Follows the changes, and gives the lanes and envelopes that they are about. `at`: when others made them. */
  follow(doc: Doc, changes: readonly DocChange[], at = -Infinity): LaneRecord[] {
    const touched: LaneRecord[] = []
    for (const change of changes) {
      const node = 'node' in change ? change.node : doc.get(change.id)
      const lane = node && recordOf(doc, node)
      if (!lane) continue
      touched.push(lane)
      if (doc.has(node.id)) this.lanes.set(node.id, Math.max(at, this.drawnAt(node.id)))
      else this.lanes.delete(node.id)
    }
    return touched
  }

  /** Changes are no longer followed. */
  forget(): void {
    this.doc = null
  }
}
