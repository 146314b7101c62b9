// Keeps the document's automation lanes and clip envelopes in step with Live, apart from the planner.
// It works in cycles, one at a time: read Live's lanes, share what the person drew, write what
// collaborators drew. An `AutomationIo` does the reading and writing.
import { Emitter, messageOf, noopLogger } from '@vantoro/core'
import type {
  ApplyResult,
  Cancel,
  Doc,
  DocChange,
  DocOp,
  Logger,
  Point,
  Props,
  SyncChange,
  SyncClient,
} from '@vantoro/core'
import { LANES_TOLD_MS, TOLD_MS, samePoints } from '../../context/index.ts'
import type { OwnTime, SongTimes } from '../../context/index.ts'
import type { Computer } from '../../live/index.ts'
import type { AutomationIo, AutomationOutcome, LaneRecord } from '../../sets/index.ts'
import { AgreedLanes, withoutMirrored } from './agreed-lanes.ts'
import { sameCurve } from './compare-lanes.ts'
import { DocLaneIndex } from './doc-lanes.ts'
import { LaneBaseline, isSwapped } from './lane-baseline.ts'
import type { LaneRead, LanesById } from './lane-baseline.ts'
import { timeOps } from './lane-edits.ts'
import { LaneIds } from './lane-ids.ts'

/**
 * "host": Live's lanes become the session's. "union": those that the session lacks are added.
 * "join": the session's replace Live's. "return": Live's are read and held for a return's merge.
 * "saved": the Set was saved under another name. Its lanes are the same ones, if they were known before.
 */
export type AutomationStart = 'host' | 'union' | 'join' | 'return' | 'saved'

export interface AutomationOptions {
  computer: Pick<Computer, 'clock' | 'platform'>
  /** False turns every write into a notice. */
  autoMerge?: boolean | undefined
  logger?: Logger | undefined
  /** Shows a notice inside Live. */
  notify?: (text: string) => void
  /** Document ids of the devices that Live reloaded lately, or since then. */
  reloadedDevices?: (since?: number) => Iterable<string>
  times?: () => SongTimes
  /** What takes back the automation of the step that Live has just taken back. */
  drawingsBack?: () => readonly DocOp[]
  /** Submits lane operations; without it they go straight to the client. */
  share?: (ops: DocOp[], options: { sync: boolean }) => ApplyResult[]
  writeDelayMs?: number
}

export interface AutomationEvents {
  captured: [{ lanes: number; changed: number }]
  /** What Live had before the session's lanes were written into it. */
  found: [lanes: LaneRecord[]]
  pending: []
  /** Through a file: nothing is left to merge. */
  inStep: []
  /** Comes before `agreedLanes` has them. */
  merged: [{ lanes: number; reloading: boolean }]
  problem: [text: string]
  unplaced: [text: string]
}

/** One start of an io. After every wait, work checks that its run is still the current one. */
interface Run {
  io: AutomationIo
  /** Live is opening a rewritten Set. */
  reloading: boolean
  /** A "join" start got no read: the first one that comes makes up for it. */
  joinsLate?: boolean
  /** Through a file: the person's latest time since the last save. All lanes have moved with it. */
  followed: { time: OwnTime; at: number } | null
}

/**
 * What moves clips also moves the automation under them, which Live tells sooner. If the session refuses the
 * clips, it must refuse that too, and so has to hear of them first.
 */
const READ_DELAY_MS = 100
/** For whoever draws without a pause. */
const LONGEST_DELAY_MS = 300
/** While the person records. */
const TAKE_LOOK_MS = 1000

export const saveKeys = (platform: NodeJS.Platform): string =>
  platform === 'darwin' ? 'Cmd+S' : 'Ctrl+S'

const bringsDevice = (doc: Doc, change: DocChange): boolean =>
  change.kind === 'create'
    ? change.node.type === 'device'
    : change.kind === 'move' && doc.get(change.id)?.type === 'device'

