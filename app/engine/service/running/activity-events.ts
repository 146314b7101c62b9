// What happens in a session, as the person sees it: the activity list, problems, file transfers and the
// state of arrangement automation.
import { summarizeChanges } from '@vantoro/core'
import type { Cancel, DocChange } from '@vantoro/core'
import { REPORTED_UNSHOWN, UNSHOWN_PROBLEMS } from '../../context/index.ts'
import type { Problem } from '../../context/index.ts'
import { saveKeys } from '../../reconcile/index.ts'
import type { AutomationReport } from '../../session/index.ts'
import type { FileSync, FileTransfer } from '../../storage/index.ts'
import type { Flow, ServiceContext } from '../base/index.ts'
import { mergedText, noticeFor, takeText } from '../texts/session-texts.ts'
import type { SessionView } from '../types/index.ts'
import { actorOf } from './people.ts'
import type { RunningSession } from './running-session.ts'

const GATHER_MS = 15
const MAX_TRANSFERS = 30
/** Files by which the apps tell each other something, and sounds and copies that are named after what they hold. */
const APPS_OWN =
  /\.json$|^claim-.*\.xml$|^\d+-copy\.als$|^(?:[a-z]+-)?(?:[\da-f]{32}|[\da-f]{64})\b/
const TRANSFER_FAILED = "Couldn't transfer it. Vantoro tries again when it can."
const DRAWN_LIVE = 'Shared as you draw it'
const WAITS_FOR_PAUSE =
  "A collaborator's device or track change waits while you work in Live, usually 10 seconds at most (Live stands still for a moment when devices change)"
const WAITS_FOR_TAKE =
  'A collaborator moved parts of the song. Yours stays as it is until you have finished recording'

const isOpen = (state: FileTransfer['state']): boolean => state === 'active' || state === 'waiting'

/** The newest first; finished ones are the first to fall off. */
function withTransfer(
  list: SessionView['transfers'],
  transfer: FileTransfer,
  at: number,
): SessionView['transfers'] {
  const entry = { ...transfer, ...(transfer.state === 'failed' && { detail: TRANSFER_FAILED }), at }
  const others = list.filter(({ id }) => id !== transfer.id)
  const [open, done] = [
    others.filter(({ state }) => state !== 'done'),
    others.filter(({ state }) => state === 'done'),
  ]
  return [entry, ...open, ...done].slice(0, MAX_TRANSFERS)
}

export class ActivityEvents implements Flow {
  private readonly ctx: ServiceContext

  constructor(ctx: ServiceContext) {
    this.ctx = ctx
  }

  wire(run: RunningSession): void {
    const { session, view } = run
    const { client, sync, files } = session
    run.on(session, 'activity', ({ actor: name, color, items }) => {
      const peer = client.peers.find((other) => other.name === name && other.color === color)
      run.pushActivity({ kind: 'edit', actor: actorOf(peer ?? { name, color }), lines: items })
    })
    // Not through `run.on`: most changes of the document leave the state as it is.
    const own: DocChange[] = []
    let stopTimer: Cancel | undefined
    run.defer(() => stopTimer?.())
    const tell = (): void => {
      const lines = summarizeChanges(client.doc, own.splice(0))
      run.pushActivity({ kind: 'edit', actor: run.me, lines }, true)
    }
    // One action in Live comes as many changes: told together, as the others read it.
    run.defer(
      client.on('change', (change) => {
        if (change.origin !== 'local' || change.kind !== 'edit') return
        // The person has the conflict itself before them.
        const told = change.changes.filter(
          (one) => one.kind !== 'create' || one.node.type !== 'conflict',
        )
        if (told.length === 0) return
        if (own.length === 0) stopTimer = this.ctx.computer.clock.after(GATHER_MS, tell)
        own.push(...told)
      }),
    )
    run.on(session, 'problem', (problem) => this.onProblem(run, problem))
    run.on(session, 'solved', ({ message }) =>
      this.ctx.store.removeNotices(({ body }) => body === message),
    )
    run.on(session, 'pauseWait', () => run.tell(WAITS_FOR_PAUSE))
    run.on(session, 'takeWait', () => run.tell(WAITS_FOR_TAKE))
    run.on(session, 'takeMoved', (move) => run.tell(takeText(move)))
    run.on(session, 'merged', ({ applied, conflicts }) => {
      if (applied + conflicts.length === 0) return
      run.pushActivity({ kind: 'merged', text: mergedText(conflicts.length) })
    })
    run.on(sync, 'packReport', ({ text }) => run.tell(text, true))
    run.on(session, 'automation', (report) => this.onAutomation(run, report))
    if (session.automation) view.automation = { state: 'watching' }
    if (!files) return
    run.on(files, 'transfer', (transfer) => {
      if (APPS_OWN.test(transfer.name)) return
      // Of a file that the session had already, nothing was sent.
      const { id, state } = transfer
      if (state === 'done' && !view.transfers.some((other) => other.id === id)) return
      view.transfers = withTransfer(view.transfers, transfer, this.ctx.computer.clock.now())
    })
    // The session server of this app ends with the session, and takes the rest in the next one.
    if (!run.hosting?.relay.embedded) run.defer(() => this.tellUploads(files, view.transfers))
  }

