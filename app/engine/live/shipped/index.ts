// The programs that ship with the app and read what Live holds open.
export { BorrowError } from './borrow-error.ts'
export { runHelper } from './run-helper.ts'
export { LIVE_PROGRAM, borrow, liveTakeReader, takesHelper } from './take-reader.ts'
export type { TakeReader } from './take-reader.ts'
