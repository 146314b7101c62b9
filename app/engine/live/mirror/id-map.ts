// Maps between an object's id in Live and its id in the document. Most objects have the same id on both
// sides and need no entry.
import {
  MAX_OBJECT_PREFIX,
  MODULATION_SUFFIX,
  PiecewiseList,
  deriveId,
  envelopeId,
  isModulationTarget,
  isSourceNameKey,
  isSourceTrackKey,
  setOwn,
  sourceTrack,
  sourceTrackKey,
  sourceTrackValue,
} from '@vantoro/core'
import type { DocNode, Json, Pieces, Props } from '@vantoro/core'
import { ChainPlaces } from './chain-places.ts'
import { paramTarget, translateParamKeys } from './param-keys.ts'
import type { Direction } from './param-keys.ts'
import type { ParamMap } from './param-map.ts'
import type { ParamMapResolver } from './param-map-resolver.ts'
import type { TrackNames } from './track-names.ts'

/** Prefixes the index of a parameter that the other side lacks. */
const UNMAPPED = '?'
const SLOT = 'slot:'
const SEND_TARGET = 'mixer:send:'
const FIXED_TARGET = /^(?:mixer|song|clip|midi):/
const UNMAPPED_TARGET = /^[^:]+:\?\d+(?::mod)?$/

/** Whether a target's parameter has no counterpart on the side that it was translated for. */
export const isUnmappedTarget = (target: string): boolean => UNMAPPED_TARGET.test(target)

/** The beginning of a key that ends in an id. */
const ID_KEY = /^(?:send|ov:send|sendOn):/
const MAX_MAP_KEY = /^(?:mx|nm):/

type Place = 'id' | 'source' | 'ids' | 'target' | 'maxMap'

/** Where ids occur inside values. */
const ID_VALUES: ReadonlyMap<string, ReadonlyMap<string, Place>> = new Map(
  Object.entries({
    clip: { scene: 'id', take: 'id', grooveId: 'id' },
    track: { group: 'id', inType: 'source', outType: 'source', noStop: 'ids' },
    return: { inType: 'source', outType: 'source' },
    song: { defaultGrooveId: 'id' },
    envelope: { target: 'target' },
    lane: { target: 'target' },
  } satisfies Record<string, Record<string, Place>>).map(([type, places]) => [
    type,
    new Map<string, Place>(Object.entries(places)),
  ]),
)

type Pair = [liveId: string, docId: string]

export class IdMap {
  readonly chains = new ChainPlaces()
  private toDocMap = new Map<string, string>()
  private toLiveMap = new Map<string, string>()
  /** Null until someone first asks for pieces. */
  private pieces: PiecewiseList<Pair> | null = null
  private paramMaps: ParamMapResolver | null = null
  private tracks: TrackNames | null = null

  static from(pairs: Iterable<readonly [liveId: string, docId: string]>): IdMap {
    const ids = new IdMap()
    for (const [liveId, docId] of pairs) ids.bind(liveId, docId)
    return ids
  }

  clear(): void {
    this.toDocMap.clear()
    this.toLiveMap.clear()
    this.chains.clear()
    this.pieces = null
  }

  /** Takes the other's pairs over in place of its own. */
  replace({ toDocMap, toLiveMap }: IdMap): void {
    this.clear()
    this.toDocMap = toDocMap
    this.toLiveMap = toLiveMap
  }

  pairs(): Pair[] {
    return [...this.toDocMap]
  }

  /** For one who takes them often: after Live was started again, every object is in a pair. */
  pairsInPieces(): Pieces<Pair> {
    this.putInPieces(0)
    return this.pieces!.pieces()
  }

  /** Looks at so many pairs ahead of the first `pairsInPieces`; true when none are left. */
  putInPieces(most: number): boolean {
    const pairs = this.toDocMap.entries().map((pair): [string, Pair] => [pair[0], pair])
    this.pieces ??= new PiecewiseList(pairs)
    return this.pieces.take(most)
  }

  get size(): number {
    return this.toDocMap.size
  }

  /** Pairs the two; each leaves the pair that it was in. */
  bind(liveId: string, docId: string): void {
    this.forgetLive(liveId)
    const former = this.toLiveMap.get(docId)
    if (former !== undefined) this.forgetLive(former)
    if (liveId === docId) return
    this.toDocMap.set(liveId, docId)
    this.toLiveMap.set(docId, liveId)
    this.pieces?.set(liveId, [liveId, docId])
  }

  forgetLive(liveId: string): void {
    const docId = this.toDocMap.get(liveId)
    if (docId === undefined) return
    this.toDocMap.delete(liveId)
    this.toLiveMap.delete(docId)
    this.pieces?.delete(liveId)
  }

  /** The id itself for an object in no pair: whether it exists, the document knows. */
  toDoc(liveId: string): string
  toDoc(liveId: string | null): string | null
  toDoc(liveId: string | null): string | null {
    return liveId === null ? null : (this.toDocMap.get(liveId) ?? liveId)
  }

  /** The id itself for an object in no pair: whether it exists, `Shadow` knows. */
  toLive(docId: string): string
  toLive(docId: string | null): string | null
  toLive(docId: string | null): string | null {
    if (docId === null) return null
    const paired = this.toLiveMap.get(docId)
    if (paired !== undefined || !this.toDocMap.has(docId)) return paired ?? docId
    // Live's object of this id is paired with another node. That happens to a node that comes back after
    // its delete, and it needs an id of its own in Live.
    const fresh = deriveId(docId, 'again', this.toDocMap.get(docId))
    this.bind(fresh, docId)
    return fresh
  }

