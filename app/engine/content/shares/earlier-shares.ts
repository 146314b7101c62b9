// A patch whose samples were shared in an earlier session still reads them from the share store, which is
// no folder of the person's. Without this, nobody in a later session could ever be given them.
import { existsSync } from 'node:fs'
import type { ContentLibrary, ContentResult } from '../../render/index.ts'
import { withinWin } from '../sandbox/index.ts'
import type { ShareScope } from './options.ts'
import { faceKey, listFile } from './share-store.ts'
import type { ContentShare } from './share-store.ts'

/** By library, the faces that its files lie under. */
export type Earlier = ReadonlyMap<ContentLibrary, readonly string[]>

export class EarlierShares {
  private readonly scope: ShareScope
  private readonly known = new WeakMap<ContentResult, Earlier>()

  constructor(scope: ShareScope) {
    this.scope = scope
  }

  /** The libraries of this person's earlier shares that the device's own share doesn't name. */
  unnamed(content: ContentResult, share: ContentShare | null): Earlier {
    if (!this.scope.index.load()) return new Map()
    const earlier = this.known.get(content) ?? this.earlierIn(content)
    this.known.set(content, earlier)
    const named = new Set(share?.libs.map(({ dir }) => faceKey(dir)))
    return new Map([...earlier].filter(([, dirs]) => !dirs.every((dir) => named.has(faceKey(dir)))))
  }

  private earlierIn({ libs }: ContentResult): Earlier {
    const { store, index, dir: folder } = this.scope
    const tops = [store, ...index.letters().map((letter) => `${letter}:\\`)]
    const earlier = new Map<ContentLibrary, string[]>()
    for (const library of libs) {
      const top = tops.find((place) => withinWin(library.root, place))
      if (top === undefined) continue
      const dirs = new Set(library.entries.map(({ path }) => index.faceOf(path.slice(top.length))))
      // Only who shared a folder has the list of its files there.
      const isOwn = [...dirs].every((dir) => dir !== undefined && existsSync(listFile(folder, dir)))
      if (isOwn && dirs.size > 0) earlier.set(library, [...dirs] as string[])
    }
    return earlier
  }
}
