// The relay's responses, and the fields that each must have: the address may lead to any server.
import { ROOM_ID_RE, SHA256_RE, isPlainObject, isCount } from '@vantoro/core'
import type { PeerInfo, Role, SessionKind } from '@vantoro/core'
import type { VersionRecord } from '@vantoro/relay'
import { ApiError } from '../../access/index.ts'

/** A hosted relay reports more: how it takes large files, and what else it offers. */
export interface RelayInfo {
  version: string
  /** The sync protocol it speaks. Relays that don't say speak the first. */
  protocol?: number
  /** Where others reach it. */
  urls?: string[]
  files?: unknown
  accounts?: unknown
  private?: unknown
}

export interface RoomAnswer {
  id: string
  name: string
  createdAt: number
  kind?: SessionKind
  liveMajor?: number
}

export interface RoomCreated {
  room: RoomAnswer
  editorKey: string
  viewerKey: string
  ownerKey: string
  links: { editor: string; viewer: string; ws: string }
}

export interface RoomInfo {
  room: RoomAnswer
  /** The role that the key opens. */
  role?: Role
  seq: number
  peers: PeerInfo[]
  nodes: number | null
}

export type NewVersion = Pick<VersionRecord, 'sha256' | 'name' | 'author' | 'seq'>

export type Shape = (body: Record<string, unknown>) => boolean

const isText = (value: unknown): value is string => typeof value === 'string'
const isHash = (value: unknown): boolean => isText(value) && SHA256_RE.test(value)

export const SHAPES = {
  info: ({ version, protocol }) =>
    isText(version) && (protocol === undefined || typeof protocol === 'number'),
  created: ({ room, editorKey, viewerKey, links }) =>
    isPlainObject(room) &&
    isText(room.id) &&
    ROOM_ID_RE.test(room.id) &&
    isText(room.name) &&
    isText(editorKey) &&
    isText(viewerKey) &&
    isPlainObject(links),
  room: ({ room, seq, peers }) =>
    isPlainObject(room) &&
    isText(room.id) &&
    isText(room.name) &&
    typeof seq === 'number' &&
    Array.isArray(peers),
  // A file of this computer is named after each hash, and a download ends at the size.
  versions: ({ versions }) =>
    Array.isArray(versions) &&
    versions.every((one) => isPlainObject(one) && isHash(one.sha256) && isCount(one.size)),
  version: ({ version }) => isPlainObject(version),
  missing: ({ missing }) => Array.isArray(missing) && missing.every(isHash),
} satisfies Record<string, Shape>

/** A relay serves HTML only at the addresses that people open. */
export const isWebPage = ({ headers }: Response): boolean =>
  headers.get('content-type')?.startsWith('text/html') ?? false

/** Captive portals respond in the relay's place until someone has logged in: a transient failure. */
export const loginPage = (): ApiError =>
  new ApiError(
    502,
    'a web page answered in place of the session server: this network may want a login first',
  )

/** What the relay said about a request that it refused. */
export const refusalIn = (body: unknown): string | null =>
  isPlainObject(body) && isText(body.error) ? body.error : null

/** The address to use when a proxy sends requests on, as to https://. Neither a session nor its live connection follows. */
export function movedTo({ headers }: Response, from: string, path: string): string | undefined {
  const there = URL.parse(headers.get('location') ?? '', from)
  // A network's login page is another.
  if (!there?.pathname.endsWith(path) || there.origin === URL.parse(from)?.origin) return undefined
  return there.origin
}

// How a relay takes files: a hosted one wants the large ones in parts.
export interface Capabilities {
  /** The largest file it takes in one request; null for no limit. */
  singleBytes: number | null
  /** 0 when it takes no files in parts. */
  partBytes: number
}

/** What is assumed of a relay that reports nothing. */
export const OLD_RELAY: Capabilities = { singleBytes: null, partBytes: 0 }

const isSize = (value: unknown): value is number => isCount(value) && value > 0

export function capabilitiesOf({ files }: RelayInfo): Capabilities {
  const { single, parts } = isPlainObject(files) ? files : {}
  if (!isSize(parts)) return OLD_RELAY
  return { singleBytes: isSize(single) ? single : null, partBytes: parts }
}
