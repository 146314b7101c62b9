// The Players that stand in for plug-ins in this Live: their links and scores, where Live reports them,
// and where it wouldn't have one.
import type { CommandOf, CommandResult } from '../../../context/index.ts'
import type { LivePlayer } from '../../../live/index.ts'
import { playerPlace, sessionNames } from '../../../render/index.ts'
import {
  playerFailedMessage,
  playerFxFailedMessage,
  standInArmedMessage,
} from '../../messages/index.ts'
import type { CommandChannel } from '../../passes/command-channel.ts'
import { PlayerScores } from '../../scores/player-scores.ts'
import { scoreText } from '../../scores/score-text.ts'
import type { ScoreClip } from '../../scores/score-text.ts'
import type { RenderScope } from '../scope.ts'
import type { NobodyWatch } from './nobody-watch.ts'
import type { Refusals } from './refusals.ts'
import { effectSpot, instrumentSpot, spotOf } from './stand-ins.ts'
import type { PlayerSpot, StandIn } from './stand-ins.ts'

const BUSY_STEP_MS = 5000
const LONGEST_BUSY_MS = 60_000

interface Parts {
  channel: CommandChannel
  refusals: Refusals
  nobody: NobodyWatch
}

type Put = CommandOf<'player'>
type FailureText = (where: string, why: string) => string

/** Taps and dry recorders are the capture side's. */
export const isStandInPlayer = ({ kind }: LivePlayer): boolean => kind !== 'tap' && kind !== 'dry'

export class Players {
  private readonly scope: RenderScope
  private readonly parts: Parts
  private readonly scores: PlayerScores
  /** By key: the link that it was given, and that of the Player which Live reports there. */
  private readonly links = new Map<string, number>()
  private readonly reported = new Map<string, number>()
  /** By key: the sounds in its score, by SHA-256. */
  private readonly scored = new Map<string, ReadonlySet<string>>()
  /** Keys where Live refused a Player, and among them the tracks whose instrument was in the way. */
  private readonly failed = new Set<string>()
  private readonly occupied = new Set<string>()
  /** Of a rack and what is inside it Live tells one place only: which Player is which isn't known. */
  private strays: LivePlayer[] = []
  /** A Player may go right behind the answer that it was put, and that is heard first. */
  private readonly gone = new Set<string>()

  constructor(scope: RenderScope, parts: Parts) {
    const { bridge, computer } = scope.ctx
    this.scope = scope
    this.parts = parts
    this.scores = new PlayerScores(() => bridge.welcome?.player?.folder, computer)
  }

  linkOf(key: string): number | undefined {
    return this.links.get(key)
  }

  /** The key's link, a new one if it has none. */
  linkFor(key: string): number {
    const link = this.links.get(key) ?? this.scores.newLink(new Set(this.links.values()))
    this.links.set(key, link)
    return link
  }

  /** The link of the Player that Live has there. */
  placed(key: string): number | undefined {
    return this.reported.get(key)
  }

  /** It was put on this computer: others' come with a copy of their Set. */
  isOwn(key: string): boolean {
    const link = this.reported.get(key)
    return link !== undefined && this.scores.has(link)
  }

  placedKeys(): string[] {
    return [...this.reported.keys()]
  }

  hasFailed(key: string): boolean {
    return this.failed.has(key)
  }

  keyOf({ id, kind, after }: LivePlayer): string {
    const { ids } = this.scope.ctx
    const follows = typeof after === 'string' && after ? ids.toDoc(after) : undefined
    const trackId = ids.toDoc(id)
    return (kind === 'effect' ? effectSpot(trackId, follows) : instrumentSpot(trackId)).key
  }

