// All that a chain of plug-ins hears over one render of a clip, with the digests that its signatures
// are taken over.
import type { DocNode } from '@vantoro/core'
import { shortDigest } from '../base/digests.ts'
import { isSet, songProps } from '../base/nodes.ts'
import { EPS, round6 } from '../base/numbers.ts'
import type { ChainPlugin } from '../chains/types.ts'
import { GROOVE_WHY, clipHasGroove } from '../curves/inexact.ts'
import { knobCurves } from '../curves/knob-curves.ts'
import type { CurveSource } from '../curves/knob-curves.ts'
import { signaturesUpTo } from '../curves/song-time.ts'
import type {
  ClipCurves,
  ControllerCurve,
  InexactReason,
  KnobCurve,
  SongTime,
} from '../curves/types.ts'
import type { ClipPlayback, ExactNote, NoteWay } from '../notes/types.ts'
import { pointsPart, tempoPart, wayTimeOf } from '../tempo/seconds.ts'
import {
  LIVE_BLOCK,
  LIVE_HOLD_BLOCKS,
  LIVE_TEMPO_GRID,
  RENDER_MAXTAIL,
} from '../tempo/song-plan.ts'
import type { SongPlan } from '../tempo/song-plan.ts'
import { exactNotes } from './exact-notes.ts'
import type { ClipExact } from './types.ts'

// Raising one of these makes the renders stale that were made under the old rules.
const EXACT_VERSION = 7
/**
 * Enters the digest of a vst2 plug-in alone, so raising it leaves steps valid that have no such
 * plug-in at or before them.
 */
const VST2_HOST_VERSION = 2
const AUTOMATION_VERSION = 2

const TUNING_WHY =
  'it is an MPE plug-in and the Set has a tuning system, which Live plays it in (each note with a pitch bend of its own)'
const TAIL_WHY = `a MIDI effect before it holds a note on more than ${RENDER_MAXTAIL} seconds past the clip, which a render of the clip doesn't keep`

/** What all clips of a plug-in track have in common. */
export interface ExactSource extends CurveSource {
  /**
   * Used here only for the tempo anchors of an Arrangement clip.
   */
  plan: SongPlan
  /** Why the chain's renders aren't exact, whatever the clip. */
  reasons: readonly InexactReason[]
  /** The start of the track's first Arrangement clip. */
  trackGrid: number | undefined
  way: NoteWay | undefined
  /**
   * When false, a note that comes out of `way` without a length becomes a reason against
   * exactness.
   */
  noLengthNotes: boolean
}

/**
 * The curves come first, because the passes and beat spans they yield are what the notes are laid
 * out over. exactNotes then still adds to `ctls` and `reasons`, so the digests and the final list
 * of reasons have to be taken after it.
 */
