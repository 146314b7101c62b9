// Invites between accounts: boxes that the service stores and delivers but can't open.
import { fieldsOf, textOf } from '@vantoro/core'
import type { Route } from '../route.ts'
import { Refused, address, newSecret, notFound, profileOf } from './directory.ts'
import type { Directory, Fields, User } from './directory.ts'

const INVITE_MS = 7 * 24 * 3_600_000

interface Invite {
  from: User
  email: string
  boxes: Fields[]
  waiting: boolean
  shown: { id: string; sessionName: unknown; access: unknown; createdAt: number; expiresAt: number }
}

export function inviteRoutes(directory: Directory): Route[] {
  const invites: Invite[] = []
  const waiting = () =>
    invites.filter((invite) => invite.waiting && invite.shown.expiresAt > directory.now())
  const receivers = (user: User | undefined) =>
    (user ? directory.devicesOf(user) : []).filter(({ inviteKey }) => inviteKey)

  function send(from: User, { email: to, sessionName, access, link, sealed }: Fields) {
    const [email, emailed, createdAt] = [address(to), typeof link === 'string', directory.now()]
    const boxes = Array.isArray(sealed) ? sealed.map(fieldsOf) : []
    const devices = receivers(directory.userAt(email)).map(({ id }) => id)
    if (emailed) directory.mails.push({ to: email, text: textOf(link) })
    else if (boxes.length === 0 || boxes.some(({ device }) => !devices.includes(textOf(device))))
      throw new Refused(409, 'stale_devices', 'Their computers have changed.')
    const shown = {
      id: newSecret(),
      sessionName,
      access,
      createdAt,
      expiresAt: createdAt + INVITE_MS,
    }
    invites.push({ from, email, boxes, waiting: !emailed, shown })
    return { id: shown.id, kind: emailed ? 'link' : 'account', emailed }
  }

  return [
    directory.signedIn(
      'PUT /api/invites/key',
      (device, { key }) => void (device.inviteKey = textOf(key)),
    ),
    directory.signedIn('POST /api/invites/lookup', (_, { email }) => {
      const user = directory.userAt(address(email))
      const devices = receivers(user).map(({ id, inviteKey: key }) => ({ id, key }))
      return { account: Boolean(user), user: user && { id: user.id, name: user.name }, devices }
    }),
    directory.signedIn('POST /api/invites', ({ user }, body) => send(user, body)),
    directory.signedIn('GET /api/invites', ({ id, user }) => ({
      invites: waiting()
        .filter(({ email }) => email === user.email)
        .map(({ shown, from, boxes }) => ({
          ...shown,
          from: profileOf(from),
          sealed: boxes.find(({ device }) => device === id),
        })),
    })),
    directory.signedIn(
      'POST /api/invites/([^/]+)/(?:accept|decline)',
      ({ user }, _, { params: [id] }) => {
        const invite = waiting().find(({ shown, email }) => shown.id === id && email === user.email)
        if (!invite) throw notFound()
        invite.waiting = false
      },
    ),
    directory.signedIn('DELETE /api/invites/([^/]+)', ({ user }, _, { params: [id] }) => {
      const invite = waiting().find(({ shown, from }) => shown.id === id && from === user)
      if (invite) invite.waiting = false
      return { withdrawn: Boolean(invite) }
    }),
    directory.signedIn('GET /api/people/recent', ({ user }) => {
      const emails = new Set(
        invites
          .filter(({ from }) => from === user)
          .map(({ email }) => email)
          .toReversed(),
      )
      const people = [...emails].map((email) => {
        const known = directory.userAt(email)
        return { email, name: known?.name, account: Boolean(known) }
      })
      return { people }
    }),
  ]
}
