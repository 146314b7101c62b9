// The relay's log: one line for each event on standard output, as JSON for machines or coloured for
// a person at a terminal.
import type { LogFields, Logger } from '@vantoro/core'

export const LEVELS = { debug: 10, info: 20, warn: 30, error: 40, silent: 100 } as const
export type LogLevel = keyof typeof LEVELS
export const LEVEL_NAMES = Object.keys(LEVELS) as LogLevel[]

export const FORMATS = ['pretty', 'json'] as const
export type LogFormat = (typeof FORMATS)[number]

const RESET = '\u001b[0m'
const grey = (text: string): string => `\u001b[90m${text}${RESET}`

type LineLevel = Exclude<LogLevel, 'silent'>
const TAGS: Record<LineLevel, string> = {
  debug: grey('DBG'),
  info: `\u001b[36mINF${RESET}`,
  warn: `\u001b[33mWRN${RESET}`,
  error: `\u001b[31mERR${RESET}`,
}

export interface LoggerOptions {
  level?: LogLevel | undefined
  format?: LogFormat | undefined
  /** Takes one line without its end. */
  write?: (line: string) => void
  /** Added to every line. */
  base?: LogFields
}

/** A logger that always has a `child`. */
export interface RelayLogger extends Logger {
  child(fields: LogFields): RelayLogger
}

export function createLogger(options: LoggerOptions = {}): RelayLogger {
  const {
    level = 'info',
    format = process.stdout.isTTY ? 'pretty' : 'json',
    write = writeOut,
    base = {},
  } = options
  const compose = format === 'json' ? jsonLine : prettyLine
  const at = (name: LineLevel) => (message: string, fields?: LogFields) => {
    if (LEVELS[name] < LEVELS[level]) return
    write(compose(name, message, { ...base, ...fields }))
  }
  return {
    debug: at('debug'),
    info: at('info'),
    warn: at('warn'),
    error: at('error'),
    child: (fields) => createLogger({ level, format, write, base: { ...base, ...fields } }),
  }
}

function writeOut(line: string): void {
  // A log whose disk is full or whose reader has gone must not end the relay.
  if (process.stdout.listenerCount('error') === 0) process.stdout.on('error', () => {})
  process.stdout.write(line + '\n')
}

function jsonLine(level: LineLevel, msg: string, fields: LogFields): string {
  return JSON.stringify({ time: new Date().toISOString(), level, msg, ...fields })
}

function prettyLine(level: LineLevel, message: string, fields: LogFields): string {
  const now = new Date()
  const time = [now.getHours(), now.getMinutes(), now.getSeconds()]
    .map((part) => String(part).padStart(2, '0'))
    .join(':')
  const words = Object.entries(fields)
    .filter(([, value]) => value !== undefined)
    .map(([name, value]) => grey(`${name}=`) + fmtValue(value))
  return [grey(time), TAGS[level], message, ...words].join(' ')
}

function fmtValue(value: unknown): string {
  if (typeof value === 'string') return /\s/.test(value) ? JSON.stringify(value) : value
  if (value instanceof Error) return JSON.stringify(value.message)
  return JSON.stringify(value)
}

/** An error as every error field of the relay's log holds it. */
export function errorText(error: unknown): string {
  return error instanceof Error ? error.stack || error.message : String(error)
}
