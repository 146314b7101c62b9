// The list of what happened in a session, newest first. Edits come in many small batches, so one
// person's edits of the same things within a few seconds fold into one entry.
import { gistOf, noteLine } from '@vantoro/core'
import type { ChangeLine, NoteCount, NoteVerb } from '@vantoro/core'
import { ACTIVITY_QUIET_MS, MadeLately } from '../context/index.ts'

const MAX_ENTRIES = 200
const SHOWN_LINES = 2
/**
 * Further lines with new keys go to `dropped`, which keeps their keys for the count but not their
 * texts.
 */
const KEPT_LINES = 40
const NOTE_VERBS: readonly NoteVerb[] = ['added', 'edited', 'removed']

export interface Actor {
  name: string
  color: string
  /** This computer's person. */
  me: boolean
  picture?: string
}

export type ActivityKind =
  | 'edit'
  | 'session'
  | 'merged'
  | 'automation'
  | 'joined'
  | 'left'
  | 'removed'

export type ActivityInput =
  | { kind: 'edit'; actor: Actor; lines: readonly ChangeLine[] }
  | { kind: Exclude<ActivityKind, 'edit'>; actor?: Actor; text: string }

export interface ActivityEntry {
  id: string
  /** The time of its latest change. */
  at: number
  kind: ActivityKind
  actor?: Actor
  text: string
  more?: string[]
  /** The number of batches folded into it, from 2 on, and the time of the first. */
  count?: number
  since?: number
}

/**
 * The picture isn't part of the key, so a new one doesn't split a person's entries. No actor gives
 * '', which no actor's key equals, since that has two separators.
 */
const actorKey = (actor: Actor | undefined): string =>
  actor ? [actor.me ? 'me' : '', actor.name, actor.color].join('\0') : ''

type Line = Pick<ChangeLine, 'text' | 'key' | 'subject' | 'made'>
type NoteTally = Record<NoteVerb, Set<string>> & { where: string }

/** An entry that still takes edits. */
class Burst {
  readonly entry: ActivityEntry
  readonly first: number
  /**
   * Grows with each batch and never shrinks; `addEdit` looks here to see whether a new batch
   * belongs to this burst.
   */
  readonly subjects = new Set<string>()
  private lines: Line[] = []
  /** The keys of lines that are only counted. */
  private readonly dropped = new Set<string>()
  private readonly notes = new Map<string, NoteTally>()

  constructor(entry: ActivityEntry) {
    this.entry = entry
    this.first = entry.at
  }

  get isEmpty(): boolean {
    return this.lines.length + this.dropped.size === 0
  }

  fold(lines: readonly ChangeLine[]): void {
    const tallied = new Map<string, NoteTally>()
    for (const line of lines) {
      this.subjects.add(line.subject)
      if (line.notes) tallied.set(line.subject, this.tally(line.subject, line.notes))
      else this.put(line)
    }
    // Notes are redrawn once per subject, after the whole batch is tallied, so a note added and
    // removed within it shows no line in between.
    for (const [subject, tally] of tallied) this.redrawNotes(subject, tally)
    this.draw()
  }

  private put({ text, key, subject, made }: ChangeLine): void {
    const known = this.lines.find((line) => line.key === key)
    // A line that tells of something made keeps its text when a later change under the same key
    // only alters it.
    if (known) known.text = known.made && !made ? known.text : text
    else if (this.lines.length >= KEPT_LINES) this.dropped.add(key)
    else this.lines.push({ text, key, subject, ...(made && { made }) })
  }

  private tally(subject: string, { verb, ids, where }: NoteCount): NoteTally {
    const empty = {
      where,
      added: new Set<string>(),
      edited: new Set<string>(),
      removed: new Set<string>(),
    }
    const tally = this.notes.get(subject) ?? empty
    this.notes.set(subject, tally)
    const { added, edited, removed } = tally
    // Opposite changes cancel out. An added note that is removed leaves both sets, and so does a
    // removed one that comes back. Edits to a note added in this burst aren't counted, and a note
    // that was edited and then removed counts only as removed.
    for (const id of ids) {
      if (verb === 'added' && !removed.delete(id)) added.add(id)
      if (verb === 'edited' && !added.has(id)) edited.add(id)
      if (verb === 'removed' && !added.delete(id)) removed.add(id)
      if (verb === 'removed') edited.delete(id)
    }
    return tally
  }

  private redrawNotes(subject: string, tally: NoteTally): void {
    const place = this.lines.findIndex((line) => line.subject === subject)
    const fresh = NOTE_VERBS.filter((verb) => tally[verb].size > 0).map((verb) => ({
      text: noteLine(verb, tally[verb].size, tally.where),
      key: `${subject}\0${verb}`,
      subject,
    }))
    this.lines = this.lines.filter((line) => line.subject !== subject)
    // `place` still fits the filtered list, because it was the subject's first line and nothing
    // before it was taken out. The subject's lines thus stay where they stood.
    this.lines.splice(place < 0 ? this.lines.length : place, 0, ...fresh)
  }

