// The taps and dry recorders in Live: put, armed, paused and removed as each pass wants them.
import type { CommandOf, CommandResult } from '../../context/index.ts'
import type { PlayerUpdate } from '../../live/index.ts'
import { playerPlace, sessionNames } from '../../render/index.ts'
import { listOfNames } from '../messages/index.ts'
import type { DryPlace } from '../base/ports.ts'
import { isFrozen, needersOf, tapKey } from './scope.ts'
import type { CaptureScope, CaptureTap, TapPlace } from './scope.ts'
import type { Selection } from './selection.ts'
import type { TapFolders } from './tap-folders.ts'

const PUT_RETRY_MAX_MS = 60_000
const NOT_SENT = "a command for a capture of a plug-in's sound could not be sent to Live"

type PlayerCommand = Omit<CommandOf<'player'>, 'c'>

/** What one pass wants, by tap key. */
export interface Wishes {
  taps: ReadonlyMap<string, TapPlace>
  /** `needed` while some clip still lacks the sound. */
  dry: ReadonlyMap<string, DryPlace & { needed: boolean }>
  canTap: boolean
  /** The Player's effect may record for itself. */
  ownRecorders: boolean
  room: boolean
}

const deletedText = (where: string): string =>
  `You deleted the Vantoro Tap after ${where}: its sound isn't shared from your Live for the others any more. To share it again, turn "Share my Live's sound of devices others don't have" off and on again (Settings › Plug-in sounds).`

function tapText(where: string, who: string[], busWhy: string | undefined): string {
  const need = `${where}: ${listOfNames(who, 'a collaborator')} ${who.length > 1 ? 'need' : 'needs'} this plug-in's sound as your Live plays it`
  const harmless = "Nothing is added to your track and your sound doesn't change."
  return busWhy
    ? `${need}: it can't be made outside Live (${busWhy}). So Vantoro records what your Live plays there while the song plays its Arrangement, and shares it with them. ${harmless} Bars that changed reach them once your Live has played them.`
    : `${need}, so Vantoro records what your Live plays there and shares it with them. ${harmless} A clip you change reaches them once you play it.`
}

const failureText = (result: CommandResult | undefined): string =>
  `${result?.code ?? 'no answer'} (${result?.error ?? "Live didn't answer"})`

export class Recorders {
  /** By tap key, as all that follows. */
  readonly kept = new Map<string, CaptureTap>()
  /** Declined in Live, or deleted by the person. */
  readonly declined = new Set<string>()
  private readonly retrying = new Set<string>()
  private readonly failures = new Map<string, { until: number; state: string; tries: number }>()
  private readonly statusSince = new Map<string, number>()
  private readonly scope: CaptureScope
  private readonly folders: TapFolders
  private readonly selection: Pick<Selection, 'busReasons' | 'tellUncapturable'>
  private putting = false

  constructor(scope: CaptureScope, folders: TapFolders, selection: Recorders['selection']) {
    this.scope = scope
    this.folders = folders
    this.selection = selection
  }

  send(command: PlayerCommand, timeoutMs?: number): Promise<CommandResult | undefined> {
    return this.scope.commands.send({ c: 'player', ...command }, NOT_SENT, timeoutMs)
  }

  /** Takes over the taps that Live still holds. */
  connected(): void {
    for (const { id, kind, after, link } of this.scope.ctx.bridge.welcome?.player?.players ?? []) {
      if (kind === 'tap' && typeof after === 'string' && typeof link === 'number')
        this.found(id, after, link)
    }
  }

  onPlayer({ event, id, kind, after, link, undone }: PlayerUpdate): void {
    const isTap = kind === 'tap' && after !== null
    if (isTap && event === 'found') this.found(id, after, link)
    else if (
      (isTap && event === 'removed') ||
      (kind === 'dry' && (event === 'removed' || event === 'gone'))
    ) {
      // By link first: Live names a tap inside a rack only by the rack.
      const linked = this.holdersOf(link).filter(({ dry }) => !dry?.own)
      const trackId = this.scope.ctx.ids.toDoc(id)
      const byLink = linked.find((tap) => tap.trackId === trackId) ?? linked[0]
      const place = byLink ?? (isTap ? this.placeOf(id, after) : undefined)
      if (!place) return
      const key = tapKey(place)
      const had = this.kept.get(key)?.link ?? link
      this.kept.delete(key)
      this.release(had)
      if (event === 'removed' && !undone) this.declined.add(key)
      if (isTap && !undone)
        this.scope.notices.info(`tap-deleted:${key}`, place.deviceId, deletedText)
    } else return
    this.scope.loop.schedule(0)
  }

  /** What was declined or deleted may be put again. */
  restore(): void {
    for (const key of this.declined) {
      this.retrying.add(key)
      this.scope.notices.clear(`tap-deleted:${key}`)
    }
    this.declined.clear()
  }

