// What the script in this Live can do. An older script stays in a Live that wasn't restarted, so
// every use asks first: for the script's feature, and for the state and flags of the service behind.
import type { Discovery } from './discovery.ts'
import type { LiveEdition } from '../edition.ts'
import type { ScriptFeature } from './script-features.ts'
import type { LiveService, Welcome } from './welcome.ts'

type MaybeWelcome = Welcome | null | undefined
type Test = (welcome: MaybeWelcome) => boolean

export const hasFeature = (welcome: MaybeWelcome, feature: ScriptFeature): boolean =>
  welcome?.features.includes(feature) === true

const isUsable = (devices: LiveService | undefined): boolean =>
  devices?.state === 'ready' || devices?.state === 'starting'

const feature =
  (...names: ScriptFeature[]): Test =>
  (welcome) =>
    names.every((name) => hasFeature(welcome, name))

/** A flag counts only when it is exactly true. */
const devices =
  (...flags: string[]): Test =>
  (welcome) =>
    isUsable(welcome?.devices) && flags.every((flag) => welcome?.devices?.[flag] === true)

const automation =
  (flag: string): Test =>
  (welcome) =>
    welcome?.automation?.[flag] === true

const all =
  (...tests: Test[]): Test =>
  (welcome) =>
    tests.every((test) => test(welcome))

const playerFolder: Test = (welcome) => Boolean(welcome?.player?.folder)

export const liveAutomationReady = all(
  feature('automation'),
  (welcome) => welcome?.automation?.state === 'ready' && welcome.automation.write !== false,
)
export const liveClipEnvelopesReady = all(
  liveAutomationReady,
  feature('clip-envelopes'),
  automation('clips'),
)
export const liveEnvelopeLoopsReady = all(
  liveClipEnvelopesReady,
  feature('envelope-loops'),
  automation('loops'),
)
export const liveDevicesReady = all(feature('device-presets'), devices('export', 'import'))
export const liveTracksReady = all(feature('track-structure'), devices('tracks'))
export const liveTakeLanesReady = all(feature('take-lane-edits'), devices('takeLanes'))
export const liveNoteExpressionReady = all(feature('note-expression'), devices('mpe'))
export const liveNoteExpressionPlayed = all(liveNoteExpressionReady, devices('mpeTell'))
export const liveLinksReady = all(feature('track-links'), devices('links'))
export const liveOrderReady = (welcome: MaybeWelcome, kind: 'scene' | 'return'): boolean =>
  hasFeature(welcome, 'scene-return-order') &&
  devices(kind === 'scene' ? 'sceneMoves' : 'returnMoves')(welcome)
export const livePluginStateReady = all(feature('plugin-state'), devices('pstate'))
export const liveGrooveFilesReady = all(feature('groove-files'), devices('grooveFiles'))
export const liveGrooveIdsReady = feature('groove-files')
export const liveLoopsReady = all(feature('looper-loops'), devices('looper'))
export const liveBlobsReady = all(feature('max-blobs'), devices('blobs'))
export const liveCaptureReady = all(feature('helper-capture'), devices('capture'), playerFolder)
export const liveCaptureVst2Ready = all(liveCaptureReady, devices('captureVst2'))
export const liveRenderNowReady = all(feature('render-now'), liveCaptureReady)
export const livePlayerReady = all(
  feature('plugin-player'),
  (welcome) => welcome?.player?.installed === true,
  playerFolder,
)
export const livePlayerFxReady = all(livePlayerReady, (welcome) => welcome?.player?.fx === true)
export const livePlayerDryReady = all(
  feature('dry-tap'),
  (welcome) => welcome?.player?.tap === true,
  playerFolder,
)
export const livePluginListReady = devices('plugins')
export const livePluginSwitchesReady = devices('plugins', 'pluginsOpen')
export const liveMaxRacksReady = feature('max-racks')
export const liveMaxDevicesReady = feature('max-racks', 'max-devices')
export const liveRetypeReady = feature('track-retype')
export const livePluginLoadReady = feature('plugin-load')
export const liveMaxLoadReady = feature('max-load')
export const livePlayerAnywhereReady = feature('player-anywhere')
export const livePlayerFxRecordsReady = feature('fx-records')
export const livePlayerBusesReady = feature('player-buses')
export const liveCaptureBusesReady = feature('capture-buses')
export const livePlayerRacksReady = feature('player-racks')
export const liveShadowReady = feature('plugin-shadow')

export const liveEdition = (welcome: MaybeWelcome): LiveEdition | null => welcome?.edition ?? null

/** Whether an observer may connect beside the app. */
export const canObserve = (discovery: Discovery | null | undefined): boolean =>
  discovery?.features?.includes('observers') === true
