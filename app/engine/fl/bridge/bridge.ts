// Keeps one FL project and one session's document in step, from FL's connection until it ends.
//
// The way of an edit: FL reports it, `Outgoing` translates its keys with `Mirror` and `KeyModel` and
// submits it; the relay orders it and sends it to everybody. There `Incoming` hands each property to
// `DocWriter`, which has `Writer` write the value into FL, or `ChannelFiles` fetch the file first.
// Channels that come, go or move take another way in both directions: `Rack` compares FL's channels
// with the session's (`Channels`) and has FL make what is missing.
import { join } from 'node:path'
import { pause, TimerScope } from '@vantoro/core'
import type { Cancel, JsonObject } from '@vantoro/core'
import type { Computer } from '../../live/index.ts'
import type { FlDoc, FlOp } from '../document.ts'
import { newFlId } from '../order-keys.ts'
import type { Change, RelayClient } from '../relay/client.ts'
import type { Batch } from '../relay/outbox.ts'
import type { FlConnection } from '../script-link.ts'
import { Channels } from './channels.ts'
import type { BridgeContext } from './context.ts'
import { DocWriter } from './doc-writer.ts'
import { ChannelFiles } from './files.ts'
import type { Unshared } from './files.ts'
import { Incoming } from './incoming.ts'
import { KeyModel } from './key-model.ts'
import type { Together } from './key-model.ts'
import { Mirror } from './mirror.ts'
import { Notices } from './notices.ts'
import type { NoticeListener } from './notices.ts'
import { Outgoing } from './outgoing.ts'
import { People } from './people.ts'
import { Rack } from './rack.ts'
import { changesBetween, sortOut } from './rejoin.ts'
import { Writer } from './writer.ts'

const ANOTHER_PROJECT = 100
const CONFIRMATION = { limitMs: 10_000, everyMs: 10 }

export interface BridgeOptions extends Together {
  computer: Pick<Computer, 'clock' | 'randomBytes' | 'tempDir'>
  samplesDir?: string | undefined
  unshared: Unshared
  log?: ((line: string) => void) | undefined
  onNotice?: NoticeListener
  /** The host's first upload was submitted. */
  onUploaded?: () => void
}

export class Bridge {
  isPaused = false
  private readonly options: BridgeOptions
  private readonly ctx: BridgeContext
  private readonly writer: Writer
  private readonly files: ChannelFiles
  private readonly rack: Rack
  private readonly incoming: Incoming
  private readonly outgoing: Outgoing
  private readonly notices: Notices
  private readonly people: People
  private readonly subscriptions: Cancel[] = []
  /** Until FL's state is read there is nothing to compare with; the first pass covers what came before. */
  private hasState = false
  private missed: { ops: FlOp[]; lostKey?: string | undefined } = { ops: [] }

  constructor(fl: FlConnection, relay: RelayClient, options: BridgeOptions) {
    const {
      computer,
      log = () => {},
      samplesDir = join(computer.tempDir, 'vantoro-fl-samples'),
    } = options
    const keys = new KeyModel(options)
    const timers = new TimerScope(computer.clock)
    const running = (): boolean => this.hasState && !this.isPaused && !timers.stopped && !fl.closed
    const channels = new Channels(relay)
    const mirror = new Mirror(keys, relay, channels)
    const ctx = { fl, relay, keys, mirror, timers, log, running }
    const writer = new Writer(ctx)
    const files = new ChannelFiles(ctx, channels, writer, samplesDir, options.unshared)
    const docWriter = new DocWriter(ctx, channels, files, writer)
    const rack = new Rack(ctx, { channels, files, docWriter }, () => newFlId(computer.randomBytes))
    this.options = options
    this.ctx = ctx
    this.writer = writer
    this.files = files
    this.rack = rack
    this.notices = new Notices(ctx, options.onNotice)
    this.people = new People(ctx)
    this.incoming = new Incoming(ctx, { channels, rack, files, writer, docWriter }, this.notices)
    this.outgoing = new Outgoing(ctx, { channels, rack, files, writer })
    rack.onAdopted = (tokens) => this.outgoing.adopted(tokens)
  }

