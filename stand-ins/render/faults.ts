// What plug-ins do wrong, on demand.
import { pause } from '@vantoro/core'
import type { System } from './system.ts'

type Misdeed =
  /** The process dies. */
  | 'crash'
  /** Nothing happens any more, and the watchdog is stuck as well. */
  | 'hang'
  /** The watchdog ends the process. */
  | 'stall'
  | 'flood'
  /** Prints without ending its line: the next result is glued to it, the next frame follows garbage. */
  | 'glue'
  /** The clip or the load fails with an error. */
  | 'fail'
  /** Dies with half of the WAV file written. */
  | 'halfFile'
  | 'refuseState'
  /** Is still loading when a content check gives up. */
  | 'neverSettles'

/** "cold" and "warm" are a job's clips, "open" is the opening of a warm instance. */
export type Occasion = 'cold' | 'warm' | 'open' | 'content' | 'scan'

/** Without an occasion it happens in every job, cold or warm; a state is refused everywhere. */
export type Fault = Misdeed | `${Occasion}:${Misdeed}`

const HANG_MS = 3_600_000
const MEBIBYTE = 2 ** 20

/** Ends the process. */
export class Fatal extends Error {
  readonly event: 'crashed' | 'hung'

  constructor(event: 'crashed' | 'hung') {
    super(event === 'crashed' ? 'access violation' : 'no answer')
    this.event = event
  }
}

export function happens(faults: readonly string[], misdeed: Misdeed, occasion: Occasion): boolean {
  const usual =
    ['cold', 'warm'].includes(occasion) || misdeed === 'refuseState' || misdeed === 'neverSettles'
  return faults.includes(`${occasion}:${misdeed}`) || (usual && faults.includes(misdeed))
}

export async function misbehave(
  system: System,
  faults: readonly string[],
  occasion: Occasion,
  watchdogSeconds = 60,
): Promise<void> {
  const does = (misdeed: Misdeed): boolean => happens(faults, misdeed, occasion)
  if (does('flood')) {
    const noise = Buffer.alloc(MEBIBYTE, 'voice stolen; ')
    for (let left = system.settings.floodMb ?? 4; left > 0; left--) await system.print(noise)
  }
  if (does('glue')) await system.print('loading wavetable')
  if (does('crash')) throw new Fatal('crashed')
  if (does('hang') || does('stall')) {
    await pause(system.clock, does('hang') ? HANG_MS : watchdogSeconds * 1000)
    throw new Fatal('hung')
  }
  if (does('fail')) throw new Error('the plug-in reported an error')
}
