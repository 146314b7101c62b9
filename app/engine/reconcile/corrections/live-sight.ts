import type { DocOp } from '@vantoro/core'

/** What the person sees in Live, where the session's changes come a moment later. */
export interface LiveSight {
  /** Whether Live is yet to show the clip as the document has it. */
  isBehind(docId: string): boolean
  /** Clips that Live lacks until their file is here. */
  awaited(): string[]
  /** Whether its person has just done that, which is shared only once Live can't have done it by itself. */
  isStretched(docId: string): boolean
  isWriting(): boolean
  answeredAt(): number
  /** After everybody has heard of the present change. */
  submitSoon(ops: DocOp[]): void
}
