// The two messages that open every stream: they prove the host to the guest, by the key that the link
// names, and agree keys that serve this stream alone.
import {
  createHash,
  createPrivateKey,
  createPublicKey,
  diffieHellman,
  hkdfSync,
  randomBytes,
  sign,
  verify,
} from 'node:crypto'
import type { KeyObject } from 'node:crypto'
import { HANDSHAKE_LABEL } from '../../labels.ts'

export const PRIVATE_VERSION = 1
const HELLO = 1
const ANSWER = 2
/**
 * The kind, the version and a 32-byte ephemeral public key.
 */
const HELLO_BYTES = 34
/**
 * A head like the hello's, then the 64 bytes of an Ed25519 signature.
 */
const ANSWER_BYTES = 98
const KEY_LABEL = `${HANDSHAKE_LABEL} keys`

/** What stands before the 32 bytes of a private key in PKCS#8. */
const PKCS8_PREFIX = {
  X25519: '302e020100300506032b656e04220420',
  Ed25519: '302e020100300506032b657004220420',
}
type Curve = keyof typeof PKCS8_PREFIX

/** As in a JSON web key. A session's `x` is the id of its passage. */
export interface SessionKeyPair {
  x: string
  d: string
}

export interface DirectionKeys {
  key: Buffer
  iv: Buffer
}

/**
 * The host's `seal` is the guest's `open` and the other way round, so the two directions never
 * share a key.
 */
export interface StreamKeys {
  seal: DirectionKeys
  open: DirectionKeys
  /** The hash of the whole handshake. */
  th: Buffer
}

export type Role = 'guest' | 'host'

/** The other end sent something wrong. */
export class HandshakeError extends Error {
  override readonly name = 'HandshakeError'
}

export function newSessionKeyPair(random: (count: number) => Buffer = randomBytes): SessionKeyPair {
  return newKeyPair('Ed25519', random(32))
}

/**
 * The algorithm is null because Ed25519 does its own hashing.
 */
export const signAs = (pair: SessionKeyPair, data: Uint8Array): Buffer =>
  sign(null, data, privateKey('Ed25519', pair))

/**
 * Send `hello`, then give the host's answer to `finish`. The ephemeral private key stays in the
 * closure between the two, so each stream needs a call of its own.
 */
export function guestHello(hostId: string, ephemeral = newKeyPair('X25519', randomBytes(32))) {
  const id = keyBytes(hostId, "the session's key")
  const hello = headOf(HELLO, ephemeral)

  function finish(answer: Buffer): StreamKeys {
    checkFrame(answer, ANSWER, ANSWER_BYTES, 'host', 'answer')
    const [head, signature] = [answer.subarray(0, HELLO_BYTES), answer.subarray(HELLO_BYTES)]
    const transcript = transcriptOf(id, hello, head)
    // Checked before any key is derived. The signature covers this guest's hello, so an answer
    // recorded from another handshake doesn't fit.
    if (!isSignedBy(id, transcript, signature))
      throw new HandshakeError("the host isn't the session's: its key doesn't match the link")
    return deriveKeys(sharedSecret(ephemeral, head), transcript, signature, 'guest')
  }
  return { hello, finish }
}

/**
 * Does the host's half in one step, as the hello already holds all it needs. It throws a
 * HandshakeError if the hello is malformed.
 */
export function hostAnswer(
  hello: Buffer,
  pair: SessionKeyPair,
  ephemeral = newKeyPair('X25519', randomBytes(32)),
): { answer: Buffer; keys: StreamKeys } {
  checkFrame(hello, HELLO, HELLO_BYTES, 'guest', 'hello')
  const head = headOf(ANSWER, ephemeral)
  const transcript = transcriptOf(keyBytes(pair.x, "the session's key"), hello, head)
  const signature = signAs(pair, transcript)
  const keys = deriveKeys(sharedSecret(ephemeral, hello), transcript, signature, 'host')
  return { answer: Buffer.concat([head, signature]), keys }
}

