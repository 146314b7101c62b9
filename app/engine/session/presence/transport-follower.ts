// Follows collaborators' playhead jumps, starts, stops, recordings and launches in this Live, each only
// while its switch is on. Nothing is retried: the next move is followed as usual.
import { SONG_ID, TimerScope, dropOldest, messageOf } from '@vantoro/core'
import type { Focus, JumpEvent, LaunchEvent, PeerInfo, Playhead, Props } from '@vantoro/core'
import {
  MAX_FALLBACK_WAIT_MS,
  SongMoves,
  hasPressed,
  heardAge,
  launchedBefore,
  launchesMeet,
  launchesToFire,
  ownToFireAgain,
  playheadAfter,
  recordPress,
} from '../../capture/index.ts'
import type { Capture, RecordPress, SongMove } from '../../capture/index.ts'
import type { CommandResult, LiveCommand, SyncContext } from '../../context/index.ts'
import { hasFeature } from '../../live/index.ts'
import type { ScriptFeature } from '../../live/index.ts'
import { LateTempo } from './late-tempo.ts'

const DEFAULT_TEMPO = 120
const LAUNCH_LOG_MS = 120_000
const LAUNCH_LOG_SIZE = 64
const LAUNCHES_SEEN = 64
const CLIP_LOOK_MS = 250
/** A playhead this far from where it should be was moved since. */
const ASTRAY_MS = 100
/** What is done while a line is away for less than that is followed once it is back. */
const SHORT_BREAK_MS = 10_000

/** The numbers of the moves that were seen in a peer's focus. */
interface Seen {
  jump: number
  go: number
  rec: number
  launches: ReadonlySet<string>
}

interface SeenPeer extends Seen {
  name: string
  /** Since when nothing is heard of them. */
  goneAt?: number
}

interface LoggedLaunch {
  move: LaunchEvent
  by: string
  /** When it fired in this Live; absent while Live hasn't answered. */
  firedAt?: number | undefined
  seenAt: number
}

type Context = Pick<
  SyncContext,
  'bridge' | 'client' | 'shadow' | 'ids' | 'switches' | 'status' | 'clock' | 'log' | 'outputLatency'
>
export type OwnMoves = Pick<Capture, 'focusHere' | 'launchMadeAt' | 'songToJoin'>

const NOTHING_SEEN: Seen = { jump: 0, go: 0, rec: 0, launches: new Set() }

/** A clip that a scene launched may be told after it, under the same number. */
const nameOf = ({ n, id }: LaunchEvent): string => `${n} ${id}`

function seenIn({ playing, jump, go, rec, launch = [] }: Focus, was = NOTHING_SEEN): Seen {
  // A Live that was started again counts its launches from 1 again.
  const before = playing || launch.length > 0 ? was.launches : []
  const launches = new Set([...before, ...launch.map(nameOf)])
  dropOldest(launches, LAUNCHES_SEEN)
  return { jump: jump?.n ?? 0, go: go?.n ?? 0, rec: rec?.n ?? 0, launches }
}

const startsClips = ({ what }: LaunchEvent): boolean => what === 'clip' || what === 'scene'

export class TransportFollower {
  private readonly ctx: Context
  private readonly here: OwnMoves
  /** By client id. */
  private seen = new Map<string, SeenPeer>()
  private ownSeen = NOTHING_SEEN
  /** The press of Record that this Live follows. */
  private recordsWith: RecordPress | undefined
  private launchLog: LoggedLaunch[] = []
  private readonly waits: TimerScope
  private readonly songMoves = new SongMoves()
  private readonly lateTempo: LateTempo
  /** When Live answered the last commands that may have moved the song; Infinity until it has. */
  private moved = { answeredAt: -Infinity }
  /** The moves by which the song was put right after that: once is enough. */
  private putRight: readonly (SongMove | undefined)[] = []

  constructor(ctx: Context, here: OwnMoves) {
    this.ctx = ctx
    this.here = here
    this.waits = new TimerScope(ctx.clock)
    this.lateTempo = new LateTempo(ctx, (playhead) => this.nowAt(playhead).at)
  }

