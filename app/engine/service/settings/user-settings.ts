// The person's settings: from app.json into the state, and back. Flows that act on a setting listen to
// `settingsChanged`.
import type { AppConfig, AppConfigPatch } from '../../live/index.ts'
import type { CallTable, Flow, Params, ServiceContext } from '../base/index.ts'
import type { Settings } from '../types/index.ts'
import { MAX_FOLDERS, settingsIn, storedSettings, withoutRepeats } from './settings-rules.ts'
import type { RuleContext } from './settings-rules.ts'

const INSTALL_ID_BYTES = 18

export class UserSettings implements Flow {
  readonly calls: CallTable = {
    'settings.update': (params) => this.update(params),
  }
  readonly onStart = { settings: () => this.load() }

  private readonly ctx: ServiceContext

  constructor(ctx: ServiceContext) {
    this.ctx = ctx
  }

  /** Everything is checked before anything changes. */
  async update(params: Params): Promise<void> {
    const { state, store, config, events } = this.ctx
    const changed = settingsIn(params, this.ruleContext())
    Object.assign(state.settings, changed)
    store.changed()
    try {
      await config.save((stored) => this.patchFor(changed, stored))
    } finally {
      // After the write, which makes the id of the problem reports.
      events.emit('settingsChanged', changed)
    }
  }

  /** From now on this folder's samples are shared without a question. */
  shareAlways(folder: string): Promise<void> {
    const shareFolders = withoutRepeats([...this.ctx.state.settings.shareFolders, folder])
    return this.update({ shareFolders: shareFolders.slice(0, MAX_FOLDERS) })
  }

  private load(): void {
    const { state, config } = this.ctx
    state.settings = storedSettings(config.current, this.ruleContext())
  }

  /**
   * Every setting is written, but what the file holds gives way only to what this call changed: a file
   * that couldn't be read at the start left the defaults in the state.
   */
  private patchFor(changed: Partial<Settings>, stored: AppConfig): AppConfigPatch {
    const { state, computer } = this.ctx
    const { hostingRelay: _relay, privateSessions: _offer, ...settings } = state.settings
    const all = { ...settings, ...stored, ...changed }
    const newId = (): string => computer.randomBytes(INSTALL_ID_BYTES).toString('base64url')
    return {
      ...all,
      storage: { ...settings.storage, ...stored.storage, ...changed.storage },
      telemetry: all.telemetry ?? undefined,
      telemetryId: all.telemetry ? (stored.telemetryId ?? newId()) : undefined,
    }
  }

  private ruleContext(): RuleContext {
    const { state, computer, hooks } = this.ctx
    return {
      now: state.settings,
      env: computer.env,
      cleanContentFolders: hooks.cleanContentFolders,
    }
  }
}
