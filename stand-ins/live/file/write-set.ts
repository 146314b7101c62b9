// The open Set as a file. Objects are numbered in the order in which they stand, so that two Sets with
// the same music make the same file, whatever ids they have in Live.
import { gzipSync } from 'node:zlib'
import { startProps } from '../set/keys.ts'
import { asText, type LiveObject, type Props } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import { grooveNumber } from './clips.ts'
import { printDocument, protectionNumber, type SaveOptions } from './document.ts'
import { pick, writeFields, writeUnseen } from './fields.ts'
import { grooveElement } from './grooves.ts'
import { groovePool, placesIn, sorted } from './ids.ts'
import { LOCATOR, SCENE, SONG } from './members.ts'
import { signatureNumber } from './mixer.ts'
import { TrackWriter, type SetInWriting } from './write-track.ts'
import { XmlElement } from './xml.ts'

const UNSEEN = /^(?:swing|metronome|tuning|ov:.*|nt:strum\.bp.*|nt:stacks\.chords)$/
/** Tracks are not numbered from 0 in real Sets either. */
const FIRST_TRACK = 8

/** JSON as the Remote Script, a Python program, writes it: with a blank behind each colon and comma. */
function pythonJson(value: Props): string {
  const members = Object.entries(value).map(
    ([key, member]) => `${JSON.stringify(key)}: ${JSON.stringify(member)}`,
  )
  return `{${members.join(', ')}}`
}

function sceneElement({ props }: LiveObject): XmlElement {
  const scene = new XmlElement('Scene')
  writeFields(scene, SCENE, props)
  return scene.put({
    'FollowAction/FollowChanceB': 100 - Number(props['fa.chance']),
    Tempo: Number(props.tempo ?? 120),
    IsTempoEnabled: props.tempo !== null,
    TimeSignatureId: signatureNumber(props),
    IsTimeSignatureEnabled: props.sigNum !== null || props.sigDen !== null,
    LomId: 0,
  })
}

function setElement({ tree, song, record, server }: OpenSet, options: SaveOptions): XmlElement {
  const list = (key: string): LiveObject[] => tree.order(key).map((id) => tree.get(id)!)
  const tracks = [...list('tracks'), ...list('returns')]
  const inFile = new Map(
    tracks.map(({ id, props }, i) => [id, { number: FIRST_TRACK + i, name: asText(props.name) }]),
  )
  let pointee = 1
  const shared: SetInWriting = {
    tree,
    options,
    mark: placesIn(tree),
    trackInFile: (id) => inFile.get(id),
    nextPointee: () => pointee++,
    viewData: (data) => pythonJson(options.older ? {} : data),
  }
  const live = new XmlElement('LiveSet').put({
    NextPointeeId: 0,
    OverwriteProtectionNumber: protectionNumber(options.minor),
    LomId: 0,
    LomIdView: 0,
  })
  live.make('Tracks').kids = tracks.map((track) => new TrackWriter(shared, track).write())
  live.kids.push(new TrackWriter(shared, tree.get('master')!).write())
  const sendsPre = live.make('SendsPre')
  for (const { props } of list('returns')) {
    sendsPre.list(new XmlElement('SendPreBool', { Value: props.pre === true }))
  }
  const scenes = live.make('Scenes')
  for (const scene of list('scenes')) scenes.list(sceneElement(scene))
  const locators = live.make('Locators/Locators')
  for (const { props } of sorted(tree.children('song', 'locator'), 'time')) {
    writeFields(locators.list(new XmlElement('Locator').put({ LomId: 0 })), LOCATOR, props)
  }
  const grooves = live.make('GroovePool/Grooves')
  for (const groove of groovePool(tree)) grooves.list(grooveElement(groove))
  writeFields(live, SONG, song.props)
  live.under('NoteAlgorithms').forEach((tool, i) => (tool.attributes.Id = String(i)))
  const unseen = pick(song.props, UNSEEN)
  writeUnseen(live, { type: 'song', props: unseen }, startProps('song'), shared.mark)
  const { room, point } = record
  return live.put({
    NextPointeeId: pointee,
    'GroovePool/DefaultGrooveId': grooveNumber(tree, song.props.defaultGrooveId),
    // The session that the Set belongs to, and the point it was saved at.
    ViewData: shared.viewData({
      ...(room !== undefined && { kestrin: pythonJson({ room, server }) }),
      ...(point !== undefined && { 'kestrin.point': point }),
    }),
  })
}

/** The text of the Set's file, were it to lie at `path`. */
export const printSet = (set: OpenSet, path: string, options: SaveOptions): string =>
  printDocument(setElement(set, options), path, options)

export const packSet = (set: OpenSet, path: string, options: SaveOptions): Buffer =>
  gzipSync(printSet(set, path, options), { level: 3 })
