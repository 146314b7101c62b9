// The bounds that the document, its operations and its messages keep.

export const OP_KINDS = ['create', 'delete', 'set', 'move', 'splice'] as const

export const LIMITS = {
  maxNodes: 300_000,
  maxNotesPerClip: 25_000,
  maxOpsPerBatch: 5000,
  maxMessageBytes: 16 * 1024 * 1024,
  maxPeerName: 64,
} as const
