// What happens when the program is started: it becomes the app, hands over to the copy that already
// runs, or takes the product out of Live.
import { join } from 'node:path'
import { messageOf } from '@vantoro/core'
import type { Logger } from '@vantoro/core'
import { APPLICATION_ID } from '../../engine/access/index.ts'
import type { AppFiles } from './app-files.ts'
import type { Application } from './desktop.ts'
import { PRODUCT, coreEnv, setUpRun, userDataName } from './run.ts'
import type { Run } from './run.ts'
import { Shell } from './shell.ts'
import type { ShellOptions } from './shell.ts'
import { PAGE_SCHEME } from './window/window-files.ts'

const UNINSTALL = '--remove-from-live'
const UNINSTALL_TIMEOUT_MS = 600_000

export interface LaunchOptions extends ShellOptions {
  /** Files that lie elsewhere than usual. */
  files?: Partial<AppFiles>
}

/** The running shell; null when this start ends without becoming the app. */
export async function launch(options: LaunchOptions): Promise<Shell | null> {
  const { app, dialogs, pages } = options.desktop
  let run: Run
  try {
    run = setUpRun(app, options.computer, options.files)
  } catch (error) {
    options.terminal.error(`${PRODUCT}: ${messageOf(error)}`)
    dialogs.showError(PRODUCT, messageOf(error))
    app.exit(1)
    return null
  }
  const userData = userDataName(run)
  if (userData) app.setUserDataFolder(join(app.folder('appData'), userData))
  const shell = new Shell(run, options)
  logFailures(app, shell.log)

  if (app.argv.includes(UNINSTALL)) {
    await app.whenReady()
    removeFromLiveAndQuit(run, options)
    return null
  }
  // Before the first `await`, during which the platform may become ready.
  pages.registerScheme(PAGE_SCHEME)
  shell.listen()
  if (!(await app.requestSingleInstanceLock())) {
    app.quit()
    return null
  }
  if (run.platform === 'win32') app.setUserModelId(APPLICATION_ID)
  await app.whenReady()
  return (await shell.ready()) ? shell : null
}

function removeFromLiveAndQuit(run: Run, { desktop, computer }: ShellOptions): void {
  const removal = desktop.fork(run.files.engineScript, [UNINSTALL], {
    serviceName: 'Vantoro uninstall',
    env: coreEnv(run),
  })
  // Whatever happens here, the uninstaller must go on.
  const cancel = computer.clock.after(UNINSTALL_TIMEOUT_MS, () => {
    removal.kill()
    desktop.app.exit(0)
  })
  removal.onExit(() => {
    cancel()
    desktop.app.exit(0)
  })
}

/** None of these ends anything: the session in the engine goes on. */
function logFailures({ events }: Application, log: Logger): void {
  const fields = (error: unknown) => ({
    error: (error instanceof Error && error.stack) || messageOf(error),
  })
  events.on('exception', (error) => log.error('the main process failed', fields(error)))
  events.on('rejection', (error) =>
    log.error('unhandled rejection in the main process', fields(error)),
  )
  events.on('page-gone', ({ reason, exitCode }) => {
    if (reason === 'clean-exit') return
    log.error("the window's process ended", { error: `${reason} (exit code ${exitCode})` })
  })
  events.on('helper-gone', ({ type, reason, exitCode }) => {
    if (reason === 'clean-exit' || reason === 'killed') return
    log.error('a helper process ended', { error: `${type} ${reason} (exit code ${exitCode})` })
  })
}
