// Gathers the facts of one element. A fact's place says where it lies in the element; its rule path,
// which starts afresh in every object and has no positions, says whether it counts.
import { lastSegment } from '../presets/index.ts'
import { dropped, isTodo, ruleStep } from './drop-rules.ts'
import type { Facts } from './facts.ts'
import { isDeviceOrChain, isParam, setClassOf, withoutPlayers } from './node-classes.ts'
import { numberText } from './numbers.ts'
import { below, noteIds, siblingSteps } from './references.ts'
import type { References } from './references.ts'
import type { SetElement } from './types.ts'
import { attrOf, attributesOf, kid, valueAttr } from './xml-tree.ts'
import type { XmlNode } from './xml-tree.ts'

const MEDIA = new Set(['SampleRef', 'MxPatchRef'])
/** The classes whose key and MIDI mappings are the person's own. */
const OWN_MAPPINGS = new Set(['LiveSet', 'MainTrack'])

/** The object whose members are being walked. */
interface Scope {
  className: string
  inDevice: boolean
  /** Inside a MIDI clip. */
  notes: ReadonlyMap<string, string> | undefined
}

export class FactWalk {
  private readonly element: SetElement
  private readonly references: References

  constructor(element: SetElement, references: References) {
    this.element = element
    this.references = references
  }

  walk(node: XmlNode): void {
    const scope = { className: node.tag, inDevice: false, notes: undefined }
    this.object(node, scope, this.element.facts, '')
  }

  /** A node's place is `step` in `facts`; the element's own node has the empty step. */
  private object(node: XmlNode, scope: Scope, facts: Facts, step: string): void {
    for (const [name, value] of attributesOf(node)) {
      const path = `@${name}`
      if (isIdName(name) || dropped(scope.className, path)) continue
      facts.set(step + path, this.normalize(node, name, value, scope))
    }
    const inner = scope.className === 'MidiClip' ? { ...scope, notes: noteIds(node) } : scope
    this.members(node, inner, step === '' ? facts : facts.below(step), '')
  }

  private members(node: XmlNode, scope: Scope, facts: Facts, path: string): void {
    const kids = countedKids(node)
    if (node.tag === 'Devices') noteDeviceOrder(kids, facts)
    const stepOf = siblingSteps()
    for (const child of kids) {
      const counted = stepOf(child.tag)
      const key = this.listKey(child, scope)
      const step = key === null ? counted : `${child.tag}{${key}}`
      const className = scope.inDevice ? undefined : setClassOf(child, scope.className)
      if (className !== undefined) {
        this.object(child, { ...scope, className }, facts, step)
      } else if (isDeviceOrChain(child)) {
        this.object(child, { ...scope, className: child.tag, inDevice: true }, facts, step)
      } else {
        const childPath = below(path, ruleStep(child.tag))
        if (dropped(scope.className, childPath) || neverCounts(child, node, scope, path)) continue
        this.member(child, node, scope, facts, step, childPath)
      }
    }
  }

  private member(
    node: XmlNode,
    parent: XmlNode,
    scope: Scope,
    facts: Facts,
    step: string,
    path: string,
  ): void {
    if (isTodo(scope.className, path)) this.element.todo.add(facts.prefix + step)
    if (isParam(node)) {
      const value = valueAttr(node, 'Manual')
      if (value !== null) facts.set(step, numberText(value))
      return
    }
    if (node.tag === 'FileRef') return facts.set(step, fileText(node))
    for (const [name, value] of attributesOf(node)) {
      if (name === 'Value') {
        facts.set(step, this.ownValue(node, parent, value, scope))
      } else if (!isIdName(name) && !dropped(scope.className, `${path}@${name}`)) {
        facts.set(`${step}@${name}`, this.normalize(node, name, value, scope))
      }
    }
    if (node.text !== null) facts.set(`${step}#text`, node.text)
    if (node.kids.length > 0) this.members(node, scope, facts.below(step), path)
  }

  private ownValue(node: XmlNode, parent: XmlNode, value: string, scope: Scope): string {
    if (node.tag === 'UserName' && valueAttr(parent, 'ShouldShowPresetName') === 'false') return ''
    // The only Live object ids that get here are those that a Max device points to.
    if (node.tag === 'LomId') return this.references.object(value, this.element.key)
    return this.normalize(node, 'Value', value, scope)
  }

