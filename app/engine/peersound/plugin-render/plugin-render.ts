// Gets the sound of a plug-in to the peers who lack it. Every peer runs the same pass over the same
// document and presences: it says what it can render and what it needs, has its Live play what the
// others made, and renders the steps that fall to it.
import { join } from 'node:path'
import { SONG_ID, messageOf } from '@vantoro/core'
import type { Cancel, RenderWords } from '@vantoro/core'
import { onPluginPresence } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import { PluginCatalog, chainOf, defaultPluginDirs, renderTool } from '../../render/index.ts'
import type { RenderChain, WarmSettings } from '../../render/index.ts'
import { FileFetches } from '../base/file-fetches.ts'
import { LostFiles } from '../base/lost-files.ts'
import { OnceNotices } from '../base/once-notices.ts'
import type * as Ports from '../base/ports.ts'
import { PublishedWords } from '../base/render-words.ts'
import { PassLoop } from '../passes/pass-loop.ts'
import { hasLocalPlay } from '../scores/score-text.ts'
import { explain, explainLimited } from './diagnosis.ts'
import type { ChainExplanation, LimitedExplanation } from './diagnosis.ts'
import { dryPlaces, limitedNeeds, notePlayers } from './hearing/capture-wishes.ts'
import { Hearing } from './hearing/hearing.ts'
import { LiveList } from './live-list/live-list.ts'
import { RenderMaker } from './making/render-maker.ts'
import { ModuleFinder } from './module-finder.ts'
import { TIMINGS } from './options.ts'
import type { PluginRenderOptions, RenderSwitches } from './options.ts'
import { PluginsHere } from './plugins-here.ts'
import { RenderTool } from './render-tool.ts'
import { Roles } from './roles.ts'
import { deviceIds } from './scope.ts'
import type { Neighbours, OkChain, RenderScope } from './scope.ts'

const PROVIDE_MS = 60_000

export interface PluginRenderDeps extends Pick<
  RenderScope,
  'files' | 'samples' | 'model' | 'presets'
> {
  /** The cache folder. */
  dir: string
}

export class PluginRender {
  readonly catalog: PluginCatalog
  readonly lost: LostFiles
  private readonly scope: RenderScope
  private readonly switches: RenderSwitches
  private readonly neighbours: Neighbours = {}
  private readonly loop: PassLoop
  private readonly published: PublishedWords
  private readonly modules: ModuleFinder
  private readonly roles: Roles
  private readonly list: LiveList
  private readonly maker: RenderMaker
  private readonly hearing: Hearing

  constructor(
    ctx: SyncContext,
    deps: PluginRenderDeps,
    hooks: Ports.PluginRenderHooks,
    options: PluginRenderOptions = {},
  ) {
    const { computer, clock, log } = ctx
    const { hear = true, render = true, player = true, addToLive = true } = options
    const { tool = () => renderTool(computer), folders = () => [] } = options
    const timings = { ...TIMINGS, ...options }
    this.switches = { hear, render, player, addToLive }
    this.loop = new PassLoop({
      clock,
      delayMs: timings.evalMs,
      pass: () => this.pass(),
      failed: (error) =>
        log.warn("looking after the plug-ins' renders failed", { error: messageOf(error) }),
    })
    this.lost = new LostFiles(deps.samples)
    const renderer = new RenderTool(computer, tool)
    const scope = (this.scope = {
      ...deps,
      ctx,
      dir: join(deps.dir, 'render'),
      timings,
      tool: renderer.path,
      renderer,
      switches: this.switches,
      neighbours: this.neighbours,
      loop: this.loop,
      lost: this.lost,
      fetches: new FileFetches({ ...deps, ctx, loop: this.loop }),
      notices: new OnceNotices(ctx),
      here: new PluginsHere(ctx, () => this.neighbours.content),
    })
    this.published = new PublishedWords(() => hooks.advertise())
    this.catalog =
      options.catalog ??
      new PluginCatalog({
        computer,
        exe: tool,
        file: join(scope.dir, 'catalog.json'),
        dirs: () => defaultPluginDirs(folders(), computer),
      })
    const modules = (this.modules = new ModuleFinder(scope, this.catalog))
    const roles = (this.roles = new Roles(scope, modules))
    const list = (this.list = new LiveList(scope, options, () => hooks.livePluginsAdded()))
    this.maker = new RenderMaker(scope, roles, modules, options)
    this.hearing = new Hearing(scope, { roles, modules, list, hooks })
  }

