// Finds out for every plug-in state of the session whether it plays here as on its author's computer,
// and is the gate before a state is loaded into Live or rendered here. Ids are those of devices, or of
// plug-ins inside racks.
import { join } from 'node:path'
import { messageOf } from '@vantoro/core'
import type { Cancel, ContentWords, FileRef } from '@vantoro/core'
import { onPluginPresence } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import { PassLoop } from '../../peersound/index.ts'
import { RenderProgram, conclusive } from '../../render/index.ts'
import type { ContentResult, ContentStatus, FoundPlugin } from '../../render/index.ts'
import { ForeignSandbox } from '../sandbox/index.ts'
import { vendorBook } from '../vendors/index.ts'
import { CheckCache } from './check-cache.ts'
import type { FileCheck } from './checker.ts'
import { diagnose, explain } from './diagnosis.ts'
import type { ContentDiagnosis, ContentExplanation } from './diagnosis.ts'
import { Entries } from './entries.ts'
import type { ContentEntry } from './entries.ts'
import { Evaluation } from './evaluation.ts'
import { allows, checksStates, entersLive, provisional, rendersHere } from './gate.ts'
import { letGoOfAll } from './holds.ts'
import { DEFAULTS } from './options.ts'
import type {
  ContentScope,
  ContentSharesPort,
  PluginContentHooks,
  PluginContentOptions,
  PluginContentParts,
} from './options.ts'
import { unitOf } from './units.ts'
import { contentView } from './view.ts'
import type { ContentView } from './view.ts'

const MOST_OWN_LINES = 20_000

/** A conclusive check, outside the sandbox, of a state that this computer made. */
export interface OwnCheck {
  sha: string
  sound: string
  state: FileRef
  name: string
  found: FoundPlugin
  stamp: string
  content: ContentResult
}

export class PluginContent {
  readonly enabled: boolean
  readonly sandbox: ForeignSandbox | undefined
  /** The share store, which the sandbox lets every state read. */
  readonly store: string

  private readonly scope: ContentScope
  private readonly program: RenderProgram
  private readonly cache: CheckCache
  private readonly evaluation: Evaluation

  constructor(
    ctx: SyncContext,
    parts: PluginContentParts,
    hooks: PluginContentHooks,
    options: PluginContentOptions = {},
  ) {
    const { computer, clock, log } = ctx
    const { dir, plugins } = parts
    const program = (this.program = new RenderProgram(computer))
    const toolWith = (word: 'content' | 'sandbox') => () =>
      program.toolWith(program.renderTool(), word)
    const {
      enabled = true,
      store = join(dir, 'shared'),
      tool = toolWith('content'),
      run = program.runContent.bind(program),
      allowed,
    } = options
    const vendors = options.vendors === null ? undefined : (options.vendors ?? vendorBook(computer))
    const sandboxTool = options.tool
      ? { tool }
      : { tool: toolWith('sandbox'), whyNoTool: () => program.noToolWhy('sandbox') }
    const sandbox =
      (options.sandbox ??
        new ForeignSandbox({ computer, dir, log, run, vendors, store, allowed, ...sandboxTool })) ||
      undefined
    this.enabled = enabled
    this.store = store
    this.sandbox = sandbox

    const inUse = () => new Set(entries.all().map(({ result }) => result))
    const cache = (this.cache = new CheckCache(
      join(dir, 'render', 'content', 'checks.json'),
      computer,
      inUse,
    ))
    const entries: Entries = new Entries({ ctx, plugins, sandbox, cache })
    const settings = { ...DEFAULTS, ...options }
    const loop = new PassLoop({
      clock,
      delayMs: settings.evalMs,
      pass: async () => {
        if (!options.tool) await program.learnCaps()
        await this.evaluation.pass()
      },
      failed: (error) =>
        log.warn("looking after the plug-ins' content failed", { error: messageOf(error) }),
    })
    this.scope = { ...parts, ctx, hooks, settings, loop, entries, tool, run, sandbox, vendors }
    this.evaluation = new Evaluation(this.scope, cache, options.watch)
    plugins.setGate((id, sha) => entersLive(this.scope, id, sha))
  }