  beforePublish(): void {
    const { current } = this.ctx
    if (current?.view.automation.state !== 'watching') return
    if (current.session.automation?.isRealTime) current.view.automation.detail = DRAWN_LIVE
    else delete current.view.automation.detail
  }

  /** They go on after the person has left, for as long as the app runs. */
  private tellUploads(files: FileSync, transfers: SessionView['transfers']): void {
    const { store, stopping } = this.ctx
    const open = transfers.filter(({ direction, state }) => direction === 'up' && isOpen(state))
    if (open.length === 0 || stopping) return
    const count = Math.max(open.length, files.uploadsLeft)
    const what = count === 1 ? `“${open[0]!.name}” is` : `${count} files are`
    const notice = store.notice({
      level: 'info',
      title: `${what} still being uploaded`,
      body: 'Leave Vantoro open until then: the others hear nothing of it before.',
    })
    const left = new Set(open.map(({ id }) => id))
    files.on('transfer', ({ id, state }) => {
      if (isOpen(state)) return
      left.delete(id)
      // Most samples of a large song still wait for their turn when the first ones are there.
      if (left.size === 0 && files.uploadsLeft === 0) store.dismiss(notice)
    })
  }

  private onProblem(run: RunningSession, problem: Problem): void {
    const { code, message } = problem
    const notice = UNSHOWN_PROBLEMS.has(code) ? undefined : noticeFor(problem)
    if (notice) run.notice(notice)
    else this.ctx.log.info('a problem not shown to the person', { code, message })
    if (notice ? notice.level === 'info' : !REPORTED_UNSHOWN.has(code)) return
    const report = { where: 'sync', code }
    // Any other message names people, songs and files, in words that no scrubbing can tell from the rest.
    if (code !== 'internal') this.ctx.events.emit('report', { kind: 'problem', ...report })
    else this.ctx.events.emit('report', { kind: 'error', ...report, detail: message })
  }

  private onAutomation(run: RunningSession, { kind, detail }: AutomationReport): void {
    const { clock, platform } = this.ctx.computer
    const at = clock.now()
    if (kind === 'pending') {
      const advice = `Save in Live (${saveKeys(platform)}) to bring collaborators' changes in`
      run.view.automation = { state: 'needs-save', detail: advice, at }
      return
    }
    const reloading = kind === 'merged' && detail.includes('reloading')
    run.view.automation = { state: reloading ? 'reloading' : 'watching', at }
    if (kind === 'inStep') return
    if (reloading || !run.session.automation?.isRealTime) {
      run.pushActivity(
        { kind: 'automation', text: `Arrangement automation: ${detail}` },
        kind === 'captured',
      )
    }
  }
}
