// This peer's presence record: Live's focus with document ids and relay times, the switches' flips, and
// the fields that other workers add.
import {
  MAX_LAUNCHES,
  keepLatest,
  MAX_RANGE_TRACKS,
  isCount,
  isPlainObject,
  listOf,
  parseFocus,
  valuesEqual,
} from '@vantoro/core'
import type { Focus, JumpEvent, LaunchEvent, Playhead } from '@vantoro/core'
import type { SyncContext } from '../../context/index.ts'
import type { LiveFocus } from '../../live/index.ts'

type Deps = Pick<SyncContext, 'client' | 'ids' | 'shadow' | 'switches' | 'outputLatency'>
type Loose<T> = { [Field in keyof T]?: T[Field] | null | undefined }

export type WorkerWords = Loose<Pick<Focus, 'render' | 'watch' | 'resync' | 'content' | 'lend'>>

/** The fields that pass the relay's check: it refuses a whole record for one that doesn't. */
function checked(fields: { [Field in keyof Focus]?: unknown }): Focus {
  const focus: Focus = {}
  for (const [name, value] of Object.entries(fields)) {
    const field = parseFocus({ [name]: value })
    if (typeof field !== 'string') Object.assign(focus, field)
  }
  return focus
}

const MOVES = ['jump', 'go', 'rec', 'launch'] as const
type MoveKind = (typeof MOVES)[number]

const numbersOf = (moves: readonly unknown[]): unknown[] =>
  moves.map((move) => isPlainObject(move) && move.n)

const present = (fields: Loose<Focus>): Focus =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value != null))

export class Presence {
  private readonly ctx: Deps
  private readonly workerWords: () => WorkerWords
  private reported: LiveFocus | undefined
  private focus: Focus | undefined
  /** By it the person last started or stopped the song. */
  private go: unknown
  /** Where the others' song is, if the person has just joined in: theirs goes there, and nobody follows them. */
  songToJoin: Playhead | undefined
  /** By kind: the numbers of the moves that nobody is to follow. */
  private readonly past = new Map<MoveKind, unknown[]>()
  /** By number of a scene's launch: its clips, in Live, that the session didn't have then. */
  private readonly unshared = new Map<number, string[]>()
  /** By launch number: Live's local time of the launch. */
  private readonly launchTimes = new Map<number, number>()

  constructor(ctx: Deps, workerWords: () => WorkerWords) {
    this.ctx = ctx
    this.workerWords = workerWords
  }

  /** How Live stands when it is read, or that it has gone: what was done in it before isn't for the session. */
  begin(reported?: LiveFocus): void {
    this.go = undefined
    this.reported = reported
    for (const kind of MOVES) this.past.set(kind, numbersOf([reported?.[kind]].flat()))
    // Others may still see a song that plays here.
    if (this.focus) this.focus = reported ? this.docFocus(reported) : {}
    this.advertise()
  }

  /** The session has a new clip of the person's, which they may have launched before. */
  clipShared(): void {
    if (this.reported?.launch) this.publish(this.reported)
  }

  publish(reported: LiveFocus): void {
    const go = this.lastGo(reported)
    const isStart = go !== this.go && isPlainObject(go) && go.on === true
    this.songToJoin = isStart && !this.reported?.playing ? this.songOfOthers() : undefined
    if (!this.songToJoin) this.go = go
    // Whoever follows a recording hasn't begun it, though they had pressed Record for an earlier one.
    const follows =
      reported.recording &&
      !this.reported?.recording &&
      valuesEqual(reported.rec, this.reported?.rec)
    if (follows) this.past.set('rec', numbersOf([reported.rec]))
    this.reported = reported
    this.focus = this.docFocus(reported)
    this.advertise()
  }

  advertise(): void {
    const { client, switches } = this.ctx
    const { jump, go, rec, launch = [], ...always } = this.focus ?? {}
    const launches = this.told('launch', switches.launches(), ...launch)
    const focus = present({
      ...always,
      jump: this.told('jump', switches.on('transport'), jump)[0],
      go: this.told('go', switches.on('play'), go)[0],
      rec: this.told('rec', switches.on('record'), rec)[0],
      launch: launches.length > 0 ? launches : null,
      sync: switches.words(),
      ...this.workerWords(),
    })
    client.setFocus(Object.keys(focus).length > 0 ? focus : null)
  }

  /** What was done while its switch was off isn't told once it is on: everyone's song would jump or stop. */
  private told<Move extends JumpEvent>(
    kind: MoveKind,
    isOn: boolean,
    ...moves: (Move | undefined)[]
  ): Move[] {
    if (!isOn && moves[0]) this.past.set(kind, numbersOf(moves))
    const past = this.past.get(kind) ?? []
    return moves.filter((move) => move !== undefined && !past.includes(move.n)) as Move[]
  }

  /** Also what is published only while its switch is on. */
  focusHere(): Focus {
    return this.focus ?? {}
  }

  launchMadeAt(n: number): number | null {
    return this.launchTimes.get(n) ?? null
  }

