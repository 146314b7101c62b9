// Connects the folder ledger to the running session. It answers the ledger's questions, and runs the
// pass and the check of owed files once the folder is reachable and Live is paired.
import { stat } from 'node:fs/promises'
import { isPluginKnobKey } from '@vantoro/core'
import type { Cancel, Emitter, Props, SyncChange } from '@vantoro/core'
import type { FailedShare, FolderEntry, Problem, ShareAbout } from '../../context/index.ts'
import { shareFileOf, soundKeyAt } from '../../return/index.ts'
import type {
  FolderOutlet,
  FolderPassCounts,
  FolderPassHooks,
  LiveRun,
  SkipSlot,
} from '../../return/index.ts'
import type { OwedRecord } from '../store/index.ts'
import type { LiveSyncEvents } from '../live-sync/index.ts'
import type { PairedSet } from '../pairing/index.ts'
import { OwedLook } from './owed-look.ts'
import { passHooks } from './pass-hooks.ts'
import { namesFile, tellLost } from './scope.ts'
import type { FolderScope } from './scope.ts'
import { Withdrawals } from './withdrawals.ts'

export class FolderRuntime implements FolderOutlet {
  private readonly scope: FolderScope
  private readonly set: PairedSet
  private readonly owedLook: OwedLook
  private readonly withdrawals: Withdrawals
  private readonly hooks: FolderPassHooks
  /** A pass is due as soon as Live is paired and the build has ended. */
  private passWaits = false
  /** The session's room, if the Set carried its mark when Live was last heard. */
  private mark: string | undefined

  constructor(scope: FolderScope, set: PairedSet) {
    this.scope = scope
    this.set = set
    const pass = (): void => void this.runPass()
    this.withdrawals = new Withdrawals(scope, pass)
    this.owedLook = new OwedLook(scope, this.withdrawals, pass)
    this.hooks = passHooks(scope, this.withdrawals, () => this.retryLater())
  }

  subscribe(sync: Pick<Emitter<LiveSyncEvents>, 'on'>): Cancel[] {
    const { ctx, ledger } = this.scope
    return [
      ctx.client.on('change', (change) => ledger.onDocChange(change)),
      ctx.client.on('change', (change) => this.passAfterDecision(change)),
      ctx.bridge.on('set', () => this.followMark()),
      sync.on('ready', () => {
        this.followMark()
        if (!ctx.building() && this.takeWaitingPass()) this.folderBack()
        else this.owedLook.check()
      }),
      sync.on('built', () => this.takeWaitingPass() && this.runPass()),
      // An upload may have given up while the relay was away.
      ctx.client.on('synced', () => ctx.client.isMerging || this.sendOwed()),
      ctx.client.on('merged', () => this.sendOwed()),
    ]
  }

  /** Undefined when the pass has to wait. */
  folderBack(): FolderPassCounts | undefined {
    // Not at every pass: one that only waits for a decision comes each minute, and would plan them all.
    this.scope.workers.samples.retryNow()
    const counts = this.runPass()
    this.sendOwed()
    return counts
  }

  /** The files that a return must not read, because the ledger has them in its care. */
  leavesAlone(): SkipSlot {
    const { ctx, ledger, workers } = this.scope
    // An announcement that never reached the session is offline work like any other.
    const owed = ledger.owed.owing().flatMap((sha256) => {
      const record = ledger.owed.owedOf(sha256)
      return record && namesFile(ctx, { ...record, base: sha256 }) ? [record] : []
    })
    // What the person has changed since isn't in the owed file. A Looper has no word that tells, and a new rack's
    // file may have been announced before Live said the first one: both are read.
    const answersFor = (record: OwedRecord): boolean | 'held' => {
      const word = workers.capture.folderWord(record, ctx.shadow.get(ctx.ids.toLive(record.docId)))
      if (record.kind === 'loop') return false
      if (word === undefined) return true
      return word === record.sig && 'held'
    }
    const { sent } = ledger.entries()
    return (docId, slot) => {
      const isIt = (entry: Pick<FailedShare, 'kind' | 'docId' | 'slot'>): boolean =>
        entry.docId === docId && shareFileOf(entry.kind, entry.slot, undefined)?.slot === slot
      if (sent.some(isIt)) return true
      return owed.filter(isIt).map(answersFor).find(Boolean) ?? false
    }
  }

