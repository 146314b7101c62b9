// Decides which stretch of a tap's recording is the sound of which clip.
import { setImmediate as nextTurn } from 'node:timers/promises'
import { liveNoteExpressionPlayed, liveNoteExpressionReady } from '../../live/index.ts'
import { carriesExpression, keptCapture } from '../../render/index.ts'
import { isWaiting, shortSig, stepsAt } from '../sound/clip-captures.ts'
import type { ClipStep } from '../sound/clip-captures.ts'
import { passagesOf } from '../sound/passages.ts'
import { secondsOf } from '../sound/wav.ts'
import { arrangementSound, renderedSessionSound, sessionSound } from '../taps/cutters.ts'
import type { ClipSlice } from '../taps/cutters.ts'
import { ARRANGEMENT_ROLE } from '../taps/render-passes.ts'
import { arrangementOff } from '../taps/tap-index.ts'
import type { TapRun } from '../taps/tap-runs.ts'
import { CaptureSharer } from './capture-sharer.ts'
import type { Take } from './capture-sharer.ts'
import { slicesOf } from './clip-slices.ts'
import { heldThrough, notHeld } from './fingerprints.ts'
import type { Fingerprints, SigEntry } from './fingerprints.ts'
import { PassageCutter } from './passage-cutter.ts'
import { arrangementWalls, readRecording, spanText, whyNotArrangement } from './recording.ts'
import type { Recording } from './recording.ts'
import { tapKey, timeOfDay } from './scope.ts'
import type { CaptureScope, CaptureTap } from './scope.ts'
import type { StandInSounds } from './stand-in-sounds.ts'
import type { TapFolders } from './tap-folders.ts'

/** As much as is rendered outside Live. */
const LONGEST_CLIP_MS = 600_000

const EXPRESSION = {
  missing: {
    why: "this Live hasn't got its notes' own expression (Vantoro doesn't set it here)",
    notice:
      "your Live hasn't got this clip's notes' own expression (their pitch bend, slide and pressure: Vantoro can't set it in your Live), so its sound isn't shared from your Live.",
  },
  untold: {
    why: "its notes' own expression wasn't played (Vantoro in this Live doesn't tell a clip of the expression it sets: Live not restarted since an update)",
    notice:
      "restart Live to share this clip's sound. Until then your Live plays it without its notes' own expression (their pitch bend, slide and pressure): it still runs the Vantoro it had before Vantoro was updated.",
  },
}
const EARLY_WHY =
  "heard before Vantoro in this Live was known to tell a clip of its notes' own expression (Live restarted, or paired again, since)"

const STAND_IN_WHY =
  "what stands in for a plug-in before it didn't play the clip's current sound yet"

interface Heard extends Take {
  chunks: string
  span: string
}

const soundText = ({ sig, since, margin }: SigEntry): string =>
  `the sound of fingerprint ${shortSig(sig)} (it held from ${timeOfDay(since)}, margin ${margin} ms)`

const olderText = (current: string): string =>
  `an older one (the clip's is ${shortSig(current)} now)`

function whatIsBetter({ entry, sound }: Heard, passedOver: Heard): string {
  if (entry !== passedOver.entry) return `a newer one's (${shortSig(entry.sig)})`
  return sound.tailCut ? 'it too' : 'it too, rung to its end'
}

export class TapCutter {
  private readonly scope: CaptureScope
  private readonly folders: TapFolders
  private readonly fingerprints: Fingerprints
  private readonly standIns: StandInSounds
  private readonly sharer: CaptureSharer
  private readonly passages: PassageCutter
  /** By tap key: its chunks and the document, as of the last cut. */
  private readonly cutStates = new Map<string, string>()
  /** Since when this process of Live is known to play the expression that the app sets. */
  private expression: { since: number; pid: unknown } | undefined

  constructor(
    scope: CaptureScope,
    folders: TapFolders,
    fingerprints: Fingerprints,
    standIns: StandInSounds,
  ) {
    this.scope = scope
    this.folders = folders
    this.fingerprints = fingerprints
    this.standIns = standIns
    this.sharer = new CaptureSharer(scope, (key) => this.cutStates.delete(key))
    this.passages = new PassageCutter(scope, fingerprints, standIns, this.sharer)
  }

  connected(): void {
    const {
      bridge: { welcome },
      clock,
    } = this.scope.ctx
    if (!liveNoteExpressionPlayed(welcome)) this.expression = undefined
    else if (!this.expression || this.expression.pid !== welcome?.pid)
      this.expression = { since: clock.now(), pid: welcome?.pid }
  }

  stop(): void {
    this.sharer.stop()
  }

