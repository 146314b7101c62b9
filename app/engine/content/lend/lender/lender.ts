// The side that runs a plug-in for a collaborator: it takes the borrowers' messages, decides who may
// open what, and owns the lent plug-ins.
import { TimerScope, TokenBucket, pause } from '@vantoro/core'
import type { LendState } from '../lend-sandbox.ts'
import { LONGEST } from '../messages.ts'
import type { BorrowId, BorrowerMessage, ClosingCode, LenderBody } from '../messages.ts'
import { FRAME_DECODES } from '../picture-coding.ts'
import type { FrameCodec } from '../picture-coding.ts'
import { LentPlugin, lendableNow } from './lent-plugin.ts'
import { LENDER_SETTINGS, shortSha } from './types.ts'
import type { LendScope, LendablePlugin, LenderDeps } from './types.ts'

/** The plug-ins that may be driven here at once. */
const PER_BORROWER = 2
/**
 * Only driven plug-ins count towards the two limits; one that is merely kept warm takes no place.
 */
const IN_ALL = 4
/** The messages that one peer may send. */
const PER_SECOND = 240
/**
 * A quiet peer may send two seconds' worth at once.
 */
const BURST = 480
/**
 * Counted from the peer's previous ask for the device, whether or not that one reached the person.
 */
const ASK_GAP_MS = 30_000
const LAST_READS_MS = 2500

type Refusal = Omit<Extract<LenderBody, { k: 'refused' }>, 'k'>

const REFUSALS = {
  off: { code: 'off', why: "they haven't said yes to lending their plug-ins" },
  viewer: { code: 'viewer', why: "a viewer of the session can't use a lent plug-in" },
  codec: { code: 'cant', why: "your Vantoro can't show its pictures: update it" },
  plugin: { code: 'cant', why: "the plug-in can't be lent from here now" },
  limit: { code: 'limit', why: 'too many of their plug-ins are lent now' },
  declined: { code: 'declined', why: 'they said no' },
} satisfies Record<string, Refusal>

export interface LendUse {
  deviceId: string
  where: string
  plugin: string
  /** The driver's name. */
  by: string
  byId: string
}

/** What is remembered of one peer; the maps are by device. */
interface Requests {
  readonly bucket: TokenBucket
  /**
   * The number is that of the latest ask, so a refusal answers the request that the peer still
   * waits for.
   */
  readonly asks: Map<string, { at: number; n: number }>
  /** The borrow number of each open that is still being decided. */
  readonly opens: Map<string, number>
}

/**
 * Messages enter at onMessage(), which answers pings and asks itself, lets open() decide who gets
 * a plug-in, and passes the rest to the lent plug-in if the sender drives it. A device stays in
 * "lent" while it is driven or kept warm. close() moves it to "ending" until its program has
 * ended, so the same device can be lent again before that.
 */
export class Lender {
  private readonly deps: LendScope['deps']
  private readonly timers: TimerScope
  private readonly lent = new Map<string, LentPlugin>()
  private readonly ending = new Map<string, Promise<void>>()
  private readonly peers = new Map<string, Requests>()
  private stopped = false

  constructor(deps: LenderDeps) {
    this.timers = new TimerScope(deps.clock)
    // The caller's values win over the settings. The clock is replaced by the scope, so the timers
    // of the lent plug-ins belong to this lender too.
    this.deps = { ...LENDER_SETTINGS, ...deps, clock: this.timers }
  }

  onMessage(from: string, message: BorrowerMessage): void {
    if (this.stopped) return
    const requests = this.requestsOf(from)
    // Each message costs a token, pings included, and one without a token is dropped without an
    // answer.
    if (!requests.bucket.take()) return
    if (message.k === 'ping') return void this.deps.send(from, { k: 'pong', t: message.t })
    if (message.k === 'ask') return this.onAsk(from, message)
    if (message.k === 'open') return void this.open(from, message, message.codecs)

    const { dev, n } = message
    // Makes an open that is still being decided give up. The number must match, or a late close of
    // an earlier borrow would cancel a newer open.
    if (message.k === 'close' && requests.opens.get(dev) === n) requests.opens.delete(dev)
    const lent = this.lent.get(dev)
    // The number is compared as well as the peer, so what is left over from the driver's earlier
    // borrow doesn't reach the plug-in.
    if (lent?.driver?.peer === from && lent.driver.n === n) lent.onMessage(lent.driver, message)
  }

