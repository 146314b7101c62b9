// The public entry of the core: the session document, its schema, the sync protocol and its client, the
// offline merge, and change descriptions.
export * from './base/index.ts'
export * from './schema/index.ts'
export * from './document/index.ts'
export * from './protocol/index.ts'
export * from './pictures/index.ts'
export * from './account/index.ts'
export * from './words/index.ts'
export * from './merge/index.ts'
export * from './client/index.ts'
