// Where plug-in vendors keep their content libraries.
export * from './vendor-book.ts'
export * from './vendor-folders.ts'
