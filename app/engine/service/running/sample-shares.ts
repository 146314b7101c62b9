// A patch's own samples in the service: the question before they are shared, its answer, and the drive
// letters, which a Set needs also when no session runs.
import { textOf, textsOf } from '@vantoro/core'
import { restoreShareDrives } from '../../content/index.ts'
import type { ShareAsk } from '../../content/index.ts'
import type { SessionOptions } from '../../session/index.ts'
import { windowsSubst } from '../../storage/index.ts'
import type { CallTable, Flow, ServiceContext } from '../base/index.ts'
import type { UserSettings } from '../settings/user-settings.ts'
import type { NewNotice } from '../types/index.ts'
import type { RunningSession } from './running-session.ts'

/**
 * Asks before a patch's samples are shared, carries out the answer, and restores the drive
 * letters. A shareAsk event from sync becomes a notice whose buttons send back the same device and
 * folders through content.share, which drops the notice and hands the work to the session's sync.
 * The two buttons differ only in the always flag. Restoring drives runs apart from this, at
 * service start and on folderBack, and needs no session.
 */
function questionOf({ track, plugin, text, deviceId, folders }: ShareAsk): NewNotice {
  return {
    level: 'info',
    title: `Share your samples for ${track ? `“${track}”` : plugin}?`,
    body: text,
    action: { label: 'Share', command: 'content.share', params: { deviceId, folders } },
    alt: {
      label: `Share, and always ${folders.length > 1 ? 'these folders' : 'this folder'}`,
      command: 'content.share',
      params: { deviceId, folders, always: true },
    },
    dismiss: 'Not now',
  }
}

export class SampleShares implements Flow {
  /**
   * Only a literal true counts as always; other values share this once. Absent folders stay
   * undefined rather than becoming an empty list.
   */
  readonly calls: CallTable = {
    'content.share': ({ deviceId, always, folders }) =>
      this.share(textOf(deviceId), always === true, folders ? textsOf(folders) : undefined),
  }
  readonly onStart = { files: () => void this.restoreDrives() }

  private readonly ctx: ServiceContext
  private readonly settings: Pick<UserSettings, 'shareAlways'>

  constructor(ctx: ServiceContext, settings: Pick<UserSettings, 'shareAlways'>) {
    this.ctx = ctx
    this.settings = settings
    ctx.events.on('folderBack', () => void this.restoreDrives())
  }

  sessionOptions(): Partial<SessionOptions> {
    const { options, state } = this.ctx
    // A function, so the folders are read from the settings at each call and a folder allowed
    // during the session counts. It comes after the spread and so wins over a given one.
    return { shares: { ...options.shares, folders: () => state.settings.shareFolders } }
  }

  wire(run: RunningSession): void {
    const { sync } = run.session
    run.on(sync, 'shareAsk', (ask) => {
      // Its answer would share the folders of now, which an earlier question doesn't name.
      this.removeQuestion(ask.deviceId)
      run.notice(questionOf(ask))
    })
    run.on(sync, 'shareReport', ({ text }) => run.tell(text, true))
    // If it can't be saved, the person is asked again another day.
    run.on(sync, 'shareAlways', (folder) => void this.settings.shareAlways(folder).catch(() => {}))
  }

  private async share(
    deviceId: string,
    always: boolean,
    folders: string[] | undefined,
  ): Promise<string> {
    const { current } = this.ctx
    if (!current) return 'Files are shared in a session.'
    // Both refusals return before the question is removed, so a viewer's notice stays. They are
    // answers for the person, not errors.
    if (current.view.access === 'viewer')
      return "You view this session: you can't share files with it."
    this.removeQuestion(deviceId)
    return current.session.sync.shares.share(deviceId, { always, folders })
  }

  private removeQuestion(deviceId: string): void {
    // Matching the main action is enough: the "always" button belongs to the same notice and goes
    // with it.
    this.ctx.store.removeNotices(
      ({ action }) => action?.command === 'content.share' && action.params?.deviceId === deviceId,
    )
  }

  private async restoreDrives(): Promise<void> {
    const { options, computer, cacheDir, log } = this.ctx
    const subst = options.shares?.subst ?? windowsSubst(computer)
    if (options.bridge || subst.unavailable()) return
    // A failed restore counts as no letters, because the callers don't wait for this promise and
    // nobody would handle its rejection.
    const letters = await restoreShareDrives(cacheDir, subst, log, computer).catch(() => [])
    if (letters.length > 0) log.info("Kestrin's drive letters made again", { letters })
  }
}
