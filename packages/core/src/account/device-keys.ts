// The key by which a device proves itself to the account service, and the hash that names the
// computer there without telling its id.
import { fromB64urlBytes, toB64url } from '../base/index.ts'

export interface KeyPair {
  /** The raw public key, in base64url. */
  publicKey: string
  /** The private key as PKCS#8 DER, in base64url. */
  privateKey: string
}

export type SigningKey = Awaited<ReturnType<typeof crypto.subtle.importKey>>

// Changing it makes every computer a new one to the account service.
const MACHINE_LABEL = 'vantoro-machine-v1:'

/** How a PKCS#8 key names Ed25519 as its algorithm. */
const ED25519 = [0x30, 0x05, 0x06, 0x03, 0x2b, 0x65, 0x70]

export async function newKeyPair(): Promise<KeyPair> {
  const pair = await crypto.subtle.generateKey('Ed25519', true, ['sign', 'verify'])
  const { publicKey, privateKey } = pair as { publicKey: SigningKey; privateKey: SigningKey }
  return {
    publicKey: toB64url(new Uint8Array(await crypto.subtle.exportKey('raw', publicKey))),
    privateKey: toB64url(new Uint8Array(await crypto.subtle.exportKey('pkcs8', privateKey))),
  }
}

/** The key held in a text, PEM or the base64url of its DER form, ready for signing. */
export async function privateKeyFrom(text: string): Promise<SigningKey> {
  const der = keyBytes(text.trim())
  if (isOtherPrivateKey(der)) throw new Error('not an Ed25519 private key')
  return crypto.subtle.importKey('pkcs8', der, 'Ed25519', false, ['sign'])
}

export async function machineHash(machineId: string): Promise<string> {
  const bytes = new TextEncoder().encode(MACHINE_LABEL + machineId)
  return toB64url(new Uint8Array(await crypto.subtle.digest('SHA-256', bytes)))
}

function keyBytes(text: string): Uint8Array<ArrayBuffer> {
  if (!text.startsWith('-----')) return fromB64urlBytes(text)
  const body = text.replace(/-----[^-]*-----/g, '')
  return fromB64urlBytes(body.replaceAll('+', '-').replaceAll('/', '_'))
}

/** Every private key's DER is a sequence of a version (02 01 nn) and what depends on the kind. */
function isOtherPrivateKey(der: Uint8Array): boolean {
  const lengthBytes = der[1]! < 0x80 ? 1 : 1 + (der[1]! & 0x7f)
  const version = 1 + lengthBytes
  if (der[0] !== 0x30 || der[version] !== 0x02 || der[version + 1] !== 0x01) return false
  return !ED25519.every((byte, i) => der[version + 3 + i] === byte)
}
