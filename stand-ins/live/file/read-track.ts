// A track, a return or the main track of a file, put into the open Set with all that it holds.
import { envelopeId } from '@vantoro/core'
import { trackState } from '../actions/tracks.ts'
import { startProps } from '../set/keys.ts'
import type { LiveObject, ObjectType, Props } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import { renameTarget } from '../set/references.ts'
import { isNativeEnvelope } from '../set/targets.ts'
import { isClip, readClipElement } from './clips.ts'
import { readEnvelope, withoutFirstEvent } from './envelopes.ts'
import { readFields, readUnseen } from './fields.ts'
import type { Ids } from './ids.ts'
import { MIXER, PLAYING_TRACK, TAKE, TRACK } from './members.ts'
import { MAIN_CONTROLS, SEND, isSendOn, readControl, readControls } from './mixer.ts'
import { takePlayers } from './players.ts'
import { readWholeDevice } from './racks.ts'
import { readRoutings, renameRoutedTracks } from './routings.ts'
import { DEVICES, trackTargets } from './track-targets.ts'
import type { XmlElement } from './xml.ts'

/** What the tracks of one file share. */
export interface SetInReading {
  set: OpenSet
  /**
   * Shared by all readers, so that a place settled in `readSet` gives the same id here.
   */
  ids: Ids
  /** The id of the track, and the groove, that has an `Id` in the file. */
  trackOf: (number: string | undefined) => string | undefined
  grooveOf: (number: string | undefined) => LiveObject | undefined
}

/**
 * Reads one track into the tree, in an order that matters: its devices go in first, because the
 * kind of output and the envelope targets are worked out from them, then clips, then the track's
 * own automation. Each object's id comes from a place below the track's, so the device "t0.d1"
 * can't clash with the clip "t0.c1". An instance serves one track and one call of `read`, as its
 * clip counter and target map carry on.
 */
export class TrackReader {
  private readonly file: SetInReading
  private readonly element: XmlElement
  private readonly place: string
  private readonly id: string
  /**
   * Counts on through session, arrangement and take lanes, so each clip of the track has a place
   * of its own.
   */
  private clips = 0
  /**
   * Filled at the first envelope, then kept for the rest of the track.
   */
  private targets: Map<string | undefined, string> | undefined

  constructor(file: SetInReading, element: XmlElement, place: string) {
    this.file = file
    this.element = element
    this.place = place
    this.id = file.ids.of(place)
  }

  read(type: ObjectType, given: Props): void {
    const { element, id } = this
    const { set, ids, trackOf } = this.file
    const { tree } = set
    // What the file says replaces the defaults and the given values, and what `readUnseen` finds
    // replaces all of them.
    const props: Props = {
      ...startProps(type),
      ...given,
      ...readFields(element, { ...TRACK, ...PLAYING_TRACK }, type),
      ...this.mixer(type),
      ...readUnseen(element, type, ids.unmark),
    }
    tree.add({ id, type, parent: 'song', props })
    this.devices()
    if (type === 'track') {
      const link = element.valueAt('LinkedTrackGroupId') ?? '-1'
      // "-1" means not linked, and so does a missing member.
      props.link = link === '-1' ? null : link
      // The file names the group by its own number; one that matches no track gives null.
      props.group = trackOf(element.valueAt('TrackGroupId')) ?? null
      // Comes after link and group because it works the state out from the properties gathered so
      // far.
      Object.assign(props, trackState(props))
    }
    if (props.kind === 'midi') {
      // An instrument turns notes into sound, so a MIDI track with one puts out audio. This asks
      // the tree, so the devices must be in it already.
      props._audioOut = tree.children(id, 'device').some((one) => one.props.kind === 'instrument')
    }
    if (type !== 'master') {
      Object.assign(props, readRoutings(element.make('DeviceChain'), props, trackOf))
    }
    this.sequencer(props)
    for (const envelope of element.under('AutomationEnvelopes/Envelopes')) {
      const target = this.targetOf(envelope)
      // An envelope that points at nothing known is left out.
      if (target) tree.putLane({ parent: id, target, clip: false, ...readEnvelope(envelope) })
    }
  }

  private mixer(type: ObjectType): Props {
    const mixer = this.element.make('DeviceChain/Mixer')
    const own = startProps(type)
    // Only controls that this type of object has by default are read; others in the mixer are
    // passed over.
    const controls = MAIN_CONTROLS.filter(({ key }) => key in own)
    const props = { ...readFields(mixer, MIXER, type), ...readControls(mixer, controls) }
    // Sends carry no name of their return here, so they are matched by position: with the returns
    // a and b, the second holder gives `send:b` and `sendOn:b`. The first missing holder ends the
    // loop, and later returns get no entry.
    for (const [i, to] of this.file.set.tree.order('returns').entries()) {
      const holder = mixer.under('Sends')[i]
      if (!holder) break
      props[`send:${to}`] = readControl(holder, SEND) ?? 0
      props[`sendOn:${to}`] = isSendOn(holder)
    }
    return props
  }

