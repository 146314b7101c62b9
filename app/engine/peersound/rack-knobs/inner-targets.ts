// What is drawn for a rack, as movements of the knobs of the plug-ins inside it, or as the reason why a
// render can't follow it.
import { chainTarget, nestedTarget } from '@vantoro/core'
import type { InnerTargets, KnobHit } from '../../render/index.ts'
import type { MacroMapping, MacroRange, RackKnob } from './rack-knobs.ts'

const MACROS = 16
export const SELECTOR = 'Chain Selector'

/** One plug-in inside a rack. */
export interface InnerPlace {
  deviceId: string
  name: string
  /** The rack on the track. */
  rackId: string
  path: string
  sig: string
  knobs?: readonly RackKnob[] | undefined
  power?: number | undefined
  /** The mappings of the racks between, by path; absent when the preset wasn't read. */
  racks?: ReadonlyMap<string, readonly MacroMapping[]> | undefined
  /** By a knob's place from 1 on, as this computer's Live says. */
  steps?: Readonly<Record<string, number>> | undefined
  /** It is an instrument that is fed notes, and their route selects chains by ranges. */
  notes?: boolean
  selects?: boolean
  rackNames?: readonly string[] | undefined
}

type Move = Omit<Exclude<KnobHit, { why: string }>, 'deviceId'>
/** A text is a reason. */
type Hit = Move | string
type Range = readonly [number, number]

function rackPlace(
  place: number,
  names: readonly string[] = [],
): { switch: true } | { selector: true } | { macro: number } | undefined {
  if (place === 0) return { switch: true }
  const isNamed = place < names.length
  if (isNamed ? names[place] === SELECTOR : place === MACROS + 1) return { selector: true }
  const macro = isNamed
    ? names.slice(1, place).filter((name) => name !== SELECTOR).length
    : place - 1
  return macro >= 0 && macro < MACROS ? { macro } : undefined
}

/** The paths of the racks between the outer rack and a device, from the outside in. */
function racksAround(path: string): string[] {
  const parts = path.split('.')
  return Array.from({ length: parts.length / 2 - 1 }, (_, i) => parts.slice(0, 2 * i + 2).join('.'))
}

const isKnown = ({ min, max }: MacroRange): boolean => Number.isFinite(min + max)

const through = ({ min, max }: MacroRange, [a, b]: Range): Range => [
  min + ((max - min) * a) / 127,
  min + ((max - min) * b) / 127,
]

const noKnobs = (name: string): string => `the rack's file does not say which knobs ${name} shows`

function stepsOf({ steps, name }: InnerPlace, knobPlace: number): number | string {
  if (!steps) {
    return `this computer's Live has not said which knobs of ${name} take steps (or has not loaded the rack as the session has it yet)`
  }
  const count = steps[knobPlace] ?? 0
  return count >= 1 ? Math.round(count) : 0
}

function macroHits(place: InnerPlace, rackPath: string, index: number): Hit[] {
  const { name, knobs, racks, power } = place
  if (!knobs) return [noKnobs(name)]
  let reached = new Map<number, Range>([[index, [0, 127]]])
  for (const path of racksAround(place.path)) {
    if (rackPath && !path.startsWith(`${rackPath}.`)) continue
    if (!racks) {
      return [
        `a macro of a rack around the one ${name} stands in is drawn, and the rack's file does not say which macros it moves`,
      ]
    }
    const moved = (racks.get(path) ?? []).filter(({ outer }) => reached.has(outer))
    if (!moved.every(isKnown)) {
      return [
        `the rack's file does not say how far a drawn macro moves a macro of a rack ${name} is in`,
      ]
    }
    reached = new Map(moved.map((one) => [one.index, through(one, reached.get(one.outer)!)]))
  }
  if (power !== undefined && reached.has(power))
    return [`a macro that switches ${name} on and off is drawn`]
  return knobs.flatMap(({ id, type, macro }, i): Hit[] => {
    const range = macro && reached.get(macro.index)
    if (!range) return []
    if (!isKnown(macro))
      return [`the rack's file does not say how far a drawn macro moves a knob of ${name}`]
    const steps = stepsOf(place, i + 1)
    if (typeof steps === 'string') return [steps]
    if (steps > 0 || type !== 'f')
      return [`a macro that moves a knob of ${name} that takes steps is drawn`]
    return [{ id, kind: 'f', max: 1, from: through(macro, range) }]
  })
}

function rackHits(place: InnerPlace, rackPath: string, at: number): Hit[] {
  const found = rackPlace(at, rackPath ? undefined : place.rackNames)
  if (!found)
    return [`a knob of the rack ${place.name} is inside of that this app can't place is drawn`]
  if ('macro' in found) return macroHits(place, rackPath, found.macro)
  // Notes that select by the outer rack's ranges follow the selector themselves.
  const isLost = 'selector' in found && place.notes && !(place.selects && !rackPath)
  return isLost ? ["a chain selector on the notes' way to it is drawn"] : []
}

function ownKnobHit(place: InnerPlace, at: number, powerCurves: boolean): Hit {
  const { name, knobs } = place
  if (at === 0)
    return powerCurves ? { id: 0, kind: 'b', max: 1, on: true } : `${name}'s Device On is automated`
  if (!knobs) return noKnobs(name)
  const knob = knobs[at - 1]
  if (!knob) return `what is drawn for ${name} names a knob the rack's file does not list`
  if (knob.macro) return `a knob of ${name} that a macro moves is drawn as well`
  const steps = stepsOf(place, at)
  if (typeof steps === 'string') return steps
  if (steps > 0) return { id: knob.id, kind: steps > 1 ? 'e' : 'b', max: steps }
  if (knob.type === 'e')
    return `a knob of ${name} that takes steps is drawn, and Live does not step through it`
  return { id: knob.id, kind: knob.type, max: 1 }
}

function hitsOf(place: InnerPlace, target: string, powerCurves: boolean): Hit[] {
  const rest = target.slice(place.rackId.length + 1)
  if (/^\d+$/.test(rest)) return rackHits(place, '', Number(rest))
  if (chainTarget(target)) return []
  const parts = nestedTarget(target)?.key.split(':')
  if (!parts)
    return [`something drawn for the rack ${place.name} is inside of is nothing this app can place`]
  const [, sig, path = ''] = parts
  const at = Number(parts.at(-1))
  if (sig !== place.sig) return ['what is drawn for the rack names it as it was made before']
  if (path === place.path) return [ownKnobHit(place, at, powerCurves)]
  return place.path.startsWith(`${path}.`) ? rackHits(place, path, at) : []
}

/** `powerCurves`: the render program can switch a plug-in along a curve. */
export const innerTargets = (
  places: readonly InnerPlace[],
  powerCurves: boolean,
): InnerTargets => ({
  of(target) {
    const inRack = places.filter(({ rackId }) => target.startsWith(`${rackId}:`))
    if (inRack.length === 0) return undefined
    return inRack.flatMap((place) =>
      hitsOf(place, target, powerCurves).map((hit) => ({
        deviceId: place.deviceId,
        ...(typeof hit === 'string' ? { why: hit } : hit),
      })),
    )
  },
})
