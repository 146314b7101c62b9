// Collaborators' copies of their Set: the person resyncs from one, or starts from one when they join.
import { textOf } from '@vantoro/core'
import type { SessionOptions } from '../../session/index.ts'
import { resyncLine } from '../../sets/index.ts'
import type { ResyncOutcome, ResyncReport } from '../../sets/index.ts'
import type { CallTable, Flow, ServiceContext } from '../base/index.ts'
import { joinAfter, joinCopyStep } from '../texts/join-copy.ts'
import type { RunningSession } from './running-session.ts'
import { runningSession } from './session-controls.ts'

/**
 * Lets a person take over a collaborator's copy of the Set, by a resync during the session or as
 * the starting point when joining. For a join it only supplies options and shows the progress
 * events. For a resync it marks the view as running, sends the request through sync and replaces
 * the mark with the outcome. Reports coming from sync itself are told in the session or, for a
 * copy sent to someone joining, only logged.
 */
export class SetCopiesFlow implements Flow {
  readonly calls: CallTable = {
    'session.resync': ({ peerId }) => this.resync(runningSession(this.ctx), textOf(peerId)),
  }

  private readonly ctx: ServiceContext

  constructor(ctx: ServiceContext) {
    this.ctx = ctx
  }

  sessionOptions({ start, hosting }: RunningSession): Partial<SessionOptions> {
    const { options, computer } = this.ctx
    const { openInLive: open } = options
    const asked = open && {
      // Live's program is read when a file is opened, not when the session is set up, since the
      // welcome may not be there yet.
      openInLive: (path: string) =>
        open(path, { program: this.ctx.live.welcome?.live.program }, computer),
    }
    // A virtual Live can't be asked to open a file.
    const byDefault = !options.bridge && computer.env.KESTRIN_JOIN_COPY !== '0' && { ...asked }
    // A given option wins, even false. Otherwise copies are on unless a bridge is set or
    // KESTRIN_JOIN_COPY is '0'. Without openInLive the default is an empty object, which still
    // counts as on.
    const joinCopy = options.joinCopy ?? byDefault
    return {
      ...(asked && { automation: asked }),
      ...(start.take && !hosting && joinCopy && { joinCopy }),
    }
  }

  wire(run: RunningSession): void {
    const { state } = this.ctx
    run.on(run.session, 'joinCopy', (event) => {
      // Progress goes to two places, as a join can have a pending step, a joining record, or both.
      if (state.pending?.kind === 'join') state.pending.step = joinCopyStep(event)
      if (run.view.joining) run.phase.show(joinAfter(run.view.joining, event))
    })
    run.on(run.session.sync, 'resync', (report) => this.onReport(run, report))
  }

  private async resync(run: RunningSession, peerId: string): Promise<string> {
    const { session, view } = run
    const { resync } = session.sync
    if (resync.running) return 'A resync is under way already.'
    const peer = session.client.peers.find(({ clientId }) => clientId === peerId)
    // An empty id passes: no collaborator was named, so the request goes out with an empty name
    // and the view says 'your collaborator'.
    if (peerId && !peer) return "That collaborator isn't in the session any more."
    view.resync = { ...view.resync, running: peer?.name ?? 'your collaborator' }
    this.ctx.store.changed()
    // Two collaborators may have one name.
    const candidate = resync.candidates().find(({ clientId }) => clientId === peerId)
    // The candidate found by id is preferred; the name serves only when the peer isn't among the
    // candidates.
    return this.showOutcome(run, await resync.request(candidate ?? peer?.name ?? ''))
  }

  private onReport(run: RunningSession, report: ResyncReport): void {
    if (report.kind === 'resynced') {
      run.tell(this.showOutcome(run, report.outcome))
    } else if (report.join) {
      this.ctx.log.info('sent a copy of this Set to a collaborator joining', { to: report.to })
    } else run.tell(`Sent a copy of your Set to ${report.to}, who asked to resync from you`)
  }

  private showOutcome({ view }: RunningSession, outcome: ResyncOutcome): string {
    const text = resyncLine(outcome)
    // The new object has no running field, so storing the outcome also ends the running mark.
    view.resync = { last: { text, ok: outcome.ok, at: this.ctx.computer.clock.now() } }
    this.ctx.store.changed()
    return text
  }
}
