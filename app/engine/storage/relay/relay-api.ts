// The engine's one client of a relay's HTTP interface: one object for each relay address.
import {
  SyncClient,
  fieldsOf,
  isPlainObject,
  parseAccountStorage,
  parseJson,
  SHA256_RE,
} from '@vantoro/core'
import type { AccountStorage, SessionKind, SyncClientOptions } from '@vantoro/core'
import type { VersionRecord } from '@vantoro/relay'
import { ApiError, transportFor } from '../../access/index.ts'
import type { RelayTransport } from '../../access/index.ts'
import { readText, thisComputer, withoutTrailingSlashes } from '../../live/index.ts'
import type { Computer } from '../../live/index.ts'
import {
  SHAPES,
  isWebPage,
  loginPage,
  movedTo,
  refusalIn,
  OLD_RELAY,
  capabilitiesOf,
} from './responses.ts'
import type {
  NewVersion,
  RelayInfo,
  RoomCreated,
  RoomInfo,
  Shape,
  Capabilities,
} from './responses.ts'
import { downloadFile } from './file-download.ts'
import type { DownloadOptions } from './file-download.ts'
import { uploadFile } from './file-upload.ts'
import { whyUnreachable } from './network-error.ts'
import { downloadPicture } from './picture-download.ts'

const API_TIMEOUT_MS = 30_000
const CAPABILITIES_MS = 10_000
/** A file that moves no bytes for this long has failed. */
const STALL_MS = 60_000

export interface JsonRequest extends RequestInit {
  /** Shown as "Bearer <key>". */
  key?: string | undefined
  timeoutMs?: number
  headers?: Record<string, string>
}

export type SessionOptions = Omit<SyncClientOptions, 'url'>

export interface RelayApiOptions {
  computer?: Computer
  /** In place of the one that the address asks for. */
  transport?: RelayTransport
}

export class RelayApi {
  readonly baseUrl: string
  readonly transport: RelayTransport
  readonly computer: Computer
  private ownKey: string | null = null
  private caps: Promise<Capabilities> | null = null

  constructor(baseUrl: string, { computer = thisComputer(), transport }: RelayApiOptions = {}) {
    this.computer = computer
    this.baseUrl = withoutTrailingSlashes(baseUrl)
    this.transport = transport ?? transportFor(this.baseUrl, computer)
  }

  get isPrivate(): boolean {
    return this.transport.private
  }

  /** What messages call the relay. */
  get label(): string {
    if (!this.isPrivate) return this.baseUrl
    return URL.parse(this.baseUrl)?.host ?? "the session's host"
  }

  get wsUrl(): string {
    if (this.isPrivate) {
      throw new Error(
        "a private session's live connection goes through its sealed streams, never a plain WebSocket",
      )
    }
    return `${this.wsBase}/ws`
  }

  wsUrlFor(room: string): string {
    return `${this.wsUrl}?room=${encodeURIComponent(room)}`
  }

  /** The session key for what this object asks from now on; an empty one changes nothing. */
  useKey(key: string): void {
    if (key) this.ownKey = key
  }

  /** The client that keeps a session of this relay in sync. */
  syncClient(options: SessionOptions): SyncClient {
    this.useKey(options.key)
    const url = this.isPrivate
      ? `${this.wsBase}/private?room=${encodeURIComponent(options.room)}`
      : this.wsUrlFor(options.room)
    const { clock, random, newId } = this.computer
    return new SyncClient({
      clock,
      random,
      newId,
      createSocket: (address) => this.transport.socket(address, this.ownKey ?? options.key),
      ...options,
      url,
    })
  }

  info(timeoutMs = API_TIMEOUT_MS): Promise<RelayInfo> {
    return this.json('/api/info', { timeoutMs }, SHAPES.info)
  }

  /** Asked once; never fails. */
  capabilities(timeoutMs = CAPABILITIES_MS): Promise<Capabilities> {
    this.caps ??= this.info(timeoutMs).then(capabilitiesOf, () => {
      this.caps = null
      return OLD_RELAY
    })
    return this.caps
  }

  async createRoom(
    name: string,
    createToken?: string,
    kind?: SessionKind,
    liveMajor?: number,
  ): Promise<RoomCreated> {
    // What isn't given is left out of the text.
    const body = JSON.stringify({ name, kind, liveMajor })
    const request = { method: 'POST', key: createToken, body }
    try {
      return await this.json('/api/rooms', request, SHAPES.created)
    } catch (error) {
      if (!(error instanceof ApiError) || error.status !== 401) throw error
      const has = createToken ? 'has another secret than this app' : 'asks for a secret'
      const message = `The session server at ${this.label} ${has}, so you can't host on it. Whoever runs it can tell you the secret: start Vantoro with it in KESTRIN_CREATE_TOKEN.`
      throw new ApiError(401, message, error)
    }
  }

  roomInfo(room: string, key: string): Promise<RoomInfo> {
    return this.json(`/api/rooms/${room}`, { key }, SHAPES.room)
  }

  listVersions(room: string, key: string): Promise<{ versions: VersionRecord[] }> {
    return this.json(`/api/rooms/${room}/versions`, { key }, SHAPES.versions)
  }

  addVersion(room: string, key: string, version: NewVersion): Promise<{ version: VersionRecord }> {
    const body = JSON.stringify(version)
    return this.json(`/api/rooms/${room}/versions`, { method: 'POST', key, body }, SHAPES.version)
  }

