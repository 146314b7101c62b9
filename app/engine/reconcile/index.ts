// The document's changes become commands for Live; arrangement automation.
export * from './automation/index.ts'
