// Reads the drop tables. A rule path is the tags from an object's node down to a member, without
// positions, and "@" with the name for an attribute other than `Value`.
import { DEVICE_DROP } from './device-drops.ts'
import { LIVE_SET_DROP, VERIFY_TODO } from './live-set-drops.ts'
import { TRACK_DROP } from './track-drops.ts'

/** A dropped node takes its attributes and all below it along: the walk doesn't enter it. */
const VERIFY_DROP = { ...TRACK_DROP, ...DEVICE_DROP, LiveSet: LIVE_SET_DROP }

const lookup = (table: Record<string, string[]>): ReadonlyMap<string, ReadonlySet<string>> =>
  new Map(Object.entries(table).map(([className, paths]) => [className, new Set(paths)]))

const RULES = lookup(VERIFY_DROP)
const TODO = lookup(VERIFY_TODO)

/** "MacroControls.3" is "MacroControls.N". */
export const ruleStep = (tag: string): string =>
  tag.includes('.') ? tag.replace(/\.\d+$/, '.N') : tag

/** A class that the tables don't know drops nothing. */
export const dropped = (className: string, path: string): boolean =>
  RULES.get(className)?.has(path) ?? false

export const isTodo = (className: string, path: string): boolean =>
  TODO.get(className)?.has(path) ?? false
