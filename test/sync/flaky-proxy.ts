// A TCP proxy between peers and a relay that cuts, freezes and throttles connections.
import { once } from 'node:events'
import { connect, createServer } from 'node:net'
import type { AddressInfo, Server, Socket } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'

export class FlakyProxy {
  /** Most bytes a second and direction; null: no bound. */
  bytesPerSecond: number | null = null
  private readonly server: Server
  private readonly pairs = new Set<[Socket, Socket]>()
  private frozen = false

  private constructor(target: number) {
    this.server = createServer((near) => {
      const far = connect(target, '127.0.0.1')
      const pair: [Socket, Socket] = [near, far]
      this.pairs.add(pair)
      for (const [from, to] of [pair, [far, near] as const]) {
        from.on('error', () => to.destroy())
        from.on('close', () => {
          to.destroy()
          this.pairs.delete(pair)
        })
        void this.pump(from, to)
      }
    })
  }

  static async start(target: number): Promise<FlakyProxy> {
    const proxy = new FlakyProxy(target)
    proxy.server.listen(0, '127.0.0.1')
    await once(proxy.server, 'listening')
    return proxy
  }

  get port(): number {
    return (this.server.address() as AddressInfo).port
  }

  cut(): void {
    for (const [near, far] of this.pairs) {
      near.resetAndDestroy()
      far.resetAndDestroy()
    }
  }

  freeze(): void {
    this.frozen = true
  }

  thaw(): void {
    this.frozen = false
  }

  close(): void {
    this.frozen = false
    this.cut()
    this.server.close()
  }

  private async pump(from: Socket, to: Socket): Promise<void> {
    try {
      for await (const chunk of from as AsyncIterable<Buffer>) {
        if (this.bytesPerSecond !== null) await sleep((chunk.length / this.bytesPerSecond) * 1000)
        while (this.frozen && !to.destroyed) await sleep(20)
        if (to.destroyed) return
        if (!to.write(chunk)) await Promise.race([once(to, 'drain'), once(to, 'close')])
      }
      to.end()
    } catch {
      // The connection was cut: both ends hear it from their own sockets.
    }
  }
}
