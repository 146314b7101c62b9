// The offline merge's input and result.
import type { Point } from '../base/index.ts'
import type { Doc, DocNode, DocOp } from '../document/index.ts'

/** The session before the person's work, and with it. */
export interface Work {
  base: Doc
  mine: Doc
}

export interface Writer {
  /** The collaborator's name. */
  name: string
  /** The write came from the person whose work is merged. */
  own: boolean
}

/** Who last wrote a key of a node in the session; null when nobody did since the base. */
export interface Provenance {
  writer(id: string, key: string): Writer | null
}

export interface MergeAuthor {
  name: string
  peer?: string
}

/** Equality of two values of a key. */
export type Same = (a: unknown, b: unknown, key: string) => boolean

/** What a caller may change of a merge. */
export interface MergeSettings {
  provenance?: Provenance
  same?: Same
  samePoint?: (a: Point, b: Point) => boolean
  /** The key of the device's file that holds the value of this key too. */
  carrier?: (key: string) => string | undefined
  /** Nodes that the merge leaves alone. */
  ignore?: (node: DocNode) => boolean
}

export interface MergeOptions extends MergeSettings {
  author: MergeAuthor
  /** The time written into records. */
  now?: number
}

export type ConflictKind = 'value' | 'delete' | 'orphan'

export interface Conflict {
  id: string
  target: string
  kind: ConflictKind
  keys: string[]
  /** What keeping the person's version applies. */
  mine: DocOp[]
  /** What brings the session's version back after that. */
  theirs: DocOp[]
  what: string
  other: string | null
  /** Too large for the document: the record's lists are empty, these are whole. */
  local: boolean
}

export interface MergeResult {
  /** The accepted operations, then those that write the conflict records. */
  ops: DocOp[]
  conflicts: Conflict[]
  applied: number
}
