// A Set file becomes the open Set. Tracks and returns keep the ids that the file gives them; every other
// object gets a new one, as the script hasn't seen it before.
import { isPlainObject, parseJson } from '@vantoro/core'
import { startProps } from '../set/keys.ts'
import { Refusal, asText, type Props } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import { readDocument } from './document.ts'
import { readFields, readUnseen } from './fields.ts'
import { readGrooveElement } from './grooves.ts'
import { Ids } from './ids.ts'
import { FORMER, LOCATOR, SCENE, SONG } from './members.ts'
import { MAIN_CONTROLS, readControls, signatureOf } from './mixer.ts'
import { TrackReader, type SetInReading } from './read-track.ts'
import type { XmlElement } from './xml.ts'

/**
 * Reads a whole Set file into an empty open Set. All track and return ids are settled first, so
 * that references between tracks can be resolved whichever track is read first. Song, grooves,
 * locators and scenes follow, and only then are the main track, the returns and the tracks read,
 * because they look up grooves and the order of returns and scenes. One `Ids` object runs through
 * it all, and a place such as "t0" must mean the same track in each step.
 */
const KINDS: Record<string, string> = {
  MidiTrack: 'midi',
  AudioTrack: 'audio',
  GroupTrack: 'group',
}

/** What the script has left in an element. */
function viewData(element: XmlElement): Record<string, unknown> {
  // Text that isn't JSON, or is but holds no plain object, gives an empty object, so callers can
  // pick entries without a check.
  const data = parseJson(element.valueAt('ViewData') ?? '')
  return isPlainObject(data) ? data : {}
}

function songProps(live: XmlElement, main: XmlElement, ids: Ids): Props {
  const mixer = readControls(main.make('DeviceChain/Mixer'), MAIN_CONTROLS)
  // These values stand in only for a control that the mixer reading left out; a tempo that was
  // read wins over the 120.
  const { tempo = 120, groove = 1, signature = 201 } = mixer
  return {
    ...startProps('song'),
    ...readFields(live, FORMER.song, 'song'),
    ...readFields(live, SONG, 'song'),
    ...readUnseen(live, 'song', ids.unmark),
    ...signatureOf(Number(signature)),
    tempo,
    groove,
  }
}

/**
 * Tempo and time signature are stored beside a flag each. Without the flag set to "true" the
 * stored number is ignored, even if it is there.
 */
function sceneProps(scene: XmlElement): Props {
  const has = (name: string): boolean => scene.valueAt(`Is${name}Enabled`) === 'true'
  return {
    ...startProps('scene'),
    ...readFields(scene, SCENE, 'scene'),
    ...(has('Tempo') && { tempo: Math.fround(scene.numberAt('Tempo')) }),
    ...(has('TimeSignature') && signatureOf(scene.numberAt('TimeSignatureId'))),
  }
}

function readRecord(set: OpenSet, live: XmlElement): void {
  const { kestrin, 'kestrin.point': point } = viewData(live)
  // The mark is JSON text inside the JSON of the view data, so it has to be parsed a second time.
  // If that fails, the room and the server that the Set had stay as they are.
  const mark = parseJson(asText(kestrin))
  set.record = {
    ...set.record,
    ...(isPlainObject(mark) && { room: asText(mark.room) }),
    ...(typeof point === 'string' && { point }),
  }
  if (isPlainObject(mark)) set.server = asText(mark.server)
}

/** Fills a Set that holds nothing yet. */
export function readSet(set: OpenSet, path: string): void {
  const live = readDocument(path)
  // The main track goes by either of two tags, depending on the file.
  const main = live.at('MainTrack') ?? live.at('MasterTrack')
  // Refused before the tree is touched, so a wrong file leaves the Set empty.
  if (live.tag !== 'LiveSet' || !main) throw new Refusal('unreadable', 'The file is no Live Set')
  const { tree } = set
  const ids = new Ids(set.habits.has('newIds') ? set.options.newId : null)
  const tracks = live.under('Tracks').filter(({ tag }) => tag !== 'ReturnTrack')
  const returns = live.under('Tracks').filter(({ tag }) => tag === 'ReturnTrack')

  const trackIds = new Map<string | undefined, string>()
  // Holds the ids handed out so far, over tracks and returns together, so a copy is noticed across
  // both lists.
  const given = new Set<string>()
  for (const [list, elements] of Object.entries({ tracks, returns })) {
    const order = elements.map((track, i) => {
      // The place is the list's first letter and the index: the third track is "t2", the first
      // return "r0". The readers at the end build the same strings to get the same ids.
      const [place, own] = [`${list[0]}${i}`, viewData(track)['kestrin.id']]
      // A track copied where no script ran has the id of the first one: it gets its own.
      if (typeof own === 'string' && !given.has(own)) ids.know(place, own)
      given.add(ids.of(place))
      // Maps the file's own number to the new id, for groups and routings that point at tracks by
      // number.
      trackIds.set(track.attributes.Id, ids.of(place))
      return ids.of(place)
    })
    // Must precede the reading of tracks, as their sends are matched to returns by this order.
    tree.arrange(list, order)
  }

  const song = tree.add({
    id: 'song',
    type: 'song',
    parent: null,
    props: songProps(live, main, ids),
  })
  // Keyed by the number that clips use to name their groove.
  const grooves = new Map(
    live.under('GroovePool/Grooves').map((groove, i) => [
      groove.attributes.Id,
      tree.add({
        id: ids.of(`g${i}`),
        type: 'groove',
        parent: 'song',
        ...readGrooveElement(groove),
      }),
    ]),
  )
  // The default may name a groove that isn't in the pool; then the song keeps its start values.
  const usual = grooves.get(live.valueAt('GroovePool/DefaultGrooveId'))
  if (usual)
    Object.assign(song.props, { defaultGroove: usual.props.name, defaultGrooveId: usual.id })
  for (const [i, locator] of live.under('Locators/Locators').entries()) {
    const props = { ...startProps('locator'), ...readFields(locator, LOCATOR, 'locator') }
    tree.add({ id: ids.of(`l${i}`), type: 'locator', parent: 'song', props })
  }
  const scenes = live
    .under('Scenes')
    .map(
      (scene, i) =>
        tree.add({ id: ids.of(`s${i}`), type: 'scene', parent: 'song', props: sceneProps(scene) })
          .id,
    )
  // Clip slots are matched to scenes by position, so the order must stand before a track is read.
  tree.arrange('scenes', scenes)

  const file: SetInReading = {
    set,
    ids,
    trackOf: (number) => trackIds.get(number),
    grooveOf: (number) => grooves.get(number),
  }
  new TrackReader(file, main, 'm0').read('master', {})
  for (const [i, track] of returns.entries()) {
    // Whether a return is fed before the fader stands in a list of the song, matched by position;
    // a missing entry means no.
    const pre = live.under('SendsPre')[i]?.attributes.Value === 'true'
    new TrackReader(file, track, `r${i}`).read('return', { pre })
  }
  for (const [i, track] of tracks.entries()) {
    // A track whose tag isn't in `KINDS` is read as a MIDI track.
    new TrackReader(file, track, `t${i}`).read('track', { kind: KINDS[track.tag] ?? 'midi' })
  }
  readRecord(set, live)
}
