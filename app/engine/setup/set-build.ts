// The build of Live that saved a Set or a preset, as the file's header reports it.
import { attr } from '../live/index.ts'
import { compareParts, parseLiveVersion } from './live-version.ts'
import type { LiveVersion, Order } from './live-version.ts'

export interface SetBuild {
  creator: string | null
  live: LiveVersion | null
  major: number | null
  minorVersion: string | null
  /** The numbers in the minor version. */
  minor: number[] | null
  schema: number | null
}

export const numbersIn = (text: string): number[] | null => text.match(/\d+/g)?.map(Number) ?? null

/** `head`: the beginning of the file's XML. */
export function alsBuildOf(head: string): SetBuild {
  const attributes = /<Ableton([^>]*)>/.exec(head)?.[1] ?? ''
  const read = (name: string): string | null => {
    try {
      return attr(attributes, name) || null
    } catch {
      return null
    }
  }
  const wholeNumber = (name: string): number | null => {
    const text = read(name)?.trim() ?? ''
    return /^-?\d+$/.test(text) ? Number(text) : null
  }
  const creator = read('Creator')
  const minorVersion = read('MinorVersion')
  return {
    creator,
    live: parseLiveVersion(creator),
    major: wholeNumber('MajorVersion'),
    minorVersion,
    minor: minorVersion === null ? null : numbersIn(minorVersion),
    schema: wholeNumber('SchemaChangeCount'),
  }
}

/** Null when the headers don't tell enough. */
export function compareFormats(a: SetBuild, b: SetBuild): Order | null {
  if (a.major === null || b.major === null || !a.minor || !b.minor) return null
  const byVersion = compareParts([a.major], [b.major]) || compareParts(a.minor, b.minor)
  if (byVersion !== 0) return byVersion
  if (a.schema === null || b.schema === null) return a.schema === b.schema ? 0 : null
  return compareParts([a.schema], [b.schema])
}
