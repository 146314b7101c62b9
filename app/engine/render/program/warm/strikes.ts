// The plug-ins that fail when they are kept warm. They render in cold jobs only, until they are updated.
import { mkdirSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { isPlainObject, messageOf, parseJson } from '@vantoro/core'
import type { Logger } from '@vantoro/core'
import type { FolderMemo } from '../../../live/index.ts'
import { roleOf } from '../jobs/job.ts'
import type { RenderJob } from '../jobs/job.ts'
import { moduleStamp } from '../module-stamp.ts'

/**
 * With 2, the first failure of a chain is only counted and the second one marks it.
 */
const STRIKES = 2
/** The version of the marks in the file. */
const MARKS = 2
const MOST_MARKS = 256

/**
 * Each plug-in gives format, class, module path and the first letter of its role, as in
 * "vst3:-:c:\a.dll:i>..." for one without a class id. States aren't part of it, so a chain keeps
 * its name when they change; the pool's keys and memory sizes build on that.
 */
export const chainOf = (job: RenderJob): string =>
  job.plugins
    .map(({ format, classId, module }, index) =>
      [format, classId || '-', module.toLowerCase(), roleOf(job, index)[0]].join(':'),
    )
    .join('>')

const warmModuleStamp = (module: string): string => moduleStamp(module) || '?'

/**
 * The stamps tie a mark to the module files as they are now. When the stamp of one module changes,
 * the whole chain gets a new mark, with no strikes against it.
 */
const marked = (job: RenderJob): string =>
  `${chainOf(job)}#${job.plugins.map(({ module }) => warmModuleStamp(module)).join(',')}`

export class Strikes {
  private readonly file: string | undefined
  private readonly folders: FolderMemo
  private readonly log: Logger
  /**
   * Failures by mark. They aren't saved, and a render that succeeds doesn't lower them.
   */
  private readonly counts = new Map<string, number>()
  /** Oldest first. */
  private coldOnly = new Set<string>()
  /**
   * Set once the file's content, or a null in its place, was read; undefined leaves it false, and
   * `save` then tries again.
   */
  private loaded = false

  constructor(cacheDir: string | undefined, folders: FolderMemo, log: Logger) {
    this.file = cacheDir === undefined ? undefined : join(cacheDir, 'render', 'warm.json')
    this.folders = folders
    this.log = log
    this.load()
  }

  get marks(): string[] {
    return [...this.coldOnly]
  }

  isColdOnly(job: RenderJob): boolean {
    // The size check spares stamping the modules while nothing is marked.
    return this.coldOnly.size > 0 && this.coldOnly.has(marked(job))
  }

  strike(job: RenderJob, error: string): void {
    const mark = marked(job)
    const count = (this.counts.get(mark) ?? 0) + 1
    this.counts.set(mark, count)
    if (count < STRIKES || this.coldOnly.has(mark)) return
    this.coldOnly.add(mark)
    this.log.warn(
      'these plug-ins fail in warm renders: they are rendered by cold jobs from now on',
      {
        plugins: job.plugins.map(({ module }) => basename(module)),
        error,
      },
    )
    this.save()
  }

  private load(): void {
    const text = this.file === undefined ? undefined : this.folders.readIndexSync(this.file)
    if (text === undefined) return
    this.loaded = true
    const stored = parseJson(text ?? '')
    if (!isPlainObject(stored) || !Array.isArray(stored.coldOnly)) return
    const marks = stored.coldOnly.slice(0, MOST_MARKS).filter((mark) => typeof mark === 'string')
    // Stored marks go before those struck since, which keeps the oldest first when `save` loads
    // late.
    if (stored.marks === MARKS) this.coldOnly = new Set([...marks, ...this.coldOnly])
    // An older version marked more readily, so each of its marks gets one more chance.
    else for (const mark of marks) if (!this.counts.has(mark)) this.counts.set(mark, STRIKES - 1)
  }

  private save(): void {
    if (!this.loaded) this.load()
    // A file that can't be read may hold marks that a write would lose.
    if (!this.loaded || this.file === undefined) return
    try {
      mkdirSync(dirname(this.file), { recursive: true })
      // With 257 marks the oldest is left out of the file, but it still holds in memory.
      const coldOnly = this.marks.slice(-MOST_MARKS)
      writeFileSync(this.file, `${JSON.stringify({ marks: MARKS, coldOnly })}\n`)
    } catch (error) {
      this.log.warn('could not keep which plug-ins render in cold jobs only', {
        error: messageOf(error),
      })
    }
  }
}
