// How this computer gets into sessions: their links, who it is there, and the lines to their relays.
export * from './links/index.ts'
export * from './passage/index.ts'
export * from './people/index.ts'
export * from './transport/index.ts'
