// The state machine for everything that travels as a file. Live reports a new word (a short signature)
// for some content; once the word has settled, the content is exported and the node is given the file.
// Each kind of content brings a description: which words count as a change, how it is exported, and
// what is submitted.
import { errorCode, messageOf } from '@vantoro/core'
import type { DocNode } from '@vantoro/core'
import { KeyedTimers, fileHash } from '../../context/index.ts'
import type {
  FailedShare,
  InStep,
  Problem,
  ShareKind,
  UploadHooks,
  Wanted,
} from '../../context/index.ts'
import type { LiveNode } from '../../live/index.ts'
import { plainReason } from '../../storage/index.ts'
import { DEVICE_GONE, GROOVE_GONE, mayPass, refusedForGood } from '../contents/index.ts'
import type { CaptureScope } from '../scope.ts'
import { shareKeys, shareWord } from './share-keys.ts'

/** A share whose upload failed is made again so many times in a row. */
const UPLOAD_RETRIES = 3
/** The first and the longest pause after a failure that may pass. */
const AGAIN_MS = 30_000
const AGAIN_MAX_MS = 240_000
/** Mostly a later try succeeds before the person has to know. */
const TOLD_AFTER_MS = 20_000
/** How the managers say that nobody wanted the export any more. */
const GONE: ReadonlySet<string> = new Set([DEVICE_GONE, GROOVE_GONE])

/** What one flow is about: an object of Live and, for a plug-in inside a rack, its inner path. */
export interface Slot {
  live: Pick<LiveNode, 'id'>
  path?: string | undefined
}

/** A slot that Live and the document both have at this moment. */
export interface Target extends Slot {
  live: LiveNode
  node: DocNode
}

export type ExportResult<Prepared> = { prepared: Prepared } | { error: unknown }

/** `Start` is what an attempt remembers from its beginning, `Prepared` what the manager makes. */
export interface FlowDescription<Start, Prepared> {
  readonly kind: ShareKind
  readonly failureLog: string
  /** The word has settled. */
  settled?(target: Target): void
  prepare(target: Target, start: Start, wanted: Wanted, upload: UploadHooks): Promise<Prepared>
  /** Live's word for what it has saved. */
  wordIn?(prepared: Prepared): string
  /** Whether the result still belongs to the slot. */
  fits?(target: Target, start: Start): boolean
  shared(target: Target, start: Start, prepared: Prepared): void
  /** What the person is told of a failure, and what the folder ledger keeps beyond the usual. */
  describeFailure?(
    target: Target,
    why: string,
    start: Start,
  ): { problem: Problem | null; moved?: FailedShare['moved'] }
  /** The word of what was last shared from here. */
  wordBefore?(target: Target): string | undefined
  /** Whether the person is known to have changed something. Otherwise a failure loses nothing. */
  isChange?(target: Target): boolean
  /** Whether the session has another file than the one over which the person made the change. */
  isReplaced?(target: Target): boolean
  /** After the failure was reported. The word must become known here, or it is exported for ever. */
  failed?(target: Target, start: Start): void
  /** A collaborator's file is loaded over what couldn't be shared, also if it is the one from before that change. */
  gaveWay?(target: Target): void
  cancelled?(target: Target): void
  /** Starts a share without filters or waits; false when none can start. `entry`: for the folder ledger. */
  reshare(target: Target, entry?: FailedShare): boolean
}

/** The person's step that changed the content last, and Live's word for it then. */
interface ChangedIn {
  word: string | undefined
  inStep: InStep
}

const keyOf = ({ live, path }: Slot): string =>
  path === undefined ? live.id : `${live.id}#${path}`

const isCancel = (error: unknown): boolean =>
  errorCode(error) === 'cancelled' || GONE.has(messageOf(error))

export class ShareFlow<Start, Prepared> {
  private readonly scope: CaptureScope
  private readonly description: FlowDescription<Start, Prepared>
  private readonly timers: KeyedTimers
  /** A result counts only while its attempt is the stored one. */
  private readonly attempts = new Map<string, symbol>()
  private readonly uploadFailures = new Map<string, number>()
  /** Since when a share that is made again has failed, and whether the person was told. */
  private readonly failing = new Map<string, { since: number; told: boolean }>()
  /** Live's word for what the person was told that nobody else gets. */
  private readonly refused = new Map<string, string | undefined>()
  /** Slots that are shared again although their word is known, as after a failed upload. */
  private readonly retries = new Set<string>()
  /** By slot: what is still to be shared. */
  private readonly steps = new Map<string, ChangedIn>()
  /** Live ids whose share fell due while Live wasn't paired. */
  private readonly waiting = new Set<string>()
  private stopped = false

