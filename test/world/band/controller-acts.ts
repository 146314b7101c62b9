// What people do without mouse or keyboard: with the knobs and faders of a MIDI controller.
import type { Action } from './actions.ts'

export const CONTROLLER_ACTS: Record<string, Action> = {}
