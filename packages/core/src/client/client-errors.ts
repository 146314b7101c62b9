// The client's errors when it can't continue with a relay.
import { PROTOCOL_VERSION } from '../protocol/index.ts'
import type { SyncError } from './types.ts'

export const REPLACED: SyncError = {
  code: 'replaced',
  message:
    'This session was opened by another copy of this Vantoro, so it stopped here. Open it again from your recent sessions.',
  fatal: true,
}

export const DIFFERENT_CHECKSUMS: SyncError = {
  code: 'incompatible',
  message:
    'This app and the relay compute document checksums differently: they run different Vantoro versions. Update both computers to the same version.',
  fatal: true,
}

export const UNREADABLE_SESSION: SyncError = {
  code: 'incompatible',
  message:
    "This Vantoro can't apply the session's data (it was made by a newer Vantoro): update Vantoro to go on. Your work is kept.",
  fatal: true,
}

/** An older relay is probably being updated, so that only a newer one ends the client. */
export function versionMismatch(relayVersion: number): SyncError {
  return relayVersion > PROTOCOL_VERSION
    ? {
        code: 'version_mismatch',
        message: `This Vantoro is older than the session's relay (protocol ${PROTOCOL_VERSION} vs ${relayVersion}): update Vantoro to go on in this session. Your work is kept.`,
        fatal: true,
      }
    : {
        code: 'version_mismatch',
        message: `The session's relay runs an older Vantoro (protocol ${relayVersion} vs ${PROTOCOL_VERSION}): it is probably being updated. Trying again every 30 s; your work is kept.`,
        fatal: false,
      }
}
