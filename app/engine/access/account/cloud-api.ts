// The client of the account service: its routes, one time limit, and one renewal of an expired token.
import { isPlainObject, messageOf, numberOr, parseJson, timeoutSignal } from '@vantoro/core'
import { readBody } from '../../live/index.ts'
import type { Computer } from '../../live/index.ts'
import type { SealedInvite } from './sealed-invite.ts'
import {
  accountOf,
  badAnswer,
  codeTimesOf,
  hasTexts,
  inviteOf,
  sessionOf,
  signInOf,
  textsOf,
  tokensOf,
} from './cloud-answers.ts'
import type { Answer, InviteeLookup, StoragePass } from './cloud-answers.ts'
import { CloudError } from './errors.ts'

/**
 * Covers one whole exchange, from connecting to the end of the body.
 */
const EXCHANGE_MS = 20_000
const MAX_PICTURE_BYTES = 65_536
/** Each invite is unsealed, and each device has one sealed for it, which takes a moment. */
const MOST_LISTED = 100
const SIGNED_OUT = "You're signed out. Sign in again."

export interface DeviceProof {
  /** On the service's clock. */
  ts: number
  sig: string
}

export interface DeviceInfo {
  machine: string
  name: string
  platform: string
}

/**
 * Where the client gets its tokens. send() asks for access() before a request, calls renewed()
 * when the service reports the token expired, and uses stepUp() for requests that need a proof.
 */
export interface TokenSource {
  /** Null without a sign-in. */
  access(): Promise<string | null>
  /** Whether there is a token in place of the expired one. */
  renewed(expired: string): Promise<boolean>
  stepUp(purpose: string, accessToken: string): DeviceProof
}

/**
 * What a request carries: json or raw bytes, with json winning if both are set. stepUp is the
 * purpose that the device's proof is made for.
 */
interface Exchange {
  json?: object
  raw?: { bytes: Uint8Array<ArrayBuffer>; mime: string }
  stepUp?: string
}

interface Accepted {
  terms: string
  privacy: string
}

interface FromDevice {
  device: DeviceInfo
  client: string
  proof: DeviceProof
}

/**
 * Goes out either with a link or with a sealed copy per device, not with both.
 */
type NewInvite = { email: string; sessionName: string; access: 'edit' | 'view' } & (
  | { link: string }
  | { sealed: (SealedInvite & { device: string })[] }
)

/**
 * Keeps an id inside its own part of the path: "a/b" becomes "a%2Fb" instead of adding a level.
 */
const segment = encodeURIComponent

/**
 * A body that isn't a JSON object gives undefined. For request() that is a bad answer; for a
 * refusal in send() it just means that there are no details.
 */
function objectIn(body: Uint8Array): Answer | undefined {
  const value = parseJson(new TextDecoder().decode(body))
  return isPlainObject(value) ? value : undefined
}

/**
 * The public methods choose the route and check the answer's shape. Those that expect JSON go
 * through request(), and the rest through send(), which handles tokens and refusals.
 */
export class CloudApi {
  readonly baseUrl: string
  /** From the last answer that arrived. */
  serverTime: number | null = null

  private readonly computer: Pick<Computer, 'clock' | 'fetch'>
  private readonly tokens: TokenSource | undefined

  /** Without `tokens` the client is anonymous. */
  constructor(baseUrl: string, computer: Pick<Computer, 'clock' | 'fetch'>, tokens?: TokenSource) {
    this.baseUrl = baseUrl
    this.computer = computer
    this.tokens = tokens
  }

  /**
   * Given back unchecked; the account cache picks out what it knows.
   */
  info() {
    return this.request('GET', '/api/info')
  }

  async exchange(
    json: FromDevice & Record<'code' | 'verifier' | 'redirectUri' | 'deviceKey', string>,
  ) {
    return signInOf(await this.request('POST', '/api/auth/token', { json }))
  }

  async emailStart(
    json: Record<'email' | 'challenge' | 'device' | 'deviceKey', string> & { proof: DeviceProof },
  ) {
    const answer = await this.request('POST', '/api/auth/email/start', { json })
    // The flow is needed for every later step of this sign-in, so an answer without it is of no
    // use.
    if (!hasTexts(answer, 'flow', 'email')) return badAnswer()
    return { flow: answer.flow, email: answer.email, ...codeTimesOf(answer) }
  }

  async emailResend(flow: string) {
    const answer = await this.request('POST', '/api/auth/email/resend', { json: { flow } })
    return { resendIn: codeTimesOf(answer).resendIn }
  }

  async emailVerify(json: FromDevice & Record<'flow' | 'code' | 'verifier', string>) {
    return signInOf(await this.request('POST', '/api/auth/email/verify', { json }))
  }

