// The folder of the shared files may lie on a drive that comes and goes. What is known of a missing
// one, and how it is said: in a title, to someone who waits, of a failure, and to refuse an action.

export type MissingWhy = 'drive' | 'denied' | 'folder' | 'unanswering'

export interface PlaceMissing {
  why: MissingWhy
  /** The drive's name, as messages call it. */
  drive: string
  path: string
  /** The system's error code. */
  code: string
}

export interface PlaceState {
  /** Where the files are: the home path, or what it links to. */
  path: string
  linked: boolean
  missing: PlaceMissing | null
  /** For one probe: the result may be transient. */
  unsure?: boolean
}

type Words = Record<MissingWhy, (missing: PlaceMissing) => string>

const TITLE: Words = {
  drive: ({ drive }) => `${drive} isn't connected`,
  denied: ({ drive }) => `Vantoro can't use ${drive}`,
  unanswering: ({ drive }) => `${drive} isn't answering`,
  folder: () => "The folder with Vantoro's files isn't there",
}

const WAIT: Words = {
  drive: ({ drive }) => `Waiting for ${drive} to be connected: Vantoro keeps its files on it`,
  denied: ({ drive }) =>
    `Waiting for Vantoro's folder on ${drive} to be usable again: it can't be opened or written now`,
  unanswering: ({ drive }) => `Waiting for ${drive} to answer again: Vantoro keeps its files on it`,
  folder: ({ path }) => `Waiting for the folder ${path} to be back: Vantoro keeps its files in it`,
}

const TROUBLE: Words = {
  drive: ({ drive }) => `${drive} isn't connected (Vantoro keeps its files on it)`,
  denied: ({ drive }) => `Vantoro can't open or write its folder on ${drive}`,
  unanswering: ({ drive }) => `${drive} isn't answering (Vantoro keeps its files on it)`,
  folder: ({ path }) => `the folder ${path} isn't there any more (Vantoro keeps its files in it)`,
}

const REFUSAL: Words = {
  drive: ({ drive }) => `Connect ${drive} first: Vantoro keeps its files on it.`,
  denied: ({ drive }) =>
    `Vantoro can't open or write its folder on ${drive} (it may be locked or write-protected, or ` +
    "this account isn't allowed to). Unlock it first, or choose another place for Vantoro's files.",
  unanswering: ({ drive }) => `${drive} isn't answering. Try again in a moment.`,
  folder: ({ path }) =>
    `${path} isn't there any more, and Vantoro keeps its files in it. Put the folder back, or ` +
    "choose another place for Vantoro's files.",
}

export const missingTitle = (missing: PlaceMissing): string => TITLE[missing.why](missing)
export const missingWaitText = (missing: PlaceMissing): string => WAIT[missing.why](missing)
export const missingTrouble = (missing: PlaceMissing): string => TROUBLE[missing.why](missing)
export const missingRefusal = (missing: PlaceMissing): string =>
  REFUSAL[missing.code === 'ETIMEDOUT' ? 'unanswering' : missing.why](missing)

/** A file operation failed because the folder of the shared files is unreachable. */
export class PlaceGoneError extends Error {
  override readonly name = 'PlaceGoneError'
  readonly code = 'EPLACEGONE'
  readonly missing: PlaceMissing

  constructor(missing: PlaceMissing, cause: unknown) {
    super(missingTrouble(missing), { cause })
    this.missing = missing
  }
}
