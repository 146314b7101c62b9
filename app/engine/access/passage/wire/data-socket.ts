// The WebSockets of a passage, and the frames that both ends of a stream tell apart on theirs.
import { WebSocket } from 'ws'
import type { Computer } from '../../../live/index.ts'
import type { Passage } from '../passage-address.ts'
import { PASSAGE_CLOSE } from './close-codes.ts'
import type { StreamLink } from './secure-stream.ts'

export type PassageComputer = Pick<
  Computer,
  'clock' | 'random' | 'randomBytes' | 'platform' | 'httpAgent' | 'fetch'
>

const PASSAGE_NOTICE = 0
/** Far above any frame: it only bounds what a hostile relay can make this end hold. */
const MAX_SOCKET_MESSAGE = 1024 * 1024

export function connectSocket(
  httpUrl: string,
  computer: Pick<Computer, 'httpAgent'>,
  {
    headers = {},
    maxPayload = MAX_SOCKET_MESSAGE,
  }: { headers?: Record<string, string>; maxPayload?: number } = {},
): WebSocket {
  const url = httpUrl.replace(/^http/i, 'ws')
  const socket = new WebSocket(url, {
    headers,
    maxPayload,
    perMessageDeflate: false,
    agent: computer.httpAgent(url),
  })
  // Every error is followed by a close.
  return socket.on('error', () => {})
}

export const linkOver = (socket: WebSocket): StreamLink => ({
  get buffered() {
    return socket.bufferedAmount
  },
  // The socket copies a `Buffer` to mask it, and masks any other view in place. Nobody reads a frame again.
  send: ({ buffer, byteOffset, length }) => socket.send(new Uint8Array(buffer, byteOffset, length)),
  close: (code, reason) => socket.close(code, reason),
})

export const endpointOf = ({ relay, id }: Passage, path: string): string =>
  `${relay}/p/${id}/${path}`

/** The passage service hears of the two systems that have releases. */
export const releaseOs = ({ platform }: Pick<Computer, 'platform'>): string | undefined =>
  platform === 'win32' || platform === 'darwin' ? platform : undefined

export interface FrameHandlers {
  frame(frame: Buffer): void
  /** Text came, which is no frame. */
  text(): void
  /** The socket closed, or the passage service sent a notice of why it will. Neither is authenticated. */
  ended(code: number, reason: string): void
}

export function readFrames(socket: WebSocket, handlers: FrameHandlers): void {
  socket.on('close', (code, reason) => handlers.ended(code, reason.toString()))
  socket.on('message', (frame: Buffer, isBinary) => {
    if (!isBinary) return handlers.text()
    if (frame[0] !== PASSAGE_NOTICE || frame.length < 3 || frame.length > 512)
      return handlers.frame(frame)
    socket.close(PASSAGE_CLOSE.done, 'closed')
    handlers.ended(frame.readUInt16BE(1), frame.subarray(3).toString())
  })
}
