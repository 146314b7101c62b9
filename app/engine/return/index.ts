// Coming back to a session: what Live's files became meanwhile, and the conflicts of a merge.
export * from './state-watch/index.ts'
