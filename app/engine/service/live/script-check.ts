// What each new connection tells of the script inside Live and its native helper, and what the person
// is told when either isn't as it should be.
import { join, resolve } from 'node:path'
import type { Welcome } from '../../live/index.ts'
import {
  OLD_SCRIPT_FOLDER,
  SCRIPT_FOLDER,
  liveInfoOf,
  ownHelperNotice,
  remoteScriptsOf,
} from '../../setup/index.ts'
import type { Flow, ServiceContext } from '../base/index.ts'

const SCRIPT_ELSEWHERE_TITLE = 'Live runs another copy of Vantoro'
const SCRIPT_STUCK_TITLE = "Live didn't load the updated Vantoro"
const SCRIPT_FOLDERS = [SCRIPT_FOLDER, OLD_SCRIPT_FOLDER]

/**
 * What it takes for Live to run this app's script: a restart, an update of a User Library first, or
 * nothing that the app can do, because a restart didn't help or Live loads it from another folder.
 */
export type ScriptCure = 'restart' | 'update' | 'stuck' | 'elsewhere'

export class ScriptCheck implements Flow {
  readonly onStart = {
    settings: () =>
      this.ctx.events.on('welcome', (welcome) => {
        this.noteNative(welcome)
        this.noteScript(welcome)
      }),
  }

  private readonly ctx: ServiceContext
  private cure: ScriptCure | null = null
  /** The Live that was asked to restart. */
  private asked: { pid: number | undefined } | null = null
  /** Of which Live the person was told what. It connects anew with every Set that it opens. */
  private told = ''

  constructor(ctx: ServiceContext) {
    this.ctx = ctx
  }

  /** Sessions wait until Live has been restarted. */
  scriptHeld(): boolean {
    const { status, scriptOutdated } = this.ctx.state.live
    return (
      status === 'connected' &&
      !!scriptOutdated &&
      (this.cure === 'update' || this.cure === 'restart')
    )
  }

  noteScript(welcome: Welcome): void {
    const { state, store, live, events, log } = this.ctx
    store.removeNotices(
      ({ title }) => title === SCRIPT_ELSEWHERE_TITLE || title === SCRIPT_STUCK_TITLE,
    )
    if (state.setup.liveToSetUp) {
      delete state.setup.liveToSetUp
      log.info('the Live installed after the guide runs Vantoro: its set-up is done')
    }
    const dir = welcome.files?.dir
    const folder = typeof dir === 'string' && dir !== '' ? dir : undefined
    const cure = (this.cure = live.scriptOlder(welcome) ? this.cureFor(welcome, folder) : null)
    if (cure === null) this.asked = null
    else log.info("Live runs another control surface than this app's", { cure, folder })
    if (cure === 'restart') this.asked ??= { pid: welcome.pid }
    events.emit('scriptChecked')
    if (cure === 'elsewhere' || cure === 'stuck') this.warnOfScript(cure, folder)
    store.changed()
  }

  private cureFor({ pid }: Welcome, folder: string | undefined): ScriptCure {
    if (folder && !this.scriptFolderKept(folder)) return 'elsewhere'
    if (this.ctx.state.setup.installs.some(({ script }) => script === 'outdated')) return 'update'
    return this.asked && this.asked.pid !== pid ? 'stuck' : 'restart'
  }

  private scriptFolderKept(folder: string): boolean {
    const { computer, state } = this.ctx
    const comparable = (path: string): string =>
      computer.platform === 'win32' ? resolve(path).toLowerCase() : resolve(path)
    return state.setup.installs.some(({ userLibrary }) =>
      SCRIPT_FOLDERS.some(
        (name) => comparable(join(remoteScriptsOf(userLibrary), name)) === comparable(folder),
      ),
    )
  }

  private warnOfScript(cure: 'elsewhere' | 'stuck', folder: string | undefined): void {
    const { store } = this.ctx
    if (cure === 'elsewhere') {
      const body = `Live loads it from ${folder}, not from Vantoro's folder in Live's User Library, so Vantoro can't bring it up to date: some changes may not reach you or the others. Remove that folder, then restart Live.`
      store.notice({ level: 'warning', title: SCRIPT_ELSEWHERE_TITLE, body })
      return
    }
    store.notice({
      level: 'warning',
      title: SCRIPT_STUCK_TITLE,
      body: `Live was restarted and still runs another copy of Vantoro than this app's, though the right files are in its User Library${folder ? ` (${folder})` : ''}. Something on this computer may be changing or holding back those files: an antivirus, or a folder kept in step with another computer. Some changes may not reach you or the others until Live loads them.`,
      action: { label: 'Show the folder', command: 'system.open', params: { what: 'script' } },
    })
  }

  private noteNative(welcome: Welcome): void {
    const { native } = welcome
    if (!native || native.state === 'off' || native.state === 'starting') return
    const warn = (logged: string, notice: { title: string; body: string }): void => {
      const telling = `${welcome.pid} ${notice.title}`
      if (this.told === telling) return
      this.told = telling
      this.ctx.log.warn(logged, { state: native.state, detail: native.detail })
      this.ctx.store.notice({ level: 'warning', ...notice })
    }
    const info = liveInfoOf(welcome)
    const notMadeFor = info && ownHelperNotice(info)
    if (notMadeFor) warn("the helper inside Live isn't made for this Live", notMadeFor)
    else if (native.state !== 'ready') {
      warn("the helper inside Live isn't running", {
        title: 'Outlines, name tags and clip fades are off',
        body: "Vantoro couldn't start them in Live: restarting Live usually brings them back. Everything else syncs.",
      })
    } else if (native.detail) {
      warn('the helper inside Live is partly blocked', {
        title: 'Outlines and name tags may be missing',
        body: "Something else in Live is in the way (an older copy of Vantoro still chosen in Live's settings, or another program), so not everything is drawn.",
      })
    }
  }
}
