// The options of a `Watchdog`, and what it reports.
import type { FileRef, Props } from '@vantoro/core'
import type { WatchDiff } from './normalize/index.ts'

export const DEFAULTS = {
  /** Between two routine looks at one object. */
  passMs: 6 * 60_000,
  gapMs: 1500,
  /** The share of Live's time that looks may take while it stands, and while it plays. */
  idleShare: 0.015,
  playShare: 0.003,
  settleMs: 4000,
  quietMs: 2500,
  /** Between two looks at an object of the selected track. */
  focusMs: 30_000,
  assumedCostMs: 40,
  slowMs: 120,
  slowEveryMs: 30 * 60_000,
  maxXml: 4_000_000,
  healsPerHour: 3,
  claimsPerHour: 3,
  startMs: 20_000,
  /** Looks that found no change go out together, as each message wakes up everybody's app. */
  tellMs: 10_000,
  tickMs: 500,
  healWaitMs: 120_000,
}

export interface WatchdogOptions extends Partial<typeof DEFAULTS> {
  /** Families that count as untracked whatever the tables say, with the key that is then held back. */
  untracked?: readonly { type?: 'device' | 'clip'; family: string; key?: string }[]
}

export interface WatchReport {
  kind: 'sent' | 'healed' | 'refused' | 'stuck' | 'held'
  docId: string
  device: string
  track: string
  /** The difference lies in settings that no key syncs. */
  untracked: boolean
  members: WatchDiff[]
  who: string
  why?: 'missing'
  count?: number
}

export interface WatchdogHooks {
  idle(): boolean
  dirty(docId: string): void
  sharing(liveId: string): boolean
  advertise(): void
  /** The session has this Live's copy now, without the sounds of a rack's plug-ins. */
  sent(docId: string): void
  report(report: WatchReport): void
  apart?(): ReadonlySet<string>
  shareFile?(path: string): Promise<FileRef | null>
  fetchFile?(ref: FileRef): Promise<string>
  clipEnvelopesKept?(): boolean
  /** Merges the keys as the person's own, so that the session's differing values become a conflict. */
  record?(docId: string, props: Props): 'merged' | 'later' | 'gone'
  recordOpen(docId: string): boolean
}
