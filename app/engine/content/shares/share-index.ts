// "shares.json": the drive letters that this computer made, and the shared folders that are complete in
// its store. The file is never written over while it can't be read.
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { fieldsOf, isPlainObject, messageOf } from '@vantoro/core'
import type { Logger } from '@vantoro/core'
import { IndexFile, readJson } from '../../live/index.ts'
import type { Computer } from '../../live/index.ts'
import type { Subst } from '../../storage/index.ts'
import { ShareDrive } from './share-drive.ts'
import { faceKey, segmentsOf, topOf } from './share-store.ts'
import type { SharedFolder } from './share-store.ts'

interface Held {
  /** The SHA-256 of the folder's list. */
  list: string
  files: number
  bytes: number
}

type IndexComputer = Pick<Computer, 'clock' | 'folders'>

const indexFile = (dir: string): string => join(dir, 'render', 'content', 'shares.json')

const versionOne = (stored: unknown): Record<string, unknown> =>
  isPlainObject(stored) && stored.v === 1 ? stored : {}

const lettersIn = ({ letters }: Record<string, unknown>): string[] =>
  Array.isArray(letters)
    ? letters.filter((item) => typeof item === 'string' && /^[A-Z]$/.test(item))
    : []

/** Drive letters end with the Windows session. Answers those that point at the store again. */
export async function restoreShareDrives(
  folder: string,
  subst: Subst,
  log: Logger,
  computer: IndexComputer,
): Promise<string[]> {
  const drive = new ShareDrive(join(folder, 'shared'), subst, computer, log)
  const made: string[] = []
  for (const letter of lettersIn(versionOne(await readJson(indexFile(folder))))) {
    if ((await drive.ensure(letter)) === null) made.push(letter)
  }
  return made
}

/** The key is in lower case, the folders aren't. */
function faceExists(store: string, key: string): boolean {
  let folder = store
  try {
    for (const segment of segmentsOf(key)) {
      const name = readdirSync(folder).find((entry) => entry.toLowerCase() === segment)
      if (name === undefined) return false
      folder = join(folder, name)
    }
  } catch {
    return false
  }
  return true
}

export class ShareIndex {
  private readonly file: IndexFile
  private readonly store: string
  private readonly computer: IndexComputer
  private readonly log: Logger
  private known = new Set<string>()
  /** By `faceKey`. */
  private readonly have = new Map<string, Held>()
  /**
   * By `faceKey` and list: what `have` said of a folder before. Earlier versions made a list for each order of
   * its files, and were one to displace the other, both would be fetched and checked for ever.
   */
  private readonly before = new Map<string, Held>()

  constructor(dir: string, store: string, computer: IndexComputer, log: Logger) {
    this.file = new IndexFile(indexFile(dir), computer, (stored) => this.merge(versionOne(stored)))
    this.store = store
    this.computer = computer
    this.log = log
  }

  letters(): string[] {
    return [...this.known]
  }

  /** Whether it is new. */
  noteLetter(letter: string): boolean {
    if (this.known.has(letter)) return false
    this.known.add(letter)
    void this.save()
    return true
  }

  /** What the store holds of the folder, if it holds all the files of this very list. */
  held({ dir, list }: SharedFolder): Held | undefined {
    const held = this.have.get(faceKey(dir))
    return held?.list === list.sha256 ? held : this.before.get(`${faceKey(dir)}|${list.sha256}`)
  }

  holdsUnder(top: string): boolean {
    return this.have.keys().some((face) => topOf(face) === top)
  }

  /** The face that a path below the store lies under, spelled as there. */
  faceOf(path: string): string | undefined {
    const segments = segmentsOf(path).filter((segment) => segment !== '')
    for (let length = segments.length - 1; length > 0; length--) {
      const face = segments.slice(0, length).join('\\')
      if (this.have.has(faceKey(face))) return face
    }
    return undefined
  }

  /** Counts at once; resolves when it is written, and never fails. */
  noteHeld(folders: readonly SharedFolder[]): Promise<void> {
    for (const { dir, list, files, bytes } of folders) {
      const key = faceKey(dir)
      const known = this.have.get(key)
      if (known) this.before.set(`${key}|${known.list}`, known)
      // The newest: the storage folder knows the files by the list that lies on the disk.
      this.have.set(key, { list: list.sha256, files, bytes })
    }
    return this.save()
  }

  /** False while the file can't be read. */
  load(): boolean {
    return this.file.load()
  }

  private merge(stored: Record<string, unknown>): void {
    this.known = new Set([...lettersIn(stored), ...this.known])
    for (const [face, entry] of Object.entries(fieldsOf(stored.have))) {
      const { list, files, bytes } = fieldsOf(entry)
      const key = faceKey(face)
      if (typeof list !== 'string' || typeof files !== 'number' || this.have.has(key)) continue
      if (faceExists(this.store, key))
        this.have.set(key, { list, files, bytes: typeof bytes === 'number' ? bytes : 0 })
    }
  }

  private async save(): Promise<void> {
    try {
      await this.file.save(() => {
        this.computer.folders.assertFolderKnownIn(this.store, false)
        return { v: 1, letters: this.letters(), have: Object.fromEntries(this.have) }
      })
    } catch (error) {
      this.log.debug("the shares' index couldn't be kept", { error: messageOf(error) })
    }
  }
}
