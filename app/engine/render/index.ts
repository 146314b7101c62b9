// What a plug-in hears, worked out from the document alone, and the program that renders it.
export { shortDigest } from './base/digests.ts'
export { arrangementStart, deviceOwners, envelopesOf, isTake } from './base/nodes.ts'
export { EPS, numberOr, round6 } from './base/numbers.ts'
export { innerSoundsOf, liveChainOf, pluginRenderable } from './chains/live-chain.ts'
export {
  PLUGIN_CLASS,
  SOON_MAX_MS,
  busKindOf,
  chainOf,
  formatOf,
  isPluginDevice,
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
export { innerPowerKey } from './chains/unit-keys.ts'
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
  midiFromOther,
} from './curves/inexact.ts'
export { curvePoints, valueAt } from './curves/points.ts'
export { songTimeOf, timingOf } from './curves/song-time.ts'
export type { CurvePoint, EffectExact, InnerTargets, KnobCurve, KnobHit } from './curves/types.ts'
export { midiEffectsWay } from './effects/effects-way.ts'
export { noteWay, routeSelects } from './effects/route.ts'
export { RenderModel } from './model/render-model.ts'
export { inRoundsOrder, liveOrder } from './notes/live-order.ts'
export { passesOf } from './notes/passes.ts'
export * from './notes/reasons.ts'
export { LIVE_RELEASE, settled } from './notes/settle.ts'
export type { ClipPlayback, ExactNote, NoteRoute } from './notes/types.ts'
export {
  BELOW_NORMAL,
  LACKING,
  NO_PROGRAM,
  POLICY_HEAD,
  PluginCatalog,
  RENDER_PIECES,
  RENDER_RATE,
  RenderProgram,
  SANDBOX_FAILED,
  WHOLE_JOB,
  WarmHost,
  WarmRenders,
  authorHasNone,
  compareContent,
  comparedTitle,
  conclusive,
  contentOf,
  defaultPluginDirs,
  filesOfShared,
  jobText,
  lastPartOf,
  libraryFingerprint,
  libraryLetters,
  lowerSlashPath,
  moduleStamp,
  neededFiles,
  needsNothing,
  normName,
  parseContentManifest,
  relUnder,
  renderTool,
  sharedManifest,
  summaryOf,
} from './program/index.ts'
export type {
  AccessEntry,
  AuthorFiles,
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
  SessionState,
  SoundSummary,
  SummaryLibrary,
  WantedPlugin,
  WarmAudio,
  WarmExit,
  WarmMidiEvent,
  WarmPicture,
  WarmRendersOptions,
  WarmRequest,
  WarmSettings,
} from './program/index.ts'
export { BUS_LOOKBACK_BEATS, busFeedTracks } from './steps/bus-feed.ts'
export { passageSig, passageSigs, stepOf } from './steps/capture-steps.ts'
export {
  CAP_FILE,
  captureKeys,
  keptCapture,
  orphanStepProps,
  renderPool,
  renderPropsOf,
  stepKeys,
  withTempo,
} from './steps/clip-keys.ts'
export { carriesExpression, driverOf, isClipSound, liveStepSig } from './steps/live-parts.ts'
export { lackingRuns, planSteps, stepsToMake } from './steps/step-plan.ts'
export type {
  CaptureStep,
  ClipExact,
  ClipRenders,
  LiveClipRenders,
  StepMaker,
  StepPlan,
  TrackRenders,
} from './steps/types.ts'
export { secondsTo, wayTimeOf } from './tempo/seconds.ts'
export { RENDER_MAXTAIL, SongPlan } from './tempo/song-plan.ts'
