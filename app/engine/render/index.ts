// What a plug-in hears, worked out from the document alone, and the program that renders it.
export { quantize, shortDigest } from './base/digests.ts'
export { arrangementStart, deviceOwners, envelopesOf, isTake } from './base/nodes.ts'
export { EPS, numberOr, round6 } from './base/numbers.ts'
export { innerSoundsOf, innerUnitsOf, liveChainOf, pluginRenderable } from './chains/live-chain.ts'
export {
  MAX_CHAIN,
  PLUGIN_CLASS,
  SOON_MAX_MS,
  busKindOf,
  chainKey,
  chainOf,
  formatOf,
  isPluginDevice,
  pluginOf,
  soonBy,
  standInOf,
} from './chains/render-chain.ts'
export type {
  BusKind,
  ChainPlugin,
  ChainUnit,
  InnerSound,
  LiveChain,
  OkLiveChain,
  PluginFormat,
  RenderChain,
} from './chains/types.ts'
export { innerPowerKey, ownParts, unitKey } from './chains/unit-keys.ts'
export {
  innerHere,
  innerNameHere,
  innerOf,
  noticeNode,
  playerPlace,
  sessionNames,
  unitPath,
  unitPluginOf,
  unitTrackOf,
} from './chains/units.ts'
export {
  GROOVE_WHY,
  LIVE_ONLY_PLUGINS,
  clipHasGroove,
  firstInexact,
  inexactWords,
  liveOnlyWhy,
  midiFromOther,
  midiSourceOf,
  powerDrawn,
} from './curves/inexact.ts'
export { configureOf, knobValue, parameterOf, placedOf, placedValue } from './curves/knob-places.ts'
export { LIVE_FIRST_POINT, curvePoints, unrollEnvelope, valueAt } from './curves/points.ts'
export { masterLane, songTimeOf, timingOf } from './curves/song-time.ts'
export type {
  ControllerCurve,
  CurvePoint,
  EffectExact,
  InexactReason,
  InnerTargets,
  KnobCurve,
  KnobHit,
  KnobPlace,
  SongTime,
  SongTiming,
} from './curves/types.ts'
export { drawn, midiEffectsWay, playbackThrough } from './effects/effects-way.ts'
export { noteWay, routeSelects } from './effects/route.ts'
export { RenderModel } from './model/render-model.ts'
export { inRoundsOrder, liveOrder } from './notes/live-order.ts'
export { ownPasses, passesOf } from './notes/passes.ts'
export { MAX_NOTES, audioPlaybackOf, playbackOf } from './notes/playback.ts'
export * from './notes/reasons.ts'
export { LIVE_RELEASE, settled } from './notes/settle.ts'
export { steadyTime } from './notes/stages.ts'
export type {
  ClipPlayback,
  ExactNote,
  LiveScale,
  NoteRoute,
  NoteStage,
  Pass,
  PlayedNote,
  StageRun,
  WayTime,
} from './notes/types.ts'
export {
  AUTO_MIN_CHANGE,
  AUTO_STEP,
  BELOW_NORMAL,
  CAP_WORDS,
  CTL_STEP,
  LACKING,
  NO_PROGRAM,
  POLICY_HEAD,
  PluginCatalog,
  RENDER_PIECES,
  RENDER_RATE,
  RenderProgram,
  SANDBOX_FAILED,
  WHOLE_JOB,
  WINDOWS_CAPS,
  WarmHost,
  WarmRenders,
  authorHasNone,
  compareChecked,
  compareContent,
  comparedTitle,
  conclusive,
  contentOf,
  defaultPluginDirs,
  defaultWarmMemory,
  exactJobText,
  filesOfShared,
  jobClipIds,
  jobText,
  jobValue,
  lastPartOf,
  libraryFingerprint,
  libraryLetters,
  lowerSlashPath,
  moduleStamp,
  neededFiles,
  needsNothing,
  normName,
  parentOf,
  parseCaps,
  parseContentManifest,
  parseOutput,
  parseScan,
  relUnder,
  renderTool,
  scrub,
  sharedManifest,
  summaryOf,
  windowText,
} from './program/index.ts'
export type {
  AccessEntry,
  AuthorFiles,
  ClipOutcome,
  ContentArgs,
  ContentLibrary,
  ContentManifest,
  ContentResult,
  ContentRunResult,
  ContentStatus,
  ContentSummary,
  ContentVerdict,
  FoundPlugin,
  FrameHead,
  JobClipExact,
  JobPlugin,
  KnownLibrary,
  LibraryEntry,
  PluginCatalogOptions,
  RenderClip,
  RenderJob,
  RenderResult,
  ScanResult,
  SessionState,
  SoundSummary,
  SummaryLibrary,
  WantedPlugin,
  WarmAudio,
  WarmExit,
  WarmFrame,
  WarmMidiEvent,
  WarmPicture,
  WarmRendersOptions,
  WarmRequest,
  WarmSettings,
} from './program/index.ts'
export { BUS_LOOKBACK_BEATS, BUS_PASSAGE_BEATS, busFeedTracks } from './steps/bus-feed.ts'
export { passageSig, passageSigs, stepOf } from './steps/capture-steps.ts'
export {
  CAP_FILE,
  CAP_SIG,
  STEP_FILE,
  STEP_SIG,
  captureKeys,
  capturePool,
  keptCapture,
  orphanStepProps,
  renderPool,
  renderPropsOf,
  stepKeys,
  stepOfKey,
  withTempo,
} from './steps/clip-keys.ts'
export { exactNotes } from './steps/exact-notes.ts'
export {
  carriesExpression,
  driverOf,
  isClipSound,
  liveStepSig,
  pointsOver,
} from './steps/live-parts.ts'
export { clipSignature, playbackDigest } from './steps/render-steps.ts'
export { lackingRuns, planSteps, stepsToMake } from './steps/step-plan.ts'
export type {
  BusFeed,
  CaptureStep,
  ClipExact,
  ClipRenders,
  LiveClipRenders,
  LiveRenders,
  RenderStep,
  StepMaker,
  StepPlan,
  TrackRenders,
} from './steps/types.ts'
export { secondsOver, secondsTo, tempoPart, wayTimeOf } from './tempo/seconds.ts'
export {
  LIVE_BLOCK,
  LIVE_HOLD_BLOCKS,
  LIVE_TEMPO_GRID,
  RATE,
  RENDER_MAXTAIL,
  SongPlan,
} from './tempo/song-plan.ts'
export type { TempoBlock } from './tempo/types.ts'
