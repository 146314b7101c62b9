// What a plug-in's state needs besides itself, in two records on the device: the summary that its
// owner's computer found, and the sample files that a peer shares for it.
import { isPlainObject } from '../base/index.ts'
import { SHA256_RE, isFileRef, storePlaceOk } from './file-refs.ts'

export const MAX_CONTENT_LIBS = 64
export const MAX_CONTENT_NAMES = 32
export const MAX_SHARE_LIBS = 64
/** The fingerprint of a library. */
const CONTENT_FP_RE = /^[0-9A-Za-z_-]{1,128}$/

type Test = (value: unknown) => boolean

/**
 * An empty text fails, so a field that may be missing has to be left out rather than sent as "".
 * Length is counted in UTF-16 units.
 */
const isShortText =
  (max = 200): Test =>
  (value) =>
    typeof value === 'string' && value.length >= 1 && value.length <= max
/**
 * Patterns passed in must not have the g or y flag, since test() would then carry its position
 * over from one value to the next.
 */
const isMatch =
  (pattern: RegExp): Test =>
  (value) =>
    typeof value === 'string' && pattern.test(value)
const isListOf =
  (test: Test, min: number, max: number): Test =>
  (value) =>
    Array.isArray(value) && value.length >= min && value.length <= max && value.every(test)
// A null is there and fails.
const isAbsentOr =
  (test: Test): Test =>
  (value) =>
    value === undefined || test(value)
/**
 * Fields that the table doesn't list are ignored. A listed field that is missing reaches its test
 * as undefined, which only isAbsentOr lets through.
 */
const isRecordOf =
  (fields: Record<string, Test>): Test =>
  (value) =>
    isPlainObject(value) && Object.entries(fields).every(([field, test]) => test(value[field]))

/**
 * Zero passes; fractions, negative numbers and integers above 2^53 - 1 don't.
 */
const isCount: Test = (value) => Number.isSafeInteger(value) && (value as number) >= 0
const isBoolean: Test = (value) => typeof value === 'boolean'

const SUMMARY_LIBRARY: Record<string, Test> = {
  name: isShortText(),
  files: isCount,
  bytes: isCount,
  fp: isMatch(CONTENT_FP_RE),
  absent: isAbsentOr(isCount),
  version: isAbsentOr(isShortText(64)),
  vendor: isAbsentOr(isShortText(128)),
}

const SUMMARY: Record<string, Test> = {
  state: isMatch(SHA256_RE),
  sig: isAbsentOr(isShortText(128)),
  by: isAbsentOr(isShortText(64)),
  name: isAbsentOr(isShortText(64)),
  libs: isListOf(isRecordOf(SUMMARY_LIBRARY), 0, MAX_CONTENT_LIBS),
  dllsMissing: isListOf(isShortText(128), 0, MAX_CONTENT_NAMES),
  silent: isBoolean,
  windows: isAbsentOr(isListOf(isShortText(), 0, MAX_CONTENT_NAMES)),
  version: isAbsentOr(isShortText(64)),
  m: isAbsentOr(isFileRef),
}

const SHARE_LIBRARY: Record<string, Test> = {
  name: isShortText(),
  dir: (value) => storePlaceOk(value),
  files: isCount,
  bytes: isCount,
  list: isFileRef,
}

/**
 * Unlike a summary, whose `libs` may be empty, a share must list at least one library.
 */
const SHARE: Record<string, Test> = {
  by: isAbsentOr(isShortText(64)),
  name: isAbsentOr(isShortText(64)),
  drive: isMatch(/^[A-Z]$/),
  libs: isListOf(isRecordOf(SHARE_LIBRARY), 1, MAX_SHARE_LIBS),
}

/** The fields are validated in the table's order; others pass. */
function checkRecord(what: string, fields: Record<string, Test>, value: unknown): string | null {
  // Has to come first, because the lines below read fields from `value`.
  if (!isPlainObject(value)) return `${what} must be an object`
  // Checked apart from the tables, so neither of them lists `v`. The text "1" fails.
  if (value['v'] !== 1) return `${what}.v must be 1`
  for (const [field, test] of Object.entries(fields)) {
    // Only the outer field is named: a bad `fp` in one library of a summary gives "pcontent.libs
    // invalid".
    if (!test(value[field])) return `${what}.${field} invalid`
  }
  return null
}

export const checkContentSummary = (value: unknown): string | null =>
  checkRecord('pcontent', SUMMARY, value)

export const checkContentShare = (value: unknown): string | null =>
  checkRecord('pshare', SHARE, value)
