// The author's half of a check: a summary of what the state needs goes onto the device, and the list of
// the files that it read into the session's files.
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { messageOf, nestedSoundKey } from '@vantoro/core'
import type { FileRef } from '@vantoro/core'
import { announce } from '../../capture/index.ts'
import { writeJsonAtomic } from '../../live/index.ts'
import { sharedManifest, summaryOf } from '../../render/index.ts'
import type { ContentResult, ContentSummary } from '../../render/index.ts'
import type { ContentEntry } from './entries.ts'
import type { ContentScope } from './options.ts'
import { summaryOn, unitOf } from './units.ts'

const LONGEST_NAME = 40

/** Without who wrote it and where its manifest is. */
const gist = ({ by: _by, name: _name, m: _m, ...rest }: ContentSummary): ContentSummary => rest

export class Summaries {
  private readonly scope: ContentScope
  /** By unit id: the gist of the summary last written. */
  private readonly written = new Map<string, ContentSummary>()
  private readonly writing = new Set<string>()

  constructor(scope: ContentScope) {
    this.scope = scope
  }

  isWritten({ id, sha }: ContentEntry): boolean {
    return this.written.get(id)?.state === sha
  }

  forget(id: string): void {
    this.written.delete(id)
  }

  /** Of a conclusive check of a state that this computer authored. A second call meanwhile does nothing. */
  async share(entry: ContentEntry, content: ContentResult): Promise<void> {
    const { id, sha } = entry
    if (this.writing.has(id)) return
    this.writing.add(id)
    try {
      entry.shareNote = { sha, note: await this.shareNow(entry, content) }
    } finally {
      this.writing.delete(id)
    }
  }

  /** Answers what became of it. */
  private async shareNow(entry: ContentEntry, content: ContentResult): Promise<string> {
    const { ctx, files, entries, loop, me, dir } = this.scope
    const { client, computer, log } = ctx
    const { id, sha, unit } = entry
    if (!files) return 'not written: this session has no file transfer'
    if (client.role === 'viewer') return 'not written: this computer only views the session'
    const now = unitOf(client.doc, id)
    if (!now) return 'not written: the device is gone from the session'

    const summary = (manifest?: FileRef): ContentSummary =>
      summaryOf(content, sha, me, manifest, unit.sig, computer.userName)
    const fresh = gist(summary())
    if (isDeepStrictEqual(this.written.get(id), fresh)) return 'written already'
    const onDevice = summaryOn(now)
    if (onDevice && isDeepStrictEqual(gist(onDevice), fresh)) {
      this.written.set(id, fresh)
      return 'the device has it already'
    }

    const name = unit.name.replace(/[^\w .-]/g, '_').slice(0, LONGEST_NAME)
    const path = join(dir, 'render', 'content', `${name} content ${sha.slice(0, 12)}.json`)
    try {
      await writeJsonAtomic(path, sharedManifest(content, sha, computer.userName), computer)
    } catch (error) {
      log.warn("could not write a plug-in's content manifest", {
        device: id,
        error: messageOf(error),
      })
      return `not written: its manifest could not be written (${messageOf(error)})`
    }

    entry.shareNote = { sha, note: 'its manifest is being shared' }
    const wanted = (): boolean => loop.started && entries.has(entry)
    const manifest = await announce(files, path, wanted).announced.catch((error: unknown) => {
      log.warn("could not share a plug-in's content manifest", {
        device: id,
        error: messageOf(error),
      })
      return undefined
    })
    // From the document: the entry learns of a new state only in the next pass.
    const target = unitOf(client.doc, id)
    if (!wanted() || target?.state.sha256 !== sha)
      return "not written: the session's state changed while its manifest was shared"

    const { nodeId, place } = target
    const key = place ? nestedSoundKey(place.sig, place.path, 'c') : 'pcontent'
    this.written.set(id, fresh)
    ctx.submit({ op: 'set', id: nodeId, props: { [key]: summary(manifest) } }, 'sync')
    log.info("put what a plug-in's sound needs on its device", {
      device: id,
      libs: fresh.libs.length,
    })
    return manifest ? 'written' : 'written, without the manifest (it could not be shared)'
  }
}
