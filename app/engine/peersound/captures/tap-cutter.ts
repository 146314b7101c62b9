// Decides which stretch of a tap's recording is the sound of which clip.
import { liveNoteExpressionPlayed, liveNoteExpressionReady } from '../../live/index.ts'
import { carriesExpression, keptCapture, passageSig } from '../../render/index.ts'
import { shortSig, stepsAt } from '../sound/clip-captures.ts'
import type { ClipStep } from '../sound/clip-captures.ts'
import { LEAD_IN_PASSAGES, passagesOf, storedPassages } from '../sound/passages.ts'
import type { Passage } from '../sound/passages.ts'
import { secondsOf } from '../sound/wav.ts'
import { arrangementSound, beatText, renderedSessionSound, sessionSound } from '../taps/cutters.ts'
import type { ClipSlice, CutSound } from '../taps/cutters.ts'
import { ARRANGEMENT_ROLE, renderRoles } from '../taps/render-passes.ts'
import { wallAtBeat } from '../taps/run-maps.ts'
import { arrangementOff, chunkReader } from '../taps/tap-index.ts'
import type { ChunkReader, SessionLaunch } from '../taps/tap-index.ts'
import { runsOf } from '../taps/tap-runs.ts'
import type { TapRun } from '../taps/tap-runs.ts'
import { CaptureSharer } from './capture-sharer.ts'
import type { Take } from './capture-sharer.ts'
import { slicesOf } from './clip-slices.ts'
import { heldThrough, notHeld } from './fingerprints.ts'
import type { Fingerprints, History } from './fingerprints.ts'
import { tapKey, timeOfDay } from './scope.ts'
import type { CaptureScope, CaptureTap } from './scope.ts'
import type { TapFolders } from './tap-folders.ts'

const SILENCE_WHY =
  "the tap heard only exact silence over it, and Vantoro in this Live doesn't say whether the track played its Arrangement clips"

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

/** What one tap has recorded. */
interface Recording {
  runs: TapRun[]
  read: ChunkReader
  log: SessionLaunch[]
  roles: Map<TapRun, string>
  chunksOf: (run: TapRun) => string
  /** The rest of its tail is still to be recorded. */
  stillRings: (run: TapRun, sound: CutSound) => boolean
}

interface Heard extends Take {
  chunks: string
  span: string
}

/** Why a sound that was heard in real time is not the Arrangement's. */
function whyNotArrangement(
  log: readonly SessionLaunch[],
  { frames, wall0, wall1 }: CutSound,
): string | undefined {
  const { why, known } = arrangementOff(log, wall0, wall1)
  return why ?? (!known && frames.every((sample) => sample === 0) ? SILENCE_WHY : undefined)
}

function spanText({ where }: ClipSlice, run: TapRun, sound: CutSound): string {
  const seconds = secondsOf(sound)
  const length = (seconds * run.pieces[0]!.tempo) / 60
  const beats =
    'arr' in where ? `beats ${beatText(where.arr)} to ${beatText(where.arr + length)}, ` : ''
  return `${beats}${seconds.toFixed(3)} s heard ${timeOfDay(sound.wall0)} to ${timeOfDay(sound.wall1)}${sound.tailCut ? ', its tail cut' : ''}`
}

export class TapCutter {
  private readonly scope: CaptureScope
  private readonly folders: TapFolders
  private readonly fingerprints: Fingerprints
  private readonly sharer: CaptureSharer
  /** By tap key: its chunks and the document, as of the last cut. */
  private readonly cutStates = new Map<string, string>()
  /** Since when this process of Live is known to play the expression that the app sets. */
  private expression: { since: number; pid: unknown } | undefined

