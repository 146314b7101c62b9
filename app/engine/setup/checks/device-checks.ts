// The checks of what the devices service syncs beyond racks and samplers.
import { hasFeature } from '../../live/index.ts'
import type { ScriptFeature, Welcome } from '../../live/index.ts'
import { liveMaxDevicesIn, productLabel } from '../editions.ts'
import { listed } from '../listed.ts'
import {
  deviceFlag,
  devicesReady,
  needsUpdate,
  ok,
  partOld,
  scriptOld,
  whenReady,
} from './feature-line.ts'
import type { Line } from './feature-line.ts'
import { OR_CANNOT, PART_OUTDATED } from './reporter.ts'

/**
 * Up to six names are listed one by one; from seven on, a general phrase with examples takes their
 * place.
 */
const MOST_NAMED_DEVICES = 6

/**
 * Blames the native part when the flag is off, so the caller must first have made sure that the
 * script offers the feature.
 */
const byFlag = (welcome: Welcome, flag: string, on: string, off: string): Line =>
  deviceFlag(welcome, flag) ? ok(on) : partOld(off)

/**
 * The feature is tested inside and not given to whenReady, because whenReady would keep silent
 * about a missing one, and here that deserves a warning of its own.
 */
export const checkTrackStructure = whenReady([], (welcome) => {
  const off = "Track groups, order and freezing don't sync"
  if (!hasFeature(welcome, 'track-structure')) return scriptOld(off)
  // Built with needsUpdate instead of partOld because OR_CANNOT has to follow PART_OUTDATED.
  // forHelper finds both by their words: it rewords the one and removes the other.
  return deviceFlag(welcome, 'tracks')
    ? ok('Track groups, order and freezing: synced')
    : needsUpdate(`${off}: ${PART_OUTDATED}${OR_CANNOT}`)
})

/**
 * Goes from the widest gap to the narrowest: no script support, no native support, VST2 alone,
 * then both formats. Each step returns, so a person reads about the first gap and not about those
 * behind it.
 */
export const checkPluginState = whenReady([], (welcome) => {
  if (!hasFeature(welcome, 'plugin-state')) {
    return scriptOld(
      "A plug-in's own sound (a synth's patch) doesn't sync, only the knobs Live lists",
    )
  }
  if (!deviceFlag(welcome, 'pstate')) return partOld("A plug-in's own sound doesn't sync")
  const synced = (formats: string): Line =>
    ok(`A ${formats} plug-in's whole sound (a synth's patch, its samples) is synced`)
  // Both the script and the native part must know VST3. With `pstate` true and `pstate3` absent,
  // the result is an ok line for VST2 and a warning for VST3.
  if (hasFeature(welcome, 'plugin-state-vst3') && deviceFlag(welcome, 'pstate3')) {
    return synced('VST2 or VST3')
  }
  return [
    synced('VST2'),
    needsUpdate("A VST3 plug-in's own sound doesn't sync: Vantoro in Live is older than this app"),
  ]
})

export const checkTexts = whenReady([], (welcome) => {
  const off = "Info texts and macro names don't sync"
  if (!hasFeature(welcome, 'texts')) return scriptOld(off)
  if (!deviceFlag(welcome, 'texts')) return partOld(off)
  const basic = "device's info text, a rack's macro names and a chain's info text"
  // Exactly false is a report that the further texts can't be synced, and gives a warning. An
  // absent `textsMore` falls through to the next line, which lists the basic texts as synced and
  // doesn't mention the others.
  if (welcome.devices?.textsMore === false) {
    return partOld(`A macro's info text and CC Control's names don't sync (a ${basic} do)`)
  }
  if (!deviceFlag(welcome, 'textsMore')) return ok(`A ${basic} are synced`)
  return ok(
    "A device's info text, a rack's macro names and their info texts, a chain's info text and CC Control's names are synced",
  )
})

/**
 * A script without 'device-tables' gets no line at all. The later features build on the earlier
 * ones: zones are looked at only when the waveforms work, and matrices only when the script offers
 * zones.
 */
