// Live's changes become operations, and what devices hold becomes files.
export * from './contents/index.ts'
