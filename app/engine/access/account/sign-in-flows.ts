// The ways into an account: the browser, a code by e-mail, and the sign-up that may follow either.
// An answer counts only while its flow is still the current one.
import { machineHash, messageOf } from '@vantoro/core'
import type { Logger } from '@vantoro/core'
import { machineId, sha256Hex } from '../../live/index.ts'
import type { Computer } from '../../live/index.ts'
import { newPkce, startSignIn } from './browser-sign-in.ts'
import type { BrowserSignIn, SignInCallback } from './browser-sign-in.ts'
import { hasTexts, legalOf } from './cloud-answers.ts'
import type { NewSession, SignInAnswer, SignupTicket } from './cloud-answers.ts'
import type { DeviceInfo } from './cloud-api.ts'
import type { Credentials } from './credentials.ts'
import { AccountError, CloudError, asAccountError, refusedWith } from './errors.ts'

/**
 * The lifetime counted here after a resend, from which just `resendIn` is read: ten minutes.
 */
const RESENT_CODE_MS = 600_000

/**
 * Both times are moments on this computer's clock, not durations.
 */
export interface SentCode {
  email: string
  resendAt: number
  expiresAt: number
}

/**
 * What may be shown of the flows. The sign-up ticket and the e-mail flow's verifier stay inside.
 */
export interface SignInView {
  signInUrl?: string
  emailCode?: SentCode
  signup?: Omit<SignupTicket, 'ticket' | 'expiresIn'> & {
    expiresAt: number
    human?: { url: string }
  }
}

/**
 * The object itself marks the flow: later steps compare it by reference, so `shown` is changed in
 * place and the flow is not replaced.
 */
interface EmailFlow {
  flow: string
  verifier: string
  shown: SentCode
}

interface PendingSignup {
  ticket: string
  shown: NonNullable<SignInView['signup']>
}

export interface SignInDeps {
  computer: Computer
  cloudUrl: string
  client: string
  log: Logger
  credentials: Credentials
  changed(): void
  signedIn(session: NewSession, way: string): Promise<void>
  refresh(): void
}

/**
 * Turns durations into moments: at 1,000,000 with a `resendIn` of 30,000, a new code may be asked
 * for from 1,030,000.
 */
export const sentCode = (
  now: number,
  { email, resendIn, expiresIn }: { email: string; resendIn: number; expiresIn: number },
): SentCode => ({ email, resendAt: now + resendIn, expiresAt: now + expiresIn })

const startAgain = () => new AccountError('Start signing in again.', 'login_expired')

/**
 * Runs one way in at a time and hands a finished one to `signedIn`. Each answer from the service
 * ends in `take`, as a session or as a sign-up that waits for `completeSignup`. Since requests
 * can't be recalled, late answers are told apart by `attempt` while a flow is starting, and by
 * comparing the flow object once it is stored.
 */
export class SignInFlows {
  private readonly deps: SignInDeps
  private browser: BrowserSignIn | undefined
  private opening: Promise<{ url: string }> | undefined
  private email: EmailFlow | undefined
  private signup: PendingSignup | undefined
  /**
   * Kept after the first success, as it describes the computer and not the flow.
   */
  private device: Promise<DeviceInfo> | undefined
  /** Grows whenever a flow that is only starting is no longer wanted. */
  private attempt = 0

  constructor(deps: SignInDeps) {
    this.deps = deps
  }

  /** Empty while nobody is signing in. */
  view(): SignInView {
    const { browser, email, signup } = this
    return {
      ...(browser && { signInUrl: browser.url }),
      ...(email && { emailCode: { ...email.shown } }),
      ...(signup && { signup: { ...signup.shown } }),
    }
  }

  async signIn(method?: string): Promise<{ url: string }> {
    // A second call gets the page that is already open, or the one being opened, and its own
    // method is ignored.
    if (this.browser) return { url: this.browser.url }
    return (this.opening ??= this.openBrowser(method).finally(() => (this.opening = undefined)))
  }

  cancel(): void {
    // The fields below can't stop a flow that isn't stored yet. The new number makes it drop
    // itself when its answer arrives.
    this.attempt++
    this.browser?.cancel()
    this.browser = this.email = this.signup = undefined
    this.deps.changed()
  }

