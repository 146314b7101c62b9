// Finds the parameter map of a device whenever ids, keys or targets of it are translated.
import type { DocNode } from '@vantoro/core'
import type { LiveNode } from '../bridge/index.ts'
import { liveOwnDevice } from './device-classes.ts'
import { mapParams } from './param-map.ts'
import type { ParamMap } from './param-map.ts'
import { paramsOf } from './param-keys.ts'
import type { ParamRenames } from './param-renames.ts'

/** The map of a device of the document; null where its parameters need none. */
export type ParamMapResolver = (docId: string) => ParamMap | null

interface Entry {
  generation: number
  map: ParamMap | null
}

export function paramMapResolver(
  docNode: (docId: string) => DocNode | undefined,
  liveNode: (docId: string) => LiveNode | undefined,
  renames?: ParamRenames,
): ParamMapResolver {
  // A list that changes is replaced by another: its maps go with it.
  const maps = new WeakMap<unknown[], WeakMap<unknown[], Entry>>()
  return (docId) => {
    const node = docNode(docId)
    if (node?.type !== 'device') return null
    const want = paramsOf(node.props)
    const have = paramsOf(liveNode(docId)?.props)
    if (!want || !have) return null
    let ofWant = maps.get(want)
    if (!ofWant) maps.set(want, (ofWant = new WeakMap()))
    const known = ofWant.get(have)
    if (known && known.generation === (renames?.generation ?? 0)) return known.map
    const { className } = node.props
    const map = mapParams(className, want, have, renames)
    if (map?.identity && liveOwnDevice(className)) {
      for (const { a, b } of map.renamed) renames?.learn(className, a, b)
    }
    ofWant.set(have, { generation: renames?.generation ?? 0, map })
    return map
  }
}
