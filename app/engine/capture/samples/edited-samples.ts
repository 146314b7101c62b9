// Somebody bounces a stem again over its own file: the clip's path stays, and Live reports nothing. So each file that Live
// plays is looked at once a minute, at the cost of a `stat`.
import { isFileRef } from '@vantoro/core'
import type { Cancel } from '@vantoro/core'
import type { SyncContext } from '../../context/index.ts'
import { sameStamp } from '../../live/index.ts'
import type { FileStamp } from '../../live/index.ts'
import { fileToShare } from '../../storage/index.ts'
import type { FileSync } from '../../storage/index.ts'

const LOOK_MS = 60_000

interface Seen {
  path: string
  /** What the session had there. */
  sha256: string
  stamp: FileStamp
}

type Context = Pick<SyncContext, 'client' | 'clock' | 'ids' | 'shadow'>

export class EditedSamples {
  private readonly ctx: Context
  private readonly files: FileSync
  private readonly share: (docId: string, path: string) => void
  /** By document id. */
  private seen = new Map<string, Seen>()
  private isLooking = false
  private cancel: Cancel | undefined

  constructor(ctx: Context, files: FileSync, share: (docId: string, path: string) => void) {
    this.ctx = ctx
    this.files = files
    this.share = share
  }

  start(): void {
    this.cancel ??= this.ctx.clock.every(LOOK_MS, () => void this.look(), true)
  }

  stop(): void {
    this.cancel?.()
  }

  private async look(): Promise<void> {
    // A drive may take longer to answer.
    if (this.isLooking) return
    this.isLooking = true
    const { client, ids, shadow } = this.ctx
    const played = [...shadow.exceptNotes()].flatMap((live) => {
      const [path, docId] = [fileToShare(live), ids.toDoc(live.id)]
      const file = client.doc.get(docId)?.props.file
      return path !== null && isFileRef(file) ? { docId, path, file } : []
    })
    const seen = new Map<string, Seen>()
    for (const [path, users] of Map.groupBy(played, (one) => one.path)) {
      const stamp = await this.files.stampOf(path)
      if (!stamp) continue
      for (const { docId, file } of users) {
        const { sha256, size } = file
        const last = this.seen.get(docId)
        // Somebody else may have chosen another file meanwhile.
        const isSame = last?.path === path && last.sha256 === sha256
        const mtimeMs = this.files.writtenAt(path, file)
        const asRead = mtimeMs === undefined ? undefined : { size, mtimeMs }
        const before = isSame ? last.stamp : asRead
        seen.set(docId, { path, sha256, stamp })
        if (before && !sameStamp(before, stamp)) this.share(docId, path)
      }
    }
    this.seen = seen
    this.isLooking = false
  }
}