  async signup(json: FromDevice & { ticket: string; name?: string; accept: Accepted }) {
    return sessionOf(await this.request('POST', '/api/auth/signup', { json }))
  }

  /**
   * The refresh token and the proof travel in the body, so this works on a client without a
   * TokenSource.
   */
  async refresh(refreshToken: string, proof: DeviceProof) {
    return tokensOf(
      await this.request('POST', '/api/auth/refresh', { json: { refreshToken, proof } }),
    )
  }

  async logout() {
    await this.request('POST', '/api/auth/logout')
  }

  async signOutOthers() {
    const answer = await this.request('POST', '/api/auth/signout-others')
    return { signedOut: numberOr(answer.signedOut, 0), account: accountOf(answer) }
  }

  async me() {
    return accountOf(await this.request('GET', '/api/me'))
  }

  async rename(name: string) {
    return accountOf(await this.request('PATCH', '/api/me', { json: { name } }))
  }

  async acceptTerms(accept: Accepted) {
    return accountOf(await this.request('POST', '/api/me/terms', { json: { accept } }))
  }

  /**
   * Exporting, deleting the account and changing its address carry a proof from the device on top
   * of the token.
   */
  exportData() {
    return this.request('GET', '/api/me/export', { stepUp: 'export' })
  }

  async deleteAccount() {
    await this.request('DELETE', '/api/me', { stepUp: 'delete-account' })
  }

  async startEmailChange(email: string) {
    const answer = await this.request('POST', '/api/me/email', {
      json: { email },
      stepUp: 'email-change',
    })
    return hasTexts(answer, 'email') ? { email: answer.email, ...codeTimesOf(answer) } : badAnswer()
  }

  async confirmEmailChange(code: string) {
    return accountOf(await this.request('POST', '/api/me/email/verify', { json: { code } }))
  }

  async putPicture(bytes: Uint8Array<ArrayBuffer>, mime: string) {
    return accountOf(await this.request('PUT', '/api/me/picture', { raw: { bytes, mime } }))
  }

  async deletePicture() {
    return accountOf(await this.request('DELETE', '/api/me/picture'))
  }

  /** The account's own without a hash. */
  async picture(sha256?: string) {
    // Uses send() directly, because the body is bytes and not JSON. A picture of exactly 65,536
    // bytes still passes.
    const bytes = await this.send('GET', sha256 ? `/api/pictures/${sha256}` : '/api/me/picture', {})
    return bytes.length > MAX_PICTURE_BYTES ? badAnswer('That picture is too large.') : bytes
  }

  /** The account is null when the device was this one. */
  async removeDevice(id: string) {
    const answer = await this.request('DELETE', `/api/devices/${segment(id)}`)
    // signedOut is looked at first, since an answer that ends this sign-in needs no account
    // record.
    return { account: answer.signedOut === true ? null : accountOf(answer) }
  }

  async storagePass(): Promise<StoragePass> {
    const { pass, expiresAt } = await this.request('POST', '/api/storage/pass')
    return typeof pass === 'string' && typeof expiresAt === 'number'
      ? { pass, expiresAt }
      : badAnswer()
  }

  async setInviteKey(key: string) {
    await this.request('PUT', '/api/invites/key', { json: { key } })
  }

  async lookupInvitee(email: string): Promise<InviteeLookup> {
    const { account, user, devices } = await this.request('POST', '/api/invites/lookup', {
      json: { email },
    })
    // devices must be a list even when there is no account; a missing user is fine and gives
    // undefined. Entries are cut to 100 before those without an id or key are dropped, so fewer
    // may remain.
    if (typeof account !== 'boolean' || !Array.isArray(devices)) return badAnswer()
    return {
      account,
      user: hasTexts(user, 'id', 'name')
        ? { id: user.id, name: user.name, ...textsOf(user, 'avatarUrl') }
        : undefined,
      devices: devices
        .slice(0, MOST_LISTED)
        .filter((device: unknown) => hasTexts(device, 'id', 'key')),
    }
  }

  async sendInvite(json: NewInvite) {
    const { id, kind, emailed } = await this.request('POST', '/api/invites', { json })
    if (typeof id !== 'string') return badAnswer()
    // Any kind but 'link' reads as 'account', and emailed is true only if the answer says exactly
    // that.
    return { id, kind: kind === 'link' ? kind : 'account', emailed: emailed === true }
  }

  async invites() {
    const { invites } = await this.request('GET', '/api/invites')
    if (!Array.isArray(invites)) return badAnswer()
    // An entry that inviteOf can't read becomes an empty list, which flatMap removes.
    return invites.slice(0, MOST_LISTED).flatMap((entry) => inviteOf(entry) ?? [])
  }

