// The account service's people and devices, and the checks of their tokens and proofs.
import { createHash, createPublicKey, randomBytes, randomInt, verify } from 'node:crypto'
import { fieldsOf, parseJson, textOf } from '@vantoro/core'
import { bearerOf } from '../route.ts'
import type { CloudRequest, CloudResponse, Route } from '../route.ts'

const PROOF_LABEL = 'vantoro device proof v1'
const PROOF_WINDOW_MS = 300_000
const TOKEN_MS = 900_000

export type Fields = Record<string, unknown>

export interface User {
  id: string
  name: string
  email: string
  /** The version of the terms that they accepted. */
  accepted: string
  picture?: Buffer | undefined
  emailChange?: { email: string; code: string } | undefined
}

export interface Device {
  id: string
  user: User
  name: string
  machine: string
  key: string
  inviteKey?: string
  token: string
  tokenExpiresAt: number
  refreshToken: string
}

export class Refused extends Error {
  readonly response: CloudResponse

  constructor(status: number, code: string, error: string, headers: Record<string, string> = {}) {
    super(error)
    this.response = { status, json: { code, error }, headers }
  }
}

export const newSecret = (): string => randomBytes(24).toString('base64url')
export const newCode = (): string => String(randomInt(1e6)).padStart(6, '0')
export const sha256 = (data: string | Buffer, encoding: 'hex' | 'base64url' = 'hex'): string =>
  createHash('sha256').update(data).digest(encoding)
export const address = (value: unknown): string => textOf(value).trim().toLowerCase()
export const notFound = () => new Refused(404, 'not_found', "That doesn't exist.")

export const profileOf = ({ id, name, email, picture }: User) => ({
  id,
  name,
  email,
  picture: picture && sha256(picture),
})

export class Directory {
  /** A simulation puts its own clock here. */
  now: () => number = Date.now
  termsVersion = '1'
  /** While set, whoever signs up is sent to this page first. */
  humanCheck: string | undefined
  /** Makes the pass to an account's online storage, as `HostedRelay` accepts it. */
  issuePass: (account: string) => string = newSecret
  readonly users = new Set<User>()
  readonly devices = new Set<Device>()
  /** What would have been sent by e-mail. */
  readonly mails: { to: string; text: string }[] = []
  /** Every request of the app. */
  readonly received: { route: string; body: Buffer }[] = []
  /** Awaited before a request of the app is answered, to make the service slow. */
  delay: ((route: string) => Promise<unknown> | undefined) | undefined

  get legal() {
    const version = this.termsVersion
    return {
      terms: { version, url: 'https://example.com/terms' },
      privacy: { version, url: 'https://example.com/privacy' },
    }
  }

  expireTokens(): void {
    for (const device of this.devices) device.tokenExpiresAt = 0
  }

  userAt(email: string): User | undefined {
    return [...this.users].find((user) => user.email === email)
  }

  devicesOf(user: User): Device[] {
    return [...this.devices].filter((device) => device.user === user)
  }

  /** Ends the device's former tokens. */
  issueTokens(device: Device) {
    const tokens = { token: newSecret(), refreshToken: newSecret() }
    Object.assign(device, tokens, { tokenExpiresAt: this.now() + TOKEN_MS })
    return { ...tokens, expiresIn: TOKEN_MS }
  }

  recordFor({ id, user }: Device) {
    const devices = this.devicesOf(user).map((device) => ({ id: device.id, name: device.name }))
    const legal = { current: user.accepted === this.termsVersion, ...this.legal }
    return { account: { user: profileOf(user), device: { id }, devices, legal } }
  }

  checkProof(x: string, proof: unknown, purpose: string, subject: string): void {
    const { ts, sig } = fieldsOf(proof)
    const signed = Buffer.from([PROOF_LABEL, purpose, subject, Number(ts)].join('\n'))
    const key =
      /^[\w-]{43}$/.test(x) &&
      createPublicKey({ key: { kty: 'OKP', crv: 'Ed25519', x }, format: 'jwk' })
    const fresh = Math.abs(Number(ts) - this.now()) <= PROOF_WINDOW_MS
    if (!key || !fresh || !verify(null, signed, key, Buffer.from(textOf(sig), 'base64url')))
      throw new Refused(401, 'bad_proof', "This computer couldn't prove who it is.")
  }

  checkTerms(accept: unknown): string {
    const { terms, privacy } = fieldsOf(accept)
    if (terms === this.termsVersion && privacy === terms) return this.termsVersion
    throw new Refused(409, 'terms_changed', 'The terms have changed. Read them again.')
  }

  /** `route` is a method and a path pattern. The answer is JSON, or bytes. */
  anonymous(
    route: `${Route['method']} /${string}`,
    answer: (body: Fields, request: CloudRequest) => unknown,
  ): Route {
    const [method, path] = route.split(' ') as [Route['method'], string]
    return {
      method,
      path: new RegExp(`^${path}$`),
      answer: async (request) => {
        this.received.push({ route, body: request.body })
        await this.delay?.(route)
        try {
          const json = answer(fieldsOf(parseJson(request.body.toString())), request)
          if (!Buffer.isBuffer(json)) return { status: 200, json }
          return {
            status: 200,
            body: json,
            headers: { 'Content-Type': 'application/octet-stream' },
          }
        } catch (error) {
          if (error instanceof Refused) return error.response
          throw error
        }
      },
    }
  }

  signedIn(
    route: Parameters<Directory['anonymous']>[0],
    answer: (device: Device, body: Fields, request: CloudRequest) => unknown,
    stepUp?: string,
  ): Route {
    return this.anonymous(route, (body, request) => {
      const device = [...this.devices].find(({ token }) => token === bearerOf(request))
      if (!device) throw new Refused(401, 'signed_out', "You're signed out. Sign in again.")
      if (device.tokenExpiresAt <= this.now())
        throw new Refused(401, 'token_expired', 'The token has expired.')
      const [ts, sig] = textOf(request.headers['x-vantoro-proof']).split('.')
      if (stepUp)
        this.checkProof(device.key, { ts, sig }, `step-up:${stepUp}`, sha256(device.token))
      return answer(device, body, request)
    })
  }
}
