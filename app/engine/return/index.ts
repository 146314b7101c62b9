// Coming back to a session: what Live's files became meanwhile, and the conflicts of a merge.
export * from './conflicts/index.ts'
export * from './files/index.ts'
export * from './folder/index.ts'
export { carriedKey, clearedValue, resumeKeyOf } from './key-classes.ts'
export { NOT_KNOWN, presetTogether, sameByHash, setBase, soundTogether } from './merge-base.ts'
export * from './state-watch/index.ts'