  private devices(): void {
    const { set, ids, trackOf } = this.file
    const idAt = (i: number): string => ids.of(`${this.place}.d${i}`)
    // Gets the same `idAt` as the devices below, so that one index stands for one id in both.
    set.savedPlayers.push(...takePlayers(this.element.at(DEVICES), this.id, idAt))
    const devices = this.element.under(DEVICES).map((element, i) => {
      const id = idAt(i)
      // Changes the element itself, so it has to run before the device is read from it.
      renameRoutedTracks(element, trackOf)
      const device = readWholeDevice(element, set.options, ids.unmark)
      set.tree.add({ id, type: 'device', parent: this.id, ...device })
      return id
    })
    // A track without devices gets no order entry at all.
    if (devices.length > 0) set.tree.arrange(`devices:${this.id}`, devices)
  }

  private sequencer(track: Props): void {
    const { set, ids } = this.file
    const sequencer = this.element.at('DeviceChain/MainSequencer')
    if (!sequencer) return
    // One array under two names: the pushes in the loop below fill the track's property.
    const noStop: string[] = (track.noStop = [])
    for (const [i, scene] of set.tree.order('scenes').entries()) {
      // The slot at index i belongs to the scene at index i. A missing slot holds no clip and
      // isn't listed as one without a stop button.
      const slot = sequencer.under('ClipSlotList')[i]
      if (slot?.valueAt('HasStop') === 'false') noStop.push(scene)
      for (const clip of slot?.under('ClipSlot/Value') ?? [])
        this.clip(clip, { view: 'session', scene })
    }
    // The arrangement's clips stand under one of two members; whichever is there is used, and with
    // neither no clip is read.
    const main = sequencer.at('ClipTimeable') ?? sequencer.at('Sample')
    this.arrangement(main?.at('ArrangerAutomation'), {})
    // Each take lane becomes an object first, and its clips then carry its id. They are read like
    // arrangement clips and are children of the track, not of the take.
    const takes = this.element.under('TakeLanes/TakeLanes').map((lane, i) => {
      const take = ids.of(`${this.place}.k${i}`)
      const props = { ...startProps('take'), ...readFields(lane, TAKE, 'take') }
      set.tree.add({ id: take, type: 'take', parent: this.id, props })
      this.arrangement(lane.at('ClipAutomation'), { take })
      return take
    })
    if (takes.length > 0) set.tree.arrange(`takes:${this.id}`, takes)
  }

  private arrangement(automation: XmlElement | undefined, lane: Props): void {
    for (const clip of automation?.under('Events').filter(isClip) ?? []) {
      this.clip(clip, { view: 'arrangement', start: Number(clip.attributes.Time), ...lane })
    }
  }

  private clip(element: XmlElement, where: Props): void {
    const { set, ids, grooveOf } = this.file
    const { tree } = set
    // The number is taken before the count goes up, so the first clip is "c0". Notes build on this
    // place, as in "t0.c0.n2".
    const place = `${this.place}.c${this.clips++}`
    const id = ids.of(place)
    // Notes are split off because they become objects of their own below the clip.
    const { notes, ...clip } = readClipElement(element, where)
    const groove = grooveOf(element.valueAt('GrooveSettings/GrooveId'))
    // Name and id are set together; with no matching groove the clip keeps what it had.
    if (groove) Object.assign(clip.props, { groove: groove.props.name, grooveId: groove.id })
    tree.add({ id, type: 'clip', parent: this.id, ...clip })
    notes.forEach((props, i) =>
      tree.add({ id: ids.of(`${place}.n${i}`), type: 'note', parent: id, props }),
    )
    for (const envelope of element.under('Envelopes/Envelopes')) {
      const target = this.targetOf(envelope)
      if (!target) continue
      const lane = { parent: id, target, clip: true, ...readEnvelope(envelope) }
      // An envelope that this view takes natively becomes a lane. Any other is kept as an object
      // whose id is made from the clip and the target, without its first event and with its loop,
      // if there is one, in its contents.
      if (isNativeEnvelope(where.view, target)) tree.putLane(lane)
      else {
        tree.add({
          id: envelopeId(id, target),
          type: 'envelope',
          parent: id,
          props: { target, points: withoutFirstEvent(lane.points) },
          ...(lane.loop && { inside: { envelopeLoop: lane.loop } }),
        })
      }
    }
  }

  /**
   * Builds the map at the first call and looks things up in it afterwards. The names come partly
   * from the tree, so calling this before the devices are in it would fix an incomplete map for
   * good.
   */
  private targetOf(envelope: XmlElement): string | undefined {
    if (!this.targets) {
      const { set, ids } = this.file
      const targets = trackTargets(set.tree, this.id, this.element, set.options.rig.minor)
      // Controls kept under `OtherControl` go by the name stored with them, with its marked ids
      // turned back into those of this Set.
      for (const other of this.element.kids.filter(({ tag }) => tag === 'OtherControl')) {
        targets.addParameter(renameTarget(other.attributes.Name ?? '', ids.unmark), other)
      }
      this.targets = targets.byId()
    }
    // Gives undefined for an unknown number, and both callers then skip the envelope.
    return this.targets.get(envelope.valueAt('EnvelopeTarget/PointeeId'))
  }
}
