// What arrangement automation needs of a Set's XML, taken in one pass without a tree: the tracks, their
// devices, every parameter that can be automated, and the envelopes with their place in the text.
import { attr, attrNumber, scanXml } from '../../live/index.ts'
import type { XmlHandler } from '../../live/index.ts'
import { isOwnPlugin } from '../presets/index.ts'
import { ElementStack } from './element-stack.ts'
import { KnobPlaces } from './knob-places.ts'

export interface ParsedSet {
  tracks: ParsedTrack[]
  returns: ParsedTrack[]
  main: ParsedTrack | null
  creator: string | null
}

export interface ParsedTrack {
  kind: 'midi' | 'audio' | 'group' | 'return' | 'main'
  /** Its position among the tracks, or among the returns. */
  index: number
  name: string
  groupId: number
  /**
   * Its top-level devices; `tag` is Live's device class, and `start` its place in the text. `index` is its place in
   * the script's list, which lacks the app's own Players: they have -1.
   */
  devices: { tag: string; index: number; start: number }[]
  /** By the id that envelopes point to. */
  targets: Map<number, LaneTarget>
  envelopes: ParsedEnvelope[]
  envelopesRange: EnvelopesRange | null
}

export interface EnvelopesRange {
  start: number
  end: number
  selfClosing: boolean
  indent: string
}

export type LaneTarget = { scope: 'mixer'; path: string } | DeviceTarget

export interface DeviceTarget {
  scope: 'device'
  device: number
  path: string
  /** Where Live lists the knob, if the file tells. */
  place?: number
}

export interface ParsedEnvelope {
  pointeeId: number
  events: ParsedEvent[]
}

export type EventType = 'FloatEvent' | 'BoolEvent' | 'EnumEvent'

export interface ParsedEvent {
  type: EventType
  time: number
  value: number
  curve?: number[]
}

const TRACK_KINDS: ReadonlyMap<string, ParsedTrack['kind']> = new Map([
  ['MidiTrack', 'midi'],
  ['AudioTrack', 'audio'],
  ['GroupTrack', 'group'],
  ['ReturnTrack', 'return'],
])
/** Before Live 12 the main track had another name. */
const MAIN_TRACKS: ReadonlySet<string> = new Set(['MainTrack', 'MasterTrack'])
const EVENT_TYPES: ReadonlySet<string> = new Set(['FloatEvent', 'BoolEvent', 'EnumEvent'])

const isEventType = (name: string): name is EventType => EVENT_TYPES.has(name)

export function newTrack(kind: ParsedTrack['kind'], index: number): ParsedTrack {
  return {
    kind,
    index,
    name: '',
    groupId: -1,
    devices: [],
    targets: new Map(),
    envelopes: [],
    envelopesRange: null,
  }
}

function parseEvent(type: EventType, attrs: string): ParsedEvent {
  const number = (name: string, fallback: number): number => attrNumber(attrs, name) ?? fallback
  const value = type === 'BoolEvent' ? Number(attr(attrs, 'Value') === 'true') : number('Value', 0)
  const event: ParsedEvent = { type, time: number('Time', 0), value }
  const c1x = attrNumber(attrs, 'CurveControl1X')
  if (c1x !== null) {
    event.curve = [
      c1x,
      number('CurveControl1Y', 0),
      number('CurveControl2X', 1),
      number('CurveControl2Y', 1),
    ]
  }
  return event
}

/** Throws for a text that is cut short: the lanes it lacks would look deleted. */
export function parseAls(text: string): ParsedSet {
  const parser = new SetParser(text)
  scanXml(text, parser)
  const unclosed = parser.stack.ancestor(0)
  if (unclosed !== undefined) throw new Error(`the text ends inside <${unclosed.slice(0, 60)}>`)
  return parser.set
}

class SetParser implements XmlHandler {
  readonly set: ParsedSet = { tracks: [], returns: [], main: null, creator: null }
  readonly stack = new ElementStack()
  private readonly text: string
  private track: ParsedTrack | null = null
  private trackDepth = 0
  /** The mixer or top-level device that the scan is in. */
  private container: { depth: number; device: number | null; places?: KnobPlaces } | null = null
  private envelope: ParsedEnvelope | null = null
  private envelopesStart: number | null = null

  constructor(text: string) {
    this.text = text
  }

