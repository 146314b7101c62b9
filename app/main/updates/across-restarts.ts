// An update installs while the app is gone. Three files in the user-data folder carry over that gap,
// and the next start decides from them what happened and whether to install before it opens.
import type { UpdateState } from '../../engine/service/index.ts'
import { readRecord, writeRecord } from '../shell/index.ts'
import type { UpdatePolicy } from './signatures.ts'
import { isNewer } from './versions.ts'

const QUIET_WITHIN_MS = 600_000
const FAILED_WITHIN_MS = 86_400_000
export const AT_OPEN_WAIT_MS = 20_000

const MARKER = 'update-restart.json'
const PENDING = 'update-pending.json'
const POLICY = 'update-policy.json'

export interface RestartMarker {
  from: string
  to: string
  notes?: string
  quiet: boolean
  at: number
}

export interface AfterRestart {
  hidden: boolean
  installed?: NonNullable<UpdateState['installed']>
  failedInstall?: string
}

export const writeMarker = (dir: string, marker: RestartMarker): void =>
  writeRecord(dir, MARKER, marker)

export function takeMarker(dir: string): RestartMarker | null {
  const { from, to, notes, quiet, at } = readRecord(dir, MARKER)
  writeRecord(dir, MARKER, null)
  if (typeof from !== 'string' || typeof to !== 'string' || typeof at !== 'number') return null
  return { from, to, ...(typeof notes === 'string' && { notes }), quiet: quiet === true, at }
}

export const writePending = (dir: string, version: string, at: number): void =>
  writeRecord(dir, PENDING, { version, at })

export function readPending(dir: string): string | null {
  const { version } = readRecord(dir, PENDING)
  return typeof version === 'string' ? version : null
}

export const clearPending = (dir: string): void => writeRecord(dir, PENDING, null)

export const writePolicy = (dir: string, policy: UpdatePolicy): void =>
  writeRecord(dir, POLICY, policy)

export const readPolicy = (dir: string): UpdatePolicy => ({
  requirePlayer: readRecord(dir, POLICY).requirePlayer === true,
})

export function afterRestart(
  marker: RestartMarker | null,
  version: string,
  now: number,
): AfterRestart {
  if (!marker || marker.at > now) return { hidden: false }
  const { from, to, notes, quiet, at } = marker
  const hidden = quiet && now - at < QUIET_WITHIN_MS
  if (to === version) return { hidden, installed: { from, ...(notes !== undefined && { notes }) } }
  if (from === version && now - at < FAILED_WITHIN_MS) return { hidden, failedInstall: to }
  return { hidden }
}

export const offersNothing = ({ status, checkedAt }: UpdateState): boolean =>
  status === 'idle' && checkedAt !== undefined

export function atOpen(start: {
  after: AfterRestart
  pending: string | null
  version: string
  byLink: boolean
}): { install: string | null; forget: boolean } {
  const { after, pending, version, byLink } = start
  if (after.installed || !isNewer(pending, version) || pending === after.failedInstall) {
    return { install: null, forget: pending !== null }
  }
  // Whoever follows a link is awaited in a session.
  return { install: byLink ? null : pending, forget: false }
}

export const NOT_SELF_UPDATING = "this copy doesn't update itself"

export function atOpenStep(
  update: UpdateState,
  automatic: boolean,
): 'install' | 'wait' | { open: string } {
  const { status, error, progress, required } = update
  if (status === 'ready') return 'install'
  if (offersNothing(update)) return { open: 'not on offer any more' }
  if (status === 'error') return { open: "the feed can't be reached" }
  if (status === 'unsupported') return { open: NOT_SELF_UPDATING }
  if (status !== 'available') return 'wait'
  if (error !== undefined) return { open: "it couldn't be downloaded" }
  return progress || automatic || required
    ? 'wait'
    : { open: 'updates install when the person chooses' }
}
