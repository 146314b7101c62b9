// Renders effects over recorded passages: a run of them is joined behind its run-in, rendered in one job,
// and cut again at the same frames.
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { messageOf, passageKey, plural } from '@vantoro/core'
import { arrangementStart, passageSig, round6, secondsTo } from '../../render/index.ts'
import type { CurvePoint, JobClipExact } from '../../render/index.ts'
import { shortSig, stepsAt } from '../sound/clip-captures.ts'
import type { ClipStep } from '../sound/clip-captures.ts'
import {
  LEAD_IN_PASSAGES,
  leadFor,
  passageRef,
  passageText,
  passagesOf,
  runsOfPassages,
  storedPassages,
} from '../sound/passages.ts'
import type { Passage, PassageRef } from '../sound/passages.ts'
import { joinFrames, readSound, secondsOf, writeSound } from '../sound/wav.ts'
import type { Sound } from '../sound/wav.ts'
import { whyFailed } from './effect-jobs.ts'
import type { EffectJobs } from './effect-jobs.ts'
import { MAX_JOB_CLIPS } from './scope.ts'
import type { EffectScope, Work } from './scope.ts'

const FASTEST_TEMPO = 999

type Passages = ReadonlyMap<number, PassageRef>

export interface PassageWork extends Work {
  /** The recorded passages, and those of them that are to be rendered. */
  dry: Passages
  toMake: Passages
}

const failureKey = (sig: string, k: number): string => `${sig}:${k}`

/** The beats that a stretch of sound covers from a beat on. */
function beatsAfter(map: readonly CurvePoint[], from: number, seconds: number): number {
  const end = secondsTo(map, from) + seconds
  let [low, high] = [0, Math.max(1, (seconds * FASTEST_TEMPO) / 60)]
  for (let i = 0; i < 80 && high - low > 1e-7; i++) {
    const middle = (low + high) / 2
    if (secondsTo(map, from + middle) < end) low = middle
    else high = middle
  }
  return round6((low + high) / 2)
}

/** The curves over a stretch of the clip, each with the point before and the point after it. */
function exactFrom(exact: JobClipExact, at: number, span: number): JobClipExact {
  const params = exact.params.map((curve) => {
    const all = curve.points.map((point) => ({ ...point, beat: round6(point.beat - at) }))
    const points = all.filter(
      (_, i) => (all[i + 1]?.beat ?? 0) >= 0 && (all[i - 1]?.beat ?? 0) <= span,
    )
    return { ...curve, points }
  })
  return { ...exact, grid: exact.grid + at, params }
}

export class PassageRenders {
  private readonly scope: EffectScope
  private readonly jobs: EffectJobs
  private readonly settleMs: number
  /** By clip and unit: which passages are recorded, and since when. */
  private readonly drySeen = new Map<string, { which: string; at: number }>()

  constructor(scope: EffectScope, jobs: EffectJobs, settleMs: number) {
    this.scope = scope
    this.jobs = jobs
    this.settleMs = settleMs
  }

  /** None while more passages are still coming in. One is made again when it can have a longer run-in. */
  toMake({ one, step }: ClipStep, dry: Passages): Passages {
    const { scope } = this
    const key = `${one.clip.id}|${step.deviceId}`
    const which = [...dry.keys()].sort((a, b) => a - b).join()
    if (this.drySeen.get(key)?.which !== which)
      this.drySeen.set(key, { which, at: scope.ctx.clock.monotonic() })
    if (!scope.loop.reached(this.drySeen.get(key)!.at + this.settleMs)) return new Map()
    return this.due({ one, step }, dry)
  }

  /** Those that this computer is to make. */
  due({ one, step }: ClipStep, dry: Passages): Passages {
    const { scope } = this
    const made = storedPassages(one, step)
    const isWanted = (k: number): boolean =>
      !made.has(k) || (made.get(k)!.lead ?? 0) < leadFor(dry, k)
    return new Map(
      [...dry].filter(
        ([k]) =>
          isWanted(k) && scope.mayTry(step.deviceId, failureKey(passageSig(one, step, k), k)),
      ),
    )
  }