  /** Live's own list. Of two Players with one link, as after a track was duplicated, the first keeps it. */
  adopt(players: readonly LivePlayer[]): void {
    const claimed = new Set<number>()
    this.reported.clear()
    const mine = players.filter(isStandInPlayer)
    const shares = (one: LivePlayer): boolean =>
      mine.some((other) => other.link !== one.link && this.keyOf(other) === this.keyOf(one))
    this.strays = mine.filter(shares)
    for (const player of mine) {
      if (this.strays.includes(player)) {
        this.links.delete(this.holderOf(player.link as number) ?? '')
        continue
      }
      const link = typeof player.link === 'number' ? player.link : 0
      if (!claimed.has(link)) this.links.delete(this.holderOf(link) ?? '')
      claimed.add(link)
      this.found(this.keyOf(player), link)
    }
  }

  /** One that Live's Undo brings back has the key that it had: Live names only the rack that it is in. */
  keyOfFound(player: LivePlayer): string {
    const named = this.keyOf(player)
    const before = this.holderOf(player.link as number)
    const isBack =
      before && !this.reported.has(before) && spotOf(before).trackId === spotOf(named).trackId
    return isBack ? before : named
  }

  found(key: string, link: number): void {
    this.reported.set(key, link)
    if (link > 0 && this.holderOf(link) === undefined) this.links.set(key, link)
  }

  /**
   * Returns its key. Live names only the rack that a Player is in, and may have moved it since it was
   * put, so a known link tells more than the place.
   */
  left(player: LivePlayer): string {
    const named = this.keyOf(player)
    const sameTrack = (key: string): boolean => spotOf(key).trackId === spotOf(named).trackId
    const known = [named, ...this.placedKeys().filter(sameTrack)]
    const key = known.find((one) => this.reported.get(one) === player.link) ?? named
    this.reported.delete(key)
    this.gone.add(key)
    return key
  }

  forgetFailures(): void {
    this.failed.clear()
    this.occupied.clear()
  }

  freeTracks(): void {
    const { shadow, ids } = this.scope.ctx
    for (const trackId of this.occupied) {
      const devices = shadow.children(ids.toLive(trackId), 'device')
      if (devices.some(({ props }) => props.kind === 'instrument')) continue
      this.occupied.delete(trackId)
      this.failed.delete(trackId)
    }
  }

  reset(): void {
    this.links.clear()
    this.reported.clear()
    this.forgetFailures()
  }

  /** The sounds that the Player plays, by SHA-256. */
  playedBy(key: string): ReadonlySet<string> {
    const isPlaced = this.reported.has(key) && this.reported.get(key) === this.links.get(key)
    return (isPlaced && this.scored.get(key)) || new Set()
  }

  async writeScore({ key, trackId }: PlayerSpot, lines: readonly ScoreClip[]): Promise<void> {
    const link = this.linkFor(key)
    const isWritten = await this.scores.write(link, scoreText(lines))
    this.scored.set(key, new Set(isWritten ? lines.flatMap(({ sounds = [] }) => sounds) : []))
    if (isWritten) return
    this.scope.ctx.log.warn('the score of a Vantoro Player could not be written', {
      track: trackId,
      link,
    })
  }

  /** An effect has nothing to play over what is played into its track. */
  tellArmed({ key, trackId, devices }: StandIn, names: string): void {
    const { _armed, _monitorIn } = this.scope.here.live(trackId)?.props ?? {}
    const { notices } = this.scope
    if (_armed !== true && _monitorIn !== true) notices.hide(`armed:${key}`)
    else if (this.reported.has(key)) {
      notices.info(`armed:${key}`, devices[0]!, (where) =>
        standInArmedMessage(where, names, _monitorIn === true),
      )
    }
  }

  /** True when Live made a new Player. */
  async putPlayer(standIn: StandIn, failureText?: FailureText): Promise<boolean> {
    const { channel, refusals } = this.parts
    const { key } = standIn
    const link = this.linkFor(key)
    if (this.reported.get(key) === link || refusals.isHeld(key)) return false
    if (!this.hasPlace(standIn)) {
      this.lookAgain(key)
      return false
    }
    this.gone.delete(key)
    const result = await channel.send({
      ...this.putCommand(standIn),
      link,
      ...refusals.retryField(key),
    })
    if (!result || this.gone.has(key)) return false
    if (!result.ok) {
      this.refused(standIn, result, failureText)
      return false
    }
    refusals.accepted(key, result.declined)
    if (result.declined) this.reported.delete(key)
    else this.found(key, result.link ?? link)
    // The Player reads the score of the link that it really has.
    if (this.links.get(key) !== link) this.scope.loop.schedule(0)
    return !result.declined && Boolean(result.made)
  }

