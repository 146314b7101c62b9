// Distinguishes missing files from search paths: plug-ins and the system's loader look for one file in
// many places, and the places where they didn't find it are nothing that the state lacks.
import type { AbsentEntry, ContentManifest, RefusedEntry } from './manifest.ts'
import { dirOf, lastPartOf, lowerSlashPath, parentOf, tailOf } from './paths.ts'

/** Windows' status for a path whose folder doesn't exist. */
const NOT_THERE = '0XC000003A'

const isNotThere = (entry: AbsentEntry): boolean =>
  !entry.refused && entry.status?.toUpperCase() === NOT_THERE

/** A look at something without a file extension. */
export const isFolderOnly = ({ path, how }: AbsentEntry | RefusedEntry): boolean =>
  how === 'look' && !/\.[a-z0-9]{1,8}$/i.test(lastPartOf(path))

export const refusedFolder = ({ path, root, dir }: RefusedEntry): string =>
  root ?? (dir ? path : parentOf(path))

export class Searches {
  private readonly foldersByTail = new Map<string, Set<string>>()
  private readonly notThere = new Set<string>()
  private readonly read: Set<string>
  private readonly refusedFolders = new Map<string, string>()
  private readonly moduleFolder: string | undefined
  private readonly programsPlace: (folder: string) => boolean

  constructor(run: ContentManifest, programsPlace: (folder: string) => boolean) {
    this.programsPlace = programsPlace
    this.moduleFolder = run.plugin.module === undefined ? undefined : dirOf(run.plugin.module)
    this.read = new Set(run.files.map(({ path }) => tailOf(path)))
    for (const entry of run.absent) {
      if (isNotThere(entry)) this.notThere.add(tailOf(entry.path))
      if (isNotThere(entry) || entry.refused) this.note(entry.path)
    }
    for (const entry of run.refused ?? []) {
      this.note(entry.path)
      this.refusedFolders.set(lowerSlashPath(entry.path), refusedFolder(entry))
    }
  }

  isProbe(entry: AbsentEntry): boolean {
    if (entry.refused) return this.isRefusedProbe(entry.path)
    return isNotThere(entry) && this.wasSearched(entry.path)
  }

  isRefusedProbe(path: string): boolean {
    return (
      this.wasSearched(path) &&
      this.programsPlace(this.refusedFolders.get(lowerSlashPath(path)) ?? parentOf(path))
    )
  }

  /** The loader looks beside a module for every library of code that it links. */
  isLoaderLook({ path, how }: RefusedEntry): boolean {
    return (
      how === 'look' &&
      /\.(?:dll|drv)$/i.test(path) &&
      dirOf(path) === this.moduleFolder &&
      this.programsPlace(parentOf(path))
    )
  }

  private wasSearched(path: string): boolean {
    const tail = tailOf(path)
    const folders = this.foldersByTail.get(tail)?.size ?? 0
    return folders >= 2 && this.notThere.has(tail) && !this.read.has(tail)
  }

  private note(path: string): void {
    const tail = tailOf(path)
    this.foldersByTail.set(
      tail,
      (this.foldersByTail.get(tail) ?? new Set<string>()).add(dirOf(path)),
    )
  }
}
