// The checks of the settings of clips, tracks and devices that the fades service reads and writes.
import { hasFeature } from '../../live/index.ts'
import type { ScriptFeature } from '../../live/index.ts'
import { ok, partOld, scriptOld, whenReady } from './feature-line.ts'
import type { FeatureCheck } from './feature-line.ts'

/**
 * What one settingCheck needs to choose between an ok line, an outdated native part and an
 * outdated script.
 */
interface Setting {
  feature: ScriptFeature
  /** Of the welcome itself. */
  flags: string[]
  on: string
  /**
   * Ends without a full stop, as does `lacking`: scriptOld and partOld add a colon and the reason.
   */
  off: string
  /** In place of `off`, when the script doesn't offer the feature. */
  lacking?: string
}

/**
 * Makes a check that is silent until the native part is ready and then gives exactly one line.
 * `lacking` falls back to `off` when a setting has no separate wording.
 */
const settingCheck = ({ feature, flags, on, off, lacking = off }: Setting): FeatureCheck =>
  whenReady([], (welcome) => {
    // Tested before the flags, so that a script without the feature is named as the cause, and not
    // the native part.
    if (!hasFeature(welcome, feature)) return scriptOld(lacking)
    // Each flag must be exactly true: `noteTools: 1` gives the warning. An empty list would pass
    // as synced, so a setting needs at least one flag.
    return flags.every((flag) => welcome[flag] === true) ? ok(on) : partOld(off)
  })

/**
 * Has its own `lacking`, which explains the settings in brackets; the shorter `off` is for an
 * outdated native part.
 */
export const checkClipSettings = settingCheck({
  feature: 'clip-settings',
  flags: ['clipSettings'],
  on: "Audio clips' Sample-box settings (Preserve, grain size, HiQ...) are synced",
  off: "Audio clips' Sample-box settings don't sync",
  lacking: "Audio clips' Sample-box settings (Preserve, grain size, HiQ...) don't sync",
})

/**
 * Two flags stand behind one line. With `objectSettings` true and `returnSettings` absent, the
 * whole line turns into the warning, although part of it may work.
 */
export const checkObjectSettings = settingCheck({
  feature: 'object-settings',
  flags: ['objectSettings', 'returnSettings'],
  on: "Track delays, return tracks' Pre/Post and sends to each other, follow actions and MIDI clips' Program Change are synced",
  off: "Track delays, return tracks' Pre/Post, follow actions and MIDI clips' Program Change don't sync",
})

export const checkNoteTools = settingCheck({
  feature: 'note-tools',
  flags: ['noteTools'],
  on: "The MIDI Transformation and Generator tools' settings (Arpeggiate, Strum, Rhythm, Seed...) are synced",
  off: "The MIDI Transformation and Generator tools' settings don't sync",
})

/**
 * Says what the person will notice, not what is synced, because an unanswered question in Live is
 * the effect here.
 */
export const checkWarpQuestion = settingCheck({
  feature: 'warp-answer',
  flags: ['warpQuestion'],
  on: "A clip's Warp that somebody else switches on doesn't make Live ask you about its timing",
  off: "When somebody else switches a clip's Warp on, Live asks you about its timing too",
})

/**
 * The ok line keeps its limit to grooves in this Set's pool; the files of grooves are the matter
 * of checkGrooveFiles.
 */
export const checkClipGroove = settingCheck({
  feature: 'clip-groove',
  flags: ['clipGroove'],
  on: "A clip's groove (the Groove chooser) is synced, for the grooves this Set's Groove Pool has",
  off: "A clip's groove doesn't follow from other computers",
})

export const checkGrooveDefault = settingCheck({
  feature: 'groove-default',
  flags: ['grooveDefault'],
  on: "The Groove Pool's default groove (the groove a new clip gets) is synced, for the grooves this Set's Groove Pool has",
  off: "The Groove Pool's default groove doesn't follow from other computers",
})

/**
 * This and the next check are separate because each has its own feature and flag: one is about
 * inserted devices, the other about created tracks. Either can warn while the other is fine.
 */
export const checkSelectionQuiet = settingCheck({
  feature: 'keep-view-quiet',
  flags: ['selectionQuiet'],
  on: "A device somebody else inserts doesn't take your selected track or your bottom panel",
  off: 'A device somebody else inserts can take your selected track for a moment (and let go of a knob you are dragging)',
})

export const checkSelectionKept = settingCheck({
  feature: 'keep-view-track',
  flags: ['selectionKept'],
  on: "A track somebody else creates doesn't take your selected track",
  off: 'A track somebody else creates can take your selected track for a moment (and let go of a knob you are dragging)',
})

export const checkClipEdges = settingCheck({
  feature: 'clip-edges',
  flags: ['clipEdges'],
  on: 'A clip made longer, shorter or trimmed on another computer follows here (crossfades too)',
  off: 'A clip that is made longer or shorter on another computer (a crossfade is one) is not made so here',
})

/**
 * Written out instead of using settingCheck, because a second feature builds on the first and may
 * add a second line.
 */
export const checkDeviceSettings = whenReady([], (welcome) => {
  const off = "An Auto Shift's notes don't sync"
  if (!hasFeature(welcome, 'auto-shift')) return scriptOld(off)
  // Returns before `deviceClasses` is looked at, so without the notes nothing is said about the
  // devices' own switches.
  if (welcome.deviceSettings !== true) return partOld(off)
  const notes = ok("An Auto Shift's notes (the grid of notes it corrects to) are synced")
  // A script that doesn't offer 'device-members' gets no warning about it, just the line on the
  // notes.
  if (!hasFeature(welcome, 'device-members')) return notes
  // With `deviceSettings` true and `deviceClasses` absent, the result is an ok line for the notes
  // and a warning for the switches.
  return [
    notes,
    welcome.deviceClasses === true
      ? ok(
          'The own switches of a Compressor, a Drift, an Impulse, a rack and every other device (their display, graph, HQ and macro options) are synced',
        )
      : partOld(
          "Some devices' own switches don't sync (the newest: a Max for Live device's MPE switches, a Drum Rack pad's Audio To, a rack's macro colors, a Simpler's RAM mode, a Drum Rack pad's sends switched on or off, a plug-in's MPE mode, where a Gate's, a Glue Compressor's, an Auto Filter's or a plug-in's side chain listens)",
        ),
  ]
})
