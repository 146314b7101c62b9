// Passes a guest's requests, one at a time, to the host's own relay. Credit goes back for what the relay
// has taken, and its answer is read as the guest takes it, so nothing piles up at the host.
import { request as httpRequest } from 'node:http'
import type { ClientRequest, IncomingMessage } from 'node:http'
import { buffer } from 'node:stream/consumers'
import { isPlainObject, messageOf, parseJson } from '@vantoro/core'
import { PASSAGE_CLOSE } from '../wire/close-codes.ts'
import { HEADER_VALUE, lengthIn, parseRequestHead } from '../wire/http-heads.ts'
import type { RequestHead } from '../wire/http-heads.ts'
import { NO_ACCESS } from '../wire/messages.ts'
import { REC, jsonPayload, recordPieces } from '../wire/records.ts'
import type { SecureStream, StreamHandlers } from '../wire/secure-stream.ts'
import {
  INFO_PATH,
  REQUEST_HEADERS,
  RESPONSE_HEADERS,
  allowedRequest,
  pickHeaders,
} from './allowed-requests.ts'
import type { ProxyTarget } from './sync-proxy.ts'

/**
 * Has to stay above the time for which the guest's pool reuses a stream. That is 45 seconds after
 * it was freed, which leaves 30 seconds to spare.
 */
const REQUEST_IDLE_MS = 75_000

/**
 * The two directions end separately and in either order. A refusal, for example, ends the answer
 * while the body is still arriving. The next request is accepted once both flags are false.
 */
interface Exchange {
  /** The guest's request is still coming in. */
  receiving: boolean
  answering: boolean
  /** None for a request that was refused or has failed: its body is dropped. */
  request?: ClientRequest | undefined
  /**
   * Set only once the answer's head is about to go to the guest, so it also tells a failure
   * whether a status can still be sent.
   */
  response?: IncomingMessage
  /**
   * From content-length, or 0 without that header. The body is held to it exactly.
   */
  declared: number
  written: number
  /** Body bytes that the relay's connection hasn't taken yet. */
  uncredited: number
}

/**
 * Listeners on the relay's request keep the exchange they were made for instead of reading the
 * current one. A late event of an earlier request thus finds that exchange's answer over and can't
 * disturb the request that came after it.
 */
export class HttpProxy implements StreamHandlers {
  private readonly stream: SecureStream
  private readonly target: ProxyTarget
  private exchange: Exchange | undefined
  private over = false

  constructor(stream: SecureStream, target: ProxyTarget) {
    this.stream = stream
    this.target = target
    stream.keepAlive({ everyMs: Infinity, deadMs: REQUEST_IDLE_MS })
  }

  get isIdle(): boolean {
    return !this.exchange?.receiving && !this.exchange?.answering
  }

  record(type: number, payload: Buffer): void {
    if (this.over) return
    // Body bytes are the exception to the credit given below: theirs waits until the relay's
    // connection has taken them.
    if (type === REC.BODY) return this.takeBody(payload)
    this.stream.consumed(payload.length)
    if (type === REC.HEAD) this.takeHead(payload)
    else if (type === REC.END) this.takeEnd()
    else if (type === REC.ABORT) this.abort()
    else this.end(PASSAGE_CLOSE.protocol, 'not a request')
    this.holdWhileBlocked()
  }

  /**
   * Undoes both holds: the relay's answer that passAnswer paused, and the guest's records that
   * holdWhileBlocked paused.
   */
  drain(): void {
    this.exchange?.response?.resume()
    this.stream.resume()
  }

  closed(): void {
    this.close()
  }

  close(): void {
    this.end(PASSAGE_CLOSE.done, 'closed')
  }

