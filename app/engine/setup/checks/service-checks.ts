// The checks of the script's services that report a state of their own.
import { hasFeature } from '../../live/index.ts'
import type { Welcome } from '../../live/index.ts'
import {
  limited,
  nativeReady,
  needsRestart,
  needsUpdate,
  ok,
  partOld,
  scriptOld,
  whenReady,
} from './feature-line.ts'
import type { FeatureCheck, Line } from './feature-line.ts'
import { NO_DEVICES, PART_OUTDATED } from './reporter.ts'

const LOST = 'Vantoro in Live stopped answering'
const NOT_FULLY = "Vantoro doesn't run fully in Live"

/**
 * Not wrapped in whenReady, because the service has a state of its own that is worth reporting
 * even when the native part is off.
 */
export const checkAutomation: FeatureCheck = (welcome) => {
  const { automation } = welcome
  // With no state to go by, the script is called out of date only if the native part is ready.
  // Otherwise nothing is said here, since checkNative already reports on that part.
  if (!automation || !hasFeature(welcome, 'automation')) {
    const line = scriptOld('Arrangement automation syncs only when the Set is saved')
    return nativeReady(welcome) ? line : undefined
  }
  const onlySaved = (why: string): string =>
    `Arrangement automation: ${why}, so it syncs only when the Set is saved`
  const saved = (why: string): Line =>
    ok(`Arrangement automation: syncs when the Set is saved (${why})`)
  // The states differ in what helps: an update for 'outdated', a restart for 'lost', and nothing
  // the person can do for 'unsupported'. An unknown state lands in the default and still gets a
  // line.
  switch (automation.state) {
    case 'ready':
      // Only an exact false means read-only; a service that doesn't report `write` is taken to be
      // able to write.
      return automation.write === false
        ? limited(onlySaved('Vantoro in Live can read the lanes but not change them'))
        : automationInRealTime(welcome)
    case 'starting':
      return ok(
        'Arrangement automation: Vantoro is starting in Live (until then, it syncs when the Set is saved)',
      )
    case 'outdated':
      return needsUpdate(onlySaved(PART_OUTDATED))
    case 'lost':
      return needsRestart(onlySaved(LOST))
    case 'unsupported':
      return saved("Vantoro doesn't do it on this system yet")
    default:
      return saved(NOT_FULLY)
  }
}

function automationInRealTime(welcome: Welcome): Line[] {
  const { clips, loops, remove } = welcome.automation ?? {}
  // Loops are mentioned only inside the words about clips' envelopes. If `clips` isn't true,
  // `loops` changes nothing; if both are true and both features offered, the line says "and clips'
  // envelopes (with their loops)".
  const withLoops = loops === true && hasFeature(welcome, 'envelope-loops')
  const more =
    clips === true && hasFeature(welcome, 'clip-envelopes')
      ? ` and clips' envelopes${withLoops ? ' (with their loops)' : ''}`
      : ''
  const synced = ok(`Arrangement automation${more}: synced in real time`)
  if (!hasFeature(welcome, 'lane-remove')) return [synced]
  const lane = 'An Arrangement automation lane deleted on another computer is'
  return [
    synced,
    remove === true
      ? ok(`${lane} taken away here too, in Live's own undo step`)
      : partOld(`${lane} only cleared to its first point here`),
  ]
}

/**
 * Works like checkAutomation: a reported state gets its line without a ready native part, and a
 * missing one is blamed on the script only when that part is ready.
 */
export const checkDevices: FeatureCheck = (welcome) => {
  const { devices } = welcome
  const arriveEmpty = 'Racks and samplers reach the others empty, without what is inside them'
  if (!devices || !hasFeature(welcome, 'device-presets')) {
    return nativeReady(welcome) ? scriptOld(arriveEmpty) : undefined
  }
  const empty = (why: string): string =>
    `Racks and samplers: ${why}, so they reach the others empty`
  switch (devices.state) {
    case 'ready':
      // One direction that fails is enough, as a device must be both saved and loaded to arrive
      // whole. Absent values count as able. NO_DEVICES is also a phrase that forHelper rewords.
      return devices.export === false || devices.import === false
        ? limited(empty(NO_DEVICES))
        : ok('Racks and samplers: shared with what is inside them')
    case 'starting':
      return ok('Racks and samplers: Vantoro is starting in Live')
    case 'outdated':
      return needsUpdate(empty(PART_OUTDATED))
    case 'lost':
      return needsRestart(empty(LOST))
    case 'unsupported':
      return limited(`${arriveEmpty}: Vantoro doesn't save and load devices on this system yet`)
    default:
      return ok(`Racks and samplers: reach the others empty (${NOT_FULLY})`)
  }
}

/**
 * Unlike the two checks above, this one is silent until the native part is ready, even if
 * `undoKeys` has a state.
 */
export const checkUndoKeys = whenReady([], (welcome) => {
  const cannot = "Ctrl+Z in Live can't be made to take back only your own changes"
  if (!welcome.undoKeys || !hasFeature(welcome, 'undo-keys')) return scriptOld(cannot)
  switch (welcome.undoKeys.state) {
    case 'outdated':
      return partOld(cannot)
    case 'lost':
      return needsRestart(`Ctrl+Z in Live: ${LOST}, so Ctrl+Z is Live's own`)
    case 'unsupported':
      return limited("Ctrl+Z in Live stays Live's own: Vantoro can't do this on this system yet")
    case 'ready':
      return ok('Ctrl+Z in Live takes back only your own changes')
    default:
      return ok(
        "Ctrl+Z in Live: Vantoro can take it over; it does while a session runs, unless you turn that off (the session window's Playback section)",
      )
  }
})
