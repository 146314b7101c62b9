// A share enters the document when its files are hashed, and their upload may outlast the app or the
// network. The document names only the lists, so nobody else would send the rest.
import { messageOf } from '@vantoro/core'
import { readWhenFree } from '../../live/index.ts'
import { RETRY_MS } from './options.ts'
import type { ShareFiles, ShareScope } from './options.ts'
import { listFile, parseShareList, storePath } from './share-store.ts'
import type { SharedFolder } from './share-store.ts'

export class ShareUploads {
  private readonly scope: ShareScope
  /** By a list's SHA-256: when the relay is asked next. */
  private readonly due = new Map<string, number>()

  constructor(scope: ShareScope) {
    this.scope = scope
  }

  /** Sends what the relay lacks of a folder that this computer shared; once it has, never again. */
  async complete(lib: SharedFolder): Promise<void> {
    const { ctx, files, index } = this.scope
    const { sha256 } = lib.list
    if (!files || !index.held(lib) || ctx.clock.monotonic() < (this.due.get(sha256) ?? -Infinity))
      return
    this.due.set(sha256, Infinity)
    try {
      await this.send(lib, files)
    } catch (error) {
      ctx.log.debug("a share's files couldn't be sent", { face: lib.dir, error: messageOf(error) })
      this.due.set(sha256, ctx.clock.monotonic() + RETRY_MS)
    }
  }

  private async send({ dir: face, list }: SharedFolder, files: ShareFiles): Promise<void> {
    const { dir, store, limits, loop } = this.scope
    const lacksList = (await files.missing([list.sha256])).length > 0
    if (lacksList && !(await files.provide(list, listFile(dir, face)))) return
    const listed = parseShareList(
      String(await readWhenFree(await files.fetch(list), this.scope.ctx)),
      limits,
    )
    if (typeof listed === 'string') return
    const lacking = new Set(await files.missing(listed.files.map(({ sha256 }) => sha256)))
    for (const { rel, ...file } of listed.files) {
      const place = storePath(store, face, rel)
      if (loop.started && place && lacking.has(file.sha256)) await files.provide(file, place)
    }
  }
}
