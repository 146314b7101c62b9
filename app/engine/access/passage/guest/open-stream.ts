// Opens one stream to a private session's host: it shows the door token to the public relay, runs the
// handshake, and proves that it has the key. If the host refuses the proof, it closes the stream later.
import { messageOf } from '@vantoro/core'
import type { WebSocket } from 'ws'
import { APP_VERSION } from '../../../live/index.ts'
import { doorHeader, doorToken, keyHash } from '../door-token.ts'
import type { Passage } from '../passage-address.ts'
import { PrivateStreamError, failureOf, streamError } from '../private-stream-error.ts'
import { admissionProof, openRecord } from '../wire/admission.ts'
import type { StreamKind } from '../wire/admission.ts'
import { PASSAGE_CLOSE } from '../wire/close-codes.ts'
import { connectSocket, endpointOf, linkOver, readFrames, releaseOs } from '../wire/data-socket.ts'
import type { PassageComputer } from '../wire/data-socket.ts'
import { HandshakeError, guestHello } from '../wire/handshake.ts'
import { REC } from '../wire/records.ts'
import { SecureStream } from '../wire/secure-stream.ts'
import type { StreamHandlers } from '../wire/secure-stream.ts'

const OPEN_MS = 25_000
const NOT_UNDERSTOOD = "The session server answered in a way this app doesn't understand."

/** What all streams of a guest to one session share. */
export interface GuestContext {
  passage: Passage
  computer: PassageComputer
  /** The host has admitted this key. */
  took(key: string): void
}

export interface OpenHandlers extends StreamHandlers {
  /** Comes before any record: a promise would settle only after those that arrived with the answer. */
  opened(stream: SecureStream): void
  failed(error: PrivateStreamError): void
}

/** Calls `opened` or `failed`, never before it has returned. Gives a function that gives up opening. */
export function openStream(
  guest: GuestContext,
  kind: StreamKind,
  key: string | null,
  handlers: OpenHandlers,
): () => void {
  const { passage, computer } = guest
  let socket: WebSocket | undefined
  let stream: SecureStream | undefined
  let settled = false
  let isConnected = false
  // Only once the public relay has answered is it the host who doesn't.
  const stopTimer = computer.clock.after(OPEN_MS, () =>
    fail(isConnected ? streamError('no-answer') : failureOf(PASSAGE_CLOSE.cut, 'no answer')),
  )

  function fail(error: PrivateStreamError): void {
    if (settled) return
    settled = true
    stopTimer()
    socket?.close(
      error.failure === 'wrong-key' ? PASSAGE_CLOSE.badKey : PASSAGE_CLOSE.done,
      'giving up',
    )
    queueMicrotask(() => handlers.failed(error))
  }

  function connect(key: string): void {
    const { hello, finish } = guestHello(passage.id)
    const hash = keyHash(key)
    const os = releaseOs(computer)
    const url = endpointOf(
      passage,
      `s?v=${encodeURIComponent(APP_VERSION)}${os ? `&os=${os}` : ''}`,
    )
    const headers = { Authorization: doorHeader(doorToken(hash, passage.id)) }
    const link = (socket = connectSocket(url, computer, { headers }))

    function takeAnswer(answer: Buffer): void {
      let keys
      try {
        keys = finish(answer)
      } catch (error) {
        return fail(
          error instanceof HandshakeError
            ? streamError('wrong-key')
            : new PrivateStreamError(messageOf(error), 'unreachable'),
        )
      }
      settled = true
      stopTimer()
      let admitted = false
      stream = new SecureStream(linkOver(link), keys, 'guest', computer.clock)
      stream.handlers = {
        ...handlers,
        record(type, payload) {
          if (!admitted) guest.took(key)
          admitted = true
          handlers.record(type, payload)
        },
      }
      stream.send(REC.OPEN, openRecord(kind, admissionProof(hash, keys.th)))
      handlers.opened(stream)
    }

    link.on('open', () => {
      isConnected = true
      link.send(hello)
    })
    readFrames(link, {
      frame(frame) {
        if (stream) stream.receive(frame)
        else if (!settled) takeAnswer(frame)
      },
      text() {
        if (!stream) return fail(new PrivateStreamError(NOT_UNDERSTOOD, 'unreachable'))
        link.close(PASSAGE_CLOSE.protocol, 'not a frame')
        stream.linkClosed(PASSAGE_CLOSE.cut, 'not a frame')
      },
      ended: (code, reason) =>
        stream ? stream.linkClosed(PASSAGE_CLOSE.cut, reason) : fail(failureOf(code, reason)),
    })
  }

  try {
    if (key) connect(key)
    else fail(streamError('no-key'))
  } catch (error) {
    fail(failureOf(PASSAGE_CLOSE.cut, messageOf(error)))
  }
  return () => fail(failureOf(PASSAGE_CLOSE.done, 'closed'))
}
