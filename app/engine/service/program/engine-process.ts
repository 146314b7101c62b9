// What belongs to the engine's process as a whole: its log, its crashes, its command line and its end.
import { Emitter, messageOf, pause } from '@vantoro/core'
import { FlEngine } from '../../fl/index.ts'
import { appLog, thisComputer } from '../../live/index.ts'
import { RenderProgram } from '../../render/index.ts'
import { startVirtualLive } from '../../setup/index.ts'
import type { ServiceOptions } from '../base/index.ts'
import type { CollabService } from '../collab-service.ts'
import { removeFromLive } from '../setup/remove-from-live.ts'
import type { RemovalResult } from '../setup/remove-from-live.ts'
import { Engine, stackOf } from './engine.ts'
import { parentPortOf } from './parent-port.ts'

declare const __KESTRIN_FLAVOR__: unknown

/** `overrides` are for programs that host the engine with options of their own. */
export async function runEngineProcess(
  process: NodeJS.Process,
  overrides: ServiceOptions = {},
): Promise<CollabService> {
  const computer = thisComputer()
  const logFile = appLog(computer)
  const log = logFile.logger
  let service: CollabService | undefined = undefined

  process.on('uncaughtException', (cause) => {
    const error = stackOf(cause)
    log.error('the engine crashed', { error })
    service?.crashed(error)
    process.exit(1)
  })
  process.on('unhandledRejection', (cause) => {
    const error = stackOf(cause)
    log.error('unhandled rejection in the engine', { error })
    service?.report({ kind: 'error', where: 'engine', code: 'unhandled_rejection', detail: error })
  })
  Emitter.onListenerError = (cause, event) =>
    log.error('a listener failed', { event, error: stackOf(cause) })

  if (process.argv.includes('--remove-from-live')) {
    const result = await removeFromLive(computer).catch((error: unknown): RemovalResult => ({
      removed: [],
      left: [],
      player: 'failed',
      reason: messageOf(error),
    }))
    log.info('Vantoro taken out of Live, being uninstalled', { ...result })
    process.exit(0)
  }

  const port = parentPortOf(process, (ms) => pause(computer.clock, ms))
  if (!port) {
    process.stderr.write(
      "Vantoro's engine is started by the app, or forked with a message channel.\n",
    )
    process.exit(2)
  }

  const wanted = computer.env.KESTRIN_VIRTUAL_LIVE
  const virtual = wanted
    ? await startVirtualLive({ demo: wanted === 'demo', quiet: true }, computer)
    : undefined
  if (virtual) log.info('using a virtual Live', { port: virtual.endpoint.port })

  const { env, dataDir: home } = computer
  const flavor = typeof __KESTRIN_FLAVOR__ === 'string' ? __KESTRIN_FLAVOR__ : env.KESTRIN_FLAVOR
  const scriptDir = env.KESTRIN_FL_SCRIPT_DIR

  const engine = new Engine({
    computer,
    port,
    logFile,
    virtual,
    flavour: flavor === 'fl-test' ? new FlEngine({ computer, home, scriptDir, log }) : undefined,
    service: overrides,
    exit: (code) => process.exit(code),
  })
  service = engine.service
  void new RenderProgram(computer).learnCaps()
  await engine.run()
  return service
}
