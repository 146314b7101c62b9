// An app as simple as can be, for tests of this Live: it connects as the protocol says, keeps every
// message, and mirrors the Set from what it is told and nothing else.
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { connect, type Socket } from 'node:net'
import type { Point } from '@vantoro/core'
import type { Live } from '../live.ts'
import type { NodeChange, SetChanges } from '../set/pending-changes.ts'
import type { Props } from '../set/objects.ts'

export type Message = Record<string, any>

interface Waiting {
  fits: (message: Message) => boolean
  found: (message: Message) => void
}

export class TestApp {
  readonly heard: Message[] = []
  readonly nodes = new Map<string, NodeChange>()
  orders: Record<string, string[]> = {}
  /** Automation that isn't in the tree, by owner and target. */
  readonly lanes = new Map<string, { ver: number; points: Point[]; loop: number[] | null }>()
  private readonly socket: Socket
  private waiting: Waiting[] = []
  private rest = ''
  private rid = 0

  private constructor(socket: Socket) {
    this.socket = socket
    socket.setEncoding('utf8')
    socket.on('error', () => {})
    socket.on('data', (chunk: string) => {
      const lines = (this.rest + chunk).split('\n')
      this.rest = lines.pop()!
      for (const line of lines) this.hear(JSON.parse(line) as Message)
    })
  }

  /** Connects without sending hello. */
  static async dial({ endpoint }: Live): Promise<TestApp> {
    const socket = connect(endpoint.port, '127.0.0.1')
    await once(socket, 'connect')
    return new TestApp(socket)
  }

  /** Connects, is welcomed, and has the whole Set in its mirror. */
  static async join(live: Live, hello: Message = {}): Promise<TestApp> {
    const app = await TestApp.dial(live)
    app.send({ t: 'hello', token: live.endpoint.token, agent: 'test', ...hello })
    await app.next((message) => message.t === 'welcome')
    await app.look()
    return app
  }

  get closed(): Promise<unknown> {
    return this.socket.closed ? Promise.resolve() : once(this.socket, 'close')
  }

  close(): void {
    this.socket.destroy()
  }

  send(message: Message): void {
    this.socket.write(JSON.stringify(message) + '\n')
  }

  next(fits: (message: Message) => boolean): Promise<Message> {
    return new Promise((found) => this.waiting.push({ fits, found }))
  }

  request(message: Message): Promise<Message> {
    const rid = ++this.rid
    const answer = this.next((heard) => heard.rid === rid)
    this.send({ ...message, rid })
    return answer
  }

  async look(): Promise<void> {
    const { nodes, orders } = await this.request({ t: 'snapshot' })
    this.nodes.clear()
    for (const node of nodes as NodeChange[]) this.nodes.set(node.id, node)
    this.orders = orders as Record<string, string[]>
  }

  /** Waits for everything that Live has sent so far; returns the last push. */
  async listen(): Promise<Message> {
    await this.request({ t: 'ping' })
    return this.heard.findLast((message) => message.rid === undefined)!
  }

  /** Until this object has this key in the mirror. */
  async knows(id: string, key: string): Promise<void> {
    while (this.nodes.get(id)?.props[key] === undefined) await this.next(({ t }) => t === 'changes')
  }

  /** The next batch that reports this key of this object. */
  async hears(id: string, key: string): Promise<void> {
    const tells = ({ t, upserts }: Message): boolean =>
      t === 'changes' &&
      (upserts as NodeChange[]).some((node) => node.id === id && key in node.props)
    await this.next(tells)
  }

  /** Has commands carried out; returns their results. */
  async apply(...cmds: Message[]): Promise<Message[]> {
    return (await this.request({ t: 'apply', cmds })).results as Message[]
  }

  props(id: string): Props {
    const node = this.nodes.get(id)
    if (!node) throw new Error(`the app knows no ${id}`)
    return node.props
  }

  of(parent: string, type: string): NodeChange[] {
    return [...this.nodes.values()].filter((node) => node.parent === parent && node.type === type)
  }

  private hear(message: Message): void {
    this.heard.push(message)
    if (message.t === 'changes') this.take(message as unknown as SetChanges)
    if (message.t === 'lanes') for (const item of message.items as Message[]) this.follow(item)
    if (message.state) this.take(message.state as SetChanges)
    const waiting = this.waiting.find(({ fits }) => fits(message))
    this.waiting = this.waiting.filter((one) => one !== waiting)
    waiting?.found(message)
  }

  private take({ upserts, deletes, orders }: SetChanges): void {
    for (const id of deletes) this.drop(id)
    for (const node of upserts) {
      const known = this.nodes.get(node.id)
      const { new: _, ...rest } = node
      this.nodes.set(node.id, known ? { ...rest, props: { ...known.props, ...node.props } } : rest)
    }
    for (const [key, list] of Object.entries(orders)) this.orders[key] = list
  }

  /** Each change of a lane starts from the version that was reported last. */
  private follow({
    k,
    parent,
    target,
    api,
    ver0,
    ver,
    i0,
    del,
    points,
    total,
    loop,
  }: Message): void {
    const name = `${parent} ${target}`
    const lane = this.lanes.get(name)
    if (k === 'full' && !api) this.lanes.set(name, { ver, points, loop: null })
    if (k === 'gone') this.lanes.delete(name)
    if (!lane || (k !== 'splice' && k !== 'loop')) return
    assert.equal(lane.ver, ver0, name)
    lane.ver = ver
    if (k === 'loop') lane.loop = loop
    else lane.points = lane.points.toSpliced(i0, del, ...points)
    if (k === 'splice') assert.equal(lane.points.length, total)
  }

  /** With an object goes what lies in it, a return's sends, and the clips in a scene's slots. */
  private drop(id: string): void {
    if (!this.nodes.delete(id)) return
    delete this.orders[`devices:${id}`]
    delete this.orders[`takes:${id}`]
    for (const { id: other, parent, props } of this.nodes.values()) {
      if (parent === id || (props.scene === id && props.view === 'session')) this.drop(other)
      for (const key of ['send:', 'sendOn:', 'ov:send:']) delete props[key + id]
    }
  }
}
