// Records for whoever has to find out why a plug-in was, or wasn't, checked.
import { conclusive } from '../../render/index.ts'
import type { CheckResult } from './check-cache.ts'
import type { ContentEntry } from './entries.ts'
import type { ContentScope } from './options.ts'
import { refOf } from './units.ts'

function checkedOf({ at, why, content, policy, sandboxFailed }: CheckResult) {
  return {
    at,
    why,
    ...(content && {
      loaded: content.loaded,
      stateTaken: content.stateTaken,
      settled: content.settled,
      conclusive: conclusive(content),
      libraries: content.libs.map(
        ({ name, present, absent }) => `${name} (${present} here, ${absent} absent)`,
      ),
      windows: content.windows.map(({ title }) => title),
      dllsMissing: content.dllsMissing,
      refused: [...new Set(content.refused.map(({ folder }) => folder))],
    }),
    ...(policy && { sandboxed: true }),
    ...(sandboxFailed && { sandboxFailed }),
  }
}

export function diagnose(
  { ctx, entries, plugins }: ContentScope,
  entry: ContentEntry,
  queue: string,
) {
  const { unit, sha, found, current, shareNote } = entry
  const author = entries.isAuthor(unit)
  const unwritten = author
    ? "not yet: this state hasn't been checked"
    : "not this computer's to write: another computer gave the session this state"
  return {
    device: unit.id,
    plugin: unit.name,
    status: entry.status,
    state: sha,
    stateAgeMs: ctx.clock.monotonic() - entry.since,
    author,
    authored: plugins.authoredOf(unit.slot),
    inLive: entries.inLive(unit),
    file: found === undefined ? 'looking' : found?.module,
    classId: found?.classId,
    queue,
    checked: current && checkedOf(current),
    lastRun: entry.lastRun,
    summary: shareNote?.sha === sha ? shareNote.note : unwritten,
    why: entry.verdict?.why,
  }
}

export function explain(
  { entries }: ContentScope,
  { unit, status, found, result, verdict, hold }: ContentEntry,
) {
  const ref = refOf(unit)
  return {
    device: unit.id,
    where: entries.where(unit),
    plugin: unit.name,
    status,
    author: entries.isAuthor(unit),
    reference: ref && (ref.name ?? 'somebody'),
    file: found?.module,
    checked: result && new Date(result.at).toISOString(),
    libraries: verdict?.libs.map((library) => `${library.name}: ${library.status}`) ?? [],
    why: verdict?.why,
    window: verdict?.window?.text,
    hold,
    inLive: entries.inLive(unit),
  }
}

export type ContentDiagnosis = ReturnType<typeof diagnose>
export type ContentExplanation = ReturnType<typeof explain>
