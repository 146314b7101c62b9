// Makes, outside Live, the sounds that the plug-in renders leave alone: effects over a sound that somebody
// recorded, and instruments whose notes pass a rack or MIDI effects that only Live can follow.
import { join } from 'node:path'
import { messageOf } from '@vantoro/core'
import type { Cancel } from '@vantoro/core'
import { innerPlugins, onPluginPresence } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import type { LiveChanges } from '../../live/index.ts'
import { innerHere, pluginRenderable, stepOf, unitTrackOf } from '../../render/index.ts'
import type { ChainPlugin, OkLiveChain } from '../../render/index.ts'
import { tidyOutputs } from '../base/old-files.ts'
import { OnceNotices } from '../base/once-notices.ts'
import { hasOwnVersion } from '../base/own-versions.ts'
import { PublishedWords } from '../base/render-words.ts'
import { PassLoop } from '../passes/pass-loop.ts'
import { capturedNames } from '../sound/captured-files.ts'
import { isWaiting, neededUnits, stepsAt } from '../sound/clip-captures.ts'
import { passagesOf, storedPassages } from '../sound/passages.ts'
import { EffectJobs, grouped } from './effect-jobs.ts'
import type { EffectWork, NoteWork } from './effect-jobs.ts'
import { ExactEffects } from './exact-effects.ts'
import { NoteWorks, notesWay } from './note-works.ts'
import { PassageRenders } from './passage-renders.ts'
import type { PassageWork } from './passage-renders.ts'
import { EffectScope, RACK_LOOK_MS } from './scope.ts'
import type { EffectRendersDeps } from './scope.ts'

const BEAT_MS = 60_000

export interface EffectRendersOptions {
  evalMs?: number
  /** The first wait after a failed render. */
  retryMs?: number
  /** How long a clip's recorded passages must stay the same before they are used. */
  settleMs?: number
}

/** What one pass found. */
interface Plan {
  can: string[]
  soon: string[]
  whole: EffectWork[]
  passages: PassageWork[]
  /** By instrument; undefined for one that this computer can't make. */
  notes: Map<string, NoteWork[] | undefined>
}

export class EffectRenders {
  private readonly scope: EffectScope
  private readonly published: PublishedWords
  private readonly exact: ExactEffects
  private readonly jobs: EffectJobs
  private readonly passages: PassageRenders
  private readonly noteWorks: NoteWorks
  /** By a rack's id in Live: the routes of its plug-ins. */
  private readonly routes = new Map<string, string>()

  /** `dir` is the cache folder. */
  constructor(
    ctx: SyncContext,
    dir: string,
    deps: EffectRendersDeps,
    hooks: { advertise(): void },
    { evalMs = 500, retryMs = 30_000, settleMs = 500 }: EffectRendersOptions = {},
  ) {
    const loop = new PassLoop({
      clock: ctx.clock,
      delayMs: evalMs,
      pass: () => this.pass(),
      failed: (error) => {
        ctx.log.warn("making a plug-in effect's sound for the others failed", {
          error: messageOf(error),
        })
        this.scope.event(`a look failed: ${String(error)}`)
      },
    })
    const notices = new OnceNotices(ctx)
    const where = (id: string): string => notices.where(id)
    const scope = (this.scope = new EffectScope({
      ctx,
      deps,
      loop,
      retryMs,
      where,
      dir: join(dir, 'render', 'effects'),
    }))
    this.published = new PublishedWords(() => hooks.advertise())
    this.exact = new ExactEffects(scope)
    this.jobs = new EffectJobs(scope)
    this.passages = new PassageRenders(scope, this.jobs, settleMs)
    this.noteWorks = new NoteWorks(scope, this.exact)
  }

