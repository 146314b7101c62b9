// The phase that a session is in, and the progress of joining it or returning to it.
import { keepWorkingText } from '../../storage/index.ts'
import type { ServiceContext } from '../base/index.ts'
import { SWITCHES_NOTE } from '../texts/session-texts.ts'
import type { Joining, SyncPhase } from '../types/index.ts'
import type { RunningSession } from './running-session.ts'

const LIVE_BUSY =
  "Live hasn't answered for a few seconds: it may be saving the Set or loading a plug-in. Collaborators' changes wait and arrive as soon as it answers; nothing is lost."

export interface ReturnProgress {
  stage: 'looking' | 'returning' | 'reading'
  done?: number
  of?: number
}

const isReturnStage = ({ stage }: Joining): boolean =>
  ['looking', 'returning', 'reading'].includes(stage)
const isQuestion = ({ stage }: Joining): boolean => ['replace', 'save', 'stop'].includes(stage)

export class SessionPhase {
  ready = false
  /** Why syncing is paused; `kept` when the person kept their Set as it is. */
  paused: { why: string; kept: boolean } | null = null
  /** Why the session stopped for good. */
  stopped: string | null = null
  /** The host's name as the last report of being offline gave it. */
  offlineHost: string | undefined

  private readonly ctx: Pick<ServiceContext, 'state' | 'store'>
  private readonly run: Pick<RunningSession, 'view' | 'session' | 'start'>
  /** A return is shown over a session that was ready before. */
  private returning = false

  constructor(ctx: SessionPhase['ctx'], run: SessionPhase['run']) {
    this.ctx = ctx
    this.run = run
  }

  update(): void {
    const { view, session } = this.run
    this.joinLook()
    const [sync, detail] = this.judge()
    delete view.syncDetail
    delete view.kept
    delete view.switchesNote
    view.sync = sync
    if (detail) view.syncDetail = detail
    if (sync === 'paused' && this.paused?.kept) view.kept = true
    if (this.ready && !session.sync.relayShares) view.switchesNote = SWITCHES_NOTE
    this.ctx.store.changed()
  }

  /** Moves the joining record on, and ends it once the session stands in Live. */
  joinLook(): void {
    const { view, session } = this.run
    const { joining } = view
    if (!joining || isQuestion(joining)) return
    if ((this.ready && session.sync.broughtIn && !this.returning) || this.stopped || this.paused) {
      this.returning = false
      return this.show(undefined)
    }
    if (joining.stage === 'connecting') {
      const { bytes: shown = 0, ...rest } = joining
      const bytes = session.client.arriving
      if (view.relay.status === 'synced') this.show({ ...rest, stage: 'bringing' })
      else if (bytes !== shown) this.show({ ...rest, ...(bytes > 0 && { bytes }) })
    }
    if (view.joining?.stage !== 'bringing' || !this.ready) return
    const of = session.client.doc.size
    const done = Math.min(of, session.sync.shadow.nodes.size)
    if (of > 0 && (joining.objects?.done !== done || joining.objects.of !== of)) {
      this.show({ ...view.joining, objects: { done, of } })
    }
  }

  showReturn({ stage, done = 0, of = 0 }: ReturnProgress): void {
    const { joining } = this.run.view
    if (joining && (isQuestion(joining) || (this.ready && !isReturnStage(joining)))) return
    if (this.ready) this.returning = true
    const { read: _, ...kept } = joining ?? { stage }
    const counts = stage === 'reading' || (stage === 'returning' && of > 0)
    this.show({ ...kept, stage, ...(counts && { read: { done, of } }) })
  }

  /** A question of a return is about to be shown. */
  beginReturnDialog(): void {
    if (this.ready && !this.run.view.joining) this.returning = true
  }

  endReturnDialog(): void {
    const { joining } = this.run.view
    this.returning = false
    if (joining && isReturnStage(joining) && this.ready) this.show(undefined)
  }

  show(joining: Joining | undefined): void {
    if (joining) this.run.view.joining = joining
    else delete this.run.view.joining
    // Nobody is in sync while the session is still being brought into Live.
    this.run.view.sync = this.judge()[0]
    this.ctx.store.changed()
  }

  private judge(): [phase: SyncPhase, detail?: string | undefined] {
    const { live } = this.ctx.state
    const { status, offline } = this.run.view.relay
    const synced = status === 'synced'
    if (this.stopped) return ['stopped', this.stopped]
    if (this.paused) return ['paused', this.paused.why]
    if (!this.ready) return [synced ? 'syncing' : 'connecting']
    if (live.status !== 'connected') return ['live-lost', live.detail]
    if (synced && live.busy !== undefined) return ['live-busy', LIVE_BUSY]
    if (synced) return [this.run.view.joining ? 'syncing' : 'in-sync']
    if (status === 'connecting' && !offline) return ['connecting']
    const why = offline?.text ?? "Can't reach the session server right now."
    const host = this.offlineHost ?? this.run.start.hostName
    const watches = this.run.view.access === 'viewer'
    return ['offline', `${why} ${keepWorkingText(offline?.reason ?? 'unknown', host, watches)}`]
  }
}
