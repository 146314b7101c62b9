// The store's folders that unfinished shares copy into. Two devices with the same patch use the same
// folder, so one that a share created goes only when the last share that uses it has failed.
import { existsSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { messageOf } from '@vantoro/core'
import type { ShareScope } from './options.ts'
import type { Face } from './reroot.ts'
import { topOf } from './share-store.ts'

export class UnprovenFolders {
  private readonly scope: Pick<ShareScope, 'ctx' | 'store' | 'index'>
  /** By the device whose share is being made. */
  private readonly claims = new Map<string, readonly Face[]>()
  private readonly created = new Set<string>()
  private removing = Promise.resolve()

  constructor(scope: Pick<ShareScope, 'ctx' | 'store' | 'index'>) {
    this.scope = scope
  }

  faces(): Face[] {
    return [...this.claims.values()].flat()
  }

  /** Before the first copy. */
  async claim(deviceId: string, faces: readonly Face[]): Promise<void> {
    this.claims.set(deviceId, faces)
    await this.removing
    for (const top of faces.map(({ dir }) => topOf(dir))) {
      if (!existsSync(join(this.scope.store, top))) this.created.add(top)
    }
  }

  /** When the share has ended. One that succeeded has put its folders in the index by then. */
  release(deviceId: string): Promise<void> {
    const { ctx, store, index } = this.scope
    this.claims.delete(deviceId)
    const inUse = new Set(this.faces().map(({ dir }) => topOf(dir)))
    for (const top of this.created) {
      if (inUse.has(top)) continue
      this.created.delete(top)
      if (index.holdsUnder(top)) continue
      this.removing = this.removing
        .then(() => rm(join(store, top), { recursive: true, force: true }))
        .catch((error: unknown) => {
          ctx.log.warn("a failed share's copies couldn't be removed", {
            top,
            error: messageOf(error),
          })
        })
    }
    return this.removing
  }
}
