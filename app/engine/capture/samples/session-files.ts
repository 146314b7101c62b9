// The session's files as a whole. Any computer may host the song next, or be the only one that still has a
// file: so each keeps what its Live can't hold, and provides what the relay lacks.
import { isFileRef, isRenderKey } from '@vantoro/core'
import type { FileRef, SyncChange } from '@vantoro/core'
import { KeyedTimers } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import { fileToShare } from '../../storage/index.ts'
import type { FileSync } from '../../storage/index.ts'

/** By then Live has asked for what it can hold. */
const KEEP_AFTER_MS = 30_000

interface Named {
  ref: FileRef
  /** The paths that Live plays for it. */
  paths: Set<string>
  /** Live has one of the objects that name it. */
  inLive: boolean
}

type Context = Pick<SyncContext, 'client' | 'clock' | 'ids' | 'log' | 'shadow'>

export class SessionFiles {
  private readonly ctx: Context
  private readonly files: FileSync | undefined
  private readonly busy: () => boolean
  private readonly timers: KeyedTimers<'keep'>
  private stopped = false

  /** `busy`: Live waits for files of the session. */
  constructor(ctx: Context, files: FileSync | undefined, busy: () => boolean) {
    this.ctx = ctx
    this.files = files
    this.busy = busy
    this.timers = new KeyedTimers(ctx.clock)
  }

  onDocChange({ changes }: SyncChange): void {
    const isNew = changes.some(
      (change) =>
        (change.kind === 'create' && change.node.type !== 'note') ||
        (change.kind === 'set' && [change.value].flat().some(isFileRef)),
    )
    if (isNew) this.keepSoon()
  }

  /** After a pairing, and once the relay is back. */
  check(): void {
    void this.provideMissing()
    this.keepSoon()
  }

  /** Uploads the files that the session names, the relay lacks and this computer has. */
  async provideMissing(): Promise<void> {
    const { ctx, files } = this
    if (!files || ctx.client.role === 'viewer') return
    try {
      const named = this.named()
      if (named.size === 0) return
      for (const sha256 of await files.missing([...named.keys()])) {
        const { ref, paths } = named.get(sha256)!
        const cached = files.localPath(ref)
        for (const path of cached ? paths.add(cached) : paths) {
          if (!(await files.provide(ref, path))) continue
          ctx.log.info('uploaded a file the session was missing', { name: ref.name })
          break
        }
      }
    } catch (error) {
      ctx.log.warn('could not upload the files the session is missing', { error: String(error) })
    }
  }

  stop(): void {
    this.stopped = true
    this.timers.clear()
  }

  private keepSoon(): void {
    if (!this.stopped && !this.timers.has('keep'))
      this.timers.set('keep', KEEP_AFTER_MS, () => void this.keepLacked())
  }

  private async keepLacked(): Promise<void> {
    const { ctx, files } = this
    if (!files) return
    if (this.busy()) return this.keepSoon()
    const lacked = this.named()
      .values()
      .filter(({ ref, inLive }) => !inLive && !files.localPath(ref))
      .map(({ ref }) => ref)
      .toArray()
    if (lacked.length === 0) return
    try {
      const missing = new Set(await files.missing(lacked.map(({ sha256 }) => sha256)))
      for (const ref of lacked) {
        if (this.stopped) return
        if (!missing.has(ref.sha256)) await files.fetch(ref, null, { kind: 'spare' })
      }
    } catch (error) {
      ctx.log.info("a file of what this Live can't hold wasn't kept", { error: String(error) })
    }
  }

  private named(): Map<string, Named> {
    const { client, ids, shadow } = this.ctx
    const named = new Map<string, Named>()
    for (const { id, type, props } of client.doc.all()) {
      if (type === 'note') continue
      const live = shadow.get(ids.toLive(id))
      for (const [key, value] of Object.entries(props)) {
        if (typeof value !== 'object' || isRenderKey(key)) continue
        for (const ref of [value].flat()) {
          // A small blob stands in the document itself.
          if (!isFileRef(ref) || 'data' in ref) continue
          const entry = named.get(ref.sha256) ?? { ref, paths: new Set(), inLive: false }
          const path = key === 'file' && live && fileToShare(live)
          if (path) entry.paths.add(path)
          entry.inLive ||= live !== undefined
          named.set(ref.sha256, entry)
        }
      }
    }
    return named
  }
}