  /** Which of the files the session lacks; null from a relay that can't tell. */
  async missingBlobs(room: string, key: string, sha256s: string[]): Promise<string[] | null> {
    for (const sha256 of sha256s) assertFileHash(sha256)
    const request = { method: 'POST', key, body: JSON.stringify({ sha256: sha256s }) }
    try {
      const answer = await this.json<{ missing: string[] }>(
        `/api/rooms/${room}/blobs`,
        request,
        SHAPES.missing,
      )
      return answer.missing
    } catch (error) {
      if (error instanceof ApiError && (error.status === 404 || error.status === 405)) return null
      throw error
    }
  }

  async hasBlob(room: string, key: string, sha256: string): Promise<boolean> {
    const url = this.baseUrl + filePath(room, sha256)
    const request = { method: 'HEAD', headers: { Authorization: `Bearer ${key}` } }
    const answer = await this.transport.fetch(url, request, { timeoutMs: API_TIMEOUT_MS })
    return answer.status === 200 && !isWebPage(answer)
  }

  /** Sends the file at `path`, in one request or in parts, as this relay takes it. */
  async uploadBlob(
    room: string,
    key: string,
    sha256: string,
    path: string,
    size: number,
    stallMs = STALL_MS,
    progress?: (sent: number) => void,
    signal?: AbortSignal,
  ): Promise<void> {
    const file = { key, address: filePath(room, sha256), path, size, stallMs, progress, signal }
    await uploadFile(this, file)
  }

  /** Fetches a file to `dest`, resuming from what an earlier attempt left beside it. */
  async downloadBlob(
    room: string,
    key: string,
    sha256: string,
    dest: string,
    options: DownloadOptions = {},
  ): Promise<void> {
    const url = this.baseUrl + filePath(room, sha256)
    const { transport } = this
    const { clock } = this.computer
    await downloadFile({ stallMs: STALL_MS, ...options, transport, clock, url, key, sha256, dest })
  }

  async putPicture(
    room: string,
    key: string,
    sha256: string,
    bytes: Uint8Array<ArrayBuffer>,
    signal?: AbortSignal,
  ): Promise<void> {
    await this.json(filePath(room, sha256, 'pictures'), {
      method: 'PUT',
      key,
      headers: { 'Content-Type': 'application/octet-stream' },
      body: bytes,
      ...(signal && { signal }),
    })
  }

  /** `waitMs` is how long the relay may wait for the picture's upload to begin. */
  async getPicture(
    room: string,
    key: string,
    sha256: string,
    waitMs: number,
    signal?: AbortSignal,
  ): Promise<Uint8Array<ArrayBuffer>> {
    const url = this.baseUrl + filePath(room, sha256)
    const timeoutMs = waitMs + API_TIMEOUT_MS
    const { transport } = this
    return downloadPicture({ transport, url, key, sha256, waitMs, timeoutMs, signal })
  }

  /** What an account keeps on the hosted relay; `pass` is that account's storage pass. */
  async accountStorage(pass: string): Promise<AccountStorage> {
    const path = '/api/account/storage'
    const storage = parseAccountStorage(await this.json(path, { key: pass }))
    if (!storage) throw this.notUnderstood(path)
    return storage
  }

  async removeAccountSession(pass: string, room: string): Promise<{ deleting: boolean }> {
    const path = `/api/account/storage/${encodeURIComponent(room)}`
    const answer = await this.json<{ deleting?: unknown } | null>(path, {
      method: 'DELETE',
      key: pass,
    })
    return { deleting: answer?.deleting === true }
  }

  /** Any request whose response is JSON; null for an empty response. Fails with an `ApiError`. */
  async json<T>(path: string, request: JsonRequest = {}, shape?: Shape): Promise<T> {
    const { key, timeoutMs = API_TIMEOUT_MS, ...rest } = request
    const headers = {
      ...(rest.body && { 'Content-Type': 'application/json' }),
      ...rest.headers,
      ...(key && { Authorization: `Bearer ${key}` }),
    }
    const hooks = { timeoutMs, ...(this.ownKey && { key: this.ownKey }) }
    let response: Response
    let text: string
    try {
      // Any server that a link names could send the app on to others in this computer's network.
      const asked = { ...rest, headers, redirect: 'manual' } as const
      response = await this.transport.fetch(this.baseUrl + path, asked, hooks)
      text = await readText(response.body)
    } catch (error) {
      const why = whyUnreachable(error)
      const message = `Cannot reach the session server at ${this.label} (${why})`
      throw new ApiError(0, message, error)
    }
    const body = parseJson(text) ?? null
    const { ok, status, statusText } = response
    if (status >= 300 && status < 400) {
      const there = movedTo(response, this.baseUrl, path)
      if (!there) throw loginPage()
      const message = `${this.label} leads to ${there}: use that address`
      throw new ApiError(502, message, undefined, 'moved')
    }
    if (!ok) {
      const { code } = fieldsOf(body)
      const message = refusalIn(body) ?? `${status} ${statusText}`
      throw new ApiError(status, message, undefined, typeof code === 'string' ? code : undefined)
    }
    const isUnderstood = !shape || (isPlainObject(body) && shape(body))
    if (!isUnderstood || isWebPage(response)) throw this.notUnderstood(path)
    return body as T
  }

  private get wsBase(): string {
    return this.baseUrl.replace(/^http/i, 'ws')
  }

  private notUnderstood(path: string): ApiError {
    return new ApiError(
      502,
      `${this.label} answered ${path} in a way this app doesn't understand: is it a Vantoro session server?`,
    )
  }
}

/** Refused as the relay itself would: trying again is of no use. */
function assertFileHash(sha256: string): void {
  if (!SHA256_RE.test(sha256)) throw new ApiError(400, "that isn't a file's SHA-256")
}

function filePath(room: string, sha256: string, folder = 'blobs'): string {
  assertFileHash(sha256)
  return `/api/rooms/${room}/${folder}/${sha256}`
}