  private takeHead(payload: Buffer): void {
    if (this.exchange?.receiving || this.exchange?.answering)
      return this.end(PASSAGE_CLOSE.protocol, 'one request at a time')
    const exchange: Exchange = {
      receiving: true,
      answering: true,
      declared: 0,
      written: 0,
      uncredited: 0,
    }
    // Stored before the head is judged, so that the body of a refused request still has an
    // exchange to belong to and is dropped instead of ending the stream as a protocol error.
    this.exchange = exchange
    const head = parseRequestHead(payload)
    const path = head && allowedRequest(head.m, head.p, this.target.room)
    if (head && path) return this.start(exchange, head, path)
    this.target.logger.warn("a guest asked for something private sessions don't pass on: refused", {
      method: head?.m,
    })
    // A path under some room gets a 401, even this session's own room with a method that isn't
    // allowed. Other paths, and a head that couldn't be parsed, get a 404.
    if (/^\/api\/rooms\/./s.test(head?.p ?? '')) this.refuse(exchange, 401, NO_ACCESS)
    else this.refuse(exchange, 404, 'not found')
  }

  private start(exchange: Exchange, { m: method, h }: RequestHead, path: string): void {
    const { relayUrl, computer } = this.target
    const headers = pickHeaders(h, REQUEST_HEADERS)
    const declared = lengthIn(headers['content-length'] ?? '0')
    if (
      declared === undefined ||
      !Object.values(headers).every((value) => HEADER_VALUE.test(value))
    )
      return this.refuse(exchange, 400, "a header of the request isn't one HTTP takes")
    exchange.declared = declared
    try {
      // Node throws here at once for a path or header it can't send. The exchange then has no
      // request, and its body is dropped.
      exchange.request = httpRequest(relayUrl, {
        method,
        path,
        headers,
        agent: computer.httpAgent(relayUrl),
      })
    } catch {
      return this.refuse(exchange, 400, "the request isn't one HTTP takes")
    }
    exchange.request
      .on('response', (response) => this.passAnswer(exchange, response, path))
      .on('error', (error) => this.failed(exchange, error))
      .on('close', () => this.dropRequest(exchange))
    // Without a body the relay needn't wait for the guest's END record. The second end() in
    // takeEnd then has no effect.
    if (declared === 0) exchange.request.end()
  }

  private takeBody(piece: Buffer): void {
    const { exchange } = this
    if (!exchange?.receiving) return this.end(PASSAGE_CLOSE.protocol, 'a body without its request')
    // Dropped bytes are credited too, or the guest would run out of credit while sending a body
    // that nobody reads.
    if (!exchange.request || piece.length === 0) return this.stream.consumed(piece.length)
    exchange.written += piece.length
    // With 10 bytes declared, pieces of 6 and 6 make 12, and the whole stream ends, not just this
    // request.
    if (exchange.written > exchange.declared)
      return this.end(PASSAGE_CLOSE.protocol, 'a body longer than it said')
    // Counted before the write, because credit gives back no more than this field holds.
    exchange.uncredited += piece.length
    exchange.request.write(piece, () => this.credit(exchange, piece.length))
  }

  private takeEnd(): void {
    const { exchange } = this
    if (!exchange?.receiving) return this.end(PASSAGE_CLOSE.protocol, 'an end without its request')
    exchange.receiving = false
    // With 10 bytes declared and 6 written, the relay's request is destroyed. Its error event
    // leads to failed, which answers 502 if no answer has begun.
    if (exchange.written < exchange.declared)
      exchange.request?.destroy(new Error('the body ended short'))
    else exchange.request?.end()
  }

  /**
   * The guest sends no END after an ABORT, so receiving stops here. It does wait for the end of
   * the answer before it uses the stream again, hence the END that endAnswer sends if the answer
   * was still open.
   */
  private abort(): void {
    const { exchange } = this
    if (!exchange) return
    exchange.receiving = false
    exchange.request?.destroy()
    exchange.response?.destroy()
    this.dropRequest(exchange)
    this.endAnswer(exchange, 'aborted')
  }

  /** A connection that is gone may never report its last writes, whose credit would be lost for good. */
  private dropRequest(exchange: Exchange): void {
    exchange.request = undefined
    this.credit(exchange, exchange.uncredited)
  }

