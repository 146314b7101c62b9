// Whether this computer's plug-in hears a state as its author's does.
import { MAX_CONTENT_LIBS } from '@vantoro/core'
import { authorHasNone, compareLibraries, ownLibrary } from './compare-libraries.ts'
import type { LibraryVerdict } from './compare-libraries.ts'
import { comparedTitle } from './content-of.ts'
import type { ContentResult, ContentWindow } from './manifest.ts'
import { summaryTitle, summaryVersion } from './summary.ts'
import type { AuthorFiles, ContentSummary } from './summary.ts'

export type ContentStatus =
  | 'cantLoad'
  | 'missing'
  | 'different'
  | 'blocked'
  | 'unknown'
  | 'checking'
  | 'same'

/** This computer doesn't hear what the author hears. */
export const LACKING: ReadonlySet<string> = new Set<ContentStatus>([
  'missing',
  'different',
  'blocked',
  'cantLoad',
])

export interface ContentVerdict {
  status: ContentStatus
  libs: LibraryVerdict[]
  /** There was an author's summary to compare with. */
  ref: boolean
  /** The libraries of which the author had no file either. */
  refLacks: string[]
  why?: string
  dlls?: string[]
  version?: { here: string; theirs: string }
  /** The first window that the author didn't see. */
  window?: ContentWindow
  /** Silent here, and not at the author's. */
  silent?: true
  /** The folders that the sandbox refused, with the number of paths in each. */
  refused?: { folder: string; by: string; paths: number }[]
}

type Comparison = (
  mine: ContentResult | null | undefined,
  /** Why there is no result here. */
  why: string | null | undefined,
  ref: ContentSummary | null | undefined,
  refFiles: AuthorFiles | null | undefined,
  /** The author's file lists are being fetched. */
  pending: boolean,
  /** This computer's user name. */
  user: string,
) => ContentVerdict

const compareChecked: Comparison = (mine, why, ref, refFiles, pending, user) => {
  const verdict = (found: Partial<ContentVerdict>): ContentVerdict => ({
    status: 'unknown',
    libs: [],
    ref: !!ref,
    refLacks: ref?.libs.filter(authorHasNone).map(({ name }) => name) ?? [],
    ...found,
  })

  if (!mine) return verdict({ why: why || "the check couldn't run" })
  if (mine.dllsMissing.length > 0) return verdict({ status: 'cantLoad', dlls: mine.dllsMissing })
  if (!mine.loaded) {
    return verdict({ why: mine.error ?? "Vantoro's render program couldn't load the plug-in" })
  }
  // Versions and titles are compared as a summary holds them: a long one is cut there.
  const [here, theirs] = [summaryVersion(mine.plugin.version)?.trim(), ref?.version?.trim()]
  if (here && theirs && here !== theirs) {
    return verdict({ status: 'different', version: { here, theirs } })
  }
  if (!mine.stateTaken) {
    return verdict({ why: "the plug-in didn't take the session's state in Vantoro's check" })
  }

  const libs = ref
    ? compareLibraries(mine.libs, ref.libs, refFiles, pending)
    : mine.libs.map(ownLibrary)
  const some = (status: LibraryVerdict['status']): boolean =>
    libs.some((library) => library.status === status)
  if (!some('missing') && !mine.settled) {
    const seconds = Math.round(mine.seconds)
    return verdict({
      libs,
      why: `the plug-in was still loading when Vantoro's check gave up after ${seconds} s`,
    })
  }
  if (!some('missing') && some('unknown')) {
    return verdict({
      status: 'checking',
      libs,
      why: "the author's list of the library's files is on its way",
    })
  }

  const seen = new Set(ref?.windows?.map(comparedTitle))
  const window = mine.windows.find(
    ({ title }) => !seen.has(comparedTitle(summaryTitle(title, user))),
  )
  const silent = mine.silent && !!ref && !ref.silent
  const status =
    (['missing', 'different'] as const).find(some) ?? (window || silent ? 'blocked' : 'same')
  return verdict({ status, libs, ...(window && { window }), ...(silent && { silent }) })
}

/** `compareChecked`, where whatever the sandbox refused counts as missing. */
export const compareContent: Comparison = (mine, ...rest) => {
  const verdict = compareChecked(mine, ...rest)
  if (!mine?.refused.length || verdict.status === 'cantLoad') return verdict
  const groups = Map.groupBy(mine.refused, ({ folder }) => folder.toLowerCase())
  const refused = Array.from(groups.values(), (group) => {
    const { folder, by } = group[0]!
    return { folder, by, paths: group.length }
  }).sort((a, b) => b.paths - a.paths)
  const { why: _why, ...kept } = verdict
  return { ...kept, status: 'missing', refused }
}

const LETTERS = { same: 's', missing: 'm', different: 'd', unknown: 'u' }

/** One letter for each of the author's libraries, for this peer's presence. */
export function libraryLetters({ ref, libs }: ContentVerdict): string | undefined {
  if (!ref || libs.length === 0) return undefined
  return libs
    .slice(0, MAX_CONTENT_LIBS)
    .map(({ status }) => LETTERS[status])
    .join('')
}
