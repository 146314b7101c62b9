// Whether and why a relay can or can't be reached, and what a session link leads to.
export { isLocalUrl, isLoopbackUrl } from './local-address.ts'
export { reasonOf } from './network-reason.ts'
export { NetWatch } from './net-watch.ts'
export { keepWorkingText, offlineReason, offlineText } from './offline.ts'
export type { OfflineReason, OfflineRefusal } from './offline.ts'
export { probeRelay } from './relay-probe.ts'
export type { RelayProbe } from './relay-probe.ts'
export {
  checkRelayProtocol,
  RelayUnreachableError,
  SessionGoneError,
  checkSession,
  giverAmong,
} from './session-check.ts'
export type { PresentPerson, SessionCheck } from './session-check.ts'
