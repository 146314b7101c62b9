// What every flow of the service is built on.
export { ConfigStore } from './config-store.ts'
export * from './context.ts'
export * from './flow.ts'
export type * from './hooks.ts'
export type * from './options.ts'
export * from './service-error.ts'
export { StateStore } from './state-store.ts'
