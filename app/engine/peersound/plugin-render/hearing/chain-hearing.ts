// Hears plug-ins of a render chain through their Player: its score names, for each clip, the best sound
// that is on this computer.
import {
  GROOVE_WHY,
  clipHasGroove,
  inexactWords,
  isTake,
  keptCapture,
  midiFromOther,
} from '../../../render/index.ts'
import type { ClipRenders } from '../../../render/index.ts'
import type { RenderFiles } from '../../base/render-files.ts'
import { editorsListing, peersListing } from '../../base/render-words.ts'
import { placeOf } from '../../captures/clip-slices.ts'
import {
  exactCaptureOnlyMessage,
  exactCapturedMessage,
  exactHeardMessage,
  hearingEffectMessage,
  hearingWithPlayerMessage,
  limitedEffectCaptureMessage,
  listOfNames,
  nobodyRendersEffectMessage,
  nobodyRendersGuideMessage,
  nobodyRendersMessage,
} from '../../messages/index.ts'
import { linesPlayedHere, localPlayOf, slowestTempo } from '../../scores/score-text.ts'
import type { ScoreClip } from '../../scores/score-text.ts'
import { isMuted } from '../../sound/clip-captures.ts'
import type { RenderScope } from '../scope.ts'
import type { NobodyWatch } from './nobody-watch.ts'
import type { Players } from './players.ts'
import type { ChainStandIn } from './stand-ins.ts'

const NO_PROGRAM_WHY = 'nobody in the session has both this plug-in and a working render program'

interface Parts {
  players: Players
  nobody: NobodyWatch
  renderFiles: RenderFiles
}

interface Sound {
  file: string
  sounds?: string[]
  tempo?: number | undefined
  /** It is of an older state of the clip, whose notes were others. */
  older?: boolean
}

export class ChainHearing {
  private readonly scope: RenderScope
  private readonly parts: Parts

  constructor(scope: RenderScope, parts: Parts) {
    this.scope = scope
    this.parts = parts
  }

  async hearWith(standIn: ChainStandIn): Promise<void> {
    const { ctx, model, here, notices } = this.scope
    const { players } = this.parts
    const { key, trackId, kind, devices, chain, from, to, plan, step } = standIn
    const renders = model.rendersOf(ctx.client.doc, trackId)
    const plugins = renders.chain.kind === 'ok' ? renders.chain.plugins : []
    // The chain changed since this pass chose: the next one is on its way.
    if (devices.some((id, i) => plugins[from + i]?.deviceId !== id)) return
    const effect = kind === 'effect'
    const who = notices.who(plan[step]?.[0])

    const lines: ScoreClip[] = []
    const reasons = new Set<string>()
    for (const one of renders.clips) {
      const line = await this.lineOf(standIn, one, renders.timing.tempo)
      if (!line) continue
      lines.push(line)
      if (one.inexactFrom <= to) for (const why of inexactWords(one.exact, to)) reasons.add(why)
    }
    // Until somebody renders it, there is nothing to say of their sound.
    if (reasons.size > 0 && step >= 0) this.tellInexact(standIn, [...reasons], who)
    const names = chain.plugins.slice(from, to + 1).map((plugin) => here.nameOf(plugin))
    if (effect) players.tellArmed(standIn, listOfNames(names))
    const local = localPlayOf(here.live(trackId)?.props)
    await players.writeScore(standIn, linesPlayedHere(lines, effect, local))

    const forContent = here.lackOnlyContent(devices)
    if (!forContent)
      this.tellNobody(
        standIn,
        listOfNames(names),
        renders.clips.length > 0,
        lines.some(({ file }) => file),
      )
    // Of a plug-in that is here without its samples, the content checks tell.
    const isHere = devices.some((id) => here.lackOnlyContent([id]))
    if ((await players.putPlayer(standIn)) && !isHere) {
      const message = effect ? hearingEffectMessage : hearingWithPlayerMessage
      notices.done(`hear:${key}`, devices[0]!, (where) => message(where, who))
    }
  }

