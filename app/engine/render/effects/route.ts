// The notes that reach a plug-in inside a rack, from the route that the Remote Script reports for it:
// words separated by "/", the outermost level first.
import { isFiniteNumber } from '@vantoro/core'
import { FX_EPS } from '../base/numbers.ts'
import { wayEnd, wayNotes, wayStart } from '../notes/run.ts'
import { stageForPass, stageThrough, steadyTime } from '../notes/stages.ts'
import type { NoteRoute, PlayedNote, StageRun } from '../notes/types.ts'
import { FADED_ZONE, partInZone, rulesOfWord, zoneOf } from './route-words.ts'
import type { RouteRule, Zone } from './route-words.ts'

/** The chain's zone of the Chain Selector, at the end of the first word. */
const SELECT_ZONE = new RegExp(`^([^/]*)@s(${FADED_ZONE})(?=/|$)`)

export const routeSelects = (route: string | null | undefined): boolean =>
  SELECT_ZONE.test(route ?? '')

/** Undefined when any word of the route isn't understood. */
export function noteWay(route: string | null | undefined): NoteRoute | undefined {
  if (!route) return undefined
  const zoneText = SELECT_ZONE.exec(route)?.[2]
  const zone = zoneText === undefined ? undefined : zoneOf(zoneText.split(/\D/).map(Number))
  if (zoneText !== undefined && !zone) return undefined
  const rules: RouteRule[] = []
  for (const word of route.replace(SELECT_ZONE, '$1').split('/')) {
    const own = rulesOfWord(word)
    if (!own) return undefined
    rules.push(...own)
  }

  return (given, selector, chokes, time = steadyTime(120), inOrder = false) => {
    let notes = zone ? selector && selected(given, zone, selector) : [...given]
    let run: StageRun | undefined
    let ordered = inOrder
    for (const [k, rule] of rules.entries()) {
      if (!notes) return undefined
      if (typeof rule === 'function') {
        const whole: PlayedNote[] | undefined = run ? wayNotes(run, false) : notes
        notes = whole && rule(whole, chokes)
        run = undefined
      } else if (rule) {
        if (!run && !notes.every(isWhole)) return undefined
        const stage = stageForPass(rule, time)
        run = stage && stageThrough(run ?? wayStart(notes, ordered), stage, k, time)
        if (!run) return undefined
        ordered = run.ordered
      }
    }
    return run ? wayEnd(run) : notes
  }
}

const isWhole = ({ start, duration }: PlayedNote): boolean => Number.isFinite(start) && duration > 0

/** Fades of the Chain Selector aren't followed, nor is a value on the edge between two zones. */
function selected(
  notes: readonly PlayedNote[],
  zone: Zone,
  selector: (note: PlayedNote) => unknown,
): PlayedNote[] | undefined {
  const kept: PlayedNote[] = []
  for (const note of notes) {
    const value = selector(note)
    if (!isFiniteNumber(value)) return undefined
    const part = partInZone(Math.floor(value + FX_EPS), zone)
    if ((part > 0 && part < 1) || part !== partInZone(Math.ceil(value - FX_EPS), zone)) {
      return undefined
    }
    if (part === 1) kept.push(note)
  }
  return kept
}
