// The newest Set format that a Live program reads and writes: its Schema folder names it.
import { closeSync, openSync, readSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { namesIn } from '../live/index.ts'
import { compareParts } from './live-version.ts'
import { numbersIn } from './set-build.ts'
import type { SetBuild } from './set-build.ts'

export interface LiveFormat {
  minorVersion: string
  /** The last number of the minor version, which peers compare. */
  translator: number
  major: number
  changeCount: number | null
}

/** From the program's folder: on Windows, on macOS, and in some installs of either. */
const SCHEMA_FOLDERS = [
  '../Resources/Schema',
  '../App-Resources/Schema',
  '../Resources/Resources/Schema',
]
const SCHEMA_FILE = /^(\d+)\.(\d+)_(\d+)\.txt$/i
const DEFAULT_MAJOR = 5
const HEAD = 512

/** By program and version, since Live is updated in place; null for a program without a format. */
const formats = new Map<string, LiveFormat | null>()

export function liveFormatOf(
  program: string | null | undefined,
  version: string | null | undefined,
): LiveFormat | null {
  if (!program) return null
  const key = `${program} ${version}`
  const known = formats.get(key)
  if (known !== undefined) return known
  let format: LiveFormat | null = null
  for (const folder of SCHEMA_FOLDERS) format ??= schemaFormat(join(dirname(program), folder))
  formats.set(key, format)
  return format
}

function schemaFormat(folder: string): LiveFormat | null {
  let newest: { file: string; numbers: number[] } | null = null
  for (const file of namesIn(folder)) {
    const numbers = SCHEMA_FILE.exec(file)?.slice(1).map(Number)
    if (numbers && (!newest || compareParts(numbers, newest.numbers) > 0))
      newest = { file, numbers }
  }
  if (!newest) return null
  const tag = /<AbletonSchema[^>]*/.exec(headOf(join(folder, newest.file)))?.[0] ?? ''
  const count = (name: string): number | null => {
    const digits = new RegExp(`\\s${name}="(\\d+)"`).exec(tag)?.[1]
    return digits === undefined ? null : Number(digits)
  }
  return {
    minorVersion: newest.file.slice(0, -'.txt'.length),
    translator: newest.numbers[2]!,
    major: count('Version') ?? DEFAULT_MAJOR,
    changeCount: count('ChangeCount'),
  }
}

export const formatBuild = ({ minorVersion, major, changeCount }: LiveFormat): SetBuild => ({
  creator: null,
  live: null,
  major,
  minorVersion,
  minor: numbersIn(minorVersion),
  schema: changeCount,
})

function headOf(file: string): string {
  try {
    const handle = openSync(file, 'r')
    try {
      const bytes = Buffer.alloc(HEAD * 4)
      const length = readSync(handle, bytes, 0, bytes.length, 0)
      return bytes.toString('utf8', 0, length).slice(0, HEAD)
    } finally {
      closeSync(handle)
    }
  } catch {
    return ''
  }
}
