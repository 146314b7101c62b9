// Somebody plays parts on a keyboard, into a loop that everybody hears or as new clips, while the others mix and write in
// that loop. Each note is then in every Set, the loop is still the same clip, and one Undo takes back what was played.
import { deepEqual, equal } from 'node:assert/strict'
import { pause } from '@vantoro/core'
import { unlessRefused } from './actions.ts'
import type { Band } from './band.ts'
import type { Musician } from './musician.ts'
import { assertSameSets } from './same-sets.ts'

const PARTS = 3
const MOST_STROKES = 16
const LOOP = 'Riff'
const LOOP_BEATS = 8
/** No key is struck twice, and the friends write above all of them. */
const HIGH = 2 * PARTS * MOST_STROKES
const SLOWLY = Array.from({ length: 60 }, (_, step) => step / 60)

function loopOf({ live }: Musician): string {
  const found = [...live.set.tree.all()].filter(({ props }) => props.name === LOOP)
  equal(found.length, 1, 'the loop stands once')
  return found[0]!.id
}

const playedIn = ({ live }: Musician, track: string): unknown[] =>
  live.set.tree
    .children(track, 'clip')
    .flatMap(({ id }) => live.set.tree.children(id, 'note'))
    .map(({ props }) => Number(props.pitch))
    .filter((pitch) => pitch < HIGH)
    .sort((a, b) => a - b)

export async function playParts({ musicians, random, clock, settle }: Band): Promise<void> {
  const [player, ...friends] = random.shuffle(musicians) as [Musician, ...Musician[]]
  const { do: hand, session } = player
  const track = await hand.addTracks({ name: 'Keys' })
  const scene = await hand.add({ type: 'scene' })
  const props = { view: 'session', scene, name: LOOP, length: LOOP_BEATS, looping: true }
  await hand.addClips({ track, props, notes: [{ pitch: HIGH }] })
  await settle()
  const loops = musicians.map(loopOf)
  let struck = 0
  let kept: number[] = []

  const play = async (clip: string): Promise<number[]> => {
    const played: number[] = []
    for (let strokes = 1 + random.int(MOST_STROKES); strokes > 0; strokes--) {
      await pause(clock, 50 + random.int(1000))
      const pitch = struck++
      // The loop begins with a bar.
      await unlessRefused(async () => {
        await hand.playNote({ clip, pitch, seconds: 0.04 })
        played.push(pitch)
      })
    }
    return played
  }
  const mix = async (friend: Musician, isOver: () => boolean): Promise<void> => {
    while (!isOver()) {
      await pause(clock, random.int(4000))
      const id = random.pick(friend.live.set.tree.order('tracks'))
      const note = { pitch: HIGH + random.int(20), start: random.int(LOOP_BEATS), duration: 0.25 }
      await (random.chance(0.5)
        ? friend.do.drag({ id, key: 'volume', values: SLOWLY })
        : friend.do.notes({ clip: loopOf(friend), add: [{ props: note }] }))
    }
  }

  for (let part = 0; part < PARTS; part++) {
    const isNew = random.chance(0.5)
    // Live would write the loop into the Arrangement, too.
    if (isNew) await hand.launch({ what: 'stopAll' })
    await settle()
    const clip = await hand.recordNotes(
      isNew ? { track } : { clip: loopOf(player), stepPerTurn: false },
    )
    let isOver = false
    const playAll = async (): Promise<number[]> => {
      const first = await play(clip)
      // With the other hand.
      await hand.set({ id: track, props: { pan: random() } })
      const played = [...first, ...(await play(clip))]
      await hand.finishNotes({ clip })
      isOver = true
      return played
    }
    const [played] = await clock.finish(
      Promise.all([playAll(), ...friends.map((one) => mix(one, () => isOver))]),
    )
    await hand.stop()
    await settle()
    assertSameSets(player, ...friends)
    deepEqual(musicians.map(loopOf), loops, 'the loop is another clip now')
    deepEqual(playedIn(player, track), [...kept, ...played])
    if (random.chance(0.5)) kept = [...kept, ...played]
    else {
      // The knob, and then all that was played.
      for (let steps = 0; steps < 2; steps++) await clock.finish(session.undo.undoStep())
      await settle()
      assertSameSets(player, ...friends)
      deepEqual(playedIn(player, track), kept)
    }
  }
}
