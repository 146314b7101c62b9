// Picks what a cleanup removes, the least valuable first.
import { DAY_MS } from '@vantoro/core'
import { LEFTOVER_MS, RECENT_MS } from './scan-storage.ts'
import type { ScanItem } from './scan-storage.ts'

/** Below the cap, so that the next few files don't start another cleanup. */
const CAP_TARGET = 0.9

export type RemovalReason = 'leftover' | 'orphan' | 'old-session' | 'cap' | 'space'

export interface PlanOptions {
  now: number
  keepDays: number
  capBytes?: number | null
  /** Bytes that waiting writes are short of. */
  need?: number
  sessionUsedAt: (room: string) => number
  running: string | null
}

export const isCapped = ({ category }: ScanItem): boolean =>
  category === 'session-files' || category === 'renders' || category === 'working'

/** Nobody would miss it. */
export const isSpare = ({ recreatable, leftover, keep }: ScanItem): boolean =>
  (recreatable || leftover) && !keep

export const bytesOf = (items: Iterable<ScanItem>): number =>
  Iterator.from(items).reduce((sum, { bytes }) => sum + bytes, 0)

const isKept = ({ keep, sessions, usedAt }: ScanItem, { now, running }: PlanOptions): boolean =>
  keep !== undefined || (running !== null && sessions.includes(running)) || now - usedAt < RECENT_MS

const evictionOrder = (a: ScanItem, b: ScanItem): number =>
  Number(b.recreatable) - Number(a.recreatable) || a.usedAt - b.usedAt

function tooOld(item: ScanItem, { now, keepDays, sessionUsedAt }: PlanOptions) {
  const isOld = (at: number): boolean => now - at > keepDays * DAY_MS
  if (item.leftover) return now - item.usedAt > LEFTOVER_MS ? 'leftover' : null
  if (!isOld(item.usedAt)) return null
  if (item.sessions.length === 0) return 'orphan'
  return item.sessions.map(sessionUsedAt).every(isOld) ? 'old-session' : null
}

/** In the order of removal. */
export function planCleanup(items: ScanItem[], options: PlanOptions): Map<ScanItem, RemovalReason> {
  const { capBytes = null, need = 0 } = options
  const plan = new Map<ScanItem, RemovalReason>()
  const rest: ScanItem[] = []
  for (const item of items) {
    if (isKept(item, options)) continue
    const reason = tooOld(item, options)
    if (reason) plan.set(item, reason)
    else if (item.bytes > 0) rest.push(item)
  }
  const take = (from: ScanItem[], bytes: number, reason: RemovalReason): void => {
    if (bytes <= 0) return
    for (const item of from.filter((other) => !plan.has(other)).sort(evictionOrder)) {
      plan.set(item, reason)
      if ((bytes -= item.bytes) <= 0) return
    }
  }
  const capped = bytesOf(items.filter((item) => isCapped(item) && !plan.has(item)))
  if (capBytes !== null && capped > capBytes)
    take(rest.filter(isCapped), capped - capBytes * CAP_TARGET, 'cap')
  take(rest, need - bytesOf(plan.keys()), 'space')
  return plan
}
