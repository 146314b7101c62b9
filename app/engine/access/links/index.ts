// The forms in which a session's link travels between people.
export { APP_SCHEME, MAX_LINK, formatShareLink, parseInvite, shareSite, siteUrl } from './invite.ts'
export type { ParsedInvite } from './invite.ts'
export { formatLink, parseLink } from './session-link.ts'
export type { LinkParts } from './session-link.ts'
