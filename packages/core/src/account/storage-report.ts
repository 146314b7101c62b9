// What the hosted relay reports about an account's online storage, and how its refusals for lack of
// storage are distinguished from others.
import { isPlainObject } from '../base/index.ts'
import { isCount, isOneOf } from '../protocol/index.ts'

export type AccountPlan = 'free' | 'plus' | 'studio'

export interface StoredSession {
  id: string
  name: string
  bytes: number
  files: number
  createdAt: number
  activeAt: number
}

/** A maximum of null is no ceiling. */
export interface AccountStorage {
  plan: AccountPlan
  bytes: number
  maxBytes: number | null
  sessions: number
  maxSessions: number | null
  sessionBytes: number | null
  rooms: StoredSession[]
  /** Until when the service keeps the stored files, when it has set a date. */
  keptUntil?: number
}

const PLANS: readonly AccountPlan[] = ['free', 'plus', 'studio']

export const ACCOUNT_FULL_MARK = 'the storage their plan gives all of their sessions'
const REFUSED_AT_CREATE_MARK = "in Vantoro's Settings, under Online storage"

/** The host's account has no room for another file. */
export const isAccountFull = (message: string): boolean => message.includes(ACCOUNT_FULL_MARK)

/** The account's online storage allows no new session. */
export const isAccountRefusalAtCreate = (message: string): boolean =>
  message.includes(REFUSED_AT_CREATE_MARK)

export function parseAccountStorage(body: unknown): AccountStorage | null {
  if (!isPlainObject(body)) return null
  const { plan, bytes, maxBytes, sessions, maxSessions, sessionBytes, rooms, keptUntil } = body
  if (!isOneOf(PLANS, plan) || !isCount(bytes) || !isCount(sessions)) return null
  if (!isCeiling(maxBytes) || !isCeiling(maxSessions) || !isCeiling(sessionBytes)) return null
  if (!Array.isArray(rooms) || !(keptUntil === undefined || isCount(keptUntil))) return null
  const stored = rooms.map(parseStoredSession)
  if (!stored.every((session) => session !== null)) return null
  return {
    plan,
    bytes,
    maxBytes,
    sessions,
    maxSessions,
    sessionBytes,
    rooms: stored,
    ...(keptUntil !== undefined && { keptUntil }),
  }
}

function parseStoredSession(value: unknown): StoredSession | null {
  if (!isPlainObject(value)) return null
  const { id, name, bytes, files, createdAt, activeAt } = value
  if (typeof id !== 'string' || typeof name !== 'string') return null
  if (!isCount(bytes) || !isCount(files) || !isCount(createdAt) || !isCount(activeAt)) return null
  return { id, name, bytes, files, createdAt, activeAt }
}

const isCeiling = (value: unknown): value is number | null => value === null || isCount(value)
