// The render program's job for some plug-ins of a chain.
import type {
  ChainPlugin,
  ClipRenders,
  RenderClip,
  RenderJob,
  WarmRequest,
} from '../../../render/index.ts'
import { jobText, timingOf } from '../../../render/index.ts'
import { jobParams } from '../../base/job-plugins.ts'
import { deviceIds } from '../scope.ts'
import type { RenderScope } from '../scope.ts'
import { renderSeconds } from './steps.ts'

const JOB_MS = 240_000
const CLIP_MS = 30_000
const TAIL_SECONDS = 8
const MOST_SECONDS = 1200
const BYTES_A_SECOND = 48_000 * 2 * 4

/** The most that a clip's render may write. */
export const renderBytes = (clip: ClipRenders, tempo: number): number =>
  Math.ceil(Math.min(renderSeconds(clip, tempo) + TAIL_SECONDS, MOST_SECONDS) * BYTES_A_SECOND)

/** With a source, the plug-ins before the `used` ones have played the notes already. */
export function jobClip(
  { clip, playback, exact }: ClipRenders,
  used: readonly ChainPlugin[],
  out: string,
  source: string | undefined,
): RenderClip {
  const params = jobParams(exact.params, used)
  const { startBeat, grid, steady, ctls, notes, mpe } = exact
  const played = source === undefined ? { ctls, notes, mpe } : { ctls: [], notes: [] }
  return {
    id: clip.id,
    startBeat,
    playback,
    out,
    source,
    exact: { grid, steady, params, ...played },
  }
}

/** The song's time is the document's at this moment. */
export function songPart({ ctx, model }: RenderScope): Omit<RenderJob, 'plugins' | 'clips'> {
  const { doc } = ctx.client
  const { sigNum, sigDen, tempoMap, sigMap, loop } = model.songTimeOf(doc)
  return { tempo: timingOf(doc).tempo, sigNum, sigDen, exact: { tempoMap, sigMap, loop } }
}

export const requestFor = (job: RenderJob, used: readonly ChainPlugin[]): WarmRequest => ({
  job,
  text: jobText(job),
  devices: deviceIds(used),
  states: used.map(({ state }) => state.sha256),
  timeoutMs: JOB_MS + CLIP_MS * job.clips.length,
})
