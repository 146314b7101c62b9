// This computer's sign-in to the account service: keeps the account record fresh, and acts on it.
import { join } from 'node:path'
import { Emitter, MINUTE_MS, messageOf } from '@vantoro/core'
import type { Cancel, Logger } from '@vantoro/core'
import type { Computer } from '../../live/index.ts'
import type { KeyPair } from './sealed-invite.ts'
import { AccountCache } from './account-cache.ts'
import type { AccountRecord, AccountUser, NewSession, StoragePass } from './cloud-answers.ts'
import type { CloudApi } from './cloud-api.ts'
import { Credentials, EXPIRY_MARGIN_MS } from './credentials.ts'
import { AccountError, CloudError, asAccountError, refusedWith } from './errors.ts'
import type { SecretStore } from './secret-store.ts'
import { SignInFlows, sentCode } from './sign-in-flows.ts'
import type { SentCode, SignInView } from './sign-in-flows.ts'

/**
 * The wait after a refresh that worked; after failures refreshNow uses a shorter one.
 */
const REFRESH_MS = 6 * 60 * MINUTE_MS

export interface AccountOptions {
  computer: Computer
  cloudUrl: string
  secrets: SecretStore
  /** Prefixes the secrets' names, and names the cache file. */
  client: string
  log: Logger
}

/**
 * What view() hands out. Flags such as offline, rememberSignIn and googleSignIn are present only
 * when they depart from the usual state, so a missing googleSignIn doesn't mean that it is off.
 */
export interface AccountView extends SignInView {
  status: 'signed-out' | 'signing-in' | 'signed-in'
  user?: Omit<AccountUser, 'picture'>
  legal?: NonNullable<AccountRecord['legal']>
  rememberSignIn?: false
  emailChange?: SentCode
  support?: string
  offline?: true
  checkedAt?: number
  devices: unknown[]
  /** Sign-in pages are opened only on this address's origin. */
  cloud: { url: string }
  googleSignIn?: false
}

export interface AccountIdentity {
  userId: string
  deviceId: string
  name: string
  email: string
}

const signInFirst = () => new AccountError('Sign in to Vantoro first.', 'sign_in_required')

/**
 * The record lives in the cache and the tokens in Credentials, and being signed in takes both.
 * Credentials' generation tells one sign-in from the next: methods note it before a slow call and
 * compare it afterwards, so that a late answer can't touch a newer sign-in.
 */
export class AccountManager extends Emitter<{ change: [] }> {
  private readonly options: AccountOptions
  private readonly flows: SignInFlows
  private readonly credentials: Credentials
  private readonly cache: AccountCache
  private emailChange: SentCode | undefined
  /**
   * Stored with the id of the account it was asked for, so that storagePass doesn't hand it to
   * another one.
   */
  private pass: (StoragePass & { account: string | null }) | undefined
  /**
   * User id, device id and key of the last registration that succeeded. It is held in memory only,
   * so the key is registered again after a restart.
   */
  private registeredKey: string | undefined
  private refreshing: Promise<void> | undefined
  /**
   * The single run that waits behind the current one, shared by those who ask meanwhile.
   */
  private queued: Promise<void> | undefined
  private cancelTimer: Cancel | undefined
  /**
   * Failed refreshes in a row, which set the wait before the next try.
   */
  private failures = 0
  private offline = false
  private stopped = false

  constructor(options: AccountOptions) {
    super()
    const { computer, client, cloudUrl: cloud, log } = options
    this.options = options
    this.cache = new AccountCache({
      path: join(computer.dataDir, `account-${client}.json`),
      cloud,
      computer,
      log,
    })
    this.credentials = new Credentials({ ...options, ended: () => this.ended() })
    this.flows = new SignInFlows({
      ...options,
      credentials: this.credentials,
      changed: () => this.emit('change'),
      signedIn: (session, way) => this.begin(session, way),
      refresh: () => void this.refresh(),
    })
  }

  get signedIn(): boolean {
    return this.record !== null
  }

  get identity(): AccountIdentity | null {
    if (!this.record) return null
    const { user, device } = this.record
    return { userId: user.id, deviceId: device.id, name: user.name, email: user.email }
  }

  get accountId(): string | null {
    return this.record?.user.id ?? null
  }

