// Renders the stale clips of one step in one job, and hands each whole sound to the publisher.
import { existsSync } from 'node:fs'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { messageOf } from '@vantoro/core'
import { staysHeld } from '../../../live/index.ts'
import { WHOLE_JOB } from '../../../render/index.ts'
import type {
  ChainPlugin,
  ClipRenders,
  JobPlugin,
  RenderClip,
  RenderJob,
  RenderResult,
  WarmRenders,
} from '../../../render/index.ts'
import { jobPlugin } from '../../base/job-plugins.ts'
import type { SandboxPolicy } from '../../base/ports.ts'
import { isWholeWav } from '../../base/whole-wav.ts'
import type { ModuleFinder } from '../module-finder.ts'
import type { Roles } from '../roles.ts'
import type { RenderScope } from '../scope.ts'
import type { JobRunner } from './job-runner.ts'
import { jobClip, renderBytes, requestFor, songPart } from './jobs.ts'
import type { RenderPublisher } from './render-publisher.ts'
import type { DueStep, StepOutcome } from './step-queue.ts'
import { clipsToRender, sigOf, unitParts, withFiles, workKey } from './steps.ts'

const MOST_SOUNDS_A_JOB = 32

interface Parts {
  roles: Roles
  modules: ModuleFinder
  runner: JobRunner
  publisher: RenderPublisher
  pool: WarmRenders | undefined
}

/** All of it is read from one state of the document, which may change while the job runs. */
interface Step {
  unit: string
  trackId: string
  m: number
  from: number
  used: ChainPlugin[]
  clips: ClipRenders[]
  song: ReturnType<typeof songPart>
}

/** One render serves every clip of its signature. */
interface Sound {
  sig: string
  clips: ClipRenders[]
  path: string
  /** Absent for a sound that an earlier run left ready. */
  job?: RenderClip
}

function errorOf({ clips }: RenderResult, clipId: string): string | undefined {
  const outcome = clips.get(clipId)
  if (outcome) return outcome.ok ? undefined : outcome.error
  const whole = clips.get(WHOLE_JOB)
  return whole?.ok === false ? whole.error : 'no sound came out'
}

export class StepRenderer {
  private readonly scope: RenderScope
  private readonly parts: Parts

  constructor(scope: RenderScope, parts: Parts) {
    this.scope = scope
    this.parts = parts
  }

  dueStep(unit: string): DueStep | undefined {
    const { ctx, model, files } = this.scope
    const { roles } = this.parts
    if (!files || !roles.mayRender) return undefined
    const { trackId, deviceId } = unitParts(unit)
    const renders = model.rendersOf(ctx.client.doc, trackId)
    const { chain } = renders
    if (chain.kind !== 'ok') return undefined
    const m = chain.plugins.findIndex((plugin) => plugin.deviceId === deviceId)
    const from = roles.planOf(chain)[m]?.find(({ id }) => id === ctx.client.clientId)?.from
    if (from === undefined) return undefined
    const used = chain.plugins.slice(from + 1, m + 1)
    const clips = withFiles(this.scope, clipsToRender(renders, m, from), used, from)
    if (clips.length === 0) return undefined
    const step = { unit, trackId, m, from, used, clips, song: songPart(this.scope) }
    return { key: workKey(clips, m), render: () => this.renderStep(step) }
  }

  private async renderStep(step: Step): Promise<StepOutcome> {
    const { publisher } = this.parts
    const { clips, m, used, trackId } = step
    if (publisher.keepsComingBack(clips, m)) return { is: 'comingBack' }
    const plugins = await this.pluginsOf(used)
    if (!plugins) return { is: 'nothing' }
    const failures: string[] = []
    const sounds = await this.soundsOf(step, failures)
    const unmade = sounds.filter(({ job }) => job)
    const unread = this.parts.runner.unreadBy(used)
    const result = unmade.length > 0 ? await this.runJob(step, plugins, unmade) : undefined
    if (result && 'is' in result) return result

    for (const { sig, clips: group, path, job } of sounds) {
      const error = job && result && errorOf(result, job.id)
      if (error !== undefined) failures.push(error)
      else if (await isWholeWav(path)) {
        const clipIds = group.map(({ clip }) => clip.id)
        await publisher.publish({ trackId, sig, used, clipIds, unread })
      } else {
        await rm(path, { force: true })
        failures.push('the file that was made is not a whole sound')
      }
    }
    const why = failures.at(-1)
    if (why === undefined) return { is: 'done' }
    // The file of a new patch goes when its upload has ended. The next try reads the relay's.
    if (plugins.some(({ statePath }) => statePath && !existsSync(statePath)))
      return { is: 'nothing' }
    return { is: 'failed', why }
  }

