// A habit is something that Live does by itself, whatever was requested. Each has a file, and a line in
// the list beside this file.
import type { Json } from '@vantoro/core'
import type { Act } from '../set/acts.ts'
import type { KeySpec } from '../set/keys.ts'
import type { SetChanges } from '../set/pending-changes.ts'
import type { Change, LiveObject, Props } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'

export interface Habit {
  /** The default: false is off, anything else is the habit's setting. */
  start: Json
  /** Whether it understands a setting. Without this it is only turned on or off. */
  accepts?(setting: Json): boolean
  /** Throws a `Refusal` when Live doesn't do it. */
  refuse?(set: OpenSet, act: Act, setting: Json): void
  /** What is written when these properties are asked for. */
  wish?(set: OpenSet, object: LiveObject, props: Props): Props
  /** The value that Live holds when this one is written; undefined when the key isn't taken. */
  keep?(
    set: OpenSet,
    asked: { object: LiveObject; key: string; value: Json; spec: KeySpec },
    setting: Json,
  ): Json | undefined
  /** What Live changes because of these changes, before they are reported. */
  settle?(set: OpenSet, changes: readonly Change[], setting: Json): void
  /** What it settles follows from the Set as it is: a step taken back is settled by it too. */
  derives?: true
  /** The Set has just been opened, and nobody has seen it yet. */
  opened?(set: OpenSet, setting: Json): void
  /** The Set is about to be written to a file. */
  saving?(set: OpenSet): void
  /** The script has answered a request with this. */
  answered?(set: OpenSet, changes: SetChanges, setting: Json): void
}

/** Milliseconds, or true for the usual time. */
export const isDelay = (setting: Json): boolean =>
  setting === true || (typeof setting === 'number' && setting >= 0)

/** The objects of a type that these changes added, or changed in one of the keys. */
export function touched(
  set: OpenSet,
  changes: readonly Change[],
  type: LiveObject['type'],
  keys: readonly string[],
): LiveObject[] {
  const found = new Map<string, LiveObject>()
  for (const change of changes) {
    if (change.what !== 'added' && change.what !== 'set' && change.what !== 'moved') continue
    const { object } = change
    if (object.type !== type || (change.what === 'set' && !keys.includes(change.key))) continue
    // Whatever changed last comes last: it is what the others make room for.
    found.delete(object.id)
    if (set.tree.has(object.id)) found.set(object.id, object)
  }
  return [...found.values()]
}
