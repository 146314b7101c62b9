// Tells the person, once, when a conflict was decided for its author's version without their saying so
// in the app: by their own edit in Live, or on another computer.
import { Emitter } from '@vantoro/core'
import type { Clock } from '@vantoro/core'
import type { Choices } from './choices.ts'
import { shortName } from './records.ts'
import type { ConflictRecord, Records } from './records.ts'

export const CONFLICT_RETENTION_MS = 7 * 24 * 3600_000

export interface DecisionNotice {
  id: string
  what: string
  byMe: boolean
  text: string
}

const decisionOf = ({ status, resolvedAt }: ConflictRecord): string => `${status} ${resolvedAt}`

function decidedByEditText(
  { what, author, other, resolvedBy }: ConflictRecord,
  byMe: boolean,
  me: string,
): string {
  const whose = resolvedBy === author ? 'their own' : `${author}'s`
  const kept = byMe
    ? `Your edit of ${what} in Live kept your version.`
    : `${resolvedBy} kept ${whose} version of ${what}.`
  const replaced =
    other === null ? "The session's version" : !byMe && other === me ? 'Yours' : `${other}'s`
  return `${kept} ${replaced} is in Conflicts, where you can bring it back.`
}

export class DecisionNotices extends Emitter<{ decided: [notice: DecisionNotice] }> {
  private readonly records: Records
  private readonly choices: Choices
  private readonly clock: Clock
  /** The records at the last look. */
  private seen = new Map<string, ConflictRecord>()
  private readonly told = new Set<string>()

  constructor(records: Records, choices: Choices, clock: Clock) {
    super()
    this.records = records
    this.choices = choices
    this.clock = clock
  }

  look(all: readonly ConflictRecord[]): void {
    const before = this.seen
    this.seen = new Map(all.map((record) => [record.id, record]))
    this.updateChoices(all, before)
    for (const record of all) {
      const { id, what, status, here, resolvedBy, resolvedAt } = record
      const was = before.get(id)
      if (status !== 'mine' || !was || decisionOf(was) === decisionOf(record)) continue
      const how = this.records.decidedHow(record)
      const isNews = how === null ? !here && resolvedBy !== null : how === 'edit'
      if (!isNews || this.told.has(`${id} ${resolvedAt}`)) continue
      this.told.add(`${id} ${resolvedAt}`)
      const byMe = how !== null
      this.emit('decided', {
        id,
        what,
        byMe,
        text: decidedByEditText(record, byMe, shortName(this.records.me)),
      })
    }
  }

  private updateChoices(
    all: readonly ConflictRecord[],
    before: ReadonlyMap<string, ConflictRecord>,
  ): void {
    const { decided, ab } = this.choices
    const count = decided.size + ab.size
    for (const [id, { at }] of decided) {
      if (this.clock.now() - at > CONFLICT_RETENTION_MS) decided.delete(id)
    }
    // Whoever decided and dismissed it, the Set may have been saved with the person's version.
    for (const { id, here } of before.values())
      if (here && !this.seen.has(id)) decided.set(id, { how: 'app', at: this.clock.now() })
    // A later merge may open the record again, and the person then hears their new version.
    for (const { id, status } of all) if (status !== 'open') ab.delete(id)
    if (decided.size + ab.size !== count) this.choices.save()
  }
}
