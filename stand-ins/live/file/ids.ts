// The ids by which the script knows objects last only as long as a Set is open. Files know an object by
// its place: "t2" is the third track, "t2.d0" its first device.
import { deriveId, type NewId } from '@vantoro/core'
import type { LiveObject } from '../set/objects.ts'
import type { Rename } from '../set/references.ts'
import type { Tree } from '../set/tree.ts'

const MARK = '#'

export const sorted = (objects: readonly LiveObject[], key: string): LiveObject[] =>
  objects.toSorted((a, b) => {
    const [x, y] = [a.props[key]!, b.props[key]!]
    return x < y ? -1 : x > y ? 1 : 0
  })

export const groovePool = (tree: Tree): LiveObject[] =>
  sorted(tree.children('song', 'groove'), 'name')

/** Gives the place of each object of a Set; what the file doesn't hold gets a number. */
export function placesIn(tree?: Tree): Rename {
  const places = new Map<string, string>()
  const name = (ids: readonly string[], prefix: string): void =>
    ids.forEach((id, i) => {
      places.set(id, prefix + i)
      name(tree!.order(`devices:${id}`), `${prefix}${i}.d`)
    })
  if (tree) {
    for (const list of ['tracks', 'returns', 'scenes']) name(tree.order(list), list[0]!)
    name(['master'], 'm')
    name(
      groovePool(tree).map(({ id }) => id),
      'g',
    )
  }
  return (id) => {
    if (!places.has(id)) places.set(id, `x${places.size}`)
    return MARK + places.get(id)!
  }
}

/** The ids of the objects of a file that is being read. */
export class Ids {
  private readonly ids = new Map([['m0', 'master']])
  private readonly newId: NewId | null

  /** Without `newId` the same file gives the same ids at every opening. */
  constructor(newId: NewId | null) {
    this.newId = newId
  }

  know(place: string, id: string): void {
    this.ids.set(place, id)
  }

  of(place: string): string {
    let id = this.ids.get(place)
    if (id === undefined) this.ids.set(place, (id = this.newId?.(12) ?? deriveId('live', place)))
    return id
  }

  readonly unmark: Rename = (text) =>
    text.startsWith(MARK) ? this.of(text.slice(MARK.length)) : text
}