  constructor(scope: CaptureScope, description: FlowDescription<Start, Prepared>) {
    this.scope = scope
    this.description = description
    this.timers = new KeyedTimers(scope.ctx.clock)
  }

  get isBusy(): boolean {
    return this.timers.keys().length + this.attempts.size > 0
  }

  settling(slot: Slot): boolean {
    return this.timers.has(keyOf(slot))
  }

  inFlight(slot: Slot): boolean {
    return this.attempts.has(keyOf(slot))
  }

  busy(slot: Slot): boolean {
    return this.settling(slot) || this.inFlight(slot)
  }

  /** Whether a change of the person's is on its way out of the device itself. */
  isChanging(target: Target): boolean {
    return this.busy(target) && this.description.isChange?.(target) !== false
  }

  retryDue(slot: Slot): boolean {
    return this.retries.has(keyOf(slot))
  }

  /** Whether Live says this word of a change of the person's that can't be shared. */
  isRefused(slot: Slot, word: string): boolean {
    return this.refused.get(keyOf(slot)) === word
  }

  /** Whether the slot's file may yet reach the relay without anybody's help. */
  retrying(slot: Slot): boolean {
    return this.inFlight(slot) || (this.retryDue(slot) && this.settling(slot))
  }

  /** Replaces the slot's timer. When it fires, the slot is looked up again. */
  settle(slot: Slot, ms: number, run?: (target: Target) => void): void {
    if (this.stopped) return
    this.noteStep(slot)
    this.timers.set(keyOf(slot), ms, () => {
      const target = this.due(slot)
      if (target && run) run(target)
      else if (target) this.description.settled?.(target)
      if (!this.busy(slot)) this.steps.delete(keyOf(slot))
    })
  }

  /** Settles the slot for a share that goes ahead although its word is known. */
  retry(slot: Slot, ms: number): void {
    this.retries.add(keyOf(slot))
    this.settle(slot, ms)
  }

  cancelSettle(slot: Slot): void {
    this.timers.cancel(keyOf(slot))
    this.steps.delete(keyOf(slot))
  }

  /** The slot as it is now, when it may be shared now. */
  due(slot: Slot): Target | undefined {
    if (!this.scope.ready) this.waiting.add(slot.live.id)
    return this.scope.mayShare ? this.find(slot) : undefined
  }

  /** Hands out, once, the objects whose share had to wait for a pairing. */
  takeWaiting(): LiveNode[] {
    const waiting = [...this.waiting].flatMap((id) => this.scope.ctx.shadow.get(id) ?? [])
    this.waiting.clear()
    return waiting
  }

  /** A collaborator wrote the slot while the storage folder was out: the ledger merges the two. */
  mergedInstead({ node, path }: Target): boolean {
    return this.scope.ctx.folder.mergesInstead(node.id, this.description.kind, path)
  }

  /** `entry`: the folder ledger asked for this share, and is told when it has ended. */
  start(target: Target, start: Start, entry?: FailedShare): void {
    const key = keyOf(target)
    let step = this.steps.get(key)
    this.steps.delete(key)
    this.retries.delete(key)
    const upload: UploadHooks = {
      uploaded: () => void this.uploadFailures.delete(key),
      uploadFailed: () => this.retryUpload(target),
    }
    void this.attempt(
      target,
      async (wanted) => {
        const prepared = await this.description.prepare(target, start, wanted, upload)
        const word = this.description.wordIn?.(prepared)
        if (!step || word === undefined || word === step.word) return prepared
        // What Live saved may be the person's next step, which it is yet to tell.
        await this.scope.ctx.bridge.heardAll()
        const latest = this.steps.get(key)
        if (latest?.word === word) step = latest
        return prepared
      },
      (result) => this.end(target, start, result, step),
    ).finally(() => entry && this.scope.ctx.folder.reshareEnded(entry))
  }

