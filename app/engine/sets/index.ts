// Live's Set and preset files.
export * from './presets/index.ts'
