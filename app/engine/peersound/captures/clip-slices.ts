// Where a clip plays in this Live.
import { textProp } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import type { DocNode } from '@vantoro/core'
import { EPS, arrangementStart, numberOr } from '../../render/index.ts'
import type { LiveClipRenders } from '../../render/index.ts'
import { songOf } from '../sound/clip-captures.ts'
import type { ClipSlice } from '../taps/cutters.ts'

const ONE_BAR = 4

export function placeOf(
  { shadow, ids }: SyncContext,
  clip: DocNode,
): ClipSlice['where'] | undefined {
  const arr = arrangementStart(clip)
  if (arr !== undefined) return { arr }
  const slot = shadow.orders.get('scenes')?.indexOf(ids.toLive(textProp(clip, 'scene') ?? '')) ?? -1
  return slot < 0 ? undefined : { slot }
}

/** A Session clip's launch quantization in beats. */
function gridOf(ctx: SyncContext, clip: DocNode): number {
  const song = songOf(ctx)
  const bar = (numberOr(song.sigNum, 4) * 4) / numberOr(song.sigDen, 4)
  const own = numberOr(clip.props.launchQuantization, 0)
  const grids = [
    0,
    8 * bar,
    4 * bar,
    2 * bar,
    bar,
    2,
    4 / 3,
    1,
    2 / 3,
    1 / 2,
    1 / 3,
    1 / 4,
    1 / 6,
    1 / 8,
  ]
  return grids[own > 0 ? own - 1 : numberOr(song.launchQuantization, ONE_BAR)] ?? 0
}

/** Of all clips of a track that have a place, by id. */
export function slicesOf(
  ctx: SyncContext,
  clips: readonly LiveClipRenders[],
): Map<string, ClipSlice> {
  const starts = clips.flatMap(({ clip }) => arrangementStart(clip) ?? []).sort((a, b) => a - b)
  const slices = new Map<string, ClipSlice>()
  for (const { clip, playback } of clips) {
    const where = placeOf(ctx, clip)
    if (!where) continue
    const own =
      'arr' in where
        ? { loop: false, next: starts.find((start) => start > where.arr + EPS) ?? null, grid: 0 }
        : { loop: playback.mode === 'loop', next: null, grid: gridOf(ctx, clip) }
    slices.set(clip.id, { id: clip.id, where, length: playback.length, ...own })
  }
  return slices
}
