// The content libraries that plug-in vendors installed on this computer: to name what a check found,
// to tell a plug-in's own files from a patch's, and to open them to other peers' states.
import type { Clock } from '@vantoro/core'
import type { Computer, Registry } from '../../live/index.ts'
import { lowerSlashPath } from '../../render/index.ts'
import type { KnownLibrary } from '../../render/index.ts'
import {
  macNiLibraries,
  macPrefsDirs,
  plistJson,
  windowsNiLibraries,
} from './native-instruments.ts'
import {
  arturiaLibraries,
  arturiaParents,
  documentsFolders,
  outputLibraries,
  outputParents,
  xferLibraries,
  xferParents,
} from './vendor-folders.ts'

export interface VendorLibrary {
  name: string
  dir: string
  version?: string
  vendor: string
  /** A root below `dir` is named with its path. */
  deep?: boolean
  /** Folders whose files count as the plug-in's own. */
  own?: string[]
}

type Source = () => Promise<VendorLibrary[]>

const FRESH_MS = 60_000

/** The path is in `lowerSlashPath` form. */
function isIn(path: string, folder: string): boolean {
  const low = lowerSlashPath(folder)
  return low !== '' && (path === low || path.startsWith(`${low}/`))
}

export class VendorBook {
  private readonly clock: Clock
  private readonly sources: readonly Source[]
  private list: VendorLibrary[] = []
  private readAt = -Infinity
  private reading: Promise<void> | undefined

  constructor(clock: Clock, sources: readonly Source[]) {
    this.clock = clock
    this.sources = sources
  }

  /** Never fails: a source that does adds nothing. */
  refresh(): Promise<void> {
    return (this.reading ??= this.read())
  }

  async libraries(): Promise<VendorLibrary[]> {
    await (this.stale ? this.refresh() : this.reading)
    return [...this.list]
  }

  /** Answers from the list as it is. */
  lookup(root: string): KnownLibrary | null {
    if (this.stale) void this.refresh()
    const low = lowerSlashPath(root)
    const library = this.list.find(({ dir }) => isIn(low, dir))
    if (!library) return null
    const { name, dir, version, vendor, deep } = library
    const under = low.length - lowerSlashPath(dir).length - 1
    const part = deep && under > 0 ? ` › ${root.replace(/[\\/]+$/, '').slice(-under)}` : ''
    return { name: name + part, ...(version && { version }), vendor }
  }

  own(path: string): boolean {
    const low = lowerSlashPath(path)
    return this.list.some(({ own }) => own?.some((folder) => isIn(low, folder)))
  }

  private get stale(): boolean {
    return this.clock.monotonic() - this.readAt > FRESH_MS
  }

  private async read(): Promise<void> {
    const found = await Promise.all(this.sources.map((source) => source().catch(() => [])))
    this.list = found.flat()
    this.readAt = this.clock.monotonic()
    this.reading = undefined
  }
}

export function vendorBook(computer: Registry & Pick<Computer, 'clock' | 'homeDir'>): VendorBook {
  return new VendorBook(computer.clock, [
    () =>
      computer.platform === 'darwin'
        ? macNiLibraries(macPrefsDirs(computer.homeDir), (file) => plistJson(file, computer))
        : windowsNiLibraries(computer),
    async () => xferLibraries(xferParents(await documentsFolders(computer), computer)),
    () => arturiaLibraries(arturiaParents(computer)),
    () => outputLibraries(outputParents(computer)),
  ])
}
