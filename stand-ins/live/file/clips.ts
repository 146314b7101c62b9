// Clips with their notes or their sample, as they stand in Sets and in files of their own. Their
// envelopes and their groove mean something in a Set only, and are the Set's to write and to read.
import { existsSync } from 'node:fs'
import { isPlainObject, type Json, type Point } from '@vantoro/core'
import { startProps } from '../set/keys.ts'
import type { Inside, Lane, LiveObject, Props } from '../set/objects.ts'
import { asText } from '../set/objects.ts'
import type { Tree } from '../set/tree.ts'
import { curveAttributes, curveOf, withFirstEvent } from './envelopes.ts'
import { readFields, writeFields } from './fields.ts'
import { referTo } from './file-refs.ts'
import { readHidden, writeHidden } from './hidden-setting.ts'
import { groovePool, sorted } from './ids.ts'
import { AUDIO_CLIP, FORMER, MIDI_CLIP } from './members.ts'
import { floatText } from './parameters.ts'
import { XmlElement } from './xml.ts'

export const isClip = ({ tag }: XmlElement): boolean => tag === 'MidiClip' || tag === 'AudioClip'

const STRAIGHT = [0.5, 0.5, 0.5, 0.5]
const FADE_SIDES = { in: 'In', out: 'Out' }

/** A groove's `Id` in the pool, or -1. */
export const grooveNumber = (tree: Tree, id: Json | undefined): number =>
  groovePool(tree).findIndex((groove) => groove.id === id)

/** All envelopes of a clip, whichever part of Live reaches them. */
export function clipEnvelopes(tree: Tree, clip: string): Lane[] {
  const objects = tree.children(clip, 'envelope').map(({ props, inside }): Lane => ({
    parent: clip,
    target: asText(props.target),
    kind: 'float',
    clip: true,
    points: withFirstEvent(props.points as Point[]),
    loop: inside?.envelopeLoop ?? null,
  }))
  return [...objects, ...tree.lanesOf(clip)]
}

export function clipElement(tree: Tree, clip: LiveObject, minor: number): XmlElement {
  const { props } = clip
  const midi = props.kind === 'midi'
  const number = (key: string): number => Number(props[key] ?? 0)
  // While its loop is off, a clip's ends stand where the loop's would, and the loop is hidden.
  const [from, to] = props.looping ? ['loopStart', 'loopEnd'] : ['startMarker', 'endMarker']
  const start = number(props.view === 'session' ? from : 'start')
  const element = new XmlElement(midi ? 'MidiClip' : 'AudioClip', { Time: number('start') })
  element.put({ LomId: 0, LomIdView: 0, CurrentStart: start, CurrentEnd: start + number('length') })
  element.make('Loop').put({
    LoopStart: number(from),
    LoopEnd: number(to),
    StartRelative: number('startMarker') - number(from),
    LoopOn: true,
    OutMarker: number('endMarker'),
    HiddenLoopStart: number('loopStart'),
    HiddenLoopEnd: number('loopEnd'),
  })
  writeFields(element, midi ? MIDI_CLIP : AUDIO_CLIP, props)
  element.make('Envelopes/Envelopes')
  element.put({
    'TimeSignature/TimeSignatures/RemoteableTimeSignature/Time': 0,
    'FollowAction/FollowChanceB': 100 - number('fa.chance'),
    'GrooveSettings/GrooveId': props.grooveId ? grooveNumber(tree, props.grooveId) : -1,
    TakeId: 0,
  })
  if (midi) writeNotes(element.make('Notes'), tree.children(clip.id, 'note'), minor)
  else writeAudio(element, clip)
  writeHidden(element, clip.inside)
  return element
}

function writeNotes(element: XmlElement, notes: readonly LiveObject[], minor: number): void {
  const keyTracks = element.make('KeyTracks')
  const expressions = element.make('PerNoteEventStore/EventLists')
  const keys = Map.groupBy(sorted(notes, 'start'), ({ props }) => props.pitch as number)
  let id = 1
  for (const [pitch, ofKey] of [...keys].toSorted(([a], [b]) => a - b)) {
    const key = keyTracks.list(new XmlElement('KeyTrack'))
    const events = key.make('Notes')
    for (const { props } of ofKey) {
      const float = (name: string): number => floatText(props[name] as number)
      // From 12.2 on Live leaves out what is as usual.
      const all = minor < 2
      events.append('MidiNoteEvent', {
        Time: props.start as number,
        Duration: props.duration as number,
        Velocity: float('velocity'),
        ...((all || props.velDev !== 0) && { VelocityDeviation: float('velDev') }),
        OffVelocity: float('relVel'),
        ...((all || props.probability !== 1) && { Probability: float('probability') }),
        ...((all || props.mute === true) && { IsEnabled: !props.mute }),
        NoteId: id,
      })
      writeExpression(expressions, id++, props.expr)
    }
    key.put({ MidiKey: pitch })
  }
  element.put({ 'NoteIdGenerator/NextId': id })
}

function writeExpression(lists: XmlElement, note: number, expr: Json | undefined): void {
  if (!isPlainObject(expr)) return
  for (const controller of Object.keys(expr).toSorted()) {
    const list = lists.list(new XmlElement('PerNoteEventList', { NoteId: note, CC: controller }))
    for (const [offset, value, ...curve] of expr[controller] as number[][]) {
      const bent = curve.some((handle) => handle !== 0.5)
      const event = { TimeOffset: offset!, Value: value!, ...(bent && curveAttributes(curve)) }
      list.make('Events').append('PerNoteEvent', event)
    }
  }
}

