// Records inside Live what can't be rendered outside it, while the person simply plays: a plug-in's sound
// for the peers who lack it, and what arrives at a lacking effect for a peer who has it.
import { join } from 'node:path'
import { messageOf } from '@vantoro/core'
import type { Cancel } from '@vantoro/core'
import { onPluginPresence } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import {
  liveCaptureBusesReady,
  liveCaptureReady,
  liveCaptureVst2Ready,
  livePlayerAnywhereReady,
  livePlayerBusesReady,
  livePlayerDryReady,
  livePlayerFxRecordsReady,
} from '../../live/index.ts'
import type { LiveFocus } from '../../live/index.ts'
import { stepOf } from '../../render/index.ts'
import { tidyOutputs } from '../base/old-files.ts'
import { CommandChannel } from '../passes/command-channel.ts'
import { PassLoop } from '../passes/pass-loop.ts'
import { OnceNotices } from '../base/once-notices.ts'
import type { ContentChecker, DryPlace, LimitedAudio } from '../base/ports.ts'
import { PublishedWords } from '../base/render-words.ts'
import type { CaptureWords } from '../base/render-words.ts'
import { capturedNames } from '../sound/captured-files.ts'
import { clipsOn, isMuted, neededUnits, playerFolderOf } from '../sound/clip-captures.ts'
import { hasAllPassages } from '../sound/passages.ts'
import { CaptureScores } from './capture-scores.ts'
import { explain } from './diagnosis.ts'
import type { CaptureExplanation } from './diagnosis.ts'
import { Fingerprints } from './fingerprints.ts'
import { ForeignSound } from './foreign-sound.ts'
import { Recorders } from './recorders.ts'
import { RenderNow } from './render-now.ts'
import type { CapturesView } from './render-now.ts'
import { CAPTURE_TIMINGS, Journal, isFrozen, tapKey } from './scope.ts'
import type {
  CaptureScope,
  DeviceCaptureDeps,
  DeviceCaptureHooks,
  DeviceCaptureOptions,
} from './scope.ts'
import { Selection } from './selection.ts'
import type { Gates, Selected } from './selection.ts'
import { TapCutter } from './tap-cutter.ts'
import { TapFolders } from './tap-folders.ts'

/** Recording pauses with less free disk than this. */
const CAPTURE_ROOM = 256 * 2 ** 20
/** A Player writes its last chunk within this time of the song's stop. */
const LAST_CHUNK_MS = 1000
/** After so many beats without a change, only every so many lead to a pass. */
const QUIET_AFTER_BEATS = 15
const QUIET_BEATS = 5

export class DeviceCapture implements LimitedAudio {
  private readonly scope: CaptureScope
  private readonly published: PublishedWords
  private readonly selection: Selection
  private readonly recorders: Recorders
  private readonly fingerprints: Fingerprints
  private readonly foreign: ForeignSound
  private readonly cutter: TapCutter
  private readonly scores: CaptureScores
  private readonly waiting: RenderNow
  private capturing: boolean
  private room = true
  /** Until then the Players may still add to what they are recording. */
  private rollsUntil = 0
  private quietBeats = 0
  private stopped: Promise<void> | undefined

  constructor(
    ctx: SyncContext,
    deps: DeviceCaptureDeps,
    hooks: DeviceCaptureHooks,
    options: DeviceCaptureOptions = {},
  ) {
    const timings = { ...CAPTURE_TIMINGS, ...options }
    const [notices, journal] = [new OnceNotices(ctx), new Journal(ctx)]
    const loop = new PassLoop({
      clock: ctx.clock,
      delayMs: timings.evalMs,
      pass: () => this.pass(),
      failed: (cause) => {
        const error = messageOf(cause)
        ctx.log.warn("looking after the captures of Live's own sound failed", { error })
        journal.event(`looking after the captures failed: ${error}`)
      },
    })
    const scope = (this.scope = {
      ...deps,
      ctx,
      dir: join(deps.dir, 'render', 'captures'),
      timings,
      hooks,
      loop,
      commands: new CommandChannel(ctx, (changes) => hooks.liveChanges(changes)),
      notices,
      journal,
      where: (id: string) => notices.where(id),
    })
    const folders = new TapFolders(scope)
    this.capturing = options.capture ?? true
    this.published = new PublishedWords(() => hooks.advertise())
    this.selection = new Selection(scope, options.forceCapture)
    this.recorders = new Recorders(scope, folders, this.selection)
    this.fingerprints = new Fingerprints(scope)
    this.foreign = new ForeignSound(scope, this.selection)
    this.cutter = new TapCutter(scope, folders, this.fingerprints, this.foreign)
    this.scores = new CaptureScores(scope)
    this.waiting = new RenderNow(scope, this.recorders)
  }

