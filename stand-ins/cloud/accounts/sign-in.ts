// Signing in: the browser's pages, codes by e-mail, sign-up, and the renewal of tokens. The sign-in
// page believes whoever types an address, in place of an identity provider.
import { fieldsOf, textOf } from '@vantoro/core'
import type { CloudRequest, CloudResponse, Route } from '../route.ts'
import { Refused, address, newCode, newSecret, sha256 } from './directory.ts'
import type { Device, Directory, Fields, User } from './directory.ts'

const CODE_MS = 600_000
const RESEND_MS = 30_000
const SIGNUP_MS = 1_800_000
const MOST_GUESSES = 5

const page = (content: string, status = 200): CloudResponse => ({
  status,
  headers: { 'Content-Type': 'text/html; charset=utf-8' },
  body: `<!doctype html><title>Vantoro</title>${content}`,
})

const FORM =
  '<h1>Sign in</h1><form method="post"><input name="email" type="email" required autofocus> <button>Continue</button></form>'

const invalidGrant = () => new Refused(400, 'invalid_grant', "That sign-in doesn't work any more.")

export class SignIn {
  private readonly directory: Directory
  private readonly grants = new Map<
    string,
    { email: string; challenge: string; redirectUri: string; at: number }
  >()
  private readonly flows = new Map<
    string,
    { email: string; challenge: string; key: string; code: string; at: number; guesses: number }
  >()
  private readonly tickets = new Map<string, { email: string; key: string; at: number }>()

  constructor(directory: Directory) {
    this.directory = directory
  }

  routes(): Route[] {
    const { directory } = this
    return [
      { method: 'GET', path: /^\/login$/, answer: () => page(FORM) },
      { method: 'POST', path: /^\/login$/, answer: (request) => this.grant(request) },
      {
        method: 'GET',
        path: /^\/login\/done$/,
        answer: () => page('<h1>Done</h1>Go on in the app.'),
      },
      {
        method: 'GET',
        path: /^\/login\/failed$/,
        answer: () => page('<h1>Signing in failed</h1>Start again from the app.'),
      },
      directory.anonymous('POST /api/auth/token', (body) => this.exchange(body)),
      directory.anonymous('POST /api/auth/email/start', (body) => this.emailStart(body)),
      directory.anonymous('POST /api/auth/email/resend', (body) => this.emailResend(body)),
      directory.anonymous('POST /api/auth/email/verify', (body) => this.emailVerify(body)),
      directory.anonymous('POST /api/auth/signup', (body) => this.signup(body)),
      directory.anonymous('POST /api/auth/refresh', (body) => this.refresh(body)),
    ]
  }

  private grant({ url, body }: CloudRequest): CloudResponse {
    const asked = (name: string) => url.searchParams.get(name) ?? ''
    const [redirectUri, email] = [
      asked('redirect_uri'),
      address(new URLSearchParams(body.toString()).get('email')),
    ]
    if (
      !email ||
      !/^http:\/\/127\.0\.0\.1:\d+\/callback$/.test(redirectUri) ||
      asked('code_challenge_method') !== 'S256'
    )
      return page('That is no sign-in of the app.', 400)
    const code = newSecret()
    this.grants.set(code, {
      email,
      redirectUri,
      challenge: asked('code_challenge'),
      at: this.directory.now(),
    })
    return {
      status: 302,
      headers: {
        Location: `${redirectUri}?code=${code}&state=${encodeURIComponent(asked('state'))}`,
      },
    }
  }

  private exchange(body: Fields) {
    const [code, key] = [textOf(body.code), textOf(body.deviceKey)]
    const grant = this.grants.get(code)
    this.grants.delete(code)
    if (!grant || this.age(grant) > CODE_MS || grant.redirectUri !== body.redirectUri)
      throw invalidGrant()
    if (sha256(textOf(body.verifier), 'base64url') !== grant.challenge) throw invalidGrant()
    this.directory.checkProof(key, body.proof, 'signin', sha256(code))
    return this.admit(grant.email, key, body)
  }

