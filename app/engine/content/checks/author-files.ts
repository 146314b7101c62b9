// The authors' lists of the files that their states read, fetched when a comparison needs them.
import { readFileSync, statSync } from 'node:fs'
import type { FileRef } from '@vantoro/core'
import { filesOfShared } from '../../render/index.ts'
import type { AuthorFiles } from '../../render/index.ts'
import { MAX_HELD } from './check-cache.ts'
import type { ContentScope } from './options.ts'

const MOST_LISTS = MAX_HELD / 4
/** More than a list of the most files takes. Reading it holds the event loop, and a peer chose it. */
const MOST_BYTES = 64 * 2 ** 20

type Known = AuthorFiles | 'fetching' | 'failed' | null

export class AuthorFileLists {
  private readonly scope: Pick<ContentScope, 'samples' | 'files' | 'loop'>
  /** By the manifest's SHA-256. */
  private readonly lists = new Map<string, Known>()

  constructor(scope: Pick<ContentScope, 'samples' | 'files' | 'loop'>) {
    this.scope = scope
  }

  filesOf(manifest: FileRef | undefined): { files: AuthorFiles | null; pending: boolean } {
    if (manifest && !this.lists.has(manifest.sha256)) this.get(manifest)
    const known = (manifest && this.lists.get(manifest.sha256)) ?? null
    return { files: typeof known === 'string' ? null : known, pending: known === 'fetching' }
  }

  private get(manifest: FileRef): void {
    const { samples, files, loop } = this.scope
    const { sha256 } = manifest
    const cached = samples.cachedPath(manifest)
    if (cached) return this.read(sha256, cached)
    if (!files) return
    this.lists.set(sha256, 'fetching')
    void files
      .fetch(manifest)
      .then(
        (path) => this.read(sha256, path),
        () => this.lists.set(sha256, 'failed'),
      )
      .then(() => loop.schedule(0))
  }

  private read(sha256: string, path: string): void {
    try {
      if (statSync(path).size > MOST_BYTES) throw new RangeError('too large')
      const list = filesOfShared(readFileSync(path, 'utf8'))
      if (this.lists.size >= MOST_LISTS) this.lists.clear()
      this.lists.set(sha256, list)
    } catch {
      this.lists.set(sha256, 'failed')
    }
  }
}
