// The helpers that the key tables are written in, and the specs that many keys share.
import { checkFileRef } from './file-refs.ts'
import type { ValueCheck, ValueSpec } from './types.ts'

export const BEATS_MAX = 1_576_800
const INFO_TEXT_MAX = 4096
/** The limit of a JSON value whose key names no other. */
export const MAX_JSON_BYTES = 262_144

export const number = (min: number, max: number): ValueSpec => ({ kind: 'number', min, max })
export const int = (min: number, max: number): ValueSpec => ({ kind: 'int', min, max })
export const oneOf = (...values: (number | string)[]): ValueSpec => ({ kind: 'enum', values })
export const text = (maxLength: number, check?: ValueCheck): ValueSpec => ({
  kind: 'string',
  maxLength,
  ...(check && { check }),
})
export const json = (maxBytes: number, check: ValueCheck): ValueSpec => ({
  kind: 'json',
  maxBytes,
  check,
})

export const nullable = (spec: ValueSpec): ValueSpec => ({ ...spec, nullable: true })
export const required = (spec: ValueSpec): ValueSpec => ({ ...spec, required: true })
export const immutable = (spec: ValueSpec): ValueSpec => ({ ...spec, immutable: true })

export const BOOLEAN: ValueSpec = { kind: 'boolean' }
export const ID: ValueSpec = { kind: 'id' }
export const TIME = number(-BEATS_MAX, BEATS_MAX)
export const COLOR = nullable(int(0, 0xffffff))
export const NAME = text(256)
export const DENOMINATOR = oneOf(1, 2, 4, 8, 16)
export const INFO = nullable(text(INFO_TEXT_MAX))
/** Milliseconds since 1970. */
export const TIMESTAMP = number(0, 1e14)
export const FILE_REF = nullable(json(MAX_JSON_BYTES, checkFileRef))
/** Tells whether a file still belongs to what it was made from. */
export const SIGNATURE = nullable(text(64))
