// Whether this computer has each library that the author's state read, as the author has it.
import { normName } from '../names.ts'
import { defined } from './defined.ts'
import type { ContentLibrary, LibraryEntry } from './manifest.ts'
import type { AuthorFiles, SummaryLibrary } from './summary.ts'

export interface LibraryVerdict {
  name: string
  /** How many of its files the sound needs. */
  files: number
  bytes: number
  status: 'same' | 'missing' | 'different' | 'unknown'
  /** Of a missing library, how many files are here. */
  have?: number
  /** Of a different one, how many differ. */
  differ?: number
  version?: string
  vendor?: string
}

type Counts = Pick<SummaryLibrary, 'files' | 'absent'>
type Finding = Pick<LibraryVerdict, 'status' | 'have' | 'differ'> & {
  /** The library here whose version and vendor are named in place of the author's. */
  local?: ContentLibrary | undefined
}

export const authorHasNone = ({ files, absent = 0 }: Counts): boolean =>
  files > 0 && absent >= files

export const neededFiles = ({ files, absent = 0 }: Counts): number =>
  absent > 0 && absent < files ? files - absent : files

/** Without a summary to compare with. */
export function ownLibrary(library: ContentLibrary): LibraryVerdict {
  const { name, files, bytes, present, absent, version, vendor } = library
  const finding: Finding =
    present === 0 && absent > 0 ? { status: 'missing', have: 0 } : { status: 'same' }
  return defined<LibraryVerdict>({ name, files, bytes, ...finding, version, vendor })
}

export function compareLibraries(
  mine: readonly ContentLibrary[],
  theirs: readonly SummaryLibrary[],
  lists: AuthorFiles | null | undefined,
  pending: boolean,
): LibraryVerdict[] {
  let endings: Endings | undefined

  const find = (library: SummaryLibrary): Finding => {
    const name = normName(library.name)
    const local = mine.find((candidate) => normName(candidate.name) === name)
    const have = local?.present ?? 0
    if (authorHasNone(library)) {
      return have > 0 && local?.absent === 0
        ? { status: 'same', local }
        : { status: 'missing', have }
    }
    const twin = mine.find(({ present, fp }) => present > 0 && fp === library.fp)
    if (twin) return { status: 'same', local: twin }

    const list = lists?.get(name)
    if (list?.size) {
      endings ??= new Endings(mine)
      let [found, differ] = [0, 0]
      for (const [rel, { size, fp }] of list) {
        const entry = endings.find(rel)
        if (entry) found++
        if (entry && (entry.size !== size || entry.fp !== fp)) differ++
      }
      if (found < list.size) return { status: 'missing', have: found }
      return differ > 0 ? { status: 'different', differ, local } : { status: 'same', local }
    }
    if (have === 0 || have < neededFiles(library)) return { status: 'missing', have }
    return { status: pending ? 'unknown' : 'different' }
  }

  return theirs.map((library) => {
    const { local, ...finding } = find(library)
    return defined<LibraryVerdict>({
      name: library.name,
      files: neededFiles(library),
      bytes: library.bytes,
      ...finding,
      version: local?.version ?? library.version,
      vendor: local?.vendor ?? library.vendor,
    })
  })
}

/** Finds a file by the longest ending of its path: a library may be installed a level deeper here. */
class Endings {
  private readonly entries = new Map<string, LibraryEntry>()
  private longest = 0

  constructor(libraries: readonly ContentLibrary[]) {
    for (const entry of libraries.flatMap(({ entries }) => entries)) {
      this.longest = Math.max(this.longest, entry.rel.length)
      for (const ending of endingsOf(entry.rel)) {
        if (!this.entries.has(ending)) this.entries.set(ending, entry)
      }
    }
  }

  find(rel: string): LibraryEntry | undefined {
    // A peer's path can be of any length, and only its end can match.
    for (const ending of endingsOf(rel.slice(-this.longest - 1))) {
      const entry = this.entries.get(ending)
      if (entry) return entry
    }
    return undefined
  }
}

/** Longest first. */
function* endingsOf(path: string): Iterable<string> {
  let from = 0
  do yield path.slice(from)
  while ((from = path.indexOf('/', from) + 1) > 0)
}
