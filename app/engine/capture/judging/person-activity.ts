// Whether somebody is at work in Live, and on what. What changes while nobody is, Live did by itself. But who
// is at work on one object says nothing about the others: a rule that could swallow an edit asks `holds`, or
// `justWorkedOn` for what Live reports late.
import { SONG_ID } from '@vantoro/core'
import type { SyncContext } from '../../context/index.ts'
import type { LiveFocus, UndoHist } from '../../live/index.ts'

/** A person idle for longer counts as away. */
const AWAY_MS = 8000
/** How long "nobody is at work" stays true after Live went silent about input. */
const SAID_HOLD_MS = 5000
/** A change follows the input that made it within one of the Remote Script's ticks. */
const REPORT_LAG_MS = 250
/** For so long an edit of one object explains the input: Live reports that for another second. */
const REACH_MS = 1500

type Deps = Pick<
  SyncContext,
  'bridge' | 'clock' | 'personAgo' | 'handAgo' | 'grabAgo' | 'broughtIn'
>

interface Edit {
  docId: string
  key: string
  at: number
}

export class PersonActivity {
  private readonly ctx: Deps
  private said: { nobody: boolean; silentSince?: number } | undefined
  /** The person's edits of the last moments, the oldest first. */
  private readonly edits = new Map<string, Edit>()
  private place: string | undefined
  private top = 0
  /** What Live tells now was changed by its Undo or Redo. */
  private takesBack = false
  private touched: { docId: string; keys: ReadonlySet<string> } | undefined

  constructor(ctx: Deps) {
    this.ctx = ctx
  }

  /** Takes Live's latest report about the person's input. */
  heardInput(): void {
    const input = this.ctx.bridge.welcome?.input
    if (input?.says) this.said = { nobody: !input.busy && !input.held }
    else if (this.said) this.said.silentSince ??= this.ctx.clock.monotonic()
  }

  /** To start, stop or go to another place is work on the song: automation then moves what it drives. */
  heardFocus({ playing, cursor }: LiveFocus): void {
    const place = `${playing} ${cursor}`
    // The first report may come with anything, such as a device that the app makes and Live selects.
    const hasMoved = this.place === undefined ? playing : place !== this.place
    if (hasMoved) this.noteEdits(SONG_ID, ['cursor'])
    this.place = place
  }

  /** Whoever presses Undo works on whatever that changes. Live tells of the history first. */
  heardHistory({ steps, top }: UndoHist): void {
    this.takesBack = steps.length === 0 && top !== this.top
    this.top = top
    if (this.takesBack) this.edits.clear()
  }

  noteEdits(docId: string, keys: readonly string[]): void {
    if (this.takesBack) return
    this.forgetOlder()
    const at = this.ctx.clock.monotonic()
    for (const key of keys) {
      const name = `${docId} ${key}`
      this.edits.delete(name)
      this.edits.set(name, { docId, key, at })
    }
  }

  /** While a first read is judged: what they had changed by then, as Live itself says in it. */
  noteTouched(docId: string, keys: ReadonlySet<string>): void {
    this.touched = { docId, keys }
  }

  hasTouched(docId: string, isMeant: (key: string) => boolean = () => true): boolean {
    return this.touched?.docId === docId && this.touched.keys.values().some(isMeant)
  }

  /** Live has been left alone for a while. */
  isAway(): boolean {
    return (this.ctx.personAgo() ?? 0) > AWAY_MS
  }

  /** Live says that nobody is at work, or said so until a moment ago. Who has the app undo something is. */
  nobodyAtWork(): boolean {
    this.heardInput()
    if (!this.said?.nobody || this.justWorked()) return false
    const { silentSince } = this.said
    return silentSince === undefined || this.ctx.clock.monotonic() - silentSince <= SAID_HOLD_MS
  }

  /**
   * Whether the person may have made what Live reports now. After a hang or a dialog, their input and its
   * end arrive in one go, ahead of the change.
   */
  justWorked(): boolean {
    return (this.ctx.personAgo() ?? Infinity) <= REPORT_LAG_MS
  }

  /** Live tells what they did while it carried out commands only after those, and that may have taken long. */
  workedMeanwhile(): boolean {
    const { bridge, clock, personAgo } = this.ctx
    const now = clock.monotonic()
    const hasJustEnded = now - bridge.appliedAt <= REPORT_LAG_MS
    return hasJustEnded && (personAgo() ?? Infinity) <= now - bridge.beganAt
  }

  /** They have just worked, and as far as can be seen on no other object. */
  justWorkedOn(docId: string): boolean {
    return this.takesBack || (this.justWorked() && !this.worksElsewhere(docId, REACH_MS))
  }

  /**
   * They hold a mouse button or key down, or did until now, and as far as can be seen change nothing with it
   * but this object, and of that only the keys that are meant. What Live reports with its first read of an object
   * may have changed at any moment since it made that.
   */
  holds(docId: string, isMeant?: (key: string) => boolean, madeAgo = Infinity): boolean {
    if (this.hasTouched(docId, isMeant)) return true
    const lag = madeAgo <= REACH_MS ? Math.max(madeAgo, REPORT_LAG_MS) : REPORT_LAG_MS
    const isHolding = (this.ctx.handAgo() ?? Infinity) <= lag
    return isHolding && !this.worksElsewhere(docId, this.ctx.grabAgo(), isMeant)
  }

  /**
   * Whether they may have made what the object reports during a build. Until the session stands in Live, its
   * objects change by themselves, and only the one that the person holds is theirs.
   */
  mayChangeInBuild(docId: string): boolean {
    return this.ctx.broughtIn() ? this.justWorked() : this.holds(docId)
  }

  private worksElsewhere(docId: string, ms: number, isMeant?: (key: string) => boolean): boolean {
    const since = this.ctx.clock.monotonic() - ms
    return this.edits
      .values()
      .some((edit) => edit.at >= since && (edit.docId !== docId || isMeant?.(edit.key) === false))
  }

  private forgetOlder(): void {
    const since = this.ctx.clock.monotonic() - REACH_MS
    for (const [name, { at }] of this.edits) {
      if (at >= since) break
      this.edits.delete(name)
    }
  }
}