export class ArrangementAutomation extends Emitter<AutomationEvents> {
  /** Live has just opened the Set of somebody whose Live doesn't tell of all clips' envelopes. */
  sharesForGiver = false

  private readonly client: SyncClient
  private readonly options: AutomationOptions
  private readonly log: Logger
  private readonly ids = new LaneIds()
  /** What was read may have moved with clips, and Live has had the time to tell of those. */
  private hasAwaitedClips = false
  private readonly docLanes = new DocLaneIndex()
  private readonly baseline = new LaneBaseline()
  private readonly agreed: AgreedLanes

  private run: Run | null = null
  /** When the last read of what Live has now began; a Set file may be older than a reload. */
  private readAt = -Infinity
  /** Rises at every stop, so that a start that still waits knows it was overtaken. */
  private epoch = 0
  /** The running cycle; it never fails. */
  private busy: Promise<void> | null = null
  private again = false
  private cancelCycle: Cancel | null = null
  private cycleAt = Infinity
  private stopListening: Cancel | null = null
  /** When Live told of lanes that are yet to be read. `during`: the answer before the request that it carried out. */
  private told: { first: number; last: number; during: number | null } | null = null
  private pendingNotified = false
  /** By lane: what Live has just got. */
  private written: ReadonlyMap<string, ReadonlySet<string>> | undefined
  /** While what a read brought is submitted: the lanes as Live had them before. */
  private former: LanesById | null = null
  /** Live's lanes are from before, such as those of tracks made at home: sharing them is no edit that could be undone. */
  private areEarlier = false
  /** While a return's read is held for its merge, cycles do nothing. */
  private returnHold: { io: AutomationIo; read: LaneRead | null; saves: number } | null = null

  constructor(client: SyncClient, options: AutomationOptions) {
    super()
    this.client = client
    this.options = options
    this.log = options.logger ?? noopLogger
    this.agreed = new AgreedLanes(client)
  }

  get current(): AutomationIo | null {
    return this.run?.io ?? null
  }

  /** Switches to the io and makes a first cycle. Fails when the io can't start. */
  async start(io: AutomationIo, mode: AutomationStart): Promise<void> {
    if (mode === 'saved' && (!this.run || this.run.joinsLate)) mode = 'union'
    const held = this.returnHold !== null && mode !== 'host' && mode !== 'return'
    if (held && io === this.current) {
      this.log.info("a start while a return's read is held for its merge: it goes on as it is")
      return
    }
    this.stop()
    const { epoch } = this
    while (this.busy) await this.busy
    if (this.epoch !== epoch) return
    const run = (this.run = { io, reloading: false, followed: null })
    if (!held) this.returnHold = null
    this.stopListening = this.client.on('change', (change) => this.onDocChange(change))
    await this.asCycle(run, async () => {
      await io.start((isUndrawn) => {
        if (this.run !== run) return
        if (isUndrawn) return this.refreshIn(0)
        this.readLater()
      })
      if (this.run === run && !held) await this.firstCycle(run, mode)
    })
  }

  stop(): void {
    const { run } = this
    this.epoch++
    this.cancelCycle?.()
    this.stopListening?.()
    this.run = this.cancelCycle = this.stopListening = null
    this.again = false
    this.baseline.forgetWaits()
    this.docLanes.forget()
    run?.io.stop()
  }

  /** Runs a cycle, at once or after the one that is running. */
  refresh(): void {
    const { run } = this
    if (!run) return
    const early = this.tooEarlyBy()
    if (early > 0) return this.refreshIn(early)
    this.told = null
    if (this.busy) {
      this.again = true
      return
    }
    this.asCycle(run, () => this.syncNow(run)).catch((error: unknown) => {
      this.log.error('arrangement automation sync failed', { error: messageOf(error) })
      this.emit('problem', `Arrangement automation sync failed: ${messageOf(error)}`)
    })
  }

  /** Of a lane that the person is changing or deleting: what Live had there until now. */
  pointsBefore(id: string): Point[] | undefined {
    const lane = (this.former ?? this.baseline.lanes).get(id)
    // The scripting interface tells only an envelope's loop.
    return lane?.api ? undefined : lane?.points
  }