  setParamMaps(resolver: ParamMapResolver): void {
    this.paramMaps = resolver
  }

  setTrackNames(names: TrackNames): void {
    this.tracks = names
  }

  /** How the device's parameters differ between the document and this Live; null when they don't. */
  paramMap(docId: string): ParamMap | null {
    const map = this.paramMaps?.(docId)
    return map && !map.identity ? map : null
  }

  /** Translates what an envelope, a lane or a Max mapping moves. */
  target(text: string, direction: Direction): string {
    if (isModulationTarget(text)) {
      return this.target(text.slice(0, -MODULATION_SUFFIX.length), direction) + MODULATION_SUFFIX
    }
    if (text.startsWith(SEND_TARGET)) {
      return SEND_TARGET + this[direction](text.slice(SEND_TARGET.length))
    }
    const colon = text.indexOf(':')
    if (colon < 1 || FIXED_TARGET.test(text)) return text
    const owner = text.slice(0, colon)
    const there = this[direction](owner)
    const param = this.paramMaps ? paramTarget(text) : undefined
    const map = param && this.paramMap(direction === 'toDoc' ? there : owner)
    if (!map) {
      const docId = direction === 'toDoc' ? there : owner
      return `${there}:${this.chains.target(docId, text.slice(colon + 1), direction)}`
    }
    const index = map[direction](param.index)
    return `${there}:${index < 0 ? UNMAPPED + param.index : index}`
  }

  /** Translates a Max for Live mapping "<kind>|<target>". */
  maxMap(value: string, direction: Direction): string {
    const bar = value.indexOf('|')
    if (bar < 0 || bar === value.length - 1) return value
    return value.slice(0, bar + 1) + this.maxTarget(value.slice(bar + 1), direction)
  }

  private maxTarget(target: string, direction: Direction): string {
    if (target.startsWith(MAX_OBJECT_PREFIX)) {
      return MAX_OBJECT_PREFIX + this[direction](target.slice(MAX_OBJECT_PREFIX.length))
    }
    const slash = target.indexOf('/')
    if (slash < 0) return this.target(target, direction)
    const owner = this[direction](target.slice(0, slash))
    const what = target.slice(slash + 1)
    return what.startsWith(SLOT)
      ? `${owner}/${SLOT}${this[direction](what.slice(SLOT.length))}`
      : `${owner}/${this.target(what, direction)}`
  }

  /** An envelope's id comes from its clip and its target, as they are named on either side. */
  envelopeDocId(liveClipId: string, liveTarget: string): string {
    return envelopeId(this.toDoc(liveClipId), this.target(liveTarget, 'toDoc'))
  }

  /** The id that the node's object in Live has. */
  liveIdOf({ id, type, parent, props }: Pick<DocNode, 'id' | 'type' | 'parent' | 'props'>): string {
    return type === 'envelope' && parent !== null && typeof props.target === 'string'
      ? envelopeId(this.toLive(parent), this.target(props.target, 'toLive'))
      : this.toLive(id)
  }

  /**
   * The props with every id in them translated. `id` is the node's id on the side that they come
   * from; keys that have no place on the other side are dropped and listed.
   */
  props(type: string, props: Props, direction: Direction, id?: string, dropped?: string[]): Props {
    const isDevice = type === 'device'
    let source = props
    if (isDevice && id !== undefined) {
      const docId = direction === 'toDoc' ? this.toDoc(id) : id
      const map = this.paramMap(docId)
      if (map) source = translateParamKeys(source, map, direction, dropped)
      source = this.chains.translate(docId, source, direction)
    }
    const places = ID_VALUES.get(type)
    const translated: Props = {}
    for (const key of Object.keys(source)) {
      const value = source[key]!
      const prefix = ID_KEY.exec(key)?.[0]
      if (prefix) translated[prefix + this[direction](key.slice(prefix.length))] = value
      else if (isDevice && isSourceNameKey(key))
        Object.assign(translated, this.deviceSource(source, key, direction))
      else if (!isDevice || !isSourceTrackKey(key)) {
        const place = isDevice && MAX_MAP_KEY.test(key) ? 'maxMap' : places?.get(key)
        setOwn(translated, key, place ? this.value(place, value, direction) : value)
      }
    }
    return translated
  }

  /** What this Live calls the track that the document's device listens to. */
  shownSource(props: Props, key: string): Json {
    const track = sourceTrack(props, key)
    return (track !== null && this.tracks?.nameOf(this.toLive(track))) || props[key]!
  }

  /** Live knows the track's name, the document also its id. */
  private deviceSource(props: Props, key: string, direction: Direction): Props {
    if (direction === 'toLive') return { [key]: this.shownSource(props, key) }
    const name = props[key]!
    const track = typeof name === 'string' ? this.tracks?.idOf(name) : undefined
    if (track === undefined) return { [key]: name }
    return {
      [key]: name,
      [sourceTrackKey(key)]: sourceTrackValue(this.toDoc(track), name as string),
    }
  }

  private value(place: Place, value: Json, direction: Direction): Json {
    if (place === 'ids') {
      if (!Array.isArray(value)) return value
      return value.map((id) => (typeof id === 'string' ? this[direction](id) : id))
    }
    if (typeof value !== 'string') return value
    if (place === 'id') return this[direction](value)
    if (place === 'source') {
      return value.startsWith('t:') ? `t:${this[direction](value.slice(2))}` : value
    }
    return this[place](value, direction)
  }
}
