// A copy of a shared patch reads the same shared folders, but comes without the share that names them:
// whoever joined after the first device was gone would never get them.
import { MAX_SHARE_LIBS, dropOldest } from '@vantoro/core'
import type { DocNode } from '@vantoro/core'
import type { ContentLibrary } from '../../render/index.ts'
import { joinPath, withinWin } from '../sandbox/index.ts'
import type { ShareScope } from './options.ts'
import { faceKey, segmentsOf, shareOf } from './share-store.ts'
import type { ContentShare } from './share-store.ts'

const MOST_SHARES = 256

export class CarriedShares {
  private readonly scope: ShareScope
  /** What the session has shared, also on devices that are gone. By author and lists. */
  private readonly shares = new Map<string, ContentShare>()

  constructor(scope: ShareScope) {
    this.scope = scope
  }

  note(share: ContentShare): void {
    const lists = share.libs.map(({ list }) => list.sha256)
    this.shares.set([share.by, ...lists].join('|'), share)
    dropOldest(this.shares, MOST_SHARES)
  }

  /** Names the shared folders that a device of the person's own reads. */
  carry(device: DocNode): void {
    const { ctx, content, index } = this.scope
    const own = this.shares.size > 0 && content.ownCheck(device.id)
    if (!own) return
    const earlier = shareOf(device)
    const named = new Set(earlier?.libs.map(({ dir }) => faceKey(dir)))
    for (const share of this.shares.values()) {
      // A share has one author, who sends what the relay lacks.
      if (earlier && earlier.by !== share.by) continue
      const libs = share.libs.filter(
        (lib) =>
          !named.has(faceKey(lib.dir)) &&
          index.held(lib) &&
          own.content.libs.some((library) => this.readsFrom(library, share.drive, lib.dir)),
      )
      if (libs.length === 0 || named.size + libs.length > MAX_SHARE_LIBS) continue
      const pshare = { ...share, libs: [...(earlier?.libs ?? []), ...libs] }
      return ctx.submit({ op: 'set', id: device.id, props: { pshare } }, 'sync', [], true)
    }
  }

  /** A check names the store, or its drive. */
  private readsFrom({ root, entries }: ContentLibrary, drive: string, dir: string): boolean {
    const segments = segmentsOf(dir)
    return [this.scope.store, `${drive}:\\`]
      .map((top) => joinPath(top, ...segments))
      .some(
        (folder) =>
          withinWin(root, folder) ||
          (withinWin(folder, root) && entries.some(({ path }) => withinWin(path, folder))),
      )
  }
}
