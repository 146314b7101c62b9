// The account service: signing in, invites, and here the routes about one's own account.
import { textOf } from '@vantoro/core'
import type { CloudService, Route } from '../route.ts'
import { Directory, Refused, address, newCode, notFound, sha256 } from './directory.ts'
import type { Device, User } from './directory.ts'
import { inviteRoutes } from './invites.ts'
import { SignIn } from './sign-in.ts'

const MAX_PICTURE_BYTES = 65_536
const PASS_MS = 600_000

function pictureOf(user: User | undefined): Buffer {
  if (!user?.picture) throw notFound()
  return user.picture
}

export class AccountService extends Directory implements CloudService {
  readonly routes: Route[] = [
    ...new SignIn(this).routes(),
    ...inviteRoutes(this),
    this.signedIn('POST /api/auth/logout', (device) => void this.devices.delete(device)),
    this.signedIn('POST /api/auth/signout-others', (device) => {
      const others = this.devicesOf(device.user).filter((other) => other !== device)
      for (const other of others) this.devices.delete(other)
      return { signedOut: others.length, ...this.recordFor(device) }
    }),
    this.signedIn('DELETE /api/devices/([^/]+)', (device, _, { params: [id] }) => {
      const removed = this.devicesOf(device.user).find((other) => other.id === id)
      if (!removed) throw notFound()
      this.devices.delete(removed)
      return removed === device ? { signedOut: true } : this.recordFor(device)
    }),
    this.signedIn('GET /api/me', (device) => this.recordFor(device)),
    this.signedIn('PATCH /api/me', (device, { name }) => {
      if (!textOf(name).trim()) throw new Refused(400, 'bad_name', 'Enter a name.')
      return this.change(device, { name: textOf(name).trim().slice(0, 64) })
    }),
    this.signedIn('POST /api/me/terms', (device, { accept }) =>
      this.change(device, { accepted: this.checkTerms(accept) }),
    ),
    this.signedIn('GET /api/me/export', (device) => this.recordFor(device), 'export'),
    this.signedIn('DELETE /api/me', ({ user }) => this.deleteUser(user), 'delete-account'),
    this.signedIn(
      'POST /api/me/email',
      ({ user }, { email }) => this.startEmailChange(user, address(email)),
      'email-change',
    ),
    this.signedIn('POST /api/me/email/verify', (device, { code }) => {
      const { emailChange } = device.user
      if (!emailChange || emailChange.code !== code)
        throw new Refused(400, 'wrong_code', "That code isn't right.")
      return this.change(device, { email: emailChange.email, emailChange: undefined })
    }),
    this.signedIn('PUT /api/me/picture', (device, _, { body }) => {
      if (body.length > MAX_PICTURE_BYTES)
        throw new Refused(413, 'too_large', 'That picture is too large.')
      return this.change(device, { picture: body })
    }),
    this.signedIn('DELETE /api/me/picture', (device) =>
      this.change(device, { picture: undefined }),
    ),
    this.signedIn('GET /api/me/picture', ({ user }) => pictureOf(user)),
    this.signedIn('GET /api/pictures/([0-9a-f]{64})', (_device, _body, { params: [hash] }) =>
      pictureOf([...this.users].find(({ picture }) => picture && sha256(picture) === hash)),
    ),
    this.signedIn('POST /api/storage/pass', ({ user }) => ({
      pass: this.issuePass(user.id),
      expiresAt: this.now() + PASS_MS,
    })),
  ]

  get info() {
    return { signIn: { google: false }, support: 'help@example.com', legal: this.legal }
  }

  private change(device: Device, change: Partial<User>) {
    Object.assign(device.user, change)
    return this.recordFor(device)
  }

  private startEmailChange(user: User, email: string) {
    if (this.userAt(email))
      throw new Refused(409, 'email_taken', 'That address has an account already.')
    user.emailChange = { email, code: newCode() }
    this.mails.push({ to: email, text: user.emailChange.code })
    return { email }
  }

  private deleteUser(user: User): void {
    for (const device of this.devicesOf(user)) this.devices.delete(device)
    this.users.delete(user)
  }
}
