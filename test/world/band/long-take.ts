// Somebody sings over the song for minutes while a friend arranges it, and then both take that back: the take stays in
// time with the song until its singer does so, and in the end all is as it was before.
import { deepEqual } from 'node:assert/strict'
import { pause, textOf } from '@vantoro/core'
import { unlessRefused } from './actions.ts'
import type { Band } from './band.ts'
import type { Musician } from './musician.ts'
import { assertSameSets, describeSet, differencesBetween } from './same-sets.ts'

const BAR = 4
const SONG_BARS = 160
/** Older takes lie behind that. */
const MOST_SECONDS = 180

/** Of what the track plays from the take: where in the song its first beat would be. */
function beginnings({ live: { set } }: Musician, track: string, path: string): number[] {
  const clips = set.tree
    .children(track, 'clip')
    .filter(({ props }) => props._path === path && !props.take)
  const begins = clips.map(({ props }) => Number(props.start) - Number(props.startMarker))
  return [...new Set(begins.map((beat) => Number(beat.toFixed(3))))]
}

async function writeDrums({ do: hand }: Musician): Promise<void> {
  const track = await hand.addTracks({ name: 'Drums' })
  const length = 4 * BAR
  for (let start = 0; start < SONG_BARS * BAR; start += length)
    await hand.addClips({ track, props: { view: 'arrangement', start, length } })
}

/** The song has a track for the voice. */
export async function singOverSong({ musicians, random, clock, settle }: Band): Promise<void> {
  const [singer, friend] = random.shuffle(musicians) as [Musician, Musician]
  const { live, do: hand } = singer
  const isVoice = (id: string): boolean => live.set.get(id).props.name === 'Voice'
  const voice = live.set.tree.order('tracks').find(isVoice)!
  for (const id of live.set.tree.order('tracks'))
    await unlessRefused(() => hand.freeze({ id, on: false }))
  await writeDrums(singer)
  await settle()
  for (const { session } of musicians) session.undo.clear()
  const before = describeSet(live)

  const seconds = MOST_SECONDS / 2 + random.int(MOST_SECONDS / 2)
  let [start, path] = [0, '']
  const sing = async (): Promise<void> => {
    await hand.play({ at: BAR * random.int(20) })
    const clip = await hand.record({ track: voice })
    const { props } = live.set.get(clip)
    start = Number(Number(props.start).toFixed(3))
    path = textOf(props._path)
    await pause(clock, seconds * 1000)
    await hand.finishTake({ clip, seconds })
    await hand.stop()
  }
  const acts = 1 + random.int(3)
  const arrange = async (): Promise<void> => {
    // From front to back: the take isn't yet taken along by the Undo of bars that were deleted behind a later change.
    for (let done = 0, bar = 0; done < acts; done++) {
      await pause(clock, 1000 * (5 + random.int(seconds / 4)))
      bar += 8 + random.int(SONG_BARS / 6)
      const stretch = { at: BAR * bar, length: BAR * (1 + random.int(4)) }
      const name = random.pick(['insertTime', 'deleteTime'] as const)
      friend.computer.log.debug('does', { action: name, ...stretch })
      await friend.do[name](stretch)
    }
  }
  await clock.finish(Promise.all([sing(), arrange()]))
  await settle()
  assertSameSets(singer, ...musicians)
  for (let undone = 0; undone < acts; undone++) {
    await clock.finish(friend.session.undo.undoStep())
    await settle(4)
  }
  deepEqual(beginnings(singer, voice, path), [start], 'the take is out of time')
  await clock.finish(singer.session.undo.undoStep())
  await settle()
  assertSameSets(singer, ...musicians)
  deepEqual(differencesBetween(before, describeSet(live)), [])
}
