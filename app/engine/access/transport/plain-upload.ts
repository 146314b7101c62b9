// Uploads a file to a relay: its bytes stream from the disk into one request.
import { request as httpRequest } from 'node:http'
import type { Agent, ClientRequest, IncomingMessage } from 'node:http'
import { request as httpsRequest } from 'node:https'
import { readText } from '../../live/index.ts'
import type { UploadAnswer, UploadRequest } from './relay-transport.ts'

export const CANCELLED = 'the upload was cancelled'
export const STALLED = 'upload stalled'

export async function plainUpload(
  url: string,
  upload: UploadRequest,
  agent?: Agent,
): Promise<UploadAnswer> {
  const { method = 'PUT', headers, size, body, stallMs: timeout, signal } = upload
  let request: ClientRequest | undefined
  const cancel = (): void => void request?.destroy(new Error(CANCELLED))
  try {
    if (signal?.aborted) throw new Error(CANCELLED)
    const open = /^https:/i.test(url) ? httpsRequest : httpRequest
    request = open(url, { method, headers: { ...headers, 'Content-Length': size }, timeout, agent })
    signal?.addEventListener('abort', cancel)
    request.on('timeout', () => request?.destroy(new Error(STALLED)))
    send(upload, request)
    return await answerOf(request)
  } finally {
    signal?.removeEventListener('abort', cancel)
    body?.destroy()
    // A refusal may come long before the last byte has left.
    if (!request?.writableFinished) request?.destroy()
  }
}

function send({ size, body, progress }: UploadRequest, request: ClientRequest): void {
  if (!body || size === 0) return void request.end()
  let sent = 0
  body.on('data', (chunk: Buffer) => {
    sent += chunk.length
    progress?.(sent)
  })
  body.on('error', (error) => request.destroy(error))
  // Otherwise the relay would keep waiting for the rest.
  body.on('end', () => {
    if (sent < size) request.destroy(new Error('the file became shorter while it was uploaded'))
  })
  body.pipe(request)
}

function answerOf(request: ClientRequest): Promise<UploadAnswer> {
  return new Promise((resolve, reject) => {
    request.on('error', reject)
    request.on('response', (response: IncomingMessage) => {
      readText(response).then((text) => resolve({ status: response.statusCode ?? 0, text }), reject)
    })
  })
}
