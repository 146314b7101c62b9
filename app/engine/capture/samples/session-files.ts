// The session's files as a whole. Any computer may host the song next, or be the only one that still has a
// file: so each keeps what its Live can't hold, and provides what the relay lacks.
import { setImmediate as nextTurn } from 'node:timers/promises'
import { isFileRef, isRenderKey, parseNestedSoundKey } from '@vantoro/core'
import type { BatchMessage, DocNode, FileRef } from '@vantoro/core'
import { KeyedTimers, innerPlugins } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import { liveDevicesReady } from '../../live/index.ts'
import type { LiveNode } from '../../live/index.ts'
import { fileToShare, transferTrouble } from '../../storage/index.ts'
import type { FileSync } from '../../storage/index.ts'

/** By then Live has asked for what it can hold. */
const KEEP_AFTER_MS = 30_000
/** While the relay still lacks some of it: a long upload, a full disk, or a file whose owner is away. */
const AGAIN_MS = 2 * 60_000
/** Apart from notes, which are skipped. Some 5 ms of work. */
const NODES_AT_ONCE = 1000

interface Named {
  ref: FileRef
  /** The paths that Live plays for it. */
  paths: Set<string>
  /** Live holds it in one of the objects that name it. */
  inLive: boolean
}

type Context = Pick<SyncContext, 'bridge' | 'client' | 'clock' | 'ids' | 'log' | 'shadow'>

export interface SessionFilesHooks {
  /** Live waits for files of the session. */
  busy(): boolean
  /** The device in Live is known to have the session's contents, as far as it can. */
  isUpToDate(node: DocNode, live: LiveNode): boolean
}

/** Whether the device in Live has the place that the key's file is for. In another layout of a rack it has another. */
function hasPlaceFor(live: LiveNode, key: string): boolean {
  const inner = parseNestedSoundKey(key)
  if (!inner) return live.props._pmissing !== true
  const isLayout = inner.sig === live.props._nsig
  return isLayout && innerPlugins(live).some(({ path, missing }) => path === inner.path && !missing)
}

export class SessionFiles {
  private readonly ctx: Context
  private readonly files: FileSync | undefined
  private readonly hooks: SessionFilesHooks
  private readonly timers: KeyedTimers<'provide' | 'keep' | 'again'>
  private stopped = false

  constructor(ctx: Context, files: FileSync | undefined, hooks: SessionFilesHooks) {
    this.ctx = ctx
    this.files = files
    this.hooks = hooks
    this.timers = new KeyedTimers(ctx.clock)
  }

  /** A file may come without a change that shows here: while a conflict is open, the person sees their version. */
  onBatch({ ops }: BatchMessage): void {
    const isNew = ops.some((op) => 'props' in op && Object.values(op.props).flat().some(isFileRef))
    if (isNew) this.keepSoon()
  }

  /** After a pairing, and once the relay is back. */
  check(): void {
    // Looking through a large Set takes a while, and a pairing is long enough.
    this.provideAfter(0)
    this.keepSoon()
  }

  /** Uploads the files that the session names, the relay lacks and this computer has. */
  async provideMissing(): Promise<void> {
    const { ctx, files } = this
    if (!files || ctx.client.role === 'viewer') return
    try {
      const named = await this.named()
      if (named.size === 0) return
      for (const sha256 of await files.missing([...named.keys()])) {
        const { ref, paths } = named.get(sha256)!
        const cached = files.localPath(ref)
        await this.provide(files, ref, cached ? paths.add(cached) : paths)
      }
    } catch (error) {
      ctx.log.warn('could not upload the files the session is missing', { error: String(error) })
      this.provideAfter(AGAIN_MS)
    }
  }

  stop(): void {
    this.stopped = true
    this.timers.clear()
  }

  private provideAfter(ms: number): void {
    if (!this.stopped) this.timers.set('provide', ms, () => void this.provideMissing())
  }

  private async provide(files: FileSync, ref: FileRef, paths: Iterable<string>): Promise<void> {
    const { log } = this.ctx
    try {
      for (const path of paths) {
        if (!(await files.provide(ref, path))) continue
        return log.info('uploaded a file the session was missing', { name: ref.name })
      }
    } catch (error) {
      // The others may still be taken.
      if (transferTrouble(error).kind !== 'refused') throw error
      log.warn('the session refuses a file that it is missing', { error: String(error) })
    }
  }

  private keepSoon(): void {
    if (!this.stopped && !this.timers.has('keep'))
      this.timers.set('keep', KEEP_AFTER_MS, () => void this.keepLacked())
  }

  private async keepLacked(): Promise<void> {
    const { ctx, files } = this
    if (!files) return
    if (this.hooks.busy()) return this.keepSoon()
    const lacked = (await this.named())
      .values()
      .filter(({ inLive }) => !inLive)
      .map(({ ref }) => ref)
      .toArray()
    if (lacked.length === 0) return
    try {
      const missing = new Set(await files.missing(lacked.map(({ sha256 }) => sha256)))
      if (missing.size > 0) this.timers.set('again', AGAIN_MS, () => this.keepSoon())
      for (const ref of lacked) {
        if (this.stopped) return
        if (!missing.has(ref.sha256)) await files.keep(ref)
      }
    } catch (error) {
      ctx.log.info("a file of what this Live can't hold wasn't kept", { error: String(error) })
    }
  }

  private async named(): Promise<Map<string, Named>> {
    const { bridge, client, ids, shadow } = this.ctx
    const takesContents = liveDevicesReady(bridge.welcome)
    const named = new Map<string, Named>()
    // Where Live plays the person's version of a conflict, the session has another.
    const versions = client.holds().length > 0 ? client.confirmedDoc.all() : []
    let seen = 0
    for (const node of client.doc.all().concat(versions)) {
      const { id, type, props } = node
      if (type === 'note') continue
      if (++seen % NODES_AT_ONCE === 0) await nextTurn()
      const live = shadow.get(ids.toLive(id))
      const isUpToDate =
        takesContents && live?.type === 'device' && this.hooks.isUpToDate(node, live)
      for (const [key, value] of Object.entries(props)) {
        if (typeof value !== 'object' || isRenderKey(key)) continue
        for (const ref of [value].flat()) {
          // A small blob stands in the document itself.
          if (!isFileRef(ref) || 'data' in ref) continue
          const entry = named.get(ref.sha256) ?? { ref, paths: new Set(), inLive: false }
          const path = key === 'file' && live ? fileToShare(live) : null
          if (path) entry.paths.add(path)
          entry.inLive ||= path !== null || (isUpToDate && hasPlaceFor(live, key))
          named.set(ref.sha256, entry)
        }
      }
    }
    return named
  }
}
