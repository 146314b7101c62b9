// Random work of a person in Live, for tests of what must hold whatever they do.
import type { SeededRandom } from '@vantoro/core/testing'
import type { Live } from '../live.ts'
import { Refusal } from '../set/objects.ts'

const DEVICES = ['Operator', 'Reverb', 'Pitch', 'Drift', 'Simpler']
const TYPES = ['return', 'scene', 'locator', 'groove'] as const

/** Makes a random edit. Live refuses many of them. */
export async function randomEdit(live: Live, random: SeededRandom): Promise<void> {
  const { tree } = live.set
  const { do: hand } = live
  const tracks = tree.order('tracks')
  const track = random.pick(tracks)
  const scene = random.pick(tree.order('scenes'))
  const start = random.int(32)
  const deeds: (() => Promise<unknown>)[] = [
    () => hand.set({ id: track, props: { volume: random(), pan: random() } }),
    () => hand.set({ id: 'song', props: { tempo: 60 + random.int(100) } }),
    () => hand.rename({ id: track, name: random.pick(['Bass', '# Keys', '']) }),
    () => hand.addTracks({ index: random.int(tracks.length + 1) }),
    () => hand.erase({ id: track }),
    () => hand.duplicate({ id: track }),
    () => hand.group({ tracks: [track] }),
    () => hand.ungroup({ id: track }),
    () =>
      hand.move({ id: track, before: random.pick(tracks), group: random.pick([null, ...tracks]) }),
    () => hand.load({ track, device: random.pick(DEVICES) }),
    () => hand.add({ type: random.pick(TYPES), props: { time: start } }),
    () => hand.erase({ id: scene }),
    () => hand.duplicate({ id: scene }),
    () => hand.addClips({ track, props: { view: 'session', scene }, notes: [{ pitch: 60 }] }),
    () =>
      hand.addClips({
        track,
        props: { view: 'arrangement', start, length: 6 },
        notes: [{ pitch: 64 }],
      }),
    () => hand.draw({ id: track, target: 'mixer:pan', points: [[start, random()]] }),
  ]
  for (const { id } of random.shuffle(tree.children(track, 'clip')).slice(0, 1)) {
    const note = { pitch: 60, start: random.int(4), duration: 2 }
    deeds.push(
      () => hand.move({ id, track: random.pick(tracks), scene }),
      () => hand.duplicate({ id }),
      () => hand.erase({ id }),
      () => hand.notes({ clip: id, add: [{ props: note }] }),
      () => hand.draw({ id, target: 'mixer:volume', points: [[0, random()]] }),
      () => hand.set({ id, props: { length: 1 + random.int(8) } }),
    )
  }
  for (const id of random.shuffle(tree.order(`devices:${track}`)).slice(0, 1)) {
    deeds.push(
      () => hand.set({ id, props: { 'p:1': random() } }),
      () => hand.move({ id, track: random.pick(tracks) }),
      () => hand.erase({ id }),
      () => hand.draw({ id: track, target: `${id}:1`, points: [[start, random()]] }),
    )
  }
  try {
    await random.pick(deeds)()
  } catch (error) {
    if (!(error instanceof Refusal)) throw error
  }
}
