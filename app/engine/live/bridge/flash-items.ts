// What lights up in Live when a collaborator changes something.
import { hasFeature } from './readiness.ts'
import type { Welcome } from './welcome.ts'

export interface FlashItem {
  id: string
  kind: string
  /** The object that it belongs to. */
  ref?: string
  index?: number
  key?: string
}

/** An older script can't show single devices or knobs inside them: it shows their tracks. */
export function flashItemsFor(
  welcome: Welcome | null,
  items: readonly FlashItem[],
): readonly FlashItem[] {
  const devices = hasFeature(welcome, 'flash-device')
  const nested = hasFeature(welcome, 'flash-nested')
  const isTooNew = ({ kind, key }: FlashItem): boolean =>
    (kind === 'device' && !devices) || (key !== undefined && !nested)
  const tooNew = items.filter(isTooNew)
  if (tooNew.length === 0) return items
  const tracks = new Set(tooNew.map(({ ref }) => ref).filter((ref) => ref !== undefined))
  return [
    ...items.filter((item) => !isTooNew(item)),
    ...Array.from(tracks, (id) => ({ id, kind: 'track' })),
  ]
}
