// The fixed keys of a clip's envelopes and of the arrangement's automation lanes.
import { checkEnvelopeLoop, checkPoints } from './automation-checks.ts'
import { MAX_JSON_BYTES, immutable, json, nullable, oneOf, required, text } from './specs.ts'
import type { KeyTable } from './types.ts'

/**
 * 12 × 1024 × 1024 bytes. Points get a limit of their own, apart from the `MAX_JSON_BYTES` used
 * for the loop.
 */
const MAX_POINTS_BYTES = 12_582_912

/**
 * `target` is both required and immutable, while `loop` may be null, for an envelope without one.
 */
export const ENVELOPE_KEYS: KeyTable = {
  target: immutable(required(text(256))),
  points: required(json(MAX_POINTS_BYTES, checkPoints)),
  loop: nullable(json(MAX_JSON_BYTES, checkEnvelopeLoop)),
}

export const LANE_KEYS: KeyTable = {
  target: immutable(required(text(256))),
  kind: immutable(required(oneOf('float', 'bool', 'enum'))),
  points: required(json(MAX_POINTS_BYTES, checkPoints)),
}