  stop(): void {
    this.waits.stop()
  }

  /** After a longer time away, the peers' first records are only noted: their moves are long past. */
  onPeers(peers: readonly PeerInfo[]): void {
    const now = this.ctx.clock.monotonic()
    const before = Array.from(this.seen).filter(
      ([, { goneAt = now }]) => now - goneAt < SHORT_BREAK_MS,
    )
    this.seen = new Map(before.map(([id, was]) => [id, { goneAt: now, ...was }]))
    const moves: SongMove[] = []
    let records: boolean | undefined
    const launches: LoggedLaunch[] = []
    const seenAt = this.ctx.clock.now()
    const present = new Set(peers.map(({ clientId }) => clientId))
    for (const peer of peers) {
      const { clientId, name, role, focus } = peer
      // Whoever connects again has another id, and is first listed without a record. Their next one tells old moves, too.
      if (!focus) continue
      const [, was] =
        before.find(([id]) => id === clientId) ??
        // Somebody else who is here may have their name.
        before.findLast(([id, one]) => one.name === name && !present.has(id)) ??
        []
      this.seen.set(clientId, { ...seenIn(focus, was), name })
      if (!was || role === 'viewer') continue
      for (const move of focus.launch ?? [])
        if (!was.launches.has(nameOf(move))) launches.push({ move, by: clientId, seenAt })
      if (focus.rec && focus.rec.n !== was.rec && this.ctx.switches.on('record')) {
        records = focus.rec.on
        this.recordsWith = records ? recordPress(focus.rec.n, peer, peers) : undefined
      }
      moves.push(...this.newSongMoves(focus, was, clientId))
    }
    if (this.hasEnded(peers)) {
      records = false
      this.recordsWith = undefined
    }
    this.followSong(this.orderLaunches(launches), moves, records)
  }

  /**
   * Whether that person records no more: a Stop that isn't shared, or while a line is away for longer, comes as no move.
   * A Live that was started again doesn't count their press: the others go on without it.
   */
  private hasEnded(peers: readonly PeerInfo[]): boolean {
    const press = this.recordsWith
    const focus = press && peers.find((peer) => hasPressed(press, peer))?.focus
    return !focus?.recording && (focus?.rec?.n ?? 0) >= (press?.n ?? Infinity)
  }

  /** Live reported the person's own moves: what was followed meanwhile must not come out on top of them. */
  onOwnMoves(): void {
    const by = this.ctx.client.clientId ?? ''
    const focus = this.here.focusHere()
    const made = this.newSongMoves(focus, this.ownSeen, by)
    for (const move of made) this.songMoves.add(move)
    this.fireOwnAgain()
    if ((focus.rec?.n ?? 0) !== this.ownSeen.rec) this.recordsWith = undefined
    // The person has put their own playhead elsewhere since.
    const isPut = (focus.jump?.n ?? 0) !== this.ownSeen.jump
    if (isPut && !this.ctx.switches.on('transport')) this.moved = { answeredAt: -Infinity }
    this.ownSeen = seenIn(focus, this.ownSeen)
    this.lateTempo.note(focus.playhead)
    const hasLaunched = made.length > 0 && !made.some(({ places }) => places)
    const theirs = this.here.songToJoin ?? this.lateTempo.songToMeet(focus.playhead, hasLaunched)
    if (theirs) return this.join(theirs)
    const moves = [this.songMoves.last, this.songMoves.place]
    const isOvertaken = moves.some((move) => {
      const age = move?.by === by && !this.putRight.includes(move) ? this.ageOf(move) : null
      return age !== null && this.moved.answeredAt >= this.ctx.clock.now() - age
    })
    if (!isOvertaken || !this.can('play-from-position') || this.runsAsMoved()) return
    this.fire([], this.songSet(this.songAsMoved()))
    this.putRight = moves
  }

  private join(song: Playhead): void {
    this.fire([], this.songSet(this.positionNow(this.nowAt(song))))
  }

