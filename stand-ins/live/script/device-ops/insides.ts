/*
 * Writes bytes that a device holds (a plug-in's state, a blob or a loop) to a new file in the
 * exports folder and answers with its path, size and checksum. Blobs and loops are only read,
 * while asking for a plug-in's state can change the device.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Live } from '../../live.ts'
import { pluginAt } from '../../actions/plugins.ts'
import { crc, markedState, soundCrc } from '../../devices/contents.ts'
import { Refusal } from '../../set/objects.ts'
import type { Message } from '../client.ts'
import { maybeText, text } from '../commands/fields.ts'

function write(live: Live, bytes: Uint8Array): { path: string; size: number; crc: number } {
  const path = join(live.install.exports, live.newId(12))
  writeFileSync(path, bytes)
  live.wrote(path)
  return { path, size: bytes.length, crc: crc(bytes) }
}

const NOTHING = new Uint8Array()
const LARGEST_BLOB = 256 * 1024
/** Frames of stereo sound in 32-bit floats. */
const FRAME = 8

export function pstate(live: Live, request: Message): Message {
  const { set } = live
  const device = set.get(text(request, 'id'), 'device')
  const { id, sound: held, digestOf, give } = pluginAt(set, device, maybeText(request, 'inner'))
  if (!held) throw new Refusal('not_loaded', 'The plug-in isn’t loaded here')
  // With this habit the state gets a new mark at each read. The marked bytes go back through give,
  // so that the plug-in is given what the file holds.
  const sound = set.habits.has('soundNoise') ? markedState(held, live.newId(8)) : held
  if (sound !== held) set.edit('live', '', () => give(sound))
  if (request.peek !== true) {
    set.edit('live', '', () => set.tree.set(device, '_pread', live.clock.now()))
  }
  // The order matters: this crc replaces the one that write() took over all the bytes.
  return { ...write(live, sound), crc: soundCrc(sound), uid: id, pstate: digestOf(sound) }
}

export function blobget(live: Live, { id }: Message): Message {
  const blob = live.set.get(String(id), 'device').inside?.blob ?? NOTHING
  if (blob.length > LARGEST_BLOB) throw new Refusal('unreadable', 'The patch’s data is too large')
  // An absent blob still yields an empty file, so has tells the two cases apart by length, as 0 or
  // 1.
  return { ...write(live, blob), n: blob.length, has: blob.length > 0 ? 1 : 0 }
}

export function loopget(live: Live, { id }: Message): Message {
  const loop = live.set.get(String(id), 'device').inside?.loop ?? NOTHING
  // An incomplete last frame isn't counted: 20 bytes make 2 frames, though the file keeps all 20.
  return { ...write(live, loop), frames: Math.floor(loop.length / FRAME), channels: 2 }
}