  async answerInvite(id: string, answer: 'accept' | 'decline') {
    await this.request('POST', `/api/invites/${segment(id)}/${answer}`)
  }

  async withdrawInvite(id: string) {
    return (await this.request('DELETE', `/api/invites/${segment(id)}`)).withdrawn === true
  }

  async recentPeople() {
    const { people } = await this.request('GET', '/api/people/recent')
    // A missing list counts as empty here, where invites() treats it as a bad answer.
    return (Array.isArray(people) ? people : [])
      .filter((person: unknown) => hasTexts(person, 'email'))
      .map((person) => ({
        email: person.email,
        ...textsOf(person, 'name', 'avatarUrl'),
        account: person.account === true,
      }))
  }

  /**
   * For answers that must be JSON objects, including those whose content the caller ignores: an
   * empty body is a bad answer too.
   */
  private async request(method: string, path: string, exchange: Exchange = {}): Promise<Answer> {
    return objectIn(await this.send(method, path, exchange)) ?? badAnswer()
  }

  /**
   * Gives the body of a successful answer and turns the rest into a CloudError. mayRenew is true
   * on the first try and false on the repeat, which limits the renewal to one.
   */
  private async send(
    method: string,
    path: string,
    exchange: Exchange,
    mayRenew = true,
  ): Promise<Uint8Array<ArrayBuffer>> {
    const { tokens } = this
    const { json, raw, stepUp } = exchange
    const token = await tokens?.access()
    // With a token source but no token, it stops before anything is sent. An anonymous client has
    // no source and goes on without the header.
    if (tokens && !token) throw new CloudError(401, 'signed_out', SIGNED_OUT)
    // Made from the token in use, so the repeat after a renewal computes a new proof for the new
    // token.
    const proof = stepUp && token && tokens?.stepUp(stepUp, token)
    const type = json ? 'application/json' : raw?.mime
    const { response, body } = await this.fetchWhole(path, {
      method,
      headers: {
        ...(token && { Authorization: `Bearer ${token}` }),
        ...(proof && { 'X-Vantoro-Proof': `${proof.ts}.${proof.sig}` }),
        ...(type && { 'Content-Type': type }),
      },
      body: json ? JSON.stringify(json) : (raw?.bytes ?? null),
    })
    if (response.ok) return body

    const { status, headers } = response
    const detail = objectIn(body)
    // textsOf leaves out empty and non-text members, so the defaults apply to them as well. A 503
    // with an HTML page becomes code 'error' with "Vantoro answered 503."
    const { code = 'error', error = `Vantoro answered ${status}.` } = textsOf(
      detail ?? {},
      'code',
      'error',
    )
    const expired = code === 'token_expired'
    // Only a 401 with code token_expired leads to a renewal. The old token is passed along so that
    // the source knows which one was refused. If there is a new one, the same exchange is sent
    // once more.
    if (expired && status === 401 && token && mayRenew) {
      if (await tokens?.renewed(token)) return this.send(method, path, exchange, false)
      throw new CloudError(401, 'signed_out', SIGNED_OUT)
    }
    // An expired token that can't be renewed again is reported as signed_out, the code on which
    // the account manager ends the sign-in.
    const refusal = new CloudError(status, expired ? 'signed_out' : code, error)
    const seconds = Number(headers.get('retry-after'))
    // A header of "30" gives 30,000 ms. A missing header counts as 0 and a date as NaN; neither is
    // above 0, so retryAfterMs isn't set.
    if (seconds > 0) refusal.retryAfterMs = Math.round(seconds * 1000)
    refusal.detail = detail
    throw refusal
  }

  private async fetchWhole(path: string, request: RequestInit) {
    try {
      // Made anew for each try, so a repeat after a renewal has its own 20 seconds.
      const signal = timeoutSignal(this.computer.clock, EXCHANGE_MS)
      const response = await this.computer.fetch(this.baseUrl + path, { ...request, signal })
      // A missing or unreadable date header gives NaN, and the last known time stays.
      this.serverTime = Date.parse(response.headers.get('date') ?? '') || this.serverTime
      // Read inside the try, so a connection that breaks in the middle of the body counts as
      // offline too.
      return { response, body: new Uint8Array(await readBody(response.body)) }
    } catch (error) {
      const message = `Couldn't reach Vantoro (${messageOf(error)}). Check the internet connection.`
      // Status 0 stands for no complete answer. Running out of time ends here as well.
      throw new CloudError(0, 'offline', message)
    }
  }
}
