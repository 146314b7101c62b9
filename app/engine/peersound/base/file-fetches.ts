// Fetches files while other work goes on: one that a collaborator is still to upload may take minutes, or
// never come.
import { messageOf } from '@vantoro/core'
import type { FileRef } from '@vantoro/core'
import type { Samples } from '../../capture/index.ts'
import type { SyncContext } from '../../context/index.ts'
import type { FileSync } from '../../storage/index.ts'
import type { PassLoop } from '../passes/pass-loop.ts'

const REFETCH_MS = 30_000

export interface FetchScope {
  ctx: SyncContext
  files: FileSync | undefined
  samples: Pick<Samples, 'cachedPath'>
  loop: PassLoop
}

export class FileFetches {
  private readonly scope: FetchScope
  private readonly fetched: () => void
  private readonly kind: string
  /** By SHA-256: when its fetch began. */
  private readonly began = new Map<string, number>()

  constructor(scope: FetchScope, fetched = () => scope.loop.schedule(0), kind = 'set') {
    this.scope = scope
    this.fetched = fetched
    this.kind = kind
  }

  /** Undefined while it is fetched. */
  pathOf(ref: FileRef): string | undefined {
    const path = this.scope.samples.cachedPath(ref)
    if (path === null) void this.fetch(ref)
    return path ?? undefined
  }

  /** Fetches all that aren't here. */
  hasAll(refs: readonly FileRef[]): boolean {
    return refs.filter((ref) => this.pathOf(ref) === undefined).length === 0
  }

  private async fetch(ref: FileRef): Promise<void> {
    const { ctx, files, loop } = this.scope
    const now = ctx.clock.monotonic()
    if (!files || now - (this.began.get(ref.sha256) ?? -Infinity) < REFETCH_MS) return
    this.began.set(ref.sha256, now)
    try {
      await files.fetch(ref, null, { kind: this.kind })
      this.began.delete(ref.sha256)
      this.fetched()
    } catch (error) {
      const about = { name: ref.name, error: messageOf(error) }
      ctx.log.warn("a file for a plug-in's sound could not be fetched", about)
      loop.schedule(REFETCH_MS)
    }
  }
}
