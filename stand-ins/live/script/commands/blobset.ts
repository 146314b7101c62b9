/*
 * Reads the bytes of the file that the command names, puts them into a device and answers with
 * their checksum.
 */
import { giveData } from '../../actions/contents.ts'
import type { Live } from '../../live.ts'
import { crc } from '../../devices/contents.ts'
import { bytesOf, text, type Command, type Result } from './fields.ts'

/** Gives a Max patch its own data. */
export function blobset({ set }: Live, command: Command): Result {
  const device = set.get(text(command, 'id'), 'device')
  const blob = bytesOf(command)
  const own = device.inside?.blob
  // With the habit `patchData`, an empty file doesn't replace data that is there: the answer has
  // the old data's checksum, and `kept`.
  if (blob.length === 0 && own?.length && set.habits.has('patchData')) {
    return { crc: crc(own), kept: true }
  }
  giveData(set, device, blob)
  return { crc: crc(blob) }
}
