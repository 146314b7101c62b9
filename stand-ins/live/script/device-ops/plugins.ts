import type { Live } from '../../live.ts'
import type { Message } from '../client.ts'

export function plugins({ rig }: Live): Message {
  return {
    vst3: rig.plugins.length,
    vst2: 0,
    scanning: false,
    gates: { vst3: true, vst2: true },
    opened: [],
    player: { installed: true, fx: true, tap: true },
  }
}
