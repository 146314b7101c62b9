// The side that uses a collaborator's plug-in: it sends the person's input, hands picture and sound to
// the window, and puts the states that come back into the session.
import { pause } from '@vantoro/core'
import type { Cancel, Clock, FileRef, Logger } from '@vantoro/core'
import { decodeAudio } from './audio-coding.ts'
import { BorrowedPicture } from './borrowed-picture.ts'
import type { LendPicture } from './borrowed-picture.ts'
import { MAX_EVENTS } from './messages.ts'
import type {
  BorrowId,
  BorrowerBody,
  ClosingCode,
  FrameBody,
  LendMessage,
  LenderBody,
  LenderMessage,
  NoteCode,
  RefusalCode,
} from './messages.ts'
import { FRAME_DECODES } from './picture-coding.ts'
import type { Rect } from './picture-coding.ts'
import { SoundMeter } from './sound-meter.ts'

/**
 * Input waits this long at most, so that moves can merge.
 */
const INPUT_MS = 16
const PING_MS = 2000
/** The lender reads the plug-in once more after the end, and that state still counts. */
const LATE_STATE_MS = 15_000
/** The lender shares every change by then. */
const EDIT_SHARED_MS = 35_000
/**
 * The longest that stop waits for the last states, looking again every LAST_STATES_LOOK_MS.
 */
const LAST_STATES_MS = 2500
const LAST_STATES_LOOK_MS = 50

export interface Borrow extends BorrowId {
  lender: string
  state: 'asked' | 'opening' | 'open' | 'closed'
  /** How many of the lender's states the session took. */
  states: number
  playing: boolean
  name?: string
  W?: number
  H?: number
  rtt?: number
  /** Why it ended. */
  code?: RefusalCode | ClosingCode
  why?: string
  box?: { title: string; text: string; at: number }
  note?: { code: NoteCode; at: number }
  /** While it is open. */
  fps?: number
}

export type LendViewEvent = { dev: string } & (
  | ({ t: 'frame'; key?: true } & Rect & LendPicture)
  | { t: 'audio'; pos: number; frames: number; audio: Float32Array }
  | { t: 'box'; title: string; text: string }
  | { t: 'note'; code: NoteCode }
)

/**
 * What the borrower needs from outside. changed is for news about the borrows, while picture and
 * sound go through view alone.
 */
export interface BorrowerDeps {
  send(to: string, head: LendMessage): boolean
  /** Whether the document holds the state afterwards. */
  submitState(dev: string, ref: FileRef, id: string, sig: string): boolean
  peerName(id: string): string | undefined
  view(event: LendViewEvent): void
  changed(): void
  log: Logger
  clock: Clock
  random: () => number
}

/**
 * One per device. It stays in the map after the borrow has ended, so that a late state still finds
 * it and the reason can be shown, until the next borrow of the device replaces it.
 */
interface Entry {
  readonly borrow: Borrow
  /** Input that waits for the flush. */
  queue: unknown[]
  picture?: BorrowedPicture | undefined
  heard?: SoundMeter | undefined
  cancelFlush?: Cancel | undefined
  cancelPings?: Cancel
  closedAt?: number
  /** Since the last state that came. */
  editedAt?: number | undefined
}

/**
 * Moves are the only events that may replace one another, and the only ones that don't count as an
 * edit.
 */
const isMove = (event: unknown): boolean =>
  Array.isArray(event) && event[0] === 'm' && event[1] === 'move'

/**
 * Keeps one borrow per device. ask or open begins it, the lender's messages carry it to 'open' and
 * 'closed', and input, notes, play and keyframe do nothing unless it is open. Everything sent
 * bears the device and the borrow's number, and everything received except a pong must match them.
 */
export class Borrower {
  private readonly deps: BorrowerDeps
  private readonly entries = new Map<string, Entry>()
  private lastNumber: number

  constructor(deps: BorrowerDeps) {
    this.deps = deps
    // Each borrow takes the next number, so messages for an earlier one of the same device don't
    // match. The random start makes a match with a previous instance's numbers unlikely.
    this.lastNumber = Math.floor(deps.random() * 1_000_000)
  }

  list(): Borrow[] {
    return [...this.entries.keys()].flatMap((dev) => this.get(dev) ?? [])
  }