  get picture(): string | null {
    return this.record?.user.picture ?? null
  }

  get inviteKeys(): KeyPair | null {
    return this.credentials.inviteKeys
  }

  /**
   * The cached record counts only while credentials are held. The public getters and view() read
   * it through here, so none of them shows an account whose sign-in is gone.
   */
  private get record(): AccountRecord | null {
    return this.credentials.held ? this.cache.account : null
  }

  async start(): Promise<void> {
    await Promise.all([this.cache.load(), this.credentials.load()])
    // A record without credentials is of no use. Dropping it here also makes the save at the end
    // of the first refresh write null over it.
    if (!this.credentials.held) this.cache.account = null
    // Not awaited, so that starting doesn't wait for the network.
    void this.refresh()
  }

  async stop(): Promise<void> {
    // Set first: from here on keep() no longer saves and a running refresh sets no new timer. Only
    // then is it enough to wait for the last write.
    this.stopped = true
    this.cancelTimer?.()
    this.flows.cancel()
    await this.cache.written()
  }

  view(): AccountView {
    // record is read once, so that the status and the user below come from the same one.
    const { record, emailChange, offline } = this
    const { support, checkedAt, google } = this.cache
    const signingIn = this.flows.view()
    const view: AccountView = {
      status:
        Object.keys(signingIn).length > 0 ? 'signing-in' : record ? 'signed-in' : 'signed-out',
      ...signingIn,
      ...(support && { support }),
      ...(offline && { offline }),
      ...(checkedAt !== null && { checkedAt }),
      devices: record?.devices ?? [],
      cloud: { url: this.options.cloudUrl },
      ...(google === false && { googleSignIn: google }),
    }
    if (!record) return view
    // The picture is left out of the view and has its own getter.
    const { picture: _, ...user } = record.user
    return {
      ...view,
      user,
      ...(record.legal && { legal: record.legal }),
      ...(!this.credentials.remembered && { rememberSignIn: false }),
      ...(emailChange && { emailChange }),
    }
  }

  /** Never fails. Whoever asks while one runs shares the one after it. */
  refresh(): Promise<void> {
    // The first caller starts a run. Callers during that run get one further run, because the
    // current one may have asked the service before their change. Three calls during a run thus
    // lead to one more run, not three.
    if (!this.refreshing)
      return (this.refreshing = this.refreshNow().finally(() => (this.refreshing = undefined)))
    return (this.queued ??= this.refreshing.then(() => {
      // Cleared before the next run starts, so that a call during that run can queue another. The
      // promise in refreshing settles after its finally has emptied the field.
      this.queued = undefined
      return this.refresh()
    }))
  }

  /**
   * The common way to the service for actions. Errors other than CloudError pass through
   * unchanged, refusals become AccountErrors, and signed_out also forgets the sign-in that the
   * call was made with.
   */
  async withCloud<Result>(use: (api: CloudApi) => Promise<Result>): Promise<Result> {
    const { credentials } = this
    if (!credentials.held) throw signInFirst()
    // Taken before the call: if someone signs in again while it runs, forget() sees the difference
    // and leaves the new sign-in alone.
    const { generation } = credentials
    try {
      return await credentials.authorized(use)
    } catch (error) {
      if (!(error instanceof CloudError)) throw error
      if (error.code !== 'signed_out') throw asAccountError(error)
      await this.forget(generation)
      throw new AccountError('You were signed out. Sign in again.', 'sign_in_required')
    }
  }

  /** In the browser. Gives the page to open. */
  signIn(method?: string): Promise<{ url: string }> {
    return this.flows.signIn(method)
  }

  /** Gives a page in place of the address where the service sends no codes. */
  emailStart(email: string): Promise<{ email: string } | { url: string }> {
    return this.flows.emailStart(email)
  }

  emailResend(): Promise<void> {
    return this.flows.emailResend()
  }

  emailVerify(code: string): Promise<void> {
    return this.flows.emailVerify(code)
  }

  completeSignup(name: string): Promise<void> {
    return this.flows.completeSignup(name)
  }

  cancelSignIn(): void {
    this.flows.cancel()
  }

  async signOut(): Promise<void> {
    const { generation } = this.credentials
    // A failed logout is ignored, so signing out works offline too; the local sign-in is dropped
    // either way.
    await this.withCloud((api) => api.logout()).catch(() => {})
    await this.forget(generation)
  }

