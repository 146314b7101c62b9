// Recording: the clip is there from the start, and its file grows, held open by Live, until the stop.
import { appendFileSync, closeSync, openSync, statSync, writeSync } from 'node:fs'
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
