// What each module file was found to hold, kept in "catalog.json" until the file changes.
import { mkdir, stat } from 'node:fs/promises'
import { dirname } from 'node:path'
import { Queue, isPlainObject, parseJson } from '@vantoro/core'
import { writeJsonAtomic } from '../../../live/index.ts'
import type { Computer } from '../../../live/index.ts'
import type { ScanResult, ScannedPlugin } from './scan-output.ts'

export interface ModuleStamp {
  mtime: number
  size: number
}

interface ScannedModule extends ModuleStamp {
  plugins: ScannedPlugin[]
  error?: string
}

export const moduleStamp = (module: string): Promise<ModuleStamp> =>
  stat(module).then(
    ({ mtimeMs, size }) => ({ mtime: mtimeMs, size }),
    () => ({ mtime: 0, size: 0 }),
  )

const isPlugin = (value: unknown): value is ScannedPlugin =>
  isPlainObject(value) &&
  [value.format, value.id, value.name, value.classId ?? ''].every(
    (field) => typeof field === 'string',
  )

export class ScanCache {
  private readonly file: string | undefined
  private readonly computer: Pick<Computer, 'clock' | 'folders'>
  private readonly learned = new Map<string, ScannedModule>()
  private readonly writes = new Queue()
  private loaded = false
  private dirty = false

  constructor(file: string | undefined, computer: Pick<Computer, 'clock' | 'folders'>) {
    this.file = file
    this.computer = computer
  }

  /** False while the file can't be read, as when its drive is away. */
  load(): boolean {
    if (this.loaded || this.file === undefined) return true
    const text = this.computer.folders.readIndexSync(this.file)
    if (text === undefined) return false
    const stored = parseJson(text ?? '')
    const valid = isPlainObject(stored) && stored.v === 1
    const modules = valid && isPlainObject(stored.modules) ? stored.modules : {}
    for (const [module, entry] of Object.entries(modules)) {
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
    return (this.loaded = true)
  }

  pluginsOf(module: string, { mtime, size }: ModuleStamp): ScannedPlugin[] | undefined {
    const kept = this.learned.get(module)
    return kept?.mtime === mtime && kept.size === size ? kept.plugins : undefined
  }

  /** Failures too: a module that crashes or hangs the scanner isn't tried again until it changes. */
  remember(module: string, stamp: ModuleStamp, { plugins, error }: ScanResult): void {
    this.learned.set(module, { ...stamp, plugins, ...(error !== undefined && { error }) })
    this.dirty = true
    void this.save()
  }

  save(): Promise<void> {
    return this.writes.run(async () => {
      if (this.file === undefined || !this.dirty || !this.load()) return
      this.dirty = false
      try {
        await mkdir(dirname(this.file), { recursive: true })
        const modules = Object.fromEntries(this.learned)
        await writeJsonAtomic(this.file, { v: 1, modules }, this.computer)
      } catch {
        // What isn't kept is scanned again another day.
      }
    })
  }
}
