// A machine on the simulated network: its address, its two links, and who listens on its ports.
import type { Duplex } from 'node:stream'
import type { Clock } from '@vantoro/core'
import { Link } from './link.ts'
import { SimSocket, systemError } from './socket.ts'

const LOOPBACK = new Set(['127.0.0.1', 'localhost', '::1', '[::1]'])
const FIRST_FREE_PORT = 50_000

interface Listener {
  accept: (socket: Duplex) => void
  loopbackOnly: boolean
  sockets: Set<Duplex>
}

export class Host {
  readonly name: string
  address: string
  /** Its line to the other machines. */
  readonly network: Link
  /** Between programs on this machine: the engine and Live, or the engine and the relay it hosts. */
  readonly loopback: Link
  private readonly clock: Clock
  private readonly hosts: Host[]
  private readonly listeners = new Map<number, Listener>()

  /** Joins `hosts`, the machines that can reach each other. */
  constructor(name: string, seed: number, clock: Clock, hosts: Host[]) {
    this.name = name
    this.clock = clock
    this.hosts = hosts
    this.address = `192.168.7.${10 + hosts.push(this)}`
    this.network = new Link(`${seed} ${name}`, [5, 40])
    this.loopback = new Link(`${seed} ${name} loopback`, [1, 15])
  }

  /** Port 0 takes a free one. Closing also ends the port's connections. */
  listen(
    { host, port }: { host: string; port: number },
    accept: (socket: Duplex) => void,
  ): { port: number; close: () => void } {
    if (this.listeners.has(port)) throw systemError('EADDRINUSE', 'listen')
    if (port === 0) for (port = FIRST_FREE_PORT; this.listeners.has(port);) port++
    const listener: Listener = { accept, loopbackOnly: LOOPBACK.has(host), sockets: new Set() }
    this.listeners.set(port, listener)
    const close = (): void => {
      if (this.listeners.get(port) === listener) this.listeners.delete(port)
      for (const socket of listener.sockets) socket.destroy()
    }
    return { port, close }
  }

  connect(host: string, port: number): Duplex {
    const target = LOOPBACK.has(host)
      ? this
      : this.hosts.find(({ name, address }) => host === name || host === address)
    if (target !== this && this.network.state === 'down') return this.failing('ENETUNREACH')
    if (!target) return this.failing('ENOTFOUND')
    if (target !== this && target.network.state === 'down') return this.failing('EHOSTUNREACH')
    const links = target === this ? [this.loopback] : [this.network, target.network]
    return SimSocket.connect(this.clock, links, (socket) => {
      const listener = target.listeners.get(port)
      const reached = listener && (!listener.loopbackOnly || LOOPBACK.has(host))
      if (!reached || links[0]!.state === 'down') return false
      socket.remoteAddress = LOOPBACK.has(host) ? '127.0.0.1' : this.address
      listener.sockets.add(socket)
      socket.once('close', () => listener.sockets.delete(socket))
      listener.accept(socket)
      return true
    })
  }

  private failing(code: string): Duplex {
    const socket = SimSocket.connect(this.clock, [], () => {
      socket.destroy(systemError(code, 'connect'))
      return false
    })
    return socket
  }
}
