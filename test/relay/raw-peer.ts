// A peer without a client: it sends raw messages and records what it receives.
import { once } from 'node:events'
import { PROTOCOL_VERSION } from '@vantoro/core'
import type { DocOp, RelayMessage, WelcomeMessage } from '@vantoro/core'
import { WebSocket } from 'ws'

type Message<T extends RelayMessage['t']> = Extract<RelayMessage, { t: T }>

export class RawPeer {
  readonly ws: WebSocket
  readonly heard: RelayMessage[] = []
  readonly closed: Promise<number>
  private wake = (): void => {}

  constructor(url: string) {
    this.ws = new WebSocket(`${url.replace('http', 'ws')}/ws`)
    this.ws.on('message', (data: Buffer) => {
      this.heard.push(JSON.parse(data.toString()))
      this.wake()
    })
    // A killed relay resets its connections.
    this.ws.on('error', () => {})
    this.closed = new Promise((resolve) => this.ws.on('close', resolve))
  }

  /** What the relay answers to the hello: a welcome, or why not. */
  static async join(url: string, room: string, key: string, fields: object = {}): Promise<RawPeer> {
    const peer = new RawPeer(url)
    await once(peer.ws, 'open')
    const identity = { name: 'Ann', kind: 'bot' }
    peer.say({ t: 'hello', v: PROTOCOL_VERSION, room, key, identity, ...fields })
    await peer.until((message) => message.t === 'welcome' || message.t === 'error')
    return peer
  }

  get welcome(): WelcomeMessage {
    const [first] = this.heard
    if (first?.t !== 'welcome') throw new Error(`not welcome: ${JSON.stringify(first)}`)
    return first
  }

  say(message: object): void {
    this.ws.send(JSON.stringify(message))
  }

  all<T extends RelayMessage['t']>(t: T): Message<T>[] {
    return this.heard.filter((message): message is Message<T> => message.t === t)
  }

  /** The first message that passes, received already or still to come. */
  async until(test: (message: RelayMessage) => boolean): Promise<RelayMessage> {
    for (let next = 0; ; next++) {
      if (next === this.heard.length) await this.hear()
      const message = this.heard[next]!
      if (test(message)) return message
    }
  }

  private hear(): Promise<void> {
    return new Promise((resolve, reject) => {
      this.wake = resolve
      void this.closed.then(() => reject(new Error('closed without it')))
    })
  }

  async next<T extends RelayMessage['t']>(t: T): Promise<Message<T>> {
    return (await this.until((message) => message.t === t)) as Message<T>
  }
}

export const track = (id: string): DocOp => ({
  op: 'create',
  id,
  type: 'track',
  parent: 'song',
  order: 'a0',
  props: { kind: 'midi' },
})
