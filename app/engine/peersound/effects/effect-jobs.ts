// Runs the render program for the effect renders, and shares the sounds of whole clips.
import { statSync } from 'node:fs'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { plural } from '@vantoro/core'
import type { FileRef } from '@vantoro/core'
import { announce } from '../../capture/index.ts'
import { WHOLE_JOB, arrangementStart, jobText, keptCapture, withTempo } from '../../render/index.ts'
import type { JobPlugin, RenderClip, RenderResult } from '../../render/index.ts'
import { wroteWhole } from '../../storage/index.ts'
import { jobPlugin } from '../base/job-plugins.ts'
import { isWholeWav } from '../base/whole-wav.ts'
import { setCapture, shortSig, stepsAt } from '../sound/clip-captures.ts'
import { wavRate } from '../sound/wav.ts'
import { MAX_JOB_CLIPS } from './scope.ts'
import type { EffectScope, Work } from './scope.ts'

const OPEN_MS = 60_000
const CLIP_MS = 60_000
const RECORDING = 'the recording'

export interface EffectWork extends Work {
  /** The sound that goes into the first of the plug-ins. */
  source: FileRef
}

export interface NoteWork extends Work {
  startBeat: number
}

/** The works of one signature: one sound. */
type Alike<W> = [W, ...W[]]

export function unexplained({ code, done, tail = '' }: RenderResult, path: string): string {
  const size = statSync(path, { throwIfNoEntry: false })?.size
  const words = tail.replace(/\s+/g, ' ').trim().slice(-300) || 'none'
  return `no sound came out (the render program ended with code ${code}, ${done ? 'done' : 'not done'}; its file: ${size === undefined ? 'none' : `${size} bytes`}; its last words: ${words})`
}

export function whyFailed(result: RenderResult, { id, out }: RenderClip): string {
  for (const outcome of [result.clips.get(id), result.clips.get(WHOLE_JOB)]) {
    if (outcome?.ok === false) return outcome.error
  }
  return result.timedOut ? 'the render took too long' : unexplained(result, out)
}

export const grouped = <W>(works: readonly W[], keyOf: (work: W) => unknown): Alike<W>[] =>
  [...Map.groupBy(works, keyOf).values()] as Alike<W>[]

export class EffectJobs {
  private readonly scope: EffectScope

  constructor(scope: EffectScope) {
    this.scope = scope
  }

  /** With a rate the job is fed sources of that rate, else notes. */
  async run(lead: Work, name: string, clips: RenderClip[], rate?: number): Promise<RenderResult> {
    const { ctx, model, deps, dir } = this.scope
    const plugins: JobPlugin[] = []
    for (const plugin of lead.used) {
      const found = await deps.fileFor(plugin)
      if (!found) throw new Error(`${plugin.name} isn't installed here`)
      plugins.push(jobPlugin(plugin, found, this.scope.local(plugin.state)))
    }
    const { sigNum, sigDen, tempoMap, sigMap, loop = null } = model.songTimeOf(ctx.client.doc)
    const exact = lead.exact && { tempoMap, sigMap, loop }
    const fromSource = rate !== undefined
    const text = jobText({ tempo: lead.tempo, sigNum, sigDen, fromSource, plugins, clips, exact })
    const path = join(dir, `job-${name}-${ctx.clock.now()}.txt`)
    ctx.computer.folders.assertFolderKnownIn(dir)
    await mkdir(dir, { recursive: true })
    try {
      await writeFile(path, fromSource ? text.replace(/^rate\t\d+$/m, `rate\t${rate}`) : text)
      return await deps.runJob(lead.used, plugins, path, OPEN_MS + CLIP_MS * clips.length)
    } finally {
      await rm(path, { force: true })
    }
  }

