// Returns, scenes, locators, take lanes and grooves: objects that come with their settings and little
// else.
import { startProps } from '../set/keys.ts'
import { Refusal } from '../set/objects.ts'
import type { LiveObject, Props } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import { sendsOf } from './tracks.ts'

export interface Given {
  id?: string
  props?: Props
}

export function addReturn(
  set: OpenSet,
  { id = set.options.newId(12), props = {} }: Given,
): LiveObject {
  set.ask({ do: 'create', type: 'return', parent: set.song, props })
  // sendsOf reads the list of returns before this one joins it, so the return's send to itself is
  // spelled out here, at 0 and off.
  const track = set.tree.add({
    id,
    type: 'return',
    parent: 'song',
    props: {
      ...startProps('return'),
      ...sendsOf(set, false),
      [`send:${id}`]: 0,
      [`sendOn:${id}`]: false,
    },
  })
  set.tree.arrange('returns', [...set.tree.order('returns'), id])
  // The other direction: sendsOf gave the new return its sends to the others, and this gives the
  // others theirs to it.
  addSendsTo(set, id)
  set.put(track, props)
  return track
}

/** Every other track and return gets a send to a new return. */
export function addSendsTo(set: OpenSet, id: string): void {
  for (const type of ['tracks', 'returns']) {
    for (const other of set.tree.order(type)) {
      // The new return is already in the list by now and got its own send when it was added.
      if (other === id) continue
      set.tree.set(set.get(other), `send:${id}`, 0)
      // A new send starts switched on for tracks and switched off for returns.
      set.tree.set(set.get(other), `sendOn:${id}`, type === 'tracks')
    }
  }
}

export function addScene(
  set: OpenSet,
  { id = set.options.newId(12), props = {}, index }: Given & { index?: number },
): LiveObject {
  set.ask({ do: 'create', type: 'scene', parent: set.song, props })
  const scene = set.tree.add({ id, type: 'scene', parent: 'song', props: startProps('scene') })
  const list = set.tree.order('scenes')
  // Without an index the scene goes last. With scenes a and b, index 1 gives a, the new one, b.
  set.tree.arrange('scenes', list.toSpliced(index ?? list.length, 0, id))
  // Given settings are written last, over the start values.
  set.put(scene, props)
  return scene
}

export function addLocator(
  set: OpenSet,
  { id = set.options.newId(12), props = {} }: Given,
): LiveObject {
  set.ask({ do: 'create', type: 'locator', parent: set.song, props })
  // Unlike returns and scenes, a locator is put into no ordered list here; it is just a child of
  // the song.
  const locator = set.tree.add({
    id,
    type: 'locator',
    parent: 'song',
    props: startProps('locator'),
  })
  set.put(locator, props)
  return locator
}

export function addGroove(
  set: OpenSet,
  { id = set.options.newId(12), props = {} }: Given,
): LiveObject {
  set.ask({ do: 'create', type: 'groove', parent: set.song, props })
  const groove = set.tree.add({ id, type: 'groove', parent: 'song', props: startProps('groove') })
  set.put(groove, props)
  return groove
}

export function addTake(
  set: OpenSet,
  track: LiveObject,
  { id = set.options.newId(12), props = {} }: Given,
): LiveObject {
  if (track.type !== 'track' || track.props.kind === 'group') {
    throw new Refusal('failed', 'Only MIDI and audio tracks have take lanes')
  }
  set.ask({ do: 'create', type: 'take', parent: track, props })
  const take = set.tree.add({ id, type: 'take', parent: track.id, props: startProps('take') })
  // Each track keeps its own list of take lanes under this key, and a new lane goes to its end.
  const key = `takes:${track.id}`
  set.tree.arrange(key, [...set.tree.order(key), id])
  set.put(take, props)
  return take
}

/** Puts an object elsewhere among its siblings; null is the end. */
export function reorder(set: OpenSet, key: string, id: string, before: string | null): void {
  set.ask({ do: 'layout', object: set.get(id) })
  // The object is taken out before the place is looked up, so the index counts in the shortened
  // list. Moving a before c in a, b, c leaves b, c, finds 1 and gives b, a, c.
  const rest = set.tree.order(key).filter((other) => other !== id)
  const at = before === null ? rest.length : rest.indexOf(before)
  // Reached when `before` is not in the list, and also when it is the moved object itself, since
  // that was just filtered out.
  if (at < 0) throw new Refusal('stale', 'The list has changed: this move no longer fits')
  set.tree.arrange(key, rest.toSpliced(at, 0, id))
}
