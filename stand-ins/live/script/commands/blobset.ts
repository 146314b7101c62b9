import type { Live } from '../../live.ts'
import { blobDigest, crc } from '../../devices/contents.ts'
import { bytesOf, text, type Command, type Result } from './fields.ts'

/** Gives a Max patch its own data. */
export function blobset({ set }: Live, command: Command): Result {
  const device = set.get(text(command, 'id'), 'device')
  const blob = bytesOf(command)
  set.tree.fill(device, { ...device.inside, blob })
  set.tree.set(device, '_blobsig', blobDigest(blob))
  return { crc: crc(blob) }
}