  /**
   * Gives a copy, so changing its fields leaves the borrow as it is. The frame rate is worked out
   * at each call, and only for an open borrow.
   */
  get(dev: string): Borrow | undefined {
    const borrow = this.entries.get(dev)?.borrow
    const fps = this.opened(dev)?.picture?.fps()
    return borrow && { ...borrow, ...(fps !== undefined && { fps }) }
  }

  /**
   * The last picture can still be had after the lender ended the borrow, but not after close,
   * which drops it.
   */
  picture(dev: string): LendPicture | null {
    return this.entries.get(dev)?.picture?.whole() ?? null
  }

  ask(dev: string, lender: string): void {
    this.tell(this.begin(dev, lender, 'asked'), { k: 'ask' })
    this.deps.changed()
  }

  open(dev: string, lender: string): void {
    const { deps } = this
    const entry = this.begin(dev, lender, 'opening')
    this.tell(entry, { k: 'open', codecs: FRAME_DECODES })
    // A ping measures the round trip and also serves as the timer for a keyframe that didn't come,
    // so that ask may go out up to PING_MS after it falls due.
    const ping = (): void => {
      deps.send(lender, { k: 'ping', t: deps.clock.monotonic() })
      if (entry.picture?.takeOverdueKey()) this.keyframe(dev)
    }
    ping()
    entry.cancelPings = deps.clock.every(PING_MS, ping, true)
    deps.changed()
  }

  close(dev: string, tell = true): void {
    const entry = this.entries.get(dev)
    if (!entry) return
    // Must come before end, which sets the state to 'closed'. tellClose would then send nothing.
    if (tell) this.tellClose(entry)
    this.end(entry)
    entry.picture = undefined
    this.deps.changed()
  }

  input(dev: string, events: readonly unknown[]): void {
    const entry = this.opened(dev)
    if (!entry) return
    for (const event of events) {
      // Only neighbouring moves merge: move, move, key, move becomes move, key, move, so the
      // pointer is still where it was when the key went down.
      if (isMove(event) && isMove(entry.queue.at(-1))) entry.queue.pop()
      entry.queue.push(event)
    }
    // A timer that already runs is kept. Restarting it at each event would hold input back for as
    // long as the person keeps moving.
    entry.cancelFlush ??= this.deps.clock.after(INPUT_MS, () => this.flush(entry))
  }

  notes(dev: string, events: readonly unknown[]): void {
    const entry = this.opened(dev)
    if (!entry || events.length === 0) return
    // Queued input goes first, so a note can't reach the lender before a change made ahead of it.
    this.flush(entry)
    this.tellEvents(entry, 'notes', events)
  }

  /**
   * The meter exists only while playing, and onAudio drops blocks without one. Sound that is still
   * on its way after the stop is therefore not passed on.
   */
  play(dev: string, on: boolean, output?: string): void {
    const entry = this.opened(dev)
    if (!entry) return
    const { borrow } = entry
    borrow.playing = on
    this.tell(entry, { k: 'play', on })
    if (on) {
      entry.heard = new SoundMeter(this.deps.clock)
      const fields = { plugin: borrow.name, lender: this.lenderName(borrow), output }
      this.deps.log.info('playing a borrowed plug-in live', fields)
    } else this.stopHearing(entry)
    this.deps.changed()
  }

  keyframe(dev: string): void {
    const entry = this.opened(dev)
    if (entry) this.tell(entry, { k: 'key' })
  }

  /**
   * Ends also the borrows that were only asked for or opening. Nothing is sent, since the lender
   * is gone.
   */
  peerLeft(clientId: string, name = 'the lender'): void {
    for (const entry of this.runningAt(clientId)) {
      this.end(entry, { code: 'left', why: `${name} left the session` })
      this.deps.changed()
    }
  }

