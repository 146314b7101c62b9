// Cuts the passages of a long clip, or of a bus's song. One is cut again when more of the song ran into it.
import { setImmediate as nextTurn } from 'node:timers/promises'
import { passageSig } from '../../render/index.ts'
import type { ClipStep } from '../sound/clip-captures.ts'
import { LEAD_IN_PASSAGES, storedPassages } from '../sound/passages.ts'
import type { Passage } from '../sound/passages.ts'
import { arrangementSound } from '../taps/cutters.ts'
import type { ClipSlice } from '../taps/cutters.ts'
import { arrangementOff } from '../taps/tap-index.ts'
import type { TapRun } from '../taps/tap-runs.ts'
import type { CaptureSharer, Take } from './capture-sharer.ts'
import { heldThrough } from './fingerprints.ts'
import type { Fingerprints, SigEntry } from './fingerprints.ts'
import type { ForeignSound } from './foreign-sound.ts'
import { arrangementWalls, whyNotArrangement } from './recording.ts'
import type { Recording } from './recording.ts'
import type { CaptureScope, CaptureTap } from './scope.ts'

export class PassageCutter {
  private readonly scope: CaptureScope
  private readonly fingerprints: Fingerprints
  private readonly foreign: ForeignSound
  private readonly sharer: CaptureSharer

  constructor(
    scope: CaptureScope,
    fingerprints: Fingerprints,
    foreign: ForeignSound,
    sharer: CaptureSharer,
  ) {
    this.scope = scope
    this.fingerprints = fingerprints
    this.foreign = foreign
    this.sharer = sharer
  }

  async cut(
    tap: CaptureTap,
    at: ClipStep,
    clip: ClipSlice,
    passages: readonly Passage[],
    recording: Recording,
  ): Promise<void> {
    if (!('arr' in clip.where)) return
    const { arr } = clip.where
    const slices = passages.map(({ at: beat, len, last }) => {
      const start = arr + beat
      return { ...clip, where: { arr: start }, length: len, next: last ? clip.next : start + len }
    })
    const made = storedPassages(at.one, at.step)
    for (const passage of passages) {
      const { k } = passage
      const most = tap.dry ? 0 : Math.min(k, LEAD_IN_PASSAGES)
      const history = this.fingerprints.of(at, k)
      const sig = passageSig(at.one, at.step, k)
      let bestLead = made.has(k) ? (made.get(k)!.lead ?? 0) : -1
      let best: Take | undefined
      for (const run of recording.runs) {
        if (bestLead >= most || !this.scope.loop.started) break
        const walls = arrangementWalls(run, slices[k]!)
        const entry = walls && heldThrough(history, ...walls)
        if (!walls || entry?.sig !== sig || this.foreign.heardBy(tap, at, run, walls[0], k))
          continue
        const ranIn = (before: ClipSlice): boolean => {
          const from = arrangementWalls(run, before)?.[0]
          return (
            from !== undefined &&
            !arrangementOff(recording.log, from, walls[1]).why &&
            heldThrough(history, from, walls[1]) === entry
          )
        }
        let lead = 0
        while (lead < most && ranIn(slices[k - lead - 1]!)) lead++
        const take = lead > bestLead && this.take(run, slices[k]!, passage, entry, recording)
        if (take) [best, bestLead] = [take, lead]
        await nextTurn()
      }
      if (best)
        await this.sharer.sharePassage(tap, clip.id, passage, best, tap.dry ? undefined : bestLead)
    }
  }

  private take(
    run: TapRun,
    slice: ClipSlice,
    { last }: Passage,
    entry: SigEntry,
    { read, log, stillRings }: Recording,
  ): Take | undefined {
    const sound = arrangementSound(run, slice, read)
    if (!sound || whyNotArrangement(log, sound) || (last && stillRings(run, sound)))
      return undefined
    const history = [entry]
    return heldThrough(history, sound.wall0, sound.wall1) ? { sound, entry } : undefined
  }
}
