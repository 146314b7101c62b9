// A command's fields, read as what they should be; a command without what it needs is refused.
import { readFileSync } from 'node:fs'
import { isPlainObject, type Json } from '@vantoro/core'
import { Refusal, type Props, asText } from '../../set/objects.ts'

export type Command = Record<string, unknown>

export type Result = { [key: string]: Json }

export function text(command: Command, field: string): string {
  const value = command[field]
  if (typeof value !== 'string') throw new Refusal('protocol', `The command has no “${field}”`)
  return value
}

export const maybeText = (command: Command, field: string): string | undefined =>
  typeof command[field] === 'string' ? command[field] : undefined

export const maybeNumber = (command: Command, field: string): number | undefined =>
  typeof command[field] === 'number' ? command[field] : undefined

export const texts = (command: Command, field: string): string[] => {
  const value = command[field]
  return Array.isArray(value) ? value.filter((entry) => typeof entry === 'string') : []
}

export const propsOf = (command: Command, field = 'props'): Props =>
  isPlainObject(command[field]) ? (command[field] as Props) : {}

export const rows = (command: Command, field: string): Command[] => {
  const value = command[field]
  return Array.isArray(value) ? value.filter(isPlainObject) : []
}

/** The file that a command names. */
export function bytesOf(command: Command): Buffer {
  try {
    return readFileSync(text(command, 'path'))
  } catch {
    throw new Refusal('failed', 'the file can’t be read')
  }
}

/** Optional fields as an action wants them: absent ones are left out. */
export function given<T extends object>(fields: T): { [K in keyof T]: Exclude<T[K], undefined> } {
  const present = Object.entries(fields).filter(([, value]) => value !== undefined)
  return Object.fromEntries(present) as { [K in keyof T]: Exclude<T[K], undefined> }
}

const ROUTES = ['inType', 'inCh', 'outType', 'outCh']

/** What was asked for and can't be had yet: routings to tracks that aren't there. */
export function routingWarnings(asked: Props, skipped: readonly string[]): string[] {
  return skipped
    .filter((key) => ROUTES.includes(key))
    .map((key) => `${key}: ${asText(asked[key])} isn’t in this Set (yet)`)
}

export const withWarnings = (warnings: string[]): Result =>
  warnings.length > 0 ? { warnings } : {}
