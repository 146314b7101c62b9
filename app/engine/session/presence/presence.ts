// What this peer does with the others' presence: it learns the shared switches, follows their playback
// and draws them in Live. The person's own flips of a switch start here too.
import { SONG_ID } from '@vantoro/core'
import type { PeerInfo, SyncStatus, SyncSwitchName } from '@vantoro/core'
import type { Capture } from '../../capture/index.ts'
import { SWITCH_NODES } from '../../context/index.ts'
import type { SwitchChange, SwitchesView, SyncContext } from '../../context/index.ts'
import type { Reconciler } from '../../reconcile/index.ts'
import { DrawnPeers } from './drawn-peers.ts'
import type { DrawnPeersOptions } from './drawn-peers.ts'
import { TransportFollower } from './transport-follower.ts'
import type { OwnMoves } from './transport-follower.ts'

export interface SwitchFlip {
  name: SyncSwitchName
  on: boolean
  by?: string
  mine: boolean
}

export interface PresenceDeps {
  capture: OwnMoves & Pick<Capture, 'align' | 'advertise'>
  reconciler: Pick<Reconciler, 'markDirty' | 'soon'>
  /** Runs submits as the app's own. */
  asOwn(run: () => void): void
  switched(view: SwitchesView, flips: SwitchFlip[]): void
}

export class Presence {
  private readonly ctx: SyncContext
  private readonly deps: PresenceDeps
  private readonly follower: TransportFollower
  private readonly drawn: DrawnPeers

  constructor(ctx: SyncContext, deps: PresenceDeps, options: DrawnPeersOptions) {
    this.ctx = ctx
    this.deps = deps
    this.follower = new TransportFollower(ctx, deps.capture)
    this.drawn = new DrawnPeers(ctx, options)
  }

  onPeers(peers: readonly PeerInfo[]): void {
    const changed = this.ctx.switches.learn(peers)
    if (changed.length > 0) this.switchesChanged(changed, false)
    this.follower.onPeers(peers)
    this.drawn.send(peers)
  }

  onStatus(status: SyncStatus): void {
    if (status === 'synced') return this.drawn.cancelClear()
    this.follower.onPeers([])
    this.drawn.clearSoon()
  }

  /** Live reported the person's focus, which lists their starts and launches. */
  onOwnFocus(): void {
    this.follower.onOwnMoves()
  }

  paired(): void {
    this.drawn.sendAgain()
  }

  /** False for a viewer. */
  setSwitch(name: SyncSwitchName, on: boolean, by?: string): boolean {
    const { client, switches, status } = this.ctx
    if (client.role === 'viewer') return false
    if (switches.on(name) === on) return true
    switches.flip(name, on, by)
    // Everyone starts from the values of the person who turned it on.
    if (on && status.ready) this.deps.asOwn(() => this.deps.capture.align(name))
    this.switchesChanged([{ name, was: !on }], true)
    return true
  }

  stop(): void {
    this.follower.stop()
    this.drawn.stop()
  }

  private switchesChanged(changed: readonly SwitchChange[], mine: boolean): void {
    const view = this.ctx.switches.view()
    const flips = changed
      .filter(({ name, was }) => view[name].on !== was)
      .map(({ name }) => ({ name, ...view[name], mine }))
    for (const { name, on } of flips) if (on) this.writeKeysOf(name)
    this.deps.switched(view, flips)
    this.deps.capture.advertise()
  }

  private writeKeysOf(name: SyncSwitchName): void {
    const { reconciler } = this.deps
    for (const type of SWITCH_NODES[name]) {
      if (type === 'song') reconciler.markDirty(SONG_ID)
      else
        for (const { id } of this.ctx.client.doc.children(SONG_ID, type)) reconciler.markDirty(id)
    }
    reconciler.soon(0)
  }
}
