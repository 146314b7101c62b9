// Edits come in many small batches. These decide which of their activity lines are worth showing.
import { gistOf } from '@vantoro/core'
import type { ChangeLine } from '@vantoro/core'

export const ACTIVITY_QUIET_MS = 8000
const MADE_SETTLE_MS = 15_000
const MOST_REMEMBERED = 1000
const ALWAYS_TOLD = /^(?:renamed|removed|deleted) /

const nodesOf = ({ node, also = [] }: ChangeLine): string[] =>
  node === undefined ? [] : [node, ...also]

/** Remembers who just made which node, so that the settings that come with it aren't told as edits. */
export class MadeLately {
  /** By node, the oldest first. */
  private readonly made = new Map<string, { who: string; key: string; at: number }>()

  keep(who: string, lines: readonly ChangeLine[], now: number): ChangeLine[] {
    for (const [node, { at }] of this.made) {
      if (now - at < MADE_SETTLE_MS) break
      this.made.delete(node)
    }
    for (const line of lines.filter(({ made }) => made)) {
      for (const node of nodesOf(line)) {
        this.made.delete(node)
        this.made.set(node, { who, key: line.key, at: now })
      }
    }
    return lines.filter((line) => {
      if (line.made || line.notes || line.node === undefined) return true
      const cameWithIt = nodesOf(line).every((node) => {
        const made = this.made.get(node)
        return made?.who === who && made.key !== line.key
      })
      return !cameWithIt || ALWAYS_TOLD.test(line.text)
    })
  }
}

/** Tells a person's edits of one thing once per burst. */
export class BurstWatch {
  private readonly now: () => number
  private readonly quietMs: number
  private readonly madeLately = new MadeLately()
  private readonly told = new Map<string, { at: number; gist: string; made: boolean }>()

  constructor({ now, quietMs = ACTIVITY_QUIET_MS }: { now: () => number; quietMs?: number }) {
    this.now = now
    this.quietMs = quietMs
  }

  /** The subjects of the lines that are news. */
  fresh(who: string, lines: readonly ChangeLine[]): Set<string> {
    const now = this.now()
    const news = new Set<string>()
    for (const { subject, text, made = false } of this.madeLately.keep(who, lines, now)) {
      const key = `${who}\0${subject}`
      const last = this.told.get(key)
      const gist = gistOf(text)
      if (!last || now - last.at >= this.quietMs || (last.gist !== gist && !last.made)) {
        news.add(subject)
      }
      this.told.set(key, { at: now, gist, made })
    }
    if (this.told.size > MOST_REMEMBERED) {
      for (const [key, { at }] of this.told) if (now - at >= this.quietMs) this.told.delete(key)
    }
    return news
  }
}
