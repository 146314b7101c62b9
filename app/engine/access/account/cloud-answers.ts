// The records that the account service answers with, each checked on entry.
import { isPlainObject, numberOr } from '@vantoro/core'
import type { SealedInvite } from './sealed-invite.ts'
import { CloudError } from './errors.ts'

export type Answer = Record<string, unknown>

export interface TokenSet {
  token: string
  refreshToken: string
  /**
   * A span in milliseconds, not a point in time.
   */
  expiresIn: number
}

export interface LegalText {
  version: string
  url: string
}

export interface Legal {
  terms: LegalText
  privacy: LegalText
}

export interface AccountUser {
  id: string
  name: string
  email: string
  avatarUrl?: string
  picture?: string
}

export interface AccountRecord {
  user: AccountUser
  device: { id: string }
  /**
   * Checked only for being a list; the entries are passed on as they came.
   */
  devices: unknown[]
  legal?: Legal & { current: unknown }
}

export interface SignupTicket extends Legal {
  ticket: string
  email: string
  name: string
  existing: boolean
  expiresIn: number
}

export interface NewSession {
  tokens: TokenSet
  account: AccountRecord
}

export type SignInAnswer =
  | ({ kind: 'session' } & NewSession)
  | { kind: 'signup'; signup: SignupTicket }

export interface AccountInvite {
  id: string
  from: AccountUser
  sessionName: string
  access: 'edit' | 'view'
  createdAt: number
  expiresAt: number
  sealed?: SealedInvite
}

export interface InviteeLookup {
  account: boolean
  user: Pick<AccountUser, 'id' | 'name' | 'avatarUrl'> | undefined
  /** Each with its invite key. */
  devices: { id: string; key: string }[]
}

export interface StoragePass {
  pass: string
  expiresAt: number
}

export interface RecentPerson {
  email: string
  name?: string
  avatarUrl?: string
}

/**
 * Returns never, so callers can write "return badAnswer()" or put it after ?? and keep their own
 * result type.
 */
export function badAnswer(
  message = "Vantoro answered in a way this app doesn't understand.",
): never {
  throw new CloudError(502, 'bad_answer', message)
}

/**
 * Narrows the type for the caller. Empty texts pass, unlike in textsOf, and a value that isn't an
 * object fails instead of throwing.
 */
export const hasTexts = <Key extends string>(
  value: unknown,
  ...keys: Key[]
): value is Answer & Record<Key, string> =>
  isPlainObject(value) && keys.every((key) => typeof value[key] === 'string')

/** Those of the optional members that are texts and not empty. */
export const textsOf = <Key extends string>(value: Answer, ...keys: Key[]) =>
  Object.fromEntries(
    keys.filter((key) => value[key] && hasTexts(value, key)).map((key) => [key, value[key]]),
  ) as Partial<Record<Key, string>>

/**
 * Both tokens are required, but a missing lifetime is taken as 15 minutes.
 */
export function tokensOf(answer: Answer): TokenSet {
  if (!hasTexts(answer, 'token', 'refreshToken')) return badAnswer()
  const { token, refreshToken, expiresIn } = answer
  return { token, refreshToken, expiresIn: numberOr(expiresIn, 15 * 60_000) }
}

/**
 * Both texts or nothing: if one lacks its version or address, the result is undefined. Other
 * members are left behind.
 */
export function legalOf(value: unknown): Legal | undefined {
  if (!isPlainObject(value)) return undefined
  const { terms, privacy } = value
  if (!hasTexts(terms, 'version', 'url') || !hasTexts(privacy, 'version', 'url')) return undefined
  return {
    terms: { version: terms.version, url: terms.url },
    privacy: { version: privacy.version, url: privacy.url },
  }
}

/**
 * The blanks come first, so that a usable text replaces them. A user without a name gets '', while
 * a missing avatarUrl or picture stays absent.
 */
const userOf = (user: Answer & { id: string }): AccountUser => ({
  id: user.id,
  name: '',
  email: '',
  ...textsOf(user, 'name', 'email', 'avatarUrl', 'picture'),
})

/**
 * Reads both the service's answers and the cache file, so it reports a bad record as undefined and
 * lets the caller decide. A user id and a list of devices are required; a missing device id
 * becomes ''.
 */
export function readAccount(account: unknown): AccountRecord | undefined {
  if (!isPlainObject(account)) return undefined
  // Members not named here travel along in rest, so they survive the cache file too.
  const { user, device, devices, legal, ...rest } = account
  if (!hasTexts(user, 'id') || !Array.isArray(devices)) return undefined
  const texts = legalOf(legal)
  return {
    ...rest,
    user: userOf(user),
    device: { id: hasTexts(device, 'id') ? device.id : '' },
    devices,
    ...(texts && isPlainObject(legal) && { legal: { current: legal.current, ...texts } }),
  }
}

/**
 * The strict form for answers: where the cache goes on without a record, this throws.
 */
export const accountOf = (answer: Answer): AccountRecord =>
  readAccount(answer.account) ?? badAnswer()

export const sessionOf = (answer: Answer): NewSession => ({
  tokens: tokensOf(answer),
  account: accountOf(answer),
})

/**
 * The presence of signup decides. Only undefined means a finished sign-in, so a null there ends as
 * a bad answer, not as a session.
 */
export function signInOf(answer: Answer): SignInAnswer {
  const { signup } = answer
  if (signup === undefined) return { kind: 'session', ...sessionOf(answer) }
  // The legal texts sit directly in signup and are required, because signing up has to state which
  // versions were accepted.
  const legal = legalOf(signup)
  if (!legal || !hasTexts(signup, 'ticket', 'email')) return badAnswer()
  return {
    kind: 'signup',
    signup: {
      ticket: signup.ticket,
      email: signup.email,
      name: textsOf(signup, 'name').name ?? '',
      existing: signup.existing === true,
      expiresIn: numberOr(signup.expiresIn, 30 * 60_000),
      ...legal,
    },
  }
}

/** Of a code that was sent by e-mail. */
export const codeTimesOf = ({ resendIn, expiresIn }: Answer) => ({
  resendIn: numberOr(resendIn, 30_000),
  expiresIn: numberOr(expiresIn, 600_000),
})

/**
 * Gives undefined instead of throwing, so that one unreadable entry drops out and the rest of the
 * list stays.
 */
export function inviteOf(entry: unknown): AccountInvite | undefined {
  if (!hasTexts(entry, 'id', 'sessionName')) return undefined
  const { id, from, sessionName, access, createdAt, expiresAt, sealed } = entry
  if (!hasTexts(from, 'id', 'name', 'email')) return undefined
  if (access !== 'edit' && access !== 'view') return undefined
  if (typeof createdAt !== 'number' || typeof expiresAt !== 'number') return undefined
  // An incomplete sealed part is left out, but the invite itself stays. Spreading false adds
  // nothing.
  const box = hasTexts(sealed, 'epk', 'nonce', 'ct') && { sealed }
  return { id, from: userOf(from), sessionName, access, createdAt, expiresAt, ...box }
}