  /**
   * Each byte is credited once. Say writes of 4000 and 6000 are pending and the first reports:
   * 6000 remain. If the connection then closes, dropRequest credits those, and a late report of
   * the second write finds 0 left and adds nothing.
   */
  private credit(exchange: Exchange, bytes: number): void {
    const due = Math.min(bytes, exchange.uncredited)
    exchange.uncredited -= due
    this.stream.consumed(due)
  }

  private passAnswer(exchange: Exchange, response: IncomingMessage, path: string): void {
    const status = response.statusCode ?? 502
    const headers = pickHeaders(response.headers, RESPONSE_HEADERS)
    response.on('error', (error) => this.failed(exchange, error))
    // This answer is collected whole, since it must be changed before its length is known. As
    // response stays unset, a failure midway can still become a proper 502.
    if (path === INFO_PATH) {
      return void buffer(response).then(
        (body) => this.answer(exchange, status, headers, withoutAddresses(body)),
        (error: unknown) => this.failed(exchange, error),
      )
    }
    if (!exchange.answering) return void response.destroy()
    exchange.response = response
    this.stream.send(REC.HEAD, jsonPayload({ s: status, h: headers }))
    response.on('end', () => this.endAnswer(exchange))
    response.on('data', (chunk: Buffer) => {
      // A chunk can still arrive after an abort. Sent after the END, it would make the guest close
      // the stream as a protocol error.
      if (!exchange.answering) return
      for (const piece of recordPieces(chunk)) this.stream.send(REC.BODY, piece)
      if (this.stream.blocked) response.pause()
    })
  }

  /**
   * One broken connection can raise an error on both the request and the response. The first one
   * ends the answer, and the second finds nothing to do.
   */
  private failed(exchange: Exchange, error: unknown): void {
    if (!exchange.answering) return
    this.target.logger.debug("a guest's request to the session failed", { error: messageOf(error) })
    if (exchange.response) this.endAnswer(exchange, messageOf(error))
    else this.refuse(exchange, 502, "the session isn't running here right now")
  }

  private refuse(exchange: Exchange, status: number, error: string): void {
    this.answer(exchange, status, { 'content-type': 'application/json' }, jsonPayload({ error }))
  }

  private answer(
    exchange: Exchange,
    status: number,
    headers: Record<string, string>,
    body: Buffer,
  ): void {
    if (!exchange.answering) return
    // The new length comes after the spread so that it replaces the relay's: an info body cut from
    // 120 to 80 bytes must say 80.
    this.stream.send(
      REC.HEAD,
      jsonPayload({ s: status, h: { ...headers, 'content-length': String(body.length) } }),
    )
    for (const piece of recordPieces(body)) this.stream.send(REC.BODY, piece)
    this.endAnswer(exchange)
  }

  /**
   * The first call wins, so the guest gets at most one END for each request.
   */
  private endAnswer(exchange: Exchange, error?: string): void {
    if (!exchange.answering) return
    exchange.answering = false
    if (!this.over)
      this.stream.send(REC.END, error === undefined ? undefined : jsonPayload({ error }))
    this.holdWhileBlocked()
  }

  /** A guest that asks without reading must not make answers pile up. */
  private holdWhileBlocked(): void {
    if (this.stream.blocked) this.stream.pause()
  }

  private end(code: number, reason: string): void {
    if (this.over) return
    // Set before abort, which then sends no END on a stream that is about to close, and before
    // close, whose report may lead back here.
    this.over = true
    this.abort()
    this.stream.close(code, reason)
  }
}

/** Guests never learn the host's addresses. */
function withoutAddresses(body: Buffer): Buffer {
  const info = parseJson(body.toString())
  // JSON has no undefined, so the urls key is left out: {"a":1,"urls":["x"]} becomes {"a":1}.
  return isPlainObject(info) ? jsonPayload({ ...info, urls: undefined }) : body
}
