// One stretch of real-time automation, from the request to start until the stop. It owns everything that
// a stop must end, so work that is still waiting then can't touch a later start.
import { Queue, messageOf, noopLogger, textsOf } from '@vantoro/core'
import type { Cancel, Logger } from '@vantoro/core'
import { KeyedTimers } from '../../context/index.ts'
import { BridgeError, IdMap } from '../../live/index.ts'
import type { AutomationUpdate, Computer, LiveBridge } from '../../live/index.ts'
import type {
  AutomationOutcome,
  AutomationSnapshot,
  DesiredLanes,
  LaneRecord,
  ToldLane,
} from '../../sets/index.ts'
import { keyOf } from './helper-protocol.ts'
import type { Grants, LiveLane } from './helper-protocol.ts'
import { LaneForms } from './lane-forms.ts'
import { LaneMirror } from './lane-mirror.ts'
import { LaneRetries } from './lane-retries.ts'
import { LaneWrite } from './lane-write.ts'

const LOST_GRACE_MS = 20_000
const LATE_RETRY_MS = 30_000
/** Losing track again within this time asks for nothing: all lanes are on their way. */
const ANNOUNCEMENT_GRACE_MS = 20_000
const WRITE_TIMEOUT_MS = 30_000
const TIMEOUT_MS = { start: 15_000, resync: 15_000, stop: 5000, write: WRITE_TIMEOUT_MS }

export const NOT_IN_STEP: AutomationOutcome = {
  ok: false,
  reason: 'arrangement automation is not in step with Live right now',
  retried: true,
}

export type HelperBridge = Pick<LiveBridge, 'request' | 'on'>

export interface LiveMemoryOptions {
  computer: Pick<Computer, 'clock'>
  /** Without one, ids and targets pass unchanged. */
  ids?: IdMap
  /** Whether this owner, by its document id, may appear in snapshots. */
  knows?: (docId: string) => boolean
  /** The person has drawn in a clip of which the session knows nothing, or nothing any more. */
  drawnUnknown?: (now: LaneRecord | null, before: LaneRecord | null) => void
  /** Asks for clip envelopes, and for their loops too. */
  clips?: boolean
  loops?: boolean
  logger?: Logger | undefined
  startTimeoutMs?: number
  lostGraceMs?: number
  debounceMs?: number
  catchUpMs?: number
  retryMs?: number
  lateRetryMs?: number
}

export class HelperSession {
  readonly grants: Grants = { clipsOn: false, loopsOn: false, removeOn: false }
  private phase: 'starting' | 'on' | 'off' = 'starting'
  private readonly bridge: HelperBridge
  private readonly options: LiveMemoryOptions
  private readonly changed: (isUndrawn: boolean) => void
  private readonly log: Logger
  private readonly ids: IdMap
  private readonly mirror: LaneMirror
  private readonly forms: LaneForms
  private readonly retries: LaneRetries
  private readonly timers: KeyedTimers<'notice' | 'lost'>
  private readonly listeners: Cancel[]
  /** The helper stopped answering. */
  private lost: { at: number; reported: boolean } | null = null
  private starting: { synced(): void; fail(error: unknown): void } | null = null
  private readonly writes = new Queue()
  /** By key: the envelopes that changed since the last read, as they were before. */
  private readonly drawn = new Map<string, LiveLane | undefined>()
  /** Live has told of no lane since the last read: only clips and tracks came, or are gone. */
  private isUndrawn = true

  constructor(bridge: HelperBridge, options: LiveMemoryOptions, changed: HelperSession['changed']) {
    const { computer, logger: log = noopLogger, ids = new IdMap() } = options
    const { retryMs = 3000, lateRetryMs = LATE_RETRY_MS } = options
    const { clock } = computer
    this.bridge = bridge
    this.options = options
    this.changed = changed
    this.log = log
    this.ids = ids
    this.timers = new KeyedTimers(clock)
    this.forms = new LaneForms(ids, this.grants)
    this.retries = new LaneRetries({ clock, retryMs, lateRetryMs, due: () => this.notice() })
    this.mirror = new LaneMirror({
      clock,
      log,
      changed: (lane, before) => {
        if (lane ?? before) this.isUndrawn = false
        this.noteDrawn(lane ?? before, before)
        this.notice()
      },
      lostTrack: (why) => this.lostTrack(why),
      synced: () => {
        this.starting?.synced()
        this.notice()
      },
    })
    this.listeners = [
      bridge.on('lanes', (update) => this.mirror.fold(update)),
      bridge.on('automation', (update) => this.noteState(update)),
    ]
  }

