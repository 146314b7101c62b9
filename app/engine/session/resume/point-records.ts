// The conflict records of a resume point, with what this computer had done to them that the relay had not
// confirmed yet.
import { canonicalJson, cloneValue, createOpOf } from '@vantoro/core'
import type { Doc, DocOp, Props } from '@vantoro/core'
import { decidesHere, opsIn } from '../../return/index.ts'
import type { Me } from '../../return/index.ts'
import type { ResumePoint } from '../store/index.ts'

export interface PointRecord {
  /** Undefined once it was deleted. */
  props: Props | undefined
  pending: DocOp[]
}

const isOpen = (props: Props | undefined): props is Props =>
  !!props && (props.status ?? 'open') === 'open'

export function recordsAt(point: ResumePoint): Map<string, PointRecord> {
  const records = new Map<string, PointRecord>()
  for (const { id, type, props } of point.doc.nodes)
    if (type === 'conflict') records.set(id, { props, pending: [] })
  for (const op of point.pending) {
    if (op.op === 'create' && op.type === 'conflict' && !records.has(op.id))
      records.set(op.id, { props: undefined, pending: [] })
    const record = records.get(op.id)
    if (!record) continue
    record.pending.push(op)
    if (op.op === 'create') record.props = op.props
    else if (op.op === 'delete') record.props = undefined
    else if (op.op === 'set') record.props &&= { ...record.props, ...op.props }
  }
  return records
}

/** The records that this computer had decided without the relay knowing. */
export function decidedIn(records: ReadonlyMap<string, PointRecord>): Set<string> {
  const decides = (op: DocOp): boolean =>
    op.op === 'delete' || (op.op === 'set' && !isOpen(op.props))
  const decided = [...records].filter(
    ([, { props, pending }]) => !isOpen(props) && pending.some(decides),
  )
  return new Set(decided.map(([id]) => id))
}

/** The author's version, where they decided for it. */
export function versionKept(records: ReadonlyMap<string, PointRecord>, id: string): DocOp[] {
  const props = records.get(id)?.props
  return props?.status === 'mine' ? opsIn(props.mine) : []
}

/**
 * Has the merge carry unconfirmed decisions as the person's work, and unconfirmed records too: such a
 * record may hold the only copy of their version. Gives the number of records.
 */
export function recordsInto(
  { base, mine, point, session }: Record<'base' | 'mine' | 'point' | 'session', Doc>,
  records: ReadonlyMap<string, PointRecord>,
): number {
  const touched = [...records].filter(([, { pending }]) => pending.length > 0)
  for (const [id, { pending }] of touched) {
    const confirmed = point.get(id)
    // The create may have reached the relay, and only its answer was lost.
    const known = confirmed ? createOpOf(confirmed) : session.has(id) ? pending[0] : undefined
    if (known) for (const doc of [base, mine]) doc.apply(cloneValue(known))
    for (const op of pending) mine.apply(cloneValue(op))
  }
  return touched.length
}

/** Before version 3 the previews of open conflicts stood among a point's pending operations. */
export function pointAsWritten(
  point: ResumePoint,
  me: Me,
  session: Doc,
  local: (id: string) => DocOp[] | undefined,
): ResumePoint {
  if (point.version === 3) return point
  const owners = new Map<string, string>()
  for (const [id, { props }] of recordsAt(point)) {
    if (!isOpen(props) || !decidesHere(props, me)) continue
    const inline = opsIn(props.mine)
    const isLocal = inline.length === 0 && (props.local || session.get(id)?.props.local)
    for (const text of (isLocal ? (local(id) ?? []) : inline).map(canonicalJson)) {
      if (!owners.has(text)) owners.set(text, id)
    }
  }
  const byRecord = Map.groupBy(point.pending, (op) => owners.get(canonicalJson(op)))
  const pending = byRecord.get(undefined) ?? []
  byRecord.delete(undefined)
  return byRecord.size === 0 ? point : { ...point, pending, previews: Object.fromEntries(byRecord) }
}