  /** Whichever of them is still wanted was put again by now, with a link of its own. */
  async dropStrays(): Promise<void> {
    for (const { id, kind, link } of this.strays.splice(0)) {
      const command = { c: 'player', op: 'remove', id, kind, link } as Put
      await this.parts.channel.send(command)
    }
  }

  /** Removes the key's Player, unless it only moved to the key of a stand-in that stays. */
  async unplay(key: string, kept: ReadonlySet<number | undefined>): Promise<void> {
    const { ctx, notices } = this.scope
    const { trackId, kind, after } = spotOf(key)
    const link = this.reported.get(key) ?? 0
    if (kept.has(link)) return void this.reported.delete(key)
    const which = link > 0 ? { link } : { after: after === undefined ? '' : ctx.ids.toLive(after) }
    const id = ctx.ids.toLive(trackId)
    const command: Put = { c: 'player', op: 'remove', id, kind, ...(kind === 'effect' && which) }
    if (!(await this.parts.channel.send(command))) return
    this.reported.delete(key)
    notices.clear(`hear:${key}`)
    this.parts.nobody.end(key)
  }

  private holderOf(link: number): string | undefined {
    return [...this.links].find(([, held]) => held === link)?.[0]
  }

  /** The device that the Player follows may wait for a file that never comes. */
  private hasPlace({ after }: PlayerSpot): boolean {
    const { ctx } = this.scope
    return after === undefined || ctx.shadow.has(playerPlace(ctx, after).after)
  }

  private lookAgain(key: string): void {
    const msAfter = (n: number): number => Math.min(LONGEST_BUSY_MS, BUSY_STEP_MS * n)
    this.scope.loop.schedule(this.parts.refusals.hold(key, msAfter))
  }

  private putCommand({ trackId, kind, after }: PlayerSpot): Put {
    const { ctx } = this.scope
    const names = sessionNames(ctx.client.doc, trackId)
    const command: Put = { c: 'player', op: 'put', id: ctx.ids.toLive(trackId), ...names }
    if (kind === 'instrument') return command
    if (after === undefined) return { ...command, kind, first: true }
    return { ...command, kind, ...playerPlace(ctx, after) }
  }

  private refused(
    { key, kind, after, devices, trackId }: StandIn,
    { code, error }: CommandResult,
    failureText: FailureText | undefined,
  ): void {
    const { ctx, notices, loop } = this.scope
    if (code === 'busy' || code === 'missing') return this.lookAgain(key)
    // What occupies the track may be the plug-in itself, which Live has by now.
    const isThere = devices.some((id) => ctx.shadow.has(ctx.ids.toLive(id)))
    if (code === 'occupied' && isThere) return this.lookAgain(key)
    loop.schedule(0)
    const effect = kind === 'effect'
    const flags = ctx.bridge.welcome?.player
    const flag = effect ? 'fx' : 'installed'
    if (code === 'not_installed' && flags?.[flag] === true) {
      flags[flag] = false
      return ctx.log.warn("Live lists a Vantoro Player it can't load: it is looked for again")
    }
    const why = error || 'Live refused'
    ctx.log.warn(`the Vantoro Player${effect ? "'s effect" : ''} could not be put on a track`, {
      track: trackId,
      code,
      error: why,
    })
    this.failed.add(key)
    if (!effect && code === 'occupied') this.occupied.add(key)
    notices.warn(`player:${key}:${code}`, devices[0]!, (where) => {
      if (failureText) return failureText(where, why)
      return effect
        ? playerFxFailedMessage(notices.where(after ?? trackId), why)
        : playerFailedMessage(where, why)
    })
  }
}
