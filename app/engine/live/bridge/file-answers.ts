// Answers that name a file which Live has written, and Live's refusals to write one.
import type { LiveRefusalClass } from './export-errors.ts'
import { numberOf } from './message.ts'
import type { Message } from './message.ts'

export interface LiveFile {
  path: string
  size: number
}
export interface DeviceFile extends LiveFile {
  cls: string
  /** Microseconds for which Live was blocked. */
  us: number
}
export interface ClipFile extends LiveFile {
  kind: 'audio' | 'midi'
  us: number
}
export interface PluginStateFile extends LiveFile {
  crc: number
  uid: string
  pstate?: string
}
export interface SavedSet extends LiveFile {
  project: boolean
  clean: boolean
}
export interface LoopFile extends LiveFile {
  frames: number
  crc: number
  channels: number
}
export interface BlobFile {
  path: string
  n: number
  crc: number
  has: number
}

/**
 * Both are needed: a path without `ok: true` counts as a refusal.
 */
export const wrotePath = (answer: Message): answer is Message & { path: string } =>
  answer.ok === true && typeof answer.path === 'string'

/**
 * Each field falls back by itself: code 5 with reason "disk full" becomes "failed" with "disk
 * full".
 */
export const refusalOf = (
  { code, reason }: Message,
  otherwise: string,
  otherCode = 'failed',
): { code: string; reason: string } => ({
  code: typeof code === 'string' ? code : otherCode,
  reason: typeof reason === 'string' ? reason : otherwise,
})

/**
 * The caller picks the error class, so it can tell refusals apart by type. Without `otherCode`, a
 * refusal that has no text code gets "failed".
 */
export function fileOf(
  answer: Message,
  Refusal: LiveRefusalClass,
  otherwise: string,
  otherCode?: string,
): LiveFile {
  if (wrotePath(answer)) return { path: answer.path, size: numberOf(answer.size) }
  const { code, reason } = refusalOf(answer, otherwise, otherCode)
  throw new Refusal(code, reason)
}

/**
 * Unlike `fileOf`, this throws a plain Error, and sets `code` only when Live sent one as text; the
 * "failed" fallback is dropped.
 */
export function pathOf(answer: Message, otherwise: string): string {
  if (wrotePath(answer)) return answer.path
  const { code } = answer
  const error = new Error(refusalOf(answer, otherwise).reason)
  throw typeof code === 'string' ? Object.assign(error, { code }) : error
}

/**
 * `Number.isFinite` converts nothing, so a missing value, NaN or the text "250" gives 0, as does a
 * negative number; the number 250 comes back unchanged.
 */
export function heldUp({ us }: Message): number {
  return Number.isFinite(us) && (us as number) > 0 ? (us as number) : 0
}
