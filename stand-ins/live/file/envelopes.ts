// Automation in files: an envelope names what it moves by the `Id` of a target element in its track.
import { MODULATION_SUFFIX, type Point } from '@vantoro/core'
import { FIRST_POINT_TIME, type Lane } from '../set/objects.ts'
import { numberOf } from './parameters.ts'
import { XmlElement } from './xml.ts'

const EVENTS = { float: 'FloatEvent', bool: 'BoolEvent', enum: 'EnumEvent' } as const
const CURVE = ['CurveControl1X', 'CurveControl1Y', 'CurveControl2X', 'CurveControl2Y']
const LOOP =
  'LoopStart LoopEnd StartRelative StartAbsolute LoopOn OutMarker HiddenLoopStart HiddenLoopEnd'.split(
    ' ',
  )

/** The elements of one track that envelopes can point at, under the script's names for them. */
export class Targets {
  readonly elements = new Map<string, XmlElement>()
  private readonly named = new Set<XmlElement>()

  /** The first name of an element holds. */
  add(target: string, element: XmlElement | undefined): void {
    if (!element || this.named.has(element)) return
    this.named.add(element)
    this.elements.set(target, element)
  }

  addParameter(target: string, parameter: XmlElement | undefined): void {
    this.add(target, parameter?.at('AutomationTarget'))
    this.add(target + MODULATION_SUFFIX, parameter?.at('ModulationTarget'))
  }

  byId(): Map<string | undefined, string> {
    return new Map([...this.elements].map(([target, { attributes }]) => [attributes.Id, target]))
  }
}

export const curveAttributes = (curve: readonly number[]): Record<string, number> =>
  Object.fromEntries(curve.map((value, i) => [CURVE[i], value]))

export const curveOf = ({ attributes }: XmlElement): number[] =>
  attributes.CurveControl1X === undefined ? [] : CURVE.map((name) => Number(attributes[name]))

/** The list of events of an envelope, or of clips in the Arrangement. */
export function eventList(automation: XmlElement): XmlElement {
  const events = automation.make('Events')
  automation.put({ 'AutomationTransformViewState/IsTransformPending': false })
  automation.make('AutomationTransformViewState/TimeAndValueTransforms')
  return events
}

export function envelopeElement({ kind, points, loop, clip }: Lane, pointee: string): XmlElement {
  const envelope = new XmlElement(clip ? 'ClipEnvelope' : 'AutomationEnvelope')
  envelope.put({ 'EnvelopeTarget/PointeeId': pointee })
  const events = eventList(envelope.make('Automation'))
  for (const [time, value, ...curve] of points) {
    const event = { Time: time!, Value: kind === 'bool' ? value! >= 0.5 : value! }
    events.list(new XmlElement(EVENTS[kind], { ...event, ...curveAttributes(curve) }))
  }
  if (clip) envelope.make('LoopSlot/Value')
  loop?.forEach((value, i) => {
    const name = LOOP[i]!
    envelope.make('LoopSlot/Value/Loop[0]').put({ [name]: name === 'LoopOn' ? value !== 0 : value })
  })
  return envelope
}

export function readEnvelope(envelope: XmlElement): Pick<Lane, 'kind' | 'points' | 'loop'> {
  const events = envelope.under('Automation/Events')
  const loop = envelope.at('LoopSlot/Value/Loop')
  const tag = events[0]?.tag
  return {
    kind: tag === EVENTS.bool ? 'bool' : tag === EVENTS.enum ? 'enum' : 'float',
    points: events.map((event): Point => {
      const { Time, Value } = event.attributes
      return [Number(Time), numberOf(Value), ...curveOf(event)]
    }),
    loop: loop ? LOOP.map((name) => numberOf(loop.valueAt(name))) : null,
  }
}

/** Live's own interface shows an envelope without its first event, which only repeats the next one. */
export const withFirstEvent = (points: Point[]): Point[] =>
  points[0] && points[0][0]! > FIRST_POINT_TIME
    ? [[FIRST_POINT_TIME, points[0][1]!], ...points]
    : points

export const withoutFirstEvent = (points: Point[]): Point[] =>
  points[0]?.[0] === FIRST_POINT_TIME && points[0][1] === points[1]?.[1] ? points.slice(1) : points
