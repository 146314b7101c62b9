// What the person is told about their Set's name.
import { dirname } from 'node:path'
import { capitalize } from '@vantoro/core'
import { changesWords } from '../../setup/index.ts'
import type { LocalSetName, SetPlace } from '../../setup/index.ts'
import type { SaveAbility, SetNameNotice, SetNameStatus } from './types.ts'

const MIN_GEN_SAVEAS = 380

/** One attempt to follow a name. */
export interface Naming {
  /** The session's, and its form on this computer. */
  name: string
  local: LocalSetName
  /** The name and file of Live's Set, once it was saved. */
  mine: string | null
  current: string | undefined
}

export interface Failure {
  detail: string
  notice?: SetNameNotice
}

/** By the script's code for a refused save. */
export const WHY = new Map([
  ['exists', 'another file already has that name there'],
  [
    'demo',
    "Live can't save this Set (it runs as a demo, or the Set has more than this edition of Live allows)",
  ],
  [
    'folder',
    "its folder can't be written to (it is read-only, or this computer's user may not write there)",
  ],
  ['space', "the disk hasn't room for it"],
  [
    'not_saved',
    "Live didn't write the file (your Set is marked as changed: Live asks to save it before it closes)",
  ],
  ['no_view', "Live's window isn't where Vantoro expects it"],
  ['path', "Live can't save a Set at that path"],
  ['failed', "Live's Save As failed"],
  ['fault', "Live's Save As failed"],
])

const NOT_LOADED =
  "Vantoro doesn't run fully in your Live (restarting Live usually fixes it; if not, reinstall Vantoro)"
const HELPER_STATES = new Map([
  ['unsupported-live', "Vantoro doesn't work fully with this version of Live yet"],
  ['unsupported-os', 'Vantoro does this on Windows only for now'],
  ['off', 'this is switched off in Vantoro'],
  ['missing', NOT_LOADED],
  ['load-failed', NOT_LOADED],
])

function helperWords({ state, gen }: SaveAbility): string {
  const outdated =
    state === 'outdated' ||
    (gen === undefined ? state === undefined : gen > 0 && gen < MIN_GEN_SAVEAS)
  return (
    HELPER_STATES.get(state ?? '') ??
    (outdated
      ? 'Vantoro in your Live is out of date (restart Live to finish updating it)'
      : "Vantoro can't save a Set in this version of Live")
  )
}

export function cannotSaveAs({ name, local, mine }: Naming, ability: SaveAbility): Failure {
  const detail = helperWords(ability)
  const yours = mine ? `“${mine}”` : 'not saved yet'
  const body = `The session's Set is called “${name}”, yours is ${yours}: ${detail}. Save it as “${local.name}” yourself if you like (File › Save Live Set As).`
  const title = 'Your Live keeps its own name for the Set'
  return { detail, notice: { key: `unavailable:${name}`, level: 'info', title, body } }
}

function notSaved({ local, mine }: Naming, key: string, detail: string, lead: string): Failure {
  const body = `${lead} keeps its name${mine ? ` “${mine}”` : ''}.`
  return {
    detail,
    notice: { key, level: 'warn', title: `Couldn't save your Set as “${local.name}”`, body },
  }
}

export function noPlace(naming: Naming, error: 'long' | 'folders'): Failure {
  const reason =
    error === 'long'
      ? "the folders' paths on this computer are too long for it"
      : 'no folder here takes it'
  return notSaved(naming, `place:${naming.name}`, reason, `${capitalize(reason)}. It`)
}

export function folderRefused(naming: Naming, folder: string, code: 'folder' | 'space'): Failure {
  const reason = `${folder}: ${WHY.get(code)}`
  return notSaved(naming, `${code}:${naming.name}:${folder}`, reason, `${reason}. Your Set`)
}

export function liveRefused(naming: Naming, code: string, message: string): Failure {
  if (code === 'unavailable') return { detail: "Vantoro doesn't run fully in your Live" }
  const reason = WHY.get(code) ?? message
  return notSaved(naming, `${code}:${naming.name}`, reason, `${capitalize(reason)}. Your Set`)
}

export function savedLine({ mine }: Naming, place: SetPlace, isOwnFile: boolean): string {
  const shortened = place.shortened ? " (shortened for its folder's path)" : ''
  let where = `in ${dirname(place.path)}`
  if (isOwnFile) where += ' (only its capitals changed)'
  else if (place.why === 'taken')
    where += ', because another Set of yours already has that name where yours was'
  else if (place.where === 'beside' && !place.project) where = `next to your earlier copy, ${where}`
  const old = mine && !isOwnFile ? ` “${mine}.als” is still there as it was.` : ''
  return `Your Set is now saved as “${place.name}”${shortened}, the session's name for it, ${where}.${old}`
}

export function adaptedNotice(
  { name, local }: Naming,
  place: SetPlace,
  platform: NodeJS.Platform,
): SetNameNotice | undefined {
  const changes = place.shortened ? [...local.changes, 'shortened' as const] : local.changes
  if (changes.length === 0) return undefined
  return {
    key: `adapted:${name}`,
    level: 'info',
    title: `Your copy of the Set is called “${place.name}”`,
    body: `The session's Set is “${name}”: ${changesWords(changes, platform)}.`,
  }
}

export function sameStatus(
  { name, changes }: LocalSetName,
  platform: NodeJS.Platform,
): SetNameStatus {
  if (changes.length === 0) return { state: 'same' }
  return {
    state: 'same',
    detail: `Saved here as “${name}”: ${changesWords(changes, platform)}`,
    adapted: true,
  }
}

export function refusedRenameLine(name: string, holder: string | undefined): string {
  const whose = holder ? `${holder}'s` : "another person's"
  return `Your rename to “${name}” came at the same moment as ${whose}, which the session took first: your Live follows it (“${name}.als” stays as it is).`
}
