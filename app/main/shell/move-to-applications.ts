// On macOS a copy outside the Applications folder can't update itself, so it offers once to move there.
import type { Desktop } from './desktop.ts'
import type { Terminal } from './main-log.ts'
import type { Run } from './run.ts'
import { loadPrefs, savePrefs } from './window/window-prefs.ts'

/** True when the app is being moved: the platform then starts the moved copy. */
export async function offerMoveToApplications(
  { app, dialogs }: Desktop,
  run: Run,
  terminal: Terminal,
): Promise<boolean> {
  if (run.platform !== 'darwin' || !run.packaged || app.isInApplicationsFolder()) return false
  const folder = app.folder('userData')
  if (loadPrefs(folder).moveDeclined) return false
  const choice = await dialogs.ask({
    message: 'Move Vantoro to your Applications folder?',
    detail: 'Vantoro keeps itself up to date from there.',
    buttons: ['Move to Applications', 'Not now'],
  })
  if (choice !== 0) {
    savePrefs(folder, { moveDeclined: true })
    return false
  }
  try {
    return app.moveToApplicationsFolder()
  } catch (error) {
    terminal.error("Kestrin: couldn't move to Applications", error)
    return false
  }
}