  private emailStart(body: Fields) {
    const [email, challenge, key] = [
      address(body.email),
      textOf(body.challenge),
      textOf(body.deviceKey),
    ]
    this.directory.checkProof(key, body.proof, 'signin-start', sha256(`${email}\n${challenge}`))
    const [flow, code] = [newSecret(), newCode()]
    this.flows.set(flow, { email, challenge, key, code, at: this.directory.now(), guesses: 0 })
    this.directory.mails.push({ to: email, text: code })
    return { flow, email, resendIn: RESEND_MS, expiresIn: CODE_MS }
  }

  private emailResend(body: Fields) {
    const flow = this.flowOf(body)
    const wait = Math.ceil((RESEND_MS - this.age(flow)) / 1000)
    if (wait > 0)
      throw new Refused(429, 'resend_too_soon', 'Wait a moment.', { 'Retry-After': String(wait) })
    Object.assign(flow, { code: newCode(), at: this.directory.now() })
    this.directory.mails.push({ to: flow.email, text: flow.code })
    return { resendIn: RESEND_MS }
  }

  private emailVerify(body: Fields) {
    const flow = this.flowOf(body)
    this.directory.checkProof(flow.key, body.proof, 'signin', textOf(body.flow))
    if (sha256(textOf(body.verifier), 'base64url') !== flow.challenge) throw invalidGrant()
    flow.guesses++
    if (body.code !== flow.code) throw new Refused(400, 'wrong_code', "That code isn't right.")
    this.flows.delete(textOf(body.flow))
    return this.admit(flow.email, flow.key, body)
  }

  private signup(body: Fields) {
    const { directory } = this
    const ticket = this.tickets.get(textOf(body.ticket))
    if (!ticket || this.age(ticket) > SIGNUP_MS || directory.userAt(ticket.email))
      throw new Refused(400, 'signup_expired', 'Start signing in again.')
    directory.checkProof(ticket.key, body.proof, 'signup', sha256(textOf(body.ticket)))
    if (directory.humanCheck) {
      const refused = new Refused(403, 'human_required', 'Show that you are a person first.')
      Object.assign(fieldsOf(refused.response.json), { human: { url: directory.humanCheck } })
      throw refused
    }
    const { email, key } = ticket
    const user = {
      id: newSecret(),
      email,
      name: textOf(body.name) || email,
      accepted: directory.checkTerms(body.accept),
    }
    directory.users.add(user)
    return this.session(user, key, body)
  }

  private refresh({ refreshToken, proof }: Fields) {
    const device = [...this.directory.devices].find((known) => known.refreshToken === refreshToken)
    if (!device) throw new Refused(401, 'signed_out', "You're signed out. Sign in again.")
    this.directory.checkProof(device.key, proof, 'refresh', sha256(device.refreshToken))
    return this.directory.issueTokens(device)
  }

  private admit(email: string, key: string, body: Fields) {
    const user = this.directory.userAt(email)
    if (user) return this.session(user, key, body)
    const ticket = newSecret()
    this.tickets.set(ticket, { email, key, at: this.directory.now() })
    return { signup: { ticket, email, expiresIn: SIGNUP_MS, ...this.directory.legal } }
  }

  private session(user: User, key: string, body: Fields) {
    const { directory } = this
    const { name, machine } = fieldsOf(body.device)
    for (const known of directory.devicesOf(user))
      if (known.key === key) directory.devices.delete(known)
    const device: Device = {
      id: newSecret(),
      user,
      key,
      name: textOf(name),
      machine: textOf(machine),
      token: '',
      refreshToken: '',
      tokenExpiresAt: 0,
    }
    directory.devices.add(device)
    return { ...directory.issueTokens(device), ...directory.recordFor(device) }
  }

  private flowOf(body: Fields) {
    const flow = this.flows.get(textOf(body.flow))
    if (flow && this.age(flow) <= CODE_MS && flow.guesses < MOST_GUESSES) return flow
    throw new Refused(400, 'login_expired', 'Start signing in again.')
  }

  private age({ at }: { at: number }): number {
    return this.directory.now() - at
  }
}