  /** Done once the helper has granted the start and announced every lane. */
  async start(): Promise<void> {
    const { computer, startTimeoutMs = 10_000 } = this.options
    const tooLate = `Vantoro in Live didn't start real-time arrangement automation within ${Math.round(startTimeoutMs / 1000)} s`
    const cancel = computer.clock.after(startTimeoutMs, () =>
      this.starting?.fail(new BridgeError('timeout', tooLate)),
    )
    try {
      await new Promise<void>((resolve, fail) => {
        const announced = new Promise<void>((synced) => (this.starting = { synced, fail }))
        const answered = this.askToStart().then(() => computer.clock.monotonic())
        Promise.all([answered, announced]).then(([at]) => resolve(this.mirror.noteTold(at)), fail)
      })
    } finally {
      cancel()
      this.starting = null
    }
    if (this.phase === 'starting') this.phase = 'on'
  }

  stop({ tellHelper }: { tellHelper: boolean }): void {
    this.phase = 'off'
    for (const remove of this.listeners) remove()
    this.timers.clear()
    this.retries.stop()
    this.mirror.stop()
    this.starting?.fail(new Error('arrangement automation was stopped while it started'))
    // A Live that is gone needs no telling.
    if (tellHelper) this.request('stop').catch(() => {})
  }

  get hasNews(): boolean {
    return this.timers.has('notice') && !this.isUndrawn
  }

  /** Tells the listener soon that there is something to read; a burst gives one call. */
  notice(): void {
    if (this.phase !== 'on' || !this.mirror.synced || this.timers.has('notice')) return
    this.timers.set('notice', this.options.debounceMs ?? 15, () => this.changed(this.isUndrawn))
  }

  read(): AutomationSnapshot | string | null {
    if (this.phase !== 'on') return null
    if (this.lost) return this.lostText(this.lost)
    const { mirror, forms, ids } = this
    if (!mirror.synced) return null
    this.drawn.clear()
    this.isUndrawn = true
    const { knows = () => true } = this.options
    const listed = mirror.owners.ids.concat(this.grants.clipsOn ? mirror.clips.ids : [])
    const owners = new Set(listed.map((id) => ids.toDoc(id)).filter((id) => knows(id)))
    const told = new Map<LaneRecord, readonly ToldLane[]>()
    const lanes = [...mirror.lanes.values()].flatMap((lane) => {
      const record = mirror.isListed(lane) ? forms.toRecord(lane) : null
      if (!record || !owners.has(record.parent)) return []
      told.set(record, lane.told!)
      return [record]
    })
    const unreadable = new Set(Array.from(mirror.unreadable.values(), (name) => forms.idOf(name)))
    const { incomplete, tellsAfterMs } = mirror
    return { owners, lanes, unreadable, incomplete, told, tellsAfterMs }
  }

  /** Writes run one after another. */
  write(desired: DesiredLanes, changed: ReadonlySet<string>): Promise<AutomationOutcome> {
    const write = (): Promise<AutomationOutcome> | AutomationOutcome => {
      if (this.phase !== 'on' || !this.mirror.synced || this.lost) return NOT_IN_STEP
      const { mirror, forms, retries, grants, log } = this
      return new LaneWrite({
        clock: this.options.computer.clock,
        mirror,
        forms,
        retries,
        grants,
        log,
        catchUpMs: this.options.catchUpMs ?? 2000,
        send: async (ops) => (await this.request('write', { ops })).results,
        isStopped: () => this.phase === 'off',
        changed: () => {
          this.isUndrawn = false
          this.notice()
        },
        lostTrack: (why) => this.lostTrack(why),
      }).run(desired, changed)
    }
    return this.writes.run(write)
  }

