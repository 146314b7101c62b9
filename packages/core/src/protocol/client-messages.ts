// What a client sends to the relay, and the one check that every text frame passes before anything else
// looks at it. Each parser returns a fresh record of the known fields, or an error message.
import { ID_PATTERN, isPlainObject, isValidId, parseJson } from '../base/index.ts'
import { parseOps } from '../document/index.ts'
import { LIMITS } from '../schema/index.ts'
import {
  CLIENT_KINDS,
  cleanText,
  isPeerName,
  isPictureHash,
  isValidColor,
  parseLiveInfo,
} from './peer-records.ts'
import { parseFocus } from './presence.ts'
import { isCount, isMatch, isOneOf } from './value-checks.ts'
import type {
  ClientMessage,
  HelloMessage,
  HostRequest,
  Identity,
  IdentityMessage,
  OpsMessage,
} from './types.ts'

/**
 * Lower case only: `blue-fox` passes and `Blue` doesn't.
 */
export const ROOM_ID_RE = /^[a-z0-9-]{3,64}$/
const PEER_WORD_RE = /^[A-Za-z0-9_-]{32,64}$/
/**
 * `[^]` matches any character, line breaks included, so this limits nothing but the length: 8 to
 * 128 UTF-16 units.
 */
export const SESSION_KEY_RE = /^[^]{8,128}$/
/**
 * Measured before cleaning, so hidden characters count towards it.
 */
const MAX_APP_LABEL = 128

/** What a `hello` may say besides, in the order it is checked. */
const HELLO_TEXTS = {
  peer: ID_PATTERN,
  peerWord: PEER_WORD_RE,
  appVersion: /^[A-Za-z0-9_.+-]{1,32}$/,
  os: /^[a-z0-9]{1,16}$/,
  owner: SESSION_KEY_RE,
  account: ID_PATTERN,
}

/**
 * Values stay unknown until a check narrows them, so the compiler objects when an unchecked field
 * is copied into a typed record.
 */
type Fields = Record<string, unknown>

/**
 * Callers tell a fault from a message by `typeof`: a string is the error. The size is checked
 * first so that an oversized text isn't parsed, and it counts UTF-16 units, not encoded bytes.
 */
export function parseClientMessage(text: string): ClientMessage | string {
  if (text.length > LIMITS.maxMessageBytes) return 'message too large'
  const message = parseJson(text)
  if (message === undefined) return 'invalid JSON'
  if (!isPlainObject(message)) return 'message must be an object'
  switch (message.t) {
    case 'hello':
      return parseHello(message)
    case 'ops':
      return parseBatch(message)
    case 'presence': {
      // An absent focus comes back as null, so the result carries the field either way.
      const focus = parseFocus(message.focus)
      return typeof focus === 'string' ? focus : { t: 'presence', focus }
    }
    case 'ping':
      return typeof message.ts === 'number' ? { t: 'ping', ts: message.ts } : 'ping.ts invalid'
    case 'identity':
      return parseNewIdentity(message)
    case 'remove':
    case 'bans':
    case 'unban':
    case 'rekey':
      return parseHostRequest(message.t, message)
    default:
      return 'unknown message type'
  }
}

/**
 * Stops at the first fault, so the order of the checks is part of the behaviour. Any number passes
 * as `v`; versions aren't compared here.
 */
function parseHello(message: Fields): HelloMessage | string {
  const { v, room, key, lastSeq } = message
  if (typeof v !== 'number') return 'hello.v invalid'
  if (!isMatch(ROOM_ID_RE, room)) return 'hello.room invalid'
  if (!isMatch(SESSION_KEY_RE, key)) return 'hello.key invalid'
  // Absent and null are both allowed and stay distinct in the result. `Infinity` means that the
  // count has no upper bound.
  if (lastSeq !== undefined && lastSeq !== null && !isCount(lastSeq, Infinity))
    return 'hello.lastSeq invalid'
  const identity = parseIdentity(message.identity)
  if (typeof identity === 'string') return identity

  const hello: HelloMessage = { t: 'hello', v, room, key, identity }
  if (lastSeq !== undefined) hello.lastSeq = lastSeq
  // String keys keep the order in which they were written, so the order in `HELLO_TEXTS` decides
  // which fault is reported. A null isn't skipped like an absent field: it fails its pattern.
  for (const name of Object.keys(HELLO_TEXTS) as (keyof typeof HELLO_TEXTS)[]) {
    const text = message[name]
    if (text === undefined) continue
    if (!isMatch(HELLO_TEXTS[name], text)) return `hello.${name} invalid`
    hello[name] = text
  }
  // The secret proves the installation id: alone it says nothing.
  if (hello.peer === undefined) delete hello.peerWord
  // A malformed `peerWord` has already been refused by now, even when no `peer` came with it; only
  // a well-formed one is dropped silently.
  return hello
}

