// The window bridge. It runs inside the page, so nothing here may import anything of Node.
export { LEND_ARGUMENT, createBridge } from './window-bridge.ts'
export type {
  CallAnswer,
  WindowRequests,
  WindowPushes,
  PageChannels,
  WindowApi,
  PageProcess,
} from './window-bridge.ts'
