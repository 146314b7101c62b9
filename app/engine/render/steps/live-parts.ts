// The parts of a captured sound's signature: the clip's own sound, and what drives each unit over it.
import { SONG_ID, envelopeBaseTarget, isPlainObject, lowerBound, nestedTarget } from '@vantoro/core'
import type { Doc, DocNode, Json, Point } from '@vantoro/core'
import { fileHash, textProp } from '../../context/index.ts'
import { fullDigest, quantize, shortDigest, sortedByFirst } from '../base/digests.ts'
import {
  arrangementStart,
  envelopesOf,
  pairsExcept,
  songProps,
  storedPoints,
  targetOf,
} from '../base/nodes.ts'
import type { KeyList } from '../base/nodes.ts'
import { numberOr } from '../base/numbers.ts'
import type { ChainUnit, OkLiveChain } from '../chains/types.ts'
import { isAtOrAfter, pathOfNestedKey } from '../chains/unit-keys.ts'
import { ringBeatsAt, signaturesUpTo } from '../curves/song-time.ts'
import type { SongTime, SongTiming } from '../curves/types.ts'
import type { ClipPlayback } from '../notes/types.ts'
import { tempoPart } from '../tempo/seconds.ts'
import { timingPart } from './render-steps.ts'

const LIVE_RENDER_VERSION = 2
const LIVE_EXPR_VERSION = 2

/** The keys that change nothing of what a clip plays, wherever it stands. */
// prettier-ignore
export const BUS_CLIP_NOT_SOUND: KeyList = {
  keys: [
    'name', 'color', 'info', 'scene', 'take', 'ram', 'file', 'copy', 'copySig',
    'launchMode', 'launchQuantization', 'legato', 'velocityAmount', 'bank', 'subBank', 'program',
  ],
  prefixes: ['fa.', '_', 'cap@', 'capSig@', 'pas@', 'render'],
}

export const isClipSound = (key: string): boolean =>
  key === 'file' ||
  (!BUS_CLIP_NOT_SOUND.keys.includes(key) &&
    !BUS_CLIP_NOT_SOUND.prefixes.some((start) => key.startsWith(start)))

const AUDIO_CLIP_NOT_SOUND: KeyList = {
  keys: [
    ...BUS_CLIP_NOT_SOUND.keys,
    'kind',
    'view',
    'start',
    'groove',
    'grooveId',
    'sigNum',
    'sigDen',
  ],
  prefixes: [...BUS_CLIP_NOT_SOUND.prefixes, 'scale.'],
}

const GROOVE_NOT_SOUND: KeyList = { keys: ['name', 'info'], prefixes: [] }

/** A track with its chain, in its song. */
export interface LiveSource {
  doc: Doc
  chain: OkLiveChain
  timing: SongTiming
  songTime: SongTime
}

export function tuningDigest(doc: Doc): string | null {
  const { tuning } = songProps(doc)
  return tuning == null ? null : fullDigest(tuning).slice(0, 16)
}

export const carriesExpression = (doc: Doc, clip: DocNode): boolean =>
  doc
    .children(clip.id, 'note')
    .some(({ props: { expr } }) => isPlainObject(expr) && Object.keys(expr).length > 0)

function songPart({ doc, chain, timing }: LiveSource): unknown[] {
  const isTuned = doc.get(chain.trackId)?.props.tuned !== false
  return [...timingPart(timing), isTuned ? tuningDigest(doc) : null]
}

/** One entry for an Arrangement clip in a song whose tempo or signature moves; else none. */
function movingPart(songTime: SongTime, clip: DocNode, playback: ClipPlayback): unknown[] {
  const { tempo, tempoMap, sigMap } = songTime
  const from = arrangementStart(clip)
  if (from === undefined || !(tempoMap || sigMap)) return []
  const span = Math.max(numberOr(clip.props.length, 0), playback.length) + ringBeatsAt(tempo)
  const tempos = tempoMap ? tempoPart(tempoMap, from, span) : null
  return [['moving', tempos, sigMap ? signaturesUpTo(sigMap, from + span) : null]]
}

function groovePart(doc: Doc, clip: DocNode): unknown[] | null {
  const name = textProp(clip, 'groove')
  if (!name) return null
  const named = doc.get(textProp(clip, 'grooveId') ?? '')
  const groove =
    named?.type === 'groove'
      ? named
      : doc.children(SONG_ID, 'groove').find(({ props }) => props.name === name)
  const amount = songProps(doc).groove ?? null
  return [name, groove ? pairsExcept(groove, GROOVE_NOT_SOUND) : null, amount]
}

export type NoteRow = [pitch: number, start: number, duration: number, ...rest: Json[]]

