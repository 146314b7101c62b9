// Recording: the clip is there from the start, and its file grows, held open by Live, until the stop.
import { appendFileSync, closeSync, openSync, statSync, writeSync } from 'node:fs'
import type { Point } from '@vantoro/core'
import { drawLane } from '../actions/automation.ts'
import { addClip } from '../actions/clips.ts'
import type { Live } from '../live.ts'
import { byHand, writeSample } from './lever.ts'

const RATE = 44_100
/** Mono, 16 bits. */
const FRAME = 2
const HEADER = 44

function header(bytes: number): Buffer {
  const head = Buffer.alloc(HEADER)
  head.write('RIFF', 0)
  head.writeUInt32LE(bytes === 0 ? 0 : bytes + HEADER - 8, 4)
  head.write('WAVEfmt ', 8)
  head.writeUInt32LE(16, 16)
  head.writeUInt16LE(1, 20)
  head.writeUInt16LE(1, 22)
  head.writeUInt32LE(RATE, 24)
  head.writeUInt32LE(RATE * FRAME, 28)
  head.writeUInt16LE(FRAME, 32)
  head.writeUInt16LE(8 * FRAME, 34)
  head.write('data', 36)
  head.writeUInt32LE(bytes, 40)
  return head
}

export const arm = ({ set }: Live, { track, on = true }: { track: string; on?: boolean }): void =>
  set.edit('live', '', () => set.tree.set(set.get(track, 'track'), '_armed', on))

/** Records on an audio track, into a slot or the Arrangement, until `finishTake`. */
export const record = (live: Live, { track, scene }: { track: string; scene?: string }): string => {
  const { set } = live
  const path = writeSample(live, 'Recorded', header(0))
  const clip = byHand(live, 'Record', () => {
    const place =
      scene === undefined
        ? { view: 'arrangement', start: set.ui.position }
        : { view: 'session', scene }
    return addClip(set, {
      track: set.get(track, 'track'),
      path,
      props: { ...place, length: 0.25 },
    })
  })
  // No Redo starts the recording again.
  set.edit('live', '', () => set.tree.set(clip, '_recording', true))
  // A slot records by itself; Record belongs to the Arrangement.
  if (scene === undefined) set.ui.record(true, true)
  else if (!set.ui.playing) set.ui.play(true, undefined, true)
  return clip.id
}

/** The person stops: the file is whole, and the clip has its length. */
export const finishTake = (
  live: Live,
  { clip: id, seconds }: { clip: string; seconds: number },
): void => {
  const { set } = live
  const clip = set.get(id, 'clip')
  const path = clip.props._path as string
  appendFileSync(path, Buffer.alloc(Math.round(seconds * RATE) * FRAME, 1))
  const file = openSync(path, 'r+')
  writeSync(file, header(statSync(path).size - HEADER), 0, HEADER, 0)
  closeSync(file)
  live.wrote(path)
  if (clip.props.view === 'arrangement') set.ui.record(false, true)
  // One Undo takes back the whole take.
  const end = (): void => {
    const length = (seconds * (set.song.props.tempo as number)) / 60
    const warps = [
      [0, 0],
      [length, seconds],
    ]
    set.put(clip, { length, loopEnd: length, endMarker: length, warps })
  }
  byHand(live, 'Record', end, clip)
  // Nor does an Undo.
  set.edit('live', '', () => set.tree.set(clip, '_recording', false))
}

/**
 * Turns a knob through these values, one at each tick, while the Arrangement records with Automation Arm on. They become
 * points of its lane, in place of those that the song passes meanwhile. Nobody has seen yet whether Live tells of them one
 * by one, as here, or only when the knob is let go (`atOnce`).
 */
export async function recordKnob(
  live: Live,
  {
    id,
    target,
    values,
    atOnce = false,
  }: { id: string; target: string; values: readonly number[]; atOnce?: boolean },
): Promise<void> {
  const { set, inputTracker, options } = live
  if (!set.ui.recording) set.ui.record(true, true)
  inputTracker.hold()
  const from = set.ui.position
  const turned: Point[] = []
  const write = (goesOn: boolean): void => {
    const to = set.ui.position
    const others = set.tree.lane(id, target)?.points.filter(([at]) => at! < from || at! > to) ?? []
    const points = [...others, ...turned].sort(([a], [b]) => a! - b!)
    const draw = (): void => drawLane(set, set.get(id), target, points)
    set.edit('person', 'Record Automation', draw, goesOn)
  }
  try {
    for (const value of values) {
      turned.push([set.ui.position, Math.fround(value)])
      if (!atOnce) write(turned.length > 1)
      await live.pass(options.tickMs)
    }
    if (atOnce) write(false)
  } finally {
    inputTracker.release()
  }
}
