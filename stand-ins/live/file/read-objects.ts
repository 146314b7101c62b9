// Clips, devices and whatever is its name and its settings, read from Sets and from files of their own.
import type { Json, Point } from '@vantoro/core'
import { type NewId } from '@vantoro/core'
import { contentProps, describeDevice } from '../actions/devices.ts'
import { freshChains } from '../devices/inside-racks.ts'
import { startProps } from '../set/keys.ts'
import {
  Refusal,
  type Chain,
  type Inside,
  type Lane,
  type ObjectType,
  type Props,
} from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import { renameValue } from '../set/references.ts'
import { Ids } from './ids.ts'
import type { XmlElement } from './xml.ts'

/**
 * Turns single elements into the properties, contents, notes and points that the open Set works
 * with. The readers for devices, clips and named objects all lay known fields over a loose reading
 * of the element's childless members. While devices are read, the reader also notes which knob
 * each automation number stands for, so such a number can be looked up only once its device has
 * been read. The functions outside the class keep no state.
 */
const EVENT_KINDS: Record<string, Lane['kind']> = {
  FloatEvent: 'float',
  BoolEvent: 'bool',
  EnumEvent: 'enum',
}

/**
 * A missing colour counts as -1, and anything under 0 becomes null. Colour 0 is a real one and
 * stays.
 */
export const color = (element: XmlElement): Json => {
  const value = Number(element.valueAt('Color') ?? -1)
  return value < 0 ? null : value
}

/**
 * Missing text and text that isn't JSON both give undefined, while the text "null" gives null.
 * `settings` relies on the difference: it leaves out the first and keeps the second.
 */
export const parse = (text: string | null): Json | undefined => {
  try {
    return text === null ? undefined : (JSON.parse(text) as Json)
  } catch {
    return undefined
  }
}

export class ObjectReader {
  protected readonly ids: Ids
  protected readonly set: OpenSet
  /** What each number that automation points at stands for. */
  protected readonly pointees = new Map<string, string>()

  constructor(set: OpenSet) {
    this.set = set
    this.ids = new Ids(true, set.options.newId)
  }

  /**
   * A missing parameter, or one without a target number, is passed over. If a number comes up
   * twice, the later target replaces the earlier one.
   */
  protected pointee(parameter: XmlElement | undefined, target: string): void {
    const id = parameter?.at('AutomationTarget')?.attribute('Id')
    if (id) this.pointees.set(id, target)
  }

  /** An object that is its name and its settings. */
  named(element: XmlElement, type: ObjectType): Props {
    const name = element.valueAt('Name') ?? ''
    // The defaults come first, then what the element says, and the name last, so no setting can
    // replace it.
    return { ...startProps(type), ...this.settings(element, type), name }
  }

  /** A device whose plug-in isn't here keeps its place and its knobs. */
  device(element: XmlElement, id: string): { props: Props; inside: Inside | undefined } {
    // A missing or unreadable list becomes an empty one; the knobs then still get their values but
    // no automation targets.
    const params = parse(element.valueAt('ParameterList')) ?? []
    const saved: Props = {
      ...this.settings(element, 'device'),
      className: element.tag,
      kind: element.valueAt('DeviceKind') ?? 'audio_effect',
      name: element.valueAt('UserName') ?? '',
      params,
      'p:0': element.valueAt('On/Manual') === 'true' ? 1 : 0,
    }
    // The switch is left out because it is `p:0`; the other automatable members follow from `p:1`
    // in file order.
    const knobs = element.kids.filter((kid) => kid.tag !== 'On' && kid.at('AutomationTarget'))
    // Rounds to single precision, so 0.1 becomes 0.10000000149011612.
    knobs.forEach((knob, i) => (saved[`p:${i + 1}`] = Math.fround(Number(knob.valueAt('Manual')))))
    const path = element.valueAt('SampleRef/FileRef/Path')
    const inside = readInside(element, this.set.options.newId)
    let props: Props
    try {
      // The description is built from the saved values, then the contents are laid over it, and
      // the wishes over both.
      const device = describeDevice(this.set.options.rig, { props: saved })
      const contents = contentProps(this.set.options.rig, device.props, inside)
      props = { ...device.props, ...contents, ...device.wishes }
    } catch (error) {
      // Only a refusal is caught. The device then keeps its saved properties over the defaults and
      // is marked `_pmissing`.
      if (!(error instanceof Refusal)) throw error
      props = { ...startProps('device'), ...saved, _pmissing: true }
    }
    // Set after the try so that a refused device keeps its path too.
    if (path) props._path = path
    this.pointee(element.at('On'), `${id}:0`)
    // The file may list the knobs in another order than this Live does.
    const names = (props.params as { n: string }[]).map(({ n }) => n)
    // Matches by name. The knob at i = 1 is `params[2]` in the file, as the switch holds place 0;
    // if that name stands at 5 in this Live's list, its target ends in ":5". A name that isn't
    // found gets no target, and of equal names the first one counts.
    knobs.forEach((knob, i) => {
      const name = (params as { n: string }[])[i + 1]?.n
      const here = name === undefined ? -1 : names.indexOf(name)
      if (here >= 0) this.pointee(knob, `${id}:${here}`)
    })
    return { props, inside }
  }

