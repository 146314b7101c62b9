// Conflict records on this computer: previews, decisions, and what the person is told.
export type { ConflictChoices } from './choices.ts'
export { Conflicts } from './conflicts.ts'
export { decidesHere, opsIn } from './records.ts'
export type { ConflictView, Me } from './records.ts'
export { scenesNow } from './versions.ts'