  /** Starts it; the returned function stops it for good. */
  attach(): Cancel {
    const { loop, hearing, maker } = this
    const { client, bridge, clock } = this.scope.ctx
    loop.start()
    const subscriptions = [
      client.on('change', () => this.touched()),
      onPluginPresence(this.scope.ctx, () => this.touched()),
      client.on('synced', () => void maker.provideMissing()),
      // Whoever arms a track wants to hear the effect stop at once.
      bridge.on('changes', ({ upserts }) =>
        loop.schedule(upserts.some(({ props }) => hasLocalPlay(props)) ? 0 : undefined),
      ),
      bridge.on('shadow', (update) => hearing.onShadow(update)),
      bridge.on('player', (update) => hearing.onPlayer(update)),
      bridge.on('connected', () => this.paired()),
      bridge.on('disconnected', () => loop.schedule(0)),
      clock.every(PROVIDE_MS, () => void maker.provideMissing(), true),
      clock.every(this.scope.timings.beatMs, () => void loop.evaluate(), true),
    ]
    this.paired()
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe()
      void this.stop()
    }
  }

  /** Resolves when none of its render programs runs any more. */
  async stop(): Promise<void> {
    this.loop.stop()
    this.list.stop()
    await Promise.all([this.maker.stop(), this.scope.renderer.stop(), this.catalog.stop()])
  }

  /** Live was paired with the document. */
  paired(): void {
    this.hearing.paired()
    void this.list.tidyLive()
    this.loop.schedule(0)
  }

  /** Live was reloaded. */
  reset(): void {
    this.hearing.reset()
    this.maker.reset()
  }

  touched(): void {
    this.loop.schedule()
  }

  words(): RenderWords | undefined {
    return this.published.current
  }

  /** For diagnostics: how each render chain is heard and rendered. */
  explain(): ChainExplanation[] {
    const { scope, roles, modules, hearing } = this
    return this.chains()
      .filter((chain) => chain.kind === 'ok')
      .map((chain) => explain(scope, { roles, modules, hearing }, chain))
  }

  /** For diagnostics: what stands in for the plug-ins whose input only Live can make. */
  explainLimited(): LimitedExplanation[] {
    return explainLimited(this.scope.ctx.client.doc, this.hearing)
  }

  // ---- the person's settings ----

  setHear(on: boolean): void {
    if (this.flip('hear', on) && on) this.hearing.retryDeclined()
  }

  setRender(on: boolean): void {
    if (!this.flip('render', on)) return
    if (on) this.catalog.retryMissing()
    this.maker.switched(on)
  }

  setPlayer(on: boolean): void {
    if (this.flip('player', on)) this.hearing.forgetFailures()
  }

  setAddToLive(on: boolean): void {
    if (this.flip('addToLive', on)) this.list.forgetOutcomes()
  }

  setWarm(settings: WarmSettings): void {
    this.maker.setWarm(settings)
  }

  // ---- the other workers ----

  setLimitedAudio(limitedAudio: Ports.LimitedAudio): void {
    this.neighbours.limitedAudio = limitedAudio
    this.loop.schedule(0)
  }

  setContent(content: Ports.ContentChecker): void {
    this.neighbours.content = content
    this.loop.schedule(0)
  }

  setNotesWritten(notesWritten: Ports.NotesWritten): void {
    this.neighbours.notesWritten = notesWritten
  }

  setSandbox(sandbox: Ports.RenderSandbox): void {
    this.neighbours.sandbox = sandbox
  }

  /** The units after which the peers who have them are to capture the sound. */
  limitedNeeds(): string[] {
    return limitedNeeds(this.scope.ctx.client.doc, this.hearing)
  }

  /** By client id: the computers that can render the step of a chain. */
  makersOf(chain: OkChain, step: number): string[] {
    return this.roles.planOf(chain)[step]?.map(({ id }) => id) ?? []
  }

  /** By SHA-256: the sounds that play here in the place of a lacking plug-in. */
  playedFor(deviceId: string): ReadonlySet<string> {
    const standIn = this.hearing.standIns.find(({ devices }) => devices.includes(deviceId))
    return standIn ? this.hearing.players.playedBy(standIn.key) : new Set()
  }

  dryPlaces(): Ports.DryPlace[] {
    return dryPlaces(this.scope.ctx.client.doc, this.hearing)
  }

  notePlayers(): Ports.NotePlayer[] {
    return notePlayers(this.scope.ctx.client.doc, this.hearing)
  }

  effectDeps(): Ports.EffectDeps {
    const { neighbours } = this
    const provisional = (id: string): boolean => neighbours.content?.provisional(id) === true
    return {
      tool: this.scope.tool,
      lost: this.lost,
      rendering: () => this.switches.render,
      fileFor: (plugin) => this.modules.fileFor(plugin),
      rendersHere: (id) => neighbours.content?.rendersHere(id) !== false && !provisional(id),
      rendersSoon: (id) => neighbours.content?.rendersSoon(id) === true || provisional(id),
      runJob: this.maker.runner.runJob,
    }
  }

  /** True when the switch changed. */
  private flip(name: keyof RenderSwitches, on: boolean): boolean {
    if (this.switches[name] === on) return false
    this.switches[name] = on
    this.loop.schedule(0)
    return true
  }

  private chains(): RenderChain[] {
    const { doc } = this.scope.ctx.client
    return doc.children(SONG_ID, 'track').map(({ id }) => chainOf(doc, id))
  }

  private async pass(): Promise<void> {
    const { roles, maker, hearing, published } = this
    const { client, status } = this.scope.ctx
    const goesOn = (): boolean => this.loop.started && status.ready
    if (goesOn()) await hearing.settle()
    if (!goesOn()) return published.publish({})

    const all = this.chains()
    const chains = all.filter((chain) => chain.kind === 'ok')
    roles.update(chains, (id) => maker.isFailing(id))
    maker.prepare(chains)
    const need = hearing.choose(chains)
    published.publish({ need, can: roles.can, soon: roles.soon })
    hearing.tellUnheard(all)
    const isAskedFor = ({ plugins }: OkChain): boolean => {
      const ids = deviceIds(plugins)
      const renders = ids.some((id) => roles.can.has(id))
      return ids.some((id) => need.has(id) || (renders && roles.neededByOthers(id)))
    }
    const tracks = chains.filter(isAskedFor).map(({ trackId }) => trackId)
    if (!(await this.scope.model.prepare('rendersOf', client, tracks)) || !goesOn()) return
    await hearing.carryOut(goesOn)
    if (goesOn()) maker.lead(chains, need)
  }
}
