// A Set file's envelopes as lanes, and lanes written back into its text. Only the envelope list of a
// track that changed is replaced: every other byte stays as Live wrote it.
import { pointListsEqual } from '@vantoro/core'
import type { Point } from '@vantoro/core'
import { fmtNumber } from '../../live/index.ts'
import { replaceSpans } from '../presets/index.ts'
import type { SpanEdit } from '../presets/index.ts'
import { KEPT_LANES, withDefaultPoint } from './automation-io.ts'
import type { DesiredLanes, LaneKind, LaneRecord } from './automation-io.ts'
import type { EventType, ParsedEnvelope, ParsedSet, ParsedTrack } from './parse-als.ts'
import { owners, targetString } from './set-mapping.ts'
import type { SetMapping } from './set-mapping.ts'

type Curve = Pick<LaneRecord, 'kind' | 'points'>
type Block = [pointee: number, curve: Curve]

const KIND_OF: Record<EventType, LaneKind> = {
  FloatEvent: 'float',
  BoolEvent: 'bool',
  EnumEvent: 'enum',
}
const TYPE_OF: Record<LaneKind, EventType> = {
  float: 'FloatEvent',
  bool: 'BoolEvent',
  enum: 'EnumEvent',
}
const VALUE_TEXT: Record<LaneKind, (value: number) => string> = {
  float: fmtNumber,
  bool: (value) => String(value >= 0.5),
  enum: (value) => fmtNumber(Math.round(value)),
}
const CURVE_ATTRIBUTES = ['CurveControl1X', 'CurveControl1Y', 'CurveControl2X', 'CurveControl2Y']

export function toPoints({ events }: ParsedEnvelope): Point[] {
  const points = events.map(({ time, value, curve = [] }) => [time, value, ...curve])
  return points.sort((a, b) => a[0]! - b[0]!)
}

const curveOf = (envelope: ParsedEnvelope): Curve => ({
  kind: KIND_OF[envelope.events[0]?.type ?? 'FloatEvent'],
  points: toPoints(envelope),
})

/** A track's envelopes: those that the document can name, and the others. */
function sortEnvelopes(
  track: ParsedTrack,
  parent: string,
  map: SetMapping,
): { lanes: LaneRecord[]; foreign: ParsedEnvelope[] } {
  const lanes: LaneRecord[] = []
  const foreign: ParsedEnvelope[] = []
  for (const envelope of track.envelopes) {
    const pointee = track.targets.get(envelope.pointeeId)
    const target = pointee ? targetString(pointee, parent, map) : null
    if (target === null) foreign.push(envelope)
    else if (envelope.events.length > 0) lanes.push({ parent, target, ...curveOf(envelope) })
  }
  return { lanes, foreign }
}

export const extractLanes = (set: ParsedSet, map: SetMapping): LaneRecord[] =>
  owners(set, map).flatMap(([track, owner]) => sortEnvelopes(track, owner, map).lanes)

function eventXml(kind: LaneKind, id: number, point: Point, indent: string): string {
  const curve =
    kind === 'float' && point.length === 6
      ? CURVE_ATTRIBUTES.map((name, i) => ` ${name}="${fmtNumber(point[i + 2]!)}"`).join('')
      : ''
  const [time, value] = [fmtNumber(point[0]!), VALUE_TEXT[kind](point[1]!)]
  return `${indent}<${TYPE_OF[kind]} Id="${id}" Time="${time}" Value="${value}"${curve} />`
}

function envelopeXml(index: number, pointee: number, lane: Curve, base: string): string {
  const tabs = (count: number): string => base + '\t'.repeat(count)
  return [
    `${tabs(1)}<AutomationEnvelope Id="${index}">`,
    `${tabs(2)}<EnvelopeTarget>`,
    `${tabs(3)}<PointeeId Value="${pointee}" />`,
    `${tabs(2)}</EnvelopeTarget>`,
    `${tabs(2)}<Automation>`,
    `${tabs(3)}<Events>`,
    ...lane.points.map((point, i) => eventXml(lane.kind, i, point, tabs(4))),
    `${tabs(3)}</Events>`,
    `${tabs(3)}<AutomationTransformViewState>`,
    `${tabs(4)}<IsTransformPending Value="false" />`,
    `${tabs(4)}<TimeAndValueTransforms />`,
    `${tabs(3)}</AutomationTransformViewState>`,
    `${tabs(2)}</Automation>`,
    `${tabs(1)}</AutomationEnvelope>`,
  ].join('\r\n')
}

export interface PatchedSet {
  xml: string
  changedTracks: number
  /** Wanted lanes whose target the file lacks. */
  unresolved: LaneRecord[]
}

export function patchLanes(
  text: string,
  set: ParsedSet,
  map: SetMapping,
  desired: DesiredLanes,
): PatchedSet {
  const lineBreak = text.includes('\r\n') ? '\r\n' : '\n'
  const unresolved: LaneRecord[] = []
  const edits: SpanEdit[] = []
  for (const [track, owner] of owners(set, map)) {
    if (!track.envelopesRange) continue
    const blocks = newBlocks(track, owner, map, desired.get(owner) ?? [], unresolved)
    if (!blocks) continue
    const { start, end, indent } = track.envelopesRange
    edits.push({ start, end, text: listXml(blocks, indent).replaceAll('\r\n', lineBreak) })
  }
  const xml = replaceSpans(
    text,
    edits.sort((a, b) => a.start - b.start),
  )
  return { xml, changedTracks: edits.length, unresolved }
}

/** The track's new envelopes, or null when it has the wanted ones already. */
function newBlocks(
  track: ParsedTrack,
  owner: string,
  map: SetMapping,
  lanes: LaneRecord[],
  unresolved: LaneRecord[],
): Block[] | null {
  const pointees = new Map<string | null, number>()
  for (const [pointee, target] of track.targets) {
    pointees.set(targetString(target, owner, map), pointee)
  }
  const wanted = new Map<string, Curve>()
  for (const lane of lanes) {
    if (!pointees.has(lane.target)) unresolved.push(lane)
    else if (lane.points.length > 0) wanted.set(lane.target, lane)
  }
  const present = sortEnvelopes(track, owner, map)
  const current = new Map(present.lanes.map((lane) => [lane.target, lane]))
  for (const target of KEPT_LANES) {
    const lane = current.get(target)
    if (!lane) continue
    const points = wanted.get(target)?.points ?? lane.points.slice(0, 1)
    wanted.set(target, { kind: lane.kind, points: withDefaultPoint(points, lane.points) })
  }
  const isPresent = ([target, { points }]: [string, Curve]): boolean =>
    pointListsEqual(points, current.get(target)?.points ?? [])
  if (wanted.size === current.size && [...wanted].every(isPresent)) return null
  return [
    ...present.foreign.map((envelope): Block => [envelope.pointeeId, curveOf(envelope)]),
    ...[...wanted.keys()]
      .sort()
      .map((target): Block => [pointees.get(target)!, wanted.get(target)!]),
  ]
}

function listXml(blocks: Block[], indent: string): string {
  if (blocks.length === 0) return '<Envelopes />'
  const envelopes = blocks.map(([pointee, curve], i) => envelopeXml(i, pointee, curve, indent))
  return ['<Envelopes>', ...envelopes, `${indent}</Envelopes>`].join('\r\n')
}