export function clipExactOf(source: ExactSource, clip: DocNode, playback: ClipPlayback): ClipExact {
  const { doc, trackId, plugins, songTime, plan, way, noLengthNotes } = source
  // Copied, since the source's list belongs to all clips of the track and what is found for one
  // clip must not reach the others.
  const inexact = [...source.reasons]
  const ctls: ControllerCurve[] = []
  const curves = knobCurves(source, clip, playback, inexact, ctls)
  const { arrangement, startBeat, params, passes, renderBeats, ringBeats } = curves
  // An Arrangement clip's blocks are counted from the track's first clip, or from its own start if
  // that is unknown. With a track grid of 4 and a clip at beat 16, the digest gets an offset of
  // -12.
  const grid = arrangement ? (source.trackGrid ?? startBeat) : 0

  // These reasons concern what the first plug-in hears, so they are all returned with index 0.
  const reasons = clipHasGroove(clip) ? [GROOVE_WHY] : []
  const instrument = doc.get(plugins[0]?.deviceId ?? '')
  const mpe = isSet(instrument?.props['x:mpe_enabled']) ? instrument : undefined
  // Only an explicit false takes the track out of the tuning; a track without the property follows
  // the Set.
  const isTuned = songProps(doc).tuning != null && doc.get(trackId)?.props.tuned !== false
  if (mpe && isTuned) reasons.push(TUNING_WHY)

  const time = wayTimeOf(songTime, arrangement ? startBeat : undefined, clip)
  const nodes = doc.children(clip.id, 'note')
  const loop = playback.mode === 'loop'
  const notes = exactNotes(
    { nodes, passes, loop, arrangement, mpe, way, time, noLengthNotes },
    ctls,
    reasons,
  )
  if (way) {
    // A note that ends right at the limit still passes, thanks to EPS.
    const latest = time.after(renderBeats, RENDER_MAXTAIL) + EPS
    if (notes.some(({ start, duration }) => start + duration > latest)) reasons.push(TAIL_WHY)
  }

  const hasMap = songTime.tempoMap !== undefined
  return {
    startBeat,
    grid,
    params,
    ctls,
    notes,
    inexact: [...inexact, ...reasons.map((why) => ({ index: 0, why }))],
    digests: {
      clip: clipDigest(songTime, curves, grid, ctls, notes),
      plugins: plugins.map((plugin) => pluginDigest(plugin, params)),
    },
    steady: hasMap && !arrangement,
    // Hundreds for each second of sound, and only a render needs them.
    get anchors() {
      // Nothing is kept between reads: each one asks the plan again, so a caller that needs the
      // anchors repeatedly should hold on to them.
      if (!hasMap || !arrangement) return undefined
      return plan.anchors(startBeat, grid, renderBeats + ringBeats)
    },
    mpe: mpe !== undefined,
  }
}

/**
 * Covers what all plug-ins of the chain share. The points of knob curves stay out, as they belong
 * to pluginDigest; here it counts only whether there are any.
 */
function clipDigest(
  { tempoMap, sigMap, sigNum, sigDen }: SongTime,
  { arrangement, startBeat, params, renderBeats, ringBeats }: ClipCurves,
  grid: number,
  ctls: readonly ControllerCurve[],
  notes: readonly ExactNote[],
): string {
  const map = arrangement ? tempoMap : undefined
  // Where the blocks lie matters only to what changes from block to block.
  const goesByBlocks = params.length > 0 || ctls.length > 0 || map !== undefined
  // Entries are told apart by position, so a part that doesn't apply leaves null in its place.
  // Reordering or dropping one changes every signature.
  return shortDigest([
    EXACT_VERSION,
    LIVE_BLOCK,
    LIVE_HOLD_BLOCKS,
    arrangement ? round6(startBeat) : null,
    goesByBlocks ? round6(grid - startBeat) : null,
    map ? [LIVE_TEMPO_GRID, tempoPart(map, startBeat, renderBeats + ringBeats)] : null,
    sigMap ? signaturesUpTo(sigMap, startBeat + renderBeats + ringBeats) : [sigNum, sigDen],
    ctls.map(({ ch, ctl, points }) => [ch, ctl, pointsPart(points)]),
    notes.map(({ pitch, start, duration, velocity, release, channel }) => [
      pitch,
      ...[start, duration, velocity, release].map(round6),
      channel,
    ]),
  ])
}

function pluginDigest({ deviceId, format }: ChainPlugin, params: readonly KnobCurve[]): string {
  const curves = params
    .filter((curve) => curve.deviceId === deviceId)
    .map(({ id, kind, points }) => [id, kind, pointsPart(points)])
  // Host entries are added only where they apply. A vst2 plug-in with a curve digests both version
  // strings and its curves, while another format without curves digests just an empty list.
  const host = format === 'vst2' ? [`vst2 ${VST2_HOST_VERSION}`] : []
  if (curves.length > 0) host.push(`automation ${AUTOMATION_VERSION}`)
  return shortDigest(host.length > 0 ? [host, curves] : curves)
}
