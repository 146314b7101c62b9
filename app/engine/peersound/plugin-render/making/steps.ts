// A unit is one step of one track's chain: the sound after one of its plug-ins.
import type { ChainPlugin, ClipRenders, TrackRenders } from '../../../render/index.ts'
import type { RenderScope } from '../scope.ts'

export const MAX_RENDER_SECONDS = 600
const SLOWEST_TEMPO = 20

export const unitOf = (trackId: string, deviceId: string): string => `${trackId}|${deviceId}`

export function unitParts(unit: string): { trackId: string; deviceId: string } {
  const [trackId = '', deviceId = ''] = unit.split('|')
  return { trackId, deviceId }
}

/** A loop is rendered for two rounds. */
export const renderSeconds = ({ playback }: ClipRenders, tempo: number): number =>
  (playback.length * (playback.mode === 'loop' ? 2 : 1) * 60) / Math.max(SLOWEST_TEMPO, tempo)

export const isRenderable = (clip: ClipRenders, tempo: number): boolean =>
  renderSeconds(clip, tempo) <= MAX_RENDER_SECONDS

/** Its render would be silence, also when the notes that reach the instrument can't be told. */
export const isSilent = ({ playback, exact }: ClipRenders): boolean =>
  playback.notes.length === 0 || exact.notes.length === 0

export const isStale = (clip: ClipRenders, m: number): boolean =>
  !isSilent(clip) && !clip.steps[m]?.current

/** The clips whose step `m` is to be rendered and can be, starting from the render of step `from`. */
export const clipsToRender = (
  { clips, timing }: TrackRenders,
  m: number,
  from = -1,
): ClipRenders[] =>
  clips.filter(
    (clip) =>
      isStale(clip, m) &&
      isRenderable(clip, timing.tempo) &&
      (from < 0 || clip.steps[from]?.current),
  )

/** Those that can be rendered now. Files that aren't here are fetched, and a later pass finds them. */
export function withFiles(
  { fetches }: Pick<RenderScope, 'fetches'>,
  clips: readonly ClipRenders[],
  used: readonly ChainPlugin[],
  from: number,
): ClipRenders[] {
  if (clips.length === 0 || !fetches.hasAll(used.map(({ state }) => state))) return []
  return clips.filter(({ steps }) => {
    const source = steps[from]?.current
    return !source || fetches.pathOf(source) !== undefined
  })
}

export const sigOf = ({ steps }: ClipRenders, m: number): string => steps[m]!.sig

/** Changes whenever the work changes. */
export const workKey = (clips: readonly ClipRenders[], m: number): string =>
  clips.map((clip) => sigOf(clip, m)).join(',')
