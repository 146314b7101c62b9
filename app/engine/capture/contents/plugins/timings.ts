// The time limits that distinguish a plug-in's own changes from the person's, in milliseconds.

export interface PluginTimings {
  /** Between attempts to export. */
  retryMs: number
  /** The least wait before a share. */
  settleMs: number
  /** The least gap between two shares of one slot. */
  shareGapMs: number
  /** Before a sound is shared again after its upload failed. */
  uploadRetryMs: number
  /** A word this soon after a set is the set's answer. */
  ownMs: number
  /** The quiet time after a set, or after knob writes while the person is at the plug-in. */
  quietMs: number
  /** How long knob writes excuse a change while nobody is at the plug-in. */
  knobsSeenMs: number
  /** How long they excuse a second change, when the first came early. */
  knobsSettleMs: number
  /** Changes this long after a set are edits without suspicion. */
  suspectMs: number
  pauseMs: number
  /** The age at which a state taken as derived is checked. */
  derivedCheckMs: number
}

export type PluginStatesOptions = { [Name in keyof PluginTimings]?: number | undefined }

export function timingsOf({
  retryMs = 1500,
  settleMs = 1500,
  shareGapMs = Math.min(4000, 3 * settleMs),
  uploadRetryMs = 10_000,
  ownMs = 1500,
  quietMs = 8000,
  knobsSeenMs = Math.max(quietMs, 30_000),
  knobsSettleMs = Math.min(knobsSeenMs, 12_000),
  suspectMs = 60_000,
  pauseMs = 300_000,
  derivedCheckMs = 10_000,
}: PluginStatesOptions): PluginTimings {
  const sharing = { retryMs, settleMs, shareGapMs, uploadRetryMs }
  const judging = { ownMs, quietMs, knobsSeenMs, knobsSettleMs, suspectMs, pauseMs }
  return { ...sharing, ...judging, derivedCheckMs }
}
