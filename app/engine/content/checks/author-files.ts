// The authors' lists of the files that their states read, fetched when a comparison needs them.
import { stat } from 'node:fs/promises'
import type { FileRef } from '@vantoro/core'
import { readWhenFree } from '../../live/index.ts'
import { filesOfShared } from '../../render/index.ts'
import type { AuthorFiles } from '../../render/index.ts'
import { MAX_HELD } from './check-cache.ts'
import type { ContentScope } from './options.ts'
import { refOf } from './units.ts'

const MOST_LISTS = MAX_HELD / 4
/** More than a list of the most files takes. Reading it holds the event loop, and a peer chose it. */
const MOST_BYTES = 64 * 2 ** 20
/** After one couldn't be had. */
const AGAIN_MS = 5 * 60_000

type Known = AuthorFiles | 'fetching' | 'failed' | null
type Scope = Pick<ContentScope, 'ctx' | 'samples' | 'files' | 'loop' | 'entries'>

export class AuthorFileLists {
  private readonly scope: Scope
  /** By the manifest's SHA-256. */
  private readonly lists = new Map<string, Known>()

  constructor(scope: Scope) {
    this.scope = scope
  }

  filesOf(manifest: FileRef | undefined): { files: AuthorFiles | null; pending: boolean } {
    if (manifest && !this.lists.has(manifest.sha256)) this.get(manifest)
    const known = (manifest && this.lists.get(manifest.sha256)) ?? null
    return { files: typeof known === 'string' ? null : known, pending: known === 'fetching' }
  }

  private get(manifest: FileRef): void {
    const { ctx, samples, files, loop } = this.scope
    const { sha256 } = manifest
    const path = samples.cachedPath(manifest) ?? files?.fetch(manifest)
    if (!path) return
    this.lists.set(sha256, 'fetching')
    void this.read(path)
      .then(
        (list) => {
          if (this.lists.size >= MOST_LISTS) this.dropUnused()
          this.lists.set(sha256, list)
        },
        () => {
          this.lists.set(sha256, 'failed')
          // Without it a library that is the same may count as different, and keep the plug-in out of Live.
          ctx.clock.after(AGAIN_MS, () => this.lists.delete(sha256), true)
        },
      )
      .then(() => loop.schedule(0))
  }

  /** Every pass asks for all that the session names: without one of them it would never come to rest. */
  private dropUnused(): void {
    const used = new Set(this.scope.entries.all().map(({ unit }) => refOf(unit)?.m?.sha256))
    for (const sha256 of this.lists.keys()) if (!used.has(sha256)) this.lists.delete(sha256)
  }

  private async read(file: string | Promise<string>): Promise<AuthorFiles | null> {
    const path = await file
    if ((await stat(path)).size > MOST_BYTES) throw new RangeError('too large')
    return filesOfShared(String(await readWhenFree(path, this.scope.ctx)))
  }
}
