// What makes an update genuine: the update keys, the two signed payloads, and the installer's digest.
// The release signer builds the same payloads, byte for byte.
import { createHash, createPublicKey, verify } from 'node:crypto'
import type { KeyObject } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { isPlainObject } from '@vantoro/core'
import { APPLICATION_ID, MANIFEST_LABEL_V1, MANIFEST_LABEL_V2 } from '../../engine/access/index.ts'
import { parseManifest, refusal } from './manifest.ts'
import type { Refusal, Release, Signature } from './manifest.ts'

export type UpdateOs = 'win32' | 'darwin'
/**
 * The map's index is the id that keyId derives from a key, which is how a manifest's signature
 * names its signer.
 */
export type UpdateKeys = ReadonlyMap<string, KeyObject>

/** What the feed asks of this copy. */
export interface UpdatePolicy {
  requirePlayer: boolean
}

export interface VerifiedManifest extends Release {
  ok: true
  policy: UpdatePolicy
}

/**
 * One malformed entry throws for the whole list. A key listed twice is kept once, since both give
 * the same id. A list with no entries gives an empty map, which the caller has to check for.
 */
export function parseUpdateKeys(list: string): UpdateKeys {
  const keys = new Map<string, KeyObject>()
  for (const x of list.split(/[\s,]+/).filter(Boolean)) {
    // A raw key of 32 bytes is 256 bits, which takes 43 base64url characters of 6 bits without
    // padding.
    if (!/^[\w-]{43}$/.test(x)) throw new Error('not an Ed25519 key')
    const key = createPublicKey({ format: 'jwk', key: { kty: 'OKP', crv: 'Ed25519', x } })
    keys.set(keyId(key), key)
  }
  return keys
}

export function keyId(key: KeyObject): string {
  const raw = Buffer.from(key.export({ format: 'jwk' }).x ?? '', 'base64url')
  return createHash('sha256').update(raw).digest('base64url').slice(0, 12)
}

/** RFC 8785. Unlike the document's, it refuses numbers that JSON can't hold: they would sign as null. */
export function canonicalJson(value: unknown): string {
  if (typeof value === 'number' && !Number.isFinite(value)) throw new Error('not a JSON number')
  // Array.from visits holes too, so [1, , 2] becomes [1,null,2]; map would skip the hole and leave
  // nothing between the commas.
  if (Array.isArray(value)) return `[${Array.from(value, canonicalJson).join(',')}]`
  if (!isPlainObject(value)) return JSON.stringify(value ?? null)
  // The default sort compares UTF-16 code units, the order RFC 8785 asks for. Members that are
  // undefined are left out, as JSON.stringify does.
  const members = Object.keys(value)
    .filter((name) => value[name] !== undefined)
    .sort()
    .map((name) => `${JSON.stringify(name)}:${canonicalJson(value[name])}`)
  return `{${members.join(',')}}`
}

/**
 * The order of these members is part of what is signed, because signedPayload stringifies them as
 * they stand. An absent minimumVersion is written as null, so the member is there either way.
 */
const signedFields = ({ version, minimumVersion, files }: Release, os: UpdateOs) => ({
  app: APPLICATION_ID,
  os,
  version,
  minimumVersion: minimumVersion ?? null,
  files: files.map(({ url, sha512, size }) => ({ url, sha512, size })),
})

export const signedPayload = (manifest: Release, os: UpdateOs): string =>
  MANIFEST_LABEL_V1 + JSON.stringify(signedFields(manifest, os))

export const signedPayload2 = (manifest: Release & { kestrin?: unknown }, os: UpdateOs): string =>
  MANIFEST_LABEL_V2 +
  canonicalJson({ ...signedFields(manifest, os), kestrin: manifest.kestrin ?? null })

export function verifyManifest(
  raw: unknown,
  os: UpdateOs,
  keys: UpdateKeys,
): VerifiedManifest | Refusal {
  const parsed = parseManifest(raw)
  if (!parsed.ok) return parsed
  const { signature, second, ...release } = parsed
  const unknownKey = (by: Signature): Refusal =>
    refusal('unknown_key', `signed with key ${by.keyId}, which this app doesn't know`)
  // The algorithm is null because Ed25519 does its own hashing. The key must be known to exist:
  // both signatures have their keyId looked up before they get here.
  const signs = (by: Signature, payload: string): boolean =>
    verify(null, Buffer.from(payload), keys.get(by.keyId)!, by.bytes)

  if (!keys.has(signature.keyId)) return unknownKey(signature)
  if (!signs(signature, signedPayload(release, os))) {
    // Trying the other system only picks the better explanation; either way the manifest is
    // refused.
    const other = os === 'win32' ? 'darwin' : 'win32'
    return signs(signature, signedPayload(release, other))
      ? refusal('wrong_system', `the manifest is for ${other}`)
      : refusal('bad_signature', "the signature doesn't match")
  }
  if (second.kind === 'absent') return { ...release, policy: { requirePlayer: false } }
  if (second.kind === 'malformed') return refusal('malformed', second.detail)
  if (!keys.has(second.signature.keyId)) return unknownKey(second.signature)
  let payload: string
  // canonicalJson throws on a number such as Infinity; here that becomes a refusal like the
  // others.
  try {
    payload = signedPayload2({ ...release, kestrin: second.kestrin }, os)
  } catch {
    return refusal('malformed', "`kestrin` isn't plain JSON")
  }
  return signs(second.signature, payload)
    ? { ...release, policy: { requirePlayer: second.requirePlayer } }
    : refusal('bad_signature', "the second signature doesn't match")
}

/**
 * The file is read in pieces, so an installer needn't fit in memory. The size is complete only
 * after the loop has reached the end of the stream.
 */
export async function hashFile(path: string): Promise<{ sha512: string; size: number }> {
  const hash = createHash('sha512')
  const stream = createReadStream(path)
  for await (const piece of stream) hash.update(piece as Buffer)
  return { sha512: hash.digest('base64'), size: stream.bytesRead }
}
