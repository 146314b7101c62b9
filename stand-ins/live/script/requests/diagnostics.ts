// Diagnostic requests.
import type { Live } from '../../live.ts'
import type { Message } from '../client.ts'

const report = ({ set, habits }: Live): Message => ({
  objects: set.tree.size,
  lanes: set.tree.allLanes().length,
  habits: habits.list(),
})

export const probe = (live: Live): Message => ({ report: report(live) })
export const shadows = (live: Live): Message => ({
  report: { tracks: [...live.addOns.shadows.keys()] },
})
export const introspect = (live: Live): Message => report(live)
export const debug = (live: Live): Message => ({ result: report(live) })
