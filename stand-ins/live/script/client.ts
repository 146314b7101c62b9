// One program that is connected to the Remote Script: lines of JSON in both directions.
import type { Duplex } from 'node:stream'
import { isPlainObject, parseJson, type Logger } from '@vantoro/core'

export type Message = Record<string, unknown>

/** No well-behaved client sends a longer line. */
const LONGEST_LINE = 64 * 1024 * 1024

export class Client {
  role: 'unknown' | 'app' | 'observer' = 'unknown'
  agent = ''
  private readonly socket: Duplex
  private rest = ''
  /** A late line, and all that was sent after it: one socket keeps their order. */
  private readonly delayed: { line: string; due: boolean }[] = []

  constructor(
    socket: Duplex,
    log: Logger,
    {
      received,
      closed,
    }: { received: (client: Client, message: Message) => void; closed: (client: Client) => void },
  ) {
    this.socket = socket
    socket.setEncoding('utf8')
    socket.on('error', (error) => log.debug('a client’s socket failed', { error: error.message }))
    socket.on('close', () => closed(this))
    socket.on('data', (chunk: string) => {
      const lines = (this.rest + chunk).split('\n')
      this.rest = lines.pop()!
      if (this.rest.length > LONGEST_LINE) socket.destroy()
      for (const line of lines) {
        if (line.trim() === '') continue
        const message = parseJson(line)
        if (isPlainObject(message)) received(this, message)
        else log.warn('ignoring a line that is no message', { line: line.slice(0, 200) })
      }
    })
  }

  /** With `when`, the message goes out once that resolves. */
  send(message: Message, when?: Promise<void>): void {
    const entry = { line: JSON.stringify(message) + '\n', due: !when }
    this.delayed.push(entry)
    this.flush()
    void when?.then(() => {
      entry.due = true
      this.flush()
    })
  }

  private flush(): void {
    while (this.delayed[0]?.due) {
      const { line } = this.delayed.shift()!
      if (this.socket.writable) this.socket.write(line)
    }
  }

  /** Ends the connection after what was sent has gone out. */
  close(): void {
    this.socket.end(() => this.socket.destroy())
  }
}
