// Whether a file that a collaborator's Live saved can be opened in this one.
import { compareParts, compareLiveVersions, parseLiveVersion } from './live-version.ts'
import { formatBuild } from './live-format.ts'
import type { LiveFormat } from './live-format.ts'
import { alsBuildOf, compareFormats } from './set-build.ts'
import type { SetBuild } from './set-build.ts'

/** Whether a collaborator's whole Set can be loaded for a resync. */
export function checkLoad(
  file: SetBuild,
  mine: { version?: string | null | undefined },
  from: string,
): { ok: true } | { ok: false; reason: string } {
  const refused = (why: string) =>
    ({ ok: false, reason: `Can't resync from ${from}: ${why}` }) as const
  if (!file.live) return refused("their Set doesn't say which version of Live saved it.")
  const here = parseLiveVersion(mine.version)
  if (!here) return refused("this computer's version of Live isn't known.")
  if (compareLiveVersions(file.live, here) <= 0) return { ok: true }
  const theirs = file.live.text
  return {
    ok: false,
    reason:
      `Update Live to ${theirs} to resync from ${from}: their Set was saved by Live ${theirs}, ` +
      `this computer has Live ${here.text}.`,
  }
}

export type FileReadable =
  | { ok: true }
  /** `writer`: the Live version that saved the file; `why`: a clause for a sentence. */
  | { ok: false; writer: string | null; why: string }

/** `head`: the beginning of the file's XML. */
export function fileReadableHere(
  head: string,
  here: { format?: LiveFormat | null | undefined; version?: string | null | undefined },
): FileReadable {
  const build = alsBuildOf(head)
  const writer = build.live?.text ?? null
  const order = here.format ? compareFormats(build, formatBuild(here.format)) : null
  if (here.format && order !== null) {
    if (order <= 0) return { ok: true }
    const saver = writer === null ? 'a newer Live' : `Live ${writer}`
    const why =
      `${saver} saved it in a newer format (${build.minorVersion}) than this Live reads ` +
      `(${here.format.minorVersion})`
    return { ok: false, writer, why }
  }
  const version = parseLiveVersion(here.version)
  if (!build.live || !version) return { ok: true }
  if (compareParts(build.live.parts.slice(0, 2), version.parts.slice(0, 2)) <= 0)
    return { ok: true }
  return { ok: false, writer, why: `Live ${writer} saved it, and this Live is ${version.text}` }
}