  private normalize({ tag }: XmlNode, name: string, value: string, { notes }: Scope): string {
    if (name === 'NoteId' && notes) return noteText(notes, value)
    if (name !== 'Value') return numberText(value)
    return this.references.resolve(tag, value, this.element.key) ?? numberText(value)
  }

  /** For list items that are placed by what they are, whatever their position. */
  private listKey(node: XmlNode, { notes }: Scope): string | null {
    switch (node.tag) {
      case 'AutomationEnvelope':
      case 'ClipEnvelope': {
        const id = valueAttr(node, 'EnvelopeTarget', 'PointeeId')
        return id === null ? null : this.references.pointee(id, this.element.key)
      }
      case 'KeyTrack':
        return valueAttr(node, 'MidiKey')
      case 'MxDEmptyFileDrop':
      case 'MxDFullFileDrop':
        return valueAttr(node, 'Name')
      case 'PerNoteEventList': {
        const id = attrOf(node, 'NoteId')
        if (!notes || id === null) return null
        return `${noteText(notes, id)} cc ${attrOf(node, 'CC') ?? '?'}`
      }
      default:
        return null
    }
  }
}

const isLomId = (name: string): boolean => name.endsWith('LomId') || name.endsWith('LomIdView')
const isIdName = (name: string): boolean => name === 'Id' || isLomId(name)

const noteText = (notes: ReadonlyMap<string, string>, id: string): string =>
  notes.get(id) ?? `(no note: ${id})`

function countedKids({ tag, kids }: XmlNode): readonly XmlNode[] {
  if (tag === 'Events') return twoEventsAtATime(kids)
  return tag === 'Devices' ? withoutPlayers(kids) : kids
}

/** Places count siblings by tag, so they don't show that an EQ and a reverb changed places. */
function noteDeviceOrder(kids: readonly XmlNode[], facts: Facts): void {
  const tags = kids.map(({ tag }) => tag)
  if (new Set(tags).size > 1) facts.set('#order', tags.join(', '))
}

/** What is left out whatever the drop rules say. */
function neverCounts(node: XmlNode, parent: XmlNode, scope: Scope, parentPath: string): boolean {
  switch (node.tag) {
    case 'LastPresetRef':
    case 'SourceContext':
      return true
    case 'LastModDate':
    case 'SamplesToAutoWarp':
    case 'SampleUsageHint':
      return MEDIA.has(parent.tag)
    case 'Tempo':
      return parent.tag === 'Scene' && valueAttr(parent, 'IsTempoEnabled') === 'false'
    case 'TimeSignatureId':
      return parent.tag === 'Scene' && valueAttr(parent, 'IsTimeSignatureEnabled') === 'false'
  }
  if (isLomId(node.tag)) return !parentPath.includes('IdRefList')
  // Live has dozens of kinds of mapping, all of one shape.
  return OWN_MAPPINGS.has(scope.className) && kid(node, 'PersistentKeyString') !== undefined
}

/** A file is told by its content where Live noted that, since every computer has it elsewhere. */
function fileText(outer: XmlNode): string {
  // A file dropped on a Max device is a reference inside a reference.
  const file = kid(outer, 'FileRef') ?? outer
  const size = valueAttr(file, 'OriginalFileSize')
  if (size && size !== '0') return `${size} bytes, CRC ${valueAttr(file, 'OriginalCrc') ?? '?'}`
  const name = lastSegment(valueAttr(file, 'Path') || valueAttr(file, 'RelativePath') || '')
  return name === '' ? 'no file' : `file ${name}`
}

/** Of several events at one time only the first and the last are heard, and of two equal ones, one. */
function twoEventsAtATime(events: readonly XmlNode[]): XmlNode[] {
  const atOneTime = (a: XmlNode | undefined, b: XmlNode): a is XmlNode => {
    const time = attrOf(b, 'Time')
    return time !== null && a?.tag === b.tag && attrOf(a, 'Time') === time
  }
  const kept: XmlNode[] = []
  for (const event of events) {
    if (atOneTime(kept.at(-1), event) && atOneTime(kept.at(-2), event)) kept.pop()
    kept.push(event)
  }
  return kept.filter((event, index) => {
    const before = kept[index - 1]
    if (!atOneTime(before, event) || before.kids.length > 0 || event.kids.length > 0) return true
    return eventText(before) !== eventText(event)
  })
}

const eventText = (event: XmlNode): string =>
  attributesOf(event)
    .flatMap(([name, value]) => (name === 'Id' ? [] : `${name}="${value}"`))
    .toSorted()
    .join(' ')
