// The storage folder in the service: its view, its calls, the gate that every session's transfers go
// through, and what follows when the folder is back.
import { messageOf, textOf } from '@vantoro/core'
import { MoveError, StorageService, WHOLE_PATH, windowsSubst } from '../../storage/index.ts'
import type { StorageHost, StorageSessionPhase } from '../../storage/index.ts'
import { ServiceError } from '../base/index.ts'
import type { CallTable, Flow, Params, ServiceContext } from '../base/index.ts'

/** Every failure is shown with its own message. */
export function refusing<T>(work: Promise<T>): Promise<T> {
  return work.catch((error: unknown) => {
    throw new ServiceError(messageOf(error), error instanceof MoveError ? error.code : undefined)
  })
}

export class StorageFlow implements Flow {
  readonly calls: CallTable = {
    'storage.usage': () => refusing(this.storage.usage()),
    'storage.clean': (params) => refusing(this.storage.clean(params)),
    'storage.move': (params) => refusing(this.move(params)),
    'storage.choose': (params) => refusing(this.choose(params)),
    'storage.oldCopy': ({ action }) => {
      if (action !== 'remove' && action !== 'forget' && action !== 'measure')
        throw new ServiceError('Unknown answer.')
      return refusing(this.storage.oldCopyAction(action))
    },
  }
  readonly onStart = { storage: () => this.start() }
  readonly onStop = { storage: () => this.storage.stop() }

  private readonly ctx: ServiceContext
  private readonly storage: StorageService

  constructor(ctx: ServiceContext) {
    this.ctx = ctx
    const { computer, cacheDir, options, hooks, events } = ctx
    const overrides = options.storage
    const substitutions = () => windowsSubst(computer).list()
    const storage = new StorageService(this.host(), {
      computer,
      cacheDir,
      overrides,
      substitutions,
    })
    this.storage = hooks.storage = storage
    events.on('sessionChanged', () => storage.refreshPlaceNotice())
    events.on('settingsChanged', (changed) => {
      if (changed.storage) void storage.manager.routine()
    })
  }

  beforePublish(): void {
    this.ctx.state.storage = this.storage.view()
  }

  sessionOptions() {
    return { transfers: this.storage.transfers() }
  }

  private start(): Promise<void> {
    return this.storage.start().catch((error: unknown) => {
      this.ctx.log.error("watching the disks couldn't start", { error: messageOf(error) })
    })
  }

  private move({ folder = null, anyway }: Params): Promise<string> {
    const target = folder === null ? null : textOf(folder)
    return this.storage.move(target, this.sessionNow(), anyway === true)
  }

  private async choose({ place, folder, anyway }: Params): Promise<string> {
    if (place === 'computer') return this.storage.choose(null, this.sessionNow())
    if (place !== 'folder') throw new ServiceError('Choose this computer, or another folder.')
    if (typeof folder !== 'string') throw new ServiceError(WHOLE_PATH)
    return this.storage.choose(folder, this.sessionNow(), anyway === true)
  }

  private sessionNow(): StorageSessionPhase {
    const { current, state } = this.ctx
    if (current) return 'running'
    if (!state.pending) return false
    return state.pending.kind === 'leave' ? 'leaving' : 'starting'
  }

  private host(): StorageHost {
    const { ctx } = this
    const { log, store, state, config, live } = ctx
    return {
      log,
      notice: (notice) => store.notice(notice),
      dismiss: (id) => store.dismiss(id),
      changed: () => store.changed(),
      settings: () => state.settings.storage,
      stored: () => config.current.storage ?? {},
      save: (update) => config.save(({ storage = {} }) => ({ storage: update(storage) })),
      running: () => {
        if (!ctx.current) return null
        const { link, view, session } = ctx.current
        return {
          room: link.room,
          name: view.name,
          doc: () =>
            session.client.doc
              .all()
              .values()
              .filter(({ type }) => type !== 'note'),
          live: () => session.sync.shadow.exceptNotes(),
        }
      },
      live: () => live.welcome ?? null,
      sessionName: (room) => state.recent.find(({ id }) => id === room)?.name,
      listedSessions: async () => {
        const { hosted, joined } = await ctx.records.load()
        return new Set([...hosted, ...joined].map(({ room }) => room))
      },
      placeChanged: (now, before) => {
        if (before.missing && !now.missing) this.folderBack()
      },
      placeFree: () => this.tell('placeFree'),
    }
  }

  private folderBack(): void {
    // So that the window loads the pictures again.
    this.ctx.state.pictures++
    try {
      this.ctx.current?.session.folderBack()
    } catch (error) {
      // The shared drives and a session that waits need the folder as well.
      const fields = { what: 'session', error: messageOf(error) }
      this.ctx.log.warn("something that follows the folder's return failed", fields)
    }
    this.tell('folderBack')
  }

  /** A session that waits to be resumed may have waited for the folder. */
  private tell(event: 'folderBack' | 'placeFree'): void {
    this.ctx.events.emit(event)
    this.ctx.hooks.resume.resumeIfAsked()
  }
}
