// What was cut becomes a shared file, named in its clips under the keys of the unit. A clip is looked up
// again after every wait.
import { join } from 'node:path'
import { errorCode, messageOf, nodePath, passageKey, plural } from '@vantoro/core'
import type { Cancel, FileRef } from '@vantoro/core'
import { announce } from '../../capture/index.ts'
import { keptCapture, passageSig, withTempo } from '../../render/index.ts'
import { plainReason } from '../../storage/index.ts'
import { setCapture, shortSig, stepsAt } from '../sound/clip-captures.ts'
import type { ClipStep } from '../sound/clip-captures.ts'
import { passageRef, passageText } from '../sound/passages.ts'
import type { Passage } from '../sound/passages.ts'
import { secondsOf, writeSoundOnce } from '../sound/wav.ts'
import type { CutSound } from '../taps/cutters.ts'
import type { SigEntry } from './fingerprints.ts'
import { tapKey } from './scope.ts'
import type { CaptureScope, CaptureTap } from './scope.ts'

const SLOW_ANNOUNCE_MS = 5000
const NOTABLE_ANNOUNCE_MS = 2000
const SHARE_AGAIN_MS = 30_000

export interface Take {
  sound: CutSound
  /** The fingerprint that held over it. */
  entry: SigEntry
}

export class CaptureSharer {
  private readonly scope: CaptureScope
  private readonly cutAgain: (key: string) => void
  /** By tap key: the count of the folder's answers when a file could not be written there. */
  private readonly owed = new Map<string, number>()
  private readonly retries = new Map<string, Cancel>()

  constructor(scope: CaptureScope, cutAgain: (key: string) => void) {
    this.scope = scope
    this.cutAgain = cutAgain
  }

  stop(): void {
    for (const cancel of this.retries.values()) cancel()
  }

  /** A copied or moved clip that sounds the same needs no capture of its own. */
  adopt({ trackId, deviceId }: CaptureTap): void {
    const { ctx, model, lost } = this.scope
    const pool = model.sessionCaptures(ctx.client.doc)
    for (const { one, step } of stepsAt(this.scope, trackId, deviceId)) {
      const ref = !one.along && !step.current && pool.get(step.sig)
      if (ref && !lost.has(ref)) setCapture(ctx, one.clip.id, deviceId, ref, step.sig)
    }
  }

  /** True while its cut waits for the output folder to come back. */
  owedCut(key: string): boolean {
    const {
      dir,
      ctx: {
        computer: { folders },
      },
    } = this.scope
    if (!this.owed.has(key)) return false
    const isSilent = folders.folderWatched(dir) && folders.folderAnswers === this.owed.get(key)
    if (isSilent || folders.folderKnownOut(dir)) return true
    this.owed.delete(key)
    this.cutAgain(key)
    return false
  }

  /** A sound that isn't `current` is kept as the clip's last capture. */
  async share(
    tap: CaptureTap,
    { sound, entry }: Take,
    clipIds: readonly string[],
    current: boolean,
    credit: string,
  ): Promise<void> {
    const { ctx, files, journal, loop, where } = this.scope
    const { trackId, deviceId } = tap
    const { sig, tempo } = entry
    if (!files) return void journal.decide(`${credit}: not shared (this app shares no files)`)
    const path = await this.write(tap, `cap-${sig}.wav`, sound, credit, true)
    if (!path) return
    const began = ctx.clock.monotonic()
    const { announced, done } = announce(files, path, () => loop.started)
    const cancel = ctx.clock.after(
      SLOW_ANNOUNCE_MS,
      () => journal.decide(`${credit}: its file isn't in the session yet after 5 s`),
      true,
    )
    const ref = await announced.finally(cancel).catch((error: unknown) => {
      if (!loop.started) return
      journal.decide(
        `${credit}: its file couldn't be shared (${messageOf(error)}): tried again in 30 s`,
      )
      this.retryLater(tapKey(tap))
    })
    if (!ref || !loop.started) return

    const now = new Map(stepsAt(this.scope, trackId, deviceId).map((at) => [at.one.clip.id, at]))
    const [put, skipped]: [string[], string[]] = [[], []]
    for (const id of clipIds) {
      const why = whySkipped(now.get(id), sig, current)
      if (why) skipped.push(`${where(id)}: ${why}`)
      else put.push(id)
    }
    for (const id of put) setCapture(ctx, id, deviceId, withTempo(ref, tempo), sig)
    if (!current && put.length > 0) entry.wasKept = true
    const took = ctx.clock.monotonic() - began
    const late =
      took > NOTABLE_ANNOUNCE_MS ? `; its file announced after ${(took / 1000).toFixed(1)} s` : ''
    const facts = `${secondsOf(sound).toFixed(3)} s; ${put.length === 1 ? 'the clip' : `${put.length} clips`}${late}`
    const how = current ? 'shared' : 'kept as its last capture until it is played again'
    const [nodeId] = put
    journal.decide(
      [`${credit}: ${nodeId ? `${how} (${facts})` : 'not put in any clip'}`, ...skipped].join('; '),
    )
    if (!nodeId) return
    ctx.log.info("shared a capture of Live's own sound", {
      clip: nodeId,
      device: deviceId,
      tailCut: sound.tailCut,
    })
    done.catch((error: unknown) => {
      const message = `Could not share the sound of ${nodePath(ctx.client.doc, nodeId)}: ${plainReason(error)}`
      if (loop.started) ctx.problem({ nodeId, code: 'file', message })
    })
  }

