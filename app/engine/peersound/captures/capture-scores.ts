// The score of a stand-in that plays what others captured or made.
import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { keptCapture } from '../../render/index.ts'
import { RenderFiles } from '../base/render-files.ts'
import type { LimitedScore, StandInKind } from '../base/ports.ts'
import { peersListing } from '../base/render-words.ts'
import { linesPlayedHere, localPlayOf, slowestTempo } from '../scores/score-text.ts'
import type { ScoreClip } from '../scores/score-text.ts'
import { isMuted, otherEditors, stepsAt } from '../sound/clip-captures.ts'
import type { ClipStep } from '../sound/clip-captures.ts'
import { passagesOf, runsOfPassages, storedPassages } from '../sound/passages.ts'
import type { PassageRef } from '../sound/passages.ts'
import { joinFrames, readSound, writeSound } from '../sound/wav.ts'
import { placeOf } from './clip-slices.ts'
import type { CaptureScope } from './scope.ts'

/** A line's tempo map reaches so far past the clip's end. */
const RING_SECONDS = 8
/** A Player may still read a joined file so long after its score stopped naming it. */
const JOINED_KEEP_MS = 60_000

interface PassageHere {
  ref: PassageRef
  path: string
}

export class CaptureScores {
  private readonly scope: CaptureScope
  private readonly files: RenderFiles
  /** By unit: the joined files of its scores, and when each was last named. */
  private readonly joined = new Map<string, Map<string, number>>()

  constructor(scope: CaptureScope) {
    this.scope = scope
    this.files = new RenderFiles(scope, () => {
      scope.loop.schedule(0)
      scope.hooks.ready()
    })
  }

  /** `waiting` counts the clips that have no sound here yet. */
  async scoreFor(
    trackId: string,
    unitId: string,
    kind: StandInKind,
  ): Promise<LimitedScore & { waiting: number }> {
    const { ctx, model } = this.scope
    const { doc } = ctx.client
    const effect = kind === 'effect'
    const { chain, timing } = model.liveRendersOf(doc, trackId)
    const followsPosition = !effect && chain.kind === 'ok' && chain.first > 0
    const pool = model.sessionCaptures(doc)
    const lines: ScoreClip[] = []
    let waiting = 0
    for (const at of stepsAt(this.scope, trackId, unitId)) {
      const {
        one: { clip, playback },
        step,
      } = at
      const where = placeOf(ctx, clip)
      if (!where || isMuted(clip)) continue
      const ref = step.current ?? pool.get(step.sig)
      const file = ref && (await this.files.pathOf(ref))
      const runs =
        effect && !file && 'arr' in where ? await this.passageLines(at, where.arr) : undefined
      if (!file && !runs?.whole) waiting++
      if (runs?.lines.length) {
        lines.push(...runs.lines)
        continue
      }
      const kept = file || effect ? undefined : keptCapture(clip, unitId)
      const old =
        kept?.tempo && kept.sig !== step.sig ? await this.files.pathOf(kept.ref) : undefined
      lines.push({
        where,
        length: playback.length,
        tempo: (old && kept?.tempo) || timing.tempo,
        file: file ?? old ?? '',
        sounds: file ? [ref.sha256] : [],
        loop: playback.mode === 'loop',
        notes: playback.notes,
        byPosition: followsPosition || old !== undefined,
      })
    }
    await this.removeOldJoined(unitId, lines)
    const peers = otherEditors(ctx)
    const makers = new Set([
      ...peersListing(peers, 'live', unitId),
      ...(effect ? peersListing(peers, 'can', unitId) : []),
    ])
    const played = linesPlayedHere(
      lines,
      effect,
      localPlayOf(ctx.shadow.get(ctx.ids.toLive(trackId))?.props),
    )
    return {
      lines: played.map((line) => this.anchored(line)),
      makers: [...makers].map(({ name }) => name),
      waiting,
      frozen: doc.get(trackId)?.props.frozen === true,
    }
  }

  /** Each passage that arrives makes a new file of all before it: one playing of a song would leave gigabytes. */
  private async removeOldJoined(unitId: string, lines: readonly ScoreClip[]): Promise<void> {
    const { ctx, dir } = this.scope
    const now = ctx.clock.monotonic()
    const named = this.joined.get(unitId) ?? new Map<string, number>()
    this.joined.set(unitId, named)
    for (const { file } of lines) if (file.startsWith(join(dir, 'run-'))) named.set(file, now)
    for (const [path, at] of named) {
      if (now - at < JOINED_KEEP_MS) continue
      named.delete(path)
      const isShared = [...this.joined.values()].some((others) => others.has(path))
      if (!isShared) await rm(path, { force: true }).catch(() => {})
    }
  }

  private anchored(line: ScoreClip): ScoreClip {
    const { ctx, model } = this.scope
    const song = model.songTimeOf(ctx.client.doc)
    if (!song.tempoMap || !('arr' in line.where)) return line
    const { arr } = line.where
    const map = model.tempoAnchors(song, arr, arr, line.length + (RING_SECONDS * song.tempo) / 60)
    return { ...line, map, tempo: Math.min(line.tempo, slowestTempo(map) ?? Infinity) }
  }

  /** One line for each run of passages that is here. */
  private async passageLines(
    { one, step }: ClipStep,
    start: number,
  ): Promise<{ lines: ScoreClip[]; whole: boolean }> {
    const count = passagesOf(one.clip, one.playback).length
    const here = new Map<number, PassageHere>()
    for (const [k, ref] of storedPassages(one, step)) {
      const path = await this.files.pathOf(ref)
      if (path) here.set(k, { ref, path })
    }
    const lines: ScoreClip[] = []
    let covered = 0
    for (const run of runsOfPassages(here)) {
      const parts = run.map(({ value }) => value)
      const file = await this.assemble(parts).catch(() => undefined)
      if (!file) continue
      const { at, tempo } = parts[0]!.ref
      const length = parts.reduce((sum, { ref }) => sum + ref.len, 0)
      const where = { arr: start + at }
      const sounds = parts.map(({ ref }) => ref.sha256)
      lines.push({ where, length, tempo, file, sounds, loop: false, notes: [] })
      covered += run.length
    }
    return { lines, whole: count > 0 && covered === count }
  }

  private async assemble(parts: readonly PassageHere[]): Promise<string | undefined> {
    const {
      dir,
      ctx: { computer },
    } = this.scope
    if (parts.length === 1) return parts[0]!.path
    if (computer.folders.folderKnownOut(dir)) return undefined
    // The name covers every passage: a file of that name is used as it is.
    const digest = createHash('sha256')
      .update(parts.map(({ ref }) => ref.sha256).join(''))
      .digest('hex')
    const path = join(dir, `run-${digest}.wav`)
    if (existsSync(path)) return path
    const frames: Float32Array[] = []
    let rate = 0
    for (const part of parts) {
      const sound = await readSound(part.path)
      if (!sound || sound.rate !== (rate ||= sound.rate)) return undefined
      frames.push(sound.frames)
    }
    await writeSound(path, { rate, frames: joinFrames(frames) }, computer)
    return path
  }
}
