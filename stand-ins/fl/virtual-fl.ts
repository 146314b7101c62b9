// Plays FL Studio with Vantoro's script in it. The levers are what a person does in FL.
import { connect } from 'node:net'
import type { Socket } from 'node:net'
import { createInterface } from 'node:readline'
import { Emitter } from '@vantoro/core'
import type { Json, JsonObject } from '@vantoro/core'
import { Project } from './project.ts'

/**
 * Speaks the script's side of a connection that carries one JSON message per line. `open` connects
 * and introduces itself, then `serve` handles each request that arrives. Requests and levers both
 * change `project` inside `changedBy`, which finds the keys to report: a lever sends them as
 * `changes`, while a write or rack request is answered by a `done` with its `id`. Public fields
 * such as `lockedKeys` or `crashesAt`, set beforehand, make requests fail in chosen ways.
 */
type RackRequest = {
  del: string[]
  add: { ref: string; plugin: string; kind: number; target?: Json[][] }[]
  order: string[]
}
type Request =
  | { t: 'read' | 'statetest' | 'hover' }
  | { t: 'write'; id: number; s: JsonObject; expect?: JsonObject }
  | ({ t: 'rack'; id: number } & RackRequest)
  | { t: 'ping'; n: number }
  | { t: 'others'; heads: JsonObject[] }
  | { t: 'people'; people: JsonObject[] }
  | { t: 'notice'; text: string }

export class VirtualFl extends Emitter<{ request: [kind: Request['t']] }> {
  project: Project
  readonly notices: string[] = []
  people: JsonObject[] = []
  heads: JsonObject[] = []
  /** How many writes and rack requests came. */
  writes = 0
  readonly missingPlugins = new Set<string>()
  /** By plug-in, the one that FL makes in its place. */
  readonly substitutes = new Map<string, string>()
  /** Writes of these keys fail. */
  readonly lockedKeys = new Set<string>()
  /** Why the native module does not reach FL's insides. */
  internalsOff: string | undefined
  /** The script fails on a rack request, and answers with this reason alone. */
  rackFailure: string | undefined
  /** Of a build that neither makes nor deletes channels for the script. */
  keepsChannels = false
  /** While set, making channels takes that long. */
  makingWaitsFor: Promise<void> | undefined
  /** FL quits instead of answering a request of this kind. */
  crashesAt: Request['t'] | undefined
  private readonly name: string
  private socket: Socket | undefined

  /** The name, of letters only, is the project's title and begins its channels' tokens. */
  constructor(name: string) {
    super()
    this.name = name
    this.project = new Project(name)
  }

  open(port = 47380): void {
    // Kept in a constant too, so that the listener below can tell whether its connection is still
    // the current one.
    const socket = (this.socket = connect({ port, host: '127.0.0.1', noDelay: true }))
    // Lines of a connection that has been closed or replaced are dropped, so they can't change the
    // project. The empty error listener keeps a failed connection from being thrown.
    createInterface({ input: socket })
      .on('line', (line) => this.socket === socket && this.serve(JSON.parse(line) as Request))
      .on('error', () => {})
    // Written before the connection stands: Node holds the data back until then, and keeps the
    // order.
    this.send({
      t: 'hello',
      fl: 'Producer Edition v26.1.7 [build 5654]',
      api: 40,
      script: '1',
      title: this.name,
    })
    this.send({ t: 'internals', on: !this.internalsOff, why: this.internalsOff ?? '', gen: 1 })
  }

  close(): void {
    // The listener is there for an error that still comes while the socket is being closed.
    this.socket?.on('error', () => {}).destroy()
    // Without a socket `send` does nothing, so levers still change the project while it is closed,
    // but nobody is told.
    this.socket = undefined
  }

  get(key: string): Json | undefined {
    return this.project.keys.get(key)
  }

  /** Each channel's value of the property, in the rack's order. */
  channels(prop = 'name'): (Json | undefined)[] {
    return this.project.rack.map((token) => this.get(`ch.${token}.${prop}`))
  }

  /**
   * The reason for a refused write is dropped; the `changes` message is then empty.
   */
  set(key: string, value: Json): void {
    this.edit(() => this.project.write(key, value))
  }

  addChannel(name: string, plugin = 'Sampler', kind = 0): string {
    this.edit(() => this.project.addChannel(name, plugin, kind))
    // New channels go to the end of the rack, so the last token is the new one.
    return this.project.rack.at(-1)!
  }

  deleteChannel(token: string): void {
    this.edit(() => this.project.deleteChannel(token))
  }

  deletePattern(number: number): void {
    const { keys } = this.project
    // The dot after the number matters: pattern 1 must not take the keys of pattern 12 with it.
    const isOfPattern = RegExp(`^(pat|nt|pe)\\.${number}\\.`)
    this.edit(() => {
      for (const key of keys.keys()) if (isOfPattern.test(key)) keys.delete(key)
    })
  }

  /**
   * The index counts in the rack without the moved channel: in A, B, C, moving A to 1 gives B, A,
   * C.
   */
  moveChannel(token: string, index: number): void {
    this.edit(
      () =>
        (this.project.rack = this.project.rack
          .filter((other) => other !== token)
          .toSpliced(index, 0, token)),
    )
  }

  select(chtok: string): void {
    this.send({ t: 'presence', p: { playing: false, pos: 0, speed: 1, arr: 0, chtok } })
  }

