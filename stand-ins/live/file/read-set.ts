// A Set file becomes the open Set. Tracks and returns keep the ids that the file gives them; every other
// object gets a new one, as the script hasn't seen it before.
import { existsSync } from 'node:fs'
import {
  envelopeId,
  isApiEnvelopeTarget,
  isPlainObject,
  type Json,
  type Point,
} from '@vantoro/core'
import { describeDevice, soundWord } from '../actions/devices.ts'
import { rackProps } from '../devices/inside-racks.ts'
import { startProps } from '../set/keys.ts'
import { Refusal, word } from '../set/objects.ts'
import type { Chain, Inside, Lane, LiveObject, ObjectType, Props } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import { renameTarget, renameValue } from '../set/references.ts'
import { Ids } from './ids.ts'
import {
  MASTER_CONTROLS,
  SONG_CONTROLS,
  TRACK_CONTROLS,
  VOLUME,
  signatureOf,
  type Control,
} from './mixer.ts'
import { routeFromFile } from './routes.ts'
import type { XmlElement } from './xml.ts'

const KINDS: Record<string, string> = {
  MidiTrack: 'midi',
  AudioTrack: 'audio',
  GroupTrack: 'group',
}
const EVENT_KINDS: Record<string, Lane['kind']> = {
  FloatEvent: 'float',
  BoolEvent: 'bool',
  EnumEvent: 'enum',
}

const color = (element: XmlElement): Json => {
  const value = Number(element.valueAt('Color') ?? -1)
  return value < 0 ? null : value
}

const parse = (text: string | null): Json | undefined => {
  try {
    return text === null ? undefined : (JSON.parse(text) as Json)
  } catch {
    return undefined
  }
}

export class SetReader {
  private readonly ids = new Ids()
  private readonly set: OpenSet
  /** What each number that automation points at stands for. */
  private readonly pointees = new Map<string, string>()

  constructor(set: OpenSet) {
    this.set = set
  }

  read(root: XmlElement): void {
    const live = root.at('LiveSet')
    if (!live) throw new Refusal('unreadable', 'The file is no Live Set')
    const { tree } = this.set
    const all = live.under('Tracks')
    for (const track of all) {
      const data = parse(track.valueAt('ViewData'))
      const id = isPlainObject(data) ? data['kestrin.id'] : undefined
      if (typeof id === 'string' && !tree.has(id)) this.ids.know(track.attribute('Id'), id)
    }
    const main = live.at('MainTrack')
    tree.add({ id: 'song', type: 'song', parent: null, props: this.song(live, main) })
    tree.add({
      id: 'master',
      type: 'master',
      parent: 'song',
      props: this.mixer('master', 'master', main),
    })

    this.several(live.under('GroovePool/Grooves'), 'groove')
    this.several(live.under('Locators'), 'locator')
    const scenes = live.under('Scenes').map((scene) => this.scene(scene))
    tree.arrange('scenes', scenes)
    const returns = all.filter(({ tag }) => tag === 'ReturnTrack')
    const tracks = all.filter(({ tag }) => tag !== 'ReturnTrack')
    const idOf = (track: XmlElement): string => this.ids.of(track.attribute('Id'))
    tree.arrange('returns', returns.map(idOf))
    tree.arrange('tracks', tracks.map(idOf))
    returns.forEach((track, i) => {
      const pre = live.under('SendsPre')[i]?.attribute('Value') === 'true'
      this.track(track, { type: 'return', extra: { pre } })
    })
    for (const track of tracks)
      this.track(track, { type: 'track', extra: { kind: KINDS[track.tag] ?? 'midi' } })
    if (main) {
      this.devices(main, 'master')
      this.lanes(main, 'master')
    }
    this.record(live)
  }

  private record(live: XmlElement): void {
    const data = parse(live.valueAt('ViewData'))
    if (!isPlainObject(data)) return
    const mark = typeof data.kestrin === 'string' ? parse(data.kestrin) : undefined
    const point = data['kestrin.point']
    this.set.record = {
      ...this.set.record,
      ...(isPlainObject(mark) && { room: word(mark.room) }),
      ...(typeof point === 'string' && { point }),
    }
    if (isPlainObject(mark)) this.set.server = word(mark.server)
  }

