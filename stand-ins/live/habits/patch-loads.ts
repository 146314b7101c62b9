// The patch of a new Max device loads a while after the device came. First it lists only some of its
// parameters and has no data; then it is all there, and sets its knobs, its routings and a second
// reference to what it maps. The setting is when it begins, in milliseconds.
import { blobDigest } from '../devices/contents.ts'
import { asText } from '../set/objects.ts'
import type { LiveObject } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import { isDelay, type Habit } from './habit.ts'

const USUAL_MS = 2000
const LOADING_MS = 400
const ROUTING = /^x:(?:audio|midi)_(?:in|out)puts\.\d+\.routing_type$/

export const patchLoads: Habit = {
  start: false,
  accepts: isDelay,
  settle: (set, changes, setting) => {
    const begins = setting === true ? USUAL_MS : Number(setting)
    for (const change of changes) {
      if (change.what !== 'added' || set.by === 'live') continue
      const device = change.object
      if (!asText(device.props.className).startsWith('MxDevice')) continue
      set.later(begins, () => begin(set, device))
      set.later(begins + LOADING_MS, () => listAll(set, device))
      set.later(begins + 2 * LOADING_MS, () => finish(set, device))
    }
  },
}

/** Only what is reported is incomplete: the Set itself loses nothing. */
function begin(set: OpenSet, { id, props }: LiveObject): void {
  if (!set.tree.has(id)) return
  set.pending.addExtra(id, 'params', (props.params as LiveObject['props'][]).slice(0, 1))
  set.pending.addExtra(id, '_blobsig', blobDigest(new Uint8Array()))
}

function listAll(set: OpenSet, { id, props }: LiveObject): void {
  const knobs = Object.keys(props).filter((key) => key.startsWith('p:'))
  if (set.tree.has(id)) set.pending.include(id, ['params', '_blobsig', ...knobs])
}

function finish(set: OpenSet, device: LiveObject): void {
  const { id, props } = device
  if (!set.tree.has(id)) return
  const knobs = props.params as { min: number; max: number }[]
  for (const [index, { min, max }] of knobs.entries()) {
    if (index > 0) set.put(device, { [`p:${index}`]: (min + max) / 2 })
  }
  const keys = Object.keys(props)
  for (const key of keys) if (ROUTING.test(key)) set.put(device, { [key]: 'Main' })
  const maps = keys.filter((key) => key.startsWith('mx:'))
  const used = maps.find((key) => /^[45]\|./.test(asText(props[key])))
  const free = maps.find((key) => asText(props[key]).endsWith('|'))
  if (used && free) set.put(device, { [free]: props[used]! })
}
