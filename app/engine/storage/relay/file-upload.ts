// Uploads a local file to a relay: in one request or, where the relay wants large files so, in parts
// that survive a broken connection.
import { createReadStream } from 'node:fs'
import { parseJson } from '@vantoro/core'
import { ApiError } from '../../access/index.ts'
import { loginPage, refusalIn } from './responses.ts'
import type { RelayApi } from './relay-api.ts'

const MOST_CAPABILITIES_MS = 10_000
/** How often an upload in parts may have to ask again which parts the relay holds. */
const MOST_FRESH_STARTS = 2
/** Each takes some memory before the first is sent, and any server may say how large they are. */
const MOST_PARTS = 100_000
/** Also the step of its progress: a larger one looks like silence on a slow line. */
const READ_BYTES = 64 * 1024

const FINISH_MS = 30_000
const FINISH_MS_PER_STEP = 1000
const FINISH_STEP_BYTES = 40 * 1024 * 1024
/** Below the five minutes after which the HTTP client gives up by itself. */
const MOST_FINISH_MS = 290_000

export interface FileUpload {
  key: string
  /** Below the relay's address. */
  address: string
  path: string
  size: number
  stallMs: number
  progress?: ((sent: number) => void) | undefined
  signal?: AbortSignal | undefined
}

interface ByteRange {
  start: number
  /** Not sent itself. */
  end: number
}

interface StartedParts {
  /** Names this upload to the relay. */
  upload: string
  partBytes: number
  held: ReadonlySet<unknown>
}

/** How long the relay may take to put the parts of a file together. */
export const partsDoneWaitMs = (size: number): number =>
  Math.min(
    FINISH_MS + Math.ceil(Math.max(0, size) / FINISH_STEP_BYTES) * FINISH_MS_PER_STEP,
    MOST_FINISH_MS,
  )

export async function uploadFile(api: RelayApi, file: FileUpload): Promise<void> {
  const { address, size } = file
  if (await goesInParts(api, file)) return uploadInParts(api, file)
  try {
    await putBytes(api, file, address, { start: 0, end: size })
  } catch (error) {
    // A connection that was just coming back may have kept the relay from telling it before.
    const isTooLarge = error instanceof ApiError && error.status === 413
    if (!isTooLarge || !(await goesInParts(api, file))) throw error
    await uploadInParts(api, file)
  }
}

async function goesInParts(api: RelayApi, { size, stallMs }: FileUpload): Promise<boolean> {
  const { singleBytes } = await api.capabilities(Math.min(stallMs, MOST_CAPABILITIES_MS))
  return singleBytes !== null && size > singleBytes
}

async function uploadInParts(api: RelayApi, file: FileUpload): Promise<void> {
  const { address, key, size, progress, signal = null } = file
  for (let freshStarts = 0; ; freshStarts++) {
    signal?.throwIfAborted()
    const started = await startParts(api, file)
    if (!started) return progress?.(size)
    try {
      await sendParts(api, file, started)
    } catch (error) {
      // The relay holds other parts than it said.
      const changed = error instanceof ApiError && error.status === 409
      if (changed && freshStarts < MOST_FRESH_STARTS) continue
      throw error
    }
    const timeoutMs = partsDoneWaitMs(size)
    await api.json(`${address}/parts/done`, { method: 'POST', key, timeoutMs, signal })
    return
  }
}

/** Null when the relay has the whole file already. */
async function startParts(api: RelayApi, file: FileUpload): Promise<StartedParts | null> {
  const { key, address, size, signal = null } = file
  const request = { method: 'POST', key, body: JSON.stringify({ size }), signal }
  const answer = await api.json<Record<string, unknown> | null>(`${address}/parts`, request)
  const { done, upload, partBytes, parts } = answer ?? {}
  if (done === true) return null
  const isSize = typeof partBytes === 'number' && partBytes > 0 && size / partBytes <= MOST_PARTS
  if (typeof upload !== 'string' || !isSize) {
    throw new ApiError(
      502,
      `${api.baseUrl} answered an upload in parts in a way this app doesn't understand`,
    )
  }
  return { upload, partBytes, held: new Set(Array.isArray(parts) ? parts : []) }
}

async function sendParts(
  api: RelayApi,
  file: FileUpload,
  { upload, partBytes, held }: StartedParts,
): Promise<void> {
  const { address, size, progress } = file
  const todo: { n: number; range: ByteRange }[] = []
  let sent = size
  for (let n = 1, start = 0; start < size; n++, start += partBytes) {
    if (held.has(n)) continue
    const range = { start, end: Math.min(size, start + partBytes) }
    todo.push({ n, range })
    sent -= range.end - range.start
  }
  progress?.(sent)
  for (const { n, range } of todo) {
    const before = sent
    const part = { ...file, progress: (bytes: number) => progress?.(before + bytes) }
    await putBytes(api, part, `${address}/parts/${n}`, range, { 'X-Kestrin-Upload': upload })
    sent += range.end - range.start
    progress?.(sent)
  }
}

async function putBytes(
  api: RelayApi,
  { key, path, stallMs, progress, signal }: FileUpload,
  address: string,
  { start, end }: ByteRange,
  headers: Record<string, string> = {},
): Promise<void> {
  if (signal?.aborted) throw new Error('the upload was cancelled')
  const { status, text } = await api.transport.upload(api.baseUrl + address, {
    headers: {
      Authorization: `Bearer ${key}`,
      'Content-Type': 'application/octet-stream',
      ...headers,
    },
    size: end - start,
    body:
      end > start
        ? createReadStream(path, {
            start,
            end: end - 1,
            highWaterMark: Math.min(READ_BYTES, end - start),
          })
        : undefined,
    stallMs,
    signal,
    progress,
  })
  const isRedirect = status >= 300 && status < 400
  const isGood = status === 200 || status === 201
  if (isRedirect || (isGood && text.trimStart().startsWith('<'))) throw loginPage()
  if (!isGood) {
    throw new ApiError(status, refusalIn(parseJson(text)) ?? `upload failed (${status})`)
  }
}
