// Keeps automation lanes and clip envelopes in step with Live, and does so in real time where it can.
export type { AutomationIo, LaneRecord } from '../../sets/index.ts'
export { ArrangementAutomation, saveKeys } from './arrangement-automation.ts'
export type { AutomationStart } from './arrangement-automation.ts'
export { laneKey } from './lane-ids.ts'
export { LiveMemoryIO } from './live-memory-io.ts'