/**
 * Builds the identity from checked fields, so unknown ones fall away. Optional fields are set only
 * when sent, which keeps absent keys absent.
 */
function parseIdentity(value: unknown): Identity | string {
  if (!isPlainObject(value)) return 'hello.identity invalid'
  const { name, color, kind, app, live, picture } = value
  if (!isPeerName(name)) return 'identity.name invalid'
  if (color !== undefined && !isValidColor(color)) return 'identity.color invalid'
  if (!isOneOf(CLIENT_KINDS, kind)) return 'identity.kind invalid'
  // `isPeerName` has made sure that something is left after cleaning, so the stored name can't be
  // empty.
  const identity: Identity = { name: cleanText(name), kind }
  if (color !== undefined) identity.color = color
  if (app !== undefined) {
    if (typeof app !== 'string' || app.length > MAX_APP_LABEL) return 'identity.app invalid'
    // Unlike a name, a label may be cleaned down to an empty string and is still kept.
    identity.app = cleanText(app)
  }
  if (live !== undefined) {
    const parsed = parseLiveInfo(live)
    // The inner error already starts with `live`, so `live.version invalid` becomes
    // `identity.live.version invalid`.
    if (typeof parsed === 'string') return `identity.${parsed}`
    identity.live = parsed
  }
  if (picture !== undefined) {
    if (!isPictureHash(picture)) return 'identity.picture invalid'
    identity.picture = picture
  }
  return identity
}

/**
 * The id and the operations are checked before the two options, so a batch with an empty list and
 * a bad `sync` is answered with the fault of the list.
 */
function parseBatch({ b, ops: given, sync, merge }: Fields): OpsMessage | string {
  if (!isValidId(b)) return 'ops.b invalid'
  const ops = parseOps(given)
  if (typeof ops === 'string') return ops
  if (sync !== undefined && typeof sync !== 'boolean') return 'ops.sync invalid'
  if (merge !== undefined && !isCount(merge, Infinity)) return 'ops.merge invalid'
  const batch: OpsMessage = { t: 'ops', b, ops }
  // False is left out, so it reads the same as absent. `merge` is compared with undefined instead,
  // because 0 is a valid value that a truth test would lose.
  if (sync) batch.sync = true
  if (merge !== undefined) batch.merge = merge
  return batch
}

/**
 * Takes no `kind` or `app`: when sent, they are dropped without an error.
 */
function parseNewIdentity({ name, color, live, picture }: Fields): IdentityMessage | string {
  if (!isPeerName(name)) return 'identity.name invalid'
  const identity: IdentityMessage = { t: 'identity', name: cleanText(name) }
  if (color !== undefined) {
    if (!isValidColor(color)) return 'identity.color invalid'
    identity.color = color
  }
  if (live !== undefined) {
    const parsed = parseLiveInfo(live)
    if (typeof parsed === 'string') return `identity.${parsed}`
    identity.live = parsed
  }
  if (picture !== undefined) {
    // Null is accepted here, unlike in a `hello`, and passed on, so that it stays distinct from a
    // picture that wasn't mentioned.
    if (picture !== null && !isPictureHash(picture)) return 'identity.picture invalid'
    identity.picture = picture
  }
  return identity
}

/**
 * The request's name goes into the shared check's error, as in `rekey.rid invalid`. Fields that
 * belong to another request are ignored: a `bans` with an `id` loses it.
 */
function parseHostRequest(t: HostRequest['t'], message: Fields): HostRequest | string {
  const { rid, clientId, ban, id } = message
  if (!isValidId(rid)) return `${t}.rid invalid`
  switch (t) {
    case 'remove':
      if (!isValidId(clientId)) return 'remove.clientId invalid'
      if (ban !== undefined && typeof ban !== 'boolean') return 'remove.ban invalid'
      // `ban: false` is checked but not passed on, so the result has either `ban: true` or no such
      // key.
      return ban ? { t, rid, clientId, ban } : { t, rid, clientId }
    case 'unban':
      return isValidId(id) ? { t, rid, id } : 'unban.id invalid'
    default:
      return { t, rid }
  }
}