  /** The device has this state in the session now. */
  async sessionState(dev: string, state: LendState): Promise<void> {
    await this.lent.get(dev)?.states.sessionState(state)
  }

  /** The SHA-256 of the last state that the device's lend shared. */
  made(dev: string): string | undefined {
    return this.lent.get(dev)?.states.made
  }

  /** Whether the session's new state is the lend's own, which the instance needn't be given. */
  cameBack(dev: string, sha: string): boolean {
    return this.lent.get(dev)?.states.cameBack(sha) ?? false
  }

  /** Driven, or kept warm. */
  devices(): string[] {
    // A copy, so a caller may drop devices while it goes through them.
    return [...this.lent.keys()]
  }

  uses(): [deviceId: string, driver: string][] {
    return this.view().map(({ deviceId, byId }) => [deviceId, byId])
  }

  view(): LendUse[] {
    return [...this.lent.values()].flatMap(({ dev, plugin: { where, name }, driver }) =>
      driver
        ? { deviceId: dev, where, plugin: name, by: this.nameOf(driver.peer), byId: driver.peer }
        : [],
    )
  }

  refuseAsk(to: string, dev: string): void {
    const asks = this.peers.get(to)?.asks
    const ask = asks?.get(dev)
    // With the ask forgotten, the peer's next one reaches the person without the gap.
    asks?.delete(dev)
    if (ask) this.refuse(to, { dev, n: ask.n }, REFUSALS.declined)
  }

  peerLeft(clientId: string): void {
    // An open under way holds this same map, so it must be emptied. Deleting the peer alone would
    // let that open go on and lend to somebody who has left.
    this.peers.get(clientId)?.opens.clear()
    this.peers.delete(clientId)
    for (const lent of this.lent.values()) if (lent.driver?.peer === clientId) lent.release()
  }

  stopAll(code: ClosingCode = 'stopped', why = 'the lender stopped lending'): void {
    for (const lent of this.lent.values()) lent.release({ code, why })
  }

  /** Whether it was driven. */
  stopOne(dev: string): boolean {
    const lent = this.lent.get(dev)
    // Read before the release, after which the driver may be gone.
    const driven = lent?.driver !== undefined
    lent?.release({ code: 'stopped', why: 'the lender stopped lending it' })
    return driven
  }

  /** The device lost its node or its state. */
  drop(dev: string): void {
    this.lent.get(dev)?.release({ code: 'gone', why: "the plug-in isn't lent from here any more" })
    this.close(dev)
  }

  /** Resolves when every program has ended. */
  async stop(): Promise<void> {
    if (this.lent.size > 0) this.deps.log.info('lending ended', { devices: this.lent.size })
    // Set before the first wait, so that no message and no open under way can start another lend
    // while this one ends.
    this.stopped = true
    this.stopAll('left', 'the lender left the session')
    // The drivers' last changes still reach the session.
    const requests = [...this.lent.values()].map(({ instance }) => instance.idle())
    // A plug-in that never becomes idle holds the end up for two and a half seconds at most.
    await Promise.race([Promise.all(requests), pause(this.timers, LAST_READS_MS)])
    for (const dev of this.devices()) this.close(dev)
    // Also waits for lends that were closed earlier and are still ending.
    await Promise.all(this.ending.values())
    // Comes last, because the pause above and the lent plug-ins run on these timers.
    this.timers.stop()
  }

  private onAsk(from: string, { dev, n }: BorrowId): void {
    const { deps } = this
    if (deps.on() || !deps.peer(from)) return
    const { asks } = this.requestsOf(from)
    const [at, before] = [deps.clock.monotonic(), asks.get(dev)]
    // Noted even when the person isn't asked, so a peer that repeats its ask every 20 seconds
    // reaches them only once.
    asks.set(dev, { at, n })
    if (!before || at - before.at >= ASK_GAP_MS) deps.ask(from, dev)
  }