  /** Exports an object that the document lacks; `create` gets it as it is afterwards. */
  startNew(
    live: LiveNode,
    prepare: (wanted: Wanted) => Promise<Prepared>,
    create: (live: LiveNode, result: ExportResult<Prepared>) => void,
  ): void {
    if (this.inFlight({ live })) return
    const inStep = this.scope.ctx.stepNow()
    void this.attempt({ live }, prepare, (result) => {
      const { scope } = this
      const now = scope.ctx.shadow.get(live.id)
      if ('error' in result && isCancel(result.error)) return
      if (now && scope.hasParentOf(now) && !scope.nodeOf(now)) inStep(() => create(now, result))
    })
  }

  reshare(target: Target, entry: FailedShare): boolean {
    return !this.busy(target) && this.description.reshare(target, entry)
  }

  /** Drops the slot's timer, and the result of its running export. */
  cancel(slot: Slot): void {
    this.cancelSettle(slot)
    this.attempts.delete(keyOf(slot))
  }

  /** Drops the timers of all slots inside a rack. */
  cancelInnerSettles(liveId: string): void {
    for (const key of this.timers.keys()) if (key.startsWith(`${liveId}#`)) this.timers.cancel(key)
  }

  forget(liveId: string): void {
    const keys = [this.timers, this.attempts, this.uploadFailures, this.refused].flatMap((by) => [
      ...by.keys(),
    ])
    for (const key of keys) {
      if (key !== liveId && !key.startsWith(`${liveId}#`)) continue
      this.timers.cancel(key)
      this.attempts.delete(key)
      this.uploadFailures.delete(key)
      this.failing.delete(key)
      this.refused.delete(key)
      this.retries.delete(key)
      this.steps.delete(key)
    }
  }

  /** What isn't shared yet may come back with Live, or be gone. */
  liveLost(): void {
    for (const key of new Set([...this.timers.keys(), ...this.attempts.keys()])) {
      const [id = '', path] = key.split('#')
      const target = this.retries.has(key) ? undefined : this.find({ live: { id }, path })
      if (target && this.description.isChange?.(target) !== false)
        this.scope.ctx.folder.shareCut(this.failedShare(target))
    }
  }

  stop(): void {
    this.stopped = true
    this.timers.clear()
    this.attempts.clear()
  }

  private find({ live: { id }, path }: Slot): Target | undefined {
    const live = this.scope.ctx.shadow.get(id)
    const node = live && this.scope.nodeOf(live)
    return node && { live, node, path }
  }

  private async attempt(
    slot: Slot,
    prepare: (wanted: Wanted) => Promise<Prepared>,
    end: (result: ExportResult<Prepared>) => void,
  ): Promise<void> {
    const { scope } = this
    const [key, token] = [keyOf(slot), Symbol('attempt')]
    const isStored = (): boolean => this.attempts.get(key) === token
    this.attempts.set(key, token)
    // Once the session names its files, they are needed as long as it has the object. After the person has left,
    // takes no longer count as needed: they would give way to these, and their upload begin anew.
    let docId: string | undefined
    const isWanted = (): boolean =>
      docId === undefined ? isStored() && scope.ready : !this.stopped && scope.doc.has(docId)
    let result: ExportResult<Prepared>
    try {
      result = { prepared: await prepare(isWanted) }
    } catch (error) {
      result = { error }
    }
    if (!isStored()) return
    if ('prepared' in result) docId = scope.ctx.ids.toDoc(slot.live.id)
    this.attempts.delete(key)
    try {
      if (scope.mayShare) end(result)
    } catch (error) {
      const { kind } = this.description
      scope.ctx.log.error('could not finish a share', { kind, slot: key, error: messageOf(error) })
    }
  }

  private noteStep(slot: Slot): void {
    const { ctx } = this.scope
    const key = keyOf(slot)
    const word = shareWord(this.description.kind, slot.path, ctx.shadow.get(slot.live.id))
    const noted = this.steps.get(key)
    if (!noted || noted.word !== word) this.steps.set(key, { word, inStep: ctx.stepNow() })
  }