  private async lineOf(
    standIn: ChainStandIn,
    one: ClipRenders,
    songTempo: number,
  ): Promise<ScoreClip | undefined> {
    const { clip, playback, exact } = one
    const where = placeOf(this.scope.ctx, clip)
    if (!where || isMuted(clip) || isTake(clip)) return undefined
    const { file, sounds, tempo = songTempo, older } = await this.soundOf(standIn, one)
    const map = exact.anchors
    return {
      where,
      length: playback.length,
      tempo: (map && slowestTempo(map)) ?? tempo,
      file,
      sounds,
      loop: playback.mode === 'loop',
      notes: playback.notes,
      byPosition:
        older || clipHasGroove(clip) || midiFromOther(this.scope.ctx.client.doc, standIn.trackId),
      map,
    }
  }

  private async soundOf(standIn: ChainStandIn, one: ClipRenders): Promise<Sound> {
    const { to, devices } = standIn
    const isExact = one.inexactFrom > to
    // A computer that can't render it exactly captures it, and another kind of system may not know.
    const isCaptured = !one.steps[to]?.current && keptCapture(one.clip, devices.at(-1)!)
    const captured = !isExact || isCaptured ? await this.captureOf(standIn, one) : undefined
    return captured && !(isExact && captured.older) ? captured : this.renderOf(standIn, one)
  }

  /** What a peer's Live played after the last of the plug-ins. */
  private async captureOf(
    { trackId, devices }: ChainStandIn,
    { clip }: ClipRenders,
  ): Promise<Sound | undefined> {
    const { ctx, model } = this.scope
    const last = devices.at(-1)!
    const current = model
      .liveRendersOf(ctx.client.doc, trackId)
      .clips.find((one) => one.clip.id === clip.id)
      ?.steps.find(({ deviceId }) => deviceId === last)?.current
    const kept = keptCapture(clip, last)
    const ref = current ?? (kept?.tempo ? kept.ref : undefined)
    const file = ref && (await this.parts.renderFiles.pathOf(ref))
    if (!file) return undefined
    const tempo = typeof ref.tempo === 'number' && ref.tempo > 0 ? ref.tempo : undefined
    return { file, sounds: [ref.sha256], tempo, older: !current }
  }

  private async renderOf({ from, to }: ChainStandIn, { clip, steps }: ClipRenders): Promise<Sound> {
    for (const { current } of steps.slice(from, to + 1).toReversed()) {
      const file = current && (await this.parts.renderFiles.pathOf(current, clip.id))
      if (file) return { file, sounds: [current.sha256] }
    }
    return { file: '' }
  }

  private tellInexact({ key, devices, from }: ChainStandIn, reasons: string[], who: string): void {
    const { ctx, neighbours, notices } = this.scope
    const capturing = peersListing(ctx.client.peers, 'live', devices.at(-1)!).map(
      ({ name }) => name,
    )
    const heard =
      from === 0 &&
      reasons.every((why) => why === GROOVE_WHY) &&
      neighbours.notesWritten?.(this.parts.players.linkFor(key)) === true
    const told = ['exact', key, reasons.toSorted().join('|'), capturing.length > 0, heard].join(':')
    notices.done(told, devices[0]!, (where) =>
      heard ? exactHeardMessage(where, who) : exactCapturedMessage(where, reasons, capturing, who),
    )
  }

  private tellNobody(
    { key, kind, devices, step }: ChainStandIn,
    name: string,
    hasClips: boolean,
    sounds: boolean,
  ): void {
    const { ctx, notices } = this.scope
    const { players, nobody } = this.parts
    if (sounds) notices.clear(`nobody:${key}`)
    if (step >= 0) notices.clear(`live:${key}`)
    if (sounds || step >= 0 || !hasClips) return nobody.end(key)
    const capturing = editorsListing(ctx.client.peers, 'live', devices.at(-1)!)
    if (capturing.length > 0) {
      notices.clear(`nobody:${key}`)
      const message = kind === 'effect' ? limitedEffectCaptureMessage : exactCaptureOnlyMessage
      return notices.info(`live:${key}`, devices[0]!, (where) =>
        message(where, name, NO_PROGRAM_WHY, capturing),
      )
    }
    if (!nobody.isTimeToTell(key, devices)) return
    const guides = players.placed(key) !== undefined && !players.hasFailed(key)
    notices.clear(`live:${key}`)
    const instrument = guides ? nobodyRendersGuideMessage : nobodyRendersMessage
    notices.warn(
      `nobody:${key}`,
      devices[0]!,
      kind === 'effect' ? nobodyRendersEffectMessage : instrument,
    )
  }
}