  async emailStart(email: string): Promise<{ email: string } | { url: string }> {
    const { credentials, computer } = this.deps
    // Outranks a browser or e-mail flow that is still starting.
    const attempt = ++this.attempt
    this.browser?.cancel()
    this.browser = this.signup = undefined
    const { verifier, challenge } = newPkce(computer)
    const proof = credentials.proof(
      'signin-start',
      sha256Hex(`${email.trim().toLowerCase()}\n${challenge}`),
    )
    const body = {
      email,
      challenge,
      device: computer.hostName,
      deviceKey: credentials.deviceKey,
      proof,
    }
    try {
      const answer = await credentials.anonymous((api) => api.emailStart(body))
      const shown = sentCode(computer.clock.now(), answer)
      // The caller still gets the address if the flow was overtaken, but no code is then waited
      // for.
      if (attempt === this.attempt) this.email = { flow: answer.flow, verifier, shown }
      return { email: answer.email }
    } catch (error) {
      const noCodes = error instanceof CloudError && error.status === 404
      // A 404 is taken to mean that the service sends no codes, so the browser takes over. The
      // await holds back `changed` below until that page is open or has failed.
      if (noCodes && attempt === this.attempt) return await this.signIn('email')
      throw asAccountError(error)
    } finally {
      this.deps.changed()
    }
  }

  emailResend(): Promise<void> {
    const { credentials, computer } = this.deps
    return this.inEmailFlow(async ({ flow, shown }) => {
      try {
        const { resendIn } = await credentials.anonymous((api) => api.emailResend(flow))
        // Written into the same object, so a verification that started earlier still finds its
        // flow current.
        Object.assign(
          shown,
          sentCode(computer.clock.now(), { ...shown, resendIn, expiresIn: RESENT_CODE_MS }),
        )
      } catch (error) {
        // Read before `inEmailFlow` converts the error, because an AccountError has no
        // `retryAfterMs`.
        if (error instanceof CloudError && error.code === 'resend_too_soon' && error.retryAfterMs)
          shown.resendAt = computer.clock.now() + error.retryAfterMs
        throw error
      }
    })
  }

  emailVerify(code: string): Promise<void> {
    return this.inEmailFlow(async (open) => {
      const { flow, verifier } = open
      const body = { flow, code, verifier, ...(await this.fromDevice('signin', flow)) }
      const answer = await this.deps.credentials.anonymous((api) => api.emailVerify(body))
      // If the flow was canceled or replaced during the request, its session is not taken.
      if (this.email === open) await this.take(answer, 'email code')
    })
  }

  async completeSignup(givenName: string): Promise<void> {
    const pending = this.signup
    if (!pending) throw startAgain()
    const { ticket, shown } = pending
    // An existing account keeps its name. For a new one, a name of spaces alone is left out of the
    // body.
    const name = shown.existing ? '' : givenName.trim()
    // Accepts the versions that were shown, so the service can refuse with `terms_changed` if they
    // are no longer the current ones.
    const accept = { terms: shown.terms.version, privacy: shown.privacy.version }
    try {
      const body = {
        ticket,
        ...(name && { name }),
        accept,
        ...(await this.fromDevice('signup', sha256Hex(ticket))),
      }
      const session = await this.deps.credentials.anonymous((api) => api.signup(body))
      if (this.signup === pending) await this.take({ kind: 'session', ...session }, 'sign-up')
    } catch (error) {
      if (error instanceof CloudError && this.signup === pending)
        await this.signupRefused(pending, error)
      throw asAccountError(error)
    }
  }

  /**
   * Adjusts the waiting sign-up to the refusal, which `completeSignup` then still throws. Codes
   * not listed here leave it as it was, so the person can try again.
   */
  private async signupRefused(
    { shown }: PendingSignup,
    { code, message, detail }: CloudError,
  ): Promise<void> {
    const { credentials, cloudUrl } = this.deps
    if (code === 'terms_changed') {
      const info = await credentials.anonymous((api) => api.info()).catch(() => undefined)
      // Changed in place, as `completeSignup` compares the pending object by reference.
      Object.assign(shown, legalOf(info?.legal))
    } else if (code === 'human_required') {
      const page = hasTexts(detail?.human, 'url') ? URL.parse(detail.human.url) : null
      const check = page?.pathname === '/human' ? page.searchParams.get('s') : null
      // The check must be 64 lower-case hex digits on the path `/human`. If not, this error is
      // thrown in place of the first.
      if (!check || !/^[0-9a-f]{64}$/.test(check))
        throw new AccountError(message, 'human_unavailable')
      // On our own service, wherever the answer points.
      shown.human = { url: `${new URL(cloudUrl).origin}/human?s=${check}` }
    } else if (code === 'signup_expired' || code === 'account_disabled') this.signup = undefined
    this.deps.changed()
  }