  constructor(scope: CaptureScope, folders: TapFolders, fingerprints: Fingerprints) {
    this.scope = scope
    this.folders = folders
    this.fingerprints = fingerprints
    this.sharer = new CaptureSharer(scope, (key) => this.cutStates.delete(key))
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
    const names = this.folders.chunkNames(tap.link)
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

  /** Each sound is shared before the next is read, so that only one is in memory. */
  private async cutClips(tap: CaptureTap, names: string[], rolling: boolean): Promise<void> {
    const { ctx, model, loop, journal, where } = this.scope
    const waiting = stepsAt(this.scope, tap.trackId, tap.deviceId).filter(
      ({ step }) => !step.current,
    )
    if (waiting.length === 0) return
    const slices = slicesOf(ctx, model.liveRendersOf(ctx.client.doc, tap.trackId).clips)
    const recording = this.read(tap, names, [...slices.values()], rolling)
    const sharedSigs = new Set<string>()
    for (const at of waiting) {
      if (!loop.started) return
      const { one, step } = at
      const { id } = one.clip
      const [slice, history] = [slices.get(id), this.fingerprints.of(at)]
      const passages = tap.dry || one.along ? passagesOf(one.clip, one.playback) : []
      if (passages.length > 0) {
        if (slice) await this.cutPassages(tap, at, slice, passages, recording)
      } else if (sharedSigs.has(step.sig)) continue
      else if (history.length === 0)
        journal.decide(`${where(id)}: not cut: its fingerprint wasn't seen yet`)
      else if (!slice) {
        journal.decide(
          `${where(id)}: not cut: where it is isn't known here (an Arrangement clip without a start, or a scene this Live hasn't)`,
        )
      } else {
        const best = this.bestOf(at, slice, history, recording)
        if (!best) continue
        const { sig, since, margin } = best.entry
        const credit = `${where(id)}: ${best.chunks} (${best.span}): the sound of fingerprint ${shortSig(sig)} (it held from ${timeOfDay(since)}, margin ${margin} ms)`
        if (sig !== step.sig) {
          await this.keepOlder(tap, at, best, credit)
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

  private read(
    { link }: CaptureTap,
    listed: string[],
    slices: ClipSlice[],
    rolling: boolean,
  ): Recording {
    const chunks = this.folders.readChunks(link, listed)
    const names = chunks.map(({ name }) => name)
    const runs = runsOf(chunks.map(({ index }) => index))
    const chunksOf = ({ pieces }: TapRun): string => {
      const own = [...new Set(pieces.map(({ chunk }) => names[chunk]))]
      return `${own.length > 1 ? 'chunks' : 'chunk'} ${own.join(', ')}`
    }
    const roles = renderRoles(slices, runs, names, (run, text) =>
      this.scope.journal.decide(`Live's render in ${chunksOf(run)}: ${text}`),
    )
    // A capture is never replaced under its fingerprint: one taken too early would lack its tail for good.
    const stillRings = (run: TapRun, { wall1 }: CutSound): boolean =>
      rolling &&
      run.mode === 'realtime' &&
      run === runs.at(-1) &&
      wall1 >= wallAtBeat(run, run.to)! - 1
    return {
      runs,
      roles,
      chunksOf,
      stillRings,
      log: this.folders.sessionLog(link),
      read: chunkReader(chunks.map(({ wav }) => wav)),
    }
  }

  /** Of the newest fingerprint that was heard, with its whole tail if there is such a sound. */
  private bestOf(
    at: ClipStep,
    slice: ClipSlice,
    history: History,
    recording: Recording,
  ): Heard | undefined {
    const { journal, where } = this.scope
    const heard = recording.runs.flatMap(
      (run) => this.hear(at, slice, history, run, recording) ?? [],
    )
    const rank = ({ entry, sound }: Heard): number =>
      2 * history.indexOf(entry) + (sound.tailCut ? 0 : 1)
    const [best, ...others] = heard.sort((a, b) => rank(b) - rank(a))
    for (const { chunks, span, entry } of others) {
      const has =
        entry === best!.entry
          ? 'it too, rung to its end'
          : `a newer one's (${shortSig(best!.entry.sig)})`
      journal.decide(
        `${where(slice.id)}: ${chunks} (${span}): the sound of fingerprint ${shortSig(entry.sig)}, not taken: ${best!.chunks} has ${has}`,
      )
    }
    return best
  }

  private hear(
    at: ClipStep,
    slice: ClipSlice,
    history: History,
    run: TapRun,
    recording: Recording,
  ): Heard | undefined {
    const { read, log, roles } = recording
    const [inArrangement, offline] = ['arr' in slice.where, run.mode === 'offline']
    if (offline && roles.get(run) !== (inArrangement ? ARRANGEMENT_ROLE : slice.id))
      return undefined
    const refuse = (text: string): undefined =>
      void this.scope.journal.decide(
        `${this.scope.where(slice.id)}: ${recording.chunksOf(run)}${text}`,
      )
    const unheard = this.expressionUnheard(at, run)
    if (unheard) return refuse(`: not its sound: ${unheard}`)

    const reasons: string[] = []
    const why = (reason: string): void => void reasons.push(reason)
    const cutter = inArrangement ? arrangementSound : offline && renderedSessionSound
    const sound = cutter ? cutter(run, slice, read, why) : sessionSound(run, slice, log, read, why)
    if (!sound) return reasons.length > 0 ? refuse(`: not cut: ${reasons.join('; ')}`) : undefined
    if (recording.stillRings(run, sound)) return undefined
    const span = spanText(slice, run, sound)
    const off = inArrangement && !offline ? whyNotArrangement(log, sound) : undefined
    const entry = heldThrough(history, sound.wall0, sound.wall1)
    if (off || !entry)
      return refuse(
        ` (${span}): not its sound: ${off ?? notHeld(history, sound.wall0, sound.wall1)}`,
      )
    return { sound, entry, span, chunks: recording.chunksOf(run) }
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

  /** What the clip was before its last edit is better to hear than a guide sound. */
  private async keepOlder(
    tap: CaptureTap,
    at: ClipStep,
    take: Take,
    credit: string,
  ): Promise<void> {
    const {
      one: { clip },
      step,
    } = at
    const text = `${credit}, an older one (the clip's is ${shortSig(step.sig)} now)`
    const drop = (why: string): void => void this.scope.journal.decide(`${text}: not kept (${why})`)
    if (tap.dry) return drop('the sound that arrives at a place is wanted as it is now')
    const history = this.fingerprints.of(at)
    const kept = keptCapture(clip, step.deviceId)?.sig
    const isSame = kept === take.entry.sig
    if (isSame || history.findLastIndex(({ sig }) => sig === kept) > history.indexOf(take.entry)) {
      return drop(`its last capture, ${shortSig(kept)}, is ${isSame ? 'that one' : 'newer'}`)
    }
    await this.sharer.share(tap, take, [clip.id], false, text)
  }

  /** A tap's passage is replaced by one that more of the song ran into. */
  private async cutPassages(
    tap: CaptureTap,
    at: ClipStep,
    slice: ClipSlice,
    passages: Passage[],
    { runs, read, log, stillRings }: Recording,
  ): Promise<void> {
    if (!('arr' in slice.where)) return
    const start = slice.where.arr
    const made = storedPassages(at.one, at.step)
    const soundOf = (run: TapRun, { at: beat, len, last }: Passage): CutSound | null => {
      const next = last ? slice.next : start + beat + len
      return arrangementSound(
        run,
        { ...slice, where: { arr: start + beat }, length: len, next },
        read,
      )
    }
    for (const passage of passages) {
      const { k } = passage
      const most = tap.dry ? 0 : Math.min(k, LEAD_IN_PASSAGES)
      const [history, sig] = [this.fingerprints.of(at, k), passageSig(at.one, at.step, k)]
      let bestLead = made.has(k) ? (made.get(k)!.lead ?? 0) : -1
      let best: Take | undefined
      for (const run of runs) {
        if (bestLead >= most || !this.scope.loop.started) break
        const sound = run.mode === 'realtime' && soundOf(run, passage)
        const entry =
          sound && !whyNotArrangement(log, sound) && heldThrough(history, sound.wall0, sound.wall1)
        if (!sound || !entry || entry.sig !== sig || (passage.last && stillRings(run, sound)))
          continue
        const ranIn = (before: CutSound | null): boolean =>
          before !== null &&
          !arrangementOff(log, before.wall0, sound.wall1).why &&
          heldThrough(history, before.wall0, sound.wall1) === entry
        let lead = 0
        while (lead < most && ranIn(soundOf(run, passages[k - lead - 1]!))) lead++
        if (lead > bestLead) [best, bestLead] = [{ sound, entry }, lead]
      }
      if (best)
        await this.sharer.sharePassage(tap, slice.id, passage, best, tap.dry ? undefined : bestLead)
    }
  }
}
