// Runs the render program on one state, another peer's only inside the sandbox, and keeps the result.
import { existsSync } from 'node:fs'
import { messageOf } from '@vantoro/core'
import { mayPass } from '../../capture/index.ts'
import { staysHeld } from '../../live/index.ts'
import { conclusive, contentOf } from '../../render/index.ts'
import type {
  ContentArgs,
  ContentManifest,
  ContentResult,
  ContentRunResult,
  FoundPlugin,
} from '../../render/index.ts'
import { BaseUnknown } from '../sandbox/index.ts'
import type { BaseManifest, ForeignSandbox } from '../sandbox/index.ts'
import { lightKey, moduleKey, resultKey } from './check-cache.ts'
import type { CheckCache, CheckResult } from './check-cache.ts'
import type { ContentEntry } from './entries.ts'
import type { ContentScope } from './options.ts'
import type { Summaries } from './summaries.ts'
import { soundOf } from './units.ts'
import type { ContentUnit } from './units.ts'

const QUICK_SETTLE = 1
/** Beyond the time that the program is allowed. */
const GRACE_S = 60
const CHECK_FAILED = 'the check failed'

export type FileCheck = { content: ContentResult; why?: never } | { content?: never; why: string }

/** What is checked, as it was when the check began: passes go on meanwhile, and may change the entry. */
export interface Subject {
  entry: ContentEntry
  unit: ContentUnit
  found: FoundPlugin
  stamp: string
}

interface Job extends Subject {
  exe: string
  forced: boolean
}

type Outcome = Omit<CheckResult, 'sound' | 'stamp' | 'at'>

const sandboxFailure = ({ name }: ContentUnit, why: string, noProgram?: true): Outcome => ({
  why: `Vantoro couldn't check another computer's sound of ${name} in its sandbox (${why}), so it isn't given to ${name} in your Live; it is tried again in a while`,
  sandboxFailed: true,
  noProgram,
})

function whyNotSandboxed({ manifest, error }: ContentRunResult): string {
  if (!manifest) return error || CHECK_FAILED
  if (manifest.sandbox === 'failed') return manifest.error || "the sandbox couldn't be kept"
  return "this render program can't check in a sandbox (an older one): update Vantoro"
}

function unseen({ loaded, stateTaken, settled, dllsMissing, error, cut }: ContentResult): string {
  const reasons = [
    !loaded && "the plug-in didn't load",
    !stateTaken && "it didn't take the state",
    !settled && 'it was still loading when the check ended',
    dllsMissing.length > 0 && 'files it needs are missing',
    error && `the program said: ${error}`,
    cut && "it couldn't follow all the plug-in did",
  ]
  return reasons.filter(Boolean).join('; ') || '?'
}

export class Checker {
  private readonly scope: ContentScope
  private readonly cache: CheckCache
  private readonly summaries: Summaries
  /** What each plug-in version reads without a state, for own states; undefined when that run failed. */
  private readonly bases = new Map<string, ContentManifest | undefined>()

  constructor(scope: ContentScope, cache: CheckCache, summaries: Summaries) {
    this.scope = scope
    this.cache = cache
    this.summaries = summaries
  }

  /** Undefined when the session's state of it can't be had. */
  async fetchState(entry: ContentEntry): Promise<string | undefined> {
    const { files, loop } = this.scope
    const { unit, found, stamp } = entry
    try {
      return await files?.fetch(unit.state)
    } catch (error) {
      const why = `the session's state of it could not be fetched (${messageOf(error)})`
      if (loop.started && found) this.keep({ entry, unit, found, stamp }, { why })
      return undefined
    }
  }

  /** False when the check couldn't begin. */
  async check(entry: ContentEntry, state: string): Promise<boolean> {
    const { tool, entries, sandbox, loop } = this.scope
    const { unit, found, stamp, force: forced } = entry
    const exe = tool()
    entry.force = false
    if (exe === undefined || !found) return false
    const job: Job = { entry, unit, found, stamp, exe, forced }
    const outcome =
      sandbox && entries.isForeign(unit)
        ? await this.runForeign(job, state, sandbox)
        : await this.runOwn(job, state)
    // A run that the stop ended says nothing about the state.
    if (!loop.started) return true
    // The author's copy of a state goes once it is uploaded. The next try fetches it.
    if (!outcome.content?.stateTaken && !existsSync(state)) {
      entry.force ||= forced
      return true
    }
    this.keep(job, outcome)
    if (outcome.content) await this.summarize(job, outcome.content)
    return !outcome.noProgram
  }

  /** Of a state file that this computer made, so never in the sandbox. */
  async checkFile(entry: ContentEntry | undefined, state: string): Promise<FileCheck> {
    const exe = this.scope.tool()
    if (!entry?.found || exe === undefined)
      return { why: "the plug-in isn't checked on this computer" }
    const { unit, found, stamp } = entry
    const job: Job = { entry, unit, found, stamp, exe, forced: false }
    const { manifest, error } = await this.run(job, { state, notes: true })
    if (!manifest) return { why: error || CHECK_FAILED }
    return { content: this.reduce(manifest, await this.ownBase(job, manifest)) }
  }

  keep({ entry, unit, found, stamp }: Subject, outcome: Outcome): void {
    const { ctx, entries, settings } = this.scope
    const sound = soundOf(unit)
    const result: CheckResult = { sound, stamp, at: ctx.clock.now(), ...outcome }
    if (!result.noProgram && !result.sandboxFailed)
      this.cache.put(resultKey(found, stamp, sound), lightKey(unit.pluginId, stamp), result)
    if (!entries.has(entry) || entry.sound !== sound || entry.stamp !== stamp) return
    entry.result = result
    if (entry.lacking || entry.status === 'checking' || result.sandboxFailed)
      entry.due = ctx.clock.monotonic() + settings.recheckMs
  }

