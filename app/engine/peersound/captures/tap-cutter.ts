// Decides which stretch of a tap's recording is the sound of which clip.
import { setImmediate as nextTurn } from 'node:timers/promises'
import { liveNoteExpressionPlayed, liveNoteExpressionReady } from '../../live/index.ts'
import { carriesExpression, keptCapture } from '../../render/index.ts'
import { captureArmedMessage } from '../messages/index.ts'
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
import { heldThrough } from './fingerprints.ts'
import type { Fingerprints } from './fingerprints.ts'
import type { ForeignSound } from './foreign-sound.ts'
import { PassageCutter } from './passage-cutter.ts'
import { arrangementWalls, readRecording, spanText, whyNotArrangement } from './recording.ts'
import type { Recording } from './recording.ts'
import { olderText, refusalText, soundText } from './refusals.ts'
import type { Refusal } from './refusals.ts'
import { needersOf, tapKey } from './scope.ts'
import type { CaptureScope, CaptureTap } from './scope.ts'
import type { TapFolders } from './tap-folders.ts'

/** As much as is rendered outside Live. */
const LONGEST_CLIP_MS = 600_000

/**
 * Keyed by the `how` that expressionUnheard works out: `missing` when this Live isn't ready for
 * note expression at all, `untold` when it is but `connected` has no start time for it.
 */
const EXPRESSION_NOTICES = {
  missing:
    "your Live hasn't got this clip's notes' own expression (their pitch bend, slide and pressure: Vantoro can't set it in your Live), so its sound isn't shared from your Live.",
  untold:
    "restart Live to share this clip's sound. Until then your Live plays it without its notes' own expression (their pitch bend, slide and pressure): it still runs the Vantoro it had before Vantoro was updated.",
}

/**
 * A take that passed every check in `hear`. `chunks` and `span` are only words for the journal;
 * the choice between takes rests on `entry` and `sound.tailCut`.
 */
interface Heard extends Take {
  chunks: string
  span: string
}

/**
 * Expects the winner first. With the same entry on both sides a whole tail may have decided it,
 * and when both tails are cut the earlier take simply stays.
 */
function whatIsBetter({ entry, sound }: Heard, passedOver: Heard): string {
  if (entry !== passedOver.entry) return `a newer one's (${shortSig(entry.sig)})`
  return sound.tailCut ? 'it too' : 'it too, rung to its end'
}

/**
 * Goes from a tap's chunks to shared sounds: cutTap skips a pass when nothing changed, cutClips
 * walks the clips that lack a current sound, bestOf ranks the takes, and `hear` cuts one take and
 * has refusalOf judge it. Clips in passages go to the PassageCutter instead. `connected` has to
 * run on each connection, since without it live takes of clips with note expression are refused.
 */
