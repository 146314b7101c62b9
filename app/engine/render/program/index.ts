// Driving the render program: one-shot jobs, content checks and scans, warm instances, the catalog.
export { CAP_WORDS, RENDER_PIECES, WINDOWS_CAPS, parseCaps } from './capabilities.ts'
export { BELOW_NORMAL, NO_PROGRAM } from './child.ts'
export { POLICY_HEAD } from './fields.ts'
export { moduleStamp } from './module-stamp.ts'
export { normName } from './names.ts'
export { RenderProgram, SANDBOX_FAILED, renderTool } from './render-program.ts'

export { WHOLE_JOB } from './jobs/job.ts'
export type {
  ClipOutcome,
  JobClipExact,
  JobPlugin,
  RenderClip,
  RenderJob,
  RenderResult,
} from './jobs/job.ts'
export { parseOutput } from './jobs/job-output.ts'
export {
  AUTO_MIN_CHANGE,
  AUTO_STEP,
  CTL_STEP,
  RENDER_RATE,
  exactJobText,
  jobClipIds,
  jobText,
  jobValue,
} from './jobs/job-text.ts'

export { authorHasNone, neededFiles } from './content/compare-libraries.ts'
export { comparedTitle, contentOf, libraryFingerprint, windowText } from './content/content-of.ts'
export type { KnownLibrary } from './content/content-of.ts'
export type { ContentArgs, ContentRunResult } from './content/content-run.ts'
export { conclusive, needsNothing } from './content/manifest.ts'
export type {
  AccessEntry,
  ContentLibrary,
  ContentManifest,
  ContentResult,
  LibraryEntry,
  SoundSummary,
} from './content/manifest.ts'
export { parseContentManifest } from './content/parse-manifest.ts'
export { lastPartOf, lowerSlashPath, parentOf, relUnder } from './content/paths.ts'
export { scrub } from './content/scrub.ts'
export { filesOfShared, sharedManifest, summaryOf } from './content/summary.ts'
export type { AuthorFiles, ContentSummary, SummaryLibrary } from './content/summary.ts'
export { LACKING, compareChecked, compareContent, libraryLetters } from './content/verdict.ts'
export type { ContentStatus, ContentVerdict } from './content/verdict.ts'

export type { FrameHead, WarmFrame } from './warm/frames.ts'
export { defaultWarmMemory } from './warm/pool-types.ts'
export type {
  SessionState,
  WarmRendersOptions,
  WarmRequest,
  WarmSettings,
} from './warm/pool-types.ts'
export type { WarmAudio, WarmExit, WarmPicture } from './warm/warm-events.ts'
export { WarmHost } from './warm/warm-host.ts'
export type { WarmMidiEvent } from './warm/warm-host.ts'
export { WarmRenders } from './warm/warm-renders.ts'

export type { WantedPlugin } from './catalog/candidates.ts'
export { PluginCatalog } from './catalog/plugin-catalog.ts'
export type { FoundPlugin, PluginCatalogOptions } from './catalog/plugin-catalog.ts'
export { defaultPluginDirs } from './catalog/plugin-folders.ts'
export { parseScan } from './catalog/scan-output.ts'
export type { ScanResult } from './catalog/scan-output.ts'
