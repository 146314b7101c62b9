// A session of several people in one process, for tests of everything that a session does.
export { Peer } from './peer.ts'
export { SMALL_SONG, assertSame, set, world } from './world.ts'
export type { World } from './world.ts'
export * from './random-session.ts'
export * from './simulation/index.ts'
export * from './band/index.ts'
export { automationOf, randomAutomation } from './random-automation.ts'
export * from './workstation/index.ts'