  private async inEmailFlow(step: (open: EmailFlow) => Promise<void>): Promise<void> {
    const open = this.email
    if (!open) throw startAgain()
    try {
      await step(open)
    } catch (error) {
      // Only these two codes end the flow. After another failure, such as being offline, the
      // person can enter the code again.
      if (this.email === open && refusedWith(error, 'login_expired', 'invalid_grant'))
        this.email = undefined
      throw asAccountError(error)
    } finally {
      this.deps.changed()
    }
  }

  private async openBrowser(method: string | undefined): Promise<{ url: string }> {
    const { cloudUrl, computer } = this.deps
    const attempt = ++this.attempt
    this.signup = undefined
    const browser = await startSignIn(cloudUrl, computer.hostName, method, computer)
    this.browser = browser
    // Followed before the check below, so a result that fails after `cancel` already has a
    // handler.
    void this.followBrowser(browser, method || 'browser')
    if (attempt !== this.attempt) {
      // Cleared before `cancel`, so `followBrowser` finds the flow no longer current and logs
      // nothing.
      this.browser = undefined
      browser.cancel()
      throw new AccountError('Signing in was canceled.')
    }
    this.deps.changed()
    return { url: browser.url }
  }

  private async followBrowser(browser: BrowserSignIn, way: string): Promise<void> {
    const { deps } = this
    try {
      await this.redeem(browser, await browser.result, way)
    } catch (error) {
      // Covers a wait that ended without a callback. `redeem` handles a failed exchange itself.
      if (this.browser === browser) deps.log.info('sign-in ended', { error: messageOf(error) })
    }
    if (this.browser === browser) this.browser = undefined
    deps.changed()
    // While a sign-up waits there is no new session to ask about.
    if (!this.signup) deps.refresh()
  }

  private async redeem(
    browser: BrowserSignIn,
    callback: SignInCallback,
    way: string,
  ): Promise<void> {
    const { credentials, log } = this.deps
    const { code, verifier, redirectUri } = callback
    try {
      const body = {
        code,
        verifier,
        redirectUri,
        deviceKey: credentials.deviceKey,
        ...(await this.fromDevice('signin', sha256Hex(code))),
      }
      const answer = await credentials.anonymous((api) => api.exchange(body))
      // A newer flow owns the fields by now, so this answer is dropped.
      if (this.browser !== browser) return
      await this.take(answer, way)
      // Comes after `take`, so the browser hears of success only once the session or sign-up has
      // been accepted here.
      callback.respond(true, answer.kind)
    } catch (error) {
      log.warn('signing in failed', { error: messageOf(error) })
      callback.respond(false, refusedWith(error, 'invalid_grant') ? 'expired' : undefined)
    }
  }

  private async take(answer: SignInAnswer, way: string): Promise<void> {
    const { deps } = this
    // Whichever way brought the answer, the other pending steps are over. A browser flow is
    // cleared by `followBrowser`.
    this.email = this.signup = undefined
    if (answer.kind === 'session') return deps.signedIn(answer, way)
    // Splits off the ticket, so that `view` can copy the rest as it is.
    const { ticket, expiresIn, ...shown } = answer.signup
    this.signup = { ticket, shown: { ...shown, expiresAt: deps.computer.clock.now() + expiresIn } }
    deps.log.info('signing up: the terms wait to be accepted', { existing: shown.existing })
    deps.changed()
  }

  private async fromDevice(purpose: string, subject: string) {
    const { computer, client, credentials } = this.deps
    const device = await (this.device ??= describeDevice(computer).catch((error: unknown) => {
      // A failed description isn't kept, or every later try would fail with it.
      this.device = undefined
      throw error
    }))
    // Signed after the wait above, so the time in the proof is recent.
    return { device, client, proof: credentials.proof(purpose, subject) }
  }
}

const describeDevice = async (computer: Computer): Promise<DeviceInfo> => ({
  machine: await machineHash(await machineId(computer)),
  name: computer.hostName,
  platform: computer.platform,
})