  private draw(): void {
    const [text = '', ...more] = this.lines.slice(0, SHOWN_LINES).map((line) => line.text)
    // With 40 kept lines and 3 dropped keys, two lines are shown and `rest` is 41.
    const rest = this.lines.length + this.dropped.size - SHOWN_LINES
    if (rest > 0) more.push(`and ${rest} more ${rest === 1 ? 'change' : 'changes'}`)
    this.entry.text = text
    if (more.length > 0) this.entry.more = more
    else delete this.entry.more
  }
}

export interface ActivityFeedOptions {
  now: () => number
  quietMs?: number
  id?: () => string
}

export class ActivityFeed {
  /** Changed in place. */
  readonly items: ActivityEntry[] = []
  private readonly now: () => number
  private readonly quietMs: number
  private readonly newId: () => string
  private readonly madeLately = new MadeLately()
  /**
   * Only entries in here take further edits. The key is the entry object itself, so entries must
   * be changed in place and not replaced.
   */
  private readonly bursts = new Map<ActivityEntry, Burst>()

  constructor({ now, quietMs = ACTIVITY_QUIET_MS, id }: ActivityFeedOptions) {
    let count = 0
    this.now = now
    this.quietMs = quietMs
    this.newId = id ?? (() => `a${++count}`)
  }

  add(input: ActivityInput): void {
    const at = this.now()
    // An entry's time is that of its latest change, so a burst stays open as long as the gaps
    // between its batches are shorter than `quietMs`.
    for (const entry of this.bursts.keys())
      if (at - entry.at >= this.quietMs) this.bursts.delete(entry)
    if (input.kind === 'edit') return this.addEdit(input.actor, input.lines, at)
    const { kind, actor, text } = input
    const [newest] = this.items
    // Only the newest entry can be repeated; one in between starts a new entry. A repeat keeps the
    // id and takes the new text and time, without a count.
    const repeats =
      newest?.kind === kind &&
      actorKey(newest.actor) === actorKey(actor) &&
      gistOf(newest.text) === gistOf(text) &&
      at - newest.at < this.quietMs
    if (repeats) Object.assign(newest, { text, at })
    else this.putFirst({ id: this.newId(), at, kind, ...(actor && { actor: { ...actor } }), text })
  }

  private addEdit(actor: Actor, given: readonly ChangeLine[], at: number): void {
    const who = actorKey(actor)
    const lines = this.madeLately.keep(
      who,
      given.filter(({ text }) => text !== ''),
      at,
    )
    // A batch with no lines left neither adds an entry nor keeps an open one alive.
    if (lines.length === 0) return
    // One shared subject is enough for the whole batch to fold in, and its other subjects then
    // belong to the burst too. If several bursts match, the one changed last takes it.
    const [open] = [...this.bursts.values()]
      .filter(({ entry }) => actorKey(entry.actor) === who)
      .filter(({ subjects }) => lines.some(({ subject }) => subjects.has(subject)))
      .sort((a, b) => b.entry.at - a.entry.at)
    const burst =
      open ?? new Burst({ id: this.newId(), at, kind: 'edit', actor: { ...actor }, text: '' })
    const { entry } = burst
    burst.fold(lines)
    if (!open) {
      this.bursts.set(entry, burst)
      this.putFirst(entry)
    } else if (burst.isEmpty) {
      this.bursts.delete(entry)
      this.items.splice(this.items.indexOf(entry), 1)
    } else {
      // An entry without a count stands for one batch, so the second makes it 2. `since` comes
      // from the burst, because `at` moves on.
      Object.assign(entry, { count: (entry.count ?? 1) + 1, since: burst.first, at })
      this.items.splice(this.items.indexOf(entry), 1)
      this.items.unshift(entry)
    }
  }

  private putFirst(entry: ActivityEntry): void {
    this.items.unshift(entry)
    // An entry cut from the list must lose its burst as well. Otherwise a later edit would fold
    // into it, `indexOf` would give -1, and the splice would take out the last entry instead.
    for (const oldest of this.items.splice(MAX_ENTRIES)) this.bursts.delete(oldest)
  }
}

/** Keeps what a starting session does in the person's name out of the list. */
export class StartQuiet {
  /**
   * The quiet ends here at the latest, even if the session never gets ready.
   */
  private readonly until: number
  private readonly quietMs: number
  private lastActivity: number
  private ready = false
  private over = false

  constructor(started: number, quietMs = 5000, maxMs = 60_000) {
    this.until = started + maxMs
    this.quietMs = quietMs
    this.lastActivity = started
  }

  markReady(now: number): void {
    // Only the first call moves the time, so calling again doesn't prolong the quiet.
    if (!this.ready) this.lastActivity = Math.max(this.lastActivity, now)
    this.ready = true
  }

  /** True while an entry of the person's own doing is to be left out. */
  own(now: number): boolean {
    // Once over, the quiet never comes back. The gap is measured before this call is noted as
    // activity, so when ready, entries less than `quietMs` apart stay hidden until `until`.
    this.over ||= now >= this.until || (this.ready && now - this.lastActivity >= this.quietMs)
    this.lastActivity = now
    return !this.over
  }
}
