// The public entry of the stand-in for Ableton Live.
import { Live } from './live.ts'
import type { LiveOptions } from './options.ts'

export { twoAtATime } from './actions/automation.ts'
export { firstSound, joinState, pluginId, stateDigest } from './devices/contents.ts'
export { findDevice, listParameters } from './devices/library.ts'
export { nameInEnglish } from './habits/language.ts'
export { PROGRAM_ENV } from './install.ts'
export { Live } from './live.ts'
export type { LiveOptions } from './options.ts'
export { listedPlugins, writeModules } from './scanner/database.ts'
export { runScanner } from './scanner/scanner.ts'
export { PropertyAccess, SERVICES } from './script/features.ts'
export { REQUESTS } from './script/requests/index.ts'
export { Refusal } from './set/objects.ts'
export { randomContentEdit } from './testing/random-contents.ts'

/** A Live in this process, ready for an app to connect to its `endpoint`. */
export const startLive = (options: LiveOptions = {}): Promise<Live> => new Live(options).start()

/** A Live that is this whole process. Asked to end, it first asks about unsaved work. */
export async function startAsProgram(options: LiveOptions): Promise<void> {
  const live = await startLive(options)
  live.onQuit = () => process.exit(0)
  process.on('SIGTERM', () => void live.do.quit({}))
}
