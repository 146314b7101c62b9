// Where the notes that reach a lacking instrument can't be worked out from the clips, the Player in its
// place logs them. Once a clip was played whole they are shared, for a peer to render the clip from.
import { readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { messageOf } from '@vantoro/core'
import type { Cancel, Doc } from '@vantoro/core'
import { announce } from '../../capture/index.ts'
import type { SyncContext } from '../../context/index.ts'
import {
  arrangementStart,
  clipHasGroove,
  keptCapture,
  stepOf,
  withTempo,
} from '../../render/index.ts'
import type { ExactNote, OkLiveChain, RenderModel } from '../../render/index.ts'
import type { FileSync } from '../../storage/index.ts'
import type { LostFiles } from '../base/lost-files.ts'
import { hasOwnVersion } from '../base/own-versions.ts'
import type { NotePlayer } from '../base/ports.ts'
import { PassLoop } from '../passes/pass-loop.ts'
import { localPlayOf } from '../scores/score-text.ts'
import { clipsOn, isMuted, playerFolderOf, setCapture, shortSig } from '../sound/clip-captures.ts'
import { writeWhole } from '../sound/wav.ts'
import { arrivalOf, notesInText, notesOfSpan, parseNotesLog, wallAt } from './notes-log.ts'
import type { NotesRun } from './notes-log.ts'

/** A change takes this long to be in Live, or to be known here. */
const HELD_MS = 1500
const POLL_MS = 500
const AFTER_CHANGE_MS = 50
const SAME_FAILURE_MS = 60_000

export interface NotesInOptions {
  pollMs?: number
  heldMs?: number
}

export interface NotesInDeps {
  files: FileSync | undefined
  model: RenderModel
  lost: LostFiles
  /** The folder of the files that it writes. */
  dir: string
  players: () => readonly NotePlayer[]
  /** The nodes that Live has otherwise than the session. Of devices it asks those on these tracks. */
  behind: (trackIds: readonly string[]) => ReadonlySet<string>
}

/** A clip's arrival signature, as long as it holds: one that comes back after an undo is shared again. */
interface Arrival {
  sig: string
  since: number
  /** Its notes are shared, or being shared. */
  shared: boolean
}

const notesInName = (sig: string): string => `notesin-${sig.slice(0, 24)}.json`

export class NotesIn {
  private readonly ctx: SyncContext
  private readonly deps: NotesInDeps
  private readonly options: NotesInOptions
  private readonly loop: PassLoop
  /** By clip: of those that the last look found playing. */
  private arrivals = new Map<string, Arrival>()
  /** By track. */
  private readonly cleanSince = new Map<string, number>()
  private readonly logs = new Map<number, { stamp: string; runs: NotesRun[] }>()
  private lastFailure: { error: string; at: number } | undefined

  constructor(ctx: SyncContext, deps: NotesInDeps, options: NotesInOptions = {}) {
    this.ctx = ctx
    this.deps = deps
    this.options = options
    this.loop = new PassLoop({
      clock: ctx.clock,
      delayMs: AFTER_CHANGE_MS,
      pass: () => this.pass(),
      failed: (error) =>
        ctx.log.warn('the notes that came in could not be looked at', { error: messageOf(error) }),
    })
  }

  attach(): Cancel {
    const { loop, ctx } = this
    loop.start()
    const subscriptions = [
      ctx.client.on('change', () => loop.schedule()),
      ctx.clock.every(this.options.pollMs ?? POLL_MS, () => void loop.evaluate(), true),
    ]
    void loop.evaluate()
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe()
      loop.stop()
    }
  }

  /** Whether a link's Player writes notes logs; undefined while its status can't be read. */
  writes(link: number): boolean | undefined {
    const folder = playerFolderOf(this.ctx)
    if (!folder) return undefined
    try {
      const status = readFileSync(join(folder, 'status', `${link}.txt`), 'utf8')
      const [, major = 0, minor = 0] = /^version\t(\d+)\.(\d+)\./m.exec(status)?.map(Number) ?? []
      return major > 1 || (major === 1 && minor >= 3)
    } catch {
      return undefined
    }
  }

  private async pass(): Promise<void> {
    const { ctx, deps, loop } = this
    const tracks = deps.players().map(({ trackId }) => trackId)
    if (!(await deps.model.prepare('liveRendersOf', ctx.client, tracks)) || !loop.started) return
    const before = this.arrivals
    // A clip that was deleted or muted begins anew: the silence meanwhile isn't its notes.
    this.arrivals = new Map()
    for (const player of deps.players()) this.look(player, before)
  }

  private look({ trackId, instrumentId, link }: NotePlayer, before: NotesIn['arrivals']): void {
    const { doc } = this.ctx.client
    const { heldMs = HELD_MS } = this.options
    const now = this.ctx.clock.now()
    const { chain, timing } = this.deps.model.liveRendersOf(doc, trackId)
    if (chain.kind !== 'ok' || chain.audio || chain.units[chain.first]?.deviceId !== instrumentId)
      return
    if (hasOwnVersion(this.ctx, trackId)) return
    if (!this.playsClean(doc, chain)) this.cleanSince.delete(trackId)
    else if (!this.cleanSince.has(trackId)) this.cleanSince.set(trackId, now)
    const cleanSince = this.cleanSince.get(trackId)
    const clips = clipsOn({ ctx: this.ctx, ...this.deps }, trackId)

    let runs: NotesRun[] | undefined
    for (const one of clips) {
      const { clip } = one
      const start = arrangementStart(clip)
      if (start === undefined || isMuted(clip) || (chain.first === 0 && !clipHasGroove(clip)))
        continue
      if (!this.ctx.shadow.has(this.ctx.ids.toLive(clip.id))) continue
      const { key, sig } = arrivalOf(chain, one, clips)
      const known = before.get(clip.id)
      const arrival = known?.sig === sig ? known : { sig, since: now, shared: false }
      this.arrivals.set(clip.id, arrival)
      const isDone = stepOf(one, instrumentId)?.current || keptCapture(clip, key)?.sig === sig
      if (isDone || arrival.shared || cleanSince === undefined) continue
      const since = Math.max(arrival.since, cleanSince) + heldMs
      const end = start + one.playback.length
      runs ??= this.runsOf(link).toReversed()
      for (const run of runs) {
        const isSteady =
          (wallAt(run, start) ?? -Infinity) >= since && (wallAt(run, end) ?? now) <= now - heldMs
        const notes = isSteady && notesOfSpan(run, start, end)
        if (!notes) continue
        void this.share(trackId, clip.id, arrival, notes, timing.tempo)
        break
      }
    }
  }

  /** The notes come from the clips alone, through the MIDI effects that the session has. */
  private playsClean(doc: Doc, { trackId, units, first }: OkLiveChain): boolean {
    const { shadow, ids, pauseWaits } = this.ctx
    const track = shadow.get(ids.toLive(trackId))
    const { arrOff, live } = localPlayOf(track?.props)
    if (!track || arrOff || live || pauseWaits.has(trackId)) return false
    if (doc.children(trackId, 'device').some(({ id }) => pauseWaits.has(id))) return false
    const inLive = shadow.orders.get(`devices:${track.id}`) ?? []
    const behind = this.deps.behind([trackId])
    return units
      .slice(0, first)
      .every(
        ({ deviceId }, i) =>
          inLive[i] === ids.toLive(deviceId) &&
          shadow.get(inLive[i])?.props._pmissing !== true &&
          !behind.has(deviceId),
      )
  }

  private runsOf(link: number): NotesRun[] {
    const folder = playerFolderOf(this.ctx)
    if (!folder) return []
    const path = join(folder, 'notes', `${link}.txt`)
    try {
      const { mtimeMs, size } = statSync(path)
      const stamp = `${mtimeMs}:${size}`
      if (this.logs.get(link)?.stamp !== stamp) {
        this.logs.set(link, { stamp, runs: parseNotesLog(readFileSync(path, 'utf8'))?.runs ?? [] })
      }
      return this.logs.get(link)!.runs
    } catch {
      return []
    }
  }

  private async share(
    trackId: string,
    clipId: string,
    arrival: Arrival,
    notes: ExactNote[],
    tempo: number,
  ): Promise<void> {
    const { ctx, loop } = this
    const { files, model, dir } = this.deps
    if (!files) return
    const { sig } = arrival
    const path = join(dir, notesInName(sig))
    arrival.shared = true
    const ref =
      (await this.write(path, notes)) &&
      (await announce(files, path, () => loop.started).announced.catch(() => undefined))
    if (!loop.started) return
    const { chain, clips } = model.liveRendersOf(ctx.client.doc, trackId)
    const one = clips.find(({ clip }) => clip.id === clipId)
    const now = one && chain.kind === 'ok' ? arrivalOf(chain, one, clips) : undefined
    if (!ref || now?.sig !== sig) {
      arrival.shared = false
      return
    }
    setCapture(ctx, clipId, now.key, withTempo(ref, tempo), sig)
    ctx.log.info('the notes that came in shared', {
      clip: clipId,
      notes: notes.length,
      sig: shortSig(sig),
    })
  }

  private async write(path: string, notes: ExactNote[]): Promise<boolean> {
    const { computer, clock, log } = this.ctx
    try {
      await writeWhole(path, notesInText(notes), computer)
      this.lastFailure = undefined
      return true
    } catch (cause) {
      const [error, at] = [messageOf(cause), clock.monotonic()]
      if (this.lastFailure?.error === error && at - this.lastFailure.at < SAME_FAILURE_MS)
        return false
      this.lastFailure = { error, at }
      log.warn('could not write the notes that came in', { error })
      return false
    }
  }
}
