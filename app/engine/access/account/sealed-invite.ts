// A box that only one computer can open: X25519 with a one-time key, HKDF-SHA256 and AES-256-GCM.
import {
  createCipheriv,
  createDecipheriv,
  createPrivateKey,
  createPublicKey,
  diffieHellman,
  hkdfSync,
  randomBytes,
} from 'node:crypto'
import type { KeyObject } from 'node:crypto'
import { INVITE_SEAL_LABEL } from '../labels.ts'

/**
 * 32 bytes are 256 bits, which at 6 bits a character take 43 characters of unpadded base64url.
 */
const KEY = /^[\w-]{43}$/
const NONCE_BYTES = 12
const TAG_BYTES = 16
/** What PKCS#8 puts before the 32 bytes of an X25519 private key. */
const PKCS8_HEAD = Buffer.from('302e020100300506032b656e04220420', 'hex')

/**
 * Here both halves are raw 32-byte keys in base64url. The device pair uses the same shape, but its
 * private half is a whole PKCS#8 document.
 */
export interface KeyPair {
  publicKey: string
  privateKey: string
}

/**
 * All three are base64url: the one-time public key, the nonce, and the ciphertext with its tag at
 * the end.
 */
export interface SealedInvite {
  epk: string
  nonce: string
  ct: string
}

const bytesOf = (text: string): Buffer => Buffer.from(text, 'base64url')

const privateKeyOf = (text: string): KeyObject =>
  createPrivateKey({
    key: Buffer.concat([PKCS8_HEAD, bytesOf(text)]),
    format: 'der',
    type: 'pkcs8',
  })

/**
 * The JWK form of a private key also carries the public half, as `x`.
 */
const publicHalf = (privateKey: string): string =>
  privateKeyOf(privateKey).export({ format: 'jwk' }).x!

export function newInviteKeys(): KeyPair {
  const privateKey = randomBytes(32).toString('base64url')
  return { publicKey: publicHalf(privateKey), privateKey }
}

/**
 * The pattern is tested first because `publicHalf` throws on a key of the wrong length.
 */
export const isInviteKeyPair = ({ publicKey, privateKey }: KeyPair): boolean =>
  KEY.test(privateKey) && publicHalf(privateKey) === publicKey

function sharedSecret(privateKey: string, x: string): Buffer {
  if (!KEY.test(x)) throw new Error('not an X25519 public key')
  const publicKey = createPublicKey({ key: { kty: 'OKP', crv: 'X25519', x }, format: 'jwk' })
  try {
    return diffieHellman({ privateKey: privateKeyOf(privateKey), publicKey })
  } catch (cause) {
    // The library refuses the keys that give a secret of zeros.
    throw new Error('a key of the wrong kind', { cause })
  }
}

/**
 * Both public keys go in as the salt, so the key fits just this one-time key and this recipient.
 */
const boxKey = (secret: Buffer, epk: string, recipient: string): Buffer =>
  Buffer.from(
    hkdfSync(
      'sha256',
      secret,
      Buffer.concat([bytesOf(epk), bytesOf(recipient)]),
      INVITE_SEAL_LABEL,
      32,
    ),
  )

const associatedData = (recipient: string): Buffer =>
  Buffer.from(`${INVITE_SEAL_LABEL}\n${recipient}`)

export function seal(plaintext: string | Uint8Array, recipient: string): SealedInvite {
  // A new pair for each box gives each its own AES key.
  const { publicKey: epk, privateKey } = newInviteKeys()
  const nonce = randomBytes(NONCE_BYTES)
  const cipher = createCipheriv(
    'aes-256-gcm',
    boxKey(sharedSecret(privateKey, recipient), epk, recipient),
    nonce,
  )
  cipher.setAAD(associatedData(recipient))
  // The tag exists only after `final`. Ten bytes of text become 26 here.
  const ct = Buffer.concat([cipher.update(plaintext), cipher.final(), cipher.getAuthTag()])
  return { epk, nonce: nonce.toString('base64url'), ct: ct.toString('base64url') }
}

export function open(sealed: SealedInvite, { publicKey, privateKey }: KeyPair): Buffer {
  const [nonce, ct] = [bytesOf(sealed.nonce), bytesOf(sealed.ct)]
  // A box must hold at least one byte besides its tag, so an empty text can be sealed but not
  // opened.
  if (nonce.length !== NONCE_BYTES || ct.length <= TAG_BYTES) throw new Error('not a sealed invite')
  const key = boxKey(sharedSecret(privateKey, sealed.epk), sealed.epk, publicKey)
  const decipher = createDecipheriv('aes-256-gcm', key, nonce)
  decipher.setAAD(associatedData(publicKey)).setAuthTag(ct.subarray(-TAG_BYTES))
  // `final` throws if the key, tag or associated data doesn't match, so no unverified text is
  // returned.
  return Buffer.concat([decipher.update(ct.subarray(0, -TAG_BYTES)), decipher.final()])
}
