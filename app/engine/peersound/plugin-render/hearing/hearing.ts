// The side of a `PluginRender` that makes this Live play what the others made.
import { hasFeature, liveShadowReady } from '../../../live/index.ts'
import type { PlayerUpdate, ShadowUpdate, Welcome } from '../../../live/index.ts'
import { chainOf, isPluginDevice } from '../../../render/index.ts'
import type { RenderChain } from '../../../render/index.ts'
import { isWithoutHelper } from '../../../setup/index.ts'
import type { PluginRenderHooks } from '../../base/ports.ts'
import { RenderFiles } from '../../base/render-files.ts'
import { cannotRenderMessage, playerUndoneMessage } from '../../messages/index.ts'
import { CommandChannel } from '../../passes/command-channel.ts'
import { ListNotices } from '../live-list/list-notices.ts'
import type { LiveList } from '../live-list/live-list.ts'
import type { ModuleFinder } from '../module-finder.ts'
import type { Roles } from '../roles.ts'
import { deviceIds } from '../scope.ts'
import type { OkChain, RenderScope } from '../scope.ts'
import { ChainHearing } from './chain-hearing.ts'
import { chooseChains, emptyChoice, playerHere } from './choose-chains.ts'
import type { Choice, Places } from './choose-chains.ts'
import { LimitedChooser } from './choose-limited.ts'
import { LimitedHearing, WAYS } from './limited-hearing.ts'
import { NobodyWatch } from './nobody-watch.ts'
import { PlayerDeletions } from './player-deletions.ts'
import { Players, isStandInPlayer } from './players.ts'
import { Refusals } from './refusals.ts'
import { ShadowTracks } from './shadow-tracks.ts'
import { SoundlessWatch } from './soundless-watch.ts'
import { spotOf } from './stand-ins.ts'
import type { StandIn } from './stand-ins.ts'

/** Each pass clears what people read under these tags of a stand-in or a plug-in that isn't lacking any more. */
const OF_STAND_INS = ['nobody', 'live', 'hear', 'hear-gone', 'hear-frozen', 'armed', ...WAYS]
const OF_PLUGINS = ['missing', 'rescan', 'live-add', 'live-added', 'live-not-taken', 'format-off']

interface Parts {
  roles: Roles
  modules: ModuleFinder
  list: LiveList
  hooks: Pick<PluginRenderHooks, 'liveChanges'>
}

export class Hearing {
  readonly players: Players
  readonly refusals: Refusals
  readonly shadows: ShadowTracks
  private readonly scope: RenderScope
  private readonly parts: Parts
  private readonly nobody: NobodyWatch
  private readonly soundless: SoundlessWatch
  private readonly listNotices: ListNotices
  private readonly deletions: PlayerDeletions
  private readonly chains: ChainHearing
  private readonly limited: LimitedHearing
  private choice: Choice = emptyChoice()
  /** Its lists of Players and shadow tracks are out of date once commands were sent. */
  private workedWith: Welcome | null = null

  constructor(scope: RenderScope, parts: Parts) {
    const { roles, modules, list, hooks } = parts
    const channel = new CommandChannel(scope.ctx, (changes) => hooks.liveChanges(changes))
    const renderFiles = new RenderFiles(scope)
    const refusals = (this.refusals = new Refusals(scope.ctx.clock))
    const nobody = (this.nobody = new NobodyWatch(scope))
    const players = (this.players = new Players(scope, { channel, refusals, nobody }))
    this.scope = scope
    this.parts = parts
    this.soundless = new SoundlessWatch(scope)
    this.listNotices = new ListNotices(scope, list, modules)
    this.shadows = new ShadowTracks(scope, { channel, refusals, nobody, renderFiles, roles })
    this.deletions = new PlayerDeletions(scope, channel)
    this.chains = new ChainHearing(scope, { players, nobody, renderFiles })
    this.limited = new LimitedHearing(scope, { players, nobody })
  }

  get standIns(): StandIn[] {
    return [...this.choice.standIns.values()]
  }

  /** At the start of a pass. */
  async settle(): Promise<void> {
    this.workedWith = this.scope.ctx.bridge.welcome
    await this.deletions.settleDeletions()
    this.players.freeTracks()
  }

  /** Decides what stands in for what; returns the devices whose rendered sound that needs. */
  choose(chains: readonly OkChain[]): ReadonlySet<string> {
    const { scope, refusals, deletions, players } = this
    const { roles, list } = this.parts
    const places: Places = {
      isUnwanted: (key) => refusals.isDeclined(key) || deletions.isPending(key),
      hasFailed: (key) => players.hasFailed(key),
      cameEmpty: (rackId, key) => this.cameEmpty(rackId, key),
    }
    const addingPlayer = (): boolean => list.playerToLive().state === 'working'
    const choice = chooseChains(scope, { ...places, roles, addingPlayer }, this.on ? chains : [])
    if (this.on && scope.switches.player)
      new LimitedChooser(scope, places, choice.standIns).choose()
    this.choice = choice
    this.listNotices.lookAfter(choice.lacking)
    this.limited.keepOnly(choice.standIns)
    return choice.need
  }

  /** Tells of what nothing can stand in for. */
  tellUnheard(chains: readonly RenderChain[]): void {
    const { here, notices } = this.scope
    if (!this.on) return
    const unsupported = new Set<string>()
    for (const chain of chains) {
      if (chain.kind !== 'unsupported') continue
      const { trackId, instrumentId, reason } = chain
      if (here.plays(instrumentId) || !here.live(trackId) || this.choice.standIns.has(trackId))
        continue
      unsupported.add(trackId)
      notices.warn(`unsupported:${trackId}`, instrumentId, (where) =>
        cannotRenderMessage(where, reason),
      )
    }
    notices.keepOnly(['unsupported'], unsupported)
    this.soundless.look()
  }