  /** Starts it; the returned function stops it for good. */
  attach(): Cancel {
    const { loop, timings, dir, ctx } = this.scope
    const { client, bridge, clock, computer } = ctx
    if (!computer.folders.folderKnownOut(dir))
      tidyOutputs(dir, clock.now(), capturedNames(client.doc))
    loop.start()
    const subscriptions = [
      client.on('change', (change) => {
        this.fingerprints.onChange(change)
        this.changed()
      }),
      onPluginPresence(ctx, () => this.changed()),
      bridge.on('changes', () => this.changed()),
      bridge.on('player', (update) => this.recorders.onPlayer(update)),
      bridge.on('connected', () => this.paired()),
      bridge.on('disconnected', () => loop.schedule(0)),
      clock.every(timings.beatMs, () => this.beat(), true),
    ]
    this.paired()
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe()
      void this.stop()
    }
  }

  /** No arm file is left when it returns; it resolves when Live has dropped the taps. */
  stop(): Promise<void> {
    this.scope.loop.stop()
    this.cutter.stop()
    this.waiting.stop()
    return (this.stopped ??= this.recorders.stop())
  }

  setCapture(on: boolean): void {
    if (on && !this.capturing) this.recorders.restore()
    this.capturing = on
    this.scope.loop.schedule(0)
  }

  setContent(content: Pick<ContentChecker, 'lacks'>): void {
    this.selection.content = content
    this.scope.loop.schedule(0)
  }

  /** Live tells its focus in pushed changes, in answers to commands and in the snapshot of a pairing. */
  onFocus(focus: LiveFocus): void {
    const playing = focus.playing === true || focus.recording === true
    const soon = this.scope.ctx.clock.monotonic() + LAST_CHUNK_MS
    this.rollsUntil = playing ? Infinity : Math.min(this.rollsUntil, soon)
    this.waiting.setPlaying(playing)
  }

  words(): CaptureWords {
    const { live = [], need = [] } = this.published.current ?? {}
    return { live, need }
  }

  view(): CapturesView {
    return this.waiting.view()
  }

  /** Answers a sentence for the person. */
  renderNow(trackId: string): Promise<string> {
    return this.waiting.render(trackId)
  }

  readonly scoreFor: CaptureScores['scoreFor'] = (...args) => this.scores.scoreFor(...args)

  /** For diagnostics. */
  explain(): CaptureExplanation & CaptureWords {
    return { ...explain(this.scope, this.recorders, this.fingerprints), ...this.words() }
  }

  private paired(): void {
    this.cutter.connected()
    this.recorders.connected()
    this.scope.loop.schedule(0)
  }

  private changed(): void {
    this.quietBeats = 0
    this.scope.loop.schedule()
  }

  /** A pass goes through all tracks: while nothing changes and nobody lacks a sound, few are enough. */
  private beat(): void {
    const { ctx, hooks, loop } = this.scope
    this.recorders.rearm()
    this.quietBeats++
    const needed = [...hooks.needs(), ...this.words().need, ...neededUnits(ctx)]
    const isWanted = this.recorders.kept.size + needed.length > 0
    if (isWanted || this.quietBeats < QUIET_AFTER_BEATS || this.quietBeats % QUIET_BEATS === 0)
      void loop.evaluate()
  }

  private gates(paired: boolean): Gates {
    const {
      client,
      bridge: { welcome },
    } = this.scope.ctx
    const edits = paired && client.role !== 'viewer'
    const sharing = edits && this.capturing
    const taps = sharing && liveCaptureReady(welcome)
    return {
      sharing,
      taps,
      vst2: taps && liveCaptureVst2Ready(welcome),
      dry: edits && livePlayerDryReady(welcome),
      anywhere: livePlayerAnywhereReady(welcome),
      buses: livePlayerBusesReady(welcome),
      busTaps: taps && liveCaptureBusesReady(welcome),
    }
  }

  private async pass(): Promise<void> {
    const { recorders } = this
    const { ctx, hooks, loop, model } = this.scope
    const isPaired = (): boolean => ctx.status.ready && ctx.bridge.connected
    const tracks = this.gates(isPaired()).sharing ? await this.selection.renderedTracks() : []
    if (!(await model.prepare('rendersOf', ctx.client, tracks)) || !loop.started) return
    const paired = isPaired()
    const gates = this.gates(paired)
    const selected = this.selection.select(gates)
    this.published.publish({ live: selected.live, need: paired ? hooks.needs() : [] })
    const dry = this.dryPlaces(gates.dry ? hooks.dryPlaces() : [], selected)
    if (selected.wanted.size + dry.size > 0) await this.lookAtDisk()
    if (!loop.started) return
    const ownRecorders = gates.dry && livePlayerFxRecordsReady(ctx.bridge.welcome)
    await recorders.keepUp({
      taps: selected.wanted,
      dry,
      canTap: gates.taps,
      ownRecorders,
      room: this.room,
    })
    if (gates.taps || gates.dry) await this.cut(selected)
    if (loop.started)
      this.waiting.list(
        [...selected.wanted].flatMap(([key, place]) => (recorders.kept.has(key) ? [place] : [])),
      )
  }

  private async lookAtDisk(): Promise<void> {
    const { ctx, files } = this.scope
    const folder = playerFolderOf(ctx)
    const room = !files || !folder || (await files.hasRoom(folder, CAPTURE_ROOM))
    if (room === this.room) return
    this.room = room
    const text = room
      ? 'captures record again: there is room on their disk'
      : "captures stop recording while there isn't room on their disk"
    ctx.log.info(text, { folder })
  }

  private dryPlaces(
    places: readonly DryPlace[],
    { wanted, toCut }: Selected,
  ): Map<string, DryPlace & { needed: boolean }> {
    const found = new Map<string, DryPlace & { needed: boolean }>()
    for (const place of places) {
      const { trackId, node, last } = place
      const key = tapKey({ trackId, deviceId: node })
      if (wanted.has(key) || !toCut.has(trackId)) continue
      const needed = clipsOn(this.scope, trackId).some((one) => {
        const steps = [stepOf(one, last), stepOf(one, node)]
        return (
          !isMuted(one.clip) &&
          steps.every((step) => step && !step.current && !hasAllPassages(one, step))
        )
      })
      found.set(key, { ...place, needed })
    }
    return found
  }

  private async cut({ toCut }: Selected): Promise<void> {
    const { ctx, loop, journal, where, model } = this.scope
    const taps = [...this.recorders.kept.values()]
    this.fingerprints.look(
      taps.flatMap(({ trackId, deviceId }) => {
        const { chain } = model.liveRendersOf(ctx.client.doc, trackId)
        return chain.kind === 'ok' ? [{ chain, deviceId }] : []
      }),
    )
    this.foreign.look(taps)
    for (const tap of taps) {
      const { trackId } = tap
      if (!loop.started) return
      if (toCut.has(trackId)) {
        await this.cutter.cutTap(tap, ctx.clock.monotonic() < this.rollsUntil)
        continue
      }
      let why = "its chain isn't one whose sound can be captured"
      if (!ctx.shadow.get(ctx.ids.toLive(trackId))) why = "the track isn't in this Live"
      if (isFrozen(ctx, trackId)) why = 'the track is frozen'
      journal.decide(`${where(trackId)}: what its tap heard isn't cut now: ${why}`)
    }
  }
}
