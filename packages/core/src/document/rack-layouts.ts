// What is automated inside a rack is named by the rack's layout and its place there. Once the rack has other contents,
// this finds the name that it has in those.
import { envelopeId, laneId, textOf } from '../base/index.ts'
import { hasPoints } from './checksum.ts'
import type { Doc } from './doc.ts'
import type { MovedTarget } from './moved-targets.ts'
import { chainMoves } from './rack-chains.ts'
import type { ChainMoves } from './rack-chains.ts'
import type { DocNode, Props } from './types.ts'

/** A rack's knobs in all its layouts, the layout that it is to have, and where its own chains are in that one. */
interface NewLayout {
  props: Props
  layout: string
  chains: ChainMoves | null
}

const AUTOMATED_IN_CHAIN = /^c:(r?\d+):(volume|pan|speaker|send\d*)$/

/** The devices of each chain in one of the layouts, as if they were chains that are called after their kind. */
function devicesIn(props: Props, layout: string): Map<string, Props> {
  const start = `n:${layout}:`
  const devices = new Map<string, Props>()
  for (const [key, value] of Object.entries(props)) {
    if (!key.startsWith(start)) continue
    const [path, kind, knob] = key.slice(start.length).split(':')
    const [, chain, device] = /^(.+)\.(\d+)$/.exec(path!) ?? []
    if (!chain || !kind || !knob) continue
    if (!devices.has(chain)) devices.set(chain, {})
    const ofChain = devices.get(chain)!
    ofChain[`c:${device}:name`] = kind
    ofChain[`c:${device}:${knob}`] = value
  }
  return devices
}

type PlaceOf = (path: string) => string | undefined

/** Where the chain or device is that had this path, the places of those that it is in and its own, in another layout. */
function placesFrom(from: string, { props, layout, chains }: NewLayout): PlaceOf {
  const [former, now] = [devicesIn(props, from), devicesIn(props, layout)]
  const found = new Map<string, string | undefined>()
  const find: PlaceOf = (path) => {
    const holders = path.split('.')
    const place = holders.pop()!
    if (holders.length === 0) return chains ? chains.get(place) : place
    const holder = holders.join('.')
    const there = placeOf(holder)
    if (there === undefined) return undefined
    // A chain of a rack in the rack keeps its place.
    const isDevice = holders.length % 2 === 1
    const moves = isDevice && chainMoves(former.get(holder) ?? {}, now.get(there) ?? {}, true)
    const own = moves ? moves.get(place) : place
    return own && `${there}.${own}`
  }
  const placeOf: PlaceOf = (path) => {
    if (!found.has(path)) found.set(path, find(path))
    return found.get(path)
  }
  return placeOf
}

/** Gives the new name of what is automated inside the rack; undefined for what isn't there any more. */
function namesIn(rack: NewLayout): (name: string) => string | undefined {
  const places = new Map<string, PlaceOf>()
  return (name) => {
    const [kind, from = '', path = '', ...knob] = name.split(':')
    if (!places.has(from)) places.set(from, placesFrom(from, rack))
    const place = places.get(from)!(path)
    return place && [kind, rack.layout, place, ...knob].join(':')
  }
}

/** Of the newest contents. Former ones may have come back since. */
const latestLayout = (rack: Props): string | undefined =>
  Object.keys(rack)
    .findLast((key) => key.startsWith('n:'))
    ?.split(':', 2)[1]

/**
 * Each knob of the rack in Live that has another name in the session's newer contents, which Live is yet to load:
 * whoever automates it meanwhile means that one. `chains`: from Live's to the session's.
 */
export function movedKnobs(
  doc: Doc,
  live: Props,
  node: DocNode,
  chains: ChainMoves | null,
): MovedTarget[] {
  const { id: rack, props } = node
  // What others had automated has its new name already, also in a layout that the rack has had before.
  const named = namesInside(doc, rack).map(([, name]) => name.split(':')[1])
  const layout = [...named, latestLayout(props)].find((one) => one !== live._nsig)
  if (layout === undefined) return []
  const nameIn = namesIn({ props, layout, chains })
  return Object.keys(live).flatMap((key) => {
    const [, chain, setting] = AUTOMATED_IN_CHAIN.exec(key) ?? []
    const from = chain ? `c:${textOf(live._nsig)}:${chain}:${setting}` : key
    const to = live[key] !== null && /^[cn]:[0-9a-f]{6}:/.test(from) && nameIn(from)
    return to && (chain || to in props) ? [{ rack, from, to }] : []
  })
}

const namesInside = (doc: Doc, rack: string): [lane: DocNode, name: string][] =>
  [...doc.deletionEffects(rack).deleted].flatMap((id) => {
    const lane = doc.get(id)!
    const name = hasPoints(lane.type) ? textOf(lane.props.target)!.slice(rack.length + 1) : ''
    return /^[cn]:/.test(name) ? [[lane, name]] : []
  })

/** By which layout the document names what is automated inside the rack. */
export const automatedLayout = (doc: Doc, { id, props }: DocNode): string | undefined =>
  namesInside(doc, id)[0]?.[1].split(':')[1] ?? latestLayout(props)

export interface RenamedLane {
  id: string
  /** Undefined when what it was for is gone. */
  now: DocNode | undefined
}

/** The automation inside the rack that is named by other layouts, or only by `from`, under its name in this one. */
export function renamedLanes(
  doc: Doc,
  { id: rack, props }: DocNode,
  layout: string,
  chains: ChainMoves | null,
  from?: string,
): RenamedLane[] {
  const nameIn = namesIn({ props, layout, chains })
  const isKnown = Object.keys(props).some((key) => key.startsWith(`n:${layout}:`))
  return namesInside(doc, rack).flatMap(([lane, name]): RenamedLane[] => {
    const former = name.split(':')[1]
    if (former === layout || former !== (from ?? former)) return []
    const there = nameIn(name)
    if (there === undefined) return isKnown ? [{ id: lane.id, now: undefined }] : []
    const target = `${rack}:${there}`
    const idOf = lane.type === 'lane' ? laneId : envelopeId
    const now = { ...lane, id: idOf(lane.parent!, target), props: { ...lane.props, target } }
    return doc.has(now.id) ? [] : [{ id: lane.id, now }]
  })
}