  /** Undefined when a state's file went since the unit was due, or a virus scanner keeps it. */
  private async pluginsOf(used: readonly ChainPlugin[]): Promise<JobPlugin[] | undefined> {
    const plugins: JobPlugin[] = []
    for (const plugin of used) {
      const found = await this.parts.modules.fileFor(plugin)
      if (!found) throw new Error(`${plugin.name} isn't installed here`)
      const statePath = this.scope.fetches.pathOf(plugin.state)
      if (statePath === undefined || (await staysHeld(statePath, this.scope.ctx))) return undefined
      plugins.push(jobPlugin(plugin, found, statePath))
    }
    return plugins
  }

  private async soundsOf({ clips, m, from, used }: Step, failures: string[]): Promise<Sound[]> {
    const groups = [...Map.groupBy(clips, (clip) => sigOf(clip, m))].slice(0, MOST_SOUNDS_A_JOB)
    const sounds: Sound[] = []
    for (const [sig, group] of groups) {
      const lead = group[0]!
      const sound = { sig, clips: group, path: this.parts.publisher.pathOf(sig) }
      try {
        if (await isWholeWav(sound.path)) sounds.push(sound)
        else {
          const source = await this.sourceOf(lead, from)
          sounds.push({ ...sound, job: jobClip(lead, used, sound.path, source) })
        }
      } catch (error) {
        failures.push(messageOf(error))
      }
    }
    return sounds
  }

  private async sourceOf({ steps }: ClipRenders, from: number): Promise<string | undefined> {
    const ref = steps[from]?.current
    if (!ref) return undefined
    const path = this.scope.fetches.pathOf(ref)
    if (path !== undefined && (await isWholeWav(path))) return path
    throw new Error('the sound it is made from is not a whole sound file')
  }

  private async runJob(
    step: Step,
    plugins: JobPlugin[],
    sounds: readonly Sound[],
  ): Promise<RenderResult | StepOutcome> {
    const { ctx, files } = this.scope
    const { runner, publisher } = this.parts
    const { used, song, from, unit } = step
    const names = used.map(({ name }) => name).join(' + ')
    const count = `${sounds.length} ${sounds.length === 1 ? 'clip' : 'clips'}`
    ctx.notify(`Vantoro: rendering ${names} for the others (${count})`)
    const clips = sounds.flatMap(({ job }) => job ?? [])
    const bytes = sounds.reduce((sum, { clips }) => sum + renderBytes(clips[0]!, song.tempo), 0)
    const policy = await runner.policyFor(used, plugins).catch((error: unknown) => {
      throw new Error(
        `another computer's sound of it can't be rendered in a sandbox here (${messageOf(error)})`,
      )
    })
    try {
      if (!(await files?.hasRoom(publisher.dir, bytes, `render:${unit}`)))
        return { is: 'roomless', bytes }
      const result = await this.run(
        step,
        { ...song, plugins, clips, fromSource: from >= 0 },
        policy,
      )
      if (result.done || result.clips.size > 0) return result
      const why = result.timedOut
        ? 'the render took too long and was stopped'
        : 'the render program did not answer'
      return { is: 'failed', why }
    } finally {
      await policy?.done()
    }
  }

  private async run(
    { trackId, m, used }: Step,
    job: RenderJob,
    policy: SandboxPolicy | undefined,
  ): Promise<RenderResult> {
    const { runner, publisher, pool } = this.parts
    const request = { ...requestFor(job, used), sandbox: policy && { lines: policy.lines } }
    const now = Math.floor(this.scope.ctx.clock.now())
    const path = join(publisher.dir, `job-${trackId.slice(0, 8)}-${m}-${now}.txt`)
    const cold = (): Promise<RenderResult> => runner.runCold(path, request.timeoutMs, policy)
    try {
      await mkdir(publisher.dir, { recursive: true })
      await writeFile(path, request.text)
      return await (pool ? pool.render(request, cold) : cold())
    } finally {
      await rm(path, { force: true }).catch(() => {})
    }
  }
}