  openProject(title: string): void {
    // Has to be read before the project is replaced.
    const gone = Object.fromEntries(this.project.keys.keys().map((key) => [key, null]))
    // The other prefix keeps the first project's tokens apart from the new ones: `Demo1` and
    // `DemoNew1`.
    this.project = new Project(`${this.name}New`)
    this.send({ t: 'project', status: 100 })
    this.send({ t: 'title', title })
    // The new values come second and win over the nulls. A key of both projects, such as `tempo`,
    // gets its new value, and only those that are really gone stay null.
    this.send({ t: 'changes', s: { ...gone, ...Object.fromEntries(this.project.keys) } })
  }

  private edit(change: () => void): void {
    this.send({ t: 'changes', s: this.project.changedBy(change) })
  }

  private send(message: JsonObject): void {
    // JSON escapes line breaks inside texts, so the one added here is the only one and ends the
    // message.
    this.socket?.write(`${JSON.stringify(message)}\n`)
  }

  private serve(request: Request): void {
    // Nothing is answered, and `request` isn't emitted either.
    if (request.t === this.crashesAt) return this.close()
    if (request.t === 'read') this.send({ t: 'state', s: Object.fromEntries(this.project.keys) })
    else if (request.t === 'write')
      this.send({ t: 'done', id: request.id, ...this.write(request.s, request.expect) })
    else if (request.t === 'rack') void this.answerRack(request)
    else if (request.t === 'ping') this.send({ t: 'pong', n: request.n, idle: [0, 0, 0] })
    else if (request.t === 'statetest') this.send({ t: 'statetest', r: null })
    else if (request.t === 'others') this.heads = request.heads
    else if (request.t === 'people') this.people = request.people
    else if (request.t === 'notice') this.notices.push(request.text)
    // Comes after the request was handled, except for a rack: `answerRack` waits at least one
    // turn, so its `done` is still to come.
    this.emit('request', request.t)
  }

  private write(values: JsonObject, expect: JsonObject | undefined): JsonObject {
    const answer = { s: {} as JsonObject, errors: {} as JsonObject }
    this.writes++
    const changed = this.project.changedBy(() => {
      for (const [key, value] of Object.entries(values)) {
        // A locked key is refused before the project is touched. Each key is handled by itself, so
        // one failure doesn't stop the others.
        const error = this.lockedKeys.has(key) ? 'locked' : this.project.write(key, value, expect)
        if (error) answer.errors[key] = error
        else answer.s[key] = this.get(key) ?? null
      }
    })
    // What changed without being asked for, sent ahead of the `done`. Writing a new plug-in to
    // `mx.1.fx2` reports `mx.1.fx2p0` and `mx.1.fx2p1` here.
    const others = Object.entries(changed).filter(([key]) => !(key in values))
    if (others.length > 0) this.send({ t: 'now', s: Object.fromEntries(others) })
    return answer
  }

  private async answerRack(request: { id: number } & RackRequest): Promise<void> {
    // Other requests are served during the wait, and the rack is then made from the project as it
    // is afterwards.
    await this.makingWaitsFor
    this.send({ t: 'done', id: request.id, ...this.makeRack(request) })
  }

  private makeRack({ del, add, order }: RackRequest): JsonObject {
    // One reason under `*` stands for the whole request. Nothing has changed, and it isn't counted
    // in `writes`.
    if (this.rackFailure) return { errors: { '*': this.rackFailure } }
    const { project } = this
    const added: Record<string, string> = {}
    const errors: JsonObject = {}
    // A ref is known once its channel is made, so a target can name its own channel or an earlier
    // one of `add`. Other names and numbers stay as they are.
    const resolved = (name: Json): Json => (typeof name === 'string' ? (added[name] ?? name) : name)
    this.writes++
    // Counts as a write but leaves the rack alone: each channel to add gets an error, while
    // deletions and the order are passed over.
    if (this.keepsChannels) {
      const refused = add.map(({ ref }) => [ref, 'not in this FL Studio'])
      return { s: {}, rack: project.rack, added, errors: Object.fromEntries(refused) }
    }
    // All three steps are in one comparison, so `s` has their joint result. Ordering comes last
    // because it needs the tokens of the new channels.
    const s = project.changedBy(() => {
      for (const token of del) project.deleteChannel(token)
      for (const { ref, plugin, kind, target } of add) {
        // Costs only this channel. Its ref gets no token, so the filter below drops it from the
        // order.
        if (this.missingPlugins.has(plugin)) errors[ref] = `${plugin} is not installed`
        else added[ref] = project.addChannel(plugin, this.substitutes.get(plugin) ?? plugin, kind)
        if (target && added[ref])
          project.write(
            `ch.${added[ref]}.target`,
            target.map((end) => end.map(resolved)),
          )
      }
      // Refs become tokens, and names that aren't in the rack, such as those of deleted channels,
      // fall out.
      const ordered = order
        .map((name) => added[name] ?? name)
        .filter((token) => project.rack.includes(token))
      // Channels that the order doesn't name follow at the end in their present order, and the set
      // drops repeats: a rack of A, B, C with the order C becomes C, A, B.
      project.rack = [...new Set([...ordered, ...project.rack])]
    })
    // The rack was set to a new array above, so `s` has the `rack` key even when the order stayed
    // the same.
    return { s, rack: project.rack, added, errors }
  }
}
