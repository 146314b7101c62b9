// What every flow of the service is built on.
export { ConfigStore } from './config-store.ts'
export * from './context.ts'
export { START_STAGES, STOP_STAGES } from './flow.ts'
export type { CallTable, Flow, Params, StartStage } from './flow.ts'
export type {
  PlayerHook,
  PrivateHosting,
  PrivateHostingHook,
  ResumeHook,
  SwitchHook,
  ServiceHooks,
} from './hooks.ts'
export type * from './options.ts'
export * from './service-error.ts'
export { StateStore } from './state-store.ts'
