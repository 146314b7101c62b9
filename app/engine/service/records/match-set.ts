// Which recorded session a Set belongs to, and whether this Live can take it up.
import { samePath } from '../../live/index.ts'
import type { LiveSet } from '../../live/index.ts'
import { kindRefusal, majorRefusal, sessionKindOf, sessionMajorOf } from '../../setup/index.ts'
import type { LiveNeed, ReferenceLive } from '../../setup/index.ts'
import type { Refusal } from '../base/index.ts'
import type { AllRecords, HostedRecord, JoinedRecord } from './records.ts'

export interface Found {
  hosted?: HostedRecord
  joined?: JoinedRecord
}

export interface SetPlan extends Found {
  /** "copy": the session's own Set still exists elsewhere, at `original`. */
  plan: 'start' | 'resume' | 'rejoin' | 'copy'
  /** Why this Live can't take up the session that was found; the plan is then "start". */
  refused?: Refusal
  original?: string
  /** The Set's path, when the recorded one is gone. */
  moved?: string
}

export interface MatchOptions {
  live: ReferenceLive
  platform: NodeJS.Platform
  exists: (path: string) => Promise<boolean>
}

export const recordOf = ({ hosted, joined }: Found): HostedRecord | JoinedRecord | undefined =>
  hosted ?? joined

/** A guest's record asks for nothing that it doesn't name. */
export function needsOf({ hosted, joined }: Found): LiveNeed {
  if (hosted) return { kind: sessionKindOf(hosted.kind), major: sessionMajorOf(hosted.liveMajor) }
  return {
    kind: joined?.kind === undefined ? undefined : sessionKindOf(joined.kind),
    major: joined?.liveMajor,
  }
}

/** Why this Live doesn't fit a session: the major version first, then the edition. */
export function misfit({ major, kind }: LiveNeed, live: ReferenceLive): Refusal | null {
  const ofMajor = major === undefined ? null : majorRefusal(major, live.version)
  if (ofMajor) return { message: ofMajor, code: 'live_version' }
  const ofKind = kind === undefined ? null : kindRefusal(kind, live.edition)
  return ofKind ? { message: ofKind, code: 'edition_refused' } : null
}

export async function matchSet(
  set: LiveSet,
  records: AllRecords,
  options: MatchOptions,
): Promise<SetPlan> {
  const isHere = (record: { set?: string } | undefined): boolean =>
    !!record?.set && !!set.path && samePath(record.set, set.path, options.platform)
  const marked = first(records, ({ room }) => room === set.room)
  const markedRecord = marked && recordOf(marked)
  // A Set saved over another session's file carries an old mark: the session last used there counts.
  const trustMark = markedRecord && (!markedRecord.set || isHere(markedRecord))
  const found = trustMark ? marked : (first(records, isHere) ?? marked)
  if (!found) return { plan: 'start' }

  const refused = misfit(needsOf(found), options.live)
  if (refused) return { plan: 'start', ...found, refused }
  const plan = found.hosted ? 'resume' : 'rejoin'
  const record = recordOf(found)
  if (!record?.set || isHere(record)) return { plan, ...found }
  if (await options.exists(record.set)) return { plan: 'copy', ...found, original: record.set }
  return { plan, ...found, ...(set.path && { moved: set.path }) }
}

function first(
  records: AllRecords,
  fits: (record: HostedRecord | JoinedRecord) => boolean,
): Found | undefined {
  const [hosted, joined] = [records.hosted.find(fits), records.joined.find(fits)]
  return hosted ? { hosted } : joined && { joined }
}
