// A Set file becomes the open Set. Tracks and returns keep the ids that the file gives them; every other
// object gets a new one, as the script hasn't seen it before.
import { existsSync } from 'node:fs'
import { envelopeId, isNativeEnvelope, isPlainObject } from '@vantoro/core'
import { trackState } from '../actions/tracks.ts'
import { startProps } from '../set/keys.ts'
import { Refusal, word } from '../set/objects.ts'
import type { Lane, LiveObject, ObjectType, Props } from '../set/objects.ts'
import { renameTarget } from '../set/references.ts'
import {
  MASTER_CONTROLS,
  SONG_CONTROLS,
  TRACK_CONTROLS,
  VOLUME,
  signatureOf,
  type Control,
} from './mixer.ts'
import { Ids } from './ids.ts'
import { ObjectReader, color, events, parse } from './read-objects.ts'
import { routeFromFile } from './routes.ts'
import type { XmlElement } from './xml.ts'

const KINDS: Record<string, string> = {
  MidiTrack: 'midi',
  AudioTrack: 'audio',
  GroupTrack: 'group',
}

export class SetReader extends ObjectReader {
  protected override readonly ids = new Ids(this.set.habits.has('newIds'), this.set.options.newId)

  read(root: XmlElement): void {
    const live = root.at('LiveSet')
    if (!live) throw new Refusal('unreadable', 'The file is no Live Set')
    const { tree } = this.set
    const all = live.under('Tracks')
    // A track copied where no script ran has the id of the first one: it gets its own.
    const given = new Set<string>()
    for (const track of all) {
      const data = parse(track.valueAt('ViewData'))
      const id = isPlainObject(data) ? data['kestrin.id'] : undefined
      if (typeof id !== 'string' || given.has(id)) continue
      given.add(id)
      this.ids.know(track.attribute('Id'), id)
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

  private several(elements: readonly XmlElement[], type: ObjectType): void {
    for (const element of elements) this.plain(element, type, 'song')
  }

  private plain(element: XmlElement, type: ObjectType, parent: string): string {
    const id = this.ids.of(element.attribute('Id'))
    this.set.tree.add({ id, type, parent, props: this.named(element, type) })
    return id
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
      Object.assign(props, trackState(props))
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
    if (isNativeEnvelope(place.view, lane.target)) {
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

  private lanes(element: XmlElement, parent: string): void {
    for (const envelope of element.under('AutomationEnvelopes/Envelopes')) {
      const target = this.pointees.get(envelope.valueAt('EnvelopeTarget/PointeeId') ?? '')
      if (target === undefined) continue
      this.set.tree.putLane({ parent, target, ...events(envelope), clip: false, loop: null })
    }
  }
}
