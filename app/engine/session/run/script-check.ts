// What doesn't sync while Live still runs an older version of the script.
import { hasFeature } from '../../live/index.ts'
import type { ScriptFeature, Welcome } from '../../live/index.ts'
import { nativeReady } from '../../setup/index.ts'

const WITHOUT: [
  feature: ScriptFeature,
  sentence: string,
  onlyWhen?: (welcome: Welcome) => boolean,
][] = [
  ['warps', "audio clips' warp markers and RAM mode don't sync"],
  ['keep-view', "a collaborator's changes can move your selected track and the bottom bar"],
  ['flash', "collaborators' changes aren't outlined in your Live's window"],
  ['presence', "the tracks collaborators are on aren't marked in your Live's window"],
  ['fades', "audio clips' fades don't sync"],
  ['rack-knobs', "the knobs of the devices inside a rack's chains don't sync"],
  ['clip-settings', "audio clips' Sample-box settings (Preserve, grain size, HiQ...) don't sync"],
  [
    'prefs',
    "the settings of the app that change how Live's window shows the others don't reach it",
  ],
  ['transport', "the playhead's position can't be shared (the loop can)"],
  ['locators', "locators (markers in the Arrangement) don't sync"],
  ['playback-sync', "starting, stopping and recording can't be shared"],
  ['launch-sync', "launching clips and scenes can't be shared"],
  ['track-structure', "groups, the order of tracks and freezing don't sync"],
  ['device-samples', "a Simpler's sample doesn't sync"],
  [
    'edition-counts',
    'a track or a scene past what your edition of Live holds is asked of Live, which then opens its window (a track) or deletes empty scenes (a scene)',
    ({ edition }) => typeof edition?.limits?.tracks === 'number',
  ],
  ['automation', 'arrangement automation syncs only when the Set is saved', nativeReady],
  [
    'device-presets',
    'racks and samplers reach the others empty, without what is inside them',
    nativeReady,
  ],
  [
    'plugin-state',
    "a plug-in's own sound (a synth's patch) doesn't sync, only the knobs Live lists",
    nativeReady,
  ],
  [
    'plugin-state-vst3',
    "a VST3 plug-in's own sound doesn't sync",
    (welcome) => nativeReady(welcome) && hasFeature(welcome, 'plugin-state'),
  ],
]

/** Null for a script that has every feature. */
export function outdatedScriptMessage(welcome: Welcome): string | null {
  const sentences = WITHOUT.filter(
    ([feature, , onlyWhen]) => !hasFeature(welcome, feature) && (onlyWhen?.(welcome) ?? true),
  ).map(([, sentence]) => sentence)
  if (sentences.length === 0) return null
  return `Live still runs the previous version of Vantoro: restart Live to finish updating it (until then, ${sentences.join('; ')})`
}