  /** Fires this Live's own launches again where an earlier one of a peer would come out on top. */
  private fireOwnAgain(): void {
    const { client, switches, status, clock } = this.ctx
    const by = client.clientId ?? ''
    const madeAt = (n: number): number | null => this.here.launchMadeAt(n)
    const own = (this.here.focusHere().launch ?? [])
      .filter((move) => !this.ownSeen.launches.has(nameOf(move)))
      .map((move) => ({ move, by, firedAt: madeAt(move.n) ?? undefined, seenAt: clock.now() }))
    if (own.length === 0) return
    this.pruneLog()
    const follows = switches.launches() && status.ready
    const again = follows ? ownToFireAgain(own, this.launchLog, madeAt, this.trackOfClip) : []
    this.launchLog.push(...own)
    this.fire(again)
  }

  /** Where a playhead that stood at the move's beat when the move was heard is now. */
  playheadNow(move: Pick<JumpEvent, 'at' | 't'>, extraMs = 0): number {
    const { client, outputLatency } = this.ctx
    const age = this.ageOf(move)
    const tempo = client.doc.get(SONG_ID)?.props.tempo
    const ms = age === null ? extraMs : age + extraMs + outputLatency()
    return playheadAfter(
      move.at,
      ms,
      typeof tempo === 'number' && tempo > 0 ? tempo : DEFAULT_TEMPO,
    )
  }

  private readonly trackOfClip = (id: string) => this.ctx.client.doc.get(id)?.parent

  private can(feature: ScriptFeature): boolean {
    return this.ctx.status.ready && hasFeature(this.ctx.bridge.welcome, feature)
  }

  private positionNow(move: Pick<JumpEvent, 'at' | 't'>): Props {
    const position = this.playheadNow(move)
    return this.can('play-from-position')
      ? { position, positionAt: this.ctx.clock.now() }
      : { position }
  }

  private songSet(props: Props): LiveCommand {
    return { c: 'set', id: this.ctx.ids.toLive(SONG_ID), props }
  }

  /** Null when it isn't known, or is long past. */
  private ageOf({ t }: Pick<JumpEvent, 't'> = {}): number | null {
    const { client, clock } = this.ctx
    return heardAge(t === undefined ? null : client.fromRelayTime(t), clock.now())
  }

  /** Where a song is by now that was at this playhead, as a move of this moment. */
  private nowAt({ at, bpm, t }: Playhead): Pick<JumpEvent, 'at' | 't'> {
    const { client, clock } = this.ctx
    const now = clock.now()
    const since = (t === undefined ? null : client.fromRelayTime(t)) ?? now
    const relayNow = client.toRelayTime(now)
    return { at: playheadAfter(at, now - since, bpm), ...(relayNow !== null && { t: relayNow }) }
  }

  /** What started, stopped or moved the song since the focus in which `was` was seen. */
  private newSongMoves(focus: Focus, was: Seen, by: string): SongMove[] {
    const { jump, go, rec, launch = [], playhead } = focus
    const { switches } = this.ctx
    // Heard late, a start or a jump has the song run from where it is there by now.
    const toNow = <Move extends JumpEvent & { on?: boolean }>(move: Move): Move =>
      move.on !== false && playhead && this.isLate(move)
        ? { ...move, ...this.nowAt(playhead) }
        : move
    const isPut = jump !== undefined && jump.n !== was.jump
    const isPressed = go !== undefined && go.n !== was.go
    const isRecorded = rec !== undefined && rec.on && rec.n !== was.rec
    const launches = launch.filter(
      (move) => startsClips(move) && !was.launches.has(nameOf(move)) && !this.isLate(move),
    )
    return [
      ...(isPut && switches.on('transport') ? [{ ...toNow(jump), by, places: true }] : []),
      ...(isPressed && switches.on('play') ? [{ ...toNow(go), by, places: true }] : []),
      // Where starts are shared, one that begins with Record is told as such.
      ...(isRecorded && switches.on('record')
        ? [{ ...toNow(rec), by, places: !switches.on('play') }]
        : []),
      ...(switches.on('play') ? launches : []).map((move) => ({
        ...move,
        on: true,
        by,
        places: false,
      })),
    ]
  }