function checkFrame(frame: Buffer, kind: number, length: number, sender: Role, name: string): void {
  // The length comes first, so that the version byte below is sure to exist.
  if (frame.length !== length || frame[0] !== kind)
    throw new HandshakeError(`the ${sender}'s ${name} isn't one`)
  if (frame[1] !== PRIVATE_VERSION)
    throw new HandshakeError(`the ${sender} speaks version ${frame[1]} of private sessions`)
}

const headOf = (kind: number, { x }: SessionKeyPair): Buffer =>
  Buffer.concat([Buffer.of(kind, PRIVATE_VERSION), keyBytes(x, 'an ephemeral key')])

/**
 * The parts after the label have fixed lengths of 32, 34 and 34 bytes, so no two handshakes can
 * give the same bytes. Both ends must join them in this order, or the signature fails.
 */
const transcriptOf = (id: Buffer, hello: Buffer, head: Buffer): Buffer =>
  Buffer.concat([Buffer.from(`${HANDSHAKE_LABEL}\0`), id, hello, head])

function deriveKeys(secret: Buffer, transcript: Buffer, signature: Buffer, role: Role): StreamKeys {
  // Takes in the signature as well, so `th` stands for everything both ends said. It also salts
  // the keys.
  const th = createHash('sha256').update(transcript).update(signature).digest()
  // 88 bytes are two keys of 32 and two ivs of 12, cut in the order key, iv, key, iv.
  const bytes = Buffer.from(hkdfSync('sha256', secret, th, KEY_LABEL, 88))
  const toHost = { key: bytes.subarray(0, 32), iv: bytes.subarray(32, 44) }
  const toGuest = { key: bytes.subarray(44, 76), iv: bytes.subarray(76, 88) }
  return role === 'guest'
    ? { seal: toHost, open: toGuest, th }
    : { seal: toGuest, open: toHost, th }
}

function isSignedBy(id: Buffer, data: Buffer, signature: Buffer): boolean {
  try {
    // Key bytes that the platform can't use make this throw, which counts as a wrong signature.
    return verify(null, data, publicKey('Ed25519', id), signature)
  } catch {
    return false
  }
}

function sharedSecret(own: SessionKeyPair, otherHead: Buffer): Buffer {
  const keys = {
    privateKey: privateKey('X25519', own),
    publicKey: publicKey('X25519', otherHead.subarray(2)),
  }
  try {
    const secret = diffieHellman(keys)
    // An all-zero secret would not depend on this end's private key, so it is refused like a
    // failed agreement.
    if (secret.some((byte) => byte !== 0)) return secret
  } catch {
    // Some builds of the platform refuse an all-zero secret themselves.
  }
  throw new HandshakeError('a key of the wrong kind')
}

function newKeyPair(curve: Curve, seed: Buffer): SessionKeyPair {
  const key = Buffer.concat([Buffer.from(PKCS8_PREFIX[curve], 'hex'), seed])
  // The export also works out the public half `x`, so the seed alone makes the pair.
  const { x, d } = createPrivateKey({ key, format: 'der', type: 'pkcs8' }).export({ format: 'jwk' })
  if (!x || !d) throw new Error(`no ${curve} key`)
  return { x, d }
}

const privateKey = (crv: Curve, { x, d }: SessionKeyPair): KeyObject =>
  createPrivateKey({ key: { kty: 'OKP', crv, x, d }, format: 'jwk' })

const publicKey = (crv: Curve, raw: Buffer): KeyObject =>
  createPublicKey({ key: { kty: 'OKP', crv, x: raw.toString('base64url') }, format: 'jwk' })

function keyBytes(text: string, what: string): Buffer {
  // Tested first because Buffer.from skips characters it doesn't know instead of failing. 43
  // characters carry 258 bits, enough for 32 bytes.
  if (!/^[\w-]{43}$/.test(text)) throw new Error(`${what} isn't a 32-byte key`)
  return Buffer.from(text, 'base64url')
}
