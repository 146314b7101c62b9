// Follows collaborators' playhead jumps, starts, stops, recordings and launches in this Live, each only
// while its switch is on. Nothing is retried: the next move is followed as usual.
import { SONG_ID, messageOf } from '@vantoro/core'
import type { JumpEvent, LaunchEvent, PeerInfo, Props, TransportEvent } from '@vantoro/core'
import {
  MAX_FALLBACK_WAIT_MS,
  followsTheirStart,
  heardAge,
  launchesToFire,
  ownToFireAgain,
  playheadAfter,
} from '../../capture/index.ts'
import type { Capture } from '../../capture/index.ts'
import type { CommandResult, LiveCommand, SyncContext } from '../../context/index.ts'
import { hasFeature } from '../../live/index.ts'
import type { ScriptFeature } from '../../live/index.ts'

const DEFAULT_TEMPO = 120
const LAUNCH_LOG_MS = 5000
const LAUNCH_LOG_SIZE = 64

type MoveKind = 'jump' | 'go' | 'rec' | 'launch'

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
export type OwnMoves = Pick<Capture, 'playbackHere' | 'launchesHere' | 'launchMadeAt'>

export class TransportFollower {
  private readonly ctx: Context
  private readonly here: OwnMoves
  /** By client id: the number of each peer's last move of every kind. */
  private seen = new Map<string, Record<MoveKind, number>>()
  private launchLog: LoggedLaunch[] = []
  private ownLaunchSeen = 0

  constructor(ctx: Context, here: OwnMoves) {
    this.ctx = ctx
    this.here = here
  }

  /** After a time away, the peers' first records are only noted: their moves are long past. */
  forgetPeers(): void {
    this.seen.clear()
  }

  onPeers(peers: readonly PeerInfo[]): void {
    const before = this.seen
    this.seen = new Map()
    const moved: Record<'jump' | 'go' | 'rec', PeerInfo[]> = { jump: [], go: [], rec: [] }
    const launches: LoggedLaunch[] = []
    const seenAt = this.ctx.clock.now()
    for (const peer of peers) {
      const { clientId, role, focus } = peer
      // Whoever connects again is first listed without a record. Their next one tells old moves.
      if (!focus) continue
      const was = before.get(clientId)
      const { jump, go, rec, launch = [] } = focus
      const highest = Math.max(was?.launch ?? 0, ...launch.map(({ n }) => n))
      const now = { jump: jump?.n ?? 0, go: go?.n ?? 0, rec: rec?.n ?? 0, launch: highest }
      this.seen.set(clientId, now)
      if (!was || role === 'viewer') continue
      for (const kind of ['jump', 'go', 'rec'] as const) {
        if (now[kind] !== 0 && now[kind] !== was[kind]) moved[kind].push(peer)
      }
      for (const move of launch)
        if (move.n > was.launch) launches.push({ move, by: clientId, seenAt })
    }
    const jumper = moved.jump.at(-1)?.focus
    if (jumper?.jump) this.followJump(jumper.jump, jumper.playing === true)
    const toFire = this.orderLaunches(launches)
    this.followPlayback(toFire, this.followed('go', moved.go), this.followed('rec', moved.rec))
  }

  /** Fires this Live's own launches again where an earlier one of a peer would come out on top. */
  onOwnLaunches(): void {
    const { client, switches, status, clock } = this.ctx
    const by = client.clientId ?? ''
    const madeAt = (n: number): number | null => this.here.launchMadeAt(n)
    const own = this.here
      .launchesHere()
      .filter(({ n }) => n > this.ownLaunchSeen)
      .map((move) => ({ move, by, firedAt: madeAt(move.n) ?? undefined, seenAt: clock.now() }))
    if (own.length === 0) return
    this.ownLaunchSeen = Math.max(...own.map(({ move }) => move.n))
    this.pruneLog()
    const follows = switches.launches() && status.ready
    const again = follows ? ownToFireAgain(own, this.launchLog, madeAt, this.trackOfClip) : []
    this.launchLog.push(...own)
    this.fire(again)
  }

  /** Where a playhead that stood at the move's beat when the move was heard is now. */
  playheadNow({ at, t }: Pick<JumpEvent, 'at' | 't'>, extraMs = 0): number {
    const { client, clock, outputLatency } = this.ctx
    const age = heardAge(t === undefined ? null : client.fromRelayTime(t), clock.now())
    const tempo = client.doc.get(SONG_ID)?.props.tempo
    const ms = age === null ? extraMs : age + extraMs + outputLatency()
    return playheadAfter(at, ms, typeof tempo === 'number' && tempo > 0 ? tempo : DEFAULT_TEMPO)
  }

  private readonly trackOfClip = (id: string) => this.ctx.client.doc.get(id)?.parent

  private can(feature: ScriptFeature): boolean {
    return this.ctx.status.ready && hasFeature(this.ctx.bridge.welcome, feature)
  }

  private positionNow(move: JumpEvent): { position: number; positionAt: number } {
    return { position: this.playheadNow(move), positionAt: this.ctx.clock.now() }
  }