export class TapCutter {
  private readonly scope: CaptureScope
  private readonly folders: TapFolders
  private readonly fingerprints: Fingerprints
  private readonly foreign: ForeignSound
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
    foreign: ForeignSound,
  ) {
    this.scope = scope
    this.folders = folders
    this.fingerprints = fingerprints
    this.foreign = foreign
    // Forgetting the tap's state makes the next cutTap go through the same chunks again, even if
    // neither they nor the document changed.
    this.sharer = new CaptureSharer(scope, (key) => this.cutStates.delete(key))
    this.passages = new PassageCutter(scope, fingerprints, foreign, this.sharer)
  }

  connected(): void {
    const {
      bridge: { welcome },
      clock,
    } = this.scope.ctx
    // A reconnection to the same process keeps the old `since`, so takes recorded before it still
    // count. Another pid starts the time anew, because what was recorded earlier came from a
    // different process.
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
    // `rolling` is part of the state, so the same chunks are gone through once more when the song
    // stops, which gives takes that were held back as still ringing another chance.
    const state = `${names.join()}|${ctx.client.doc.checksum()}|${rolling}`
    if (names.length === 0 || this.cutStates.get(key) === state) return
    // Set before the await, so that a second call with the same state returns at once while this
    // one is still cutting. A failure takes it back, and the next call tries again.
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
    // The longest waiting clip in beats, or 0 for a dry tap or clips with `along`, which leaves
    // chunkKeepMs alone. At tempo 120, 16 beats add 16 * 60000 / 120 = 8000 ms; 2000 beats would
    // add 1000000 ms and are held to 600000.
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
    // Signatures whose current sound went out in this pass. One share serves all waiting clips
    // with that signature, so the later ones are skipped.
    const sharedSigs = new Set<string>()
    for (const at of waiting) {
      // The loop may have been stopped during the awaits of the clip before.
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
        // An older sound goes to this clip alone and isn't put in sharedSigs, so other clips
        // waiting for the same signature still look for a take of their own.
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
    // A rank is a place in the history, where a later index is newer. Where the walls or the entry
    // can't be told before cutting, the take gets the highest rank, so that it is read rather than
    // passed over unheard. The history isn't empty here: cutClips has checked.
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
      // Ranks only go down from here, so the first take that can't win ends the search. With three
      // fingerprints and ranks 2, 2, 0, a whole tail at index 2 stops before the second take; a
      // cut tail lets the second be read, and rank 0 then stops it.
      if (rank < found || (rank === found && !best?.sound.tailCut)) break
      const heard = this.hear(tap, at, slice, run, recording)
      if (!heard) continue
      // Cutting runs without a pause, so other work gets a turn between takes.
      await nextTurn()
      const isNewer = history.indexOf(heard.entry) > found
      // A newer entry wins even with its tail cut. For the same entry, a take with its whole tail
      // replaces the best so far.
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
    // An offline run is rendered for one role. A run for another clip is no fault of this one, so
    // it is left out without a word in the journal.
    if (offline && roles.get(run) !== (inArrangement ? ARRANGEMENT_ROLE : slice.id))
      return undefined
    const chunks = recording.chunksOf(run, slice)
    // Puts the reason in the journal and gives undefined, upon which bestOf goes on to the next
    // take.
    const refuse = (refusal: Refusal, span?: string): undefined => {
      if (refusal.is === 'armed' && !tap.dry) this.tellArmed(tap)
      const heard = span === undefined ? chunks : `${chunks} (${span})`
      this.scope.journal.decide(`${this.scope.where(slice.id)}: ${heard}: ${refusalText(refusal)}`)
    }
    const unheard = this.expressionUnheard(at, run)
    if (unheard) return refuse(unheard)

    const walls = arrangementWalls(run, slice)
    // Where the walls are known beforehand, a take that would be refused is dropped before any of
    // its audio is read.
    if (walls) {
      const [wall0, wall1] = walls
      const refusal = this.refusalOf(tap, at, run, walls, arrangementOff(log, ...walls).why)
      const times = { wall0, wall1, tailCut: false }
      if (refusal) return refuse(refusal, spanText(slice, run, (wall1 - wall0) / 1000, times))
    }
    const reasons: string[] = []
    const tell = (reason: string): void => void reasons.push(reason)
    // An offline session run has its own cutter; a live one leaves `cutter` false and goes to
    // sessionSound, which needs the log as well.
    const cutter = inArrangement ? arrangementSound : offline && renderedSessionSound
    const sound = cutter
      ? cutter(run, slice, read, tell)
      : sessionSound(run, slice, log, read, tell)
    if (!sound) return reasons.length > 0 ? refuse({ is: 'uncut', reasons }) : undefined
    // Not a refusal, so nothing is told: the take can come up again once new chunks or the end of
    // `rolling` change the state in cutTap.
    if (recording.stillRings(run, sound)) return undefined
    const span = spanText(slice, run, secondsOf(sound), sound)
    const off = inArrangement && !offline ? whyNotArrangement(log, sound) : undefined
    const { wall0, wall1 } = sound
    // Judged again by the walls of the sound itself, which for takes without walls beforehand is
    // the first time.
    const refusal = this.refusalOf(tap, at, run, [wall0, wall1], off)
    if (refusal) return refuse(refusal, span)
    // There is an entry: refusalOf has just looked up the same walls and would have refused with
    // `changed` otherwise.
    const entry = heldThrough(this.fingerprints.of(at), wall0, wall1)!
    return { sound, entry, span, chunks }
  }

  /** What the clip was before its last edit is better to hear than a guide sound. */
  private refusalOf(
    tap: CaptureTap,
    at: ClipStep,
    run: TapRun,
    [wall0, wall1]: [number, number],
    off: string | undefined,
  ): Refusal | undefined {
    const {
      one: { clip },
      step: { deviceId, sig: current },
    } = at
    const history = this.fingerprints.of(at)
    const entry = heldThrough(history, wall0, wall1)
    // The order decides which reason is told: a take that Live played from elsewhere is refused as
    // such, even if the clip also changed meanwhile.
    if (off) return { is: 'elsewhere', why: off }
    if (!entry) return { is: 'changed', history, wall0, wall1 }
    const foreign = this.foreign.heardBy(tap, at, run, wall0)
    if (foreign) return { is: foreign }
    if (entry.sig === current) return undefined
    // From here on the sound is an older one, which a dry tap doesn't share.
    if (tap.dry) return { is: 'older', entry, current }
    const sig = keptCapture(clip, deviceId)?.sig
    const isSame = sig === entry.sig
    // Somebody replaced it by one that this Live may have missed: the two would go on by turns.
    const isReplaced = sig !== undefined && entry.wasKept
    // A signature can return when an edit is undone, so its last place counts. With history A, B,
    // A, C and A kept, a take of B at index 1 is refused, as A was last seen at index 2. With
    // nothing kept the search gives -1 and the older sound is accepted.
    const isNewer = history.findLastIndex((other) => other.sig === sig) > history.indexOf(entry)
    return isSame || isReplaced || isNewer
      ? { is: 'older', entry, current, kept: { sig, isSame } }
      : undefined
  }

  private expressionUnheard({ one: { clip } }: ClipStep, run: TapRun): Refusal | undefined {
    const { ctx, notices } = this.scope
    const here = liveNoteExpressionReady(ctx.bridge.welcome)
    // A live take counts from its first piece, which must not be older than `since`; an unknown
    // `since` becomes Infinity and rules out each live take. An offline run needs only that Live
    // is ready now.
    const isHeard =
      run.mode === 'offline' ? here : run.pieces[0]!.wall >= (this.expression?.since ?? Infinity)
    if (isHeard || !carriesExpression(ctx.client.doc, clip)) return undefined
    // The take is merely older than `since`, and a new one will do, so the person gets no notice.
    if (here && this.expression) return { is: 'expression', how: 'early' }
    const how = here ? 'untold' : 'missing'
    notices.info(`expr-${how}`, clip.id, (where) => `${where}: ${EXPRESSION_NOTICES[how]}`)
    return { is: 'expression', how }
  }

  private tellArmed(tap: CaptureTap): void {
    const { ctx, notices } = this.scope
    const { deviceId } = tap
    notices.info(`tap-armed:${tapKey(tap)}`, deviceId, (where) =>
      captureArmedMessage(where, needersOf(ctx, deviceId)),
    )
  }
}
