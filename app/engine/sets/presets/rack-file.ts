// One walk over a rack's preset that finds its chains, their devices and the plug-ins' on switches.
import { attr, scanXml } from '../../live/index.ts'
import { replaceSpans } from './spans.ts'
import type { Span, SpanEdit } from './spans.ts'

export const PLUGIN_CLASSES: ReadonlySet<string> = new Set(['PluginDevice', 'AuPluginDevice'])

/** Entries that are a plug-in themselves, and the class that Live reports for each. */
const PLUGIN_ENTRIES: ReadonlyMap<string, string> = new Map([
  ['Vst3Preset', 'PluginDevice'],
  ['VstPreset', 'PluginDevice'],
  ['AuPreset', 'AuPluginDevice'],
])

export interface FileChain {
  /** Its index, after an "r" for a return chain. */
  place: string
  /** Empty when Live calls the chain after its devices. */
  name: string
  /** What stands between the tags of its device list, or the whole tag of a self-closing list. */
  list?: Span & { emptyTag?: string }
  entries: FileEntry[]
}

export interface FileEntry extends Span {
  tag: string
  cls: string
  /** Of a rack inside the rack. */
  chains: FileChain[]
  /** The tags that say whether a plug-in is on. */
  switches: Span[]
}

export interface RackFile {
  chains: FileChain[]
  /** The chains are elements of the rack's device, not lists of presets beside it. */
  chainElements: boolean
}

type Frame =
  | { kind: 'document' | 'root' | 'other' }
  | { kind: 'entry' | 'switch'; entry: FileEntry }
  | { kind: 'wrap'; entry: FileEntry; filled: boolean }
  | { kind: 'device'; entry: FileEntry; cls: string }
  | { kind: 'chains'; entry: FileEntry; returns: boolean }
  | { kind: 'chain' | 'devices'; chain: FileChain }

interface Tag extends Span {
  name: string
  attrs: string
  selfClosing: boolean
}

const OTHER: Frame = { kind: 'other' }

class RackWalk {
  /** The preset's own rack, read as an entry like those inside it. */
  top: FileEntry | undefined
  chainElements = false
  private readonly frames: Frame[] = []

  open(name: string, attrs: string, start: number, end: number, selfClosing: boolean): void {
    const parent = this.frames.at(-1) ?? { kind: 'document' }
    this.frames.push(
      parent === OTHER ? OTHER : this.frameOf({ name, attrs, start, end, selfClosing }, parent),
    )
  }

  close(_name: string, start: number, end: number): void {
    const frame = this.frames.pop()
    if (frame?.kind === 'entry') frame.entry.end = end
    if (frame?.kind === 'devices' && frame.chain.list) frame.chain.list.end = start
  }

  private frameOf(tag: Tag, parent: Frame): Frame {
    switch (parent.kind) {
      case 'document':
      case 'root':
        if (tag.name !== 'GroupDevicePreset' || this.top) {
          return parent.kind === 'document' ? { kind: 'root' } : OTHER
        }
        this.top = newEntry(tag)
        return { kind: 'entry', entry: this.top }
      case 'entry':
        return insideEntry(tag, parent.entry)
      case 'chains':
        return { kind: 'chain', chain: addChain(parent.entry, parent.returns) }
      case 'chain':
        if (tag.name === 'Name') parent.chain.name = attr(tag.attrs, 'Value') ?? ''
        return tag.name === 'DevicePresets' ? deviceList(tag, parent.chain) : OTHER
      case 'devices': {
        const entry = newEntry(tag)
        parent.chain.entries.push(entry)
        return { kind: 'entry', entry }
      }
      case 'wrap':
        if (parent.filled) return OTHER
        parent.filled = true
        parent.entry.cls ||= tag.name
        return { kind: 'device', entry: parent.entry, cls: tag.name }
      case 'device':
        return this.insideDevice(tag, parent.entry, parent.cls)
      case 'switch':
        if (tag.name === 'Manual') parent.entry.switches.push(tag)
        return OTHER
      case 'other':
        return OTHER
    }
  }