export const checkTables = whenReady(['device-tables'], (welcome) => {
  if (!deviceFlag(welcome, 'tables')) return partOld("An Operator's user waveforms don't sync")
  const waveforms = ok("An Operator's user waveforms (the harmonics you draw) are synced")
  // A feature that the script doesn't offer ends the list without a warning. With 'sampler-zones'
  // but no 'device-matrices', two lines come back.
  if (!hasFeature(welcome, 'sampler-zones')) return waveforms
  const zones = byFlag(
    welcome,
    'zones',
    "A Sampler's zones (key and velocity ranges, root key, tuning, sample start and end, loops) are synced",
    "A Sampler's zones don't sync once it is made (its preset still has them)",
  )
  if (!hasFeature(welcome, 'device-matrices')) return [waveforms, zones]
  const matrices = byFlag(
    welcome,
    'matrices',
    "Wavetable's and Meld's modulation matrices (every amount of every target) are synced",
    "Wavetable's and Meld's modulation matrices don't sync",
  )
  return [waveforms, zones, matrices]
})

/**
 * The three flags are steps of one ability, tested in order: `mxrefs` for syncing at all,
 * `mxcreate` for devices not mapped here before, `mxrefs2` for references to other objects. The
 * first one that is off decides the line.
 */
export const checkMaxMaps = whenReady(['max-maps'], (welcome) => {
  const targets = "A Max device's Map targets (what an LFO's Map buttons point at)"
  if (!deviceFlag(welcome, 'mxrefs')) return partOld(`${targets} don't sync`)
  if (!deviceFlag(welcome, 'mxcreate')) {
    return partOld(
      "A Max device's Map targets sync only where it was mapped on this computer before",
    )
  }
  // A missing `mxrefs2` counts against the native part only if the script offers 'max-objects' and
  // the devices service is past starting. While it starts, `mxrefs` and `mxcreate` are enough for
  // an ok line.
  const expected = hasFeature(welcome, 'max-objects') && welcome.devices?.state !== 'starting'
  if (!expected || deviceFlag(welcome, 'mxrefs2')) return ok(`${targets} are synced`)
  return partOld(
    "A Max device's references to tracks, devices, chains and clips (not to knobs) aren't set on this computer, nor those past its 256th",
  )
})

export const checkMaxParams = whenReady(['max-params'], (welcome) => {
  const what =
    "A Max device's stored settings (an LFO's Amount, Polarity, Min, Max and mode of each Map)"
  return byFlag(welcome, 'mxparams', `${what} are synced`, `${what} don't sync`)
})

export const checkMacroVariations = whenReady(['macro-variations'], (welcome) => {
  const what = "A rack's macro variations (each one's name and macro values)"
  return byFlag(welcome, 'variations', `${what} are synced`, `${what} don't sync`)
})

function withoutMaxForLive({ edition }: Welcome): Line[] {
  // Only an exact false gives a line. An unknown edition, or one that doesn't say whether it has
  // Max for Live, must not be told that devices won't run.
  if (edition?.has.maxForLive !== false) return []
  // No list is treated like an empty one, and both end in the "none of" wording below.
  const names = liveMaxDevicesIn(edition) ?? []
  let runs = `Live's own ${listed(names)}`
  if (names.length === 0) runs = "none of Live's own Max for Live devices"
  if (names.length > MOST_NAMED_DEVICES) {
    runs =
      "all of Live's own Max for Live devices (the LFO, Shaper, Envelope Follower, the Drum Synths, Note Echo...)"
  }
  return [
    ok(
      `${productLabel(edition)} runs ${runs}; other Max for Live devices need Max for Live (Live Suite, or Standard with the add-on): the others' are made here all the same, and Live shows them without their patch (it may then open the Set in its demo mode until they're removed)`,
    ),
  ]
}

/** Of something that travels as a file of its own. */
function asFiles(
  welcome: Welcome,
  feature: ScriptFeature,
  flag: string,
  on: string,
  off: string,
): Line[] {
  // A script without the feature is reported whatever the devices service is doing. The flag
  // counts only once that service is ready, so while it starts there is no line instead of a false
  // warning.
  if (!hasFeature(welcome, feature)) return [scriptOld(off)]
  return devicesReady(welcome) ? [byFlag(welcome, flag, on, off)] : []
}

/**
 * Nothing is said without 'device-presets', as checkDevices already warns about that. The
 * edition's line comes before the one about files, and either may be absent.
 */
export const checkMaxFiles = whenReady(['device-presets'], (welcome) => [
  ...withoutMaxForLive(welcome),
  ...asFiles(
    welcome,
    'max-devices',
    'maxDevices',
    "Max for Live devices of your own and the others' travel as their files, and load here",
    "A Max for Live device of somebody's own (not one of Live's) isn't made in this Live",
  ),
])

