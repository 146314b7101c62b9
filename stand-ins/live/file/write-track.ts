// A track, a return or the main track as an element of a Set.
import { startProps } from '../set/keys.ts'
import { FIRST_POINT_TIME, asText, type Lane, type LiveObject, type Props } from '../set/objects.ts'
import { renameTarget, type Rename } from '../set/references.ts'
import type { Tree } from '../set/tree.ts'
import { clipElement, clipEnvelopes } from './clips.ts'
import type { SaveOptions } from './document.ts'
import { envelopeElement, eventList } from './envelopes.ts'
import { pick, writeFields, writeUnseen } from './fields.ts'
import { sorted } from './ids.ts'
import { MIXER, PLAYING_TRACK, TAKE, TRACK } from './members.ts'
import { MAIN_CONTROLS, SEND, TRACK_CONTROLS, signatureNumber, writeControl } from './mixer.ts'
import { addTarget, deviceElement, floatText, isPointee } from './parameters.ts'
import { writePlayers } from './players.ts'
import { writeWholeDevice } from './racks.ts'
import { renameRoutedTracks, writeRoutings, type TrackInFile } from './routings.ts'
import { CLIP_MODULATIONS, DEVICES, MIDI_CONTROLLERS, trackTargets } from './track-targets.ts'
import { XmlElement } from './xml.ts'

/**
 * Builds the element of one track, return or main track for a Set. TrackWriter fills it from the
 * props and the tree, and lays each list of envelopes aside together with its lanes while the
 * element grows. Once the mixer, clips and devices stand, it numbers what envelopes can point at
 * and writes the lanes with those numbers. Tracks of one file share a SetInWriting, whose counter
 * runs on from track to track so that no number comes twice.
 */
const TRACK_TAGS: Record<string, string> = {
  midi: 'MidiTrack',
  audio: 'AudioTrack',
  group: 'GroupTrack',
  return: 'ReturnTrack',
  master: 'MainTrack',
}

/** What the tracks of one file share. */
export interface SetInWriting {
  tree: Tree
  options: SaveOptions
  /**
   * Replaces ids within names by places, so that the file doesn't depend on the ids that objects
   * have in Live.
   */
  mark: Rename
  /**
   * Knows tracks and returns, but not the main track, which has no `Id` in the file.
   */
  trackInFile: TrackInFile
  /**
   * Counts up through the whole file. setElement writes the next free number as NextPointeeId, so
   * numbers must come from here alone.
   */
  nextPointee(): number
  viewData(data: Props): string
}

/**
 * Good for one call of write(): the element is made in the constructor, and a second call would
 * push another mixer into it.
 */
export class TrackWriter {
  private readonly set: SetInWriting
  private readonly track: LiveObject
  private readonly element: XmlElement
  /** The envelopes are written last, when all that they can point at is there. */
  private readonly envelopes: [list: XmlElement, lanes: Lane[]][] = []

  constructor(set: SetInWriting, track: LiveObject) {
    this.set = set
    this.track = track
    // Tracks are told apart by their kind; whatever has none goes by its type.
    this.element = new XmlElement(TRACK_TAGS[asText(track.props.kind ?? track.type)]!)
  }

