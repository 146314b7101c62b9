// The render program guesses libraries from folders. In the share store they are known: each shared
// folder is one library, the same on every computer.
import { libraryFingerprint, lowerSlashPath, relUnder } from '../../render/index.ts'
import type { ContentLibrary, ContentResult, LibraryEntry } from '../../render/index.ts'
import { totalSize } from '../../storage/index.ts'
import { joinPath, withinWin } from '../sandbox/index.ts'
import { segmentsOf } from './share-store.ts'
import type { SharedFolder } from './share-store.ts'

export type Face = Pick<SharedFolder, 'dir' | 'name'>

type Uncounted = Omit<ContentLibrary, 'files' | 'present' | 'absent' | 'bytes' | 'fp'>

const counted = (library: Uncounted): ContentLibrary => ({
  ...library,
  present: library.entries.length,
  absent: library.missing.length,
  files: library.entries.length + library.missing.length,
  bytes: totalSize(library.entries),
  fp: libraryFingerprint(library.entries),
})

export function rerootShared(
  content: ContentResult,
  store: string,
  faces: readonly Face[],
): ContentResult {
  if (faces.length === 0) return content
  const places = faces
    .map(({ dir, name }): Uncounted => {
      const segments = segmentsOf(dir)
      // The first segment is the token, which is no name.
      const last = segments.slice(1).at(-1)
      const root = joinPath(store, ...segments)
      return {
        name: last && last !== '_' ? last : name,
        root,
        by: 'content',
        entries: [],
        missing: [],
      }
    })
    .sort((a, b) => b.root.length - a.root.length)

  const libs = new Set<Uncounted | ContentLibrary>()
  const placeOf = (path: string): Uncounted | undefined => {
    const low = lowerSlashPath(path)
    const place = places.find(({ root }) => low.startsWith(`${lowerSlashPath(root)}/`))
    if (place) libs.add(place)
    return place
  }
  for (const library of content.libs) {
    const { root } = library
    if (!withinWin(root, store) && !places.some((place) => withinWin(place.root, root))) {
      libs.add(library)
      continue
    }
    const [entries, missing]: [LibraryEntry[], string[]] = [[], []]
    for (const entry of library.entries) {
      const place = placeOf(entry.path)
      if (place) place.entries.push({ ...entry, rel: relUnder(place.root, entry.path) })
      else entries.push(entry)
    }
    for (const rel of library.missing) {
      const path = joinPath(root, rel)
      const place = placeOf(path)
      if (place) place.missing.push(relUnder(place.root, path))
      else missing.push(rel)
    }
    libs.add(counted({ ...library, entries, missing }))
  }
  return {
    ...content,
    libs: [...libs]
      .filter(({ entries, missing }) => entries.length + missing.length > 0)
      .map((library) => ('fp' in library ? library : counted(library))),
  }
}
