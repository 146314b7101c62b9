// What a return leaves for the person: conflicts to decide, and values that Live keeps to itself.
import type { Doc, DocChange } from '@vantoro/core'
import type { Conflicts } from '../../return/index.ts'
import { ServiceError } from '../base/index.ts'
import type { CallTable, Flow, ServiceContext } from '../base/index.ts'
import type { RunningSession } from './running-session.ts'
import { runningSession } from './session-controls.ts'

const SIDES = ['mine', 'theirs', 'both'] as const

export class ConflictList implements Flow {
  readonly calls: CallTable = {
    'conflict.ab': ({ id }) => this.act((conflicts) => conflicts.ab(placeOf(id, conflicts))),
    'conflict.restore': ({ id }) =>
      this.act((conflicts) => conflicts.restore(placeOf(id, conflicts))),
    'conflict.dismiss': ({ id }) =>
      this.act((conflicts) => conflicts.dismiss(placeOf(id, conflicts))),
    'conflict.keep': ({ id, which }) =>
      this.act((conflicts) => {
        const place = id === 'all' ? id : placeOf(id, conflicts)
        const side = SIDES.find((known) => known === which)
        if (!side) throw new ServiceError('Unknown answer.')
        return conflicts.keep(side, place)
      }),
  }

  private readonly ctx: ServiceContext

  constructor(ctx: ServiceContext) {
    this.ctx = ctx
    ctx.events.on('sessionStarted', (run) => this.refreshConflicts(run))
  }

  wire(run: RunningSession): void {
    const { session, view } = run
    const { client, sync } = session
    const refreshKept = (): void => {
      const kept = sync.keptList()
      if (kept.length > 0) view.keptInLive = kept
      else delete view.keptInLive
    }
    run.on(sync, 'kept', refreshKept)
    run.on(session, 'ready', refreshKept)
    run.on(session, 'merged', () => this.refreshConflicts(run))
    run.defer(
      client.on('change', ({ changes }) => {
        if (changes.some((change) => touchesConflict(client.doc, change)))
          this.refreshConflicts(run)
      }),
    )
    run.defer(
      sync.conflicts.onDecidedByEdit(({ text }) => {
        run.pushActivity({ kind: 'merged', text })
        this.refreshConflicts(run)
      }),
    )
  }

  private act(step: (conflicts: Conflicts) => string): string {
    const run = runningSession(this.ctx)
    const outcome = step(run.session.sync.conflicts)
    this.refreshConflicts(run)
    return outcome
  }

  private refreshConflicts({ view, session: { client, sync } }: RunningSession): void {
    view.conflicts = sync.conflicts.list().map(({ n: _, decided, ...conflict }) => ({
      ...conflict,
      canKeepBoth: conflict.kind !== 'delete' && targetsSessionClip(client.doc, conflict.id),
      ...(decided && { decided }),
    }))
    this.ctx.store.changed()
  }
}

function placeOf(id: unknown, conflicts: Conflicts): number {
  const listed = conflicts.list().find((conflict) => conflict.id === id)
  if (!listed) throw new ServiceError("That conflict isn't there any more.")
  return listed.n
}

const touchesConflict = (doc: Doc, change: DocChange): boolean =>
  ('node' in change ? change.node : doc.get(change.id))?.type === 'conflict'

function targetsSessionClip(doc: Doc, conflictId: string): boolean {
  const target = doc.get(conflictId)?.props.target
  const node = typeof target === 'string' ? doc.get(target) : undefined
  return node?.type === 'clip' && node.props.view === 'session'
}