  write(): XmlElement {
    const { element, track } = this
    const { tree, options, mark, trackInFile } = this.set
    const { id, type, props } = track
    const main = type === 'master'
    if (!main) element.attributes.Id = String(trackInFile(id)!.number)
    element.put({ LomId: 0, LomIdView: 0 })
    writeFields(element, TRACK, main ? { ...props, name: 'Main', nameOwn: '' } : props)
    // The list gets its place in the element now, but stays empty until writeEnvelopes, as its
    // targets don't exist yet.
    this.envelopes.push([element.make('AutomationEnvelopes/Envelopes'), this.lanes()])
    element.put({
      TrackGroupId: trackInFile(asText(props.group))?.number ?? -1,
      ViewData: this.set.viewData(main ? {} : { 'kestrin.id': id }),
    })
    this.takeLanes()
    element.put({ LinkedTrackGroupId: asText(props.link) || -1 })
    if (props.kind === 'group') {
      // One slot for each scene, so that slots and scenes match by place.
      for (const _ of tree.order('scenes')) {
        element.make('Slots').list(new XmlElement('GroupTrackSlot').put({ LomId: 0 }))
      }
    }
    writeRoutings(element.make('DeviceChain'), track, trackInFile)
    this.mixer()
    const plays = props.kind === 'midi' || props.kind === 'audio'
    if (plays) this.sequencer()
    const devices = element.make(DEVICES)
    for (const device of tree.order(`devices:${id}`)) {
      const { props: own, inside = {} } = tree.get(device)!
      devices.list(writeWholeDevice({ props: own, inside }, options.minor, mark))
    }
    // Side chains in the devices name tracks by id up to here. They get the numbers of this file,
    // and one whose track isn't in it is routed to None.
    renameRoutedTracks(devices, (other) => trackInFile(other)?.number)
    // On a track that plays, `noStop` is written with the clip slots. Other kinds have no such
    // slots, so it is kept as unseen there, along with `monitor` and `tuned`.
    const unseen = pick(props, plays ? /^ov:/ : /^(?:ov:|noStop$|monitor$|tuned$)/)
    writeUnseen(element, { type, props: unseen }, startProps(type), mark)
    // Has to follow the mixer, the clips and the devices: it numbers the targets that stand in the
    // element at this moment.
    this.writeEnvelopes()
    // Last, as envelopes find their devices by place.
    const players = options.players?.filter((player) => player.id === id) ?? []
    writePlayers(devices, tree.order(`devices:${id}`), players, options.minor)
    return element
  }

  /** The main track always has an envelope of the time signature, and one of the tempo. */
  private lanes(): Lane[] {
    const { tree } = this.set
    const { id, type } = this.track
    if (type !== 'master') return tree.lanesOf(id)
    const song = tree.get('song')!.props
    // Keyed by target, so that setting a lane below replaces the one already there instead of
    // adding a second.
    const lanes = new Map(tree.lanesOf(id).map((lane) => [lane.target, lane]))
    for (const [target, kind, value] of [
      ['mixer:TimeSignature', 'enum', signatureNumber(song)],
      ['mixer:Tempo', 'float', floatText(song.tempo as number)],
    ] as const) {
      // A lane with any point after the first moment is real automation and stays. One without is
      // replaced by a single point with the song's present value.
      if (lanes.get(target)?.points.some(([time]) => time! > FIRST_POINT_TIME)) continue
      const points = [[FIRST_POINT_TIME, value]]
      lanes.set(target, { parent: id, target, kind, clip: false, loop: null, points })
    }
    return [...lanes.values()]
  }

  private mixer(): void {
    const { tree } = this.set
    const { type, props } = this.track
    const mixer = deviceElement('Mixer')
    this.element.make('DeviceChain').kids.push(mixer)
    const sends = mixer.make('Sends')
    // Sends are found again by place, so each return needs a holder here, in order, even when the
    // track has no value for it. Such a send is written as 0.
    for (const to of type === 'master' ? [] : tree.order('returns')) {
      const holder = sends.list(new XmlElement('TrackSendHolder'))
      writeControl(holder, SEND, props[`send:${to}`] ?? 0)
      holder.put({ EnabledByUser: props[`sendOn:${to}`] === true })
    }
    const song = tree.get('song')!.props
    // Later entries win: the main track starts from the song's values, gets defaults for what the
    // song lacks, and its own props override both.
    const values: Props =
      type === 'master'
        ? {
            ...song,
            signature: signatureNumber(song),
            mute: false,
            solo: false,
            xfade: 1,
            ...props,
          }
        : props
    writeFields(mixer, MIXER, values)
    for (const control of type === 'master' ? MAIN_CONTROLS : TRACK_CONTROLS) {
      writeControl(mixer, control, values[control.key]!)
    }
  }

