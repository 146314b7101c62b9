// The transport to a privately hosted session: HTTP exchanges and the sync socket in sealed streams
// through its passage. To the relay client it looks like the plain one.
import { parseJson, timeoutSignal } from '@vantoro/core'
import type { Cancel, ClientSocket } from '@vantoro/core'
import { readText, withoutTrailingSlashes } from '../../live/index.ts'
import {
  PrivateSocket,
  Pool,
  doorHeader,
  doorToken,
  keyHash,
  parsePassageAddress,
  privateFailureOf,
} from '../passage/index.ts'
import type { Passage, PassageComputer, PrivateStreamError, RequestHead } from '../passage/index.ts'
import { CANCELLED, STALLED } from './plain-upload.ts'
import type { FetchHooks, RelayTransport, UploadAnswer, UploadRequest } from './relay-transport.ts'

/**
 * Files have streams of their own, so that they never hold up a call. So have uploads, since each large
 * download keeps its stream for minutes: what this guest records would reach nobody before their end.
 */
const FILE_STREAMS = 6
const UPLOAD_STREAMS = 3
const CALL_STREAMS = 2
const FILE_PATH = /^[^?]*\/api\/rooms\/[^/?]+\/blobs\/[0-9a-f]{64}(\/parts\/\d+)?(\?|$)/
const MAX_KEY_LENGTH = 512

export class PrivateTransport implements RelayTransport {
  readonly private = true
  liveFailure: PrivateStreamError | null = null

  private readonly address: string
  private readonly guest: { passage: Passage; computer: PassageComputer; took(key: string): void }
  private readonly files: Pool
  private readonly uploads: Pool
  private readonly calls: Pool
  /** The last key that the host let in. */
  private admitted: string | null = null

  constructor(address: string, computer: PassageComputer) {
    this.address = withoutTrailingSlashes(address)
    const passage = parsePassageAddress(this.address)
    if (!passage) throw new Error(`${address} isn't a private session's address`)
    this.guest = { passage, computer, took: (key) => (this.admitted = key) }
    this.files = new Pool(this.guest, FILE_STREAMS)
    this.uploads = new Pool(this.guest, UPLOAD_STREAMS)
    this.calls = new Pool(this.guest, CALL_STREAMS)
  }

  async fetch(url: string, init: RequestInit = {}, hooks: FetchHooks = {}): Promise<Response> {
    const head = this.headOf(url, init.method ?? 'GET', init.headers)
    const bytes = bytesOf(init.body)
    if (bytes) {
      head.h['content-length'] = String(bytes.length)
      head.h['content-type'] ??= 'text/plain;charset=UTF-8'
    }
    const stream = await this.acquire(head, init.signal ?? undefined, hooks.key)
    hooks.started?.()
    const ends = init.signal ? [init.signal] : []
    if (hooks.timeoutMs !== undefined)
      ends.push(timeoutSignal(this.guest.computer.clock, hooks.timeoutMs))
    const request = { head, body: bytes ? [bytes] : [], signal: AbortSignal.any(ends) }
    try {
      return await stream.request(request)
    } catch (error) {
      // A pooled stream may have been cut unnoticed. A POST may have been carried out all the same.
      const repeatable = head.m !== 'POST' && !request.signal.aborted && !stream.heardAnswer
      if (!repeatable || privateFailureOf(error)?.failure !== 'unreachable') throw error
      return (await this.acquire(head, request.signal, hooks.key)).request(request)
    }
  }

  async upload(url: string, upload: UploadRequest): Promise<UploadAnswer> {
    const { method = 'PUT', headers, size, body, stallMs, signal, progress } = upload
    const stall = new AbortController()
    let stopStall: Cancel | undefined
    let answered = false
    const restartStall = (): void => {
      stopStall?.()
      if (!answered) stopStall = this.guest.computer.clock.after(stallMs, () => stall.abort())
    }
    // A body may fail while it waits for a stream; reading it then throws that error.
    body?.on('error', () => {})
    try {
      const head = this.headOf(url, method, headers)
      head.h['content-length'] = String(size)
      const stream = await this.acquire(head, signal)
      restartStall()
      const response = await stream.request({
        head,
        body: body && size > 0 ? body : [],
        signal: AbortSignal.any(signal ? [signal, stall.signal] : [stall.signal]),
        onSent(sent) {
          restartStall()
          progress?.(sent)
        },
        onTaken: restartStall,
      })
      answered = true
      stopStall?.()
      return { status: response.status, text: await readText(response.body) }
    } catch (error) {
      if (signal?.aborted) throw new Error(CANCELLED, { cause: error })
      throw stall.signal.aborted ? new Error(STALLED, { cause: error }) : error
    } finally {
      answered = true
      stopStall?.()
      body?.destroy()
    }
  }

  socket(_url: string, key?: string): ClientSocket {
    return new PrivateSocket(
      this.guest,
      this.keyFor(undefined, key),
      (failure) => (this.liveFailure = failure),
    )
  }

  /** Whether a host holds the passage; null when the public relay doesn't say. */
  async hostThere(key?: string, timeoutMs = 6000): Promise<boolean | null> {
    const { passage, computer } = this.guest
    const shown = this.keyFor(undefined, key)
    const door = shown ? { Authorization: doorHeader(doorToken(keyHash(shown), passage.id)) } : {}
    try {
      const response = await computer.fetch(`${passage.relay}/p/${passage.id}/status`, {
        headers: { 'Cache-Control': 'no-store', ...door },
        signal: timeoutSignal(computer.clock, timeoutMs),
      })
      const status = parseJson(await readText(response.body)) as { host?: unknown } | null
      return response.ok ? status?.host === true : null
    } catch {
      return null
    }
  }

  /** Ends its request streams; a sync socket is its client's to close. */
  close(): void {
    this.files.close()
    this.uploads.close()
    this.calls.close()
  }

  private keyFor(own: string | undefined, caller: string | undefined): string | null {
    return [own, caller].find((key) => key && key.length <= MAX_KEY_LENGTH) ?? this.admitted
  }

  private headOf(url: string, method: string, headers: RequestInit['headers']): RequestHead {
    if (!url.startsWith(`${this.address}/`)) throw new Error(`${url} isn't this private session's`)
    return {
      m: method.toUpperCase(),
      p: url.slice(this.address.length),
      h: Object.fromEntries(new Headers(headers)),
    }
  }

  private acquire({ m, p, h }: RequestHead, signal: AbortSignal | undefined, callerKey?: string) {
    const own = /^Bearer (.*)$/.exec(h.authorization ?? '')?.[1]?.trim()
    const forFiles = m === 'PUT' ? this.uploads : this.files
    const pool = FILE_PATH.test(p) ? forFiles : this.calls
    return pool.acquire(signal, this.keyFor(own, callerKey))
  }
}

function bytesOf(body: RequestInit['body']): Uint8Array | undefined {
  if (body === undefined || body === null) return undefined
  if (typeof body === 'string') return Buffer.from(body)
  if (body instanceof Uint8Array) return body
  if (body instanceof ArrayBuffer) return new Uint8Array(body)
  throw new Error("a body this transport doesn't send")
}
