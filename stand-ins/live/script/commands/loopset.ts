import { word } from '../../set/objects.ts'
import type { Live } from '../../live.ts'
import { bytesOf, maybeText, text, type Command, type Result } from './fields.ts'

/** Puts a loop into a Looper, or clears it. That is no recording: the count stays. */
export function loopset({ set }: Live, command: Command): Result {
  const device = set.get(text(command, 'id'), 'device')
  const path = maybeText(command, 'path')
  const { loop: _, ...inside } = device.inside ?? {}
  set.tree.fill(device, path === undefined ? inside : { ...inside, loop: bytesOf(command) })
  const recordings = word(device.props._loop ?? '0:0').split(':')[0]
  set.tree.set(device, '_loop', `${recordings}:${path === undefined ? 0 : 1}`)
  return {}
}
