// The shapes that the schema's tables are written in.

export type NodeType =
  | 'song'
  | 'master'
  | 'track'
  | 'return'
  | 'scene'
  | 'clip'
  | 'note'
  | 'envelope'
  | 'device'
  | 'lane'
  | 'locator'
  | 'groove'
  | 'take'
  | 'conflict'

/** An error text, or null when the value is good. */
export type ValueCheck = (value: unknown) => string | null

interface SpecFlags {
  nullable?: boolean
  /** A `create` must give the key. */
  required?: boolean
  /** A `set` may not give the key. */
  immutable?: boolean
}

export type ValueSpec = SpecFlags &
  (
    | { kind: 'number' | 'int'; min: number; max: number }
    | { kind: 'string'; maxLength: number; check?: ValueCheck }
    | { kind: 'boolean' }
    | { kind: 'enum'; values: readonly (number | string)[] }
    | { kind: 'id' }
    | { kind: 'json'; maxBytes: number; check?: ValueCheck }
  )

/** Keys and their specs, in the schema's order. */
export type KeyTable = Readonly<Record<string, ValueSpec>>

/** Keys that begin with `prefix` and whose rest passes `suffix`. */
export interface KeyFamily {
  prefix: string
  suffix: (rest: string) => boolean
  spec: ValueSpec
}

export interface NodeTypeRecord {
  parents: readonly NodeType[]
  ordered: boolean
  /** The id of the type's only node. */
  singleton?: string
  /** The fixed keys in their order. */
  props: ReadonlyMap<string, ValueSpec>
  dynamic?: readonly KeyFamily[]
}

/** A file named by its content. Its name is text from outside: never a path as it stands. */
export type FileRef = {
  sha256: string
  name: string
  size: number
}