  /** The person has moved time. If the session refuses that, it must refuse the automation that moved as well. */
  followTime(): void {
    const { agreed, baseline, client, run } = this
    const times = this.options.times?.()
    if (run?.io.mode !== 'save') return this.refresh()
    if (!times?.own || times.own === run.followed?.time || this.returnHold) return
    // Live tells of it only with the next save. Until then others draw where the clips are now.
    run.followed = { time: times.own, at: this.options.computer.clock.now() }
    const former = baseline.lanes
    baseline.follow(times.own)
    agreed.follow(times.own)
    const back = this.options.drawingsBack?.() ?? []
    const ops = back.length > 0 ? [...back] : timeOps(client.doc, times)
    if (ops.length > 0) this.share(ops, former)
  }

  retryUnplaced(): boolean {
    return this.current?.retryUnplaced?.() ?? false
  }

  // ---- resume points and returns ----

  setAgreed(lanes: readonly LaneRecord[] | 'unknown'): void {
    this.agreed.set(lanes === 'unknown' ? lanes : this.ids.byId(lanes))
  }

  agreedLanes(): LaneRecord[] {
    const lanes = this.agreed.list(this.baseline.lanes)
    // What Live has dropped with a load since it was read would look deleted after a return.
    const reloaded = new Set(this.options.reloadedDevices?.(this.readAt))
    const isAgreed = (lane: LaneRecord): boolean => !isSwapped(lane, { reloaded })
    return lanes.every(isAgreed) ? lanes : lanes.filter(isAgreed)
  }

  /** By id, as the session had them when they were sent: Live may have them already. */
  lanesOnTheWay(): Record<string, Props> {
    return Object.fromEntries(Array.from(this.agreed.onTheWay, ([id, { props }]) => [id, props]))
  }

  get returnRead(): boolean {
    return Boolean(this.returnHold?.read)
  }

  returnLanesRead(): LaneRecord[] | null {
    const read = this.returnHold?.read
    return read ? Array.from(read.lanes.values(), withoutMirrored) : null
  }

  /** Puts the held read into the two documents of a return's merge; false without one. */
  putReturn(base: Doc, mine: Doc, pointDoc?: Doc | null): boolean {
    const read = this.returnHold?.read
    if (!read) return false
    this.agreed.putReturn(read, base, mine, pointDoc)
    this.log.info("a return's lanes go into its merge", {
      lanes: read.lanes.size,
      owners: read.owners.size,
      agreed: this.agreed.count,
    })
    return true
  }

  /** Reads anew for the return, and gives the number of lanes that moved since the held read. */
  async returnReadAgain(): Promise<number> {
    const { run, returnHold: hold } = this
    if (!run || !hold?.read || hold.io !== run.io) return 0
    const saves = run.io.savesSeen ?? 0
    if (run.io.mode === 'save' && saves <= hold.saves) return 0
    const before = hold.read.lanes
    const read = await this.read(run)
    if (!read) return 0
    hold.read = read
    hold.saves = saves
    const moved = (id: string): boolean => {
      const [was, is] = [before.get(id), read.lanes.get(id)]
      return !was || !is || !sameCurve(was, is)
    }
    return [...new Set([...before.keys(), ...read.lanes.keys()])].filter(moved).length
  }

  returnMerged(): void {
    const read = this.returnHold?.read
    this.returnHold = null
    if (read) this.baseline.giveWay(this.client.doc, this.agreed.asKnown(read), read.owners)
    this.areEarlier = true
    this.refresh()
  }

  // ---- cycles ----

  private async asCycle(run: Run, work: () => Promise<void>): Promise<void> {
    let done = (): void => {}
    this.busy = new Promise((resolve) => (done = resolve))
    try {
      await work()
    } finally {
      this.busy = null
      done()
      run.io.cycleDone?.()
      if (this.again) {
        this.again = false
        this.refresh()
      }
    }
  }