  async rename(name: string): Promise<void> {
    await this.update((api) => api.rename(name))
    void this.refresh()
  }

  async acceptTerms(): Promise<void> {
    const legal = this.record?.legal
    // Reached when signed out, and also when the record carries no legal texts.
    if (!legal) throw signInFirst()
    // Accepts the versions in the record held here, not whatever the service has published since.
    await this.update((api) =>
      api.acceptTerms({ terms: legal.terms.version, privacy: legal.privacy.version }),
    )
  }

  async exportData(): Promise<{ json: string; fileName: string }> {
    const data = await this.withCloud((api) => api.exportData())
    // The day is in UTC, so near midnight it can differ from the local one.
    const day = new Date(this.now()).toISOString().slice(0, 10)
    return { json: `${JSON.stringify(data, null, 2)}\n`, fileName: `vantoro-account-${day}.json` }
  }

  async startEmailChange(email: string): Promise<{ email: string }> {
    const sent = await this.withCloud((api) => api.startEmailChange(email))
    this.emailChange = sentCode(this.now(), sent)
    this.emit('change')
    return { email: sent.email }
  }

  async confirmEmailChange(code: string): Promise<void> {
    // The started change is held in memory only, so after a restart it has to be started again.
    if (!this.emailChange)
      throw new AccountError('Start changing your email again.', 'code_expired')
    // A refused code throws here, before the started change is cleared, so another code can be
    // tried.
    await this.update((api) => api.confirmEmailChange(code))
    this.cancelEmailChange()
    this.options.log.info("the account's email address changed")
  }

  cancelEmailChange(): void {
    if (!this.emailChange) return
    this.emailChange = undefined
    this.emit('change')
  }

  async signOutOthers(): Promise<{ signedOut: number }> {
    const { signedOut, account } = await this.withCloud((api) => api.signOutOthers())
    // Compared by user id: if another account signed in meanwhile, or none is left, the answer is
    // dropped.
    if (account.user.id === this.accountId) await this.keep(account)
    return { signedOut }
  }

  async removeDevice(id: string): Promise<void> {
    const { generation } = this.credentials
    const { account } = await this.withCloud((api) => api.removeDevice(id))
    // No account in the answer means that the removed device was this one, which ends the sign-in
    // here as well.
    if (!account) return this.forget(generation)
    if (account.user.id === this.accountId) await this.keep(account)
    void this.refresh()
  }

  async deleteAccount(): Promise<void> {
    const { generation } = this.credentials
    // A deletion that fails throws here, so the next line runs only after the service has agreed.
    await this.withCloud((api) => api.deleteAccount())
    await this.forget(generation)
  }

  putPicture(bytes: Uint8Array<ArrayBuffer>, mime: string): Promise<void> {
    return this.update((api) => api.putPicture(bytes, mime))
  }

  deletePicture(): Promise<void> {
    return this.update((api) => api.deletePicture())
  }

  fetchPicture(sha256?: string): Promise<Uint8Array> {
    return this.withCloud((api) => api.picture(sha256))
  }

  async storagePass(fresh: boolean): Promise<string> {
    const { pass: held, accountId: account } = this
    // The held pass is reused if the caller doesn't insist on a fresh one, the account is the
    // same, and more than the margin is left. With exactly the margin left, a new one is fetched.
    if (!fresh && held?.account === account && held.expiresAt - this.now() > EXPIRY_MARGIN_MS)
      return held.pass
    // The account id is the one from before the request. If the account changes meanwhile, the
    // stored pass won't match at the next call.
    this.pass = { ...(await this.withCloud((api) => api.storagePass())), account }
    return this.pass.pass
  }

  /**
   * For actions that answer with the whole record. If the sign-in changed during the call, the
   * record is dropped without an error, as the action itself did succeed.
   */
  private async update(change: (api: CloudApi) => Promise<AccountRecord>): Promise<void> {
    const { generation } = this.credentials
    const account = await this.withCloud(change)
    if (generation === this.credentials.generation) await this.keep(account)
  }

  /**
   * Sets the record, saves it, then tells the listeners, so a listener runs after the write has
   * been tried. After stop() the record changes in memory only.
   */
  private async keep(account: AccountRecord | null): Promise<void> {
    this.cache.account = account
    if (!this.stopped) await this.cache.save()
    this.emit('change')
  }

