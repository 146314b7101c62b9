// The session's name for its Set, as the window shows it.
import type { SessionOptions } from '../../session/index.ts'
import type { CallTable, Flow, ServiceContext } from '../base/index.ts'
import type { NoticeAction } from '../types/index.ts'
import type { RunningSession } from './running-session.ts'

const TRY_AGAIN: NoticeAction = { label: 'Try again', command: 'setname.retry', params: {} }

export class SetNameFlow implements Flow {
  readonly calls: CallTable = {
    'setname.retry': () => {
      this.ctx.store.removeNotices(({ action }) => action?.command === TRY_AGAIN.command)
      this.ctx.current?.session.sync.setName.retry()
    },
  }

  private readonly ctx: ServiceContext

  constructor(ctx: ServiceContext) {
    this.ctx = ctx
  }

  beforePublish(): void {
    const run = this.ctx.current
    if (run) run.view.setName = run.session.sync.setName.view()
  }

  sessionOptions({ start }: RunningSession): Partial<SessionOptions> {
    const { config, options } = this.ctx
    return {
      setName: { title: start.titleFromSet, folder: config.current.setsFolder, ...options.setName },
    }
  }

  wire(run: RunningSession): void {
    run.on(run.session.sync, 'setName', (event) => {
      if (event.kind === 'activity') run.tell(event.text)
      if (event.kind !== 'notice') return
      const { level, title, body } = event
      run.notice(
        level === 'warn'
          ? { level: 'warning', title, body, action: TRY_AGAIN }
          : { level, title, body },
      )
    })
  }
}