  private async firstCycle(run: Run, mode: AutomationStart): Promise<void> {
    if (mode === 'return') {
      const hold = (this.returnHold = { io: run.io, read: null as LaneRead | null, saves: 0 })
      hold.read = await this.read(run)
      hold.saves = run.io.savesSeen ?? 0
      return
    }
    const read = await this.read(run)
    run.joinsLate = !read && mode === 'join'
    if (!read) return
    const { doc } = this.client
    if (mode === 'join') {
      this.giveWay(read)
      if (this.sharesForGiver) this.shareEnvelopes(read)
    } else {
      const base = [...read.lanes].filter(([id]) => mode === 'union' && doc.has(id))
      this.areEarlier = mode !== 'saved'
      if (this.areEarlier) this.baseline.rebase(new Map(base), read.owners)
      this.capture(read, mode === 'host')
    }
    await this.writeChanged(run, read, run.io.mode === 'save')
  }

  /** Those that the session lacks, and the loops of those that it has. */
  private shareEnvelopes(read: LaneRead): void {
    const { doc } = this.client
    const isTold = ([id, { type, api }]: [string, LaneRecord]): boolean =>
      type !== 'envelope' || Boolean(api ? doc.get(id)?.props.loop : doc.has(id))
    this.baseline.rebase(new Map([...read.lanes].filter(isTold)), read.owners)
    this.sharesForGiver = false
    this.areEarlier = true
    this.capture(read, false)
  }

  private async syncNow(run: Run): Promise<void> {
    if (this.returnHold) return
    const read = await this.read(run)
    if (!read) return
    // The file is from before the person moved time.
    if (run.followed && run.followed.at > (read.savedAt ?? -Infinity)) return
    run.followed = null
    if (run.joinsLate) this.joinLate(read)
    run.joinsLate = false
    // A file is merged only with the first read after its save.
    const awaitsClips =
      run.io.mode === 'live' && this.options.times?.().own === null && this.baseline.hasMoved(read)
    this.hasAwaitedClips = awaitsClips && !this.hasAwaitedClips
    if (this.hasAwaitedClips) return this.readLater()
    // By the next resume point, the person or the session may have gone on.
    const noteAgreed = (): unknown => this.agreed.list(this.baseline.lanes)
    noteAgreed()
    this.capture(read, false)
    if (this.baseline.isAhead) this.refreshIn(LANES_TOLD_MS)
    await this.writeChanged(run, read, run.reloading)
    noteAgreed()
  }

  /** The person has been working meanwhile: a lane that the session lacks is shared, unless it is known to be older. */
  private joinLate(read: LaneRead): void {
    const { doc } = this.client
    const { earlier = [] } = read
    const base = [...read.lanes].filter(
      ([id, { points }]) => doc.has(id) || earlier.some((old) => samePoints(old, points)),
    )
    this.giveWay({ ...read, lanes: new Map(base) })
  }

  /** The session's lanes are to replace these, which are nobody's work: also not at a return from here. */
  private giveWay(found: LaneRead): void {
    this.baseline.giveWay(this.client.doc, found.lanes, found.owners)
    this.agreed.set(this.agreed.asKnown(found))
    this.emit('found', Array.from(found.lanes.values(), withoutMirrored))
  }

  private async read(run: Run): Promise<LaneRead | null> {
    let problem: string
    const at = run.io.mode === 'save' ? -Infinity : this.options.computer.clock.monotonic()
    try {
      const answer = await run.io.read()
      if (this.run !== run || answer === null) return null
      if (typeof answer !== 'string') {
        this.readAt = at
        return { ...answer, lanes: this.ids.byId(answer.lanes) }
      }
      problem = `Arrangement automation not synced: ${answer}`
    } catch (error) {
      problem = `Could not read arrangement automation from ${run.io.label}: ${messageOf(error)}`
    }
    if (this.run === run) this.emit('problem', problem)
    return null
  }

