// The main process's log. It shares the engine's daily file, so only one of the two writes at a time.
import type { LogFields, Logger } from '@vantoro/core'
import { appLog } from '../../engine/live/index.ts'
import type { Computer } from '../../engine/live/index.ts'
import type { Run } from './run.ts'

type Level = 'debug' | 'info' | 'warn' | 'error'

export type Terminal = Pick<Console, 'info' | 'warn' | 'error'>

export interface MainLogOptions {
  run: Pick<Run, 'dataDir' | 'packaged'>
  computer: Pick<Computer, 'clock' | 'pid'>
  terminal: Terminal
  /** False when no engine runs. */
  toEngine: (line: { level: Level; msg: string; fields?: LogFields }) => boolean
}

export function mainLog({ run, computer, terminal, toEngine }: MainLogOptions): Logger {
  const file = appLog({ ...computer, dataDir: run.dataDir })
  const at = (level: Level) => (msg: string, fields?: LogFields) => {
    if (toEngine({ level, msg, ...(fields && { fields }) })) return
    file.write(level, `main: ${msg}`, fields)
    // The next engine writes this file, and may remove it.
    file.close()
    if (!run.packaged && level !== 'debug') terminal[level](`Kestrin: ${msg}`, fields ?? '')
  }
  return { debug: at('debug'), info: at('info'), warn: at('warn'), error: at('error') }
}
