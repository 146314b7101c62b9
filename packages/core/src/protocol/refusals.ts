// How a relay ends or refuses a connection, as codes and messages, and for how long it refuses edits.

/** An edit keeps others off what it changed for so long. */
export const EDIT_LEASE_MS = 1200
/** What was refused, or would be, can be sent after this. */
export const AFTER_LEASE_MS = EDIT_LEASE_MS + 300

/** The same installation joined again. */
export const REPLACED_CLOSE = 4001
/** The relay inside the host's app stops because the host left. */
export const HOST_LEFT_CLOSE = 4002

/** Error codes after which a client doesn't try again, whatever the message's flag says. */
export const FATAL_ERRORS: ReadonlySet<string> = new Set([
  'unauthorized',
  'not_found',
  'room_full',
  'incompatible',
  'live_version',
  'removed',
  'banned',
  'rekeyed',
])

export const BANNED_TEXT = "You can't join this session: the host has banned you."

export function REMOVED_TEXT(by: string, ban: boolean): string {
  return ban
    ? `${by} removed you from this session and banned you: you can't join it again.`
    : `${by} removed you from this session. You can join it again with its invite link.`
}
