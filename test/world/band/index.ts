// Musicians who run whole sessions in a simulation, and the comparison of their Sets.
export { band } from './band.ts'
export type { Band, BandOptions } from './band.ts'
export { Musician } from './musician.ts'
export type { MusicianOptions } from './musician.ts'
export { assertSameSets, describeSet, differences, differencesBetween } from './same-sets.ts'
export { runRandomBand } from './random-band.ts'
export { ACTIONS, picker } from './actions.ts'
export type { Turn } from './actions.ts'