  private async runOwn(job: Job, state: string): Promise<Outcome> {
    const { manifest, error, noProgram } = await this.runNoted(job, { state })
    if (!manifest) return { why: error || CHECK_FAILED, noProgram }
    const content = this.reduce(manifest, await this.ownBase(job, manifest))
    this.logChecked(job, content)
    return { content }
  }

  private async runForeign(job: Job, state: string, sandbox: ForeignSandbox): Promise<Outcome> {
    const { ctx, entries, settings, moreLines, loop } = this.scope
    const { entry, unit, forced } = job
    const plugin = entry.plugin!
    let policy
    try {
      policy = await sandbox.policy([plugin], moreLines?.(unit.id, unit.state.sha256), {
        fresh: forced,
      })
    } catch (error) {
      ctx.log.warn("another computer's state of a plug-in couldn't be checked in the sandbox", {
        device: unit.id,
        plugin: unit.name,
        error: messageOf(error),
      })
      const passes = error instanceof BaseUnknown ? error.noProgram : mayPass(error)
      return sandboxFailure(unit, messageOf(error), passes || undefined)
    }

    const base = sandbox.baseManifest(plugin)
    const quick = base !== null && entries.isLight(entry)
    const run = await this.runNoted(job, {
      state,
      sandbox: policy.file,
      ...(base && { base: false }),
      ...(quick && { settle: Math.min(settings.settle, QUICK_SETTLE) }),
    }).finally(() => policy.done())
    const { manifest } = run
    if (manifest?.sandbox !== 'on') return sandboxFailure(unit, whyNotSandboxed(run), run.noProgram)

    const content = this.reduce(
      manifest,
      base?.manifest ?? (await this.ownBase(job, manifest)),
      base?.has,
    )
    const { cut, refused } = content
    if (cut && refused.length === 0)
      return sandboxFailure(unit, "the check couldn't follow all the plug-in did with it")
    this.logChecked(job, content, { sandbox: quick ? 'quick' : 'on', refused: refused.length })

    // Before the result is kept, so that nobody is asked about a folder that needs no word.
    for (const { folder, by } of refused) {
      if (loop.started && (await sandbox.mark(folder, by))) entry.force = true
    }
    return { content, policy: policy.key, sha: unit.state.sha256 }
  }

  private async ownBase(job: Job, manifest: ContentManifest): Promise<ContentManifest | undefined> {
    if (manifest.baseIncluded) return undefined
    const key = moduleKey(job.found, job.stamp)
    if (job.forced || !this.bases.has(key))
      this.bases.set(key, (await this.runNoted(job, { notes: false })).manifest)
    return this.bases.get(key)
  }

  private async run({ exe, found }: Job, args: Partial<ContentArgs>): Promise<ContentRunResult> {
    const { ctx, run, settings, loop } = this.scope
    // What a virus scanner keeps from the program says nothing about the sound.
    for (const file of [args.state, args.sandbox])
      if (file && (await staysHeld(file, ctx)))
        return { error: 'another program holds its file', noProgram: true }
    if (!loop.started) return { error: CHECK_FAILED }
    const { settle, max, notes } = settings
    const { module, classId } = found
    return run(exe, { module, classId, settle, max, notes, ...args }, (max + GRACE_S) * 1000)
  }

  /** Leaves a record for the diagnosis. */
  private async runNoted(job: Job, args: Partial<ContentArgs>): Promise<ContentRunResult> {
    const { entry, unit } = job
    const at = this.scope.ctx.clock.now()
    const began = (entry.lastRun = args.state
      ? { at, what: 'state', sha: unit.state.sha256 }
      : { at, what: 'base', sha: undefined })
    const run = await this.run(job, args)
    const { argv, code, stderr, ms, error } = run
    Object.assign(began, { argv, code, stderr, ms, error })
    return run
  }

  private reduce(
    manifest: ContentManifest,
    base: ContentManifest | undefined,
    baseHas?: BaseManifest['has'],
  ): ContentResult {
    const { vendors, sandbox, shares } = this.scope
    const content = contentOf(
      manifest,
      base,
      (root) => {
        const name = shares?.nameOf(root)
        return name ? { name } : vendors?.lookup(root)
      },
      baseHas,
      (path) => vendors?.own(path) ?? false,
      (folder) => sandbox?.programsPlace(folder) ?? false,
    )
    return shares?.reroot(content) ?? content
  }

  private logChecked(
    { unit }: Job,
    { libs, windows, dllsMissing, seconds }: ContentResult,
    more = {},
  ): void {
    this.scope.ctx.log.info("checked what a plug-in's sound needs", {
      device: unit.id,
      plugin: unit.name,
      libs: libs.map(({ name, present, files }) => `${name} ${present}/${files}`),
      windows: windows.length,
      dllsMissing,
      seconds,
      ...more,
    })
  }

  private async summarize(job: Job, content: ContentResult): Promise<void> {
    const note = this.whyNoSummary(job, content)
    if (note) job.entry.shareNote = { sha: job.entry.sha, note }
    else await this.summaries.share(job.entry, content)
  }

  private whyNoSummary({ entry, unit }: Job, content: ContentResult): string | undefined {
    const { entries } = this.scope
    if (!entries.isAuthor(entry.unit))
      return "not written here: this computer didn't give the session this state (its author writes it)"
    if (!entries.has(entry) || entry.sound !== soundOf(unit))
      return `not written: the session's state changed while it was checked (it was ${unit.state.sha256.slice(0, 12)})`
    if (content.refused.length > 0)
      return "not written: its sandbox refused files the state wanted (a lent instance's state)"
    if (!conclusive(content))
      return `not written: the check didn't see all of the state (${unseen(content)})`
    return undefined
  }
}
