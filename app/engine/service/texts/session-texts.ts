// What the person reads about a running session.
import type { SyncError, SyncSwitchName } from '@vantoro/core'
import type { Problem } from '../../context/index.ts'
import type { TakeMove } from '../../reconcile/index.ts'
import type { SetChange } from '../../session/index.ts'
import { ServiceError } from '../base/index.ts'
import type { NewNotice, Opening, SessionView } from '../types/index.ts'

export const NO_SESSION = "You're not in a session."
export const SWITCHES_NOTE =
  "The session's server is older than this version of Vantoro, so it can't pass these on to the others. Ask whoever hosts it to update Vantoro."
export const FINISH_TITLE = 'Restart Live to finish updating'
/** Without the Player, or with an older one. */
export const FINISH_PLAYER_TITLES = {
  missing: 'Finish setting up Vantoro',
  outdated: 'Finish updating Vantoro',
} as const
export const finishPlayerTitle = (player: string | undefined): string =>
  FINISH_PLAYER_TITLES[player === 'missing' ? player : 'outdated']

export const SHARED_LABEL: Record<SyncSwitchName, string> = {
  solo: 'solo',
  transport: 'the loop and position',
  play: 'play, stop and clip launches',
  record: 'recording',
  launch: 'launching clips and scenes',
  metronome: 'the metronome',
}

export const baseName = (path: string): string => path.split(/[\\/]/).at(-1) || path

export const needsUpdate = (code: string): boolean =>
  ['version_mismatch', 'incompatible', 'update_required'].includes(code)

/** For a session that the relay stopped. */
export function stoppedText({ code, message }: SyncError, joinedOnce: boolean): string {
  if (needsUpdate(code)) {
    return 'Vantoro needs an update to go on in this session. Your work is kept: update Vantoro (Settings › Updates), then open the session again from your recent sessions.'
  }
  return joinedOnce && (code === 'unauthorized' || code === 'not_found')
    ? "This session isn't on its server any more: a session nobody uses for 90 days is deleted, with its files. Your Live Set is untouched: start a new session from it to go on."
    : message
}

type Heading = [level: NewNotice['level'], title: string]

const PROBLEM_HEADINGS = new Map<string, Heading>([
  ['script_outdated', ['warning', FINISH_TITLE]],
  ['automation', ['info', 'Arrangement automation']],
  ['param_mismatch', ['warning', 'A device differs between your Lives']],
  ['empty_device', ['warning', 'Added without its contents']],
  ['change_undone', ['warning', 'Your change was undone']],
  ['take_ended', ['warning', 'Your take has ended']],
  ['made_way', ['warning', 'Made way for another']],
  ['folder_change_lost', ['warning', "Your change wasn't shared"]],
  ['unshared_contents', ['warning', 'Shared without its contents']],
  ['file', ['warning', "An audio file couldn't be transferred"]],
  ['resume', ['info', "The session's version was applied"]],
  ['unsaved', ['warning', 'Live opened an older Set']],
  ['paired', ['info', "Paired with the session's device"]],
  ['plugin_render_info', ['info', "A plug-in's sound is played as audio"]],
  ['plugin_render', ['warning', "A plug-in's sound"]],
  ['plugin_state', ['warning', "A plug-in's own sound"]],
  ['plugin_content', ['warning', "What a plug-in's sound needs"]],
  ['plugin_content_info', ['info', "What a plug-in's sound needs"]],
  ['plugin_share', ['warning', "A patch's own samples"]],
  ['plugin_share_info', ['info', "A patch's own samples"]],
  ['pack_samples', ['info', 'Samples from an Ableton pack']],
  ['pack_missing', ['warning', "Samples from a pack you don't have"]],
  ['track_limit', ['warning', 'Waiting for room in your Live']],
  ['scene_limit', ['warning', 'Waiting for room in your Live']],
  ['return_limit', ['warning', 'Waiting for room in your Live']],
  ['internal', ['error', "Vantoro couldn't update Live"]],
  ['too_large', ['warning', 'This session is full']],
  ['disk_full', ['warning', 'Your disk is full']],
  ['rejected', ['warning', "A change wasn't shared"]],
])

export function noticeFor({ code, message }: Problem): NewNotice {
  const [level, title] = PROBLEM_HEADINGS.get(code) ?? ['warning', "Live didn't take a change"]
  return { level, title, body: message }
}

export function pausedText({ previous, current, kept }: SetChange): string {
  const now = current && baseName(current)
  if (kept)
    return `You kept ${now || 'your Set'} as it is, so syncing is paused. Nothing in it was changed.`
  const paused = 'so syncing is paused and that Set is left alone.'
  return previous
    ? `Live opened another Set (${now || 'an unsaved Set'}), ${paused} Reopen ${baseName(previous)} to continue.`
    : `Live opened another Set, ${paused}`
}

export function takeText({ track, lane, mine, by, isInDeletedTime }: TakeMove): string {
  const onTrack = `on ${track ? `track “${track}”` : 'a track'}`
  const place = `at the same place ${onTrack}`
  const inLane = `in the take lane “${lane}”`
  if (isInDeletedTime)
    return mine
      ? `Others deleted the bars into which you put a clip ${onTrack}: it is ${inLane}`
      : `Somebody put a clip ${onTrack} into bars that you deleted: it is ${inLane}`
  if (!mine) return `Two takes were ${place}: the one that came last stays, the other is ${inLane}`
  return by
    ? `You and ${by} recorded ${place}: ${by}'s take came last, so yours is now ${inLane}`
    : `Another take came last ${place}: yours is now ${inLane}`
}

export function mergedText(conflicts: number): string {
  if (conflicts === 0) return 'Your offline work was merged into the session.'
  const [changes, them] = conflicts === 1 ? ['1 change', 'it'] : [`${conflicts} changes`, 'them']
  return `Your offline work was merged. ${changes} collided with others': review ${them} under Conflicts.`
}

/** The folders that hold what a Set was before the session's version replaced it. */
export interface KeptSet {
  copy?: string | undefined
  backup?: string | undefined
}

export function whereKept({ copy, backup }: KeptSet): string {
  if (copy) return `A copy of your Set as it was is in ${copy}`
  return backup
    ? `A copy of its file as it was saved is in ${backup}`
    : 'No copy of it could be kept'
}

const AFTER_NEW_SET = { join: 'then join', rejoin: 'then Rejoin', resume: 'then start again' }

export const manualWords = (after: Opening['after']): string =>
  `Open a new Set in Live (File › New Live Set), ${AFTER_NEW_SET[after]}.`

export const backupWords = (name = 'This Set'): string =>
  `“${name}” is a backup that Live made, so Vantoro leaves it as it is. Save it under a name of its own (File › Save Live Set As), then start again.`

/** What an invite by e-mail sends. A guest invites with the access that they have. */
export function inviteLink(
  { role, access, invite }: Pick<SessionView, 'role' | 'access' | 'invite'>,
  wanted: 'edit' | 'view',
): { link: string; access: 'edit' | 'view' } {
  if (role === 'guest') {
    const link = invite.edit ?? invite.view
    if (!link) throw new ServiceError('This session has no link to invite with.')
    return { link, access: access === 'viewer' ? 'view' : 'edit' }
  }
  const link = invite[wanted]
  if (!link) throw new ServiceError('This session has no link for that.')
  return { link, access: wanted }
}
