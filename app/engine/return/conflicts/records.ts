// The conflict records of the document, and their two versions wherever those are kept: in the record, in
// this computer's choices when they are too large for it, or in a held preview.
import {
  CONFLICT_MAX_BYTES,
  LIMITS,
  SONG_ID,
  isFileRef,
  parseOps,
  specFor,
  validateValue,
} from '@vantoro/core'
import type { DocNode, DocOp, FileRef, Json, Props, SyncClient } from '@vantoro/core'
import { textProp } from '../../context/index.ts'
import type { Choices, DecidedHow, Side } from './choices.ts'

const STATUSES = ['open', 'mine', 'theirs', 'both'] as const
export type Status = (typeof STATUSES)[number]

/** This person, and this installation. */
export interface Me {
  name: string
  peer?: string
}

export interface ConflictRecord {
  id: string
  target: string
  kind: string
  what: string
  status: Status
  author: string
  other: string | null
  at: number
  resolvedBy: string | null
  resolvedAt: number | null
  /** This computer decides it. */
  here: boolean
  props: Props
}

export interface ConflictView extends Pick<
  ConflictRecord,
  'id' | 'kind' | 'what' | 'status' | 'author' | 'other' | 'at'
> {
  /** Its place in the list of this moment, from 1. */
  n: number
  /** This computer decides it. */
  mine: boolean
  /** Which version Live plays, while it is open and decided here. */
  preview: Side | null
  gone: boolean
  decided: { by: string | null; how: DecidedHow | null; at: number; byMe: boolean } | null
}

export const shortName = ({ name }: Me): string => name.slice(0, LIMITS.maxPeerName)

export const decidesHere = ({ authorPeer, author }: Props, me: Me): boolean =>
  typeof authorPeer === 'string'
    ? authorPeer === me.peer
    : me.peer === undefined && author === shortName(me)

const read = new WeakMap<Json[], DocOp[]>()

/** None for a list that holds anything else: every editor may write a record, and the document checks little of it. */
export function opsIn(value: Json | undefined): DocOp[] {
  if (!Array.isArray(value)) return []
  const known = read.get(value)
  if (known) return known
  // A large Drum Rack has more props than one operation may send: they are split when the version is sent.
  const parsed = parseOps(value, Infinity)
  const ops = typeof parsed === 'string' ? [] : parsed
  read.set(value, ops)
  return ops
}

export const keysSetOn = (id: string, ops: readonly DocOp[]): string[] =>
  ops.flatMap((op) => (op.op === 'set' && op.id === id ? Object.keys(op.props) : []))

const localKey = (id: string, side: Side): string => (side === 'mine' ? id : `${id}:theirs`)

function recordOf(node: DocNode, me: Me): ConflictRecord {
  const { id, props } = node
  const { at, resolvedAt } = props
  return {
    id,
    target: textProp(node, 'target') ?? '',
    kind: textProp(node, 'kind') ?? 'value',
    what: textProp(node, 'what') ?? 'an item',
    status: STATUSES.find((status) => status === props.status) ?? 'open',
    author: textProp(node, 'author') ?? 'someone',
    other: textProp(node, 'other') ?? null,
    at: typeof at === 'number' ? at : 0,
    resolvedBy: textProp(node, 'resolvedBy') ?? null,
    resolvedAt: typeof resolvedAt === 'number' ? resolvedAt : null,
    here: decidesHere(props, me),
    props,
  }
}

export const isOpenHere = ({ status, here }: ConflictRecord): boolean => here && status === 'open'

const inListOrder = (a: ConflictRecord, b: ConflictRecord): number =>
  Number(a.status !== 'open') - Number(b.status !== 'open') || a.at - b.at || (a.id < b.id ? -1 : 1)

export class Records {
  readonly me: Me
  /** By record: keys that Live told inside a previewed device for the first time. */
  readonly inside = new Map<string, Props>()

  private readonly client: SyncClient
  private readonly choices: Choices

  constructor(client: SyncClient, me: Me, choices: Choices) {
    this.client = client
    this.me = me
    this.choices = choices
  }

