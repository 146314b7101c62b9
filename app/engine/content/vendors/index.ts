// Where plug-in vendors keep their content libraries.
export { macNiLibraries, plistJson, windowsNiLibraries } from './native-instruments.ts'
export * from './vendor-book.ts'
export * from './vendor-folders.ts'
