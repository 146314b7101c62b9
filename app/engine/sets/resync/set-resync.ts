// Repairs what the session document doesn't carry by taking whole tracks from a collaborator's Set, and
// answers collaborators who ask the same of this one. One resync runs at a time.
import { messageOf } from '@vantoro/core'
import type { PeerInfo, ResyncWords } from '@vantoro/core'
import { hasFeature } from '../../live/index.ts'
import { isWithoutHelper, lacksHelper } from '../../setup/index.ts'
import { Conversation } from './conversation.ts'
import { compareAndPut } from './put-in-place.ts'
import { ResyncError, findPeer } from './resync-texts.ts'
import { SetCopies } from './set-copies.ts'
import type { CopyProgress, FetchedCopy, ResyncContext, ResyncFiles } from './types.ts'
import type { ResyncHooks, ResyncOptions, ResyncOutcome } from './types.ts'

const RELAY_FEATURE = 'presence-resync'
const UNDER_WAY = 'a resync is already under way.'
const LINES_LOGGED = 40

export class SetResync {
  private readonly ctx: ResyncContext
  private readonly hooks: ResyncHooks
  private readonly options: ResyncOptions
  private readonly copies: SetCopies | undefined
  private readonly conversation: Conversation
  private busy = false

  constructor(
    ctx: ResyncContext,
    files: ResyncFiles | undefined,
    hooks: ResyncHooks,
    options: ResyncOptions,
  ) {
    this.ctx = ctx
    this.hooks = hooks
    this.options = options
    this.copies = files && new SetCopies(ctx, files, hooks, options)
    this.conversation = new Conversation(ctx, hooks, options, async (toJoin) =>
      this.needCopies().makeCopy(toJoin),
    )
  }

  stop(): void {
    this.conversation.stop()
    this.copies?.stop()
  }

  get running(): boolean {
    return this.busy
  }

  /** For this peer's presence. */
  words(): ResyncWords | undefined {
    return this.conversation.words()
  }

  onPeers(peers: readonly PeerInfo[]): void {
    this.conversation.onPeers(peers)
  }

  /** The others who have a Live. */
  candidates(): PeerInfo[] {
    const { clientId, peers } = this.ctx.client
    return peers.filter((peer) => peer.clientId !== clientId && peer.kind !== 'web')
  }

  /** The collaborator of that name, or a sentence on why there is none. */
  find(name: string): PeerInfo | string {
    return findPeer(this.candidates(), name)
  }

  /** Never rejects. A name may be empty when there is only one collaborator. */
  async request(who: string | PeerInfo): Promise<ResyncOutcome> {
    const { computer, log } = this.ctx
    const peer = typeof who === 'string' ? this.find(who) : who
    if (typeof peer === 'string') {
      const name = typeof who === 'string' ? who.trim() : ''
      return { ...newOutcome(name || 'a collaborator'), reason: peer }
    }
    const began = computer.clock.monotonic()
    const outcome = newOutcome(peer.name)
    try {
      await this.alone(() => this.run(peer, outcome))
    } catch (error) {
      outcome.reason =
        error instanceof ResyncError ? error.message : `it failed (${messageOf(error)})`
    }
    outcome.ms = Math.round(computer.clock.monotonic() - began)
    const fields = { ...outcome, remaining: outcome.remaining.slice(0, LINES_LOGGED) }
    if (outcome.reason === undefined) log.info('resync done', fields)
    else log.warn('resync failed', fields)
    this.hooks.report({ kind: 'resynced', outcome })
    return outcome
  }

  /** The peer's Set for someone who joins with a new one, its files fetched into `project`. */
  fetchForJoin(
    peer: PeerInfo,
    project: string | null,
    progress: (progress: CopyProgress) => void,
  ): Promise<FetchedCopy> {
    return this.alone(async () => {
      const copies = this.needCopies()
      if (!this.ctx.client.features.includes(RELAY_FEATURE)) {
        const message = "the session's server is older than this app (it doesn't pass a resync on)."
        throw new ResyncError('relay', message)
      }
      // Piece by piece, the session would come without its groups and what is in its racks.
      const [here, there] = [isWithoutHelper(this.ctx.bridge.welcome), lacksHelper(peer.live)]
      const how = { patient: here || there, withSounds: there && !here }
      return (await this.fetchCopy(copies, peer, project, progress, how)).copy
    })
  }

  private async alone<T>(work: () => Promise<T>): Promise<T> {
    if (this.busy) throw new ResyncError('busy', UNDER_WAY)
    this.busy = true
    try {
      return await work()
    } finally {
      this.busy = false
    }
  }

  private needCopies(): SetCopies {
    if (!this.copies) throw new ResyncError('unavailable', 'this session shares no files.')
    return this.copies
  }

  private async run(peer: PeerInfo, outcome: ResyncOutcome): Promise<void> {
    const copies = this.needCopies()
    const reason = await this.cantAsk()
    if (reason !== undefined) throw new ResyncError('unavailable', reason)
    const { copy, n } = await this.fetchCopy(copies, peer, this.hooks.project(), () => {})
    await copies.asFile(n, copy, (path) =>
      compareAndPut(outcome, {
        bridge: this.ctx.bridge,
        path,
        rounds: this.options.rounds,
        compare: () => copies.withOwn((own) => this.hooks.apart('compareSets', own, path)),
        pause: () => {
          this.conversation.checkRunning()
          return this.hooks.pause()
        },
      }),
    )
  }

  private async cantAsk(): Promise<string | undefined> {
    const { client, bridge } = this.ctx
    if (!client.features.includes(RELAY_FEATURE)) {
      return "the session's server is older than this app: update Vantoro on the computer that runs it."
    }
    if (!bridge.welcome) return "Live isn't connected."
    if (!hasFeature(bridge.welcome, 'als-resync')) {
      return 'Vantoro in this Live is out of date: restart Live to finish updating it.'
    }
    const info = await bridge.alsInfo().catch(() => undefined)
    if (info?.docsave && info.alsLoad) return undefined
    return "Vantoro can't write a copy of this Live's Set, or put a track in place from another, in this build of Live (restart Live if Vantoro was just updated)."
  }

  private async fetchCopy(
    copies: SetCopies,
    peer: PeerInfo,
    project: string | null,
    progress: (progress: CopyProgress) => void,
    { patient = false, withSounds = false } = {},
  ): Promise<{ copy: FetchedCopy; n: number }> {
    const { clock } = this.ctx.computer
    const began = clock.monotonic()
    const { manifest, n } = await this.conversation.askFor(peer, patient)
    progress({ stage: 'answered' })
    const copy = await copies.fetchCopy(manifest, peer.name, project, progress, withSounds)
    this.conversation.checkRunning()
    return { copy: { ...copy, ms: Math.round(clock.monotonic() - began) }, n }
  }
}

function newOutcome(from: string): ResyncOutcome {
  const counts = { replaced: 0, inserted: 0, undoSteps: 0, otherIds: 0, ms: 0 }
  return { ok: false, from, same: null, failed: [], left: [], remaining: [], ...counts }
}
