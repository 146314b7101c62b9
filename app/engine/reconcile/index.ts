// The document's changes become commands for Live; arrangement automation.
export { ArrangementAutomation, LiveMemoryIO, laneKey, saveKeys } from './automation/index.ts'
export type {
  AutomationIo,
  AutomationOutcome,
  AutomationSnapshot,
  AutomationStart,
  LaneRecord,
} from './automation/index.ts'
export { BUILD_MAX_MS, BUILD_PERSON_MS, BUILD_QUIET_MS, BuildGuard } from './build-guard.ts'
export type { BuildGuardOptions } from './build-guard.ts'
export type { TakeMove } from './clashes/take-clashes.ts'
export type {
  Activity,
  AppliedStats,
  InstrumentClashOptions,
  ReconcilerEvents,
  TakeClashOptions,
} from './options.ts'
export {
  expectedName,
  isPlanned,
  kindDiffers,
  linkSignature,
  plan,
  treeOrder,
} from './planner/index.ts'
export type { Abilities, PlanDeps, PlanResult, PlannedCommand } from './planner/index.ts'
export { Reconciler } from './reconciler.ts'
export type { PauseOptions } from './waits/pause-gate.ts'
