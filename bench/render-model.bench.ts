// The workers ask for every plug-in track's steps after every edit: only what it touched may cost.
import { MASTER_ID, SONG_ID } from '@vantoro/core'
import type { Props } from '@vantoro/core'
import { seededRandom } from '@vantoro/core/testing'
import { RenderModel, SongPlan } from '../app/engine/render/index.ts'
import { randomPluginSong } from '../app/engine/render/song.testing.ts'
import { amount, median, percentile, report, timed, withLongestPause } from './tools/index.ts'

const random = seededRandom(1)
const song = randomPluginSong(random, 40, 50, 24)
const { doc } = song
const tracks = doc.children(SONG_ID, 'track').filter(({ props }) => props.kind === 'midi')
const model = new RenderModel('win32')
if (!model.songTimeOf(doc).tempoMap) throw new Error('the song should have a tempo map')
/**
 * Asks for both kinds of renders of each track. The live ones are asked for their cost alone, and
 * the count comes from the others.
 */
const steps = (): number =>
  tracks.reduce((count, { id }) => {
    model.liveRendersOf(doc, id)
    return count + model.rendersOf(doc, id).clips.length
  }, 0)
// This has to be the first call of `steps`, as later ones find what the model has kept.
report('2,000 clips of 40 tracks from nothing', timed(steps), 'ms', {
  beside: `JSON.stringify: ${amount(timed(() => JSON.stringify(doc.all())))}`,
})

song.set(SONG_ID, { tempo: 97 })
/**
 * The longest pause matters more than the sum here, as preparing is asynchronous and can let other
 * work in between.
 */
const { ms, pauseMs } = await withLongestPause(async () => {
  for (const results of ['rendersOf', 'liveRendersOf'] as const)
    await model.prepare(
      results,
      song,
      tracks.map(({ id }) => id),
    )
})
report('after a tempo change, longest pause', pauseMs, 'ms', {
  atMost: 50,
  beside: `in all: ${amount(ms)}`,
})

const childOf = (id: string, type: 'clip' | 'note' | 'device'): string =>
  random.pick(doc.children(id, type)).id
const anyNote = (track: string): [string, Props] => [
  childOf(childOf(track, 'clip'), 'note'),
  { velocity: random() * 127 },
]
/**
 * Each entry has a label, a maker of the edit for a given track, the question that is timed, and
 * perhaps a goal. Those without a goal are only reported.
 */
const edits: [string, (track: string) => [string, Props], () => unknown, atMost?: number][] = [
  ['one changed note', anyNote, steps, 10],
  ["a fader's move", (track) => [track, { volume: random() }], steps, 2],
  ["a device's knob", (track) => [childOf(track, 'device'), { 'p:2': random() }], steps],
  ['one changed note, for the main track', anyNote, () => model.liveRendersOf(doc, MASTER_ID)],
]
for (const [what, edit, ask, atMost] of edits) {
  const times = Array.from({ length: 101 }, () => {
    // The edit is made outside the timing, on a track picked anew each round. Every round asks
    // again, so a round has just its own edit to catch up with. With 101 rounds the median is one
    // of the measured times.
    song.set(...edit(random.pick(tracks).id))
    return timed(ask)
  })
  report(`steps after ${what}`, median(times), 'ms', {
    atMost,
    beside: `9 in 10 under ${amount(percentile(times, 90))}`,
  })
}
/**
 * Building the plan is part of the time, not only the anchors.
 */
const far = timed(() => new SongPlan(model.songTimeOf(doc)).anchors(1_576_800, 0, 24))
report('anchors of a clip at the last beat', far, 'ms')
