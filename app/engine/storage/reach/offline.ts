// Why a running session lost its relay: one reason code from all that is known, and the sentences for
// it.
import type { PrivateFailure } from '../../access/index.ts'
import { isLocalUrl } from './local-address.ts'
import type { RelayProbe } from './relay-probe.ts'

/** What the relay itself said before it let go of the session. */
export type OfflineRefusal = 'updating' | 'host-left'

export type OfflineReason =
  | Exclude<RelayProbe['http'], 'ok'>
  | OfflineRefusal
  | 'restarting'
  | 'wrong-host'
  | 'busy'
  | 'too-old'

const SERVER_GOES: ReadonlySet<number | null> = new Set([1012, 1001])
const SERVER_FAILED = 1011
const HOST_SILENT = 4504
/** The relay answers, and yet this many connections to it failed: something lets only some through. */
const BLOCKED_FAILURES = 2

const PRIVATE_REASONS: Partial<Record<PrivateFailure, OfflineReason>> = {
  'host-away': 'host-away',
  'no-answer': 'host-away',
  'wrong-key': 'wrong-host',
  busy: 'busy',
  update: 'too-old',
  door: 'door',
}

/**
 * `closeCode` is the live connection's last, `failedSinceProbe` counts its failures since the last probe
 * that found the relay there.
 */
export function offlineReason(
  closeCode: number | null,
  probe: RelayProbe | null,
  refusal: OfflineRefusal | null,
  failedSinceProbe: number,
  privateFailure: PrivateFailure | null,
  hostedFromAComputer: boolean,
): OfflineReason {
  if (refusal) return refusal
  if (SERVER_GOES.has(closeCode)) {
    return hostedFromAComputer && !privateFailure ? 'host-away' : 'restarting'
  }
  const ofHost = privateFailure && PRIVATE_REASONS[privateFailure]
  if (ofHost) return ofHost
  if (!probe) return 'unknown'
  if (probe.http !== 'ok') return probe.http
  if (closeCode === HOST_SILENT) return 'unknown'
  if (closeCode === SERVER_FAILED) return 'restarting'
  return failedSinceProbe >= BLOCKED_FAILURES ? 'blocked' : 'unknown'
}

interface Names {
  /** The relay, as an address in a sentence. */
  relay: string
  host: string
}
type Sentence = string | ((names: Names) => string)

/** With a session on the local network first, where that differs. */
const SENTENCES: Record<OfflineReason, Sentence | readonly [local: string, other: string]> = {
  'no-network': [
    "This computer can't reach the local network the session runs on.",
    'Your internet connection seems to be down.',
  ],
  refused: [
    "The host's computer doesn't answer: it may be asleep, or Vantoro was closed there.",
    "The session server isn't answering right now.",
  ],
  timeout: [
    "The host's computer doesn't answer: it may be asleep or off this network.",
    'No answer from the session server: the connection may be down or very slow.',
  ],
  tls: "The connection to the session server isn't trusted. Check that this computer's date and time are right; a security program or a network that inspects traffic can also cause this.",
  blocked: ({ relay }) =>
    `Something on this network blocks Vantoro's live connection to ${relay} (a proxy or a firewall). Another network will work, or whoever runs this one can allow it.`,
  restarting: 'The session server is restarting.',
  updating: 'The session server is being updated.',
  'server-error': 'The session server has a problem right now.',
  'host-left': ({ host }) => `${host} left the session.`,
  'host-away': ({ host }) =>
    `${host} isn't hosting this session right now: it runs from their computer while Vantoro is open there.`,
  'wrong-host':
    "The computer that answered isn't this session's host: its key doesn't match the link. Nothing was sent to it.",
  door: "This link doesn't open the session right now: the host may have made new invite links. If it goes on, ask the host for the link again.",
  busy: 'This session has as many connections as it takes right now.',
  'too-old': 'This Vantoro is too old for this session: update it (Settings › Updates).',
  unknown: [
    "Can't reach the host's computer right now.",
    "Can't reach the session server right now.",
  ],
}

export function offlineText(reason: OfflineReason, relayUrl: string, hostName?: string): string {
  const sentence = SENTENCES[reason]
  if (typeof sentence === 'string') return sentence
  if (typeof sentence !== 'function') return sentence[isLocalUrl(relayUrl) ? 0 : 1]
  return sentence({ relay: URL.parse(relayUrl)?.host ?? relayUrl, host: hostName || 'The host' })
}

/** Follows the sentence above. */
export function keepWorkingText(reason: OfflineReason, host?: string, watches = false): string {
  if (watches) return "You watch this session, so what you change meanwhile isn't kept."
  const when = reason === 'host-left' ? `${host || 'the host'} opens it again` : "it's back"
  return `Keep working: your changes are kept, and merge when ${when}.`
}
