// The checks of what plug-ins' sounds need: their options, their view, and the folders that the person
// lets other peers' states read.
import { textOf } from '@vantoro/core'
import { cleanAllowed, placesHere, withAllowed } from '../../content/index.ts'
import type { ContentAsk, SandboxPlaces } from '../../content/index.ts'
import type { SessionOptions } from '../../session/index.ts'
import { ServiceError } from '../base/index.ts'
import type { CallTable, Flow, ServiceContext } from '../base/index.ts'
import type { UserSettings } from '../settings/user-settings.ts'
import type { NewNotice } from '../types/index.ts'
import type { RunningSession } from './running-session.ts'

function questionOf({ kind, who, text, folder }: ContentAsk): NewNotice {
  const personal = kind === 'personal'
  return {
    level: personal ? 'warning' : 'info',
    title: `Let ${who}'s sound read ${personal ? 'one of your own folders' : 'a library folder'}?`,
    body: text,
    action: {
      label: 'Allow',
      command: 'content.allow',
      params: { folder, ...(personal && { anyway: true }) },
    },
    dismiss: 'Not now',
  }
}

export class ContentChecks implements Flow {
  readonly calls: CallTable = {
    'content.check': ({ deviceId }) => this.checkAgain(textOf(deviceId)),
    'content.allow': ({ folder, anyway }) => this.allow(textOf(folder).trim(), anyway === true),
  }

  private readonly ctx: ServiceContext
  private readonly settings: Pick<UserSettings, 'update'>
  private readonly places: SandboxPlaces

  constructor(ctx: ServiceContext, settings: Pick<UserSettings, 'update'>) {
    this.ctx = ctx
    this.settings = settings
    this.places = placesHere(ctx.computer)
    ctx.hooks.cleanContentFolders = (folders) => cleanAllowed(folders, this.places)
    ctx.events.on('settingsChanged', ({ contentFolders }) => {
      if (contentFolders) ctx.current?.session.sync.content.setAllowed(contentFolders)
    })
  }

  sessionOptions(): Partial<SessionOptions> {
    const { options, computer, state } = this.ctx
    const byDefault = { enabled: !options.bridge && computer.env.KESTRIN_CONTENT !== '0' }
    const content = options.content === false ? { enabled: false } : (options.content ?? byDefault)
    return { content: { ...content, allowed: state.settings.contentFolders } }
  }

  wire(run: RunningSession): void {
    const { sync } = run.session
    run.on(sync, 'contentAsk', (ask) => run.notice(questionOf(ask)))
    run.on(sync, 'contentReport', ({ text }) => run.tell(text, true))
    run.on(sync, 'content', () => {
      const view = sync.content.view()
      if (view.plugins.length + view.libraries.length > 0) run.view.libraries = view
      else delete run.view.libraries
    })
  }

  private checkAgain(deviceId: string): string {
    const content = this.ctx.current?.session.sync.content
    if (!content) return 'Plug-ins are checked in a session.'
    const count = content.checkAgain(deviceId ? [deviceId] : undefined)
    if (count === 0) return 'No plug-in of the session is checked on this computer.'
    return `Checking ${count === 1 ? 'the plug-in' : `${count} plug-ins`} again for what their sound needs…`
  }

  private async allow(folder: string, anyway: boolean): Promise<string> {
    const { state, store } = this.ctx
    const { kind, why, list, had } = withAllowed(state.settings.contentFolders, folder, this.places)
    if (kind === 'never')
      throw new ServiceError(
        `Vantoro doesn't let its checks of the others' sounds read ${folder || 'that'} (${why}).`,
      )
    if (kind === 'personal' && !anyway && !had) {
      throw new ServiceError(
        `${folder} is one of your own folders. Allow it only if it holds a library and nothing private: what the others' sounds read there can end up in what everybody hears.`,
      )
    }
    store.removeNotices(
      ({ action }) =>
        action?.command === 'content.allow' &&
        textOf(action.params?.folder).toLowerCase() === folder.toLowerCase(),
    )
    await this.settings.update({ contentFolders: list })
    return had
      ? `${folder} was allowed already.`
      : `Vantoro's checks of the others' sounds may read ${folder} now: the plug-ins that wanted it are checked again.`
  }
}
