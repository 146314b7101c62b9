// This computer's keys and tokens: loads and stores them, signs proofs, and renews the access token.
import { createPrivateKey, sign } from 'node:crypto'
import { messageOf, newKeyPair, parseJson } from '@vantoro/core'
import type { Logger } from '@vantoro/core'
import { sha256Hex } from '../../live/index.ts'
import type { Computer } from '../../live/index.ts'
import { isInviteKeyPair, newInviteKeys } from './sealed-invite.ts'
import type { KeyPair } from './sealed-invite.ts'
import { DEVICE_PROOF_LABEL } from '../labels.ts'
import { hasTexts } from './cloud-answers.ts'
import type { TokenSet } from './cloud-answers.ts'
import { CloudApi } from './cloud-api.ts'
import type { DeviceProof, TokenSource } from './cloud-api.ts'
import { AccountError, refusedWith } from './errors.ts'
import type { SecretStore } from './secret-store.ts'

/** A token or pass with no more than this left counts as expired. */
export const EXPIRY_MARGIN_MS = 60_000

/**
 * Each name stands for a pair stored under `<name>-key`, so the device pair is the secret
 * `device-key`.
 */
type KeyName = 'device' | 'invite'

export interface CredentialsOptions {
  computer: Computer
  cloudUrl: string
  client: string
  secrets: SecretStore
  /**
   * The client name is put before each secret's name, so two clients can share a store without
   * mixing their sign-ins.
   */
  log: Logger
  /** The service ended the sign-in. */
  ended(): Promise<void>
}

/**
 * Keeps the two tokens and two key pairs in memory, backed by the secret store. `load` has to
 * finish before anything is signed, since `proof` and `deviceKey` throw without a device pair.
 * CloudApi gets this object as its token source in `authorized`, while a renewal goes through
 * `anonymous`, so it can't wait for itself.
 */
export class Credentials implements TokenSource {
  /** False while the sign-in lives in memory only. */
  remembered = true
  /**
   * Null until `load` has run.
   */
  inviteKeys: KeyPair | null = null
  /** Grows with each sign-in and sign-out: what was asked under an older one is not taken. */
  generation = 0

  private readonly options: CredentialsOptions
  private deviceKeys: KeyPair | null = null
  /** Made for this run because the stored pair, which may be good, couldn't be read. */
  private readonly provisional = new Map<KeyName, KeyPair>()
  /**
   * Null means signed out for this run, even if a stored token was set aside.
   */
  private refreshToken: string | null = null
  private accessToken: { token: string; expiresAt: number } | null = null
  /**
   * The renewal under way, shared by the callers that need one at the same time.
   */
  private renewal: Promise<boolean> | undefined
  /**
   * The service's time less this computer's, in milliseconds, as last seen by `withApi`.
   */
  private skew = 0

  constructor(options: CredentialsOptions) {
    this.options = options
  }

  /**
   * Says that a refresh token is there, not that an access token is still good.
   */
  get held(): boolean {
    return this.refreshToken !== null
  }

  get deviceKey(): string {
    return this.readyKeys().publicKey
  }

  /** Never a provisional one: it would take the stored key's place at the service. */
  get inviteKeyToRegister(): string | undefined {
    return this.provisional.has('invite') ? undefined : this.inviteKeys?.publicKey
  }

  async load(): Promise<void> {
    const refreshToken = await this.read('refresh')
    // Null (none) and undefined (unreadable) both skip this, so a failed read removes nothing.
    if (await this.read('token')) {
      await this.remove('token')
      this.options.log.info("an earlier version's sign-in was forgotten: sign in again")
    }
    this.deviceKeys = await this.loadKeys('device', newKeyPair, () => true)
    // Invite keys are checked half against half. Device keys need only have both texts.
    this.inviteKeys = await this.loadKeys('invite', newInviteKeys, isInviteKeyPair)
    // A proof by another key would end the stored sign-in permanently, so it is unused in this run.
    this.refreshToken = this.provisional.has('device') ? null : (refreshToken ?? null)
  }

  /** A new sign-in, which makes this run's keys the computer's. */
  async begin(tokens: TokenSet): Promise<void> {
    // Raised before the first await, so a renewal still under way finds its generation old and
    // drops its tokens.
    this.generation++
    // Copied before the map is cleared, because the pairs still have to be stored. Clearing also
    // lets `inviteKeyToRegister` give the invite key again.
    const keys = [...this.provisional]
    this.provisional.clear()
    await Promise.all([
      this.keep(tokens),
      ...keys.map(([name, pair]) => this.storeKeys(name, pair)),
    ])
  }

  /**
   * Ends the sign-in but leaves both key pairs, in memory and in the store, for the next one.
   */
  async forget(): Promise<void> {
    this.generation++
    this.refreshToken = this.accessToken = null
    await Promise.all([this.remove('refresh'), this.remove('token')])
  }

  proof(purpose: string, subject: string): DeviceProof {
    const der = Buffer.from(this.readyKeys().privateKey, 'base64url')
    const key = createPrivateKey({ key: der, format: 'der', type: 'pkcs8' })
    // The service's clock counts, not this one: at 1,000,000 here with a skew of 5,000, the proof
    // is stamped 1,005,000.
    const ts = Math.round(this.now() + this.skew)
    // The signature covers these four lines in this order. The purpose keeps a proof made for one
    // request from serving another, and the subject ties it to one token, code or flow.
    const text = [DEVICE_PROOF_LABEL, purpose, subject, ts].join('\n')
    // A null digest leaves the algorithm to the type of the key.
    return { ts, sig: sign(null, Buffer.from(text), key).toString('base64url') }
  }

