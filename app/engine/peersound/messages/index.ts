// One sentence for each situation in which a plug-in's sound is made for, or heard from, another peer.
export * from './hearing.ts'
export * from './limited.ts'
export * from './live-list.ts'
export * from './making.ts'
export { listOfNames } from './names.ts'