function writeAudio(element: XmlElement, { props, inside }: LiveObject): void {
  const sample = inside?.saved?.clone() ?? new XmlElement('SampleRef')
  referTo(sample, asText(props._path) || (inside?.lost ?? ''))
  element.kids.push(sample)

  const onsets = element.make('Onsets/UserOnsets')
  for (const [time, energy, volatile] of (props.onsets ?? []) as number[][]) {
    onsets.append('OnsetEvent', { Time: time!, Energy: energy!, IsVolatile: volatile === 1 })
  }
  element.put({ 'Onsets/HasUserOnsets': Array.isArray(props.onsets) })

  const fades = (props.fades ?? {}) as Props
  element.make('Fades').put({
    ClipFadesAreInitialized: true,
    CrossfadeInState: fades.xfadeIn ? 1 : 0,
  })
  for (const [key, side] of Object.entries(FADE_SIDES)) {
    const [skew = 0, slope = 0] = (fades[`${key}Curve`] ?? []) as number[]
    element.make('Fades').put({
      [`Fade${side}Length`]: Number(fades[key] ?? 0),
      [`Fade${side}CurveSkew`]: skew,
      [`Fade${side}CurveSlope`]: slope,
      [`IsDefaultFade${side}`]: fades[key] === undefined,
    })
  }

  const markers = element.make('WarpMarkers')
  for (const [beat, second] of (props.warps ?? []) as number[][]) {
    markers.list(new XmlElement('WarpMarker', { SecTime: second!, BeatTime: beat! }))
  }
}

export interface ReadClip {
  props: Props
  notes: Props[]
  inside?: Inside
}

/** `place` says where in a Set the clip lies. */
export function readClipElement(element: XmlElement, place: Props): ReadClip {
  const midi = element.tag === 'MidiClip'
  const given = { kind: midi ? 'midi' : 'audio', ...place }
  const loop = (name: string): number => element.numberAt(`Loop/${name}`)
  const looping = element.valueAt('Loop/LoopOn') === 'true'
  const props: Props = {
    ...startProps('clip', given),
    ...given,
    ...readFields(element, FORMER.clip, 'clip', given),
    ...readFields(element, midi ? MIDI_CLIP : AUDIO_CLIP, 'clip', given),
    length: element.numberAt('CurrentEnd') - element.numberAt('CurrentStart'),
    loopStart: loop(looping ? 'LoopStart' : 'HiddenLoopStart'),
    loopEnd: loop(looping ? 'LoopEnd' : 'HiddenLoopEnd'),
    startMarker: loop('LoopStart') + (looping ? loop('StartRelative') : 0),
    endMarker: loop(looping ? 'OutMarker' : 'LoopEnd'),
  }
  const hidden = readHidden(element)
  if (midi) return { props, notes: readNotes(element), ...(hidden && { inside: hidden }) }

  const saved = element.at('SampleRef')
  const path = saved?.valueAt('FileRef/Path') ?? ''
  const lost = !existsSync(path)
  const inside = saved && lost ? { lost: path, saved, ...hidden } : hidden
  return {
    props: { ...props, ...readAudio(element), _path: lost ? '' : path },
    notes: [],
    ...(inside && { inside }),
  }
}

function readNotes(clip: XmlElement): Props[] {
  const expressions = new Map<string | undefined, Props>()
  for (const list of clip.under('Notes/PerNoteEventStore/EventLists')) {
    const { NoteId, CC = '' } = list.attributes
    const events = list.under('Events').map((event) => {
      const { TimeOffset, Value } = event.attributes
      const curve = curveOf(event)
      return [Number(TimeOffset), Number(Value), ...(curve.length > 0 ? curve : STRAIGHT)]
    })
    if (events.length > 0) expressions.set(NoteId, { ...expressions.get(NoteId), [CC]: events })
  }
  return clip.under('Notes/KeyTracks').flatMap((key) =>
    key.under('Notes').map(({ attributes }) => {
      const float = (name: string, usual: number): number =>
        Math.fround(Number(attributes[name] ?? usual))
      return {
        pitch: key.numberAt('MidiKey'),
        start: Number(attributes.Time),
        duration: Number(attributes.Duration),
        velocity: float('Velocity', 100),
        mute: attributes.IsEnabled === 'false',
        probability: float('Probability', 1),
        velDev: float('VelocityDeviation', 0),
        relVel: float('OffVelocity', 64),
        expr: expressions.get(attributes.NoteId) ?? null,
      }
    }),
  )
}

function readAudio(clip: XmlElement): Props {
  const fades: Props = clip.numberAt('Fades/CrossfadeInState') === 0 ? {} : { xfadeIn: true }
  for (const [key, side] of Object.entries(FADE_SIDES)) {
    if (clip.valueAt(`Fades/IsDefaultFade${side}`) !== 'false') continue
    fades[key] = clip.numberAt(`Fades/Fade${side}Length`)
    const curve = ['Skew', 'Slope'].map((part) => clip.numberAt(`Fades/Fade${side}Curve${part}`))
    if (curve.some((part) => part !== 0)) fades[`${key}Curve`] = curve
  }
  const onsets = clip
    .under('Onsets/UserOnsets')
    .map(({ attributes: { Time, Energy, IsVolatile } }) => [
      Number(Time),
      Number(Energy),
      IsVolatile === 'true' ? 1 : 0,
    ])
  return {
    fades: Object.keys(fades).length > 0 ? fades : null,
    onsets: clip.valueAt('Onsets/HasUserOnsets') === 'true' ? onsets : null,
    warps: clip
      .under('WarpMarkers')
      .map(({ attributes }) => [Number(attributes.BeatTime), Number(attributes.SecTime)]),
  }
}
