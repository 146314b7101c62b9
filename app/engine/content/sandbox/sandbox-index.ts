// "sandbox.json": the plug-ins' base runs, and the library roots that a vendor marks. While the file
// can't be read everything works from memory, and the file is left as it is.
import { isPlainObject, messageOf } from '@vantoro/core'
import type { Logger } from '@vantoro/core'
import { IndexFile } from '../../live/index.ts'
import type { Computer } from '../../live/index.ts'
import { vendorRootOk } from './folder-rules.ts'
import type { SandboxPlaces } from './places.ts'

const KEPT_VERSION = 4
/** More than a large song has plug-ins: each one that is dropped is run again after a restart. */
const KEEP_BASES = 192
const MAX_MARKED = 256

/** What a plug-in does when it loads without a state. */
export interface SandboxBase {
  at: number
  lines: string[]
  /** Of the paths that it read or missed, and of the shapes of its temporary files. */
  hashes: string[]
  windows?: string[]
  /** The plug-in didn't load: such a base is used once. */
  passing?: true
}

interface MarkedRoot {
  root: string
  by: string
  at: number
}

const isText = (value: unknown): value is string => typeof value === 'string'

function baseIn(stored: unknown): SandboxBase | undefined {
  if (!isPlainObject(stored)) return undefined
  const { at, lines, hashes, windows } = stored
  if (typeof at !== 'number' || !Array.isArray(lines) || !Array.isArray(hashes)) return undefined
  if (!lines.every(isText)) return undefined
  return {
    at,
    lines,
    hashes: hashes.filter(isText),
    ...(Array.isArray(windows) && { windows: windows.filter(isText) }),
  }
}

export class SandboxIndex {
  private readonly file: IndexFile
  private readonly places: SandboxPlaces
  private readonly computer: Pick<Computer, 'clock' | 'folders'>
  private readonly log: Logger
  private readonly bases = new Map<string, SandboxBase>()
  /** By the root's `low` form. */
  private readonly marked = new Map<string, MarkedRoot>()
  private readonly droppedUnread = new Set<string>()

  constructor(
    file: string,
    places: SandboxPlaces,
    computer: Pick<Computer, 'clock' | 'folders'>,
    log: Logger,
  ) {
    this.file = new IndexFile(file, computer, (stored) => this.merge(stored))
    this.places = places
    this.computer = computer
    this.log = log
  }

  base(key: string): SandboxBase | undefined {
    this.file.load()
    return this.bases.get(key)
  }

  keepBase(key: string, base: SandboxBase): Promise<void> {
    this.bases.set(key, base)
    return this.save()
  }

  markedRoots(): string[] {
    this.file.load()
    return Array.from(this.marked.values(), ({ root }) => root)
  }

  /** False when it was marked already. */
  async mark(root: string, by: string): Promise<boolean> {
    const { paths } = this.places
    this.file.load()
    if (this.marked.has(paths.low(root))) return false
    this.marked.set(paths.low(root), { root: paths.canon(root), by, at: this.computer.clock.now() })
    while (this.marked.size > MAX_MARKED) {
      const [earliest] = [...this.marked].reduce((a, b) => (b[1].at < a[1].at ? b : a))
      this.marked.delete(earliest)
      if (!this.file.loaded) this.droppedUnread.add(earliest)
    }
    await this.save()
    return true
  }

  private merge(stored: Record<string, unknown>): void {
    if (stored.v === KEPT_VERSION && isPlainObject(stored.bases)) this.takeBases(stored.bases)
    if (Array.isArray(stored.marked)) this.takeMarked(stored.marked)
    this.droppedUnread.clear()
  }

  private takeBases(stored: Record<string, unknown>): void {
    for (const [key, entry] of Object.entries(stored)) {
      const base = baseIn(entry)
      if (base && !this.bases.has(key)) this.bases.set(key, base)
    }
  }

  private takeMarked(stored: unknown[]): void {
    const { paths } = this.places
    for (const { root, by, at } of stored.filter(isPlainObject)) {
      if (!isText(root) || !isText(by) || !vendorRootOk(root, this.places)) continue
      const key = paths.low(root)
      if (this.marked.has(key) || this.droppedUnread.has(key)) continue
      this.marked.set(key, {
        root: paths.nativePath(root),
        by,
        at: typeof at === 'number' ? at : 0,
      })
    }
  }

  private save(): Promise<void> {
    return this.file
      .save(() => this.contents())
      .catch((error: unknown) =>
        this.log.debug("the sandbox's checks couldn't be kept", { error: messageOf(error) }),
      )
  }

  private contents(): object {
    const newest = [...this.bases].sort(([, a], [, b]) => b.at - a.at).slice(0, KEEP_BASES)
    return {
      v: KEPT_VERSION,
      bases: Object.fromEntries(newest),
      marked: [...this.marked.values()],
    }
  }
}
