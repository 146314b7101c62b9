// Where copies of shared files were put into the person's projects: the index `copies.json` of the
// storage folder. It tells where a copy is, not that nobody has edited it since.
import { dirname, join } from 'node:path'
import { SHA256_RE, isPlainObject, pause } from '@vantoro/core'
import type { Logger } from '@vantoro/core'
import { fileExists, replaceFile, sameStamp } from '../../live/index.ts'
import type { Computer, FileStamp } from '../../live/index.ts'
import { normPath } from '../disk/index.ts'
import { statFile } from './stat-file.ts'

export const IMPORT_DIR = join('Samples', 'Imported', 'Vantoro')
/** Where earlier versions put them. */
const OLD_IMPORT_DIR = join('Samples', 'Imported', 'Kestrin')

const WRITE_EVERY_MS = 250

type Host = Pick<Computer, 'clock' | 'folders' | 'platform'>

export class ProjectCopies {
  private readonly path: string
  private readonly log: Logger
  private readonly computer: Host
  private readonly copies = new Map<string, string[]>()
  private readonly contents = new Map<string, string>()
  private loaded = false
  /** The index as this session last read or wrote it. */
  private stamp: FileStamp | null = null
  private lastWrite: Promise<void> = Promise.resolve()
  private writtenAt = -Infinity
  private nextWrite: Promise<void> | null = null

  constructor(folder: string, log: Logger, computer: Host) {
    this.path = join(folder, 'copies.json')
    this.log = log
    this.computer = computer
  }

  /** Where copies of the content were put; only those of one project when it is given. */
  of(sha256: string, project?: string): string[] {
    this.load()
    const folders =
      project && [IMPORT_DIR, OLD_IMPORT_DIR].map((dir) => this.key(join(project, dir)))
    return (this.copies.get(sha256) ?? []).filter(
      (path) => !folders || folders.includes(this.key(dirname(path))),
    )
  }

  /** The content of which the path is a copy. */
  contentOf(path: string): string | null {
    this.load()
    return this.contents.get(this.key(path)) ?? null
  }

  /** Resolves when it is persisted, or that has failed. */
  async add(sha256: string, path: string): Promise<void> {
    const key = this.key(path)
    const before = this.contentOf(path)
    if (before !== null && before !== sha256) {
      const others = this.copies.get(before)!.filter((copy) => this.key(copy) !== key)
      this.copies.set(before, others)
    }
    const others = (this.copies.get(sha256) ?? []).filter((copy) => this.key(copy) !== key)
    this.copies.set(sha256, [...others, path])
    this.contents.set(key, sha256)
    await this.dropMissing(sha256)
    // What is only in memory yet joins the index once that can be read or written.
    if (this.loaded && !this.computer.folders.folderKnownOut(this.path)) await this.save()
  }

  private async dropMissing(sha256: string): Promise<void> {
    const paths = this.copies.get(sha256) ?? []
    const there = await Promise.all(paths.map(fileExists))
    const missing = new Set(paths.filter((_, place) => !there[place]))
    if (missing.size === 0) return
    const now = this.copies.get(sha256) ?? []
    this.copies.set(
      sha256,
      now.filter((path) => !missing.has(path)),
    )
  }

  /** All changes before a write begins share it: a Set's samples come by the thousand. */
  private save(): Promise<void> {
    this.nextWrite ??= this.lastWrite.then(() => this.write())
    this.lastWrite = this.nextWrite
    return this.nextWrite
  }

  private async write(): Promise<void> {
    await pause(
      this.computer.clock,
      this.writtenAt + WRITE_EVERY_MS - this.computer.clock.monotonic(),
    )
    this.nextWrite = null
    // A session that was left still persists its last copies.
    const now = statFile(this.path, this.computer.folders)
    if (now && !(this.stamp && sameStamp(now, this.stamp))) this.read()
    try {
      const copies = Object.fromEntries(this.copies)
      await replaceFile(this.path, JSON.stringify({ copies }), undefined, this.computer)
      this.stamp = statFile(this.path, this.computer.folders)
    } catch (error) {
      const unsaved = "the index of projects' copies couldn't be saved; the next copy saves it"
      this.log.warn(unsaved, { error: String(error) })
    }
    this.writtenAt = this.computer.clock.monotonic()
  }

  private key(path: string): string {
    return normPath(path, this.computer.platform)
  }

  private load(): void {
    if (!this.loaded) this.read()
  }

  /** Adds what the index holds to what is known already. */
  private read(): void {
    const stamp = statFile(this.path, this.computer.folders)
    const text = this.computer.folders.readIndexSync(this.path)
    // Unknown for now: never treated as empty, or the next write would lose its entries.
    if (text === undefined) return
    this.loaded = true
    this.stamp = stamp
    for (const [sha256, paths] of text === null ? [] : entriesOf(text)) {
      const older = paths.filter((path) => !this.contents.has(this.key(path)))
      this.copies.set(sha256, [...older, ...(this.copies.get(sha256) ?? [])])
      for (const path of older) this.contents.set(this.key(path), sha256)
    }
  }
}

function entriesOf(text: string): [string, string[]][] {
  let index: unknown
  try {
    index = JSON.parse(text)
  } catch {
    return []
  }
  if (!isPlainObject(index) || !isPlainObject(index.copies)) return []
  return Object.entries(index.copies)
    .filter(
      (entry): entry is [string, unknown[]] => SHA256_RE.test(entry[0]) && Array.isArray(entry[1]),
    )
    .map(([sha256, paths]) => [sha256, paths.filter((path) => typeof path === 'string')])
}