  /** A dry recorder's passage has no `lead`. */
  async sharePassage(
    tap: CaptureTap,
    clipId: string,
    passage: Passage,
    { sound, entry }: Take,
    lead: number | undefined,
  ): Promise<void> {
    const { ctx, files, journal, loop, where } = this.scope
    const { trackId, deviceId, dry } = tap
    const [{ sig, tempo }, { k }] = [entry, passage]
    if (!files) return
    const of = dry
      ? `what arrives at ${where(dry.last)}`
      : `${where(deviceId)} as this Live played it, ${plural(lead ?? 0, 'passage')} of the song before it`
    const what = `${where(clipId)}: ${passageText(passage)} of ${of}`
    const path = await this.write(
      tap,
      `pas-${sig}-${k}${lead ? `-${lead}` : ''}.wav`,
      sound,
      what,
      false,
    )
    if (!path) return
    let ref: FileRef
    try {
      ref = await announce(files, path, () => loop.started).announced
    } catch (error) {
      if (loop.started) journal.decide(`${what}: its file couldn't be shared (${messageOf(error)})`)
      return
    }
    if (!loop.started) return
    const now = stepsAt(this.scope, trackId, deviceId).find(({ one }) => one.clip.id === clipId)
    if (!now || passageSig(now.one, now.step, k) !== sig) {
      return void journal.decide(`${what}: not put in the clip (it changed meanwhile)`)
    }
    const props = { [passageKey(deviceId, k)]: passageRef(ref, sig, passage, tempo, lead) }
    ctx.submit({ op: 'set', id: clipId, props }, 'sync')
    journal.decide(
      `${what}: shared (${secondsOf(sound).toFixed(3)} s, fingerprint ${shortSig(sig)})`,
    )
  }

  private async write(
    tap: CaptureTap,
    name: string,
    sound: CutSound,
    what: string,
    warn: boolean,
  ): Promise<string | undefined> {
    const {
      ctx: { computer, log },
      dir,
      journal,
      loop,
    } = this.scope
    const path = join(dir, name)
    try {
      if (loop.started) await writeSoundOnce(path, sound, computer)
      return loop.started ? path : undefined
    } catch (cause) {
      const error = messageOf(cause)
      if (journal.decide(`${what}: its file couldn't be written (${error})`) && warn)
        log.warn('could not write a capture', { error })
      const isGone = errorCode(cause) === 'EPLACEGONE' || computer.folders.folderOutSync(dir)
      if (isGone) this.owed.set(tapKey(tap), computer.folders.folderAnswers)
      return undefined
    }
  }

  private retryLater(key: string): void {
    const { ctx, loop } = this.scope
    const again = (): void => {
      this.cutAgain(key)
      loop.schedule(0)
    }
    this.retries.get(key)?.()
    this.retries.set(key, ctx.clock.after(SHARE_AGAIN_MS, again, true))
  }
}

function whySkipped(at: ClipStep | undefined, sig: string, current: boolean): string | undefined {
  if (!at) return 'gone, or not this chain any more'
  const { one, step } = at
  if (keptCapture(one.clip, step.deviceId)?.sig === sig) return 'has it already'
  if (current && step.sig !== sig)
    return `its fingerprint changed meanwhile (to ${shortSig(step.sig)})`
  return !current && step.current ? 'it has a current capture now' : undefined
}
