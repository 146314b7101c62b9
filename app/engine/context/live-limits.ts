// The document can hold what one Live can't: two instruments on a track, two locators at one beat, or two
// notes of one pitch at one time. Every peer decides by these rules what its Live shows.
import { SAME_BEAT, SONG_ID } from '@vantoro/core'
import type { Doc, DocNode, Props } from '@vantoro/core'

/** For nodes of the document and objects of Live alike. */
export const isInstrument = (node: { type: string; props: Props } | null | undefined): boolean =>
  node?.type === 'device' && node.props.kind === 'instrument'

/** The greater, the later a node came to its place. */
type Order = (id: string) => number

/** All but the one with the greatest `order`. */
function earlierOnes(rivals: readonly DocNode[], order: Order): string[] {
  const ranked = rivals.map(({ id }) => ({ id, rank: order(id) }))
  const winner = ranked.reduce((best, next) =>
    next.rank > best.rank || (next.rank === best.rank && next.id > best.id) ? next : best,
  )
  return ranked.flatMap(({ id }) => (id === winner.id ? [] : id))
}

/** On each track, or only on `parent`: all instruments but the latest. */
export function instrumentLosers(doc: Doc, order: Order = () => -1, parent?: string): Set<string> {
  const tracks =
    parent === undefined ? doc.children(SONG_ID, 'track').map(({ id }) => id) : [parent]
  return new Set(
    tracks.flatMap((track) => {
      const instruments = doc.children(track, 'device').filter(isInstrument)
      return instruments.length < 2 ? [] : earlierOnes(instruments, order)
    }),
  )
}

/** At each beat, all locators but the latest. */
export function locatorLosers(doc: Doc, order: Order = () => -1): Set<string> {
  const places = Map.groupBy(doc.children(SONG_ID, 'locator'), ({ props }) =>
    Math.round(Number(props.time) / SAME_BEAT),
  )
  return new Set(places.values().flatMap((rivals) => earlierOnes(rivals, order)))
}

type Note = Pick<DocNode, 'id' | 'props'>

/** In beats: a note that ends so little after the next begins isn't cut. */
const CUT_TOLERANCE = 1e-9

export interface NoteLimits {
  /** Of notes with one pitch and one start, all but the one with the smallest id. */
  losers: Set<string>
  /** The durations of the notes that Live ends where the next of their pitch begins. */
  cuts: Map<string, number>
}

/** What Live doesn't keep of a clip's notes. */
export function noteLimits(notes: readonly Note[]): NoteLimits {
  const [losers, cuts] = [new Set<string>(), new Map<string, number>()]
  const placed = notes.map(({ id, props: { pitch, start, duration } }) => ({
    id,
    pitch: Number(pitch),
    start: Number(start),
    duration: Number(duration),
  }))
  placed.sort((a, b) => a.pitch - b.pitch || a.start - b.start || (a.id < b.id ? -1 : 1))
  let last = placed[0]
  for (const note of placed.slice(1)) {
    const room = note.pitch === last!.pitch ? note.start - last!.start : Infinity
    if (room === 0) {
      losers.add(note.id)
      continue
    }
    if (room < last!.duration - CUT_TOLERANCE) cuts.set(last!.id, room)
    last = note
  }
  return { losers, cuts }
}

/** A clip's notes as Live holds them, in the order given. */
export function notesInLive<N extends Note>(notes: readonly N[]): N[] {
  const { losers, cuts } = noteLimits(notes)
  return notes
    .filter(({ id }) => !losers.has(id))
    .map((note) => {
      const duration = cuts.get(note.id)
      return duration === undefined ? note : { ...note, props: { ...note.props, duration } }
    })
}
