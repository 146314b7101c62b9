// A fake Remote Script for tests: the other end of the bridge, without a process.
import { duplexPair } from 'node:stream'
import type { Duplex } from 'node:stream'
import { ManualClock } from '@vantoro/core/testing'
import { thisComputer } from '../computer.ts'
import { LiveBridge } from './live-bridge.ts'
import type { LiveBridgeOptions } from './bridge-connection.ts'
import type { Message } from './message.ts'

export const WELCOME = { t: 'welcome', proto: 1, script: '1.0.0', features: ['live-modal'] }

type Reaction = (message: Message, script: FakeScript) => void

export class FakeScript {
  readonly clock = new ManualClock()
  readonly heard: Message[] = []
  readonly logged: unknown[][] = []
  readonly bridge: LiveBridge
  private near: Duplex | null = null
  private far: Duplex | null = null
  private readonly reactions: Record<string, Reaction>

  /** `reactions`: what to do when a message of a type comes; hello is welcomed by itself. */
  constructor(reactions: Record<string, Reaction> = {}, options: LiveBridgeOptions = {}) {
    this.reactions = { hello: () => this.say(WELCOME), ...reactions }
    const log = (...line: unknown[]): void => void this.logged.push(line)
    this.bridge = new LiveBridge({
      endpoint: { port: 1, token: 'key' },
      devicesFile: false,
      logger: { debug: () => {}, info: log, warn: log, error: log },
      computer: thisComputer({ clock: this.clock, random: () => 1, openSocket: () => this.open() }),
      ...options,
    })
  }

  /** One chunk, however many lines it holds. */
  say(...messages: unknown[]): void {
    this.write(messages.map((message) => JSON.stringify(message) + '\n').join(''))
  }

  write(text: string | Uint8Array): void {
    this.far?.write(text)
  }

  /** The connection breaks. */
  drop(): void {
    this.near?.destroy()
  }

  last(type: string): Message | undefined {
    return this.heard.findLast(({ t }) => t === type)
  }

  private open(): Duplex {
    const [near, far] = duplexPair()
    this.near = near
    this.far = far
    let text = ''
    far.on('data', (chunk: Buffer) => {
      text += String(chunk)
      const lines = text.split('\n')
      text = lines.pop()!
      for (const line of lines) {
        const message = JSON.parse(line) as Message
        this.heard.push(message)
        this.reactions[String(message.t)]?.(message, this)
      }
    })
    queueMicrotask(() => near.emit('connect'))
    return near
  }
}

/** Waits until everything in flight has been delivered. */
export const arrived = async (): Promise<void> => {
  for (let turn = 0; turn < 4; turn++) await new Promise((resolve) => setImmediate(resolve))
}