  private capture(read: LaneRead, livesWord: boolean): void {
    const { client, baseline } = this
    const { reloadedDevices, times } = this.options
    const reloaded = new Set(reloadedDevices?.())
    const former = baseline.lanes
    const now = this.options.computer.clock.monotonic()
    const drawnAt = (id: string): number => this.docLanes.drawnAt(id)
    const options = { livesWord, reloaded, times: times?.(), late: this.written, drawnAt, now }
    const ops = baseline
      .capture(client.doc, read, options)
      .filter((op) => op.op !== 'splice' || !options.times?.goesBack(op))
    const sync = this.areEarlier
    this.areEarlier = false
    if (client.role === 'viewer') return
    if (ops.length > 0) {
      baseline.noteResults(this.share(ops, former, sync))
      const waiting = baseline.refusedCount
      this.log.info('shared arrangement automation', {
        changes: ops.length,
        ...(waiting > 0 && { waiting }),
      })
    }
    this.emit('captured', { lanes: read.lanes.size, changed: ops.length })
  }

  /** `former`: the lanes as Live had them before. */
  private share(ops: DocOp[], former: LanesById, sync = false): ApplyResult[] {
    const { share = (all, options) => this.client.submit(all, options) } = this.options
    this.former = former
    try {
      return share(ops, { sync })
    } finally {
      this.former = null
    }
  }

  private async writeChanged(run: Run, read: LaneRead, onlyAnnounce: boolean): Promise<void> {
    if (this.run !== run) return
    const { doc } = this.client
    const wanted = this.docLanes.under(doc, read.owners)
    const changed = this.baseline.changedLanes(doc, read, wanted)
    for (const id of changed)
      if (wanted.has(id) && !this.reachesLive(wanted.get(id)!)) changed.delete(id)
    if (changed.size === 0) {
      this.pendingNotified = false
      if (run.io.mode === 'save') this.emit('inStep')
      return
    }
    if (onlyAnnounce || this.options.autoMerge === false) {
      this.announcePending()
      return
    }
    if (this.options.times?.().staysForTake) return this.refreshIn(TAKE_LOOK_MS)
    this.agreed.sending(changed)
    let outcome: AutomationOutcome
    try {
      outcome = await run.io.write(this.desired(read, wanted), changed)
    } catch (error) {
      outcome = { ok: false, reason: messageOf(error) }
    }
    if (this.run !== run) return
    if (outcome.ok) {
      this.emit('merged', { lanes: changed.size, reloading: outcome.reloading })
      this.takeOutcome(run, read, outcome)
    } else if (outcome.retryOnSave) {
      this.log.info('arrangement automation merge postponed', { reason: outcome.reason })
      this.announcePending()
    } else if (!outcome.retried)
      this.emit('problem', `Could not write arrangement automation: ${outcome.reason}`)
  }

  private desired(read: LaneRead, wanted: LanesById): Map<string, LaneRecord[]> {
    const desired = new Map(Array.from(read.owners, (owner) => [owner, [] as LaneRecord[]]))
    for (const lane of wanted.values()) desired.get(lane.parent)?.push(lane)
    // A Set file loses every lane that isn't asked for.
    for (const [id, lane] of read.lanes) {
      if (!wanted.has(id) && this.baseline.stays(this.client.doc, id, lane, wanted))
        desired.get(lane.parent)?.push(lane)
    }
    return desired
  }

  private takeOutcome(run: Run, read: LaneRead, outcome: AutomationOutcome & { ok: true }): void {
    for (const { target } of outcome.unresolved) {
      this.emit(
        'unplaced',
        `Automation for ${target} could not be placed (that parameter does not exist in this Set)`,
      )
    }
    this.noteWritten(read, outcome.lanes)
    const agree = (): void => {
      const lanes = this.ids.byId(outcome.lanes)
      this.agreed.sent(lanes)
      this.baseline.agree(this.client.doc, read, lanes)
    }
    if (outcome.reloading && outcome.confirmed) {
      run.reloading = true
      const reloaded = (loaded: boolean): void => {
        run.reloading = false
        if (this.run !== run) return
        if (loaded) agree()
        else this.log.warn('Live did not load the merged Set; merging again on the next save')
        this.refresh()
      }
      outcome.confirmed.then(reloaded, () => reloaded(false))
    } else agree()
    this.pendingNotified = false
    if (outcome.reloading) {
      this.options.notify?.("Vantoro: merging collaborators' automation — reloading the Set")
    }
  }