  attach(): Cancel {
    const { loop, ctx, dir } = this.scope
    if (!ctx.computer.folders.folderKnownOut(dir))
      tidyOutputs(dir, ctx.clock.now(), capturedNames(ctx.client.doc))
    loop.start()
    const subscriptions = [
      ctx.client.on('change', () => loop.schedule()),
      onPluginPresence(ctx, () => loop.schedule()),
      ctx.bridge.on('connected', () => loop.schedule(0)),
      // By then a sound may have been lost.
      ctx.clock.every(BEAT_MS, () => void loop.evaluate(), true),
      ctx.bridge.on('changes', (changes) => this.routesMoved(changes) && loop.schedule()),
    ]
    loop.schedule(0)
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe()
      loop.stop()
    }
  }

  /** Live was paired with the document. */
  paired(): void {
    this.scope.loop.schedule()
  }

  /** The needed units that this computer renders. */
  words(): readonly string[] {
    return this.published.current?.can ?? []
  }

  /** Those that it will render once their content is checked. */
  soon(): readonly string[] {
    return this.published.current?.soon ?? []
  }

  makesFromNotes(deviceId: string): boolean {
    const { ctx, deps, model } = this.scope
    const chain = this.isMaker() ? this.chainOf(deviceId) : undefined
    const unit = chain?.units.find((one) => one.deviceId === deviceId)
    if (!chain || !unit) return false
    if (unit.inner) {
      const hasWay = notesWay(ctx, chain.trackId, unit) !== undefined
      return hasWay && deps.rendersHere(deviceId) && !model.songTimeOf(ctx.client.doc).tempoMap
    }
    const isHeard = unit === chain.units[chain.first] && this.noteWorks.isHeard(chain)
    return isHeard && (deps.rendersHere(deviceId) || deps.rendersSoon(deviceId))
  }

  private isMaker(): boolean {
    const {
      loop,
      deps,
      ctx: { status, client },
    } = this.scope
    const isEditor = client.role !== 'viewer' && Boolean(client.clientId)
    return (
      loop.started &&
      status.ready &&
      isEditor &&
      deps.rendering() &&
      Boolean(deps.files && deps.tool())
    )
  }

  private chainOf(deviceId: string): OkLiveChain | undefined {
    const { ctx, model } = this.scope
    const trackId = unitTrackOf(ctx.client.doc, deviceId)
    if (trackId === undefined || hasOwnVersion(ctx, trackId)) return undefined
    const { chain } = model.liveRendersOf(ctx.client.doc, trackId)
    return chain.kind === 'ok' ? chain : undefined
  }

  private routesMoved({ upserts, deletes }: LiveChanges): boolean {
    for (const id of deletes) this.routes.delete(id)
    let moved = false
    for (const node of upserts) {
      if (!('_np' in node.props)) continue
      const text = innerPlugins(node)
        .map(({ path, route = '' }) => `${path}=${route}`)
        .join(';')
      moved ||= this.routes.get(node.id) !== text
      this.routes.set(node.id, text)
    }
    return moved
  }

  private async pass(): Promise<void> {
    const { loop, ctx } = this.scope
    const plan: Plan = { can: [], soon: [], whole: [], passages: [], notes: new Map() }
    const needed = neededUnits(ctx)
    if (needed.size > 0 && this.isMaker())
      for (const deviceId of needed) await this.plan(deviceId, plan)
    if (!loop.started) return
    this.scope.passed()
    this.published.publish({ can: plan.can, soon: plan.soon })
    const jobKey = ({ deviceId, used, exact }: EffectWork): string =>
      [deviceId, used.map((plugin) => plugin.deviceId), Boolean(exact)].join('|')
    for (const group of grouped(plan.whole, jobKey)) if (loop.started) await this.jobs.make(group)
    for (const work of plan.passages) await this.passages.makePassages(work)
    const notes = [...plan.notes.values()].flatMap((works) => works ?? [])
    for (const group of grouped(notes, ({ deviceId }) => deviceId)) await this.jobs.makeNotes(group)
  }

  private async plan(deviceId: string, plan: Plan): Promise<void> {
    const { doc } = this.scope.ctx.client
    const chain = this.chainOf(deviceId)
    if (!chain || doc.get(chain.trackId)?.props.frozen === true) return
    const m = chain.units.findIndex((unit) => unit.deviceId === deviceId)
    const unit = chain.units[m]
    if (!unit) return
    const inRack = unit.inner !== undefined && unit.kind === 'instrument'
    if (inRack || (m >= chain.first && this.noteWorks.isHeard(chain))) {
      const at = inRack ? m : chain.first
      const instrument = chain.units[at]!.deviceId
      if (!plan.notes.has(instrument))
        plan.notes.set(instrument, await this.notesFor(chain, at, plan))
      if (at === m && plan.notes.get(instrument)) plan.can.push(deviceId)
      if (at === m) return
    }
    if (m < chain.first) return
    const run = await this.runUpTo(chain, m, plan)
    if (run.length === 0 || this.scope.leavesToBackup(deviceId)) return
    // What is rendered from notes is listed elsewhere. A groove, though, is only in what Live has recorded.
    if (!pluginRenderable(chain, m, doc)) plan.can.push(deviceId)
    if (this.scope.isCurrent(chain)) await this.planEffects(chain, m, run, plan)
  }

  /** Undefined when this computer can't make the instrument's sound. */
  private async notesFor(
    chain: OkLiveChain,
    m: number,
    { soon }: Plan,
  ): Promise<NoteWork[] | undefined> {
    const { scope, noteWorks } = this
    const unit = chain.units[m]!
    const { deviceId } = unit
    const plugin = scope.pluginOf(deviceId)
    if (!plugin || scope.model.unitOff(scope.ctx.client.doc, deviceId)) return undefined
    if (scope.leavesToBackup(deviceId)) return undefined
    const way = notesWay(scope.ctx, chain.trackId, unit)
    if (unit.inner && !way) {
      const here = innerHere(scope.ctx, deviceId)?.plugin
      if (here && !here.missing) scope.loop.schedule(RACK_LOOK_MS)
      return undefined
    }
    const when = await scope.renders(plugin)
    if (when === 'soon') soon.push(deviceId)
    if (when !== 'now') return undefined
    if (!scope.isCurrent(chain) || !scope.fetches.hasAll([plugin.state])) return []
    return way ? noteWorks.insideRack(chain, plugin, way) : noteWorks.notesInFor(chain, plugin)
  }

  /** The effects in a row up to unit `m` that can be rendered here, or are switched off. */
  private async runUpTo(chain: OkLiveChain, m: number, { soon }: Plan): Promise<ChainPlugin[]> {
    const { scope } = this
    const run: ChainPlugin[] = []
    for (let i = m; i >= (chain.audio ? 0 : chain.first + 1); i--) {
      const plugin = scope.pluginOf(chain.units[i]!.deviceId)
      if (!plugin) break
      const isSkipped = i < m && scope.model.unitOff(scope.ctx.client.doc, plugin.deviceId)
      const when = isSkipped ? 'now' : await scope.renders(plugin)
      if (when === 'soon' && i === m) soon.push(plugin.deviceId)
      if (when !== 'now') break
      run.unshift(plugin)
    }
    return run
  }

  private async planEffects(
    chain: OkLiveChain,
    m: number,
    run: ChainPlugin[],
    plan: Plan,
  ): Promise<void> {
    const { scope } = this
    const { model, ctx, fetches } = scope
    const { trackId, units } = chain
    const { deviceId } = units[m]!
    const { tempo } = model.liveRendersOf(ctx.client.doc, trackId).timing
    for (const { one, step } of stepsAt(scope, trackId, deviceId).filter(isWaiting)) {
      const isLong = passagesOf(one.clip, one.playback).length > 0
      // The nearest sound before the unit that somebody has recorded or made.
      for (let count = 1; count <= run.length; count++) {
        const before = stepOf(one, units[m - count]?.deviceId ?? trackId)
        const source = before?.current
        const stored = before && !source && isLong ? storedPassages(one, before) : undefined
        if (!source && !stored?.size) continue
        // Before the files, which a backup mostly needn't fetch.
        const isDue = stored
          ? this.passages.due({ one, step }, stored).size > 0
          : scope.mayTry(deviceId, step.sig)
        if (!isDue) break
        const dry = stored && new Map([...stored].filter(([, ref]) => fetches.hasAll([ref])))
        const toMake = dry && this.passages.toMake({ one, step }, dry)
        const used = run
          .slice(-count)
          .filter((plugin) => !model.unitOff(ctx.client.doc, plugin.deviceId))
        const files = [...used.map(({ state }) => state), ...(source ? [source] : [])]
        const isReady = used.length > 0 && toMake?.size !== 0 && fetches.hasAll(files)
        const found = isReady && (await this.exact.exactFor(chain, one, used, step.sig))
        if (!found) break
        const work = { trackId, deviceId, used, one, sig: step.sig, tempo, exact: found.exact }
        if (source) plan.whole.push({ ...work, source })
        else if (dry && toMake) plan.passages.push({ ...work, dry, toMake })
        break
      }
    }
  }
}
