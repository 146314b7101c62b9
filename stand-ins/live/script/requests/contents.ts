import type { Live } from '../../live.ts'
import type { Message } from '../client.ts'

/** How much the Set holds. The devices that every new Set has on its returns don't count. */
export function contents({ set }: Live): Message {
  const tracks = set.tree.order('tracks')
  let clips = 0
  let devices = 0
  for (const id of tracks) {
    clips += set.tree.children(id, 'clip').length
    devices += set.tree.order(`devices:${id}`).length
  }
  devices += set.tree.order('devices:master').length
  return { tracks: tracks.length, clips, devices }
}
