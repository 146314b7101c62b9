// Live numbers its objects anew in every Set. These tables turn such a number into the key, the place
// or the name of what it points to, which is the same in two Sets that hold the same music.
import { withoutPlayers } from './node-classes.ts'
import { DEVICES, attrOf, childrenAt, kid, valueAttr } from './xml-tree.ts'
import type { XmlNode } from './xml-tree.ts'

const SESSION_ID = /"kestrin\.id"\s*:\s*"([^"]+)"/
/** A routing into a rack names a device and one of its chains, once for each level of racks. */
const ROUTED_TRACK = /Track\.(\d+)(?:(\/Device(?:Out|In)\.)(\d+\.[BR]\d+(?:,\d+\.[BR]\d+)*))?/g
const CHAIN_LISTS = { B: 'Branches', R: 'ReturnBranches' }
const NONE = '-1'

interface Address {
  element: string
  place: string
}

/** A key for each node of a Set's track list: by the id that the Remote Script knows it by, if any. */
export function trackKeys(tracks: readonly XmlNode[]): string[] {
  const counts = { track: 0, return: 0 }
  const keys = new Set<string>()
  for (const track of tracks) {
    const kind = track.tag === 'ReturnTrack' ? 'return' : 'track'
    const position = counts[kind]++
    const id =
      SESSION_ID.exec(valueAttr(track, 'ViewData') ?? '')?.[1] ?? `${track.tag}#${position}`
    let key = `${kind}:${id}`
    for (let n = 2; keys.has(key); n++) key = `${kind}:${id}~${n}`
    keys.add(key)
  }
  return [...keys]
}

/** Counts siblings by their tag, and gives each its step of a place. */
export function siblingSteps(): (tag: string) => string {
  const counts = new Map<string, number>()
  return (tag) => {
    const index = counts.get(tag) ?? 0
    counts.set(tag, index + 1)
    return index === 0 ? tag : `${tag}[${index}]`
  }
}

export const below = (place: string, step: string): string =>
  place === '' ? step : `${place}/${step}`

/** By note id: the note's pitch and its position among the notes of that pitch. */
export function noteIds(clip: XmlNode): Map<string, string> {
  const notes = new Map<string, string>()
  for (const keyTrack of childrenAt(clip, 'Notes', 'KeyTracks')) {
    const pitch = valueAttr(keyTrack, 'MidiKey') ?? '?'
    childrenAt(keyTrack, 'Notes').forEach((note, position) => {
      const id = attrOf(note, 'NoteId')
      if (id !== null) notes.set(id, `${pitch}#${position}`)
    })
  }
  return notes
}

export class References {
  private readonly tracks = new Map<string, string>()
  private readonly pointees = new Map<string, Address>()
  private readonly objects = new Map<string, Address>()
  private readonly grooves = new Map<string, string>()
  private readonly linked = new Map<string, string[]>()
  /** Chains by the ids that lead to them, as the positions that do. */
  private readonly chains = new Map<string, string>()

  addTrack(key: string, track: XmlNode): void {
    const link = valueAttr(track, 'LinkedTrackGroupId') ?? NONE
    if (link !== NONE) this.linked.set(link, [...(this.linked.get(link) ?? []), key].toSorted())
    const id = attrOf(track, 'Id')
    if (id === null) return
    this.tracks.set(id, key)
    this.addChains(childrenAt(track, ...DEVICES), `${id}/`, '')
  }

  addGrooves(grooves: readonly XmlNode[]): void {
    for (const groove of grooves) {
      const id = attrOf(groove, 'Id')
      if (id !== null) this.grooves.set(id, valueAttr(groove, 'Name') ?? `groove ${id}`)
    }
  }

  /** Notes where everything below `node` lies that can be pointed to. */
  indexPlaces(element: string, node: XmlNode, place = ''): void {
    const target = isTargetTag(node.tag) ? attrOf(node, 'Id') : null
    if (target !== null) this.pointees.set(target, { element, place })
    if (node.kids.length === 0) return
    if (node.tag !== 'MxDIdRef') {
      this.addObject(valueAttr(node, 'LomId'), { element, place })
      this.addObject(valueAttr(node, 'LomIdView'), { element, place: below(place, 'View') })
    }
    const stepOf = siblingSteps()
    for (const child of node.tag === 'Devices' ? withoutPlayers(node.kids) : node.kids) {
      if (child.kids.length > 0 || isTargetTag(child.tag)) {
        this.indexPlaces(element, child, below(place, stepOf(child.tag)))
      } else stepOf(child.tag)
    }
  }

  private addObject(id: string | null, address: Address): void {
    if (id !== null && id !== '0') this.objects.set(id, address)
  }

  trackKey(id: string): string | undefined {
    return this.tracks.get(id)
  }

  pointee(id: string, from: string): string {
    return addressText(this.pointees.get(id), from) ?? `(nothing: ${id})`
  }

  /** What is gone has no place, and its number is another one in each Live. */
  object(id: string, from: string): string {
    return id === '0' ? id : (addressText(this.objects.get(id), from) ?? '(nothing)')
  }

  /** What the `Value` of a node in the element `from` points to; undefined when it is no reference. */
  resolve(tag: string, value: string, from: string): string | undefined {
    switch (tag) {
      case 'PointeeId':
        return this.pointee(value, from)
      case 'TrackGroupId':
        return value === NONE ? value : (this.tracks.get(value) ?? `(no track: ${value})`)
      case 'LinkedTrackGroupId':
        return this.linked.get(value)?.join(', ') ?? value
      case 'GrooveId':
      case 'DefaultGrooveId':
        return value === NONE ? value : (this.grooves.get(value) ?? `(no groove: ${value})`)
      case 'Target':
        return this.routing(value)
      default:
        return undefined
    }
  }

  private routing(target: string): string {
    return target.replace(ROUTED_TRACK, (_, id: string, way?: string, chain?: string) => {
      const track = `Track.${this.tracks.get(id) ?? id}`
      const ids = `${id}/${chain}`
      return way === undefined ? track : track + way + (this.chains.get(ids) ?? ids)
    })
  }

  private addChains(devices: readonly XmlNode[], outerIds: string, outerPositions: string): void {
    withoutPlayers(devices).forEach((device, devicePosition) => {
      for (const [letter, list] of Object.entries(CHAIN_LISTS)) {
        childrenAt(device, list).forEach((chain, chainPosition) => {
          const ids = `${outerIds}${attrOf(device, 'Id')}.${letter}${attrOf(chain, 'Id')}`
          const positions = `${outerPositions}#${devicePosition}.${letter}#${chainPosition}`
          this.chains.set(ids, positions)
          const inner = childrenAt(kid(chain, 'DeviceChain')?.kids[0], 'Devices')
          this.addChains(inner, `${ids},`, `${positions},`)
        })
      }
    })
  }
}

const isTargetTag = (tag: string): boolean =>
  tag === 'AutomationTarget' ||
  tag === 'Pointee' ||
  tag.endsWith('ModulationTarget') ||
  tag.startsWith('ControllerTargets')

const addressText = (address: Address | undefined, from: string): string | undefined =>
  address && (address.element === from ? address.place : `${address.element}:${address.place}`)