  async keepUp(wishes: Wishes): Promise<void> {
    const { loop, ctx } = this.scope
    const now = ctx.clock.monotonic()
    for (const key of this.statusSince.keys())
      if (!wishes.dry.has(key)) this.statusSince.delete(key)
    for (const [key, place] of wishes.dry)
      if (loop.started) await this.keepDry(key, place, wishes.ownRecorders)
    for (const [key, place] of wishes.taps) {
      if (loop.started && this.kept.get(key)?.dry) await this.unplace(this.kept.get(key)!)
      const tap = this.kept.get(key)
      if (tap?.needAt !== undefined) tap.needAt = now
      else if (loop.started && this.mayPut(place)) await this.place(place, tap?.link)
    }
    const { hooks, notices } = this.scope
    for (const [key, tap] of this.kept) {
      if (!loop.started) return
      // This computer was yet to find out that it can render the plug-in.
      if (!tap.dry && hooks.fromNotes(tap.deviceId)) notices.clear(`tap-for:${key}`)
      const isWanted = tap.dry ? wishes.dry.has(key) : wishes.canTap && wishes.taps.has(key)
      if (isWanted) this.record(tap, wishes.room && wishes.dry.get(key)?.needed !== false)
      else if (
        tap.dry ||
        !wishes.canTap ||
        now - (tap.needAt ?? -Infinity) >= this.scope.timings.keepMs
      )
        await this.unplace(tap)
    }
  }

  /** A pass may wait for Live, as long as "Render now" takes: the Players must go on recording. */
  rearm(): void {
    for (const tap of this.kept.values())
      if (tap.armedAt !== undefined && !tap.paused) this.arm(tap)
  }

  async stop(): Promise<void> {
    const hasAny = this.kept.size > 0 || this.putting
    for (const { link } of this.kept.values()) this.folders.disarm(link)
    this.kept.clear()
    if (hasAny) await this.send({ op: 'droptaps' })
  }

  private placeOf(trackInLive: string, afterInLive: string): TapPlace {
    const { ids } = this.scope.ctx
    return { trackId: ids.toDoc(trackInLive), deviceId: ids.toDoc(afterInLive) }
  }

  /** More than one after Live copied a tap along with its track. */
  private holdersOf(link: number): CaptureTap[] {
    return [...this.kept.values()].filter((tap) => tap.link === link)
  }

  /** A tap that still has the link is put again, as Live may have removed it with its copy. */
  private release(link: number): void {
    this.folders.disarm(link)
    for (const tap of this.holdersOf(link)) {
      delete tap.needAt
      tap.paused = true
      this.scope.loop.schedule(0)
    }
  }

  private found(track: string, after: string, link: number): void {
    const place = this.placeOf(track, after)
    if (this.holdersOf(link).some(({ trackId }) => trackId === place.trackId)) return
    const tap = this.kept.get(tapKey(place))
    if (tap) this.relink(tap, link)
    else this.kept.set(tapKey(place), { ...place, link })
  }

  private relink(tap: CaptureTap, link: number): void {
    if (tap.link === link) return
    this.folders.disarm(tap.link)
    Object.assign(tap, { link, paused: true })
  }

  private record(tap: CaptureTap, on: boolean): void {
    if (on) return this.arm(tap)
    if (!tap.paused) this.folders.disarm(tap.link)
    tap.paused = true
  }

  private arm(tap: CaptureTap): void {
    const now = this.scope.ctx.clock.monotonic()
    const isDue = tap.paused || now - (tap.armedAt ?? -Infinity) >= this.scope.timings.armMs
    if (isDue && this.folders.arm(tap.link)) Object.assign(tap, { armedAt: now, paused: false })
  }

  private async keepDry(key: string, place: DryPlace, ownRecorders: boolean): Promise<void> {
    const { journal, where, ctx, loop } = this.scope
    const { trackId, node: deviceId, after, last, fx } = place
    const before = this.kept.get(key)
    if (before && !before.dry) return
    const own = ownRecorders && this.ownRecorder(key, fx)
    if (own === undefined) return
    if (before && before.dry?.own === own) return own ? this.relink(before, fx) : undefined
    if (before) await this.unplace(before)
    if (!loop.started) return

    let link: number | undefined = fx
    if (!own) {
      if (!this.mayPut({ trackId, deviceId })) return
      const spot = after === null ? { first: true as const } : playerPlace(ctx, after)
      const command = { kind: 'dry', ...sessionNames(ctx.client.doc, trackId), ...spot } as const
      link = await this.put({ trackId, deviceId }, command, undefined, (result) =>
        journal.event(
          `${where(last)}: the recorder of what arrives there could not be put: ${failureText(result)}`,
        ),
      )
    }
    if (link === undefined) return
    this.failures.delete(key)
    this.kept.set(key, { trackId, deviceId, link, paused: true, dry: { last, own } })
    journal.event(
      `${where(last)}: what arrives there is recorded on this computer${own ? " by the Vantoro Player's effect itself" : ''} (link ${link}), for a computer that has the plug-in to make its sound from`,
    )
  }

