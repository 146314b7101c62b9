// The fixed keys of a conflict that an offline merge left for someone to decide.
import { checkKeyList, checkOpList } from './conflict-checks.ts'
import {
  BOOLEAN,
  ID,
  MAX_JSON_BYTES,
  TIMESTAMP,
  immutable,
  json,
  nullable,
  oneOf,
  required,
  text,
} from './specs.ts'
import type { KeyTable } from './types.ts'

/**
 * The limit holds for mine and theirs separately, so one record can carry two lists of this size.
 */
export const CONFLICT_MAX_BYTES = 2_097_152

/**
 * What the conflict is about, target and kind, is fixed from the start, while the status and the
 * resolution can change. Each key has its own spec: this table doesn't link status to resolvedBy
 * and resolvedAt.
 */
export const CONFLICT_KEYS: KeyTable = {
  target: immutable(required(ID)),
  kind: immutable(required(oneOf('value', 'delete', 'orphan'))),
  keys: json(MAX_JSON_BYTES, checkKeyList),
  what: text(256),
  mine: json(CONFLICT_MAX_BYTES, checkOpList),
  theirs: json(CONFLICT_MAX_BYTES, checkOpList),
  local: BOOLEAN,
  author: text(64),
  authorPeer: nullable(ID),
  other: nullable(text(256)),
  at: TIMESTAMP,
  status: oneOf('open', 'mine', 'theirs', 'both'),
  resolvedBy: nullable(text(64)),
  resolvedAt: nullable(TIMESTAMP),
}
