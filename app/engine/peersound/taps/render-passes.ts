// Live's freeze plays a track's Arrangement and then each Session clip, and the tap hears each as a pass.
import { SLICE, sessionRenderLength } from './cutters.ts'
import type { ClipSlice } from './cutters.ts'
import { beatsOf } from './tap-runs.ts'
import type { TapRun } from './tap-runs.ts'

/**
 * Works out whose sound each offline run holds. renderRoles has the runs grouped into renders and
 * passes, gives the first pass to the Arrangement if the track has Arrangement clips, and hands
 * the lengths of the other passes to sessionPassClips. That pairs passes with clips by how long
 * each may last, and gives up when no pairing fits or when the slots' order fails and several
 * others fit. Whatever the slots' order doesn't settle is reported through `decide`.
 */
const MOST_MATCHED = 12
const SLACK = 0.05
export const ARRANGEMENT_ROLE = 'arrangement'

/** The clip of each pass: in the slots' order when that fits, else the only assignment that does. */
export function sessionPassClips(
  passBeats: readonly number[],
  clips: readonly ClipSlice[],
  tailBeats: number,
  slack = SLACK,
): { order: ClipSlice[]; byLength: boolean } | null {
  if (passBeats.length !== clips.length || clips.length === 0) return null
  const holds = (pass: number, clip: ClipSlice): boolean => {
    // What the pass lasts beyond the clip's own beats must fit in a tail. A 4-beat loop renders 8
    // beats, so with a tail of 12 its pass may last from 7.95 to 20.05.
    const more = passBeats[pass]! - sessionRenderLength(clip)
    return more >= -slack && more <= tailBeats + slack
  }
  // The slots' order wins even if other pairings would fit too.
  if (clips.every((clip, pass) => holds(pass, clip))) return { order: [...clips], byLength: false }
  if (clips.length > MOST_MATCHED) return null

  // What is left to decide depends only on which clips are taken: 4,096 cases in place of 12! ways.
  const known = new Map<number, ClipSlice[][]>()
  // `taken` has one bit for each clip in use. Their number equals `pass`, so `taken` alone is
  // enough as the key.
  const waysFrom = (pass: number, taken: number): ClipSlice[][] => {
    if (pass === clips.length) return [[]]
    const ways =
      known.get(taken) ??
      clips
        .flatMap((clip, i) =>
          taken & (1 << i) || !holds(pass, clip)
            ? []
            : waysFrom(pass + 1, taken | (1 << i)).map((rest) => [clip, ...rest]),
        )
        .slice(0, 2)
    known.set(taken, ways)
    return ways
  }
  // Two ways are enough to show that the choice isn't unique, which is why no step keeps more.
  // Passes of 8 and 16 beats for unlooped clips of 16 and 8 leave one way, the swapped one.
  const [order, other] = waysFrom(0, 0)
  return order && !other ? { order, byLength: true } : null
}

function followsInRender(previous: TapRun, run: TapRun, names: readonly string[]): boolean {
  const [last, first] = [previous.pieces.at(-1)!.chunk, run.pieces[0]!.chunk]
  // Names that end in the same first number and in second numbers one apart are neighbours: -3-7
  // is followed by -3-8, but not by -4-8.
  const [a, b] = [last, first].map((chunk) => /-(\d+)-(\d+)$/.exec(names[chunk] ?? ''))
  return last === first || Boolean(a && b && +a[1]! === +b[1]! && +a[2]! + 1 === +b[2]!)
}

/** Each offline render as its passes, and each pass as its runs. */
function rendersIn(runs: readonly TapRun[], names: readonly string[]): TapRun[][][] {
  const renders: TapRun[][][] = []
  for (const [i, run] of runs.entries()) {
    if (run.mode !== 'offline') continue
    const previous = runs[i - 1]
    // A break in the chunks starts a new render, a standstill of the song a new pass; any other
    // run belongs to the pass before it.
    if (previous?.mode !== 'offline' || !followsInRender(previous, run, names))
      renders.push([[run]])
    else if (run.held) renders.at(-1)!.push([run])
    else renders.at(-1)!.at(-1)!.push(run)
  }
  return renders
}

const listBeats = (beats: number[]): string =>
  beats.map((one) => Math.round(one * 100) / 100).join(', ')

/** Whose sound each offline run is: the Arrangement's, or the Session clip's of that id. */
export function renderRoles(
  slices: readonly ClipSlice[],
  runs: readonly TapRun[],
  names: readonly string[],
  decide: (firstRun: TapRun, text: string) => void,
): Map<TapRun, string> {
  const slotOf = ({ where }: ClipSlice): number => ('slot' in where ? where.slot : -1)
  const clips = slices.filter((clip) => slotOf(clip) >= 0).sort((a, b) => slotOf(a) - slotOf(b))
  const roles = new Map<TapRun, string>()
  for (const passes of rendersIn(runs, names)) {
    const firstRun = passes[0]![0]!
    // Some slice has no slot, so the first pass is the Arrangement's. It is taken off the list,
    // which makes passes[i] match the i-th clip of the order found below.
    if (clips.length < slices.length)
      for (const run of passes.shift()!) roles.set(run, ARRANGEMENT_ROLE)
    const run = passes[0]?.[0]
    if (!run) continue
    const { tempo } = run.pieces[0]!
    // Only the first run of a pass is measured, even if the pass broke into several.
    const lengths = passes.map((pass) => pass[0]!.to - pass[0]!.from)
    const tail = (SLICE.maxTailSeconds * tempo) / 60
    // The slack grows by the latency in beats.
    const found = sessionPassClips(
      lengths,
      clips,
      tail,
      SLACK + beatsOf(run.latency, tempo, run.rate),
    )
    // Without a pairing no Session role is set, and these runs stay out of the map.
    found?.order.forEach(({ id }, i) => passes[i]!.forEach((one) => roles.set(one, id)))
    if (found?.byLength === false) continue
    const said = `${passes.length} pass${passes.length === 1 ? '' : 'es'} after the Arrangement's (${listBeats(lengths)} beats), and the track has ${clips.length} Session clip${clips.length === 1 ? '' : 's'} (${listBeats(clips.map(sessionRenderLength))} beats as Live renders them, and their ring, in their slots' order)`
    const outcome = found
      ? "each pass taken for the only clip whose render it can be, not in the slots' order"
      : "which pass is which clip isn't known, none is taken"
    decide(firstRun, `${said}: ${outcome}`)
  }
  return roles
}
