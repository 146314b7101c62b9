// Distinguishes a change of a plug-in's sound from bytes of its state that change by themselves.
export { sameJsonSound } from './json-sound.ts'
export { calm } from './regions.ts'
export { StateWatch, componentOf } from './state-watch.ts'
