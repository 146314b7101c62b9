// Which recorded session a Set belongs to, and whether this Live can take it up.
import { dirname, parse } from 'node:path'
import { samePath, sameStamp } from '../../live/index.ts'
import type { FileStamp, LiveSet } from '../../live/index.ts'
import { kindRefusal, majorRefusal, sessionKindOf, sessionMajorOf } from '../../setup/index.ts'
import type { LiveNeed, ReferenceLive } from '../../setup/index.ts'
import { driveOf } from '../../storage/index.ts'
import type { Refusal } from '../base/index.ts'
import { allOf } from './records.ts'
import type { AllRecords, HostedRecord, JoinedRecord, SessionRecord } from './records.ts'

/** Drives and archives keep the time of a write only so exactly. */
const TIME_SLACK_MS = 2000

export interface Found {
  hosted?: HostedRecord
  joined?: JoinedRecord
  kept?: SessionRecord
}

/** A session and how the Set stands to it: its own, also when moved, or made from that one. */
export interface SetOwner extends Found {
  /** The path that the record names, when the Set is a copy. */
  original?: string
  /** The Set's path, when the recorded one is gone. */
  moved?: string
}

export interface SetPlan extends SetOwner {
  /** "copy": the Set was made from the session's own, which is or was at `original`. */
  plan: 'start' | 'resume' | 'rejoin' | 'copy'
  /** Why this Live can't take up the session that was found; the plan is then "start". */
  refused?: Refusal
}

export interface MatchOptions {
  platform: NodeJS.Platform
  stampOf: (path: string) => Promise<FileStamp | null>
  /** Whether a Set that names this point was merged into the session. */
  hasMerged: (room: string, point: string) => Promise<boolean>
}

export const recordOf = ({ hosted, joined, kept }: Found): SessionRecord | undefined =>
  hosted ?? joined ?? kept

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

/** The session that a Set belongs to, or was made from. */
async function ownerOf(
  set: LiveSet,
  records: AllRecords,
  { platform, stampOf, hasMerged }: MatchOptions,
): Promise<SetOwner | undefined> {
  const { path, room, point } = set
  const stamp = path ? await stampOf(path) : null
  const isHere = (record: SessionRecord): boolean =>
    !!record.set && !!path && samePath(record.set, path, platform)
  const marked = first(records, (one) => one.room === room)
  const record = marked && recordOf(marked)
  const isMarkedHere = record && (!record.set || isHere(record))
  const isLastSave = ({ saved }: SessionRecord): boolean =>
    !!saved && !!stamp && sameStamp(saved, stamp)
  // The file doesn't name its last session if Live was closed without saving.
  const isLast = async (other: SessionRecord): Promise<boolean> =>
    !room ||
    other.room === room ||
    (!isMarkedHere && isLastSave(other)) ||
    (!!point && (await hasMerged(other.room, point)))
  const here = allOf(records).filter(isHere)
  for (const other of here.sort((a, b) => b.usedAt - a.usedAt))
    if (await isLast(other)) return first(records, (one) => one.room === other.room)
  if (!record?.set) return marked

  const isMoved =
    path &&
    stamp &&
    mayHaveMoved(record, path, stamp, platform) &&
    ((await isGone(record.set, { platform, stampOf })) ||
      (isLastSaveOf(record, stamp) && !(await stampOf(record.set))))
  return { ...marked, ...(isMoved ? { moved: path } : { original: record.set }) }
}

/** Whether the file isn't there, though its drive is. */
export const isGone = async (
  path: string,
  { platform, stampOf }: Pick<MatchOptions, 'platform' | 'stampOf'>,
): Promise<boolean> =>
  !(await stampOf(path)) && (await stampOf(driveOf(path, platform).root)) !== null

/**
 * A Set is renamed, or its project is. "Save As" puts a song that is made from it beside it: under a new title, only the last
 * save tells that it is the Set.
 */
export function mayHaveMoved(
  record: SessionRecord,
  path: string,
  stamp: FileStamp,
  platform: NodeJS.Platform,
): boolean {
  const before = record.set ?? ''
  if (samePath(titleOf(before), titleOf(path), platform)) return true
  const isLast = !record.saved || isLastSaveOf(record, stamp)
  return isLast && samePath(dirname(before), dirname(path), platform)
}

/** "Song v3" goes on from "Song v2". "Jam 3" may be another song than "Jam 2". */
const titleOf = (path: string): string => parse(path).name.replace(/[\s_.-]*v[\d.]+$/i, '')

/**
 * Whether the session's own Set was like this file when it was saved last. While that may lie on a drive that is
 * away, the session's mark says nothing: every copy has it.
 */
export const isLastSaveOf = ({ saved }: SessionRecord, { mtimeMs, size }: FileStamp): boolean =>
  saved?.size === size && Math.abs(saved.mtimeMs - mtimeMs) <= TIME_SLACK_MS

export async function matchSet(
  set: LiveSet,
  records: AllRecords,
  { live, ...options }: MatchOptions & { live: ReferenceLive },
): Promise<SetPlan> {
  const owner = await ownerOf(set, records, options)
  if (!owner) return { plan: 'start' }
  const refused = misfit(needsOf(owner), live)
  if (refused) return { plan: 'start', ...owner, refused }
  if (owner.kept) return { plan: 'start', ...owner }
  if (owner.original) return { plan: 'copy', ...owner }
  return { plan: owner.hosted ? 'resume' : 'rejoin', ...owner }
}

function first(
  { hosted, joined, kept = [] }: AllRecords,
  fits: (record: SessionRecord) => boolean,
): Found | undefined {
  const found = { hosted: hosted.find(fits), joined: joined.find(fits), kept: kept.find(fits) }
  if (found.hosted) return { hosted: found.hosted }
  if (found.joined) return { joined: found.joined }
  return found.kept && { kept: found.kept }
}