  private songSet(props: Props): LiveCommand {
    return { c: 'set', id: this.ctx.ids.toLive(SONG_ID), props }
  }

  private followJump(jump: JumpEvent, playing: boolean): void {
    if (!this.ctx.switches.on('transport') || !this.can('transport')) return
    const runs = playing && this.can('play-from-position')
    const command = this.songSet(runs ? this.positionNow(jump) : { position: jump.at })
    this.apply([command]).catch(this.logged('could not move the playhead'))
  }

  /** The newest of the peers' moves, unless this Live made the same start a moment earlier. */
  private followed(kind: 'go' | 'rec', movers: readonly PeerInfo[]): TransportEvent | undefined {
    const { switches, client } = this.ctx
    const [newest] = movers.toSorted((a, b) => b.focus![kind]!.n - a.focus![kind]!.n)
    const theirs = newest?.focus?.[kind]
    if (!theirs || !switches.on(kind === 'go' ? 'play' : 'record')) return undefined
    const mine = this.here.playbackHere()[kind]
    if (!theirs.on || !mine?.on) return theirs
    return followsTheirStart(mine, client.clientId ?? '', theirs, newest.clientId)
      ? theirs
      : undefined
  }

  private orderLaunches(fresh: LoggedLaunch[]): LoggedLaunch[] {
    if (fresh.length === 0 || !this.ctx.switches.launches() || !this.can('launch-sync')) return []
    this.onOwnLaunches()
    this.pruneLog()
    const ordered = launchesToFire(fresh, this.launchLog, this.trackOfClip)
    this.launchLog.push(...fresh)
    return ordered
  }

  private pruneLog(): void {
    const oldest = this.ctx.clock.now() - LAUNCH_LOG_MS
    this.launchLog = this.launchLog.filter(({ seenAt }) => seenAt >= oldest).slice(-LAUNCH_LOG_SIZE)
  }

  private followPlayback(
    launches: LoggedLaunch[],
    go?: TransportEvent,
    rec?: TransportEvent,
  ): void {
    const start = [rec, go].find((move) => move?.on)
    if ((!go && !rec) || !this.can('playback-sync')) return this.fire(launches, start)
    const playing = (go || rec?.on) && { playing: start !== undefined }
    const props: Props = { ...playing, ...(rec && { recording: rec.on }) }
    if (!start || this.can('play-from-position')) {
      return this.fire(
        launches,
        start,
        this.songSet({ ...props, ...(start && this.positionNow(start)) }),
      )
    }
    this.fire(launches, start)
    this.startThenPlace(start, rec).catch(
      this.logged('could not follow starting, stopping or recording'),
    )
  }

  /** For a Live that can't start from a position: recording begins only once the playhead is right. */
  private async startThenPlace(
    start: TransportEvent,
    rec: TransportEvent | undefined,
  ): Promise<void> {
    const { clock } = this.ctx
    const began = clock.monotonic()
    await this.apply([this.songSet({ playing: true })])
    const took = Math.min(clock.monotonic() - began, MAX_FALLBACK_WAIT_MS)
    await this.apply([this.songSet({ position: this.playheadNow(start, took) })])
    if (rec) await this.apply([this.songSet({ recording: rec.on })])
  }

  private launchCommand(move: LaunchEvent, start: JumpEvent = move): LiveCommand | undefined {
    const { ids, shadow, switches } = this.ctx
    const { what } = move
    if (what === 'stopAll') return { c: 'launch', what }
    const id = ids.toLive(move.id ?? '')
    if (!shadow.has(id)) return undefined
    if (what === 'stop') return { c: 'launch', what, id }
    const plays = switches.on('play')
    return { c: 'launch', what, id, start: plays, ...(plays && this.positionNow(start)) }
  }

  private fire(launches: readonly LoggedLaunch[], start?: JumpEvent, last?: LiveCommand): void {
    const commands: LiveCommand[] = []
    const unanswered = new Map<LoggedLaunch, number>()
    for (const launch of launches) {
      const command = this.launchCommand(launch.move, start)
      if (launch.firedAt === undefined) unanswered.set(launch, command ? commands.length : -1)
      if (command) commands.push(command)
    }
    if (last) commands.push(last)
    const noteFired = (results: CommandResult[] = []): void => {
      for (const [launch, at] of unanswered) launch.firedAt = results[at]?.firedAt ?? 0
    }
    if (commands.length === 0) return noteFired()
    this.apply(commands).then(noteFired, (error: unknown) => {
      noteFired()
      this.logged('could not fire a launch, or follow starting or stopping')(error)
    })
  }

  private async apply(commands: LiveCommand[]): Promise<CommandResult[]> {
    const { bridge, shadow } = this.ctx
    const { results, state } = await bridge.apply(commands)
    shadow.apply(shadow.withoutOvertaken(state))
    return results
  }

  private logged(message: string): (error: unknown) => void {
    return (error) => this.ctx.log.debug(message, { error: messageOf(error) })
  }
}
