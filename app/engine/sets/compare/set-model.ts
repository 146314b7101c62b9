// Divides a Set into the elements that are compared one by one: tracks, returns, the Main track, scenes,
// the Set's own settings and the order of it all.
import { alsBuildOf } from '../../setup/index.ts'
import { FactWalk } from './fact-walk.ts'
import { Facts } from './facts.ts'
import { References, trackKeys } from './references.ts'
import type { ElementKind, SetElement, SetModel } from './types.ts'
import { childrenAt, kid, parseTree, valueAttr } from './xml-tree.ts'
import type { XmlNode } from './xml-tree.ts'

const HEADER_LENGTH = 4096
/** The members of the Set that are elements of their own. */
const ELEMENT_LISTS = new Set(['Tracks', 'MainTrack', 'Scenes'])

/** Throws when the text is no Live Set. */
export function verifyModel(xml: string): SetModel {
  const root = parseTree(xml)
  const set = root.tag === 'Ableton' ? kid(root, 'LiveSet') : undefined
  if (!set) throw new Error('not a Live Set: no <Ableton><LiveSet>')

  const references = new References()
  const nodes = new Map<SetElement, XmlNode>()
  const tracks = childrenAt(set, 'Tracks')
  trackKeys(tracks).forEach((key, index) => {
    nodes.set(trackElement(key, index, tracks[index]!), tracks[index]!)
    references.addTrack(key, tracks[index]!)
  })
  references.addGrooves(childrenAt(set, 'GroovePool', 'Grooves'))
  const main = kid(set, 'MainTrack')
  if (main) nodes.set(newElement('main', 'main', 'Main'), main)
  const scenes = childrenAt(set, 'Scenes')
  scenes.forEach((scene, index) => {
    const name = valueAttr(scene, 'Name') || `Scene ${index + 1}`
    nodes.set(newElement(`scene:${index + 1}`, 'scene', name), scene)
  })
  const ownMembers = set.kids.filter(({ tag }) => !ELEMENT_LISTS.has(tag))
  nodes.set(newElement('set', 'set', 'the Set'), { ...set, kids: ownMembers })

  for (const [element, node] of nodes) references.indexPlaces(element.key, node)
  for (const [element, node] of nodes) {
    if (element.kind === 'track') {
      element.group = references.trackKey(valueAttr(node, 'TrackGroupId') ?? '') ?? null
    }
    new FactWalk(element, references).walk(node)
  }
  const elements = [...nodes.keys()]
  elements.push(orderElement(elements, scenes.length))
  return {
    build: alsBuildOf(xml.slice(0, HEADER_LENGTH)),
    elements: new Map(elements.map((element) => [element.key, element])),
  }
}

function newElement(key: string, kind: ElementKind, name: string): SetElement {
  return { key, kind, name, facts: new Facts(), todo: new Set() }
}

function trackElement(key: string, index: number, track: XmlNode): SetElement {
  const { tag } = track
  const name =
    valueAttr(track, 'Name', 'EffectiveName') ?? valueAttr(track, 'Name', 'UserName') ?? tag
  const element = newElement(key, tag === 'ReturnTrack' ? 'return' : 'track', name)
  return { ...element, index, ...(tag === 'GroupTrack' && { isGroup: true }) }
}

function orderElement(elements: readonly SetElement[], scenes: number): SetElement {
  const keysOf = (kind: ElementKind): string =>
    elements.flatMap((element) => (element.kind === kind ? element.key : [])).join(', ')
  const order = newElement('order', 'order', 'the order of the tracks')
  order.facts.set('tracks', keysOf('track'))
  order.facts.set('returns', keysOf('return'))
  order.facts.set('scenes', String(scenes))
  return order
}