  private async begin({ tokens, account }: NewSession, way: string): Promise<void> {
    this.options.log.info('signed in', { user: account.user.id, way })
    // Cleared so that the refresh below registers the invite key again for the new session.
    this.registeredKey = undefined
    await Promise.all([this.credentials.begin(tokens), this.keep(account)])
    void this.refresh()
  }

  /**
   * Called by Credentials and by refreshNow. Without an argument forget() takes the current
   * generation, so its check passes; a caller that has waited must compare generations itself
   * first.
   */
  private ended(): Promise<void> {
    this.options.log.info('signed out by Vantoro (another computer, or the session ended)')
    return this.forget()
  }

  /** The service may have answered late: a newer sign-in than the one that it ended stays. */
  private async forget(generation = this.credentials.generation): Promise<void> {
    if (generation !== this.credentials.generation) return
    // Both belong to the account that is going, and are cleared before the first wait so that
    // nobody can pick them up meanwhile.
    this.pass = this.emailChange = undefined
    await Promise.all([this.credentials.forget(), this.keep(null)])
  }

  private async refreshNow(): Promise<void> {
    if (this.stopped) return
    const { credentials, cache, options } = this
    const { generation } = credentials
    try {
      // Without a record this asks for the public details, which need no sign-in: whether Google
      // is offered and the support address. If credentials are held but the record is missing,
      // both this and loadRecord run.
      if (!this.signedIn) cache.takeInfo(await credentials.anonymous((api) => api.info()))
      if (credentials.held) await this.loadRecord()
      this.offline = false
      this.failures = 0
    } catch (error) {
      this.offline = error instanceof CloudError && error.offline
      // Being signed out is an answer, not a failure, so it doesn't add to the count. It ends the
      // sign-in only if that is still the one this run began with.
      if (!refusedWith(error, 'signed_out')) {
        this.failures++
        if (!this.offline)
          options.log.warn("couldn't check the account", { error: messageOf(error) })
      } else if (generation === credentials.generation) await this.ended()
    }
    // Runs after failures too, because it also saves checkedAt and the public details and
    // announces a changed offline flag. After ended() the account here is already null.
    await this.keep(cache.account)
    this.cancelTimer?.()
    // stop() may have come during the waits above; without this check a new timer would outlive
    // it.
    if (this.stopped) return
    // The wait doubles from one minute up to 30: failures 1, 2, 3 and 5 give 1, 2, 4 and 16
    // minutes, and the sixth gives 30 instead of 32. With no failures it is six hours.
    const wait = this.failures ? Math.min(30, 2 ** (this.failures - 1)) * MINUTE_MS : REFRESH_MS
    this.cancelTimer = options.computer.clock.after(wait, () => void this.refresh(), true)
  }

  private async loadRecord(): Promise<void> {
    const { credentials, cache } = this
    // Both are read before the request, to tell afterwards whether the sign-in or the record
    // changed while it ran.
    const [{ generation }, before] = [credentials, cache.account]
    const account = await credentials.authorized((api) => api.me())
    // The answer belongs to a sign-in that has been replaced or ended, so neither the record nor
    // checkedAt may take anything from it.
    if (generation !== credentials.generation) return
    // An action's answer that arrived meanwhile may be the newer record.
    if (cache.account === before) cache.account = account
    cache.checkedAt = this.now()

    const key = credentials.inviteKeyToRegister
    const registration = `${account.user.id} ${account.device.id} ${key}`
    // Nothing to do without a key, or when this key is already registered for this user and
    // device. A change in one of the three makes the text differ and registers again.
    if (!key || registration === this.registeredKey) return
    try {
      await credentials.authorized((api) => api.setInviteKey(key))
      this.registeredKey = registration
    } catch (error) {
      // signed_out has to reach refreshNow, which ends the sign-in. Other failures are just
      // logged; registeredKey stays unset, so the next refresh tries again.
      if (refusedWith(error, 'signed_out')) throw error
      this.options.log.debug("couldn't register this computer's invite key", {
        error: messageOf(error),
      })
    }
  }

  private now(): number {
    return this.options.computer.clock.now()
  }
}
