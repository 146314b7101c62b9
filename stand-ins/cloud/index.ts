// The maker's online services, played for development and tests.
export { Cloud } from './cloud.ts'
export { HostedRelay } from './hosted-relay/hosted-relay.ts'
export type { PassingFrame } from './passages/passage-service.ts'
