// Who a peer is and which Live it runs, and the small values that such records hold.
import { isPlainObject } from '../base/index.ts'
import { LIMITS } from '../schema/index.ts'
import { isCount, isMatch, isOneOf } from './value-checks.ts'
import type { ClientKind, LiveEdition, LiveInfo, SessionKind } from './types.ts'

export const CLIENT_KINDS: readonly ClientKind[] = ['live', 'web', 'bot']
export const LIVE_EDITIONS: readonly LiveEdition[] = ['lite', 'intro', 'standard', 'suite']
export const SESSION_KINDS: readonly SessionKind[] = ['lite', 'intro', 'full']
/** Of sessions made before they recorded the Live they are for. */
export const LEGACY_LIVE_MAJOR = 12

export const LIVE_VERSION_RE = /^\d{1,3}(\.\d{1,5}){0,3}$/
export const HELPER_STATE_RE = /^[a-z][a-z-]{0,23}$/
const COLOR_RE = /^#[0-9a-fA-F]{6}$/
const PICTURE_HASH_RE = /^[0-9a-f]{64}$/
const MAX_SET_FORMAT = 99_999_999

// A name with these could hide or reorder the text around it.
const HIDDEN_CHARACTERS = /[\p{Cc}\u202a-\u202e\u2066-\u2069]/gu

/** A name or label as others will see it. */
export function cleanText(text: string): string {
  return text.replace(HIDDEN_CHARACTERS, '').trim()
}

export function isPeerName(value: unknown): value is string {
  return typeof value === 'string' && value.length <= LIMITS.maxPeerName && cleanText(value) !== ''
}

export function isValidColor(value: unknown): value is string {
  return isMatch(COLOR_RE, value)
}

export function isPictureHash(value: unknown): value is string {
  return isMatch(PICTURE_HASH_RE, value)
}

/** The record, or what is wrong with it. */
export function parseLiveInfo(value: unknown): LiveInfo | string {
  if (!isPlainObject(value)) return 'live must be an object'
  const { version, edition, helper, format } = value
  if (!isMatch(LIVE_VERSION_RE, version)) return 'live.version invalid'
  const live: LiveInfo = { version }
  if (edition !== undefined) {
    if (!isOneOf(LIVE_EDITIONS, edition)) return 'live.edition invalid'
    live.edition = edition
  }
  if (helper !== undefined) {
    if (!isMatch(HELPER_STATE_RE, helper)) return 'live.helper invalid'
    live.helper = helper
  }
  if (format !== undefined) {
    if (!isCount(format, MAX_SET_FORMAT)) return 'live.format invalid'
    live.format = format
  }
  return live
}

/** 12 of "12.1.5" and of "Ableton Live 12.1.5"; null when the text names no Live. */
export function liveMajorOf(version: unknown): number | null {
  if (typeof version !== 'string') return null
  const major = /^\s*(?:ableton live\s+)?(\d{1,3})(?:[.\s]|$)/i.exec(version)?.[1]
  return Number(major) > 0 ? Number(major) : null
}

export function parseLiveMajor(value: unknown): number | null {
  return isCount(value, 999) && value > 0 ? value : null
}

export function parseSessionKind(value: unknown): SessionKind | null {
  return isOneOf(SESSION_KINDS, value) ? value : null
}

export const PEER_COLORS = [
  '#ff5c5c',
  '#ffa94d',
  '#ffd43b',
  '#69db7c',
  '#38d9a9',
  '#4dabf7',
  '#748ffc',
  '#b197fc',
  '#f783ac',
  '#e599f7',
  '#63e6be',
  '#ffc078',
] as const