  private docFocus(live: LiveFocus): Focus {
    const playing = live.playing === true
    const range = this.docRange(live.range)
    return checked({
      trackId: this.docId(live.trackId),
      sceneId: this.docId(live.sceneId),
      clipId: this.docId(live.clipId),
      playing,
      recording: live.recording === true || undefined,
      playhead: playing ? this.stamped(live.playhead, 0) : undefined,
      view: live.view,
      cursor: live.cursor,
      jump: this.heard(live.jump),
      go: this.heard(this.go),
      rec: this.heard(live.rec),
      launch: this.docLaunches(live.launch),
      range,
      drag: range && this.docRange(live.drag),
    })
  }

  /** A clip that is launched while the song rests starts it, and so does Record. Others may never hear of that. */
  private lastGo({ playing, go, rec, launch }: LiveFocus): unknown {
    const was = this.reported
    const pressed = isPlainObject(go) && !valuesEqual(go, was?.go) ? go : undefined
    const rested = pressed ? pressed.on === false : was?.playing === false
    const known = [was?.rec, ...listOf(was?.launch)]
    const start = (playing && rested ? [rec, ...listOf(launch)] : [])
      .filter(isPlainObject)
      .find(
        (one) =>
          (one.on === true || one.what === 'clip' || one.what === 'scene') &&
          !known.some((old) => valuesEqual(old, one)) &&
          Number(one.t) >= Number(pressed?.t ?? 0),
      )
    // Live counts each kind of move by itself: under a launch's number, the next press of Stop might pass for this start.
    return start ? { ...start, on: true, n: Math.round(Number(start.t)) } : (pressed ?? this.go)
  }

  /** Where it runs since the last start that was shared. A busy Live may play on for a while after the last stop. */
  private songOfOthers(): Playhead | undefined {
    const { client, switches } = this.ctx
    const editors = client.peers.flatMap(({ role, focus }) =>
      role === 'viewer' ? [] : (focus ?? []),
    )
    const [last] = [this.focus, ...editors]
      .flatMap((focus) => focus?.go ?? [])
      .sort((a, b) => (b.t ?? 0) - (a.t ?? 0))
    const isStopped = last?.on === false
    return switches.on('play') && !isStopped
      ? editors.find(({ playing }) => playing)?.playhead
      : undefined
  }

  private docId(liveId: unknown): string | undefined {
    return typeof liveId === 'string' ? this.ctx.ids.toDoc(liveId) : undefined
  }

  private docRange(range: unknown): object | undefined {
    if (!isPlainObject(range)) return undefined
    const tracks = listOf(range.trackIds).slice(0, MAX_RANGE_TRACKS)
    const trackIds = tracks.length > 0 ? tracks.map((id) => this.docId(id)) : undefined
    return { start: range.start, end: range.end, trackIds }
  }

  private docLaunches(list: unknown): LaunchEvent[] {
    this.launchTimes.clear()
    const launches: LaunchEvent[] = []
    const has = (id: string): boolean => this.ctx.client.doc.has(id)
    for (const entry of listOf(list).slice(-MAX_LAUNCHES).filter(isPlainObject)) {
      const id = entry.what === 'stopAll' ? undefined : this.docId(entry.id)
      const launch = checked({ launch: [{ ...this.heard(entry), id }] }).launch?.[0]
      if (!launch || (id !== undefined && !has(id))) continue
      launches.push(launch)
      if (typeof entry.t === 'number') this.launchTimes.set(launch.n, entry.t)
      if (launch.what !== 'scene') continue
      const clips = this.clipsToTell(launch.n, entry.id).map((clip) => this.docId(clip)!)
      launches.push(
        ...clips.filter(has).map((clip) => ({ ...launch, what: 'clip' as const, id: clip })),
      )
    }
    return launches.slice(-MAX_LAUNCHES)
  }

  /** Others launched the scene without them. */
  private clipsToTell(n: number, sceneId: unknown): string[] {
    const { shadow, client, ids } = this.ctx
    let clips = this.unshared.get(n)
    if (!clips) {
      clips = [...shadow.exceptNotes()].flatMap(({ id, type, props }) =>
        type === 'clip' && props.scene === sceneId && !client.confirmedDoc.has(ids.toDoc(id))
          ? id
          : [],
      )
      keepLatest(this.unshared, n, clips, MAX_LAUNCHES)
    }
    return clips
  }

  /** Others line up with the moment at which a move is heard here, not with when it was made. */
  private heard(move: unknown): object | undefined {
    return this.stamped(move, Math.round(this.ctx.outputLatency()))
  }

  /** The record with its local time `t` as relay time, or without it when that isn't known. */
  private stamped(record: unknown, latency: number): object | undefined {
    if (!isPlainObject(record)) return undefined
    const t = isCount(record.t) ? this.ctx.client.toRelayTime(record.t + latency) : null
    return { ...record, t: t !== null && t >= 0 ? t : undefined }
  }
}
