/** The take reader failed. Its own codes come through as they are. */
export class BorrowError extends Error {
  override readonly name = 'BorrowError'
  readonly code: string
  /** The Windows error behind it, when the reader reports one. */
  readonly win32?: number

  constructor(code: string, message: string, win32?: number) {
    super(message)
    this.code = code
    if (win32 !== undefined) this.win32 = win32
  }
}
