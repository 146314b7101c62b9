// Invites between accounts, and the offer of a copied link.
export { InviteInbox } from './invite-inbox.ts'
export type { InviteView } from './invite-inbox.ts'
export { InviteOffers } from './invite-offers.ts'
export { InviteSender } from './invite-sender.ts'
export type { InviteRequest, SentInvite } from './invite-sender.ts'