  /** As "host" FL's project becomes the session's; as "join" the session's becomes FL's. */
  async start(mode: 'host' | 'join'): Promise<void> {
    const { fl, relay, timers } = this.ctx
    const { clock } = this.options.computer
    this.subscribe()
    await fl.read((state) => this.firstPass(mode, state))
    await this.settled()
    const limit = clock.monotonic() + CONFIRMATION.limitMs
    while (!relay.idle && !timers.stopped && clock.monotonic() < limit)
      await pause(clock, CONFIRMATION.everyMs)
  }

  async settled(): Promise<void> {
    const { writer, rack } = this
    while (writer.flushing || rack.racking) await (writer.flushing ?? rack.racking)
  }

  setTogether(switches: Together): void {
    this.ctx.keys.setTogether(switches)
  }

  stop(): void {
    this.ctx.timers.stop()
    for (const cancel of this.subscriptions.splice(0)) cancel()
  }

  private firstPass(mode: 'host' | 'join', state: JsonObject): void {
    if (this.ctx.timers.stopped || this.isPaused) return
    this.ctx.mirror.take(state)
    this.hasState = true
    if (mode === 'join') this.incoming.join()
    else {
      this.outgoing.host()
      this.options.onUploaded?.()
    }
    this.people.pushAll()
  }

  private subscribe(): void {
    const { fl, relay, mirror, log } = this.ctx
    relay.rejoin = (...args) => this.rejoined(...args)
    this.subscriptions.push(
      relay.on('change', (change) => this.remote(change)),
      relay.on('refused', (_why, id, props, by) => this.incoming.refused(id, props, by)),
      relay.on('closed', () => this.notices.connectionLost()),
      relay.on('back', () => this.back()),
      relay.on('presence', (from) => this.people.arrived(from)),
      relay.on('peers', () => this.people.pushAll()),
      fl.on('changes', (changes) => this.outgoing.person(changes)),
      fl.on('now', (values) => {
        for (const [key, value] of Object.entries(values))
          if (value !== null) mirror.local.set(key, value)
      }),
      fl.on('closed', () => log('FL Studio is gone')),
      fl.on('project', (status) => status === ANOTHER_PROJECT && this.pause()),
      fl.on('presence', (presence) => this.people.own(presence)),
    )
  }

  private remote(change: Change): void {
    if (!change.mine && !this.isPaused) this.notices.edited(change)
    this.incoming.remote(change)
  }

  private rejoined(before: FlDoc, waiting: Batch[], arrived: FlOp[]): Batch[] {
    const { relay, keys, log } = this.ctx
    const { batches, lost } = sortOut(before, relay.doc, waiting, arrived)
    const lostKeys = [...new Set(lost.flatMap(([id, prop]) => keys.keyOf(id, prop) ?? []))]
    if (lostKeys.length > 0)
      log(
        `changed by somebody else while the connection was down (theirs came first, yours was undone): ${lostKeys.join(', ')}`,
      )
    this.missed = { ops: changesBetween(before, relay.doc), lostKey: lostKeys[0] }
    return batches
  }

  /** The kept batches are in flight again by now, so the replay leaves their keys alone. */
  private back(): void {
    const { ops, lostKey } = this.missed
    this.missed = { ops: [] }
    this.incoming.remote({ ops, mine: false, from: '' })
    this.files.retry()
    this.notices.back(lostKey)
  }

  private pause(): void {
    if (this.isPaused) return
    this.isPaused = true
    this.ctx.log('FL Studio opened another project: the session is paused in it')
    this.ctx.fl.notice(
      'Another project opened: the session is paused in it (FL closed and opened again joins the session again)',
    )
  }
}