  /** In the order of the list. */
  all(doc = this.client.doc): ConflictRecord[] {
    return doc
      .children(SONG_ID, 'conflict')
      .map((node) => recordOf(node, this.me))
      .sort(inListOrder)
  }

  /** The record, if it is open and this computer decides it. */
  openHere(id: string): ConflictRecord | undefined {
    const node = this.client.doc.get(id)
    const record = node?.type === 'conflict' ? recordOf(node, this.me) : undefined
    return record && isOpenHere(record) ? record : undefined
  }

  plays({ id }: ConflictRecord): Side {
    return this.choices.ab.get(id) ?? 'mine'
  }

  /** How the record's present decision was made, if it was made here. */
  decidedHow({ id, resolvedAt }: ConflictRecord): DecidedHow | null {
    const note = this.choices.decided.get(id)
    return note?.at === resolvedAt ? note.how : null
  }

  list(): ConflictView[] {
    return this.all().map((record, index) => {
      const { id, kind, what, status, author, other, at, here, target, resolvedBy, resolvedAt } =
        record
      const how = this.decidedHow(record)
      return {
        n: index + 1,
        id,
        kind,
        what,
        status,
        author,
        other,
        mine: here,
        preview: isOpenHere(record) ? this.plays(record) : null,
        at,
        gone: !this.client.confirmedDoc.has(target),
        decided:
          status === 'open'
            ? null
            : { by: resolvedBy, how, at: resolvedAt ?? at, byMe: how !== null },
      }
    })
  }

  /** A version as it is stored; empty when this computer doesn't have it. */
  stored({ id, props }: ConflictRecord, side: Side): DocOp[] {
    const inline = opsIn(props[side])
    if (inline.length > 0 || props.local !== true) return inline
    return (
      this.choices.local.get(localKey(id, side)) ??
      (side === 'mine' ? this.client.heldOps(id) : null) ??
      []
    )
  }

  /** The author's version with the keys kept inside its device. */
  mineOps(record: ConflictRecord): DocOp[] {
    const ops = this.stored(record, 'mine')
    const inside = this.inside.get(record.id)
    if (!inside) return ops
    const named = new Set(keysSetOn(record.target, ops))
    const more = Object.entries(inside).filter(([key]) => !named.has(key))
    return more.length > 0
      ? [...ops, { op: 'set', id: record.target, props: Object.fromEntries(more) }]
      : ops
  }

  /** The author's version only adds something, of which nothing is left but `without`. */
  isLetGo(record: ConflictRecord, without?: string): boolean {
    const theirs = this.stored(record, 'theirs')
    const isGone = ({ op, id }: DocOp): boolean =>
      op === 'delete' && (id === without || !this.client.doc.has(id))
    return theirs.length > 0 && theirs.every(isGone)
  }

  /** Both versions. */
  opsOf(record: ConflictRecord): DocOp[] {
    return [...this.mineOps(record), ...this.stored(record, 'theirs')]
  }

  objectsOf(record: ConflictRecord): string[] {
    return [record.target, ...this.opsOf(record).map(({ id }) => id)]
  }

  /** The files that any version names. */
  files(): FileRef[] {
    const ops = this.all().flatMap((record) => this.opsOf(record))
    return ops.flatMap((op) =>
      'props' in op ? Object.values(op.props).flat().filter(isFileRef) : [],
    )
  }

  /** The props that put these versions into the record. One too large for it is kept on this computer. */
  versions(id: string, versions: Partial<Record<Side, DocOp[]>>): Props {
    const props: Props = {}
    for (const [side, ops] of Object.entries(versions) as [Side, DocOp[]][]) {
      const fits =
        JSON.stringify(ops).length <= CONFLICT_MAX_BYTES &&
        validateValue(specFor('conflict', side)!, ops) === null
      props[side] = fits ? (ops as unknown as Json) : []
      if (fits) continue
      props.local = true
      this.keepLocal(id, side, ops)
    }
    return props
  }

  keepLocal(id: string, side: Side, ops: DocOp[]): void {
    this.choices.local.set(localKey(id, side), ops)
    this.choices.save()
  }
}
