// The form of the feed's manifest. Nothing here says that it is genuine: see signatures.ts.
import { isPlainObject } from '@vantoro/core'
import { isNewer, isVersion } from './versions.ts'

const MOST_FILES = 10
const LONGEST_NOTES = 4000
const FILE_NAME = /^[A-Za-z0-9][\w.-]{0,199}$/
const SHA512 = /^[A-Za-z0-9+/]{85}[AQgw]==$/
const SIGNATURE = /^([\w-]{12})\.([\w-]{86})$/

export interface UpdateFile {
  url: string
  sha512: string
  size: number
}

/** What both signatures cover. */
export interface Release {
  version: string
  files: UpdateFile[]
  minimumVersion?: string
}

export interface UpdateManifest extends Release {
  path?: string
  sha512?: string
  releaseNotes?: string
  kestrinSignature: string
  kestrinSignature2?: string
  kestrin?: Record<string, unknown> | null
}

export interface Signature {
  keyId: string
  bytes: Buffer
}

export interface Refusal {
  ok: false
  problem: 'malformed' | 'unsigned' | 'unknown_key' | 'wrong_system' | 'bad_signature'
  /** For the log only. */
  detail: string
}

export type SecondPart =
  | { kind: 'absent' }
  | { kind: 'malformed'; detail: string }
  | {
      kind: 'signed'
      signature: Signature
      kestrin: Record<string, unknown> | null
      requirePlayer: boolean
    }

export interface ParsedManifest extends Release {
  ok: true
  signature: Signature
  second: SecondPart
}

export const refusal = (problem: Refusal['problem'], detail: string): Refusal => ({
  ok: false,
  problem,
  detail,
})

const malformed = (detail: string): Refusal => refusal('malformed', detail)
const isBlank = (value: unknown): boolean => (value ?? '') === ''

export function parseManifest(raw: unknown): ParsedManifest | Refusal {
  if (!isPlainObject(raw)) return malformed('not a manifest')
  const { version, files: entries, path, sha512, minimumVersion = null } = raw
  if (!isVersion(version)) return malformed('no valid version')
  if (!Array.isArray(entries) || entries.length === 0 || entries.length > MOST_FILES) {
    return malformed('no files')
  }
  const files: UpdateFile[] = []
  for (const entry of entries) {
    const file = fileOf(entry)
    if ('problem' in file) return file
    files.push(file)
  }
  const first = files[0]!
  if (path !== undefined && path !== first.url) return malformed("`path` isn't the first file")
  if (sha512 !== undefined && sha512 !== first.sha512) {
    return malformed("`sha512` isn't the first file's")
  }
  if (minimumVersion !== null && !isVersion(minimumVersion)) {
    return malformed("the minimum version isn't valid")
  }
  if (isNewer(minimumVersion, version)) {
    return malformed('the minimum version is newer than the release')
  }
  if (isBlank(raw.kestrinSignature)) return refusal('unsigned', "the manifest isn't signed")
  const signature = signatureOf(raw.kestrinSignature)
  if (!signature) return malformed("the signature isn't valid")
  const minimum = minimumVersion === null ? {} : { minimumVersion }
  return { ok: true, version, files, ...minimum, signature, second: secondOf(raw) }
}

function fileOf(entry: unknown): UpdateFile | Refusal {
  if (!isPlainObject(entry)) return malformed("a file entry isn't an object")
  const { url, sha512, size } = entry
  if (typeof url !== 'string' || !FILE_NAME.test(url) || url.includes('..')) {
    return malformed(`a file's name isn't a plain file name: ${String(url).slice(0, 80)}`)
  }
  if (typeof sha512 !== 'string' || !SHA512.test(sha512)) {
    return malformed(`${url} has no valid SHA-512`)
  }
  if (typeof size !== 'number' || !Number.isSafeInteger(size) || size < 1) {
    return malformed(`${url} has no valid size`)
  }
  return { url, sha512, size }
}

function signatureOf(text: unknown): Signature | null {
  const match = typeof text === 'string' ? SIGNATURE.exec(text) : null
  return match && { keyId: match[1]!, bytes: Buffer.from(match[2]!, 'base64url') }
}

function secondOf(raw: Record<string, unknown>): SecondPart {
  const { kestrinSignature2, kestrin = null } = raw
  const bad = (detail: string): SecondPart => ({ kind: 'malformed', detail })
  if (isBlank(kestrinSignature2)) return { kind: 'absent' }
  if (kestrin !== null && !isPlainObject(kestrin)) return bad("`kestrin` isn't an object")
  const { requirePlayer = false } = kestrin ?? {}
  if (typeof requirePlayer !== 'boolean') return bad("`kestrin.requirePlayer` isn't true or false")
  const signature = signatureOf(kestrinSignature2)
  if (!signature) return bad("the second signature isn't valid")
  return { kind: 'signed', signature, kestrin, requirePlayer }
}

/** Unchecked, so fit only for letting an update past a staged rollout. */
export const claimsRequired = (raw: unknown, version: string): boolean =>
  isPlainObject(raw) && isNewer(raw.minimumVersion, version)

export function plainText(notes: string): string {
  // Behind the last tag, each `<` would be searched for its end through all that follows.
  const end = notes.lastIndexOf('>') + 1
  return `${notes.slice(0, end).replaceAll(/<[^>]*>/g, '')}${notes.slice(end)}`
    .replaceAll(/\r\n?/g, '\n')
    .replaceAll(/\n{3,}/g, '\n\n')
    .trim()
    .slice(0, LONGEST_NOTES)
}
