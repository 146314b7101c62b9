// What a session link leads to, before anyone joins. A link that opens nothing any more is told apart
// from a relay or host that can't be reached now.
import {
  cleanText,
  isPictureHash,
  isPlainObject,
  isValidColor,
  PROTOCOL_VERSION,
} from '@vantoro/core'
import type { PeerInfo, Role, SessionKind } from '@vantoro/core'
import { ApiError, privateFailureOf } from '../../access/index.ts'
import type { LinkParts } from '../../access/index.ts'
import { lacksHelper, sessionKindOf, sessionMajorOf } from '../../setup/index.ts'
import { RelayApi, whyUnreachable } from '../relay/index.ts'
import type { RelayInfo, RoomInfo } from '../relay/index.ts'
import { isLocalUrl } from './local-address.ts'

const MAX_NAME = 64
const DEFAULT_COLOR = '#4dabf7'

export interface PresentPerson {
  name: string
  color: string
  picture?: string
  host?: true
}

export interface SessionCheck {
  name: string
  kind: SessionKind
  liveMajor: number
  relay: RelayInfo
  /** The names alone. */
  peers: string[]
  people: PresentPerson[]
  /** What the link lets its holder do. */
  role?: Role
  /** Piece by piece, racks would come empty: whoever gives the song can't share what is in them. */
  comesAsSet?: true
}

/** The relay or the private host can't be reached now; the link may still be good. */
export class RelayUnreachableError extends Error {
  override readonly name = 'RelayUnreachableError'
  readonly code = 'relay_unreachable'
}

/** The link doesn't open a session any more. */
export class SessionGoneError extends Error {
  override readonly name = 'SessionGoneError'
}

export async function checkSession(
  link: LinkParts,
  api = new RelayApi(link.server),
): Promise<SessionCheck> {
  api.useKey(link.key)
  const relay = await api.info().catch((error: unknown) => {
    throw api.isPrivate ? privateTrouble(error, HOST_AWAY) : unreachable(link.server, error)
  })
  checkRelayProtocol(link.server, relay.protocol)
  const answer = await api.roomInfo(link.room, link.key).catch((error: unknown) => {
    if (error instanceof ApiError && error.code === 'rekeyed') throw new Error(error.message)
    if (error instanceof ApiError && (error.status === 404 || error.status === 401)) {
      throw new SessionGoneError(DEAD_LINK, { cause: error })
    }
    throw api.isPrivate
      ? privateTrouble(error, "The host's computer can't be reached right now.")
      : error
  })
  return sessionCheckOf(relay, answer)
}

const HOST_AWAY =
  "The host isn't hosting this session right now: it runs from their computer while Vantoro is open there."
const DEAD_LINK =
  "This invite link doesn't open a session (it was deleted, or the link is incomplete). Ask the host for the link again."

function privateTrouble(error: unknown, otherwise: string): Error {
  const failure = privateFailureOf(error)
  const Trouble = failure?.sealed ? SessionGoneError : RelayUnreachableError
  return new Trouble(failure?.message ?? otherwise, { cause: error })
}

function unreachable(server: string, error: unknown): RelayUnreachableError {
  // A relay that wasn't reached is named here already: only the reason is missing.
  const isOffline = error instanceof ApiError && error.status === 0
  const why = isOffline ? whyUnreachable(error) : (error as Error).message
  const advice = isLocalUrl(server)
    ? "Check that Vantoro is open on the host's computer, and that this computer is on the same network."
    : "Check this computer's internet connection, or ask the host whether the session is still on."
  const message = `Can't reach the session server at ${server} (${why}). ${advice}`
  return new RelayUnreachableError(message, { cause: error })
}

function sessionCheckOf(relay: RelayInfo, { room, role, peers }: RoomInfo): SessionCheck {
  const there = peers.slice(0, MOST_PEOPLE)
  const people = there.flatMap(personThere)
  return {
    name: room.name,
    kind: sessionKindOf(room.kind),
    liveMajor: sessionMajorOf(room.liveMajor),
    relay,
    peers: people.map(({ name }) => name),
    people,
    ...(role && { role }),
    ...(lacksHelper(giverAmong(there.filter(isPlainObject))?.live) && { comesAsSet: true }),
  }
}

/** Who gives the song to a guest: the host, else whoever has been in the session longest. */
export function giverAmong(peers: readonly PeerInfo[]): PeerInfo | undefined {
  // A viewer can't share the copy's files.
  const givers = peers.filter(({ kind, role }) => kind !== 'web' && role !== 'viewer')
  return givers.find(({ host }) => host) ?? givers.toSorted((a, b) => a.joinedAt - b.joinedAt)[0]
}

/** As many as a session takes. */
const MOST_PEOPLE = 64

/** The relay may be anyone's: what it says of people is shown, and therefore checked. */
function personThere(peer: unknown): PresentPerson[] {
  if (!isPlainObject(peer) || typeof peer.name !== 'string') return []
  const { color, picture, host } = peer
  const name = cleanText(peer.name).slice(0, MAX_NAME)
  if (name === '') return []
  return [
    {
      name,
      color: isValidColor(color) ? color : DEFAULT_COLOR,
      ...(isPictureHash(picture) && { picture }),
      ...(host === true && { host }),
    },
  ]
}

/** Fails when this app and the relay can't share a session. Relays that don't say speak the first protocol. */
export function checkRelayProtocol(url: string, protocol = 1): void {
  if (protocol === PROTOCOL_VERSION) return
  throw new Error(
    protocol < PROTOCOL_VERSION
      ? `The session server at ${url} runs an older Vantoro. Update Vantoro on the computer that runs it, or stop it there so this computer can start a new one.`
      : `The session server at ${url} runs a newer Vantoro. Update Vantoro on this computer (Settings › Updates), then try again.`,
  )
}