  /** Waits a moment for what the person has just changed: only they put it into the session. */
  async stop(): Promise<void> {
    const { clock } = this.deps
    const entries = [...this.entries.values()]
    for (const entry of entries) {
      // The flush sends the last input and notes the time of the edit. It has to run before end,
      // which throws the queue away.
      this.flush(entry)
      this.tellClose(entry)
      this.end(entry)
    }
    const began = clock.monotonic()
    // A borrow without an edit gives an infinite age and isn't waited for. One edited 10 s ago is,
    // until a state comes and clears editedAt.
    const isAwaited = ({ editedAt = -Infinity }: Entry) => began - editedAt < EDIT_SHARED_MS
    while (entries.some(isAwaited) && clock.monotonic() - began < LAST_STATES_MS)
      await pause(clock, LAST_STATES_LOOK_MS)
    // Only now, because onMessage needs the entries to take the states that arrive during the
    // wait.
    this.entries.clear()
  }

  onMessage(from: string, message: LenderMessage, payload: Uint8Array): void {
    const now = this.deps.clock.monotonic()
    // A pong names no device, so it counts for each running borrow at that lender. Its t is
    // compared with this computer's own monotonic clock, from which the ping took it.
    if (message.k === 'pong') {
      for (const { borrow } of this.runningAt(from))
        borrow.rtt = Math.max(0, Math.round(now - message.t))
      return
    }
    const entry = this.entries.get(message.dev)
    // Drops messages from other peers, and those of an earlier borrow of the same device.
    if (entry?.borrow.lender !== from || entry.borrow.n !== message.n) return
    const { closedAt } = entry
    // After the end only states get through, and only for LATE_STATE_MS.
    if (closedAt !== undefined && (message.k !== 'state' || now - closedAt > LATE_STATE_MS)) return

    // Picture and sound come many times a second and go straight to view, without a call to
    // changed.
    if (message.k === 'frame') this.onFrame(entry, message, payload)
    else if (message.k === 'audio') this.onAudio(entry, message, payload)
    else {
      this.onNews(entry, message)
      this.deps.changed()
    }
  }

  /**
   * Handles the rarer messages, after onMessage has matched the lender and the number. 'refused'
   * and 'closed' both finish through end, which keeps their code and reason.
   */
  private onNews(entry: Entry, message: Exclude<LenderBody, { k: 'frame' | 'audio' }>): void {
    const { deps } = this
    const { borrow } = entry
    const { dev } = borrow
    const lender = this.lenderName(borrow)
    switch (message.k) {
      case 'opened': {
        const { name, W, H } = message
        deps.log.info("a borrowed plug-in's window opened", { plugin: name, lender, w: W, h: H })
        Object.assign(borrow, { state: 'open', name, W, H } satisfies Partial<Borrow>)
        // Frames are dropped until this exists, so the lender has to send 'opened' before the
        // first of them.
        entry.picture = new BorrowedPicture(deps.clock, W, H)
        return
      }
      case 'refused': {
        const { code, why } = message
        deps.log.info("a plug-in wasn't lent", { device: dev, lender, code, why })
        return this.end(entry, { code, why })
      }
      case 'closed': {
        const { code, why } = message
        deps.log.info("a borrowed plug-in's window closed", { plugin: borrow.name, code, why })
        return this.end(entry, { code, why })
      }
      case 'box': {
        const { title, text } = message
        borrow.box = { title, text, at: deps.clock.now() }
        return deps.view({ t: 'box', dev, title, text })
      }
      case 'note':
        borrow.note = { code: message.code, at: deps.clock.now() }
        return deps.view({ t: 'note', dev, code: message.code })
      case 'state':
        // A state before 'opened' is ignored. A closed borrow is let through, as onMessage has
        // already checked how late it is.
        if (borrow.state !== 'open' && borrow.state !== 'closed') return
        if (deps.submitState(dev, message.ref, message.id, message.sig)) borrow.states++
        // Also when the session didn't take the state: the answer to the edit has come, and stop
        // needn't wait for it.
        entry.editedAt = undefined
    }
  }