  private orderLaunches(fresh: LoggedLaunch[]): LoggedLaunch[] {
    if (fresh.length === 0 || !this.ctx.switches.launches() || !this.can('launch-sync')) return []
    this.pruneLog()
    const isPlaying = this.here.focusHere().playing === true
    const current = fresh.filter(
      (one) => !this.isLate(one.move) || (isPlaying && !this.isReplaced(one)),
    )
    const ordered = launchesToFire(current, this.launchLog, this.trackOfClip)
    this.launchLog.push(...current)
    for (const launch of current.flatMap((one) => this.clipsOf(one)))
      if (this.lacksClip(launch)) this.awaitClip(launch)
    return ordered
  }

  /** Told only now, since the session didn't have the clip yet. */
  private isLate(move: JumpEvent): boolean {
    return move.t !== undefined && this.ageOf(move) === null
  }

  private isReplaced(launch: LoggedLaunch): boolean {
    return this.launchLog.some(
      (later) => launchedBefore(launch, later) && launchesMeet(launch, later, this.trackOfClip),
    )
  }

  /** A scene's clips come into this Live one by one. */
  private clipsOf(launch: LoggedLaunch): LoggedLaunch[] {
    const { doc } = this.ctx.client
    const { what, id } = launch.move
    if (what !== 'scene' || id === undefined) return [launch]
    const clips = doc
      .children(SONG_ID, 'track')
      .flatMap((one) => doc.sessionClipAt(one.id, id) ?? [])
    return clips.map((clip) => ({ ...launch, move: { ...launch.move, what: 'clip', id: clip.id } }))
  }

  private lacksClip({ move: { what, id = '' } }: LoggedLaunch): boolean {
    const { ids, shadow } = this.ctx
    return what === 'clip' && !shadow.has(ids.toLive(id))
  }

  /** Fires it once this Live has the clip, unless another launch has taken its place or the song rests. */
  private awaitClip(launch: LoggedLaunch): void {
    this.waits.after(CLIP_LOOK_MS, () => {
      if (this.isReplaced(launch)) return
      if (this.lacksClip(launch)) this.awaitClip(launch)
      else if (this.here.focusHere().playing) this.fire([launch])
    })
  }

  private pruneLog(): void {
    const oldest = this.ctx.clock.now() - LAUNCH_LOG_MS
    this.launchLog = this.launchLog.filter(({ seenAt }) => seenAt >= oldest).slice(-LAUNCH_LOG_SIZE)
  }

  private followSong(
    launches: LoggedLaunch[],
    moves: readonly SongMove[],
    records?: boolean,
  ): void {
    const rested = !this.runs || !this.here.focusHere().playing
    const from = this.songMoves.place
    for (const move of moves) this.songMoves.add(move)
    const { last, place } = this.songMoves
    // A stop that is heard late came between the start that this Live followed and a launch.
    const isUnplaced = from !== place && moves.some(({ on }) => on === false)
    const isMoved =
      moves.length > 0 &&
      (rested || !this.runs || isUnplaced || (place !== undefined && moves.includes(place)))
    const needed = last || records !== undefined ? 'playback-sync' : 'transport'
    const { playhead } = this.here.focusHere()
    const left = !isMoved && launches.length > 0 && this.lateTempo.songToMeet(playhead, true)
    if (left) this.join(left)
    if ((!isMoved && records === undefined) || !this.can(needed)) return this.fire(launches)
    const props: Props = {
      // To start recording would start the song again.
      ...(records !== undefined && { recording: records && last?.on !== false }),
      ...(isMoved && this.songAsMoved()),
    }
    if (!props.playing || this.can('play-from-position')) {
      return this.fire(launches, this.songSet(props))
    }
    this.fire(launches)
    this.startThenPlace(place ?? last!, records).catch(
      this.logged('could not follow starting, stopping or recording'),
    )
  }

