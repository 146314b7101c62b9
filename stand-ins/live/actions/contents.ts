// A Max device's data and a Looper's loop.
import { blobDigest } from '../devices/contents.ts'
import { asText, type LiveObject } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'

export function giveData(set: OpenSet, device: LiveObject, blob: Uint8Array): void {
  set.tree.fill(device, { ...device.inside, blob })
  set.tree.set(device, '_blobsig', blobDigest(blob))
}

/** Only the person's recording or clearing counts as an edit of the loop. */
export function giveLoop(set: OpenSet, device: LiveObject, loop: Uint8Array | undefined): void {
  const { loop: _, ...inside } = device.inside ?? {}
  set.tree.fill(device, loop ? { ...inside, loop } : inside)
  const edits = parseInt(asText(device.props._loop ?? '0')) + (set.by === 'person' ? 1 : 0)
  set.tree.set(device, '_loop', `${edits}:${loop ? 1 : 0}`)
}
