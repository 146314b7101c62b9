// How this computer gets into sessions: their links, who it is there, and the lines to their relays.
export * from './passage/index.ts'
export * from './transport/index.ts'
