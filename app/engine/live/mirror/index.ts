// Live's objects as the engine knows them: the mirror, their ids on both sides, their parameters in
// every version of Live, and their values as the document takes them.
export { contentsShape } from './chain-places.ts'
export {
  CONTENT_DEVICES,
  SIMPLER_CLASS,
  externalKind,
  hybridLiveIr,
  isMaxClass,
  liveOwnDevice,
  maxNamed,
  needsPreset,
  sharedItsOwnWay,
} from './device-classes.ts'
export { chainSection, rowKeys } from './sibling-places.ts'
export {
  createOp,
  docIdOfLive,
  docKeys,
  docProps,
  orderKeyFor,
  ownMidiInput,
  pluginIdOf,
  pluginIdOfValue,
} from './doc-values.ts'
export type { HeldKeys } from './doc-values.ts'
export { grownParams } from './grown-params.ts'
export { IdMap, isUnmappedTarget } from './id-map.ts'
export { isOtherVersions, liveToDoc, liveToDocSteps } from './live-to-doc.ts'
export type { LiveToDocOptions } from './live-to-doc.ts'
export { paramName } from './param-info.ts'
export {
  PARAM_KEY,
  isRackClass,
  listedOnceLoaded,
  notAKnobNow,
  paramKeyIndex,
  paramTarget,
  paramsOf,
  translateParamKeys,
} from './param-keys.ts'
export { mapParams } from './param-map.ts'
export type { ParamMap } from './param-map.ts'
export { paramMapResolver } from './param-map-resolver.ts'
export { ParamRenames } from './param-renames.ts'
export { TrackNames } from './track-names.ts'
export { Shadow } from './shadow.ts'