  stop(): void {
    this.passWaits = false
    this.withdrawals.stop()
    this.scope.ledger.clear()
    this.scope.ledger.owed.stop()
  }

  // ---- for the ledger ----

  problem(problem: Problem): void {
    this.scope.ctx.problem(problem)
  }

  has(docId: string): boolean {
    return this.scope.ctx.client.doc.has(docId)
  }

  replan(docIds: string[]): void {
    if (this.scope.started()) for (const docId of docIds) this.scope.workers.replan(docId)
  }

  pass(): void {
    if (this.scope.started() && !this.scope.ledger.out()) this.runPass()
  }

  sendOwed(): void {
    if (this.scope.started() && this.scope.ctx.status.ready) this.owedLook.check()
  }

  announced(about: ShareAbout, sha256: string) {
    return this.scope.workers.capture.folderAnnounced(about, sha256)
  }

  found(entry: FolderEntry) {
    const { ctx, workers } = this.scope
    // Until Live is paired, its mirror and the id map may be those of different runs.
    return ctx.status.ready ? workers.capture.folderFound(entry) : { found: 'same' as const }
  }

  sharedInstead(entry: FolderEntry): void {
    const { ctx, workers, started } = this.scope
    const value = workers.capture.folderValueOf(entry)
    if (!started() || value === undefined || value === entry.base) return
    const why =
      'Live was restarted before its file reached the session, and what your Live holds now is shared in its place.'
    tellLost(ctx, entry.docId, why)
  }

  gaveWay(entry: FolderEntry): void {
    this.scope.workers.capture.folderLost(entry)
  }

  basis({ kind, docId, slot, moved }: FailedShare): Props | undefined {
    const { client, shadow, ids } = this.scope.ctx
    const [node, live] = [client.doc.get(docId), shadow.get(ids.toLive(docId))]
    const file = shareFileOf(kind, slot, live)
    if (!node || !live || !file) return undefined
    const { props } = node
    const hasKnobs = kind === 'sound' && slot === undefined
    const knobs = Object.keys(props).filter(
      (key) => hasKnobs && isPluginKnobKey(key) && props[key] !== null,
    )
    const keys = moved ? file.keys.map((key) => soundKeyAt(moved.from, key)) : file.keys
    return Object.fromEntries(
      [...keys, ...knobs].map((key) => [key, structuredClone(props[key] ?? null)]),
    )
  }

  live(): LiveRun {
    this.followMark()
    const { instance, path } = this.set
    const { mark } = this
    return { ...(instance && { instance }), ...(path && { set: path }), ...(mark && { mark }) }
  }

  async written(path: string): Promise<number> {
    return (await stat(path)).mtimeMs
  }

  private runPass(): FolderPassCounts | undefined {
    const { ctx, ledger } = this.scope
    if (!ctx.status.ready || ctx.building()) {
      this.passWaits = true
      return undefined
    }
    const counts = ledger.back(this.hooks)
    if (ledger.out()) return counts
    if (counts.left > 0) this.passWaits = true
    if (counts.waiting > 0) this.retryLater()
    return counts
  }

  private retryLater(): void {
    this.scope.ledger.again(() => this.pass())
  }

  /** A folder that is out brings its own pass when it returns. */
  private takeWaitingPass(): boolean {
    const waited = this.passWaits
    this.passWaits = false
    return waited && !this.scope.ledger.out()
  }

  /** A node that only a conflict's preview held may be the session's again. */
  private passAfterDecision(event: SyncChange): void {
    const { ledger, started } = this.scope
    if (event.origin !== 'local' || event.kind !== 'decision') return
    const decided = event.changes.some((change) => change.kind === 'set' && change.key === 'status')
    if (!decided || ledger.out() || ledger.unshared().length === 0) return
    queueMicrotask(() => started() && !ledger.out() && this.folderBack())
  }

  private followMark(): void {
    const { connected, welcome } = this.scope.ctx.bridge
    if (connected) this.mark = this.set.isMarked ? welcome?.set.room : undefined
  }
}