  async makePassages(work: PassageWork): Promise<void> {
    const { scope } = this
    const { one, deviceId, sig } = work
    for (const run of runsOfPassages(work.toMake).slice(0, MAX_JOB_CLIPS)) {
      if (!scope.loop.started) return
      const ks = run.map(({ k }) => k)
      const temporary = (prefix: string): string => join(scope.dir, `${prefix}-${sig}-${ks[0]}.wav`)
      const [source, out] = [temporary('src'), temporary('out')]
      try {
        await this.makeRun(work, ks, source, out)
      } catch (error) {
        for (const k of ks) scope.countFailure(failureKey(passageSig(one, work, k), k), 0)
        scope.unitFailed(deviceId)
        scope.event(
          `${scope.where(one.clip.id)} through ${scope.where(deviceId)}: passages ${ks.join(', ')} could not be made from the recording (${messageOf(error)})`,
        )
        scope.loop.schedule(scope.retryMs)
      } finally {
        await Promise.all([source, out].map((path) => rm(path, { force: true })))
      }
    }
  }

  private async makeRun(
    work: PassageWork,
    ks: number[],
    source: string,
    out: string,
  ): Promise<void> {
    const { ctx, model, loop } = this.scope
    const { one, dry, exact } = work
    const k0 = ks[0]!
    const runIn = leadFor(dry, k0)
    const refs = Array.from({ length: runIn + ks.length }, (_, i) => dry.get(k0 - runIn + i)!)
    const { joined, sizes } = await this.joined(refs)
    await writeSound(source, joined, ctx.computer)

    const [begins, seconds] = [refs[0]!.at, secondsOf(joined)]
    const startBeat = (arrangementStart(one.clip) ?? 0) + begins
    const { tempoMap } = model.songTimeOf(ctx.client.doc)
    const length =
      tempoMap && !exact?.steady
        ? beatsAfter(tempoMap, startBeat, seconds)
        : (seconds * work.tempo) / 60
    const clip = {
      id: `${one.clip.id}-${k0}`,
      startBeat,
      playback: { mode: 'once', length, notes: [] } as const,
      out,
      source,
      exact: exact && exactFrom(exact, begins, length),
    }
    const result = await this.jobs.run(work, `${shortSig(work.sig)}-${k0}`, [clip], joined.rate)
    if (!loop.started) return
    const made = result.clips.get(clip.id)?.ok ? await readSound(out) : undefined
    if (made?.rate !== joined.rate) throw new Error(whyFailed(result, clip))

    const passages = passagesOf(one.clip, one.playback)
    let at = sizes.slice(0, runIn).reduce((sum, size) => sum + size, 0)
    for (const [i, k] of ks.entries()) {
      const passage = passages[k]
      const end = passage?.last ? made.frames.length : at + sizes[runIn + i]!
      if (!passage || end > made.frames.length || end <= at)
        throw new Error('the sound made is shorter than the recording')
      const sound = { rate: made.rate, frames: made.frames.subarray(at, end) }
      await this.sharePassage(work, passage, sound, Math.min(LEAD_IN_PASSAGES, runIn + i))
      at = end
    }
  }

  private async joined(refs: readonly PassageRef[]): Promise<{ joined: Sound; sizes: number[] }> {
    const parts: Sound[] = []
    for (const ref of refs) {
      const part = await readSound(this.scope.local(ref))
      if (!part) throw new Error('a recorded passage is not a sound file this reads')
      if (part.rate !== (parts[0] ?? part).rate)
        throw new Error('the recorded passages are of two rates')
      parts.push(part)
    }
    const frames = parts.map((part) => part.frames)
    return {
      joined: { rate: parts[0]!.rate, frames: joinFrames(frames) },
      sizes: frames.map(({ length }) => length),
    }
  }

  private async sharePassage(
    work: PassageWork,
    passage: Passage,
    sound: Sound,
    lead: number,
  ): Promise<void> {
    const { scope } = this
    const { trackId, deviceId, tempo } = work
    const [{ id }, { k }] = [work.one.clip, passage]
    const sig = passageSig(work.one, work, k)
    const path = join(scope.dir, `fxp-${sig}-${k}.wav`)
    if (!scope.loop.started) return
    await writeSound(path, sound, scope.ctx.computer)
    const ref = await this.jobs.handOver(path)
    const now = stepsAt(scope, trackId, deviceId).find(({ one }) => one.clip.id === id)
    if (!scope.loop.started || !now || passageSig(now.one, now.step, k) !== sig) return
    const props = { [passageKey(deviceId, k)]: passageRef(ref, sig, passage, tempo, lead) }
    scope.ctx.submit({ op: 'set', id, props }, 'sync')
    scope.succeeded(work)
    scope.event(
      `${scope.where(id)}: ${passageText(passage)} through ${scope.where(deviceId)} made from the recording of what arrives there, out of Live (fingerprint ${shortSig(sig)}, ${plural(lead, 'recorded passage')} before it as its run-in)`,
    )
  }
}