  /** Whether the song is to run. A jump leaves it as it is here. */
  private get runs(): boolean {
    return this.songMoves.last?.on ?? this.here.focusHere().playing === true
  }

  private songAsMoved(): Props {
    const { last, place } = this.songMoves
    return {
      ...(last && { playing: this.runs }),
      ...(this.runs ? this.positionNow(place ?? last!) : place && { position: place.at }),
    }
  }

  private runsAsMoved(): boolean {
    const { place } = this.songMoves
    const { playing, playhead } = this.here.focusHere()
    if (!playing || !this.runs) return playing === this.runs
    if (playhead?.t === undefined || playhead.loop || this.ageOf(place) === null) return true
    const now = playheadAfter(playhead.at, this.ageOf(playhead) ?? 0, playhead.bpm)
    return Math.abs(now - this.playheadNow(place!)) * 60_000 <= ASTRAY_MS * playhead.bpm
  }

  /** For a Live that can't start from a position: recording begins only once the playhead is right. */
  private async startThenPlace(start: SongMove, recording?: boolean): Promise<void> {
    const { clock } = this.ctx
    const began = clock.monotonic()
    await this.apply([this.songSet({ playing: true })])
    const took = Math.min(clock.monotonic() - began, MAX_FALLBACK_WAIT_MS)
    await this.apply([this.songSet({ position: this.playheadNow(start, took) })])
    if (recording !== undefined) await this.apply([this.songSet({ recording })])
  }

  private launchCommand(move: LaunchEvent): LiveCommand | undefined {
    const { ids, shadow, switches } = this.ctx
    const { what } = move
    if (what === 'stopAll') return { c: 'launch', what }
    const id = ids.toLive(move.id ?? '')
    if (!shadow.has(id)) return undefined
    if (what === 'stop') return { c: 'launch', what, id }
    const plays = switches.on('play')
    // A song at rest starts at its maker's beat, so that the clip waits for the same bar. The playhead is
    // put right after that.
    return { c: 'launch', what, id, start: plays, ...(plays && { position: move.at }) }
  }

  /** What fires again starts the song, also when it was stopped since. */
  private stopAgain(launches: readonly LoggedLaunch[]): LiveCommand | undefined {
    const { last } = this.songMoves
    const isStopped = last?.on === false && this.ageOf(last) !== null
    if (!isStopped || !this.can('playback-sync')) return undefined
    return launches.some(({ move }) => startsClips(move))
      ? this.songSet({ playing: false })
      : undefined
  }

  private fire(launches: readonly LoggedLaunch[], last = this.stopAgain(launches)): void {
    const commands: LiveCommand[] = []
    const unanswered = new Map<LoggedLaunch, number>()
    for (const launch of launches) {
      const command = this.launchCommand(launch.move)
      launch.firedAt = undefined
      unanswered.set(launch, command ? commands.length : -1)
      if (command) commands.push(command)
    }
    if (last) commands.push(last)
    const moved = { answeredAt: Infinity }
    const noteFired = (results: CommandResult[] = []): void => {
      moved.answeredAt = this.ctx.clock.now()
      for (const [launch, at] of unanswered) launch.firedAt = results[at]?.firedAt ?? 0
    }
    if (commands.length === 0) return noteFired()
    if (last || launches.some(({ move }) => startsClips(move))) {
      this.moved = moved
      this.putRight = []
    }
    this.apply(commands).then(noteFired, (error: unknown) => {
      noteFired()
      this.logged('could not fire a launch, or follow starting or stopping')(error)
    })
  }

  private async apply(commands: LiveCommand[]): Promise<CommandResult[]> {
    const { bridge, shadow } = this.ctx
    const { results, state } = await bridge.apply(commands)
    bridge.tellMade(state)
    shadow.apply(shadow.withoutOvertaken(state))
    return results
  }

  private logged(message: string): (error: unknown) => void {
    return (error) => this.ctx.log.debug(message, { error: messageOf(error) })
  }
}
