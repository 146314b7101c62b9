// The conflicts of offline work and the values kept in Live, in the view; and the person's choices.
import type { SyncChange } from '@vantoro/core'
import type { Conflicts } from '../../return/index.ts'
import { ServiceError } from '../base/index.ts'
import type { CallTable, Flow, ServiceContext } from '../base/index.ts'
import type { RunningSession } from './running-session.ts'
import { runningSession } from './session-controls.ts'

/**
 * Keeps the session's conflict list and the values kept in Live up to date in the view, and passes
 * the person's choices to sync. Changes in the document, a merge, a session start and each choice
 * only mark the list stale and announce a change; beforePublish then rebuilds it once. Choices
 * arrive with a conflict's id, which is turned into its current number before sync acts on it.
 */
export class SessionConflicts implements Flow {
  /**
   * Only conflict.keep accepts 'all' in place of an id. Its version is checked before the id is
   * looked up, so a wrong version is the error reported first.
   */
  readonly calls: CallTable = {
    'conflict.ab': ({ id }) => this.choose((conflicts) => conflicts.ab(numberOf(conflicts, id))),
    'conflict.keep': ({ id, which }) =>
      this.choose((conflicts) =>
        conflicts.keep(checked(which), id === 'all' ? id : numberOf(conflicts, id)),
      ),
    'conflict.restore': ({ id }) =>
      this.choose((conflicts) => conflicts.restore(numberOf(conflicts, id))),
    'conflict.dismiss': ({ id }) =>
      this.choose((conflicts) => conflicts.dismiss(numberOf(conflicts, id))),
  }

  private readonly ctx: ServiceContext
  /** The list is made once for each published state, however many records changed. */
  private isStale = false

  constructor(ctx: ServiceContext) {
    this.ctx = ctx
    ctx.events.on('sessionStarted', () => this.refresh())
  }

  wire(run: RunningSession): void {
    const { session, view } = run
    const { client, sync } = session
    const concerns = ({ changes }: SyncChange): boolean =>
      changes.some((change) => {
        // A change without a node carries just an id, so the type has to be looked up in the
        // document.
        if (!('node' in change)) return client.doc.get(change.id)?.type === 'conflict'
        // A record's target may have gone or come back.
        return change.node.type === 'conflict' || view.conflicts.length > 0
      })
    run.defer(client.on('change', (change) => concerns(change) && this.refresh()))
    run.on(session, 'merged', () => this.refresh())
    run.defer(
      sync.conflicts.onDecidedByEdit(({ text }) => run.pushActivity({ kind: 'merged', text })),
    )
    run.on(sync, 'kept', () => {
      view.keptInLive = sync.keptList()
      if (view.keptInLive.length === 0) delete view.keptInLive
    })
  }

  beforePublish(): void {
    const { current } = this.ctx
    // Without a session the mark stays set, so it isn't lost before there is a list to build.
    if (!current || !this.isStale) return
    this.isStale = false
    const { client, sync } = current.session
    // The number n is left out of the view; callers name a conflict by id, and numberOf finds the
    // number anew.
    current.view.conflicts = sync.conflicts.list().map(({ n: _, decided, ...entry }) => {
      const target = client.doc.get(client.doc.get(entry.id)?.props.target as string)
      // Both versions can be kept only for a session-view clip that still exists. A deleted
      // target, or a conflict of kind 'delete', gives false.
      const canKeepBoth =
        entry.kind !== 'delete' && target?.type === 'clip' && target.props.view === 'session'
      return { ...entry, canKeepBoth, ...(decided && { decided }) }
    })
  }

  private refresh(): void {
    this.isStale = true
    this.ctx.store.changed()
  }

  private choose(act: (conflicts: Conflicts) => string): string {
    // If this throws, for want of a session or of the conflict, the list isn't marked stale.
    const answer = act(runningSession(this.ctx).session.sync.conflicts)
    this.refresh()
    return answer
  }
}

function numberOf(conflicts: Conflicts, id: unknown): number {
  const listed = conflicts.list().find((conflict) => conflict.id === id)
  if (!listed) throw new ServiceError("That conflict isn't there any more.")
  return listed.n
}

function checked(which: unknown): 'mine' | 'theirs' | 'both' {
  if (which === 'mine' || which === 'theirs' || which === 'both') return which
  throw new ServiceError('Choose which version to keep.')
}
