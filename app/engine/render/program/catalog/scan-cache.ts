// What each module file was found to hold, kept in "catalog.json" until the file changes.
import { stat } from 'node:fs/promises'
import { fieldsOf, isPlainObject } from '@vantoro/core'
import { IndexFile } from '../../../live/index.ts'
import type { Computer } from '../../../live/index.ts'
import { binaryPlaces } from '../module-stamp.ts'
import type { ScanResult, ScannedPlugin } from './scan-output.ts'

/**
 * Stamps are compared for equality, not for age, so a module replaced by an older copy counts as
 * changed too.
 */
export interface FileStamp {
  mtime: number
  size: number
}

interface ScannedModule extends FileStamp {
  plugins: ScannedPlugin[]
  error?: string
}

export async function fileStamp(module: string): Promise<FileStamp> {
  // The first place that exists decides the stamp, so the order of `binaryPlaces` matters.
  for (const path of binaryPlaces(module)) {
    const binary = await stat(path).catch(() => undefined)
    if (binary) return { mtime: binary.mtimeMs, size: binary.size }
  }
  // Nothing could be read. Two such stamps are equal to each other.
  return { mtime: 0, size: 0 }
}

/**
 * The empty string stands in for a class id that is absent, as it is for "vst2". An entry that
 * fails is dropped alone, and the rest of its module stays.
 */
const isPlugin = (value: unknown): value is ScannedPlugin =>
  isPlainObject(value) &&
  [value.format, value.id, value.name, value.classId ?? ''].every(
    (field) => typeof field === 'string',
  )

export class ScanCache {
  /**
   * Without a file the cache lives in memory only: `load` answers true and `save` writes nothing.
   */
  private readonly file: IndexFile | undefined
  private readonly learned = new Map<string, ScannedModule>()
  private dirty = false

  constructor(file: string | undefined, computer: Pick<Computer, 'clock' | 'folders'>) {
    this.file =
      file === undefined ? undefined : new IndexFile(file, computer, (stored) => this.merge(stored))
  }

  /** False while the file can't be read, as when its drive is away. */
  load(): boolean {
    return this.file?.load() ?? true
  }

  private merge(stored: Record<string, unknown>): void {
    if (stored.v !== 1) return
    for (const [module, entry] of Object.entries(fieldsOf(stored.modules))) {
      // What this process has learned wins over what is stored, since its scan is the newer one.
      if (!isPlainObject(entry) || this.learned.has(module)) continue
      const { mtime, size, plugins, error } = entry
      if (typeof mtime !== 'number' || !Array.isArray(plugins)) continue
      this.learned.set(module, {
        mtime,
        size: Number(size),
        plugins: plugins.filter(isPlugin),
        ...(typeof error === 'string' && { error }),
      })
    }
  }

  pluginsOf(module: string, { mtime, size }: FileStamp): ScannedPlugin[] | undefined {
    const kept = this.learned.get(module)
    // An empty list and undefined differ: the first says that the module was scanned and gave no
    // plug-in, the second that it has to be scanned.
    return kept?.mtime === mtime && kept.size === size ? kept.plugins : undefined
  }

  /** Failures too: a module that crashes or hangs the scanner isn't tried again until it changes. */
  remember(module: string, stamp: FileStamp, { plugins, error }: ScanResult): void {
    this.learned.set(module, { ...stamp, plugins, ...(error !== undefined && { error }) })
    this.dirty = true
    // Not awaited, so that the scan needn't wait for the disk. `save` swallows a failed write
    // itself.
    void this.save()
  }

  async save(): Promise<void> {
    // The flag is cleared as the snapshot is taken, so a module remembered while the write is
    // under way sets it again and isn't lost to the next save.
    const contents = (): object | null => {
      if (!this.dirty) return null
      this.dirty = false
      return { v: 1, modules: Object.fromEntries(this.learned) }
    }
    // What isn't kept is scanned again another day.
    await this.file?.save(contents).catch(() => {})
  }
}
