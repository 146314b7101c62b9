// Driving the render program: one-shot jobs, content checks and scans, warm instances, the catalog.
export { RENDER_PIECES } from './capabilities.ts'
export { BELOW_NORMAL, NO_PROGRAM } from './child.ts'
export { POLICY_HEAD } from './fields.ts'
export { moduleStamp } from './module-stamp.ts'
export { normName } from './names.ts'
export { RenderProgram, SANDBOX_FAILED, renderTool } from './render-program.ts'

export { WHOLE_JOB } from './jobs/job.ts'
export type { JobClipExact, JobPlugin, RenderClip, RenderJob, RenderResult } from './jobs/job.ts'
export { RENDER_RATE, jobText } from './jobs/job-text.ts'

export { authorHasNone, neededFiles } from './content/compare-libraries.ts'
export { comparedTitle, contentOf, libraryFingerprint } from './content/content-of.ts'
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
export { lastPartOf, lowerSlashPath, relUnder } from './content/paths.ts'
export { filesOfShared, sharedManifest, summaryOf } from './content/summary.ts'
export type { AuthorFiles, ContentSummary, SummaryLibrary } from './content/summary.ts'
export { LACKING, compareContent, libraryLetters } from './content/verdict.ts'
export type { ContentStatus, ContentVerdict } from './content/verdict.ts'

export type { FrameHead } from './warm/frames.ts'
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