  private song(live: XmlElement, main: XmlElement | undefined): Props {
    const mixer = main?.at('DeviceChain/Mixer')
    const signature = Number(mixer?.valueAt('TimeSignature/Manual') ?? 201)
    this.pointee(mixer?.at('TimeSignature'), 'mixer:TimeSignature')
    return {
      ...startProps('song'),
      ...this.settings(live, 'song'),
      ...(mixer && this.controls(mixer, SONG_CONTROLS)),
      ...signatureOf(signature),
    }
  }

  private mixer(id: string, type: ObjectType, track: XmlElement | undefined): Props {
    const props = startProps(type)
    const mixer = track?.at('DeviceChain/Mixer')
    if (!track || !mixer) return props
    Object.assign(props, this.settings(track, type), { color: color(track) })
    Object.assign(props, this.controls(mixer, id === 'master' ? MASTER_CONTROLS : TRACK_CONTROLS))
    mixer.under('Sends').forEach((holder, i) => {
      const to = this.set.tree.order('returns')[i]
      if (to === undefined) return
      props[`send:${to}`] = VOLUME.read(holder.valueAt('Send/Manual') ?? '0')
      props[`sendOn:${to}`] = holder.valueAt('EnabledByUser') === 'true'
      this.pointee(holder.at('Send'), `mixer:send:${to}`)
    })
    for (const other of mixer.kids.filter(({ tag }) => tag === 'OtherControl')) {
      this.pointee(other, renameTarget(other.attribute('Name')!, this.ids.unmark))
    }
    return props
  }

  private controls(mixer: XmlElement, controls: readonly Control[]): Props {
    const props: Props = {}
    for (const { key, tag, target, read } of controls) {
      const value = mixer.valueAt(`${tag}/Manual`)
      if (value !== null) props[key] = read(value)
      this.pointee(mixer.at(tag), target)
    }
    return props
  }

  private pointee(parameter: XmlElement | undefined, target: string): void {
    const id = parameter?.at('AutomationTarget')?.attribute('Id')
    if (id) this.pointees.set(id, target)
  }

  private several(elements: readonly XmlElement[], type: ObjectType): void {
    for (const element of elements) this.plain(element, type, 'song')
  }

  private plain(element: XmlElement, type: ObjectType, parent: string): string {
    const id = this.ids.of(element.attribute('Id'))
    this.set.tree.add({ id, type, parent, props: this.named(element, type) })
    return id
  }

  /** An object that is its name and its settings. */
  named(element: XmlElement, type: ObjectType): Props {
    const name = element.valueAt('Name') ?? ''
    return { ...startProps(type), ...this.settings(element, type), name }
  }

  private scene(element: XmlElement): string {
    const id = this.plain(element, 'scene', 'song')
    const scene = this.set.get(id)
    scene.props.color = color(element)
    if (element.valueAt('IsTempoEnabled') === 'true') {
      scene.props.tempo = Math.fround(Number(element.valueAt('Tempo')))
    }
    return id
  }

  private track(element: XmlElement, { type, extra }: { type: ObjectType; extra: Props }): void {
    const { tree } = this.set
    const id = this.ids.of(element.attribute('Id'))
    const group = element.valueAt('TrackGroupId')
    const link = element.valueAt('LinkedTrackGroupId')
    const chain = element.at('DeviceChain')
    const props: Props = {
      ...this.mixer(id, type, element),
      ...extra,
      name: element.valueAt('Name/EffectiveName') ?? '',
      nameOwn: element.valueAt('Name/UserName') ?? '',
    }
    for (const way of ['In', 'Out'] as const) {
      const target = chain?.valueAt(`Audio${way}putRouting/Target`)
      const key = way === 'In' ? 'inType' : 'outType'
      if (target) props[key] = routeFromFile(target, (number) => this.ids.of(number))
    }
    if (type === 'track') {
      props.group = group === null || group === '-1' ? null : this.ids.of(group)
      props.link = link === null || link === '-1' ? null : link
      props.frozen = element.valueAt('Freeze') === 'true'
      props.noStop = (chain?.under('MainSequencer/ClipSlotList') ?? [])
        .map((slot, i) => (slot.valueAt('HasStop') === 'false' ? tree.order('scenes')[i]! : null))
        .filter((scene) => scene !== null)
      Object.assign(props, { _armed: false, _monitorIn: false, _arrOff: false })
    }
    const track = tree.add({ id, type, parent: 'song', props })
    this.devices(element, id)
    if (props.kind === 'midi') {
      const instrument = tree
        .children(id, 'device')
        .some((device) => device.props.kind === 'instrument')
      track.props._audioOut = instrument
    }
    this.clips(element, track)
    this.lanes(element, id)
  }

