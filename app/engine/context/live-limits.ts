// The document can hold what one Live can't: two instruments on a track, two locators at one beat, or two
// notes of one pitch at one time. Every peer decides by these rules what its Live shows.
import { SONG_ID } from '@vantoro/core'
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

/** In beats: locators that lie closer are at one place. */
const SAME_TIME = 1e-6

/** At each beat, all locators but the latest. */
export function locatorLosers(doc: Doc, order: Order = () => -1): Set<string> {
  const places = Map.groupBy(doc.children(SONG_ID, 'locator'), ({ props }) =>
    Math.round(Number(props.time) / SAME_TIME),
  )
  return new Set(places.values().flatMap((rivals) => earlierOnes(rivals, order)))
}

type Note = Pick<DocNode, 'id' | 'props'>

/** In beats: a note that ends so little after the next begins isn't cut. */
const CUT_TOLERANCE = 1e-9

/** Of notes with one pitch and one start, all but the one with the smallest id. */
export function noteLoserIds(notes: readonly Note[]): Set<string> {
  const losers = new Set<string>()
  for (const ofPitch of Map.groupBy(notes, ({ props }) => props.pitch).values()) {
    const winners = new Map<unknown, string>()
    for (const { id, props } of ofPitch) {
      const winner = winners.get(props.start)
      if (winner === undefined || id < winner) winners.set(props.start, id)
      if (winner !== undefined) losers.add(id < winner ? winner : id)
    }
  }
  return losers
}

/** The durations of the notes that Live ends where the next of their pitch begins. */
export function noteCuts(
  notes: readonly Note[],
  losers: ReadonlySet<string> = noteLoserIds(notes),
): Map<string, number> {
  const sounding: { id: string; pitch: number; start: number; duration: number }[] = []
  for (const { id, props } of notes) {
    const { pitch, start, duration } = props
    if (typeof pitch !== 'number' || typeof start !== 'number' || typeof duration !== 'number') {
      continue
    }
    if (!losers.has(id)) sounding.push({ id, pitch, start, duration })
  }
  sounding.sort((a, b) => a.pitch - b.pitch || a.start - b.start)
  const cuts = new Map<string, number>()
  for (const [index, { id, pitch, start, duration }] of sounding.entries()) {
    const next = sounding[index + 1]
    if (next?.pitch !== pitch) continue
    const room = next.start - start
    if (room > 0 && room < duration - CUT_TOLERANCE) cuts.set(id, room)
  }
  return cuts
}

/** A clip's notes as Live holds them, in the order given. */
export function notesInLive<N extends Note>(notes: readonly N[]): N[] {
  const losers = noteLoserIds(notes)
  const cuts = noteCuts(notes, losers)
  return notes
    .filter(({ id }) => !losers.has(id))
    .map((note) => {
      const duration = cuts.get(note.id)
      return duration === undefined ? note : { ...note, props: { ...note.props, duration } }
    })
}
