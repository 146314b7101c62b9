// A list of session records in one JSON file, newest first. It may hold keys that nobody can give back,
// so a change never takes a file that it can't make sense of for an empty one.
import { Queue, isPlainObject, parseJson } from '@vantoro/core'
import {
  readJsonToReplace,
  readStateFile,
  renameWithRetry,
  writeJsonAtomic,
} from '../../live/index.ts'
import type { Computer } from '../../live/index.ts'

/** A field given as undefined is removed; one that isn't given stays. */
export type Change<Entry> = { [Key in keyof Entry]?: Entry[Key] | undefined }

export interface RecordKind<Entry> {
  path: string
  most: number
  isValid: (value: unknown) => value is Entry
}

export class RecordFile<Entry extends { room: string }> {
  private readonly kind: RecordKind<Entry>
  private readonly computer: Pick<Computer, 'clock'>
  private readonly changes = new Queue()

  constructor(kind: RecordKind<Entry>, computer: Pick<Computer, 'clock'>) {
    this.kind = kind
    this.computer = computer
  }

  /** After the changes under way. Never fails. */
  async load(): Promise<Entry[]> {
    await this.changes.idle()
    // A file that is only held for a moment must not count as empty: a Set would lose its session.
    const stored = await readJsonToReplace(this.kind.path, this.computer).catch(() => undefined)
    return this.entriesIn(stored)
  }

  async find(room: string): Promise<Entry | undefined> {
    return (await this.load()).find((entry) => entry.room === room)
  }

  /** Puts it first, in place of the room's old record. */
  async replace(entry: Entry): Promise<void> {
    await this.change((entries) => this.withFirst(entry, entries))
  }

  /** Puts it first, laid over the room's old record and under `change`. */
  async merge(entry: Entry, change: Change<Entry> = {}): Promise<void> {
    await this.change((entries) => {
      const old = entries.find(({ room }) => room === entry.room)
      return this.withFirst({ ...old, ...entry, ...change }, entries)
    })
  }

  /** In its place; false when the room has no record. */
  update(room: string, change: Change<Entry>): Promise<boolean> {
    return this.change((entries) => {
      const at = entries.findIndex((entry) => entry.room === room)
      return at < 0 ? null : entries.with(at, { ...entries[at]!, ...change })
    })
  }

  forget(room: string): Promise<boolean> {
    return this.change((entries) => {
      const others = entries.filter((entry) => entry.room !== room)
      return others.length < entries.length ? others : null
    })
  }

  private withFirst(first: Entry, entries: Entry[]): Entry[] {
    return [first, ...entries.filter(({ room }) => room !== first.room)].slice(0, this.kind.most)
  }

  /** One at a time; `edit` gives null when there is nothing to write. */
  private change(edit: (entries: Entry[]) => Entry[] | null): Promise<boolean> {
    const { path } = this.kind
    const { clock } = this.computer
    return this.changes.run(async () => {
      const text = await readStateFile(path, { clock })
      const stored = text === null ? null : parseJson(text.replace(/^\ufeff/, ''))
      const sessions = edit(this.entriesIn(stored))
      if (!sessions) return false
      if (stored === undefined)
        await renameWithRetry(path, `${path}.damaged-${clock.now()}`, { clock })
      await writeJsonAtomic(path, { version: 1, sessions }, { private: true, clock })
      return true
    })
  }

  private entriesIn(stored: unknown): Entry[] {
    const sessions = isPlainObject(stored) && stored.sessions
    return Array.isArray(sessions) ? (sessions as unknown[]).filter(this.kind.isValid) : []
  }
}
