// One person of a test world: a real sync client, and its simulated connection.
import { SyncClient } from '@vantoro/core'
import type { DocOp, DroppedOp, SyncClientOptions } from '@vantoro/core'
import type { ManualClock, SeededRandom } from '@vantoro/core/testing'
import { Connection } from './network.ts'
import type { NetworkConditions } from './network.ts'
import type { WorldRelay } from './relay.ts'

/** An operation that didn't make it, and what the person was told of it. */
export interface Told {
  op: DocOp
  code: string
}

export interface PeerOptions extends Partial<SyncClientOptions> {
  role?: 'editor' | 'viewer' | 'host'
  conditions?: Partial<NetworkConditions>
}

export class Peer extends SyncClient {
  readonly name: string
  /** May be changed at any time; new connections take the new conditions. */
  readonly conditions: NetworkConditions
  readonly told: Told[] = []
  private connection: Connection | null = null
  private network: 'up' | 'down' | 'frozen' = 'up'

  constructor(
    name: string,
    clock: ManualClock,
    random: SeededRandom,
    relay: WorldRelay,
    { role = 'editor', conditions, ...options }: PeerOptions,
  ) {
    const { record, editorKey, viewerKey, ownerKey } = relay.session
    super({
      url: 'world:',
      room: record.id,
      key: role === 'viewer' ? viewerKey : editorKey,
      ...(role === 'host' && { owner: ownerKey }),
      identity: { name, kind: 'live' },
      peer: `installation-${name}`,
      clock,
      random,
      createSocket: () => {
        const connection = new Connection(clock, random, this.conditions)
        this.connection = connection
        if (this.network === 'frozen') connection.freeze()
        if (this.network === 'down' || !relay.isUp) clock.after(20, () => connection.break())
        else connection.open((socket) => relay.accept(socket))
        return connection.client
      },
      ...options,
    })
    this.name = name
    this.conditions = { latency: [5, 40], bytesPerSecond: null, ...conditions }
    const tell = (ops: DocOp[], { i, code }: DroppedOp): void => {
      this.told.push({ op: ops[i]!, code })
    }
    this.on('dropped', ({ ops, dropped }) => dropped.forEach((drop) => tell(ops, drop)))
    this.on('rejected', ({ ops, code }) => ops.forEach((op) => this.told.push({ op, code })))
  }

  /** A message comes in that the relay never sent. */
  hear(text: string): void {
    this.connection?.client.onmessage?.({ data: text })
  }

  /** The connection breaks, and the next one may work. */
  dropConnection(): void {
    this.connection?.break()
  }

  /** The connection breaks, and nothing gets through until `join`. */
  cut(): void {
    this.network = 'down'
    this.connection?.break()
  }

  /** Nothing moves any more, and nobody is told. */
  freeze(): void {
    this.network = 'frozen'
    this.connection?.freeze()
  }

  /** The network is back. */
  join(): void {
    this.network = 'up'
    this.connection?.thaw()
    if (this.status === 'idle' || this.status === 'closed') this.connect()
    else this.checkConnection('the network is back')
  }
}