  private devices(element: XmlElement, parent: string): void {
    const devices = element.under('DeviceChain/DeviceChain/Devices').map((device) => {
      const id = this.ids.of(device.attribute('Id'))
      const { props, inside } = this.device(device, id)
      this.set.tree.add({ id, type: 'device', parent, props, ...(inside && { inside }) })
      return id
    })
    if (devices.length > 0) this.set.tree.arrange(`devices:${parent}`, devices)
  }

  /** A device whose plug-in isn't here keeps its place and its knobs. */
  device(element: XmlElement, id: string): { props: Props; inside: Inside | undefined } {
    const params = parse(element.valueAt('ParameterList')) ?? []
    const saved: Props = {
      ...this.settings(element, 'device'),
      className: element.tag,
      name: element.valueAt('UserName') ?? '',
      params,
      'p:0': element.valueAt('On/Manual') === 'true' ? 1 : 0,
    }
    const knobs = element.kids.filter((kid) => kid.tag !== 'On' && kid.at('AutomationTarget'))
    knobs.forEach((knob, i) => (saved[`p:${i + 1}`] = Math.fround(Number(knob.valueAt('Manual')))))
    const path = element.valueAt('SampleRef/FileRef/Path')
    const inside = readInside(element)
    let props: Props
    try {
      const device = describeDevice(this.set.options.rig, { props: saved })
      const rack = inside?.chains && rackProps(inside.chains, this.set.options.rig.minor)
      props = { ...device.props, ...rack, ...device.wishes, ...soundWord(device.props, inside) }
    } catch (error) {
      if (!(error instanceof Refusal)) throw error
      props = { ...startProps('device'), ...saved, _pmissing: true }
    }
    if (path) props._path = path
    this.pointee(element.at('On'), `${id}:0`)
    // The file may list the knobs in another order than this Live does.
    const names = (props.params as { n: string }[]).map(({ n }) => n)
    knobs.forEach((knob, i) => {
      const name = (params as { n: string }[])[i + 1]?.n
      const here = name === undefined ? -1 : names.indexOf(name)
      if (here >= 0) this.pointee(knob, `${id}:${here}`)
    })
    return { props, inside }
  }

  private clips(element: XmlElement, track: LiveObject): void {
    const { tree } = this.set
    const sequencer = element.at('DeviceChain/MainSequencer')
    sequencer?.under('ClipSlotList').forEach((slot, i) => {
      const clip = slot.under('Value')[0]
      if (clip) this.clip(clip, track.id, { view: 'session', scene: tree.order('scenes')[i]! })
    })
    const arranged = (at: XmlElement | undefined, place: Props): void => {
      for (const clip of at?.under('ArrangerAutomation/Events') ?? []) {
        const start = Number(clip.attribute('Time'))
        this.clip(clip, track.id, { view: 'arrangement', start, ...place })
      }
    }
    arranged(sequencer, {})
    const takes = element.under('TakeLanes').map((take) => {
      const id = this.plain(take, 'take', track.id)
      arranged(take, { take: id })
      return id
    })
    if (takes.length > 0) tree.arrange(`takes:${track.id}`, takes)
  }

  private clip(element: XmlElement, parent: string, place: Props): void {
    const id = this.ids.of(element.attribute('Id'))
    const { props, notes } = this.clipProps(element, place)
    const path = props._path
    const lost = typeof path === 'string' && !existsSync(path)
    if (lost) props._path = ''
    this.set.tree.add({ id, type: 'clip', parent, props, ...(lost && { inside: { lost: path } }) })
    for (const [number, note] of notes) {
      this.set.tree.add({ id: this.ids.of(number), type: 'note', parent: id, props: note })
    }
    for (const envelope of element.under('Envelopes/Envelopes')) {
      const target = renameTarget(envelope.valueAt('Control') ?? '', this.ids.unmark)
      const { kind, points } = events(envelope)
      const loop = envelope.valueAt('LoopPositions')?.split(' ').map(Number) ?? null
      this.envelope(id, place, { parent: id, target, kind, points, loop, clip: true })
    }
  }

  private envelope(clip: string, place: Props, lane: Lane): void {
    if (place.view !== 'session' || !isApiEnvelopeTarget(lane.target)) {
      this.set.tree.putLane(lane)
      return
    }
    const { target, points, loop } = lane
    this.set.tree.add({
      id: envelopeId(clip, target),
      type: 'envelope',
      parent: clip,
      props: { target, points },
      ...(loop && { inside: { turns: loop } }),
    })
  }