  /** The works have the same plug-ins, and all or none are exact. */
  async make(group: Alike<EffectWork>): Promise<void> {
    const { scope } = this
    const fed: { works: Alike<Work>; clip: RenderClip; rate: number }[] = []
    for (const works of grouped(group, ({ sig }) => sig).slice(0, MAX_JOB_CLIPS)) {
      const [lead] = works
      try {
        const source = scope.local(lead.source)
        const rate = (await isWholeWav(source)) && (await wavRate(source))
        if (!rate) throw new Error('the recording is not a whole sound file')
        const clip = this.clipOf(lead, 'fx', arrangementStart(lead.one.clip) ?? 0)
        fed.push({ works, clip: { ...clip, source }, rate })
      } catch (error) {
        scope.failed(lead, RECORDING, error)
      }
    }
    const [{ deviceId, used, exact }] = group
    const names = used.map(({ name }) => name).join(' + ')
    const words = {
      from: RECORDING,
      how: `the recording of what arrives there, out of Live (${names}`,
      more: exact ? `; ${plural(exact.params.length, 'drawn knob')} given with it` : '',
    }
    for (const sounds of grouped(fed, ({ rate }) => rate)) {
      const [{ rate }] = sounds
      await this.render(sounds, `${deviceId.slice(0, 8)}-${rate}`, words, rate)
    }
  }

  /** The works are of one instrument. */
  async makeNotes(group: Alike<NoteWork>): Promise<void> {
    const sounds = grouped(group, ({ sig }) => sig)
      .slice(0, MAX_JOB_CLIPS)
      .map((works) => ({ works, clip: this.clipOf(works[0], 'in', works[0].startBeat) }))
    const [{ sig, used }] = group
    const how = `the clip's notes, out of Live, with nobody playing (${used[0]!.name}`
    await this.render(sounds, `in-${sig.slice(0, 12)}`, { from: "the clip's notes", how, more: '' })
  }

  /** Resolves once the file is hashed: a pass never waits for an upload. */
  async handOver(path: string): Promise<FileRef> {
    const { ctx, deps, loop } = this.scope
    await wroteWhole(path, ctx.clock)
    return announce(deps.files!, path, () => loop.started).announced
  }

  private clipOf({ one, sig, exact }: Work, prefix: string, startBeat: number): RenderClip {
    const out = join(this.scope.dir, `${prefix}-${sig}.wav`)
    return { id: one.clip.id, startBeat, playback: one.playback, out, exact }
  }

  private async render(
    sounds: readonly { works: Alike<Work>; clip: RenderClip }[],
    name: string,
    { from, how, more }: { from: string; how: string; more: string },
    rate?: number,
  ): Promise<void> {
    const { scope } = this
    if (!scope.loop.started) return
    let result: RenderResult
    try {
      result = await this.run(
        sounds[0]!.works[0],
        name,
        sounds.map(({ clip }) => clip),
        rate,
      )
    } catch (error) {
      return sounds.forEach(({ works }) => scope.failed(works[0], from, error))
    }
    for (const { works, clip } of sounds) {
      if (!scope.loop.started) return
      if (result.clips.get(clip.id)?.ok && (await isWholeWav(clip.out)))
        await this.share(clip.out, works, how, more)
      else {
        scope.failed(works[0], from, whyFailed(result, clip))
        await rm(clip.out, { force: true })
      }
    }
  }

  private async share(path: string, works: Alike<Work>, how: string, more: string): Promise<void> {
    const { scope } = this
    const [{ trackId, deviceId, sig, tempo }] = works
    const ref = await this.handOver(path).catch((error: unknown) => {
      if (scope.loop.started)
        scope.event(`${scope.where(deviceId)}: its sound couldn't be shared (${String(error)})`)
    })
    if (!ref || !scope.loop.started) return
    const ids = new Set(works.map(({ one }) => one.clip.id))
    const takers = stepsAt(scope, trackId, deviceId).filter(
      ({ one: { clip }, step }) =>
        ids.has(clip.id) && step.sig === sig && keptCapture(clip, deviceId)?.sig !== sig,
    )
    for (const { one } of takers)
      setCapture(scope.ctx, one.clip.id, deviceId, withTempo(ref, tempo), sig)
    scope.succeeded(works[0])
    const facts = `fingerprint ${shortSig(sig)}; ${plural(takers.length, 'clip')}${more}`
    scope.event(`${scope.where(deviceId)}: its sound made from ${how}; ${facts})`)
  }
}
