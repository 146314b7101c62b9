// The requests and responses of a resync, which travel in the peers' presence. The copy itself goes
// through the relay's file store: an answer only names its manifest.
import { messageOf } from '@vantoro/core'
import type { FileRef, PeerInfo, ResyncWords } from '@vantoro/core'
import { lacksHelper } from '../../setup/index.ts'
import { ResyncError, failText } from './resync-texts.ts'
import type { ResyncContext, ResyncHooks, ResyncOptions } from './types.ts'

const ANSWER_MS = 180_000
const KEEP_MS = 600_000
/** Whoever asks this soon after coming into the session is joining from a copy. */
const JOIN_ASK_MS = 180_000
/** Live stands still while it writes a copy, and a whole class may ask for one at once. */
const VIEWERS_COPY_MS = 120_000
/** What the relay lets through. */
const MOST_GIVES = 8

type Give = NonNullable<ResyncWords['give']>[number]
type Answer = { m: FileRef } | { fail: string }
/** `toJoin`: the session brings it up to date, so the Set may be as it was saved last. */
type MakeCopy = (toJoin: boolean) => Promise<FileRef>

export class Conversation {
  private readonly ctx: Pick<ResyncContext, 'client' | 'computer' | 'log'>
  private readonly hooks: Pick<ResyncHooks, 'advertise' | 'report'>
  private readonly options: ResyncOptions
  private readonly makeCopy: MakeCopy

  private waiting: { ask: NonNullable<ResyncWords['ask']>; done(answer: Answer): void } | undefined
  private lastAsk = 0
  /** Both by the asker's client id; `gives` in the order in which they were made. */
  private readonly gives = new Map<string, { give: Give; at: number }>()
  private readonly answered = new Map<string, number>()
  private answering = Promise.resolve()
  private forViewers: { copy: Promise<FileRef>; at: number } | undefined
  private stopped = false

  constructor(
    ctx: Conversation['ctx'],
    hooks: Conversation['hooks'],
    options: ResyncOptions,
    makeCopy: MakeCopy,
  ) {
    this.ctx = ctx
    this.hooks = hooks
    this.options = options
    this.makeCopy = makeCopy
  }

  stop(): void {
    this.stopped = true
    this.gives.clear()
    this.waiting?.done({ fail: 'stopped' })
    this.waiting = undefined
  }

  /** After each wait of whoever asked. */
  checkRunning(): void {
    if (this.stopped) throw new ResyncError('stopped', 'the session stopped.')
  }

  words(): ResyncWords | undefined {
    const oldest = this.ctx.computer.clock.monotonic() - (this.options.keepMs ?? KEEP_MS)
    for (const [to, { at }] of this.gives) if (at < oldest) this.gives.delete(to)
    const give = [...this.gives.values()].slice(-MOST_GIVES).map((entry) => entry.give)
    const ask = this.waiting?.ask
    if (!ask && give.length === 0) return undefined
    return { ...(ask && { ask }), ...(give.length > 0 && { give }) }
  }

  onPeers(peers: readonly PeerInfo[]): void {
    const me = this.ctx.client.clientId
    if (this.stopped || me === undefined) return
    this.answerAsks(peers, me)
    if (!this.waiting) return
    const { from, n } = this.waiting.ask
    const giver = peers.find(({ clientId }) => clientId === from)
    const answer = giver?.focus?.resync?.give?.find((give) => give.to === me && give.n === n)
    if (answer || !giver) this.waiting.done(answer ?? { fail: 'left' })
  }

  /**
   * The manifest of the peer's copy, and the number of the ask. With `patient` it is waited for as long as the peer is
   * there: they answer once all samples are uploaded.
   */
  async askFor(peer: PeerInfo, patient = false): Promise<{ manifest: FileRef; n: number }> {
    const { client, computer } = this.ctx
    const { clock } = computer
    this.checkRunning()
    // By the clock, so that the numbers grow across restarts too.
    const n = (this.lastAsk = Math.max(this.lastAsk + 1, Math.floor(clock.now())))
    const t = client.toRelayTime(clock.now())
    const { promise, resolve: done } = Promise.withResolvers<Answer>()
    this.waiting = { ask: { from: peer.clientId, n, ...(t !== null && { t }) }, done }
    const giveUp = (): void => done({ fail: 'timeout' })
    const cancel = patient ? undefined : clock.after(this.options.answerMs ?? ANSWER_MS, giveUp)
    this.hooks.advertise()
    this.onPeers(client.peers)

    const answer = await promise
    cancel?.()
    this.waiting = undefined
    this.checkRunning()
    this.hooks.advertise()
    if ('m' in answer) return { manifest: answer.m, n }
    throw new ResyncError(answer.fail, failText(answer.fail, peer.name))
  }

  private answerAsks(peers: readonly PeerInfo[], me: string): void {
    const asking = new Set<string>()
    for (const peer of peers) {
      const ask = peer.focus?.resync?.ask
      if (peer.clientId === me || ask?.from !== me) continue
      asking.add(peer.clientId)
      if (ask.n <= (this.answered.get(peer.clientId) ?? -1)) continue
      this.answered.set(peer.clientId, ask.n)
      const toJoin = this.isJoining(peer)
      this.answering = this.answering.then(() => this.give(peer, ask.n, toJoin))
    }
    const before = this.gives.size
    for (const to of this.gives.keys()) if (!asking.has(to)) this.gives.delete(to)
    if (this.gives.size < before) this.hooks.advertise()
  }

  /** Viewers, whose Sets nobody hears, share the latest one made for them. */
  private copyForViewers(toJoin: boolean): Promise<FileRef> {
    const now = this.ctx.computer.clock.monotonic()
    if (!this.forViewers || now - this.forViewers.at > VIEWERS_COPY_MS)
      this.forViewers = { copy: this.makeCopy(toJoin), at: now }
    return this.forViewers.copy
  }

  private isJoining({ live, joinedAt }: PeerInfo): boolean {
    const { client, computer } = this.ctx
    const now = client.toRelayTime(computer.clock.now())
    // Without the helper, Live can't take single tracks from a copy.
    return lacksHelper(live) || (now !== null && now - joinedAt < JOIN_ASK_MS)
  }

  private async give(
    { clientId: to, name, role }: PeerInfo,
    n: number,
    toJoin: boolean,
  ): Promise<void> {
    const { computer, log } = this.ctx
    // A copy keeps Live busy for seconds: only a collaborator's newest request is worth one.
    if (this.stopped || this.answered.get(to) !== n) return
    const copy = role === 'viewer' ? this.copyForViewers(toJoin) : this.makeCopy(toJoin)
    const answer = await copy.then<Answer, Answer>(
      (m) => ({ m }),
      (error: unknown) => {
        log.warn('resync: could not send a copy of the Set', { to: name, error: messageOf(error) })
        return { fail: error instanceof ResyncError ? error.code : 'failed' }
      },
    )
    if (this.stopped) return
    if ('m' in answer) this.hooks.report({ kind: 'gave', to: name, join: toJoin })
    this.gives.delete(to)
    this.gives.set(to, { give: { to, n, ...answer }, at: computer.clock.monotonic() })
    this.hooks.advertise()
  }
}