  clipProps(element: XmlElement, place: Props): { props: Props; notes: [string | null, Props][] } {
    const kind = element.tag === 'MidiClip' ? 'midi' : 'audio'
    const path = element.valueAt('SampleRef/FileRef/Path')
    const props: Props = {
      ...startProps('clip', { kind, ...place }),
      kind,
      ...place,
      ...this.settings(element, 'clip'),
      name: element.valueAt('Name') ?? '',
      color: color(element),
    }
    if (kind === 'audio') {
      props.warps = element
        .under('WarpMarkers')
        .map((marker) => [
          Number(marker.attribute('BeatTime')),
          Number(marker.attribute('SecTime')),
        ])
      if (path !== null) props._path = path
    }
    const notes = element.under('Notes/KeyTracks').flatMap((key) => {
      const pitch = Number(key.valueAt('MidiKey'))
      return key
        .under('Notes')
        .map((note): [string | null, Props] => [note.attribute('NoteId'), noteProps(note, pitch)])
    })
    return { props, notes }
  }

  private lanes(element: XmlElement, parent: string): void {
    for (const envelope of element.under('AutomationEnvelopes/Envelopes')) {
      const target = this.pointees.get(envelope.valueAt('EnvelopeTarget/PointeeId') ?? '')
      if (target === undefined) continue
      this.set.tree.putLane({ parent, target, ...events(envelope), clip: false, loop: null })
    }
  }

  private settings(element: XmlElement, type: ObjectType): Props {
    const props: Props = {}
    for (const kid of element.kids) {
      const key =
        kid.tag === 'Setting'
          ? kid.attribute('Name')!
          : kid.tag[0]!.toLowerCase() + kid.tag.slice(1)
      if (kid.kids.length > 0 || NOT_SETTINGS.has(kid.tag)) continue
      const value = parse(kid.attribute('Value'))
      if (value !== undefined) props[key] = renameValue(type, key, value, this.ids.unmark)
    }
    return props
  }
}

const NOT_SETTINGS = new Set(
  `Name Color TrackGroupId LinkedTrackGroupId Freeze ViewData Tempo IsTempoEnabled UserName ParameterList
  SendsPre`.split(/\s+/),
)

function noteProps(note: XmlElement, pitch: number): Props {
  const number = (name: string): number => Number(note.attribute(name))
  return {
    pitch,
    start: number('Time'),
    duration: number('Duration'),
    velocity: number('Velocity'),
    mute: note.attribute('IsEnabled') === 'false',
    probability: number('Probability'),
    velDev: number('VelocityDeviation'),
    relVel: number('OffVelocity'),
    expr: parse(note.attribute('Expression')) ?? null,
  }
}

function events(envelope: XmlElement): { kind: Lane['kind']; points: Point[] } {
  const list = envelope.under('Automation/Events')
  const points = list.map((event): Point => {
    const value = event.attribute('Value') ?? '0'
    const number = value === 'true' ? 1 : value === 'false' ? 0 : Number(value)
    const point = [Number(event.attribute('Time')), number]
    const curve = ['CurveControl1X', 'CurveControl1Y', 'CurveControl2X', 'CurveControl2Y'].map(
      (name) => event.attribute(name),
    )
    return curve[0] === null ? point : [...point, ...curve.map(Number)]
  })
  return { kind: EVENT_KINDS[list[0]?.tag ?? ''] ?? 'float', points }
}

function readInside(element: XmlElement): Inside | undefined {
  const inside: Inside = {}
  for (const part of ['sound', 'blob', 'loop'] as const) {
    const text = element.at(`Device${part}`)?.text
    if (text !== undefined) inside[part] = Buffer.from(text, 'hex')
  }
  const chains = readChains(element)
  if (chains.length > 0) inside.chains = chains
  return Object.keys(inside).length > 0 ? inside : undefined
}

const readChains = (element: XmlElement): Chain[] =>
  element.under('Branches').map((branch) => ({
    name: branch.valueAt('Name') ?? '',
    devices: branch.under('Devices').map((device) => {
      const chains = readChains(device)
      return {
        className: device.tag,
        name: device.valueAt('UserName') ?? '',
        ...(chains.length > 0 && { chains }),
      }
    }),
  }))