  /** Brings Live to what was chosen, as long as `goesOn` holds after each of its answers. */
  async carryOut(goesOn: () => boolean): Promise<void> {
    const { scope, choice, shadows, players, listNotices, refusals } = this
    const { client, bridge } = scope.ctx
    const player = playerHere(scope)
    // While a new plug-in's sound is on its way, what played so far goes on.
    const isPending = (trackId: string): boolean => chainOf(client.doc, trackId).kind === 'pending'

    listNotices.tellPlayerSwitch()
    for (const chain of choice.shadows) {
      if (player.known && !player.instrument) listNotices.tellPlayerMissing(chain)
      if (goesOn()) await shadows.play(chain)
    }
    for (const standIn of choice.standIns.values()) {
      if (goesOn())
        await (standIn.limited ? this.limited.hearLimited(standIn) : this.chains.hearWith(standIn))
    }
    if (goesOn()) await players.dropStrays()
    for (const trackId of liveShadowReady(bridge.welcome) ? shadows.tracks() : []) {
      const stays = choice.keepsShadow.has(trackId) || refusals.isDeclined(trackId)
      if (!stays && !isPending(trackId) && goesOn()) await shadows.drop(trackId)
    }
    const kept = new Set(this.standIns.map(({ key }) => players.linkOf(key)))
    for (const key of hasFeature(bridge.welcome, 'plugin-player') ? players.placedKeys() : []) {
      const { trackId } = spotOf(key)
      const stays = choice.standIns.has(key) || isPending(trackId) || this.isUntried(trackId)
      if (!stays && goesOn()) await players.unplay(key, kept)
    }
    if (!goesOn() || !bridge.connected) return
    const isHeard = (key: string): boolean =>
      choice.standIns.has(key) || choice.keepsShadow.has(key) || isPending(spotOf(key).trackId)
    scope.notices.keepOnly(OF_STAND_INS, { has: isHeard })
    scope.notices.keepOnly(OF_PLUGINS, new Set(deviceIds(choice.lacking)))
  }

  /** A Live without the helper makes a collaborator's rack so, and can't tell whether one is empty. */
  private cameEmpty(rackId: string, key: string): boolean {
    const { ctx, presets } = this.scope
    if (!isWithoutHelper(ctx.bridge.welcome)) return false
    if (ctx.clipsFromSession.has(rackId) && presets.loadedOf(rackId) === null) return true
    const before = this.choice.standIns.get(key)
    if (before) return before.limited && before.inner?.rackIsEmpty === true
    // After a return, the Player behind it still tells, unless it is of a lacking effect.
    return this.players.isOwn(key) && !this.isUntried(spotOf(key).trackId)
  }

  /** Just after a return, Live has yet to say which of the track's plug-ins it lacks. */
  private isUntried(trackId: string): boolean {
    const { ctx, here } = this.scope
    const devices = ctx.client.doc.children(trackId, 'device')
    return devices.some((one) => isPluginDevice(one) && !here.live(one.id) && here.plays(one.id))
  }

  onShadow(update: ShadowUpdate): void {
    this.shadows.onShadow(update)
  }

  onPlayer(update: PlayerUpdate): void {
    const { players, deletions, scope } = this
    const { event, link, kind, undone } = update
    if (!isStandInPlayer(update)) return
    if (event === 'found') {
      const key = players.keyOfFound(update)
      this.refusals.restore(key)
      scope.notices.clear(`undone:${key}`)
      deletions.undoneDeletion(key, link)
      players.found(key, link)
    } else if (event === 'gone') players.left(update)
    else if (event === 'removed') {
      const key = players.left(update)
      const standIn = this.choice.standIns.get(key)
      if (standIn && !undone && deletions.begin(standIn, players.linkOf(key))) return
      this.refusals.decline(key)
      if (standIn && undone)
        scope.notices.warn(`undone:${key}`, standIn.devices[0]!, (where) =>
          playerUndoneMessage(where, kind === 'effect'),
        )
      const what = kind === 'effect' ? "the Vantoro Player's effect" : 'the Vantoro Player'
      scope.ctx.log.info(`${what} on a track was deleted by the person`, { key })
    }
    scope.loop.schedule(0)
  }

  paired(): void {
    const { welcome } = this.scope.ctx.bridge
    this.forgetFailures()
    if (!welcome || welcome === this.workedWith) return
    const listed: unknown[] = Array.isArray(welcome.shadows) ? welcome.shadows : []
    this.shadows.adopt(listed.filter((id) => typeof id === 'string'))
    this.players.adopt(welcome.player?.players ?? [])
  }

  /** Everything is sent to Live again, also where it refused. */
  forgetFailures(): void {
    this.shadows.forgetSent()
    this.players.forgetFailures()
  }

  retryDeclined(): void {
    this.refusals.retryDeclined()
  }

  reset(): void {
    // What still holds isn't told again whenever a Set is opened.
    this.scope.notices.reset([...OF_STAND_INS, ...OF_PLUGINS, 'unsupported', 'soundless'])
    this.choice = emptyChoice()
    this.workedWith = null
    this.shadows.adopt([])
    this.shadows.forgetSent()
    this.limited.keepOnly(this.choice.standIns)
    for (const part of [this.refusals, this.nobody, this.soundless, this.players, this.deletions]) {
      part.reset()
    }
  }

  private get on(): boolean {
    const { bridge } = this.scope.ctx
    return this.scope.switches.hear && bridge.connected && liveShadowReady(bridge.welcome)
  }
}