  /** Starts the checks, until the returned function is called. */
  attach(): Cancel {
    const { ctx, loop, settings } = this.scope
    const { client, bridge, clock } = ctx
    if (!this.enabled) {
      letGoOfAll(ctx)
      return bridge.on('connected', () => letGoOfAll(ctx))
    }
    loop.start()
    this.cache.load()
    const [soon, now] = [() => loop.schedule(), () => loop.schedule(0)]
    const subscriptions = [
      client.on('change', soon),
      onPluginPresence(ctx, soon),
      bridge.on('changes', soon),
      bridge.on('connected', () => this.paired()),
      bridge.on('disconnected', now),
      clock.every(settings.beatMs, () => void loop.evaluate(), true),
      this.sandbox?.onKey(now),
    ]
    this.paired()
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe?.()
      loop.stop()
      this.evaluation.stop()
      void this.cache.flush()
      void this.program.stop()
    }
  }

  paired(): void {
    this.evaluation.holds.paired()
    this.scope.loop.schedule(0)
  }

  /** Live was started again. */
  reset(): void {
    this.evaluation.reset()
    this.scope.loop.schedule(0)
  }

  /** The session ends: Live lets go of what it holds off, and nothing is held from here on. */
  async release(): Promise<void> {
    if (this.enabled) await Promise.all([this.evaluation.holds.release(), this.cache.flush()])
  }

  // ---- the gate ----

  /** States are checked on this computer before they enter Live. */
  get checks(): boolean {
    return checksStates(this.scope)
  }

  /** The same once the session is in Live. */
  get willCheck(): boolean {
    return this.enabled && this.scope.tool() !== undefined
  }

  allows(id: string, sha: string): boolean {
    return allows(this.scope, id, sha)
  }

  provisional(id: string): boolean {
    const entry = this.entry(id)
    return !!entry && provisional(this.scope, entry)
  }

  rendersHere(id: string): boolean {
    const entry = this.entry(id)
    return !entry || rendersHere(this.scope, entry)
  }

  /** Once its check has ended. */
  rendersSoon(id: string): boolean {
    const entry = this.entry(id)
    return entry?.status === 'checking' && !entry.lacking && !this.rendersHere(id)
  }

  /** It is in Live, and lacks something. */
  lacks(id: string): boolean {
    const entry = this.entry(id)
    return !!entry?.lacking && this.scope.entries.inLive(entry.unit)
  }

  statusOf(id: string): ContentStatus | undefined {
    return this.entry(id)?.status
  }

  isChecked(id: string): boolean {
    return this.entry(id) !== undefined
  }

  // ---- in Live ----

  keptOut(id: string): boolean {
    return this.evaluation.keptOut.keptOut(id)
  }

  /** A planned command has just made the device in Live. */
  madeByApp(id: string): void {
    this.evaluation.keptOut.madeByApp(id)
  }

  heldInside(rackId: string): ReadonlyMap<string, boolean> | null | undefined {
    return this.evaluation.holds.heldInside(rackId)
  }

  /** The racks whose contents differ from the session's on purpose. */
  apartRacks(): ReadonlySet<string> {
    return this.evaluation.holds.apartRacks()
  }

  // ---- for the person ----

  /** Of every unit, unless some are named. Answers how many. */
  checkAgain(ids?: readonly string[]): number {
    const { entries, catalog, vendors, loop } = this.scope
    const again = entries.all().filter(({ id }) => ids?.includes(id) ?? true)
    for (const entry of again) entry.force = true
    catalog().retryMissing()
    void vendors?.refresh()
    loop.schedule(0)
    return again.length
  }

  setAllowed(folders: readonly string[]): void {
    if (this.sandbox?.setAllowed(folders)) this.scope.loop.schedule(0)
  }

  words(): ContentWords | undefined {
    return this.evaluation.words
  }

  view(): ContentView {
    return contentView(this.scope)
  }

  explain(): ContentExplanation[] {
    return this.scope.entries.all().map((entry) => explain(this.scope, entry))
  }

  diagnose(id: string): ContentDiagnosis | undefined {
    const entry = this.entry(id)
    return entry && diagnose(this.scope, entry, this.evaluation.queue.describe(entry))
  }

  // ---- for renders, shared samples and lending ----

  setShares(shares: ContentSharesPort): void {
    this.scope.shares = shares
  }

  setMoreLines(moreLines: (id: string, sha: string) => readonly string[]): void {
    this.scope.moreLines = moreLines
  }

  /** The unit holds this state, and this computer made it: it needs no sandbox. */
  ownDoing(id: string, sha: string): boolean {
    const unit = unitOf(this.scope.ctx.client.doc, id)
    return unit?.state.sha256 === sha && this.scope.entries.ownDoing(unit)
  }

  /** Lets a sandboxed render read the files that this computer's own state reads. */
  ownLines(id: string, sha: string): string[] | undefined {
    const entry = this.entry(id)
    const content = entry?.sha === sha ? this.ownContent(entry) : undefined
    if (!content) return undefined
    const libs = content.libs.filter(({ root }) => !this.sandbox?.isShared(root))
    const files = libs.flatMap(({ entries }) => entries)
    return files.slice(0, MOST_OWN_LINES).map(({ path }) => `file ${path}`)
  }

  ownCheck(id: string): OwnCheck | undefined {
    const entry = this.entry(id)
    const content = this.ownContent(entry)
    if (!entry?.found || !content || !conclusive(content)) return undefined
    const { sha, sound, unit, found, stamp } = entry
    return { sha, sound, state: unit.state, name: unit.name, found, stamp, content }
  }

  /** Checks a state file of this computer's own making with the unit's plug-in. */
  checkFile(id: string, statePath: string): Promise<FileCheck> {
    return this.evaluation.checker.checkFile(this.entry(id), statePath)
  }

  /** The state that is about to enter the document was checked already. */
  adopt(id: string, sha: string, content: ContentResult): void {
    this.evaluation.adopt(id, sha, content)
    this.scope.loop.schedule(0)
  }

  private entry(id: string): ContentEntry | undefined {
    return this.scope.entries.get(id)
  }

  private ownContent(entry: ContentEntry | undefined): ContentResult | undefined {
    const result = entry?.current
    return entry && !result?.policy && this.scope.entries.ownDoing(entry.unit)
      ? result?.content
      : undefined
  }
}