  private onFrame(entry: Entry, piece: FrameBody, payload: Uint8Array): void {
    const { borrow, picture } = entry
    if (!picture) return
    const { dev } = borrow
    const { seq, W, H, x, y, w, h, key } = piece
    // A keyframe may bring a new size. Any other piece with a different size counts as a gap.
    if (key) Object.assign(borrow, { W, H })
    const outcome = picture.apply(piece, payload)
    // Also for a piece that didn't apply: the lender would count it as on its way.
    this.tell(entry, { k: 'ack', seq })
    // A string names why the piece didn't apply, and bytes are the pixels of its rectangle.
    if (typeof outcome !== 'string')
      return this.deps.view({
        t: 'frame',
        dev,
        W,
        H,
        x,
        y,
        w,
        h,
        rgba: outcome,
        ...(key && { key }),
      })
    if (outcome === 'undecodable')
      this.deps.log.warn("a lent plug-in's picture couldn't be decoded", { dev, seq })
    // For a skipped piece the keyframe has already been asked for, and asking at each one would
    // flood the lender.
    if (outcome !== 'skipped') this.tell(entry, { k: 'key' })
  }

  private onAudio(
    { borrow, heard }: Entry,
    { pos, frames, c }: Extract<LenderBody, { k: 'audio' }>,
    payload: Uint8Array,
  ): void {
    if (!heard) return
    // A block that can't be decoded isn't played, but the meter still gets it, as null.
    const audio = decodeAudio(c, payload, frames)
    if (audio) this.deps.view({ t: 'audio', dev: borrow.dev, pos, frames, audio })
    if (heard.count(c, audio)) this.logHeard("a borrowed plug-in's sound came", borrow, heard)
  }

  private begin(dev: string, lender: string, state: Borrow['state']): Entry {
    const earlier = this.entries.get(dev)
    if (earlier) this.end(earlier)
    const borrow = { dev, lender, n: ++this.lastNumber, state, states: 0, playing: false }
    const entry = { borrow, queue: [] }
    this.entries.set(dev, entry)
    return entry
  }

  /**
   * Stops the timers before anything else, so no flush or ping follows the end. The picture is
   * left for the window, and without a reason the code and why stay unset.
   */
  private end(entry: Entry, reason?: Pick<Borrow, 'code' | 'why'>): void {
    entry.cancelPings?.()
    entry.cancelFlush?.()
    entry.queue = []
    this.stopHearing(entry)
    entry.closedAt = this.deps.clock.monotonic()
    Object.assign(
      entry.borrow,
      { state: 'closed', playing: false } satisfies Partial<Borrow>,
      reason,
    )
  }

  private stopHearing(entry: Entry): void {
    const { borrow, heard } = entry
    if (heard) this.logHeard('a borrowed plug-in stopped playing live', borrow, heard)
    entry.heard = undefined
  }

  private logHeard(message: string, { name, dev }: Borrow, heard: SoundMeter): void {
    this.deps.log.info(message, { plugin: name ?? dev, ...heard.figures() })
  }

  private flush(entry: Entry): void {
    entry.cancelFlush?.()
    entry.cancelFlush = undefined
    // An empty queue passes every too, so a flush without input doesn't look like an edit.
    if (!entry.queue.every(isMove)) entry.editedAt = this.deps.clock.monotonic()
    this.tellEvents(entry, 'in', entry.queue.splice(0))
  }

  /**
   * Splits the events to keep within MAX_EVENTS a message, in order. An empty list sends nothing.
   */
  private tellEvents(entry: Entry, k: 'in' | 'notes', events: readonly unknown[]): void {
    for (let at = 0; at < events.length; at += MAX_EVENTS)
      this.tell(entry, { k, e: events.slice(at, at + MAX_EVENTS) })
  }

  /**
   * A borrow that was only asked for, or has already ended, sends no close.
   */
  private tellClose(entry: Entry): void {
    const { state } = entry.borrow
    if (state === 'opening' || state === 'open') this.tell(entry, { k: 'close' })
  }

  private tell({ borrow: { lender, dev, n } }: Entry, body: BorrowerBody<unknown, unknown>): void {
    this.deps.send(lender, { ...body, dev, n })
  }

  private opened(dev: string): Entry | undefined {
    const entry = this.entries.get(dev)
    return entry?.borrow.state === 'open' ? entry : undefined
  }

  /**
   * Running means anything but closed. The result is a new array, so peerLeft can end entries
   * while it loops.
   */
  private runningAt(lender: string): Entry[] {
    return [...this.entries.values()].filter(
      ({ borrow }) => borrow.lender === lender && borrow.state !== 'closed',
    )
  }

  private lenderName({ lender }: Borrow): string {
    return this.deps.peerName(lender) ?? lender
  }
}
