// Plug-ins nested in racks: the keys under which the rack holds their state, and the ids by which
// sounds made from them are named.
import { isValidId } from '../base/index.ts'
import { DASHED_PATH, PATH, RACK_SIGNATURE } from './device-grammar.ts'

export const NESTED_SOUND_PREFIX = 'np:'
export const NESTED_SOUND_KINDS = ['instrument', 'audio_effect', 'midi_effect'] as const

/** Its state's file, its state word, its kind, its name, or what its state needs besides itself. */
export type NestedSoundPart = 's' | 'v' | 'k' | 'n' | 'c'

export interface NestedSound {
  sig: string
  path: string
  what: NestedSoundPart
}

const NESTED_SOUND = new RegExp(`^${NESTED_SOUND_PREFIX}(${RACK_SIGNATURE}):(${PATH}):([svknc])$`)
const WHOLE_PATH = new RegExp(`^${PATH}$`)
// The plug-in itself, or the sound that arrives at it.
const PLUGIN_MARK = 'i'
const ARRIVES_MARK = 'b'
const INNER_ID = new RegExp(
  `^([A-Za-z0-9_-]{4,})-([${PLUGIN_MARK}${ARRIVES_MARK}])(${DASHED_PATH})$`,
)

export const nestedSoundKey = (sig: string, path: string, what: NestedSoundPart): string =>
  `${NESTED_SOUND_PREFIX}${sig}:${path}:${what}`

export function parseNestedSoundKey(key: string): NestedSound | null {
  const match = NESTED_SOUND.exec(key)
  return match && { sig: match[1]!, path: match[2]!, what: match[3] as NestedSoundPart }
}

export const isNestedSoundKey = (key: string): boolean => NESTED_SOUND.test(key)

function innerId(rackId: string, mark: string, path: string): string | null {
  if (!WHOLE_PATH.test(path)) return null
  const id = `${rackId}-${mark}${path.replaceAll('.', '-')}`
  return isValidId(id) ? id : null
}

export const innerPluginId = (rackId: string, path: string): string | null =>
  innerId(rackId, PLUGIN_MARK, path)

export const innerArrivesId = (rackId: string, path: string): string | null =>
  innerId(rackId, ARRIVES_MARK, path)

/** The longest beginning that leaves a path behind it is the rack's id. */
export function parseInnerId(
  id: string,
): { rackId: string; path: string; arrives: boolean } | null {
  const match = INNER_ID.exec(id)
  return (
    match && {
      rackId: match[1]!,
      path: match[3]!.replaceAll('-', '.'),
      arrives: match[2] === ARRIVES_MARK,
    }
  )
}
