// A JSON index in the storage folder, whose drive may be away. Until the file can be read its owner works
// from memory, and it is never written over: it may hold entries that the owner hasn't seen.
import { Queue, fieldsOf, parseJson } from '@vantoro/core'
import type { Computer } from '../computer.ts'
import { replaceFile } from './state-file.ts'

type Merge = (stored: Record<string, unknown>) => void

export class IndexFile {
  private readonly path: string
  private readonly computer: Pick<Computer, 'clock' | 'folders'>
  private readonly merge: Merge
  private readonly writes = new Queue()
  private merged = false

  /** `merge` is called once, when the file is first read. A missing or damaged file counts as empty. */
  constructor(path: string, computer: Pick<Computer, 'clock' | 'folders'>, merge: Merge) {
    this.path = path
    this.computer = computer
    this.merge = merge
  }

  get loaded(): boolean {
    return this.merged
  }

  /** False while the file can't be read. */
  load(): boolean {
    if (this.merged) return true
    const text = this.computer.folders.readIndexSync(this.path)
    if (text === undefined) return false
    this.merge(fieldsOf(parseJson(text ?? '')))
    return (this.merged = true)
  }

  /**
   * One write at a time, so that an older text never replaces a newer one. `contents` is asked when the
   * write's turn has come, and may return null for "nothing to write". Rejects when the write fails.
   */
  save(contents: () => object | null): Promise<void> {
    return this.writes.run(async () => {
      const stored = this.load() && contents()
      if (!stored) return
      const { clock } = this.computer
      await replaceFile(this.path, `${JSON.stringify(stored)}\n`, undefined, { clock })
    })
  }

  /** After the writes under way. Never fails. */
  written(): Promise<void> {
    return this.writes.idle()
  }
}
