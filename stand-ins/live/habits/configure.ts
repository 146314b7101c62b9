// Live lists only those knobs of a plug-in that are configured: behind the on switch, and before one
// place of its own.
import type { Json } from '@vantoro/core'
import { knobKey, knobName } from '../actions/plugins.ts'
import { asText } from '../set/objects.ts'
import type { LiveObject } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import type { Habit } from './habit.ts'

const OWN_PLACE = { n: 'Parameter', min: 0, max: 1 }

export const idsOf = (configure: unknown): string[] => asText(configure).split(' ').filter(Boolean)

export const configure: Habit = {
  start: true,
  settle: (set, changes) => {
    for (const change of changes) {
      if (change.what !== 'set' || change.key !== 'x:configure') continue
      const { object, before } = change
      if (object.props.className === 'PluginDevice') listKnobs(set, object, idsOf(before))
    }
  },
}

function listKnobs(set: OpenSet, device: LiveObject, formerIds: string[]): void {
  const was = { ...device.props }
  const params = was.params as { n: string }[]
  const ids = idsOf(was['x:configure'])
  // A device made from another Live's description has its list before it has the ids.
  if (formerIds.length === 0 && params.length === ids.length + 2) return
  const knobs = ids.map((id): [info: Json, value: Json] => {
    const place = formerIds.indexOf(id) + 1
    const listed = place > 0 && params[place]
    if (listed) return [listed, was[`p:${place}`] ?? 0]
    return [{ n: knobName(id), min: 0, max: 1 }, Math.fround(Number(was[knobKey(device, id)] ?? 0))]
  })
  knobs.push([OWN_PLACE, 0])
  set.tree.set(device, 'params', [params[0]!, ...knobs.map(([info]) => info)])
  for (let place = 1; place < Math.max(params.length, knobs.length + 1); place++) {
    const value = knobs[place - 1]?.[1]
    if (value !== was[`p:${place}`]) set.tree.set(device, `p:${place}`, value)
  }
}