  open(name: string, attrs: string, start: number, end: number, selfClosing: boolean): void {
    const { stack, track, container } = this
    const depth = stack.length
    stack.push(name, attrs)
    if (!track) this.openOutsideTrack(name, attrs, depth)
    else if (container) {
      const { device, places } = container
      places?.read(name, attrs)
      const id = name === 'AutomationTarget' ? attrNumber(attrs, 'Id') : null
      if (id === null) return
      const path = stack.pathBelow(container.depth)
      if (device === null) track.targets.set(id, { scope: 'mixer', path })
      else {
        const target: DeviceTarget = { scope: 'device', device, path }
        places?.add(target)
        track.targets.set(id, target)
      }
    } else if (this.envelope) this.openInEnvelope(this.envelope, name, attrs)
    else if (depth - this.trackDepth === 2 && this.isAt('AutomationEnvelopes', 'Envelopes')) {
      if (selfClosing) track.envelopesRange = this.range(start, end, true)
      else this.envelopesStart = start
    } else this.openInTrack(track, name, attrs, depth, start)
  }

  close(name: string, _start: number, end: number): void {
    const { stack, track, envelope, container } = this
    stack.pop()
    if (!track) return
    const level = stack.length - this.trackDepth
    if (container?.depth === stack.length) {
      container.places?.end()
      const device = track.devices[container.device ?? -1]
      if (device?.tag === 'PluginDevice' && isOwnPlugin(this.text.slice(device.start, end)))
        device.index = -1
      this.container = null
    }
    if (level === 0) {
      this.track = this.envelope = this.envelopesStart = null
    } else if (level === 3 && envelope && name === 'AutomationEnvelope') {
      if (envelope.pointeeId >= 0) track.envelopes.push(envelope)
      this.envelope = null
    } else if (level === 2 && this.envelopesStart !== null && name === 'Envelopes') {
      track.envelopesRange = this.range(this.envelopesStart, end, false)
      this.envelopesStart = null
    }
  }

  private openOutsideTrack(name: string, attrs: string, depth: number): void {
    const { set, stack } = this
    this.trackDepth = depth
    if (depth === 0 && name === 'Ableton') set.creator = attr(attrs, 'Creator')
    else if (depth === 2 && MAIN_TRACKS.has(name) && stack.ancestor(1) === 'LiveSet') {
      this.track = set.main = newTrack('main', 0)
    } else if (depth === 3 && stack.ancestor(1) === 'Tracks') {
      const kind = TRACK_KINDS.get(name)
      if (!kind) return
      const list = kind === 'return' ? set.returns : set.tracks
      list.push((this.track = newTrack(kind, list.length)))
    }
  }

  private openInTrack(
    track: ParsedTrack,
    name: string,
    attrs: string,
    depth: number,
    start: number,
  ): void {
    switch (depth - this.trackDepth) {
      case 1:
        if (name === 'TrackGroupId') track.groupId = attrNumber(attrs, 'Value') ?? -1
        return
      case 2:
        if (this.isAt('Name', 'EffectiveName')) track.name = attr(attrs, 'Value') ?? ''
        if (this.isAt('DeviceChain', 'Mixer')) this.container = { depth, device: null }
        return
      case 3:
        if (this.isAt('AutomationEnvelopes', 'Envelopes', 'AutomationEnvelope')) {
          this.envelope = { pointeeId: -1, events: [] }
        }
        return
      case 4:
        if (this.isAt('DeviceChain', 'DeviceChain', 'Devices', name)) {
          const device = track.devices.length
          const index = track.devices.filter((other) => other.index >= 0).length
          track.devices.push({ tag: name, index, start })
          this.container = { depth, device, places: new KnobPlaces() }
        }
    }
  }

  private openInEnvelope(envelope: ParsedEnvelope, name: string, attrs: string): void {
    const parent = this.stack.ancestor(1)
    if (parent === 'Events' && isEventType(name)) envelope.events.push(parseEvent(name, attrs))
    else if (parent === 'EnvelopeTarget' && name === 'PointeeId') {
      envelope.pointeeId = attrNumber(attrs, 'Value') ?? -1
    }
  }

  /** Whether the open elements end with these names. */
  private isAt(...names: string[]): boolean {
    return names.every((name, i) => this.stack.ancestor(names.length - 1 - i) === name)
  }

  private range(start: number, end: number, selfClosing: boolean): EnvelopesRange {
    const before = this.text.slice(this.text.lastIndexOf('\n', start) + 1, start)
    return { start, end, selfClosing, indent: /^[\t ]*$/.test(before) ? before : '' }
  }
}