  private end(slot: Slot, start: Start, result: ExportResult<Prepared>, step?: ChangedIn): void {
    const { description } = this
    const target = this.find(slot)
    if (!target || description.fits?.(target, start) === false) return
    if ('prepared' in result) {
      this.failing.delete(keyOf(slot))
      this.refused.delete(keyOf(slot))
      const share = (): void => description.shared(target, start, result.prepared)
      if (!step) return share()
      // `shared` may begin the share anew, which then belongs to the same step.
      if (!this.steps.has(keyOf(slot))) this.steps.set(keyOf(slot), step)
      step.inStep(share)
      if (!this.busy(slot)) this.steps.delete(keyOf(slot))
    } else if (isCancel(result.error)) description.cancelled?.(target)
    else {
      const { error } = result
      const giveUp = (now: Target): void => description.failed?.(now, start)
      const again = this.triesAgain(target, error, giveUp)
      if (again && step) this.steps.set(keyOf(slot), step)
      if (description.isChange?.(target) !== false) this.reportFailure(target, start, error, again)
      if (!again) giveUp(target)
    }
  }

  /**
   * Shares the slot again later if that may help. Until then its word stays news, unless a collaborator's
   * file takes the place of the former one: then `giveUp` is called. "quietly": the person needn't know.
   */
  triesAgain(
    slot: Target,
    error: unknown,
    giveUp: (target: Target) => void = () => {},
  ): 'quietly' | 'told' | undefined {
    if (!mayPass(error)) return undefined
    const key = keyOf(slot)
    const now = this.scope.now()
    const failing = this.failing.get(key) ?? { since: now, told: false }
    this.failing.set(key, failing)
    const failedFor = now - failing.since
    const { base } = this.failedShare(slot)
    const pauseMs = Math.min(AGAIN_MS + failedFor, AGAIN_MAX_MS)
    const again = (target: Target): void => {
      const current = this.failedShare(target).base
      // There is none either where a rack was rearranged and its contents are yet to be shared.
      const isOther = current !== null && current !== base
      if (isOther && this.description.isReplaced?.(target) !== false) {
        giveUp(target)
        this.description.gaveWay?.(target)
        this.scope.giveBack(target.node.id)
      } else if (!this.description.reshare(target)) this.settle(target, pauseMs, again)
    }
    this.settle(slot, pauseMs, again)
    if (failing.told || failedFor < TOLD_AFTER_MS) return 'quietly'
    failing.told = true
    return 'told'
  }

  private reportFailure(
    target: Target,
    start: Start,
    error: unknown,
    again: ReturnType<typeof this.triesAgain>,
  ): void {
    const { ctx } = this.scope
    const { description } = this
    const fields = { node: target.node.id, path: target.path, error: messageOf(error) }
    ctx.log.warn(description.failureLog, fields)
    const { problem = null, moved } =
      description.describeFailure?.(target, plainReason(error), start) ?? {}
    const share = { ...this.failedShare(target), ...(moved && { moved }) }
    const { file } = shareKeys(description.kind, target.path, target.live)
    // Where the session has nothing, nothing will ever be put over it.
    const isAtRisk = problem !== null && target.node.props[file] !== undefined
    if (isAtRisk && refusedForGood(description.kind, error) !== undefined)
      this.refused.set(keyOf(target), share.sig)
    ctx.folder.shareFailed(share, error, again === 'quietly' ? null : problem)
  }

  private failedShare(target: Target): FailedShare {
    const { kind } = this.description
    const { live, node, path } = target
    const [sig, was] = [shareWord(kind, path, live), this.description.wordBefore?.(target)]
    return {
      kind,
      docId: node.id,
      liveId: live.id,
      base: fileHash(node.props[shareKeys(kind, path, live).file]),
      ...(path !== undefined && { slot: path }),
      ...(sig !== undefined && { sig }),
      ...(was !== undefined && { was }),
    }
  }

  /** The node already names the file, and the relay lacks it. */
  private retryUpload(slot: Slot): void {
    const { scope } = this
    if (!scope.ready || !scope.ctx.shadow.has(slot.live.id)) return
    const key = keyOf(slot)
    const failures = (this.uploadFailures.get(key) ?? 0) + 1
    this.uploadFailures.set(key, failures)
    if (failures <= UPLOAD_RETRIES) this.retry(slot, scope.managers.plugins.uploadRetryMs)
  }
}
