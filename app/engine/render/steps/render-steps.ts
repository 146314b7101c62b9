// The render steps of one clip: the sound after each plug-in of the chain, with its signature.
import { isArrangementClip, isPlainObject } from '@vantoro/core'
import type { DocNode } from '@vantoro/core'
import { textProp } from '../../context/index.ts'
import { fullDigest, shortDigest } from '../base/digests.ts'
import { arrangementStart } from '../base/nodes.ts'
import { round6 } from '../base/numbers.ts'
import { chainKey } from '../chains/render-chain.ts'
import type { ChainPlugin } from '../chains/types.ts'
import { firstInexact } from '../curves/inexact.ts'
import type { SongTiming } from '../curves/types.ts'
import { playbackThrough } from '../effects/effects-way.ts'
import { passesOf } from '../notes/passes.ts'
import { playbackOf } from '../notes/playback.ts'
import type { ClipPlayback } from '../notes/types.ts'
import { wayTimeOf } from '../tempo/seconds.ts'
import { clipExactOf } from './clip-exact.ts'
import type { ExactSource } from './clip-exact.ts'
import { renderPool } from './clip-keys.ts'
import type { ClipExact, ClipRenders, RenderStep } from './types.ts'

const RENDER_VERSION = 3

/**
 * The capture signatures in live-parts.ts are built on this as well, so a change of order or
 * rounding makes both renders and captures stale.
 */
export const timingPart = ({ tempo, sigNum, sigDen }: SongTiming): number[] => [
  round6(tempo),
  sigNum,
  sigDen,
]

const playbackDigest = (timing: SongTiming, { mode, length, notes }: ClipPlayback): string =>
  fullDigest([
    ...timingPart(timing),
    mode,
    length,
    notes.map(({ pitch, start, duration, velocity }) => [pitch, start, duration, velocity]),
  ])

const clipSignature = (
  plugins: readonly ChainPlugin[],
  timing: SongTiming,
  playback: ClipPlayback,
  digest = playbackDigest(timing, playback),
  exact: readonly string[] = [],
): string => shortDigest([RENDER_VERSION, chainKey(plugins), digest, exact])

/**
 * Undefined for a clip that plays nothing. `elsewhere`: the same for the other kind of system, whose render
 * program can play more or less of what is drawn, and whose signatures differ then.
 */
export function clipRendersOf(
  source: ExactSource,
  timing: SongTiming,
  clip: DocNode,
  elsewhere: ExactSource,
): ClipRenders | undefined {
  const { doc, plugins, songTime, way } = source
  const own = playbackOf(clip, doc.children(clip.id, 'note'))
  if (!own) return undefined
  let playback = own
  if (way) {
    const time = wayTimeOf(songTime, arrangementStart(clip), clip)
    // True for an Arrangement clip that is played in exactly one pass, and for a Session clip that
    // loops.
    const onePass = isArrangementClip(clip) ? passesOf(clip, own).length === 1 : own.mode === 'loop'
    playback = playbackThrough(own, way, time, onePass)
  }

  // Taken once for all steps: they share the notes and differ only in their plug-ins and exact
  // digests.
  const digest = playbackDigest(timing, playback)
  // Looked up by signature and not by device, so a sound is found again under whichever render key
  // it lies, such as after the step before the last has become the last.
  const pool = renderPool(clip)
  const stepsOf = ({ digests }: ClipExact): RenderStep[] =>
    plugins.map(({ deviceId }, m) => {
      // Step 1 of three plug-ins takes the clip's digest and those of plug-ins 0 and 1, so the
      // third one's own digest can't make it stale.
      const exact = [digests.clip, ...digests.plugins.slice(0, m + 1)]
      const sig = clipSignature(plugins.slice(0, m + 1), timing, playback, digest, exact)
      return { deviceId, sig, current: pool.get(sig) }
    })
  const exact = clipExactOf(source, clip, playback)
  const steps = stepsOf(exact)
  let inexactFrom = firstInexact(exact, plugins.length)
  // The chain's length means that no step is inexact. It stays so, without a look at the other
  // system, when no curve is of kind 'o' and all steps are exact here.
  let inexactElsewhere = plugins.length
  const isDrawn = exact.params.some(({ kind }) => kind === 'o')
  if (isDrawn || inexactFrom < plugins.length) {
    const there = clipExactOf(elsewhere, clip, playback)
    inexactElsewhere = firstInexact(there, plugins.length)
    // Steps from the other system's first inexact one on are cut off, so none of its inexact
    // renders are taken over.
    const made = stepsOf(there).slice(0, inexactElsewhere)
    for (const [m, { current }] of made.entries()) {
      // A step that is exact here and has its own file keeps it.
      if (!current || (m < inexactFrom && steps[m]!.current)) continue
      steps[m]!.current = current
      // With inexactFrom at 1, a file taken for step 2 raises it to 3; one taken for step 0 leaves
      // it at 1. The step keeps its own signature, though the file was found under the other
      // system's.
      inexactFrom = Math.max(inexactFrom, m + 1)
    }
  }
  // Needs at least one plug-in in the chain; an empty one would throw here.
  const sig = steps.at(-1)!.sig
  return { clip, playback, sig, have: haveOf(clip), steps, exact, inexactFrom, inexactElsewhere }
}

/**
 * The whole chain's render as the clip holds it, current or stale: its signature isn't compared
 * with the new one here. Without both a hash and a signature there is nothing to report.
 */
function haveOf(clip: DocNode): ClipRenders['have'] {
  const { render } = clip.props
  const sha256 = isPlainObject(render) ? render.sha256 : undefined
  const sig = textProp(clip, 'renderSig')
  return typeof sha256 === 'string' && sig !== undefined ? { sha256, sig } : undefined
}