/** The clip's notes as they are stored, sorted. */
export const noteRows = (doc: Doc, clip: DocNode): NoteRow[] =>
  doc
    .children(clip.id, 'note')
    .map(({ props }): NoteRow => [
      numberOr(props.pitch, 0),
      numberOr(props.start, 0),
      numberOr(props.duration, 0),
      props.velocity ?? 100,
      props.mute === true,
      props.probability ?? 1,
      props.velDev ?? 0,
      props.expr ?? null,
    ])
    .sort((a, b) => a[1] - b[1] || a[0] - b[0] || a[2] - b[2])

/** Envelopes of one target stay in the order of their ids. */
export const envelopeRows = (
  doc: Doc,
  clip: DocNode,
  counts: (target: string) => boolean,
): unknown[] =>
  sortedByFirst(
    envelopesOf(doc, clip.id)
      .filter((envelope) => counts(targetOf(envelope)))
      .map((node) => [targetOf(node), storedPoints(node), node.props.loop ?? null] as const),
  )

export function liveClipPart(source: LiveSource, clip: DocNode, playback: ClipPlayback): string {
  const { doc, songTime } = source
  const { view, looping, loopStart, loopEnd, startMarker, endMarker, length, muted } = clip.props
  return fullDigest(
    quantize([
      ...movingPart(songTime, clip, playback),
      songPart(source),
      playback.mode,
      playback.length,
      [view, looping === true, loopStart, loopEnd, startMarker, endMarker, length],
      groovePart(doc, clip),
      noteRows(doc, clip),
      envelopeRows(doc, clip, (target) => target.startsWith('midi:')),
      ...(carriesExpression(doc, clip) ? [['expr', LIVE_EXPR_VERSION]] : []),
      ...(muted === true ? [['muted']] : []),
    ]),
  )
}

export function liveAudioClipPart(
  source: LiveSource,
  clip: DocNode,
  playback: ClipPlayback,
): string {
  const { doc, chain, songTime } = source
  // The mixer comes after the chain, and a unit's knobs count from that unit's step on.
  const later = ['mixer:', ...chain.units.map(({ deviceId }) => `${deviceId}:`)]
  return fullDigest(
    quantize([
      ...movingPart(songTime, clip, playback),
      'audio',
      songPart(source),
      playback.mode,
      playback.length,
      fileHash(clip.props.file),
      pairsExcept(clip, AUDIO_CLIP_NOT_SOUND),
      groovePart(doc, clip),
      envelopeRows(doc, clip, (target) => !later.some((start) => target.startsWith(start))),
    ]),
  )
}

/** The points from `from` up to `to`, with the last one before and the first one at or after them. */
const pointsOver = (points: Point[], from: number, to: number): Point[] =>
  points.slice(Math.max(0, lowerBound(points, from) - 1), lowerBound(points, to) + 1)

/** The device whose automation drives the unit. */
export const driverOf = (unit: ChainUnit): string => unit.inner?.rack ?? unit.deviceId

/** What arrives at a plug-in inside a rack isn't driven by that plug-in's knobs, nor by later ones. */
function drivenBy(unit: ChainUnit, target: string): boolean {
  if (!target.startsWith(`${driverOf(unit)}:`)) return false
  const { inner } = unit
  const nested = inner?.arrives && nestedTarget(envelopeBaseTarget(target))
  return !nested || !isAtOrAfter(pathOfNestedKey(nested.key), inner.path)
}

/** For each unit of the chain, the digest of the automation that drives it over the clip, or null. */
export function drivesParts(
  { doc, chain }: Pick<LiveSource, 'doc' | 'chain'>,
  clip: DocNode,
): (string | null)[] {
  const from = arrangementStart(clip)
  const over = (start: number, lane: DocNode): Point[] =>
    pointsOver(storedPoints(lane), start, start + numberOr(clip.props.length, 0))
  const laneRows =
    from === undefined
      ? []
      : doc
          .children(chain.trackId, 'lane')
          .map((lane) => [targetOf(lane), over(from, lane)] as const)
  sortedByFirst(laneRows)

  return chain.units.map((unit) => {
    const envelopes = envelopeRows(doc, clip, (target) => drivenBy(unit, target))
    const lanes = laneRows.filter(([target, points]) => points.length > 0 && drivenBy(unit, target))
    if (envelopes.length === 0 && lanes.length === 0) return null
    // The rack's preset says which of the plug-in's knobs its macros move.
    const { inner } = unit
    const preset = inner && !inner.arrives ? [fileHash(doc.get(inner.rack)?.props.preset)] : []
    return shortDigest(quantize([envelopes, lanes, ...preset]))
  })
}

/** Of the sound after unit `m`; -1 is the sound that enters the chain. */
export const liveStepSig = (
  { units }: Pick<OkLiveChain, 'units'>,
  m: number,
  clipPart: string,
  drivesPart: readonly (string | null)[],
): string =>
  shortDigest([
    'live',
    LIVE_RENDER_VERSION,
    units.slice(0, m + 1).map(({ key }) => key),
    drivesPart.slice(0, m + 1),
    clipPart,
  ])
