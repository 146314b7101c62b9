// Where the ids of other objects stand inside keys and values. Copies, files and steps taken back give
// objects new ids, and everything that names them must follow.
import { MODULATION_SUFFIX, type Json } from '@vantoro/core'
import type { ObjectType, Props } from './objects.ts'

/** The id's new form; the same id when it has none. */
export type Rename = (id: string) => string

/** What the keys of a send to a return begin with; they go with the return. */
export const SEND_PREFIXES = ['send:', 'sendOn:', 'ov:send:']
const ID_KEYS: Partial<Record<ObjectType, readonly string[]>> = {
  clip: ['scene', 'take', 'grooveId'],
  track: ['group'],
  song: ['defaultGrooveId'],
}

export function returnOfKey(key: string): string | undefined {
  const prefix = SEND_PREFIXES.find((start) => key.startsWith(start))
  return prefix && key.slice(prefix.length)
}

export function renameTarget(target: string, rename: Rename): string {
  if (target.endsWith(MODULATION_SUFFIX)) {
    return renameTarget(target.slice(0, -MODULATION_SUFFIX.length), rename) + MODULATION_SUFFIX
  }
  if (target.startsWith('mixer:send:')) return 'mixer:send:' + rename(target.slice(11))
  if (/^(?:mixer|song|clip|midi):/.test(target)) return target
  const colon = target.indexOf(':')
  return colon < 1 ? target : rename(target.slice(0, colon)) + target.slice(colon)
}

function renameMap(value: string, rename: Rename): string {
  const bar = value.indexOf('|')
  if (bar < 0 || bar === value.length - 1) return value
  const kind = value.slice(0, bar + 1)
  const target = value.slice(bar + 1)
  if (target.startsWith('o:')) return `${kind}o:${rename(target.slice(2))}`
  const slash = target.indexOf('/')
  if (slash < 0) return kind + renameTarget(target, rename)
  const what = target.slice(slash + 1)
  return `${kind}${rename(target.slice(0, slash))}/${
    what.startsWith('slot:') ? `slot:${rename(what.slice(5))}` : renameTarget(what, rename)
  }`
}

export function renameKey(key: string, rename: Rename): string {
  const prefix = SEND_PREFIXES.find((start) => key.startsWith(start))
  return prefix ? prefix + rename(key.slice(prefix.length)) : key
}

export function renameValue(type: ObjectType, key: string, value: Json, rename: Rename): Json {
  if (Array.isArray(value)) {
    if (key !== 'noStop') return value
    return value.map((id) => (typeof id === 'string' ? rename(id) : id))
  }
  if (typeof value !== 'string') return value
  if (ID_KEYS[type]?.includes(key)) return rename(value)
  if (key === 'inType' || key === 'outType') {
    return value.startsWith('t:') ? 't:' + rename(value.slice(2)) : value
  }
  if (type === 'envelope' && key === 'target') return renameTarget(value, rename)
  if (type === 'device' && /^(?:mx|nm):/.test(key)) return renameMap(value, rename)
  return value
}

export function renameProps(type: ObjectType, props: Props, rename: Rename): Props {
  const renamed: Props = {}
  for (const key in props) {
    renamed[renameKey(key, rename)] = renameValue(type, key, props[key]!, rename)
  }
  return renamed
}