  /** `rolling`: the song plays, or its last chunk may not be written yet. */
  async cutTap(tap: CaptureTap, rolling: boolean): Promise<void> {
    const { ctx } = this.scope
    const key = tapKey(tap)
    this.sharer.adopt(tap)
    if (this.sharer.owedCut(key)) return
    const names = this.folders.chunkNames(tap.link, this.keptMs(tap))
    const state = `${names.join()}|${ctx.client.doc.checksum()}|${rolling}`
    if (names.length === 0 || this.cutStates.get(key) === state) return
    this.cutStates.set(key, state)
    try {
      await this.cutClips(tap, names, rolling)
    } catch (error) {
      this.cutStates.delete(key)
      throw error
    }
  }

  /** A clip that isn't cut in passages is cut once all of it has played. */
  private keptMs(tap: CaptureTap): number {
    const { ctx, model, timings } = this.scope
    const { tempo } = model.liveRendersOf(ctx.client.doc, tap.trackId).timing
    const longest = stepsAt(this.scope, tap.trackId, tap.deviceId)
      .filter((at) => isWaiting(at) && !tap.dry && !at.one.along)
      .reduce((most, { one }) => Math.max(most, one.playback.length), 0)
    return timings.chunkKeepMs + Math.min((longest * 60_000) / tempo, LONGEST_CLIP_MS)
  }

  /** Each sound is shared before the next is read, so that only one is in memory. */
  private async cutClips(tap: CaptureTap, names: string[], rolling: boolean): Promise<void> {
    const { ctx, model, loop, journal, where } = this.scope
    const waiting = stepsAt(this.scope, tap.trackId, tap.deviceId).filter(
      ({ step }) => !step.current,
    )
    if (waiting.length === 0) return
    const slices = slicesOf(ctx, model.liveRendersOf(ctx.client.doc, tap.trackId).clips)
    const recording = readRecording({
      folders: this.folders,
      link: tap.link,
      listed: names,
      slices: [...slices.values()],
      rolling,
      decide: (text) => void journal.decide(text),
    })
    const sharedSigs = new Set<string>()
    for (const at of waiting) {
      if (!loop.started) return
      const { one, step } = at
      const { id } = one.clip
      const [slice, history] = [slices.get(id), this.fingerprints.of(at)]
      const passages = tap.dry || one.along ? passagesOf(one.clip, one.playback) : []
      if (passages.length > 0) {
        if (slice) await this.passages.cut(tap, at, slice, passages, recording)
      } else if (sharedSigs.has(step.sig)) continue
      else if (history.length === 0)
        journal.decide(`${where(id)}: not cut: its fingerprint wasn't seen yet`)
      else if (!slice) {
        journal.decide(
          `${where(id)}: not cut: where it is isn't known here (an Arrangement clip without a start, or a scene this Live hasn't)`,
        )
      } else {
        const best = await this.bestOf(tap, at, slice, recording)
        if (!best) continue
        const { sig } = best.entry
        const credit = `${where(id)}: ${best.chunks} (${best.span}): ${soundText(best.entry)}`
        if (sig !== step.sig) {
          await this.sharer.share(tap, best, [id], false, `${credit}, ${olderText(step.sig)}`)
          continue
        }
        sharedSigs.add(sig)
        const alike = waiting
          .filter((other) => other.step.sig === sig)
          .map((other) => other.one.clip.id)
        await this.sharer.share(tap, best, alike, true, `${credit}, the current one`)
      }
    }
  }

  /**
   * Of the newest fingerprint that was heard, with its whole tail if there is such a sound. Somebody who
   * loops four bars leaves dozens of takes: only those that may be the best are read.
   */
  private async bestOf(
    tap: CaptureTap,
    at: ClipStep,
    slice: ClipSlice,
    recording: Recording,
  ): Promise<Heard | undefined> {
    const { journal, where, loop } = this.scope
    const history = this.fingerprints.of(at)
    const rankIn = (run: TapRun): number => {
      const walls = arrangementWalls(run, slice)
      const entry = walls && heldThrough(history, ...walls)
      return entry ? history.indexOf(entry) : history.length - 1
    }
    const takes = recording.runs
      .map((run) => ({ run, rank: rankIn(run) }))
      .sort((a, b) => b.rank - a.rank)
    let best: Heard | undefined
    for (const { run, rank } of takes) {
      if (!loop.started) return undefined
      const found = best ? history.indexOf(best.entry) : -1
      if (rank < found || (rank === found && !best?.sound.tailCut)) break
      const heard = this.hear(tap, at, slice, run, recording)
      if (!heard) continue
      await nextTurn()
      const isNewer = history.indexOf(heard.entry) > found
      const isBetter = isNewer || (heard.entry === best?.entry && !heard.sound.tailCut)
      const passedOver = isBetter ? best : heard
      if (isBetter) best = heard
      if (best && passedOver) {
        journal.decide(
          `${where(slice.id)}: ${passedOver.chunks} (${passedOver.span}): the sound of fingerprint ${shortSig(passedOver.entry.sig)}, not taken: ${best.chunks} has ${whatIsBetter(best, passedOver)}`,
        )
      }
    }
    return best
  }

