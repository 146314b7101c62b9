// What lies in a Live's preferences folder: its Control Surface slots and its log.
export * from './live-log.ts'
export * from './live-run.ts'
export * from './slot-bytes.ts'
export * from './surfaces.ts'
