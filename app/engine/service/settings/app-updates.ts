// The main process's updater as the engine sees it: its state, the notice and the gate of a required
// update, and the checks of the calls that the main process then carries out.
import { ServiceError } from '../base/index.ts'
import type { CallTable, Flow, ServiceContext } from '../base/index.ts'
import { BUSY } from '../starting/start-guards.ts'
import type { UpdateState } from '../types/index.ts'

const NO_UPDATES_DETAIL = "This version of Vantoro doesn't update itself."
export const NO_UPDATES: Readonly<UpdateState> = {
  status: 'unsupported',
  detail: NO_UPDATES_DETAIL,
}

export class AppUpdates implements Flow {
  readonly calls: CallTable = {
    'update.check': () => void this.assertUpdates(),
    'update.download': () => {
      const status = this.assertUpdates()
      if (status === 'available' || status === 'error') return
      throw new ServiceError(
        status === 'ready' ? 'The update is downloaded already.' : "There's no update to download.",
      )
    },
    'update.install': async () => {
      const { state, config, current, computer } = this.ctx
      if (this.assertUpdates() !== 'ready')
        throw new ServiceError("The update isn't downloaded yet.")
      if (state.pending) throw new ServiceError(BUSY)
      const resumeAfterRestart = current
        ? { room: current.link.room, at: computer.clock.now() }
        : undefined
      await config.save({ resumeAfterRestart })
    },
  }

  private readonly ctx: ServiceContext
  private noticeId: string | undefined

  constructor(ctx: ServiceContext) {
    this.ctx = ctx
  }

  setUpdate(update: UpdateState): void {
    const { state, store, current } = this.ctx
    state.update = update
    store.dismiss(this.noticeId)
    store.changed()
    if (!update.required) return
    const ready = update.status === 'ready'
    const fixes = `${update.version ?? (ready ? 'The update' : 'An update')} fixes a problem in this version.`
    this.noticeId = store.notice({
      level: 'error',
      title: 'Update Vantoro',
      body: ready
        ? `${fixes} Restart to update${current ? ': the session resumes by itself' : ''}.`
        : `${fixes} It's downloading; new sessions wait until it's installed.`,
      ...(ready && { action: { label: 'Restart to update', command: 'update.install' } }),
    })
  }

  private assertUpdates(): UpdateState['status'] {
    const { status, detail = NO_UPDATES_DETAIL } = this.ctx.state.update
    if (status === 'unsupported') throw new ServiceError(detail)
    return status
  }
}
