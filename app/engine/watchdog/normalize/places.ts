// Where a value stands in its device, chain or clip.
import { setOf } from '../tables/status.ts'
import { generalize } from './members.ts'
import type { WatchElement } from './xml-tree.ts'

export interface Place {
  /** "WarpMarkers/WarpMarker[3]@SecTime" */
  path: string
  /** The same with "[]" for each index. */
  shape: string
}

export const TOP: Place = { path: '', shape: '' }

export const below = (parent: string, step: string): string => (parent ? `${parent}/${step}` : step)

/** An element is indexed when it has a namesake or an `Id`, or when `isList` says so. */
export function* placedKids(
  { kids }: WatchElement,
  { path, shape }: Place,
  isList?: (tag: string) => boolean,
): Generator<[WatchElement, Place]> {
  const counts = new Map<string, number>()
  for (const { tag } of kids) counts.set(tag, (counts.get(tag) ?? 0) + 1)
  const seen = new Map<string, number>()
  for (const kid of kids) {
    const { tag } = kid
    const index = seen.get(tag) ?? 0
    seen.set(tag, index + 1)
    const indexed = counts.get(tag)! > 1 || kid.attrs.has('Id') || isList?.(tag)
    yield [
      kid,
      {
        path: below(path, indexed ? `${tag}[${index}]` : tag),
        shape: below(shape, indexed ? `${tag}[]` : tag),
      },
    ]
  }
}

export const attributeAt = ({ path, shape }: Place, name: string): Place => ({
  path: `${path}@${name}`,
  shape: `${shape}@${name}`,
})

/** The element's `Value` stands at its own place, any other attribute but an id at a place of its own. */
export function eachValue(
  element: WatchElement,
  place: Place,
  add: (place: Place, value: string) => void,
): void {
  for (const [name, value] of element.attrs) {
    if (name === 'Value') add(place, value)
    else if (name !== 'Id' && name !== 'LomId') add(attributeAt(place, name), value)
  }
}

/** Everything below a collapsed step is one family. */
export function familyOf(steps: readonly string[], collapsed: ReadonlySet<string>): string {
  const at = steps.slice(0, -1).findIndex((step) => collapsed.has(step))
  return at < 0 ? generalize(steps.join('/')) : `${generalize(steps.slice(0, at + 1).join('/'))}/**`
}

export const withoutIndex = (step: string): string => step.replace(/\[\]$/, '')

export const lastBareName = (steps: readonly string[]): string =>
  withoutIndex(steps.at(-1)!).split('@')[0]!

/** Whether the steps end in one of these children of a `FileRef`. */
export const isOfFileRef = (steps: readonly string[], names: ReadonlySet<string>): boolean =>
  steps.at(-2) === 'FileRef' && names.has(lastBareName(steps))

export const FILE_PLACE = setOf(
  'RelativePathType RelativePath Path SourceHint LivePackName LivePackId',
)
