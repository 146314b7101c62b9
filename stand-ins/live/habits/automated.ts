// The script lists the keys that Arrangement automation moves, and never reports the values that it
// gives them. A hand or a command on such a key overrides its automation until that is re-enabled.
import { valuesEqual } from '@vantoro/core'
import { keyOfTarget, keySpec } from '../set/keys.ts'
import type { Lane, LiveObject } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import type { Habit } from './habit.ts'

/** The song's values are automated on the master. */
const SONG_KEYS: Record<string, string[]> = {
  'mixer:Tempo': ['tempo'],
  'mixer:TimeSignature': ['sigNum', 'sigDen'],
}
/** Controls that a lane names otherwise than the script. */
const MIXER_KEYS: Record<string, string> = {
  speaker: 'mute',
  crossfade: 'crossfader',
  crossfadestate: 'xfade',
}

const automatedKeys = ({ props }: LiveObject): unknown[] =>
  Array.isArray(props._automated) ? props._automated : []

export const automated: Habit = {
  start: true,
  derives: true,
  wish: (set, object, props) => {
    const keys = automatedKeys(object)
    if (keys.length === 0 || set.by === 'live') return props
    const flags = Object.keys(props)
      .filter((key) => keys.includes(key) && keySpec(object.type, `ov:${key}`))
      .map((key) => [`ov:${key}`, true])
    return { ...Object.fromEntries(flags), ...props }
  },
  settle: (set, changes) => {
    const moved = new Set<string>()
    for (const change of changes) {
      const lane = change.what === 'lane' ? (change.after ?? change.before) : null
      if (lane && !lane.clip) moved.add(controlOf(lane).id)
    }
    for (const id of moved) {
      const object = set.tree.get(id)
      if (object) list(set, object)
    }
  },
}

function controlOf({ parent, target }: Lane): { id: string; keys: string[] } {
  const song = SONG_KEYS[target]
  if (song) return { id: 'song', keys: song }
  const owner = target.slice(0, target.indexOf(':'))
  const key = keyOfTarget(target) ?? target.slice(owner.length + 1)
  return owner === 'mixer'
    ? { id: parent, keys: [MIXER_KEYS[key] ?? key] }
    : { id: owner, keys: [key] }
}

function list(set: OpenSet, object: LiveObject): void {
  const keys = set.tree
    .lanesOf(set.trackOf(object)?.id ?? 'master')
    // The song's lanes are always there: with one point they are only the value.
    .filter(({ target, points }) => points.length > (SONG_KEYS[target] ? 1 : 0))
    .map(controlOf)
    .flatMap(({ id, keys }) => (id === object.id ? keys : []))
    .sort()
  const before = automatedKeys(object)
  if (valuesEqual(before, keys)) return
  set.tree.set(object, '_automated', keys)
  for (const key of before as string[]) {
    const flag = `ov:${key}`
    if (!keys.includes(key) && object.props[flag] === true) set.tree.set(object, flag, false)
  }
}