  private noteWritten(read: LaneRead, lanes: readonly LaneRecord[]): void {
    const wordsOf = (lane?: LaneRecord): Set<string> => new Set(lane?.points.map(String))
    const written = new Map(
      Array.from(this.ids.byId(lanes), ([id, lane]) => [
        id,
        wordsOf(lane).difference(wordsOf(read.lanes.get(id))),
      ]),
    )
    this.written = written
    this.options.computer.clock.after(TOLD_MS, () => {
      if (this.written === written) this.written = undefined
    })
  }

  private announcePending(who = 'A collaborator'): void {
    this.emit('pending')
    if (this.pendingNotified) return
    this.pendingNotified = true
    const keys = saveKeys(this.options.computer.platform)
    this.options.notify?.(
      `Vantoro: ${who} changed arrangement automation — press ${keys} to merge it`,
    )
  }

  private onDocChange(change: SyncChange): void {
    const { baseline } = this
    const at = change.origin === 'remote' ? this.options.computer.clock.monotonic() : undefined
    const drawn = this.docLanes.follow(this.client.doc, change.changes, at)
    if (change.origin === 'local') baseline.forgetFormer(change.changes)
    else this.current?.noteRemote?.()
    // A local change that no read brought is the person's undo, or their decision of a conflict.
    const isToWrite = drawn.length > 0 && !this.former
    if (this.current?.mode === 'save') {
      const isToMerge = change.origin !== 'local' && drawn.some((lane) => this.reachesLive(lane))
      if (isToMerge && !this.returnHold)
        this.announcePending(change.origin === 'remote' ? change.batch.actor.name : undefined)
      return
    }
    // A refused lane may have lacked this device; an awaited envelope can now get its loop.
    const endsWait = change.changes.some(
      (one) =>
        (one.kind === 'create' && baseline.awaits(one.node.id)) ||
        (baseline.refusedCount > 0 && bringsDevice(this.client.doc, one)),
    )
    if (!isToWrite && !endsWait) return
    this.refreshIn(this.options.writeDelayMs ?? 30)
  }

  /** A lane that went with its track or clip never does, nor one for which a Set's file has no place. */
  private reachesLive(lane: LaneRecord): boolean {
    return this.client.doc.has(lane.parent) && this.current?.takes?.(lane) !== false
  }

  private readLater(): void {
    const last = this.options.computer.clock.monotonic()
    const times = this.options.times?.()
    const during = times?.isWriting ? times.answeredAt : null
    this.told = { first: this.told?.first ?? last, last, during }
    this.refreshIn(READ_DELAY_MS)
  }

  /** Live is yet to tell of the clips that the person moved with the automation. */
  private tooEarlyBy(): number {
    const { told, options } = this
    const times = options.times?.()
    if (times?.own) return 0
    if (!told) return this.current?.hasNews ? READ_DELAY_MS : 0
    const now = options.computer.clock.monotonic()
    if (times && told.during !== null) {
      const isStill = times.isWriting && times.answeredAt === told.during
      told.first = told.last = isStill ? now : Math.max(told.last, times.answeredAt)
      if (!isStill) told.during = null
    }
    if (this.current?.hasNews) told.last = now
    return Math.min(told.last + READ_DELAY_MS, told.first + LONGEST_DELAY_MS) - now
  }

  private refreshIn(ms: number): void {
    const { clock } = this.options.computer
    const at = clock.monotonic() + ms
    if (this.cancelCycle && this.cycleAt <= at) return
    this.cancelCycle?.()
    this.cycleAt = at
    this.cancelCycle = clock.after(ms, () => {
      this.cancelCycle = null
      this.refresh()
    })
  }
}