  private hear(
    tap: CaptureTap,
    at: ClipStep,
    slice: ClipSlice,
    run: TapRun,
    recording: Recording,
  ): Heard | undefined {
    const { read, log, roles } = recording
    const [inArrangement, offline] = ['arr' in slice.where, run.mode === 'offline']
    if (offline && roles.get(run) !== (inArrangement ? ARRANGEMENT_ROLE : slice.id))
      return undefined
    const chunks = recording.chunksOf(run, slice)
    const refuse = (text: string): undefined =>
      void this.scope.journal.decide(`${this.scope.where(slice.id)}: ${chunks}${text}`)
    const unheard = this.expressionUnheard(at, run)
    if (unheard) return refuse(`: not its sound: ${unheard}`)

    const walls = arrangementWalls(run, slice)
    if (walls) {
      const [wall0, wall1] = walls
      const why = this.whyUseless(tap, at, wall0, wall1, arrangementOff(log, ...walls).why)
      const times = { wall0, wall1, tailCut: false }
      if (why) return refuse(` (${spanText(slice, run, (wall1 - wall0) / 1000, times)}): ${why}`)
    }
    const reasons: string[] = []
    const tell = (reason: string): void => void reasons.push(reason)
    const cutter = inArrangement ? arrangementSound : offline && renderedSessionSound
    const sound = cutter
      ? cutter(run, slice, read, tell)
      : sessionSound(run, slice, log, read, tell)
    if (!sound) return reasons.length > 0 ? refuse(`: not cut: ${reasons.join('; ')}`) : undefined
    if (recording.stillRings(run, sound)) return undefined
    const span = spanText(slice, run, secondsOf(sound), sound)
    const off = inArrangement && !offline ? whyNotArrangement(log, sound) : undefined
    const why = this.whyUseless(tap, at, sound.wall0, sound.wall1, off)
    if (why) return refuse(` (${span}): ${why}`)
    const entry = heldThrough(this.fingerprints.of(at), sound.wall0, sound.wall1)!
    return { sound, entry, span, chunks }
  }

  /** What the clip was before its last edit is better to hear than a guide sound. */
  private whyUseless(
    tap: CaptureTap,
    at: ClipStep,
    wall0: number,
    wall1: number,
    off: string | undefined,
  ): string | undefined {
    const {
      one: { clip },
      step,
    } = at
    const history = this.fingerprints.of(at)
    const entry = heldThrough(history, wall0, wall1)
    if (off || !entry) return `not its sound: ${off ?? notHeld(history, wall0, wall1)}`
    if (!this.standIns.wereRight(tap, at, wall0)) return `not its sound: ${STAND_IN_WHY}`
    if (entry.sig === step.sig) return undefined
    const text = `${soundText(entry)}, ${olderText(step.sig)}: not kept`
    if (tap.dry) return `${text} (the sound that arrives at a place is wanted as it is now)`
    const kept = keptCapture(clip, step.deviceId)?.sig
    const isSame = kept === entry.sig
    // Somebody replaced it by one that this Live may have missed: the two would go on by turns.
    const isReplaced = kept !== undefined && entry.wasKept
    const isNewer = history.findLastIndex(({ sig }) => sig === kept) > history.indexOf(entry)
    return isSame || isReplaced || isNewer
      ? `${text} (its last capture, ${shortSig(kept)}, is ${isSame ? 'that one' : 'newer'})`
      : undefined
  }

  private expressionUnheard({ one: { clip } }: ClipStep, run: TapRun): string | undefined {
    const { ctx, notices } = this.scope
    const here = liveNoteExpressionReady(ctx.bridge.welcome)
    const isHeard =
      run.mode === 'offline' ? here : run.pieces[0]!.wall >= (this.expression?.since ?? Infinity)
    if (isHeard || !carriesExpression(ctx.client.doc, clip)) return undefined
    if (here && this.expression) return EARLY_WHY
    const kind = here ? 'untold' : 'missing'
    notices.info(`expr-${kind}`, clip.id, (where) => `${where}: ${EXPRESSION[kind].notice}`)
    return EXPRESSION[kind].why
  }
}
