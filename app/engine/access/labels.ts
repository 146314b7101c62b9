// The fixed texts that are mixed into signatures, derived keys and tokens. Other installations, the
// online services and the release signer hold the same ones, so none may ever change: each comment
// says what would be cut off.

/** Everyone's identity in sessions, and with it every ban. */
export const ACCOUNT_LABEL = 'vantoro account token v1'
export const PEER_LABEL = 'vantoro peer word v1'

/** Invites that were sealed by another version. */
export const INVITE_SEAL_LABEL = 'vantoro sealed invite v1'
/** This device's standing with the account service. */
export const DEVICE_PROOF_LABEL = 'vantoro device proof v1'

/** Private sessions: the handshake, the admission proof, door tokens and the host's registration. */
export const HANDSHAKE_LABEL = 'vantoro private session v1'
export const ADMIT_LABEL = 'vantoro private session admit v1'
export const DOOR_LABEL = 'vantoro private session door v1'
export const REGISTER_LABEL = 'vantoro private session register v1'

/** Updates: what opens a manifest's first and second signed payload, and the app that they name. */
export const MANIFEST_LABEL_V1 = 'vantoro update manifest v1\n'
export const MANIFEST_LABEL_V2 = 'vantoro update manifest v2\n'
export const APPLICATION_ID = 'app.vantoro.desktop'
