// The stored forms of a room's conflict choices and of the files that this computer owes the session.
// A bad entry is dropped alone.
import { SHA256_RE, isFiniteNumber, isPlainObject } from '@vantoro/core'
import type { DocOp, Props } from '@vantoro/core'
import type { ConflictChoices } from '../../return/index.ts'

const OWED_KINDS = ['sound', 'blob', 'loop', 'preset', 'groove'] as const
const DECIDED_HOW = ['app', 'edit', 'restore'] as const

export interface OwedRecord {
  kind: (typeof OWED_KINDS)[number]
  docId: string
  slot?: string
  liveId: string
  sig?: string
  at: number
  /** The Live run, the Set's file and the session mark it carried when the file was announced. */
  instance?: string
  set?: string
  mark?: string
  /** The node's file keys as they were before, and its other keys that go with the file. */
  prev?: Props
  also?: Props
}

/** Files announced to the session and not uploaded yet, by SHA-256. */
export interface OwedLedger {
  owed: string[]
  /** The file's local path. */
  at: Record<string, string>
  of?: Record<string, OwedRecord>
}

const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''
const propsOf = (value: unknown): Props | null => (isPlainObject(value) ? (value as Props) : null)

/** The entries of an object that `read` accepts. */
function entriesOf<T>(record: unknown, read: (value: unknown) => T | null): [string, T][] {
  return Object.entries(propsOf(record) ?? {}).flatMap(([key, value]) => {
    const entry = read(value)
    return entry === null ? [] : [[key, entry] as [string, T]]
  })
}

export function readChoices(stored: unknown): ConflictChoices {
  const { ab, local, decided } = propsOf(stored) ?? {}
  const decision = (value: unknown) => {
    const { how, at } = propsOf(value) ?? {}
    const known = DECIDED_HOW.find((word) => word === how)
    return known && isFiniteNumber(at) ? { how: known, at } : null
  }
  return {
    ab: new Map(entriesOf(ab, (side) => (side === 'mine' || side === 'theirs' ? side : null))),
    local: new Map(entriesOf(local, (ops) => (Array.isArray(ops) ? (ops as DocOp[]) : null))),
    decided: new Map(entriesOf(decided, decision)),
  }
}

export const storedChoices = ({ ab, local, decided }: ConflictChoices): object => ({
  ab: Object.fromEntries(ab),
  local: Object.fromEntries(local),
  decided: Object.fromEntries(decided),
})

function owedOf(value: unknown): OwedRecord | null {
  const { kind, docId, slot, liveId, sig, at, instance, set, mark, ...rest } = propsOf(value) ?? {}
  const known = OWED_KINDS.find((word) => word === kind)
  if (!known || !isText(docId) || !isText(liveId) || !isFiniteNumber(at)) return null
  const [prev, also] = [propsOf(rest.prev), propsOf(rest.also)]
  return {
    kind: known,
    docId,
    ...(isText(slot) && { slot }),
    liveId,
    ...(isText(sig) && { sig }),
    at,
    ...(isText(instance) && { instance }),
    ...(isText(set) && { set }),
    ...(isText(mark) && { mark }),
    ...(prev && { prev }),
    ...(also && { also }),
  }
}

export function readOwed(stored: unknown): OwedLedger {
  const { owed, at, of } = propsOf(stored) ?? {}
  const bySha = <T>(entries: [string, T][]) => entries.filter(([key]) => SHA256_RE.test(key))
  const records = bySha(entriesOf(of, owedOf))
  return {
    owed: Array.isArray(owed) ? owed.filter(isText).filter((sha) => SHA256_RE.test(sha)) : [],
    at: Object.fromEntries(bySha(entriesOf(at, (path) => (isText(path) ? path : null)))),
    ...(records.length > 0 && { of: Object.fromEntries(records) }),
  }
}
