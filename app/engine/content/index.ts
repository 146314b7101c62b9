// Whether a plug-in's sound is the same here as on its author's computer, and the sandboxes in which
// other peers' plug-in states run.
export * from './checks/index.ts'
export * from './lend/index.ts'
export * from './messages/index.ts'
export * from './relocation/index.ts'
export * from './sandbox/index.ts'
export * from './shares/index.ts'
export * from './states/index.ts'
export * from './vendors/index.ts'