  stepUp(purpose: string, accessToken: string): DeviceProof {
    return this.proof(`step-up:${purpose}`, sha256Hex(accessToken))
  }

  async access(): Promise<string | null> {
    // With no token the expiry counts as 0, so a renewal follows. A token with 50,000 ms left is
    // renewed too, as that is within the margin of 60,000.
    const left = (this.accessToken?.expiresAt ?? 0) - this.now()
    if (left <= EXPIRY_MARGIN_MS && !(await this.renew())) return null
    return this.accessToken?.token ?? null
  }

  async renewed(expired: string): Promise<boolean> {
    // Another request's renewal may have ended before this one's refusal arrived.
    if (this.accessToken && this.accessToken.token !== expired) return true
    // `renewNow` answers by whether an access token is held, so the refused one must go first or
    // it would pass for a new one.
    this.accessToken = null
    return this.renew()
  }

  anonymous<Result>(use: (api: CloudApi) => Promise<Result>): Promise<Result> {
    return this.withApi(use, undefined)
  }

  authorized<Result>(use: (api: CloudApi) => Promise<Result>): Promise<Result> {
    return this.withApi(use, this)
  }

  private async withApi<Result>(
    use: (api: CloudApi) => Promise<Result>,
    tokens: TokenSource | undefined,
  ): Promise<Result> {
    const api = new CloudApi(this.options.cloudUrl, this.options.computer, tokens)
    try {
      return await use(api)
    } finally {
      // Runs after a failed call too, so even a refusal that carries the time corrects the next
      // proof.
      if (api.serverTime !== null) this.skew = api.serverTime - this.now()
    }
  }

  private renew(): Promise<boolean> {
    // Two renewals at once would both send the same refresh token. Clearing the field at the end
    // lets a later call start afresh.
    return (this.renewal ??= this.renewNow().finally(() => (this.renewal = undefined)))
  }

  private async renewNow(): Promise<boolean> {
    // Taken before the request, because a sign-in or sign-out may change both while it runs.
    const { refreshToken, generation } = this
    if (!refreshToken) return false
    try {
      const proof = this.proof('refresh', sha256Hex(refreshToken))
      const tokens = await this.anonymous((api) => api.refresh(refreshToken, proof))
      if (generation === this.generation) await this.keep(tokens)
    } catch (error) {
      // Being offline, or any other failure, goes to the caller and leaves the tokens as they
      // were.
      if (!refusedWith(error, 'signed_out')) throw error
      if (generation === this.generation) await this.options.ended()
    }
    return this.accessToken !== null
  }

  private async keep({ token, refreshToken, expiresIn }: TokenSet): Promise<void> {
    // Memory comes first, so the sign-in works in this run even if the write below fails and
    // `remembered` turns false.
    this.refreshToken = refreshToken
    this.accessToken = { token, expiresAt: this.now() + expiresIn }
    const warning = "couldn't keep the sign-in safely: it lasts until Vantoro quits"
    this.remembered = await this.write('refresh', refreshToken, warning)
  }

  private async loadKeys(
    name: KeyName,
    make: () => KeyPair | Promise<KeyPair>,
    fits: (pair: KeyPair) => boolean,
  ): Promise<KeyPair> {
    const text = await this.read(`${name}-key`)
    const stored = parseJson(text ?? '')
    if (hasTexts(stored, 'publicKey', 'privateKey') && fits(stored)) return stored
    const pair = await make()
    // Undefined means the read failed, and writing now could destroy a good pair. Null or unfit
    // text has nothing to lose, so the new pair is stored at once.
    if (text === undefined) this.provisional.set(name, pair)
    else await this.storeKeys(name, pair)
    return pair
  }

  private storeKeys(name: KeyName, pair: KeyPair): Promise<boolean> {
    return this.write(`${name}-key`, JSON.stringify(pair), `couldn't store the ${name} key`)
  }

  /** Undefined when it couldn't be read. */
  private async read(word: string): Promise<string | null | undefined> {
    const { secrets, client, log } = this.options
    try {
      return await secrets.get(`${client}-${word}`)
    } catch (error) {
      log.warn("couldn't read a stored secret; signing in again fixes it", {
        secret: word,
        error: messageOf(error),
      })
      return undefined
    }
  }

  /**
   * Resolves to false instead of rejecting, so a store that fails can't break a sign-in that
   * already succeeded.
   */
  private async write(word: string, value: string, warning: string): Promise<boolean> {
    const { secrets, client, log } = this.options
    try {
      await secrets.set(`${client}-${word}`, value)
      return true
    } catch (error) {
      log.warn(warning, { error: messageOf(error) })
      return false
    }
  }

  /**
   * A failed delete is swallowed, so `load` and `forget` carry on.
   */
  private remove(word: string): Promise<void> {
    return this.options.secrets.delete(`${this.options.client}-${word}`).catch(() => {})
  }

  private readyKeys(): KeyPair {
    if (!this.deviceKeys) throw new AccountError("Vantoro isn't ready yet. Try again in a moment.")
    return this.deviceKeys
  }

  private now(): number {
    return this.options.computer.clock.now()
  }
}