  /**
   * Checks what needs no waiting first, then looks the plug-in up, and checks again whatever may
   * have changed during that wait. A refusal carries the borrow number, which tells the borrower
   * which open it answers.
   */
  private async open(from: string, id: BorrowId, codecs: readonly FrameCodec[]): Promise<void> {
    const { deps } = this
    const { dev, n } = id
    const refuse = (refusal: Refusal): void => this.refuse(from, { dev, n }, refusal)
    const peer = deps.peer(from)
    if (!peer) return
    deps.log.info('asked to lend a plug-in', { device: dev, by: peer.name, n })
    if (!deps.on()) return refuse(REFUSALS.off)
    if (peer.role !== 'editor') return refuse(REFUSALS.viewer)
    // The borrower's order decides: its first codec that is known here is taken.
    const codec = codecs.find((offered) => FRAME_DECODES.includes(offered))
    if (!codec) return refuse(REFUSALS.codec)

    const { opens } = this.requestsOf(from)
    // Set before the wait. A second open of the device overwrites the number, and the first then
    // finds that it is outdated.
    opens.set(dev, n)
    const plugin = await lendableNow(deps, dev)
    // The borrower closed, left or opened again meanwhile, and would hold the plug-in without knowing.
    if (opens.get(dev) !== n) return
    opens.delete(dev)
    if (!plugin) return refuse(REFUSALS.plugin)
    if (this.stopped) return
    // Switched off meanwhile: without an answer the borrower would wait for ever.
    if (!deps.on()) return refuse(REFUSALS.off)
    // Judged after the wait, since others may have begun to drive plug-ins meanwhile.
    const taken = this.whyTaken(from, dev)
    if (taken) return refuse(taken)

    const lent = this.lent.get(dev) ?? this.add(dev, plugin)
    // An instance that was kept warm gets the fresh description, because the device's state or
    // name may have changed since.
    lent.plugin = plugin
    lent.log('info', 'lending a plug-in', {
      device: dev,
      to: peer.name,
      state: shortSha(plugin.state?.sha),
      instance: lent.instance.isOpen ? 'open already' : 'to open',
    })
    if (await lent.drive({ peer: from, n, codec })) return
    refuse({ code: 'cant', why: `${plugin.name} couldn't be opened here`.slice(0, LONGEST.why) })
  }

  /**
   * The device itself is left out of the counts. A peer that drives two plug-ins is refused a
   * third, but may open one of its two again, since only one other then counts.
   */
  private whyTaken(from: string, dev: string): Refusal | undefined {
    const driver = this.lent.get(dev)?.driver
    if (driver && driver.peer !== from) {
      const by = this.nameOf(driver.peer).slice(0, LONGEST.by)
      return { code: 'busy', why: `${by} is using it`, by }
    }
    const others = this.uses().filter(([device]) => device !== dev)
    const theirs = others.filter(([, peer]) => peer === from)
    return theirs.length >= PER_BORROWER || others.length >= IN_ALL ? REFUSALS.limit : undefined
  }

  private add(dev: string, plugin: LendablePlugin): LentPlugin {
    const { deps } = this
    // The new lend is given the promise of the device's previous one, if that is still ending, and
    // a callback through which it can close itself.
    const lent = new LentPlugin({ dev, deps, plugin }, () => this.close(dev), this.ending.get(dev))
    this.lent.set(dev, lent)
    return lent
  }

  private close(dev: string): void {
    const lent = this.lent.get(dev)
    if (!lent) return
    // Taken out before the end begins, so a second close finds nothing to do and a new open
    // doesn't get the instance that is ending.
    this.lent.delete(dev)
    // The entry is removed only if it is still this one. A later lend of the device may have been
    // closed meanwhile, and stop() must still find that one's promise.
    const ended = lent
      .end()
      .finally(() => this.ending.get(dev) === ended && this.ending.delete(dev))
    this.ending.set(dev, ended)
  }

  private refuse(to: string, { dev, n }: BorrowId, refusal: Refusal): void {
    const { code, why } = refusal
    this.deps.log.info('lending refused', { device: dev, to, code, why })
    this.deps.send(to, { k: 'refused', dev, n, ...refusal })
  }

  private requestsOf(peer: string): Requests {
    const requests = this.peers.get(peer) ?? {
      bucket: new TokenBucket(PER_SECOND, BURST, this.timers),
      asks: new Map(),
      opens: new Map(),
    }
    this.peers.set(peer, requests)
    return requests
  }

  private nameOf(peer: string): string {
    // The peer may have left the session, and the texts still need a name.
    return this.deps.peer(peer)?.name ?? 'somebody'
  }
}
