// What happens in a session, as problem reports.
import type { ResyncOutcome } from '../../sets/index.ts'
import type { ProblemReport } from '../base/index.ts'

const MOST_LISTED = 10

const DURATIONS: readonly [belowMs: number, words: string][] = [
  [5000, 'under 5 s'],
  [60_000, 'under a minute'],
  [600_000, 'under 10 minutes'],
]

const lastedClass = (ms: number): string =>
  DURATIONS.find(([belowMs]) => ms < belowMs)?.[1] ?? '10 minutes or more'

/** A time without the relay is reported once, when it is over. */
export class OfflineStretch {
  private open: { since: number; reason: string } | undefined

  /** `info`: null when the session is back. */
  word(info: { since: number; reason: string } | null, now: number): ProblemReport | undefined {
    if (!info) return this.end(now, '')
    this.open = { since: this.open?.since ?? info.since, reason: info.reason }
    return undefined
  }

  left(now: number): ProblemReport | undefined {
    return this.end(now, ', not reached again before the session was left')
  }

  private end(now: number, how: string): ProblemReport | undefined {
    if (!this.open) return undefined
    const { since, reason } = this.open
    this.open = undefined
    const detail = lastedClass(now - since) + how
    return { kind: 'problem', where: 'relay', code: `offline:${reason}`, detail }
  }
}

const unsynced = (where: string, code: string, detail = ''): ProblemReport => ({
  kind: 'unsynced',
  where,
  code,
  detail,
})

/** The reason names the collaborator, and a line that says how an element differs both its values. */
export const resyncReports = ({ ok, failed, remaining }: ResyncOutcome): ProblemReport[] => [
  unsynced('resync', ok ? 'done' : 'failed'),
  ...failed.slice(0, MOST_LISTED).map(({ why }) => unsynced('resync', 'not_placed', why)),
  ...remaining
    .slice(0, MOST_LISTED)
    .map((line) => unsynced('resync', 'remaining', line.replace(/: here .*/s, ''))),
]

/** As much of a report of the settings watchdog as is passed on. */
export interface WatchOutcome {
  kind: string
  why?: string | undefined
  members?: readonly { cls: string; path: string; status: string }[] | undefined
  untracked?: boolean | undefined
}

export function watchReports({
  kind,
  why,
  members = [],
  untracked,
}: WatchOutcome): ProblemReport[] {
  if (kind === 'refused') {
    return [{ kind: 'problem', where: 'watchdog', code: `refused:${why ?? 'other'}` }]
  }
  if (kind !== 'healed' && kind !== 'stuck') return []
  if (members.length === 0) return [unsynced('watchdog', kind, untracked ? 'untracked' : '')]
  return members
    .slice(0, MOST_LISTED)
    .map(({ cls, path, status }) => unsynced('watchdog', `${kind}:${cls}`, `${path} (${status})`))
}