  private sequencer(): void {
    const { tree } = this.set
    const { id, props } = this.track
    const sequencer = deviceElement('MainSequencer')
    this.element.make('DeviceChain').kids.push(sequencer)
    const clips = new Map(tree.children(id, 'clip').map((clip) => [clip.props.scene, clip]))
    const slots = sequencer.make('ClipSlotList')
    // An empty scene gets its slot too, or the clips after it would slide to the wrong scene.
    for (const scene of tree.order('scenes')) {
      const slot = slots.list(new XmlElement('ClipSlot').put({ LomId: 0 }))
      const [holder, clip] = [slot.make('ClipSlot/Value'), clips.get(scene)]
      if (clip) this.clip(holder, clip)
      slot.put({ HasStop: !(props.noStop as string[]).includes(scene) })
    }
    writeFields(this.element, PLAYING_TRACK, props)
    const midi = props.kind === 'midi'
    this.arrangement(sequencer.make(`${midi ? 'ClipTimeable' : 'Sample'}/ArrangerAutomation`), null)
    if (midi) {
      const controllers = sequencer.make('MidiControllers')
      // trackTargets names these targets by their place, `midi:0` to `midi:130`, so their order
      // and number matter.
      for (let i = 0; i < MIDI_CONTROLLERS; i++) addTarget(controllers, `ControllerTargets.${i}`)
    } else for (const tag of Object.values(CLIP_MODULATIONS)) addTarget(sequencer, tag)
  }

  private takeLanes(): void {
    const { tree } = this.set
    const lanes = this.element.make('TakeLanes/TakeLanes')
    for (const id of tree.order(`takes:${this.track.id}`)) {
      const lane = lanes.list(new XmlElement('TakeLane').put({ LomId: 0 }))
      this.arrangement(lane.make('ClipAutomation'), id)
      writeFields(lane, TAKE, tree.get(id)!.props)
    }
    this.element.put({ 'TakeLanes/AreTakeLanesFolded': true })
  }

  private arrangement(automation: XmlElement, take: string | null): void {
    const events = eventList(automation)
    // Take lanes and the main arrangement share this filter. A clip without a take counts as null,
    // which is what the sequencer asks for.
    const clips = this.set.tree
      .children(this.track.id, 'clip')
      .filter(({ props }) => props.view === 'arrangement' && (props.take ?? null) === take)
    for (const clip of sorted(clips, 'start')) this.clip(events, clip)
  }

  private clip(list: XmlElement, clip: LiveObject): void {
    const { tree, options } = this.set
    const element = list.list(clipElement(tree, clip, options.minor))
    // Laid aside like the track's own lanes, since a clip's envelopes point at targets of the
    // track.
    this.envelopes.push([element.make('Envelopes/Envelopes'), clipEnvelopes(tree, clip.id)])
  }

  private writeEnvelopes(): void {
    const { tree, options, mark } = this.set
    const number = (target: XmlElement): void => {
      if (isPointee(target)) target.attributes.Id = String(this.set.nextPointee())
    }
    // Numbers are given before any envelope is written, because an envelope copies the `Id` of its
    // target. This also happens on a track without lanes, whose targets still need numbers.
    this.element.walk(number)
    if (this.envelopes.every(([, lanes]) => lanes.length === 0)) return
    const targets = trackTargets(tree, this.track.id, this.element, options.minor)
    for (const [list, lanes] of this.envelopes) {
      const named = lanes.map((lane) => ({ lane, name: renameTarget(lane.target, mark) }))
      // Sorted by the renamed targets, not by the ids in them, so that equal Sets give envelopes
      // in the same order.
      for (const { lane, name } of named.toSorted((a, b) => (a.name < b.name ? -1 : 1))) {
        // A test may draw for a control that no Live has.
        if (!targets.elements.has(lane.target)) {
          const other = this.element.append('OtherControl', { Name: name })
          // The walk over the element is over, so this late target must be numbered by hand.
          // Registering it on the next line lets a further lane with the same target reuse it.
          number(addTarget(other, 'AutomationTarget'))
          targets.addParameter(lane.target, other)
        }
        list.list(envelopeElement(lane, targets.elements.get(lane.target)!.attributes.Id!))
      }
    }
  }
}
