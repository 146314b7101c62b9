// One guest's stream at the host: its data socket, the handshake and the admission, and then the proxy
// that serves it.
import { messageOf } from '@vantoro/core'
import type { Cancel } from '@vantoro/core'
import type { WebSocket } from 'ws'
import { HASH_BYTES, admittedBy, parseOpen } from '../wire/admission.ts'
import { PASSAGE_CLOSE, socketCode } from '../wire/close-codes.ts'
import { linkOver, readFrames } from '../wire/data-socket.ts'
import { hostAnswer } from '../wire/handshake.ts'
import type { SessionKeyPair } from '../wire/handshake.ts'
import { REC } from '../wire/records.ts'
import { SecureStream } from '../wire/secure-stream.ts'
import type { StreamHandlers } from '../wire/secure-stream.ts'
import { HttpProxy } from './http-proxy.ts'
import { SyncProxy } from './sync-proxy.ts'
import type { ProxyTarget } from './sync-proxy.ts'

/** For the hello, and again for the first record. */
const ADMIT_MS = 10_000

export interface HostedSession extends ProxyTarget {
  key: SessionKeyPair
  /** The editor key's, then the viewer key's; none while the room isn't there. */
  keyHashes(): Buffer[]
}

/** Who makes way for a newcomer when all places are taken, first those who only hold theirs. */
export const MAKES_WAY = ['idle viewer', "viewer's request", 'not admitted'] as const

export class GuestStream {
  /** The hash of the key that let it in. */
  admittedWith: Buffer | undefined
  private isViewer = false

  private readonly socket: WebSocket
  private readonly session: HostedSession
  private readonly onGone: () => void
  private stream: SecureStream | undefined
  private proxy: (StreamHandlers & { readonly isIdle: boolean; close(): void }) | undefined
  private stopTimer: Cancel
  private gone = false

  constructor(socket: WebSocket, session: HostedSession, onGone: () => void) {
    this.socket = socket
    this.session = session
    this.onGone = onGone
    this.stopTimer = this.startTimer()
    readFrames(socket, {
      frame: (frame) => (this.stream ? this.stream.receive(frame) : this.answer(frame)),
      text: () => {
        socket.close(PASSAGE_CLOSE.protocol, 'not a frame')
        this.linkClosed(PASSAGE_CLOSE.protocol, 'not a frame')
      },
      ended: (code, reason) => this.linkClosed(code, reason),
    })
  }

  get place(): (typeof MAKES_WAY)[number] | 'stays' {
    const { proxy } = this
    if (!proxy) return 'not admitted'
    if (!this.isViewer) return 'stays'
    if (proxy.isIdle) return 'idle viewer'
    return proxy instanceof SyncProxy ? 'stays' : "viewer's request"
  }

  end(code: number, reason = ''): void {
    if (this.stream) this.stream.close(code, reason)
    else this.socket.close(socketCode(code), reason)
    this.proxy?.close()
    this.leave()
  }

  /** Its key was replaced. The new one may still be on its way from the relay, and is the guest's only way back. */
  endForNewLinks(): void {
    this.admittedWith = undefined
    if (this.proxy instanceof SyncProxy) this.proxy.finish(PASSAGE_CLOSE.door, 'new links')
    else this.end(PASSAGE_CLOSE.door, 'new links')
  }

  private startTimer(): Cancel {
    return this.session.computer.clock.after(ADMIT_MS, () => this.end(PASSAGE_CLOSE.timeout))
  }

  private answer(hello: Buffer): void {
    if (this.gone) return
    const { key, logger, computer } = this.session
    let handshake
    try {
      handshake = hostAnswer(hello, key)
    } catch (error) {
      logger.warn("a guest's handshake failed", { error: messageOf(error) })
      return this.end(PASSAGE_CLOSE.protocol)
    }
    const { answer, keys } = handshake
    this.stopTimer()
    this.stopTimer = this.startTimer()
    this.socket.send(answer)
    const stream = (this.stream = new SecureStream(
      linkOver(this.socket),
      keys,
      'host',
      computer.clock,
    ))
    stream.handlers = {
      record: (type, payload) =>
        this.proxy ? this.proxy.record(type, payload) : this.admit(stream, keys.th, type, payload),
      drain: () => this.proxy?.drain?.(),
      closed: (code, reason, clean) => {
        this.leave()
        this.proxy?.closed(code, reason, clean)
      },
    }
  }

  private admit(stream: SecureStream, th: Buffer, type: number, payload: Buffer): void {
    this.stopTimer()
    const open = type === REC.OPEN ? parseOpen(payload) : null
    if (!open) return this.end(PASSAGE_CLOSE.protocol)
    // Not a refusal: that would make the guest give the session up for good.
    const hashes = this.readKeys()
    if (!hashes) return this.end(PASSAGE_CLOSE.again)
    const by = admittedBy(open.proof, th, hashes)
    this.admittedWith = hashes[by]
    if (!this.admittedWith) return this.end(PASSAGE_CLOSE.badKey)
    this.isViewer = by > 0
    stream.consumed(payload.length)
    this.proxy = new (open.kind === 'sync' ? SyncProxy : HttpProxy)(stream, this.session)
  }

  private readKeys(): Buffer[] | null {
    const { logger } = this.session
    try {
      const hashes = this.session.keyHashes()
      if (hashes.length > 0 && hashes.every(({ length }) => length === HASH_BYTES)) return hashes
      logger.warn("the session's keys weren't there for a guest's admission")
    } catch (error) {
      logger.warn("the session's keys couldn't be read for a guest's admission", {
        error: messageOf(error),
      })
    }
    return null
  }

  private linkClosed(code: number, reason: string): void {
    this.stream?.linkClosed(code, reason)
    this.leave()
  }

  private leave(): void {
    this.gone = true
    this.stopTimer()
    this.onGone()
  }
}
