// What people do with devices and Live's browser each week, beyond loading one and turning its knobs.
import type { Action } from './actions.ts'

export const DEVICE_ACTS: Record<string, Action> = {
  moveToTrack: ({ hand, any }) => hand.move({ id: any('device'), track: any('track') }),
}
