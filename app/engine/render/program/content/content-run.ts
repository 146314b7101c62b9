// The arguments of a content check, and what its output amounts to.
import { parseContentManifest } from './parse-manifest.ts'
import type { ContentManifest } from './manifest.ts'

export interface ContentArgs {
  module: string
  classId?: string | undefined
  /** A state file; without one the plug-in is only loaded. */
  state?: string | null | undefined
  /** In seconds, as is `max`. */
  settle?: number | undefined
  max?: number | undefined
  notes?: boolean | undefined
  /** False asks for no base run. */
  base?: boolean | undefined
  access?: boolean | undefined
  hide?: readonly string[] | undefined
  /** A policy file. */
  sandbox?: string | undefined
}

export type ContentOutcome =
  | { manifest: ContentManifest; error?: never; noProgram?: never; timedOut?: never }
  | {
      manifest?: never
      error: string
      /** There is none, the system didn't start it, or its files are held. */
      noProgram?: true
      timedOut?: true
    }

/** The fields beside the outcome are absent when there was no program to start. */
export type ContentRunResult = ContentOutcome & {
  argv?: string[]
  code?: number
  stderr?: string
  ms?: number
}

const MOST_HIDDEN = 8

export function contentArguments(args: ContentArgs): string[] {
  const { module, classId, state, settle, max, notes, base, access, hide = [], sandbox } = args
  const options: [string, string | number | undefined][] = [
    ['settle', settle],
    ['max', max],
    ['notes', notes === undefined ? undefined : Number(notes)],
    ['base', base === false ? 0 : undefined],
    ['access', access ? 1 : undefined],
    ...hide.slice(0, MOST_HIDDEN).map((folder): [string, string] => ['hide', folder]),
    ['sandbox', sandbox],
  ]
  const given = options.flatMap(([name, value]) => (value === undefined ? [] : [name, `${value}`]))
  return ['content', module, classId || '-', state || '-', ...given]
}

export const endedWith = (code: number | null): string =>
  `the render program ended with code ${code}`

const firstError = (text: string): string | undefined => /(?:^|\n)err ([^\r\n]*)/.exec(text)?.[1]

export function contentOutcome(
  stdout: string,
  stderr: string,
  code: number | null,
): ContentOutcome {
  const manifest = parseContentManifest(stdout)
  if (typeof manifest !== 'string') return { manifest }
  if ([stdout, stderr].some((text) => text.includes('could not read the job content'))) {
    return { error: 'this render program has no content mode (an older one)' }
  }
  const said = firstError(stdout) ?? firstError(stderr)
  return { error: said || (code === 0 ? manifest : endedWith(code)) }
}