  private insideDevice(tag: Tag, entry: FileEntry, cls: string): Frame {
    if (tag.name === 'Chain' || tag.name === 'ReturnChain') {
      this.chainElements = true
      return deviceList(tag, addChain(entry, tag.name === 'ReturnChain'))
    }
    if (!PLUGIN_CLASSES.has(cls)) return OTHER
    const isFirstParam = tag.name === 'Param' && attr(tag.attrs, 'Index') === '0'
    if (isFirstParam) entry.switches.push(tag)
    return isFirstParam || tag.name === 'On' ? { kind: 'switch', entry } : OTHER
  }
}

function insideEntry(tag: Tag, entry: FileEntry): Frame {
  if (tag.name === 'Device') return { kind: 'wrap', entry, filled: false }
  if (tag.name === 'IsOn' && PLUGIN_ENTRIES.has(entry.tag)) entry.switches.push(tag)
  const returns = tag.name === 'ReturnBranchPresets'
  const listsChains = entry.tag === 'GroupDevicePreset' && (returns || tag.name === 'BranchPresets')
  return listsChains ? { kind: 'chains', entry, returns } : OTHER
}

const newEntry = ({ name, start }: Tag): FileEntry => ({
  tag: name,
  cls: PLUGIN_ENTRIES.get(name) ?? '',
  start,
  end: -1,
  chains: [],
  switches: [],
})

function addChain({ chains }: FileEntry, returns: boolean): FileChain {
  const last = chains.findLast(({ place }) => place.startsWith('r') === returns)
  const index = last ? Number(last.place.replace('r', '')) + 1 : 0
  const chain = { place: returns ? `r${index}` : `${index}`, name: '', entries: [] }
  chains.push(chain)
  return chain
}

function deviceList({ name, start, end, selfClosing }: Tag, chain: FileChain): Frame {
  chain.list = selfClosing ? { start, end, emptyTag: name } : { start: end, end: -1 }
  return { kind: 'devices', chain }
}

function walk(xml: string): RackWalk {
  const walker = new RackWalk()
  scanXml(xml, walker)
  return walker
}

/** Every entry at any depth, in the file's order, with its inner path. */
export function* entriesOf(
  chains: readonly FileChain[],
  prefix = '',
): Generator<[string, FileEntry]> {
  for (const { place, entries } of chains) {
    for (const [index, entry] of entries.entries()) {
      const path = `${prefix}${place}.${index}`
      yield [path, entry]
      yield* entriesOf(entry.chains, `${path}.`)
    }
  }
}

/** Null unless the text is a rack whose chains and entries are all complete. */
export function fileChains(xml: string): RackFile | null {
  const { top, chainElements } = walk(xml)
  return top?.chains.every(isComplete) ? { chains: top.chains, chainElements } : null
}

const isComplete = ({ list, entries }: FileChain): boolean =>
  list !== undefined &&
  list.end >= list.start &&
  entries.every(({ start, end, cls, chains }) => end > start && cls && chains.every(isComplete))

/** Gives the chain other devices. */
export function withDevices(xml: string, { list }: FileChain, text: string): SpanEdit {
  const { start, end, emptyTag } = list!
  if (!emptyTag) return { start, end, text }
  const opening = xml.slice(start, end).replace(/\s*\/>$/, '>')
  return { start, end, text: `${opening}${text}</${emptyTag}>` }
}

/** Gives plug-ins that this Live holds switched off the session's switch back, by inner path. */
export function unholdDevices(xml: string, wanted: ReadonlyMap<string, boolean>): string {
  if (wanted.size === 0) return xml
  const edits: SpanEdit[] = []
  for (const [path, { switches }] of entriesOf(walk(xml).top?.chains ?? [])) {
    const on = wanted.get(path)
    if (on === undefined) continue
    for (const { start, end } of switches) {
      edits.push({ start, end, text: switched(xml.slice(start, end), on) })
    }
  }
  return replaceSpans(xml, edits)
}

const switched = (tag: string, on: boolean): string =>
  tag.replace(/(?<=\sValue=")[^"]*/, (value) => {
    if (value === 'true' || value === 'false') return `${on}`
    if (Boolean(Number(value)) === on) return value
    return on ? '1.0' : '0.0'
  })
