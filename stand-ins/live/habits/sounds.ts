// What plug-ins do to their states.
import { pluginAt } from '../actions/plugins.ts'
import { markedState } from '../devices/contents.ts'
import { asText } from '../set/objects.ts'
import type { Change, LiveObject } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import type { Habit } from './habit.ts'

const REWRITES_MS = [10_000, 20_000, 30_000]

const soundChanges = (changes: readonly Change[]) =>
  changes.flatMap((change) => (change.what === 'set' && change.key === '_pstate' ? change : []))

/** The same sound in other bytes. */
function rewrite(set: OpenSet, device: LiveObject): void {
  if (!set.tree.has(device.id)) return
  const { sound, give } = pluginAt(set, device)
  if (sound) give(markedState(sound, set.options.newId(8)))
}

const formerSounds = new WeakMap<LiveObject, Set<string>>()

/** The script says when the person brings a plug-in back to a sound that it has reported before. */
export const soundBack: Habit = {
  start: true,
  derives: true,
  settle: (set, changes) => {
    for (const { object, before, after } of soundChanges(changes)) {
      const former = formerSounds.get(object) ?? new Set()
      formerSounds.set(object, former.add(asText(before)))
      if (set.by === 'person' && former.has(asText(after))) {
        set.pending.addExtra(object.id, '_pback', set.options.clock.now())
      }
    }
  },
}

/** A state never comes out the same twice: not at an export, and not when its Set is opened. */
export const soundNoise: Habit = {
  start: false,
  opened: (set) => {
    const plugins = Array.from(set.tree.all()).filter(({ props }) => '_pstate' in props)
    set.build(() => plugins.forEach((device) => rewrite(set, device)))
  },
}

/** After the script has set its state, a plug-in writes another three times. */
export const soundRewrites: Habit = {
  start: false,
  settle: (set, changes) => {
    if (set.by !== 'script') return
    for (const { object } of soundChanges(changes)) {
      for (const ms of REWRITES_MS) set.later(ms, () => rewrite(set, object))
    }
  },
}

/** A plug-in holds the state that it is given in a form of its own, always the same. */
export const soundOther: Habit = { start: false }
