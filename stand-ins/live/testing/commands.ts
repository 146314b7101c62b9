// Random commands of an app that knows little of what is in the Set, for tests of what must hold whatever
// Live is asked.
import type { SeededRandom } from '@vantoro/core/testing'
import type { ObjectType } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import type { Message } from './app.ts'

const TYPES = ['track', 'return', 'scene', 'locator', 'take', 'groove', 'clip', 'device'] as const
const DEVICES = ['Operator', 'Reverb', 'Chord', 'Audio Effect Rack', 'Nothing']
const NONSENSE = [null, -1, 1e9, '', 'x', true, [], {}]

export function anyCommand(set: OpenSet, random: SeededRandom): Message {
  const any = (...types: ObjectType[]): string => {
    const fitting = [...set.tree.all()].filter(({ type }) => !types[0] || types.includes(type))
    return fitting.length > 0 ? random.pick(fitting).id : 'nothing'
  }
  const props = {
    name: 'Name',
    volume: random(),
    kind: random.pick(['midi', 'audio']),
    view: random.pick(['session', 'arrangement']),
    scene: any('scene'),
    start: random.int(32),
    length: 1 + random.int(8),
    insertName: random.pick(DEVICES),
    [random.pick(['tempo', 'take', 'group', 'outType', 'warps', 'frozen', 'grooveId', 'p:1'])]:
      random.pick(NONSENSE),
  }
  const note = { pitch: 60, start: random.int(8), duration: 1 + random.int(4) }
  const on = random.chance(0.5)
  return random.pick<Message>([
    {
      c: 'create',
      type: random.pick(TYPES),
      id: set.options.newId(),
      parent: any('track', 'return', 'master'),
      index: random.int(6),
      props,
      ...(random.chance(0.1) && { members: [any('track'), any('track')] }),
    },
    { c: 'set', id: any(), props },
    { c: 'delete', id: any() },
    { c: 'move', id: any('clip', 'device', 'take'), parent: any('track'), start: random.int(32) },
    { c: 'reorder', id: any('track', 'scene'), before: any('track', 'scene'), group: any('track') },
    { c: 'ungroup', id: any('track') },
    { c: 'retype', id: any('track'), kind: 'audio', props: {}, keep: [any('device')] },
    { c: 'hold', id: any('device'), on, ...(random.chance(0.5) && { why: 'delete' }) },
    {
      c: 'notes',
      clip: any('clip'),
      add: [{ id: set.options.newId(), props: note }],
      remove: [any('note')],
    },
    {
      c: 'envelope',
      clip: any('clip'),
      target: random.pick(['mixer:volume', 'clip:gain', `${any('device')}:1`]),
      points: on ? [[0, 0.5]] : null,
    },
    { c: 'link', ids: [any('track'), any('track')], token: on ? 'pair' : null },
  ])
}
