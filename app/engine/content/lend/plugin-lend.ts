// Lending in one session: wires a `Lender` and a `Borrower` to the session's direct frames, its peers
// and its document. It works only in development builds, and only when switched on.
import { join } from 'node:path'
import { MAX_LEND_DEVICES, MAX_LEND_USES, messageOf, nodePath } from '@vantoro/core'
import type { Cancel, FileRef, LendWords, PeerInfo } from '@vantoro/core'
import { announce } from '../../capture/index.ts'
import type { Announcement } from '../../capture/index.ts'
import { fileHash } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import { releaseBuild } from '../../live/index.ts'
import { LACKING, RenderProgram } from '../../render/index.ts'
import { UNNAMED, otherPeers, pluginName, summaryOn, wordOf } from '../checks/index.ts'
import { runCheck } from '../sandbox/index.ts'
import { Borrower } from './borrower.ts'
import { LendSandbox } from './lend-sandbox.ts'
import { Lendables } from './lendables.ts'
import { Lender } from './lender/lender.ts'
import type { LendablePlugin } from './lender/types.ts'
import { decodeBody, encodeBody, parseBorrowerMsg, parseLenderMsg } from './messages.ts'
import type { LendMessage } from './messages.ts'
import type {
  BorrowablePlugin,
  LendAsk,
  LendView,
  LenderChoice,
  PluginLendHooks,
  PluginLendOptions,
  PluginLendParts,
} from './options.ts'
import { sandboxedHosts } from './sandboxed-hosts.ts'

type Context = Pick<
  SyncContext,
  'computer' | 'clock' | 'client' | 'submit' | 'log' | 'ids' | 'folder'
>

export class PluginLend {
  readonly isEnabled: boolean
  readonly lender: Lender
  readonly borrower: Borrower
  readonly sandbox: LendSandbox

  private readonly ctx: Context
  private readonly parts: PluginLendParts
  private readonly hooks: PluginLendHooks
  private readonly program: RenderProgram
  private readonly lendables: Lendables
  private on = false
  private stopped = false
  private wasOffline = false
  private asks: LendAsk[] = []
  /** The names of the last peer list, by client id. */
  private peersSeen = new Map<string, string>()
  private presenceKey = ''
  private canSaid = ''

  constructor(
    ctx: Context,
    parts: PluginLendParts,
    hooks: PluginLendHooks,
    options: PluginLendOptions = {},
  ) {
    const { computer, clock, client, log } = ctx
    const program = (this.program = new RenderProgram(computer))
    const {
      enabled = false,
      tool: find = () => program.renderTool(),
      sandbox,
      host,
      ...settings
    } = options
    const tool = () => program.toolWith(program.toolWith(find(), 'serve'), 'sandbox')
    const dir = join(parts.dir, 'lend')
    this.ctx = ctx
    this.parts = parts
    this.hooks = hooks
    this.isEnabled = enabled && !releaseBuild()
    this.lendables = new Lendables(ctx, parts, dir, tool)
    this.sandbox =
      sandbox ??
      new LendSandbox({
        computer,
        tool,
        dir,
        log,
        run: (...run) => runCheck(...run, program),
        foreignLines: async () => parts.content.sandbox?.shared() ?? [],
      })
    const send = this.send.bind(this)
    this.lender = new Lender({
      ...settings,
      ...(host ? { host } : sandboxedHosts(computer, this.sandbox, tool)),
      send,
      buffered: () => client.buffered,
      plugin: (dev) => this.pluginToOpen(dev),
      peer: (id) => this.peer(id),
      on: () => this.on,
      ask: (from, dev) => this.asked(from, dev),
      share: (dev, path) => this.share(dev, path),
      changed: () => this.publish(),
      dir,
      userName: computer.env.USERNAME || computer.env.USER,
      log,
      clock,
      pid: computer.pid,
    })
    this.borrower = new Borrower({
      send,
      submitState: (...state) => this.submitState(...state),
      peerName: (id) => this.peer(id)?.name,
      view: (event) => hooks.view(event),
      changed: () => hooks.changed(),
      log,
      clock,
      random: computer.random,
    })
  }