  retryUnplaced(): boolean {
    const unplaced = this.retries.unplacedCount
    this.log.debug('arrangement automation: a device came', { phase: this.phase, unplaced })
    if (this.phase !== 'on' || unplaced === 0) return false
    this.retries.unblockUnplaced()
    this.notice()
    return true
  }

  /** By the next read, Live may have deleted the clips that the session has lost. */
  tellLate(): void {
    const { knows, drawnUnknown } = this.options
    const recordOf = (lane?: LiveLane): LaneRecord | null =>
      lane ? this.forms.toRecord(lane) : null
    for (const [key, before] of this.drawn) {
      const lane = this.mirror.lanes.get(key)
      const { parent } = lane ?? before ?? {}
      if (parent !== undefined && knows?.(this.ids.toDoc(parent))) continue
      this.drawn.delete(key)
      drawnUnknown?.(recordOf(lane), recordOf(before))
    }
  }

  private noteDrawn(lane: LiveLane | undefined, before: LiveLane | undefined): void {
    const { mirror, drawn } = this
    // What is deleted takes its automation with it.
    if (!lane || lane.api || !mirror.synced || !mirror.isListed(lane)) return
    if (!drawn.has(keyOf(lane))) drawn.set(keyOf(lane), before)
    this.tellLate()
  }

  private request(op: keyof typeof TIMEOUT_MS, fields = {}): Promise<Record<string, unknown>> {
    return this.bridge.request({ t: 'automation', op, ...fields }, TIMEOUT_MS[op])
  }

  private async askToStart(): Promise<void> {
    const { grants } = this
    const clips = this.options.clips === true
    const loops = clips && this.options.loops === true
    const answer = await this.request('start', { ...(clips && { clips }), ...(loops && { loops }) })
    if (answer.ok !== true) {
      const reason = (typeof answer.reason === 'string' && answer.reason) || 'it gave no reason'
      throw new Error(`Vantoro in Live couldn't start real-time arrangement automation: ${reason}`)
    }
    grants.clipsOn = clips && answer.clips === true
    grants.loopsOn = grants.clipsOn && loops && answer.loops === true
    grants.removeOn = answer.remove === true
    // A list that was announced since is newer, though it may have been heard first.
    const { mirror } = this
    mirror.fold({
      ...(mirror.owners.ids.length === 0 &&
        Array.isArray(answer.owners) && { owners: textsOf(answer.owners) }),
      ...(mirror.clips.ids.length === 0 &&
        grants.clipsOn &&
        Array.isArray(answer.clipOwners) && { clips: textsOf(answer.clipOwners) }),
      items: [],
    })
  }

  private lostTrack(why: string): void {
    const { log, mirror, phase } = this
    if (phase === 'off') return
    if (phase === 'starting' || mirror.announcementAgeMs < ANNOUNCEMENT_GRACE_MS) {
      log.debug('arrangement automation: left out of the announcement', { why })
      return
    }
    mirror.expectAnnouncement()
    log.warn(
      "arrangement automation: this app lost track of Live's lanes; asking for all of them again",
      { why },
    )
    this.request('resync').catch((error: unknown) => {
      log.warn('could not ask the script for the lanes again', { error: messageOf(error) })
    })
  }

  private noteState({ event, state }: AutomationUpdate): void {
    if (event !== 'state') return
    if (state === 'ready') this.lost = null
    else {
      this.log.warn('arrangement automation: the helper inside Live stopped answering', { state })
      this.lost = { at: this.options.computer.clock.monotonic(), reported: false }
    }
    this.notice()
  }

  /** Most silences end by themselves, so the person hears only of a long one, and once. */
  private lostText(lost: { at: number; reported: boolean }): string | null {
    if (lost.reported) return null
    const { computer, lostGraceMs = LOST_GRACE_MS } = this.options
    const left = lost.at + lostGraceMs - computer.clock.monotonic()
    if (left > 0) {
      this.timers.set('lost', left + 50, () => {
        if (this.lost) this.notice()
      })
      return null
    }
    lost.reported = true
    return "Vantoro in Live stopped answering about the Arrangement's automation"
  }
}
