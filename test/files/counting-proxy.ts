// A TCP proxy between an engine and its relay. It counts what the engine receives, follows a relay that
// restarts on another port, and stalls when a test wants it to.
import { once } from 'node:events'
import { connect, createServer } from 'node:net'
import type { AddressInfo, Server } from 'node:net'

const PUT = Buffer.from('PUT ')

export class CountingProxy {
  /** Of the relay. */
  port: number
  received = 0
  /** Called for each piece; false strands its connection, which neither moves nor ends any more. */
  passes: () => boolean = () => true
  /** While set, an upload is stranded after its first piece, and reported. */
  strandsUploads: (() => void) | undefined
  private readonly server: Server

  private constructor(port: number) {
    this.port = port
    this.server = createServer((near) => {
      const far = connect(this.port, '127.0.0.1')
      near.pipe(far)
      near.on('data', (chunk) => {
        if (!this.strandsUploads || !chunk.subarray(0, 4).equals(PUT)) return
        near.unpipe(far).resume()
        this.strandsUploads()
      })
      far.on('data', (chunk) => {
        this.received += chunk.length
        if (!this.passes()) far.pause()
        else if (!near.write(chunk)) {
          far.pause()
          near.once('drain', () => far.resume())
        }
      })
      for (const [from, to] of [
        [near, far],
        [far, near],
      ] as const) {
        from.on('error', () => {}).on('close', () => to.destroy())
      }
    })
  }

  static async to(url: string): Promise<CountingProxy> {
    const line = new CountingProxy(Number(new URL(url).port))
    line.server.listen(0, '127.0.0.1').unref()
    await once(line.server, 'listening')
    return line
  }

  get url(): string {
    return `http://127.0.0.1:${(this.server.address() as AddressInfo).port}`
  }
}