export const checkGrooveFiles = whenReady(['groove-pool'], (welcome) =>
  asFiles(
    welcome,
    'groove-files',
    'grooveFiles',
    "Grooves of your own and the others' (made with Extract Groove, loaded from a groove file of one's own) travel as their files, with their timing, and load here",
    "A groove of somebody's own (made with Extract Groove, or loaded from a file of theirs) isn't loaded in this Live, and yours reach the others by their names only",
  ),
)

/**
 * One row of the table below, for a feature that needs no more than an on line and an off line.
 */
interface DeviceFeature {
  feature: ScriptFeature
  /**
   * Looked up in the welcome's `devices`, where only an exact true counts as on.
   */
  flag: string
  /** Another flag, without which nothing is said. */
  needs?: string
  on: string
  /**
   * Written without a full stop, because partOld adds a colon and the reason.
   */
  off: string
}

/**
 * The order of the rows is the order of the report. A feature may stand in several rows when
 * separate flags cover its parts, as 'note-expression' and 'scene-return-order' do.
 */
const DEVICE_FEATURES: readonly DeviceFeature[] = [
  {
    feature: 'take-lane-edits',
    flag: 'takeLanes',
    on: "A take lane deleted or moved on another computer is deleted or moved here, in Live's own undo step",
    off: "A take lane deleted or moved on another computer isn't deleted or moved here (it is renamed and muted instead)",
  },
  {
    feature: 'take-clip-delete',
    flag: 'takeClips',
    on: "A clip deleted from a take lane on another computer is deleted here, in Live's own undo step",
    off: "A clip deleted from a take lane on another computer isn't deleted here (it is muted and renamed instead)",
  },
  {
    feature: 'track-links',
    flag: 'links',
    on: "Linked tracks (Link Tracks, Unlink Tracks) made on another computer are linked and unlinked here, in Live's own undo steps",
    off: "Linked tracks made on another computer aren't linked here",
  },
  {
    feature: 'max-blobs',
    flag: 'blobs',
    on: "A Max for Live device's hidden data (a Shaper's shape, MPE Control's curves) travels with the device",
    off: "A Max for Live device's hidden data (a Shaper's shape, MPE Control's curves) doesn't travel with the device",
  },
  {
    feature: 'clip-onsets',
    flag: 'onsets',
    on: "An audio clip's own transients are synced",
    off: "An audio clip's own transients don't sync",
  },
  {
    feature: 'note-expression',
    flag: 'mpe',
    on: "A MIDI note's pitch bend, slide and pressure curves (MPE) are synced",
    off: "A MIDI note's pitch bend, slide and pressure curves (MPE) don't sync",
  },
  {
    feature: 'note-expression',
    flag: 'mpeTell',
    needs: 'mpe',
    on: "Live plays a clip with the expression Vantoro sets (the clip is told of it, as at the end of a person's edit)",
    off: "Live's own play of a clip doesn't have the expression Vantoro sets until the clip is edited in Live",
  },
  {
    feature: 'tuning-system',
    flag: 'tuning',
    on: "The Set's tuning system is loaded and taken away with Live's own routines when another computer does it",
    off: "The Set's tuning system isn't loaded or taken away when another computer does it",
  },
  {
    feature: 'scene-return-order',
    flag: 'sceneMoves',
    on: "A scene moved on another computer moves here, in Live's own undo step",
    off: "A scene moved on another computer isn't moved here",
  },
  {
    feature: 'scene-return-order',
    flag: 'returnMoves',
    on: "A return track moved on another computer moves here (its sends with it), in Live's own undo step",
    off: "A return track moved on another computer isn't moved here",
  },
]

/**
 * A row is dropped, not warned about, when the script doesn't offer its feature or the devices
 * service isn't ready. `needs` drops a row whose basis is off: without `mpe` there is one warning
 * about the curves and none about how Live plays them. With `mpe` on and `mpeTell` off, the first
 * row gives an ok line and the second a warning.
 */
export const checkDeviceFeatures = whenReady([], (welcome) =>
  DEVICE_FEATURES.filter(
    ({ feature, needs }) =>
      devicesReady(welcome) &&
      hasFeature(welcome, feature) &&
      (!needs || deviceFlag(welcome, needs)),
  ).map(({ flag, on, off }) => byFlag(welcome, flag, on, off)),
)
