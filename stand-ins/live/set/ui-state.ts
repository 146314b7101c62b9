// What the person sees and hears: the selection, the view, the transport and the launches. None of it
// belongs to the Set, and its counters rise only for what the person does by hand.
import type { Cancel, Clock, Json } from '@vantoro/core'
import type { LiveObject, Props } from './objects.ts'

export interface Selection {
  trackId: string | null
  sceneId: string | null
  clipId: string | null
}

export interface Launch {
  what: 'clip' | 'scene' | 'stop' | 'stopAll'
  id?: string
  at: number
  n: number
  t: number
}

interface UiStateOptions {
  clock: Clock
  song: () => LiveObject
  /** The focus has changed. */
  changed: () => void
  /** The selection is the person's own business. */
  localView: boolean
}

const LAUNCHES_KEPT = 16

export class UiState {
  /** Rises with every change that the script reports: a playhead that only goes on is none. */
  version = 1
  recording = false
  /** Hears of every start, stop and jump, among other changes. */
  watcher: (() => void) | undefined
  launcher: ((what: Launch['what'], id: string | undefined) => void) | undefined
  private selection: Selection = { trackId: null, sceneId: null, clipId: null }
  private view: 'session' | 'arrangement' = 'session'
  private cursor = 0
  private extra: Props = {}
  /** Of what the person did. The script counts each kind by itself. */
  private readonly actions = { go: 0, rec: 0, jump: 0, launch: 0 }
  private actedAt = 0
  private readonly launches: Launch[] = []
  /** Since when the song plays, and from where; null while it is stopped. */
  private run: { at: number; t: number; tempo: number } | null = null
  private turnTimer: Cancel | null = null
  private readonly options: UiStateOptions

  constructor(options: UiStateOptions) {
    this.options = options
  }

  /** The same object for as long as the song goes on without a jump or another tempo. */
  get playRun(): Readonly<{ at: number; t: number; tempo: number }> | null {
    return this.run
  }

  get playing(): boolean {
    return this.run !== null
  }

  /** The song's position in beats at this moment. */
  get position(): number {
    if (!this.run) return this.cursor
    const beats = ((this.options.clock.now() - this.run.t) / 60_000) * this.run.tempo
    const at = this.run.at + beats
    const loop = this.loop
    return loop && this.run.at < loop[1] && at >= loop[1]
      ? loop[0] + ((at - loop[0]) % (loop[1] - loop[0]))
      : at
  }

  select(selection: Partial<Selection>): void {
    this.selection = { ...this.selection, ...selection }
    this.touch()
  }

  showView(view: 'session' | 'arrangement'): void {
    this.view = view
    this.touch()
  }

  /** A selected stretch of time, and a drag of it; null takes them away. */
  selectRange(range: Json, drag: Json = null): void {
    this.extra = { ...this.extra, range, drag }
    this.touch()
  }

  /** Starts from a position that was true at a moment, or stops. */
  play(on: boolean, from?: { at: number; t?: number }, byHand = false): void {
    const now = this.options.clock.now()
    const at = from?.at ?? this.position
    if (on) this.run = { at, t: from?.t ?? now, tempo: this.tempo }
    else {
      this.cursor = at
      this.run = null
      this.recording = false
    }
    if (byHand) this.extra = { ...this.extra, go: { on, at, ...this.acted('go') } }
    this.rearm()
    this.touch()
  }

  record(on: boolean, byHand = false): void {
    const now = this.options.clock.now()
    if (on && !this.playing) this.run = { at: this.cursor, t: now, tempo: this.tempo }
    this.recording = on
    if (byHand) this.extra = { ...this.extra, rec: { on, at: this.position, ...this.acted('rec') } }
    this.rearm()
    this.touch()
  }

  jump(at: number, t?: number, byHand = false): void {
    const now = this.options.clock.now()
    if (this.run) this.run = { at, t: t ?? now, tempo: this.tempo }
    this.cursor = at
    if (byHand) this.extra = { ...this.extra, jump: { at, ...this.acted('jump') } }
    this.rearm()
    this.touch()
  }

  /** A clip or scene starts, or a track stops; it starts the song when it is stopped. */
  launch(what: Launch['what'], id: string | undefined, byHand: boolean): number {
    const t = this.options.clock.now()
    const starts = what === 'clip' || what === 'scene'
    if (byHand) {
      this.launches.push({
        what,
        ...(id !== undefined && { id }),
        at: this.position,
        ...this.acted('launch'),
      })
      if (this.launches.length > LAUNCHES_KEPT) this.launches.shift()
    }
    if (starts && !this.run) this.play(true)
    this.launcher?.(what, id)
    this.touch()
    return t
  }

  /** The tempo or the loop changed, or a turn of the loop begins: time runs again from here. */
  retime(at = this.position): void {
    if (!this.run) return
    this.run = { at, t: this.options.clock.now(), tempo: this.tempo }
    this.rearm()
    this.touch()
  }

  focus(): Props {
    const { localView, clock } = this.options
    const loop = this.loop
    return {
      ...(localView ? { trackId: null, sceneId: null, clipId: null } : this.selection),
      playing: this.playing,
      recording: this.recording,
      ...(this.run && {
        playhead: { at: this.position, bpm: this.tempo, t: clock.now(), ...(loop && { loop }) },
      }),
      view: this.view,
      cursor: this.cursor,
      ...this.extra,
      ...(this.launches.length > 0 && { launch: this.launches as unknown as Json }),
    }
  }

  close(): void {
    this.turnTimer?.()
  }

  /** Nobody does two things in the same millisecond. */
  private acted(kind: keyof UiState['actions']): { n: number; t: number } {
    this.actedAt = Math.max(this.options.clock.now(), this.actedAt + 1)
    return { n: ++this.actions[kind], t: this.actedAt }
  }

  private touch(): void {
    this.version++
    this.watcher?.()
    this.options.changed()
  }

  private get tempo(): number {
    return this.options.song().props.tempo as number
  }

  private get loop(): [number, number] | null {
    const { loop, loopStart, loopLength } = this.options.song().props
    const start = loopStart as number
    return loop && (loopLength as number) > 0 ? [start, start + (loopLength as number)] : null
  }

  /** The playhead is reported at each turn of the loop, and not between. */
  private rearm(): void {
    this.turnTimer?.()
    this.turnTimer = null
    const loop = this.loop
    if (!this.run || !loop || this.position >= loop[1]) return
    const ms = ((loop[1] - this.position) / this.tempo) * 60_000
    this.turnTimer = this.options.clock.after(ms, () => this.retime(loop[0]))
  }
}
