// The engine's top object, and the types that it shares with the main process and the window.
export type * from './types/index.ts'
