// What one content run saw a plug-in touch: the record from which a policy's lines are learnt.
import { isPlainObject, numberOr, parseJson } from '@vantoro/core'
import { BELOW_NORMAL } from '../../render/index.ts'
import type { AccessEntry, ContentManifest, RenderProgram } from '../../render/index.ts'

export interface SandboxCheck {
  loaded: boolean
  error?: string
  libraries: { root: string; by: string; present: number; userData: boolean }[]
  /** `lib` is an index into `libraries`, or -1. */
  files: { path: string; lib: number }[]
  absent: { path: string; lib: number }[]
  /** Null from a program that doesn't report accesses. */
  access: AccessEntry[] | null
}

const LONGEST_TEXT = 4095
const MOST_OUTPUT = 256 * 2 ** 20

const text = (value: unknown): string =>
  typeof value === 'string' && value.length <= LONGEST_TEXT ? value : ''
const records = (value: unknown): Record<string, unknown>[] =>
  Array.isArray(value) ? value.filter(isPlainObject) : []

const pathsOf = (list: unknown): SandboxCheck['files'] =>
  records(list)
    .map(({ path, lib }) => ({ path: text(path), lib: numberOr(lib, -1) }))
    .filter(({ path }) => path)

const accessesOf = (list: unknown): AccessEntry[] =>
  records(list)
    .map(({ path, final, how, ok, dir, wrote }) => ({
      path: text(path),
      ...(text(final) && { final: text(final) }),
      how: numberOr(how, 0),
      ok: ok === true,
      dir: dir === true,
      wrote: wrote === true,
    }))
    .filter(({ path }) => path)

function checkOf(manifest: { [Field in keyof SandboxCheck]?: unknown }): SandboxCheck {
  const { loaded, error, libraries, files, absent, access } = manifest
  return {
    loaded: loaded === true,
    ...(text(error) && { error: text(error) }),
    libraries: records(libraries).map(({ root, by, present, userData }) => ({
      root: text(root),
      by: text(by),
      present: numberOr(present, 0),
      userData: userData === true,
    })),
    files: pathsOf(files),
    absent: pathsOf(absent),
    access: Array.isArray(access) ? accessesOf(access) : null,
  }
}

export const rawOf = (manifest: ContentManifest): SandboxCheck => checkOf(manifest)

/** A text says why the output holds no check. */
export function parseCheck(output: string): SandboxCheck | string {
  const [first, last] = [output.indexOf('{'), output.lastIndexOf('}')]
  if (first < 0 || last < first) return 'the program said no manifest'
  const manifest = parseJson(output.slice(first, last + 1))
  return isPlainObject(manifest) ? checkOf(manifest) : "the program's manifest isn't JSON"
}

/** What the program printed, also when it was killed; null when it couldn't be started. */
export async function runCheck(
  exe: string,
  args: readonly string[],
  timeoutMs: number,
  program: Pick<RenderProgram, 'run'>,
): Promise<string | null> {
  let output = ''
  const onStdout = (chunk: string): void => {
    if (output.length < MOST_OUTPUT) output += chunk
  }
  const { failure } = await program.run(exe, args, { timeoutMs, priority: BELOW_NORMAL, onStdout })
  return failure === undefined ? output : null
}
