// What racks do by themselves, and what Live does when it saves them.
import { crc32 } from 'node:zlib'
import { withLetter } from '../file/chains.ts'
import { asText } from '../set/objects.ts'
import type { Change, LiveObject } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import type { Habit } from './habit.ts'

const SETTLES_MS = [500, 2500, 5500]
const PATCHES_MS = 1500

const isLoad = (change: Change): change is Change & { object: LiveObject } =>
  change.what === 'added'
    ? change.object.inside?.saved !== undefined
    : change.what === 'inside' && change.before?.saved !== change.after?.saved

/** For some seconds after a preset was loaded, its digest moves though nothing inside is changed. */
export const loadSettles: Habit = {
  start: false,
  settle: (set, changes) => {
    if (set.by !== 'script') return
    for (const { object } of changes.filter(isLoad)) {
      if (object.props._digest === undefined) continue
      for (const ms of SETTLES_MS) {
        const part = crc32(set.options.newId(8)).toString(16).padStart(8, '0')
        moveDigest(set, object, ms, (digest) => digest.replace(/~[0-9a-f]{8}/, `~${part}`))
      }
      // The Max devices inside take the knobs that they are mapped to.
      if (object.props._nmax !== true) continue
      moveDigest(set, object, PATCHES_MS, (digest) => digest.replace(/~m\d+/, '~m1'))
    }
  },
}

function moveDigest(
  set: OpenSet,
  device: LiveObject,
  ms: number,
  move: (digest: string) => string,
) {
  set.later(ms, () => {
    if (set.tree.has(device.id)) set.tree.set(device, '_digest', move(asText(device.props._digest)))
  })
}

/** Live faults when it saves a rack with a plug-in that isn't installed. */
export const exportFaults: Habit = { start: false }

/** A return chain that is named shows its letter before the name. */
export const returnChainNames: Habit = {
  start: true,
  keep: (_set, { key, value }) => {
    const place = key.startsWith('c:r') && /^c:r(\d+):name$/.exec(key)?.[1]
    return place && typeof value === 'string' ? withLetter(value, Number(place)) : value
  },
}
