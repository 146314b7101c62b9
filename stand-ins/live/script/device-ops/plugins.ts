import type { Live } from '../../live.ts'
import type { Message } from '../client.ts'
import { playerFlags } from '../welcome.ts'

export function plugins(live: Live): Message {
  const { rig } = live
  return {
    vst3: rig.plugins.length,
    vst2: 0,
    scanning: false,
    gates: { vst3: true, vst2: true },
    opened: [],
    player: playerFlags(live),
  }
}
