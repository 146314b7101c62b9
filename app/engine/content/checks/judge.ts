// Gives a unit its status, from this computer's check and the author's summary.
import { compareContent } from '../../render/index.ts'
import type { ContentResult, ContentVerdict } from '../../render/index.ts'
import { AuthorFileLists } from './author-files.ts'
import type { ContentEntry } from './entries.ts'
import { CARRY_MS } from './options.ts'
import type { ContentScope } from './options.ts'
import { refOf, summaryOn } from './units.ts'

const unknown = (why: string): ContentVerdict => ({
  status: 'unknown',
  libs: [],
  ref: false,
  refLacks: [],
  why,
})

/** The author's check is the reference itself: what it shows is how the sound is. */
function asAuthors(verdict: ContentVerdict): ContentVerdict {
  const { window: _window, silent: _silent, ...plain } = verdict
  return {
    ...(verdict.status === 'blocked' ? { ...plain, status: 'same' } : verdict),
    ref: verdict.status !== 'unknown',
    refLacks: verdict.libs.filter(({ status }) => status === 'missing').map(({ name }) => name),
  }
}

export class Judge {
  private readonly scope: ContentScope
  private readonly authorFiles: AuthorFileLists

  constructor(scope: ContentScope) {
    this.scope = scope
    this.authorFiles = new AuthorFileLists(scope)
  }

  /** Sets the status, the verdict, and when the unit is checked again. */
  judge(entry: ContentEntry, toolHere: boolean): void {
    const verdict = this.verdictOf(entry, toolHere)
    entry.verdict = verdict ?? entry.verdict
    entry.status = verdict?.status ?? 'checking'
    if (entry.status === 'checking') return
    entry.settled = entry.status
    const { ctx, settings } = this.scope
    const { at = ctx.clock.now(), sandboxFailed, noProgram } = entry.result ?? {}
    const age = ctx.clock.now() - at
    // A check of a time yet to come was made before the computer's clock was set back.
    const wait = noProgram || age < 0 ? 0 : settings.recheckMs - age
    const isDue = noProgram || entry.lacking || sandboxFailed
    entry.due = isDue ? ctx.clock.monotonic() + wait : 0
  }

  /** Undefined while there is nothing to judge by. */
  private verdictOf(entry: ContentEntry, toolHere: boolean): ContentVerdict | undefined {
    const { found, current, unit } = entry
    if (!toolHere) return unknown("Vantoro's render program isn't on this computer")
    if (found === null) return unknown(`Vantoro can't find ${unit.name}'s file on this computer`)
    if (!found || !current) return undefined
    return current.content
      ? this.compare(entry, current.content)
      : unknown(current.why || "the check couldn't run")
  }

  private compare(entry: ContentEntry, content: ContentResult): ContentVerdict | undefined {
    const { ctx, entries } = this.scope
    const { unit } = entry
    const author = entries.isAuthor(unit)
    const ref = author ? undefined : refOf(unit)
    const { files, pending } = this.authorFiles.filesOf(ref?.m)
    let verdict = compareContent(content, undefined, ref, files, pending, ctx.computer.userName)
    if (verdict.status === 'cantLoad' && !content.loaded && entries.inLive(unit))
      verdict = unknown(
        "Vantoro can't open it to check it on this computer, though this Live plays it",
      )
    if (author) return asAuthors(verdict)
    return !ref && verdict.status === 'same' && this.awaitsAuthor(entry) ? undefined : verdict
  }

  /** A difference shows only against a summary, so its absence must not end one. */
  private awaitsAuthor({ settled, awaited, unit }: ContentEntry): boolean {
    const { ctx, loop } = this.scope
    if (settled !== 'different') return false
    if (summaryOn(unit)) return true
    const left = awaited === undefined ? 0 : awaited + CARRY_MS - ctx.clock.monotonic()
    if (left > 0) loop.schedule(left + 50)
    return left > 0
  }
}
