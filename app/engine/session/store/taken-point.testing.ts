// For tests outside this folder.
export { takenPoint } from './resume-point.ts'
