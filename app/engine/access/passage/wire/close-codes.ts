// The codes with which streams and sockets of a passage end.

export const PASSAGE_CLOSE = {
  done: 1000,
  hostLeft: 1001,
  /** A socket that ended without a close. Never sent. */
  cut: 1006,
  tooLarge: 1009,
  relayFailed: 1011,
  noPong: 4000,
  tooSlow: 4008,
  protocol: 4400,
  badKey: 4401,
  refused: 4403,
  door: 4406,
  timeout: 4408,
  replaced: 4409,
  again: 4413,
  stale: 4425,
  updateRequired: 4426,
  busy: 4429,
  hostAway: 4503,
  noAnswer: 4504,
} as const

export const MAX_REASON_BYTES = 120

/** A WebSocket client may close with few codes only. */
export const socketCode = (code: number, otherwise: number = PASSAGE_CLOSE.done): number =>
  code === PASSAGE_CLOSE.done || (code >= 3000 && code <= 4999) ? code : otherwise

/** Counted in bytes: more would overrun a full window, and a WebSocket refuses to close with it. */
export const cutReason = (reason: string): string =>
  reason.slice(0, new TextEncoder().encodeInto(reason, new Uint8Array(MAX_REASON_BYTES)).read)
