// How the engine reaches relays, hosts and checks sessions, and keeps the files they share.
export { ApiError } from '../access/index.ts'
export * from './files/index.ts'
export * from './hosting/index.ts'
export * from './place/index.ts'
export * from './reach/index.ts'
export * from './relay/index.ts'
export * from './space/index.ts'