  attach(): Cancel {
    if (!this.isEnabled) return () => {}
    const { client } = this.ctx
    const subscriptions = [
      client.on('direct', (from, body) => this.onDirect(from, body)),
      client.on('peers', (peers) => this.onPeers(peers)),
      client.on('change', () => this.onDocChange()),
      client.on('status', (status) => (this.wasOffline ||= status === 'offline')),
      client.on('synced', () => this.onSynced()),
    ]
    this.onPeers(client.peers)
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe()
      void this.stop()
    }
  }

  async stop(): Promise<void> {
    this.stopped = true
    await Promise.all([this.borrower.stop(), this.lender.stop(), this.program.stop()])
  }

  words(): LendWords | undefined {
    if (!this.isEnabled) return undefined
    const can = this.lendableIds().slice(0, MAX_LEND_DEVICES)
    const use = this.lender.uses().slice(0, MAX_LEND_USES)
    const words: LendWords = {
      ...(this.on && { on: true }),
      ...(can.length > 0 && { can }),
      ...(use.length > 0 && { use }),
    }
    return Object.keys(words).length > 0 ? words : undefined
  }

  view(): LendView {
    const { client } = this.ctx
    const offered = client.peers.flatMap(({ focus }) => focus?.lend?.can ?? [])
    const devices = new Set([
      ...offered.filter((dev) => client.doc.has(dev) && this.borrowable(dev)),
      ...this.borrower.list().map(({ dev }) => dev),
    ])
    return {
      on: this.on,
      canLend: this.isEnabled && this.lendables.canLend,
      lending: this.lender.view(),
      asks: this.asks.map((ask) => ({ ...ask })),
      plugins: Array.from(devices, (dev) => this.viewOf(dev)),
    }
  }

  /** What this computer can render, or what it lacks, has changed. */
  touched(): void {
    if (this.isEnabled) this.hooks.changed()
  }

  // ---- lending ----

  setOn(on: boolean): void {
    if (!this.isEnabled || on === this.on) return
    this.on = on
    if (on) this.asks = []
    else this.lender.stopAll()
    this.publish()
  }

  decline(from: string, deviceId: string): void {
    if (!this.isEnabled) return
    this.asks = this.asks.filter((ask) => ask.from !== from || ask.deviceId !== deviceId)
    this.lender.refuseAsk(from, deviceId)
    this.hooks.changed()
  }

  lendableIds(): string[] {
    return this.lendables.ids()
  }

  lendable(dev: string): Promise<LendablePlugin | undefined> {
    return this.lendables.lendable(dev)
  }

  // ---- borrowing ----

  /** Those whose copy plays the same first, then the sound's author, then whoever joined earlier. */
  lendersOf(dev: string): LenderChoice[] {
    const { client } = this.ctx
    const author = summaryOn({ pcontent: client.doc.get(dev)?.props.pcontent })?.name
    const rank = (peer: PeerInfo): number =>
      wordOf(peer, dev)?.[1] === 'same' ? 0 : peer.name === author ? 1 : 2
    return otherPeers(client)
      .filter(({ role, focus }) => role !== 'viewer' && focus?.lend?.can?.includes(dev))
      .sort((a, b) => rank(a) - rank(b) || a.joinedAt - b.joinedAt)
      .map(({ clientId, name, focus }) => ({ id: clientId, name, on: focus?.lend?.on === true }))
  }

  borrowable(dev: string): boolean {
    const { render, content } = this.parts
    if (!this.isEnabled) return false
    return render.words()?.need?.includes(dev) || LACKING.has(content.statusOf(dev) ?? '')
  }

  /** Answers why nothing can be opened, if so. */
  open(dev: string, lender?: string): string | null {
    if (!this.isEnabled) return 'lending is switched off here'
    const lenders = this.lendersOf(dev)
    const chosen = lenders.find(({ id }) => id === lender) ?? lenders[0]
    if (!chosen) return 'nobody in the session can lend this plug-in now'
    if (chosen.on) this.borrower.open(dev, chosen.id)
    else this.borrower.ask(dev, chosen.id)
    return null
  }

  close(dev: string): void {
    this.borrower.close(dev)
  }

  input(dev: string, events: readonly unknown[]): void {
    this.borrower.input(dev, events)
  }

  notes(dev: string, events: readonly unknown[]): void {
    this.borrower.notes(dev, events)
  }

  play(dev: string, on: boolean, output?: string): void {
    this.borrower.play(dev, on, output)
  }

  /** Whether the document holds the state afterwards: it takes shorter ids and signatures than a message. */
  submitState(dev: string, ref: FileRef, id: string, sig: string): boolean {
    const { client, submit } = this.ctx
    if (client.role === 'viewer' || client.doc.get(dev)?.type !== 'device') return false
    const isThere = (): boolean => fileHash(client.doc.get(dev)?.props.pluginState) === ref.sha256
    if (isThere()) return true
    const props = { pluginState: ref, pluginId: id, pluginSig: sig }
    // The person's own, also while Live's echoes are held back because the session is being written there.
    submit({ op: 'set', id: dev, props }, 'edit', [], true)
    this.hooks.submitted?.(dev)
    return isThere()
  }

  // ---- the session ----

  private onDirect(from: string, body: Uint8Array): void {
    const decoded = decodeBody(body)
    if (!decoded) return
    const request = parseBorrowerMsg(decoded.head)
    if (request && (request.k === 'ping' || this.ctx.client.doc.has(request.dev)))
      this.lender.onMessage(from, request)
    const answer = parseLenderMsg(decoded.head)
    if (answer) this.borrower.onMessage(from, answer, decoded.payload)
  }

  private onDocChange(): void {
    this.lendables.follow(this.lender)
    const can = this.lendableIds().join()
    if (can === this.canSaid) return
    this.canSaid = can
    this.publish()
  }

  private onPeers(peers: readonly PeerInfo[]): void {
    const before = this.peersSeen
    this.peersSeen = new Map(peers.map(({ clientId, name }) => [clientId, name]))
    for (const [id, name] of before) {
      if (this.peersSeen.has(id)) continue
      this.lender.peerLeft(id)
      this.borrower.peerLeft(id, name)
      this.asks = this.asks.filter(({ from }) => from !== id)
    }
    for (const { dev, lender, state } of this.borrower.list()) {
      if (state === 'asked' && this.peer(lender)?.focus?.lend?.on) this.borrower.open(dev, lender)
    }
    const key = JSON.stringify(
      peers.map(({ clientId, focus }) => [clientId, focus?.lend, focus?.content]),
    )
    if (key === this.presenceKey) return
    this.presenceKey = key
    this.hooks.changed()
  }

  /** For the others this peer had left: they ended their side of every borrow, and couldn't say so. */
  private onSynced(): void {
    if (!this.wasOffline) return
    this.wasOffline = false
    this.lender.stopAll('left', 'the lender left the session')
    for (const { dev, lender, state } of this.borrower.list()) {
      if (state === 'opening' || state === 'open') this.borrower.open(dev, lender)
    }
  }

  private asked(from: string, deviceId: string): void {
    const { client, clock } = this.ctx
    const [peer, node] = [this.peer(from), client.doc.get(deviceId)]
    const waits = this.asks.some((ask) => ask.from === from && ask.deviceId === deviceId)
    if (!peer || !node || waits) return
    const [where, plugin] = [nodePath(client.doc, deviceId), pluginName(node) || UNNAMED]
    const ask = { from, name: peer.name, deviceId, where, plugin, at: clock.now() }
    this.asks.push(ask)
    this.hooks.ask(ask)
    this.hooks.changed()
  }

  private async pluginToOpen(dev: string): Promise<LendablePlugin | undefined> {
    const plugin = await this.lendable(dev)
    if (!plugin?.state) return plugin
    // Only a device that is lent already follows the document.
    const { sha } = plugin.state
    if (fileHash(this.ctx.client.doc.get(dev)?.props.pluginState) !== sha)
      return this.pluginToOpen(dev)
    if (!this.lender.devices().includes(dev)) this.lendables.opensWith(dev, sha)
    return plugin
  }

  private viewOf(deviceId: string): BorrowablePlugin {
    const { doc } = this.ctx.client
    const [node, borrow] = [doc.get(deviceId), this.borrower.get(deviceId)]
    const lenderName = (borrow && this.peer(borrow.lender)?.name) ?? 'the lender'
    return {
      deviceId,
      where: node ? nodePath(doc, deviceId) : 'a plug-in',
      plugin: node ? pluginName(node) || UNNAMED : 'plug-in',
      lenders: this.lendersOf(deviceId),
      ...(borrow && { borrow: { ...borrow, lenderName } }),
    }
  }

  private send(to: string, head: LendMessage, payload?: Uint8Array): boolean {
    try {
      return this.ctx.client.sendDirect(to, encodeBody(head, payload))
    } catch (error) {
      this.ctx.log.warn("a lend message couldn't be sent", { error: messageOf(error) })
      return false
    }
  }

  private share(dev: string, path: string): Announcement {
    const { ctx, parts } = this
    if (!parts.files) throw new Error('files are not shared in this session')
    const about = { kind: 'sound', liveId: ctx.ids.toLive(dev) } as const
    const { announced, done } = announce(parts.files, path, () => true, ctx.folder, about)
    // The app's end would cut the upload short, and the others would wait for the file.
    return { announced: this.stopped ? done.then(() => announced) : announced, done }
  }

  private publish(): void {
    this.hooks.advertise()
    this.hooks.changed()
  }

  private peer(id: string): PeerInfo | undefined {
    return this.ctx.client.peers.find(({ clientId }) => clientId === id)
  }
}
