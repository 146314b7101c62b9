// Everything that the script's welcome tells of what works in this Live, in the order it is reported.
import type { Welcome } from '../../live/index.ts'
import { KINDS, NAMES, kindLabel } from '../editions.ts'
import { HELPER_FEATURES, HELPER_LIVES } from '../native-helper.ts'
import * as devices from './device-checks.ts'
import type { FeatureCheck } from './feature-line.ts'
import {
  HELPER_SERVICES,
  RESTART_FIX,
  forHelper,
  helperHasService,
  servicesOf,
  systemName,
  updateFix,
} from './reporter.ts'
import type { CheckReporter, HelperService, Native } from './reporter.ts'
import { checkAutomation, checkDevices, checkUndoKeys } from './service-checks.ts'
import * as settings from './setting-checks.ts'

/**
 * The subject of most of checkNative's lines, so that they name the same things in the same words.
 */
const DRAWN = 'Outlines, name tags and clip fades'

/** A family is left out when the helper lacks its service. */
const FAMILIES: readonly { service?: HelperService; checks: FeatureCheck[] }[] = [
  { checks: [checkAutomation] },
  {
    service: 'devices',
    checks: [
      checkDevices,
      devices.checkTrackStructure,
      devices.checkPluginState,
      devices.checkTexts,
      devices.checkTables,
      devices.checkMaxMaps,
      devices.checkMaxParams,
      devices.checkMaxFiles,
      devices.checkMacroVariations,
      devices.checkGrooveFiles,
      devices.checkDeviceFeatures,
    ],
  },
  {
    service: 'fades',
    checks: [
      settings.checkClipSettings,
      settings.checkObjectSettings,
      settings.checkNoteTools,
      settings.checkDeviceSettings,
      settings.checkWarpQuestion,
      settings.checkClipGroove,
      settings.checkGrooveDefault,
      settings.checkSelectionQuiet,
      settings.checkSelectionKept,
      settings.checkClipEdges,
    ],
  },
  { service: 'undo', checks: [checkUndoKeys] },
]

/** `fixInstall`: how the person installs the script. */
export function checkWelcome(reporter: CheckReporter, welcome: Welcome, fixInstall: string): void {
  const { native } = welcome
  // This and checkEdition get the plain reporter, as their texts already fit the system. Only the
  // lines of the families go through the rewording one.
  checkNative(reporter, native, fixInstall)
  checkEdition(reporter, welcome)
  const rewriting = forHelper(reporter, native)
  const fixes = { update: updateFix(fixInstall), restart: RESTART_FIX }
  // The automation family has no service and so isn't filtered, even for a helper that lacks
  // automation; its line is reworded instead. A helper without a list keeps every family. The
  // order of FAMILIES becomes the order of the report, and flatMap evens out a check's single
  // line, list or undefined.
  const lines = FAMILIES.filter(({ service }) => !service || helperHasService(native, service))
    .flatMap(({ checks }) => checks)
    .flatMap((check) => check(welcome) ?? [])
  // A line carries the name of its fix, and the words are filled in here: with 'Install it',
  // 'update' becomes "Install it, then restart Live". Lines from `limited` have none, and the
  // rewording reporter may still drop one.
  for (const { status, text, fix } of lines) {
    if (status === 'ok') rewriting.ok(text)
    else rewriting.warn(text, ...(fix ? [fixes[fix]] : []))
  }
}

/**
 * Reports on the native part as a whole, with the advice that suits its state. A welcome without
 * `native` means the script itself is too old to have one.
 */
function checkNative(reporter: CheckReporter, native: Native, fixInstall: string): void {
  if (!native) {
    return reporter.warn(
      "Vantoro in Live can't show outlines, name tags and clip fades (it is out of date).",
      updateFix(fixInstall),
    )
  }
  const off = (why: string, fix: string): void => reporter.warn(`${DRAWN} are off: ${why}`, fix)
  // Switched off and starting are ok lines, because nothing is wrong then. A state that isn't
  // listed ends in the default, with a restart as its advice.
  switch (native.state) {
    case 'ready':
      return checkReadyHelper(reporter, native)
    case 'off':
      return reporter.ok(`${DRAWN} are switched off`)
    case 'starting':
      return reporter.ok(`${DRAWN}: starting`)
    case 'missing':
      return off("a file of Vantoro's is missing in Live", updateFix(fixInstall))
    case 'load-failed':
      return off(
        "Windows wouldn't load part of Vantoro in Live",
        'Smart App Control or a company policy may be blocking it: restarting Live, or reinstalling Vantoro, may help',
      )
    // The second argument is shown as the fix, though it lists what is off and which Live versions
    // work fully, as no step by the person would help.
    case 'unsupported-live':
      return off(
        "Vantoro doesn't know this build of Live yet",
        `Everything else syncs; these are off on this computer: ${HELPER_FEATURES.join('; ')}. ` +
          `Vantoro works fully with Live ${HELPER_LIVES.join(', ')}`,
      )
    case 'unsupported-os':
      return reporter.warn(
        `${DRAWN} aren't available here: Vantoro has them in Live on Windows only for now`,
      )
    default:
      return off("Vantoro doesn't run fully in Live", RESTART_FIX)
  }
}

function checkReadyHelper(reporter: CheckReporter, native: NonNullable<Native>): void {
  // Any detail ends the check here, so neither the "on" line nor the list of services follows.
  if (native.detail) {
    return reporter.warn(
      'Outlines and name tags may be missing: something else in Live is in the way',
    )
  }
  const services = servicesOf(native)
  // A helper that doesn't list its services is taken to have them all, so there is nothing to name
  // as missing.
  if (!services) return reporter.ok(`${DRAWN}: on`)
  const system = systemName(native.platform)
  // A service without a text as its name is left out of this line, but its id still counts below,
  // so it isn't reported as missing.
  const names = services.map(({ name }) => name).filter((name) => typeof name === 'string')
  reporter.ok(`Vantoro in Live runs on ${system}: ${names.join(', ') || 'no service is ready yet'}`)
  // Compared by id, not by name, since the helper may use other names than HELPER_SERVICES. Ids 1
  // and 2 leave the names of 3, 4 and 5.
  const missing = Object.values(HELPER_SERVICES)
    .filter((service) => !services.some(({ id }) => id === service.id))
    .map(({ name }) => name)
  if (missing.length === 0) return
  reporter.warn(`Not on ${system} yet (Vantoro gets them there one by one): ${missing.join('; ')}`)
}

function checkEdition(reporter: CheckReporter, { edition }: Welcome): void {
  if (!edition) return
  const { product, source, demoSet } = edition
  // Stays undefined unless the helper is the source; each branch below then puts in its own words
  // about the program's name.
  const license = source === 'helper' ? 'the license, as Vantoro reads it in Live' : undefined
  if (product) {
    const kind = kindLabel(KINDS[product])
    reporter.ok(`Live's edition: ${NAMES[product]} (${license ?? "as the program's name says"})`)
    reporter.ok(
      `It joins sessions started from ${kind} (and the sessions it starts are for ${kind} users)`,
    )
  } else {
    const why = license ?? "the program's name doesn't say it"
    reporter.ok(`Live's edition isn't known (${why}): it can join any session`)
  }
  // Stands after both branches, so the warning also comes when the product is unknown; the text
  // then says just "Live", without an edition.
  if (demoSet !== true) return
  reporter.warn(
    `Live opened this Set in its demo mode: it has something Live${product ? ` ${NAMES[product]}` : ''} doesn't allow, and Live won't save it or export from it`,
    'Create a new Live Set (File › New Live Set) to save and export again',
  )
}
