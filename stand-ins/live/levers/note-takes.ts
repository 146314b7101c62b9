// Notes that somebody plays on a keyboard or pads into a clip that records. Live has each once its key is released, and
// that is no input of the computer's own keys and mouse.
import { addClip, endOf, startOf } from '../actions/clips.ts'
import { changeNotes } from '../actions/notes.ts'
import type { Live } from '../live.ts'
import { Refusal } from '../set/objects.ts'
import type { LiveObject } from '../set/objects.ts'
import { byHand } from './lever.ts'

const BAR = 4

interface NoteTake {
  /** Where the song was as a new clip began; null while notes are added to what a clip holds. */
  begun: number | null
  /** Notes go to the nearest of these beats. */
  grid: number
  /** Undo takes back what was played since the clip's loop began again, or else the whole take. */
  stepPerTurn: boolean
  /** What the undo step of now made first. */
  step: LiveObject | null
  turn: number
}

const takes = new WeakMap<LiveObject, NoteTake>()

const toGrid = (beat: number, grid: number): number =>
  grid === 0 ? beat : Math.round(beat / grid) * grid

const isArranged = ({ props }: LiveObject): boolean => props.view === 'arrangement'

interface Recording extends Partial<Pick<NoteTake, 'grid' | 'stepPerTurn'>> {
  track?: string
  scene?: string
  clip?: string
  /** Bars that are counted first. */
  countIn?: number
  /** Whether the clip says that Live records into it. */
  marked?: boolean
}

/**
 * Records notes until `finishNotes`: on a track, as a new clip in the Arrangement or a slot, or into `clip`, which keeps
 * what it holds. How Live tells of the latter isn't known, so that `marked` and `stepPerTurn` can be either way.
 */
export async function recordNotes(
  live: Live,
  {
    track = '',
    scene,
    clip: into,
    countIn = 0,
    grid = 0,
    stepPerTurn = true,
    marked = true,
  }: Recording,
): Promise<string> {
  const { set, playerFeed } = live
  // The song stands meanwhile.
  if (countIn > 0) await live.pass((countIn * BAR * 60_000) / (set.song.props.tempo as number))
  const begun = into === undefined ? set.ui.position : null
  const add = (): LiveObject => {
    const place =
      scene === undefined ? { view: 'arrangement', start: begun! } : { view: 'session', scene }
    return addClip(set, { track: set.get(track, 'track'), props: { ...place, length: 0.25 } })
  }
  const clip = into === undefined ? byHand(live, 'Record', add) : set.get(into, 'clip')
  takes.set(clip, { begun, grid, stepPerTurn, step: begun === null ? null : clip, turn: 0 })
  if (marked) set.edit('live', '', () => set.tree.set(clip, '_recording', true))
  if (isArranged(clip)) set.ui.record(true, true)
  else if (begun === null && playerFeed.launched.get(clip.parent!)?.clip !== clip)
    set.ui.launch('clip', clip.id, true)
  else if (!set.ui.playing) set.ui.play(true, undefined, true)
  return clip.id
}

const takeOf = (clip: LiveObject): NoteTake => {
  const take = takes.get(clip)
  if (!take) throw new Refusal('failed', 'Live doesn’t record into this clip')
  return take
}

/** How far into the clip the song is by now. */
function beatsInto({ set, playerFeed }: Live, clip: LiveObject, { begun }: NoteTake): number {
  const { position } = set.ui
  const launched = playerFeed.launched.get(clip.parent!)
  const isThere = isArranged(clip) ? position <= endOf(clip) : launched?.clip === clip
  const into = position - (begun ?? (isArranged(clip) ? startOf(clip) : (launched?.at ?? 0)))
  if (into < 0 || (begun === null && !isThere))
    throw new Refusal('failed', 'The song isn’t in this clip')
  return into
}

/** A new clip has come to this beat. How often Live tells that isn't known: here it does with each note. */
const grow = (live: Live, clip: LiveObject, length: number): void =>
  void live.set.put(clip, { length, loopEnd: length, endMarker: length })

/** A key is released that was held so long. */
export const playNote = (
  live: Live,
  { clip: id, pitch = 60, seconds = 0.25 }: { clip: string; pitch?: number; seconds?: number },
): string => {
  const { set } = live
  const clip = set.get(id, 'clip')
  const take = takeOf(clip)
  const end = beatsInto(live, clip, take)
  const duration = (seconds * (set.song.props.tempo as number)) / 60
  let start = Math.max(0, end - duration)
  if (take.begun === null) start = placeInLoop(clip, take, start)
  const play = (): LiveObject => {
    if (take.begun !== null) grow(live, clip, end)
    return changeNotes(set, clip, { add: [{ props: { pitch, start, duration } }] })[0]!
  }
  const note = set.edit('person', 'Record', play, take.step ?? undefined)
  take.step ??= note
  return note.id
}

function placeInLoop({ props }: LiveObject, take: NoteTake, into: number): number {
  const [from, to] = [props.loopStart as number, props.loopEnd as number]
  const beat = into + (props.startMarker as number)
  const turn = props.looping && beat >= to ? Math.floor((beat - from) / (to - from)) : 0
  // A key may be held longer than another that was struck after it.
  if (take.stepPerTurn && turn > take.turn) [take.step, take.turn] = [null, turn]
  const start = toGrid(beat - turn * (to - from), take.grid)
  return props.looping && start >= to ? from : start
}

/** The person stops. */
export const finishNotes = (live: Live, { clip: id }: { clip: string }): void => {
  const { set } = live
  const clip = set.get(id, 'clip')
  const { begun, grid } = takeOf(clip)
  const beats = Math.max(set.ui.position - (begun ?? 0), clip.props.length as number)
  takes.delete(clip)
  if (isArranged(clip)) set.ui.record(false, true)
  if (begun !== null) {
    const length = isArranged(clip) ? beats : Math.ceil(beats / BAR) * BAR
    byHand(live, 'Record', () => grow(live, clip, length), clip)
  }
  set.edit('live', '', () => set.tree.set(clip, '_recording', false))
  if (begun === null || grid === 0) return
  // A step of its own: Undo gives what was played.
  byHand(live, 'Quantize', () => {
    for (const note of set.tree.children(clip.id, 'note'))
      set.put(note, { start: toGrid(note.props.start as number, grid) })
  })
}