  /** Undefined while the effect's status file is waited for. */
  private ownRecorder(key: string, link: number): boolean | undefined {
    const { ctx, loop, timings } = this.scope
    const records = this.folders.fxRecords(link)
    if (records !== undefined) this.statusSince.delete(key)
    else if (!this.statusSince.has(key)) this.statusSince.set(key, ctx.clock.monotonic())
    return (
      records ?? (loop.reached(this.statusSince.get(key)! + timings.fxWordMs) ? false : undefined)
    )
  }

  private async place(place: TapPlace, had: number | undefined): Promise<void> {
    const { ctx, journal, where, hooks, notices } = this.scope
    const { trackId: track, deviceId: device } = place
    const key = tapKey(place)
    const link = await this.put(
      place,
      { kind: 'tap', ...playerPlace(ctx, device) },
      had,
      (result) => {
        journal.event(`${where(device)}: the helper didn't capture it: ${failureText(result)}`)
        if (result?.code === 'unsupported') this.selection.tellUncapturable(device, 'format')
        else if (result?.code === 'no_routine') this.selection.tellUncapturable(device, 'helper')
        else {
          const text =
            "the helper didn't capture a plug-in's sound: it is asked again later, or when the track changes"
          ctx.log.warn(text, { track, device, error: result?.error })
        }
      },
    )
    if (link === undefined) return
    this.kept.set(key, { ...place, link, needAt: ctx.clock.monotonic() })
    if (had && had !== link) this.release(had)
    ctx.log.info("the helper captures a plug-in's sound for the others", { track, device, link })
    journal.event(`${where(device)}: the helper captures it (link ${link})`)
    if (hooks.fromNotes(device)) return
    notices.info(`tap-for:${key}`, device, (at) =>
      tapText(at, needersOf(ctx, device), this.selection.busReasons.get(key)),
    )
  }

  /** Returns the link that the Player really has. `failed` hears of the first failure in each state. */
  private async put(
    place: TapPlace,
    command: Omit<PlayerCommand, 'op'>,
    had: number | undefined,
    failed: (result: CommandResult | undefined) => void,
  ): Promise<number | undefined> {
    const { ctx, loop, timings } = this.scope
    const key = tapKey(place)
    const inUse = [...this.kept.values(), ...(ctx.bridge.welcome?.player?.players ?? [])]
    const isOwn = had && this.holdersOf(had).length === 1
    const link = isOwn
      ? had
      : this.folders.newLink(new Set(inUse.map((player) => Number(player.link))))
    const retry = this.retrying.delete(key) && { retry: true as const }
    this.putting = true
    const result = await this.send({
      op: 'put',
      id: this.liveId(place),
      ...command,
      link,
      ...retry,
    })
    this.putting = false
    // A stop meanwhile has queued its "droptaps" behind this put.
    if (!loop.started) return undefined
    if (result?.declined) return void this.declined.add(key)
    if (result?.ok) {
      this.failures.delete(key)
      return result.link || link
    }
    const [state, before] = [this.putState(place), this.failures.get(key)]
    const tries = before?.state === state ? before.tries + 1 : 1
    const wait = tries === 1 ? timings.putRetryMs : Math.max(timings.putRetryMs, PUT_RETRY_MAX_MS)
    this.failures.set(key, { until: ctx.clock.monotonic() + wait, state, tries })
    if (tries === 1) failed(result)
    return undefined
  }

  private mayPut(place: TapPlace): boolean {
    if (this.declined.has(tapKey(place))) return false
    const failure = this.failures.get(tapKey(place))
    return (
      !failure ||
      failure.until <= this.scope.ctx.clock.monotonic() ||
      failure.state !== this.putState(place)
    )
  }

  /** When this changes, a put that failed may work. */
  private putState(place: TapPlace): string {
    const { ctx } = this.scope
    const { doc } = ctx.client
    return JSON.stringify([
      isFrozen(ctx, place.trackId),
      doc.children(place.trackId, 'device').map(({ id }) => id),
      ctx.shadow.orders.get(`devices:${this.liveId(place)}`),
      doc.get(place.deviceId)?.props.className,
    ])
  }

  private liveId({ trackId }: TapPlace): string {
    return this.scope.ctx.ids.toLive(trackId)
  }

  private async unplace(tap: CaptureTap): Promise<void> {
    const { link, dry } = tap
    this.kept.delete(tapKey(tap))
    this.release(link)
    if (!dry?.own)
      await this.send({ op: 'remove', id: this.liveId(tap), kind: dry ? 'dry' : 'tap', link })
  }
}
