// One program that is connected to the Remote Script: lines of JSON in both directions.
import type { Socket } from 'node:net'
import { isPlainObject, type Logger } from '@vantoro/core'

export type Message = Record<string, unknown>

/** No well-behaved client sends a longer line. */
const LONGEST_LINE = 64 * 1024 * 1024

export class Client {
  role: 'unknown' | 'app' | 'observer' = 'unknown'
  agent = ''
  private readonly socket: Socket
  private rest = ''

  constructor(
    socket: Socket,
    log: Logger,
    {
      heard,
      closed,
    }: { heard: (client: Client, message: Message) => void; closed: (client: Client) => void },
  ) {
    this.socket = socket
    socket.setNoDelay(true)
    socket.setEncoding('utf8')
    socket.on('error', (error) => log.debug('a client’s socket failed', { error: error.message }))
    socket.on('close', () => closed(this))
    socket.on('data', (chunk: string) => {
      const lines = (this.rest + chunk).split('\n')
      this.rest = lines.pop()!
      if (this.rest.length > LONGEST_LINE) socket.destroy()
      for (const line of lines) {
        if (line.trim() === '') continue
        const message = parse(line)
        if (message) heard(this, message)
        else log.warn('ignoring a line that is no message', { line: line.slice(0, 200) })
      }
    })
  }

  send(message: Message): void {
    if (!this.socket.destroyed) this.socket.write(JSON.stringify(message) + '\n')
  }

  /** Ends the connection after what was sent has gone out. */
  close(): void {
    this.socket.end()
    this.socket.destroySoon()
  }
}

function parse(line: string): Message | null {
  try {
    const value: unknown = JSON.parse(line)
    return isPlainObject(value) ? value : null
  } catch {
    return null
  }
}