  clipProps(element: XmlElement, place: Props): { props: Props; notes: [string | null, Props][] } {
    const kind = element.tag === 'MidiClip' ? 'midi' : 'audio'
    const path = element.valueAt('SampleRef/FileRef/Path')
    // Later spreads win: the clip's own settings replace what `place` says, and name and colour
    // replace both. `place` also goes into the defaults, which are made for that kind of clip.
    const props: Props = {
      ...startProps('clip', { kind, ...place }),
      kind,
      ...place,
      ...this.settings(element, 'clip'),
      name: element.valueAt('Name') ?? '',
      color: color(element),
    }
    if (kind === 'audio') {
      // Pairs of beat and second, in file order.
      props.warps = element
        .under('WarpMarkers')
        .map((marker) => [
          Number(marker.attribute('BeatTime')),
          Number(marker.attribute('SecTime')),
        ])
      if (path !== null) props._path = path
    }
    // The pitch stands once on the key track, so it is handed to each of its notes. The ids go
    // beside the notes, and may be null.
    const notes = element.under('Notes/KeyTracks').flatMap((key) => {
      const pitch = Number(key.valueAt('MidiKey'))
      return key
        .under('Notes')
        .map((note): [string | null, Props] => [note.attribute('NoteId'), noteProps(note, pitch)])
    })
    return { props, notes }
  }

  /**
   * A `Setting` is keyed by its `Name` attribute, any other member by its tag with a small first
   * letter: `LoopStart` gives `loopStart`.
   */
  protected settings(element: XmlElement, type: ObjectType): Props {
    const props: Props = {}
    for (const kid of element.kids) {
      const key =
        kid.tag === 'Setting'
          ? kid.attribute('Name')!
          : kid.tag[0]!.toLowerCase() + kid.tag.slice(1)
      // Members with children are structure, and the listed tags are not settings, so neither
      // becomes a property.
      if (kid.kids.length > 0 || NOT_SETTINGS.has(kid.tag)) continue
      const value = parse(kid.attribute('Value'))
      // A value that isn't JSON, such as a bare word, is left out, so the default stays.
      if (value !== undefined) props[key] = renameValue(type, key, value, this.ids.unmark)
    }
    return props
  }
}

/**
 * Compared with tags, not with the keys made from them, so entries need their capital letter. It
 * stands below the class, which works because it is read only when a method runs.
 */
const NOT_SETTINGS = new Set(
  `Name Color TrackGroupId LinkedTrackGroupId Freeze ViewData Tempo IsTempoEnabled UserName ParameterList DeviceKind
  SendsPre`.split(/\s+/),
)

/**
 * A missing number reads as 0, since `Number(null)` is 0. Only the text "false" in `IsEnabled`
 * mutes a note; without the attribute it sounds.
 */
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

/**
 * An event at "4" with the value "true" becomes [4, 1]. The first event's tag decides the kind for
 * the whole envelope, and an empty one counts as float.
 */
export function events(envelope: XmlElement): { kind: Lane['kind']; points: Point[] } {
  const list = envelope.under('Automation/Events')
  const points = list.map((event): Point => {
    const value = event.attribute('Value') ?? '0'
    const number = value === 'true' ? 1 : value === 'false' ? 0 : Number(value)
    const point = [Number(event.attribute('Time')), number]
    const curve = ['CurveControl1X', 'CurveControl1Y', 'CurveControl2X', 'CurveControl2Y'].map(
      (name) => event.attribute(name),
    )
    // The first curve attribute decides for all four: without it the point has two numbers, with
    // it six.
    return curve[0] === null ? point : [...point, ...curve.map(Number)]
  })
  return { kind: EVENT_KINDS[list[0]?.tag ?? ''] ?? 'float', points }
}

/**
 * Contents are stored as hex text and become bytes. With no contents and no chains the result is
 * undefined rather than an empty object.
 */
function readInside(element: XmlElement, newId: NewId): Inside | undefined {
  const inside: Inside = {}
  for (const part of ['sound', 'blob', 'loop'] as const) {
    const text = element.at(`Device${part}`)?.text
    if (text !== undefined) inside[part] = Buffer.from(text, 'hex')
  }
  const chains = readChains(element)
  if (chains.length > 0) inside.chains = freshChains(chains, newId)
  return Object.keys(inside).length > 0 ? inside : undefined
}

/**
 * Goes into itself for chains within chains. Optional members are left out when the file lacks
 * them, instead of being set to undefined or null.
 */
const readChains = (element: XmlElement): Chain[] =>
  element.under('Branches').map((branch) => ({
    name: branch.valueAt('Name') ?? '',
    devices: branch.under('Devices').map((device) => {
      const chains = readChains(device)
      const kind = device.valueAt('DeviceKind')
      const sound = device.at('Devicesound')?.text
      return {
        className: device.tag,
        name: device.valueAt('UserName') ?? '',
        ...(kind !== null && { kind }),
        ...(sound !== undefined && { sound: Buffer.from(sound, 'hex') }),
        ...(chains.length > 0 && { chains }),
      }
    }),
  }))
