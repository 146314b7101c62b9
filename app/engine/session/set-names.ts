// What a session and its Set are called.

export const UNTITLED = 'Untitled'

export const newSessionTitle = (given: string | undefined, setName: string | undefined): string =>
  given?.trim() || setName?.trim() || UNTITLED

/** The file's name without ".als", from a path of either system. */
export const setNameOfPath = (path: string): string =>
  path.replace(/^.*[\\/]/s, '').replace(/\.als$/i, '')
