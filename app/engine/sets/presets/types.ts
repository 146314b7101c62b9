// The records that describe a preset's files and devices.

/** One `FileRef` element. Children that are missing read as 0 or as the empty text. */
export interface FileRefBlock {
  start: number
  end: number
  /** How Live finds the file: 0 by `path` alone, 5 in a pack, 7 among what comes with Live. */
  relType: number
  path: string
  pack: string
  packId: string
  relPath: string
  size: number
  crc: number
  /** It names the preset that a device was loaded from. */
  inPresetRef: boolean
  /** It notes where a sample once came from. Like a preset reference, it is no file that plays. */
  isOrigin: boolean
}

export interface PackRef {
  relType: number
  relPath: string
  packName: string
  packId: string
}

export interface PackSample {
  pack: PackRef
  /** Of the shared copy, when there is one. */
  sha?: string
  size: number
  crc: number
}

/** What becomes of one `FileRef` element in a template. */
export type TemplatePlan =
  /** It points at the shared copy, and with `pack` at its pack too. */
  | { kind: 'file'; sha: string; pack?: PackRef }
  | { kind: 'pack'; pack: PackRef }
  /** It keeps only the file's name. */
  | { kind: 'local' }

/** The devices of a preset that this edition of Live can't run. */
export interface BeyondEdition {
  /** The preset's own device is among them. */
  own: boolean
  found: { key: string; name: string; max: boolean }[]
}
