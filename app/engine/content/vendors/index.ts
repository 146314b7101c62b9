// Where plug-in vendors keep their content libraries.
export { macNiLibraries, parseNiRegistry, plistJson, regQuery } from './native-instruments.ts'
export * from './vendor-book.ts'
export * from './vendor-folders.ts'
