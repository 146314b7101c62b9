// A clip that isn't warped plays as long as its sound lasts: what makes that longer or shorter in beats does the same to
// the clip in the Arrangement, up to the next one. With "all" that isn't only another tempo, but also its transposition,
// and Warp as it is switched off.
import { startOf } from '../actions/clips.ts'
import type { Change, LiveObject } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import type { Habit } from './habit.ts'

const TEMPO_ONLY = 'tempo'

export const unwarped: Habit = {
  start: TEMPO_ONLY,
  accepts: (setting) => setting === TEMPO_ONLY || setting === 'all',
  settle: (set, changes, setting) => {
    const factors = new Map<LiveObject, number>()
    const stretch = (clip: LiveObject, factor: number): void =>
      void factors.set(clip, (factors.get(clip) ?? 1) * factor)
    const placed = new Set(
      changes.flatMap((change) =>
        change.what === 'added' || (change.what === 'set' && change.key === 'length')
          ? change.object
          : [],
      ),
    )
    for (const change of changes) {
      if (change.what !== 'set') continue
      if (change.object === set.song && change.key === 'tempo')
        for (const clip of set.tree.all())
          stretch(clip, Number(change.after) / Number(change.before))
      // Whoever also says how long it is has the last word.
      else if (setting === 'all' && !placed.has(change.object))
        stretch(change.object, stretchedBy(set, change))
    }
    for (const [clip, factor] of factors) {
      const { kind, view, warping, length } = clip.props
      if (factor === 1 || clip.type !== 'clip' || kind !== 'audio') continue
      if (view !== 'arrangement' || warping) continue
      set.tree.set(clip, 'length', Math.min(Number(length) * factor, roomFor(set, clip)))
    }
  },
}

function stretchedBy(
  { song }: OpenSet,
  { object, key, before, after }: Extract<Change, { what: 'set' }>,
): number {
  const semitones = { pitchCoarse: 1, pitchFine: 0.01 }[key]
  if (semitones !== undefined)
    return 2 ** (((Number(before ?? 0) - Number(after ?? 0)) * semitones) / 12)
  if (key !== 'warping' || after !== false) return 1
  const [[from, begins], [to, ends]] = object.props.warps as [[number, number], [number, number]]
  return ((ends - begins) * Number(song.props.tempo)) / (60 * (to - from))
}

function roomFor({ tree }: OpenSet, clip: LiveObject): number {
  const start = startOf(clip)
  const behind = tree
    .children(clip.parent!, 'clip')
    .filter(({ props }) => props.view === 'arrangement' && props.take === clip.props.take)
    .map(startOf)
    .filter((other) => other > start)
  return Math.min(...behind) - start
}
