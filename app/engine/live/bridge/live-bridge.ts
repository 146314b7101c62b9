// Every request and notification that the engine sends to Live: one method each, every response
// validated field by field.
import { isPlainObject, textOf, withoutAbsent } from '@vantoro/core'
import type { Shadow } from '../mirror/index.ts'
import { BridgeConnection } from './bridge-connection.ts'
import { BridgeError, scriptUnread } from './bridge-error.ts'
import {
  DevicePresetError,
  GrooveFileError,
  LivePluginsError,
  PluginStateError,
  SaveAsError,
} from './export-errors.ts'
import { fileOf, heldUp, pathOf, refusalOf, wrotePath } from './file-answers.ts'
import type {
  BlobFile,
  ClipFile,
  DeviceFile,
  LiveFile,
  LoopFile,
  PluginStateFile,
  SavedSet,
} from './file-answers.ts'
import { flashItemsFor } from './flash-items.ts'
import type { FlashItem } from './flash-items.ts'
import type {
  AlsInfo,
  LivePlugins,
  PluginFormat,
  ResyncedTracks,
  UndoKeysState,
  UndoneStep,
  WholeSnapshot,
} from './live-answers.ts'
import type { LiveCommand } from './live-commands.ts'
import type { ApplyAnswer, LiveChanges, LiveFocus } from './live-records.ts'
import { numberOf, orderLists } from './message.ts'
import type { Message } from './message.ts'
import { hasFeature } from './readiness.ts'
import { stepText } from './undo-history.ts'
import { readSet } from './welcome.ts'

/**
 * How long Live may take over each kind of request, in milliseconds, before it fails with the code
 * `timeout`. Time during which a dialog holds Live up doesn't count.
 */
const SNAPSHOT_MS = 120_000
const EXPORT_MS = 40_000
const LOOP_MS = 60_000
const SAVE_MS = 130_000
const RESYNC_MS = 300_000
const NOTE_MS = 10_000
const TOLD_MS = 60_000
const QUICK_MS = 5000

const SCRIPT_TOO_OLD =
  "Vantoro in this Live is out of date and can't save the Set under another name until Live is restarted"

/**
 * The formats that may be taken over from an answer; other names in its `opened` list are dropped.
 */
const FORMATS: readonly PluginFormat[] = ['vst2', 'vst3']

/**
 * Requests go out through the inherited `request` or `ask` and come back as loosely typed
 * messages, from which the methods take fields only after checking their type. What an older
 * script may lack is looked up in the features of the welcome first, and without the feature
 * nothing is sent. The exports throw when Live refuses, while several smaller requests answer
 * false or null. The diagnostics hand on what came as it is.
 */
export class LiveBridge extends BridgeConnection {
  /** When it had carried out the latest commands. */
  appliedAt = -Infinity
  /** When it began with them. */
  beganAt = -Infinity
  /**
   * A counter and not a flag, since another batch may be sent before the first one is answered.
   */
  private applying = 0

  /** Only after that Live tells what the person does to clips meanwhile. */
  get isApplying(): boolean {
    return this.applying > 0
  }

  async snapshot(): Promise<WholeSnapshot> {
    const { nodes, orders, focus, set } = await this.request({ t: 'snapshot' }, SNAPSHOT_MS)
    // Without a list of nodes there is no tree to return, so this fails as a whole. An unusable
    // `focus` merely reads as null, and an unusable `set` is left out.
    if (!Array.isArray(nodes)) throw scriptUnread()
    return {
      nodes: this.records.nodes(nodes),
      orders: orderLists(orders),
      focus: isPlainObject(focus) ? (focus as LiveFocus) : null,
      ...(isPlainObject(set) && { set: readSet(set) }),
    }
  }

  /** Makes the mirror what Live has now, unless `wanted` says no by throwing. */
  async mirrorInto(
    shadow: Pick<Shadow, 'replace'>,
    wanted: () => void = () => {},
  ): Promise<WholeSnapshot> {
    const snapshot = await this.snapshot()
    // The chance to call it off before the mirror is touched. If the second call below throws, the
    // promise is rejected too, but by then the mirror has been replaced.
    wanted()
    const replacing = shadow.replace(snapshot)
    // Has to come before the await, in the same turn in which the filling starts. The filling
    // takes several turns for a large Set, and a change delivered in between would meet a
    // half-filled mirror.
    this.holdStream(replacing)
    await replacing
    wanted()
    return snapshot
  }

  async apply(cmds: readonly LiveCommand[], timeoutMs?: number): Promise<ApplyAnswer> {
    const sentAt = this.clock.monotonic()
    // Raised before the request goes out and lowered by `finally` on a timeout or an error as
    // well; otherwise `isApplying` would stay true after a failure.
    this.applying++
    const { message, seq } = await this.ask({ t: 'apply', cmds }, timeoutMs).finally(
      () => this.applying--,
    )
    // Live can't have begun before the batch was sent, nor before it was done with the one before.
    // Sent at 100 while an earlier batch is answered at 250, this one counts from 250. The line
    // has to read `appliedAt` before the next one moves it; for the first batch that is -Infinity,
    // so the time of sending wins.
    this.beganAt = Math.max(sentAt, this.appliedAt)
    this.appliedAt = this.clock.monotonic()
    return { ...this.records.applied(message, seq), beganAt: this.beganAt }
  }

  /** Ends once Live has told all that the person did so far; false when it doesn't answer. */
  heardAll(): Promise<boolean> {
    // Live tells it before it answers a batch of commands.
    return this.apply([], TOLD_MS).then(
      ({ state }) => {
        this.tellMade(state)
        return true
      },
      (error: unknown) => !(error instanceof BridgeError && error.code === 'timeout'),
    )
  }

  /**
   * What Live or the person did while Live carried out commands that change nothing of the Set: nothing but their answer
   * tells of it.
   */
  tellMade(answer: LiveChanges): void {
    // An answer with neither upserts nor deletes causes no event, even if it holds other fields.
    if (answer.upserts.length + answer.deletes.length > 0)
      this.emit('changes', { ...answer, isBegun: true })
  }

  // ---- files that Live writes ----

  async exportDevice(
    id: string,
    name?: string,
    { watch, inner }: { watch?: boolean; inner?: string } = {},
  ): Promise<DeviceFile> {
    // Wishes that aren't made are left out of the message: an empty `name` or a `watch` of false
    // isn't sent.
    const fields = {
      id,
      ...(name && { name }),
      ...(watch && { watch }),
      ...withoutAbsent({ inner }),
    }
    const answer = await this.device('export', fields, EXPORT_MS)
    // Throws a DevicePresetError if Live wrote no file. The sentence given here is used when Live
    // states no reason of its own.
    const file = fileOf(answer, DevicePresetError, 'Live could not save the device as a preset')
    return { ...file, cls: textOf(answer.cls), us: heldUp(answer) }
  }

  async exportClip(id: string, { watch }: { watch?: boolean } = {}): Promise<ClipFile> {
    const answer = await this.device('cexport', { id, ...(watch && { watch }) }, EXPORT_MS)
    const file = fileOf(answer, DevicePresetError, 'Live could not write the clip')
    // Any kind but "audio" counts as "midi", an absent one too.
    return { ...file, kind: answer.kind === 'audio' ? 'audio' : 'midi', us: heldUp(answer) }
  }

  async exportPluginState(id: string, inner?: string, peek = false): Promise<PluginStateFile> {
    const fields = { id, ...withoutAbsent({ inner }), ...(peek && { peek }) }
    const answer = await this.device('pstate', fields, EXPORT_MS)
    const file = fileOf(answer, PluginStateError, "Live could not give the plug-in's state")
    // Added only when it is text that isn't empty, so callers have to expect it to be absent,
    // while `crc` and `uid` are set in any case.
    const pstate = textOf(answer.pstate)
    return {
      ...file,
      crc: numberOf(answer.crc),
      uid: textOf(answer.uid),
      ...(pstate && { pstate }),
    }
  }

  async exportGroove(id: string): Promise<LiveFile> {
    const answer = await this.device('grooveget', { id }, EXPORT_MS)
    return fileOf(answer, GrooveFileError, 'Live could not write the groove to a file')
  }

  async exportLoop(id: string): Promise<LoopFile> {
    const answer = await this.device('loopget', { id }, LOOP_MS)
    // Only the path decides whether this export fails. The values below go through `numberOf`, so
    // one that is no number doesn't reject it.
    const path = pathOf(answer, "Live could not give the Looper's loop")
    const { frames, crc, channels, size } = answer
    return {
      path,
      frames: numberOf(frames),
      crc: numberOf(crc),
      channels: numberOf(channels),
      size: numberOf(size),
    }
  }

  async exportBlob(id: string): Promise<BlobFile> {
    const answer = await this.device('blobget', { id }, EXPORT_MS)
    const path = pathOf(answer, "Live could not give the Max patch's BlobSlot")
    return { path, n: numberOf(answer.n), crc: numberOf(answer.crc), has: numberOf(answer.has) }
  }

  // ---- the Set as a file ----

  async alsInfo(): Promise<AlsInfo> {
    // A script without the feature isn't asked: all three abilities are reported as missing, with
    // no round trip.
    if (!hasFeature(this.welcome, 'als-resync')) {
      return { docsave: false, alsLoad: false, alsBatch: false }
    }
    const { docsave, alsLoad, alsBatch, alsDevices, saveAs, gen, state, flat } = await this.device(
      'alsinfo',
      {},
      NOTE_MS,
    )
    // Only a real `true` counts as an ability, and optional fields of a wrong type are left out.
    // In `flat` an entry that isn't text becomes null and keeps its place, because the position is
    // the track's place in the order: ["a", 7, "b"] gives ["a", null, "b"].
    return {
      docsave: docsave === true,
      alsLoad: alsLoad === true,
      alsBatch: alsBatch === true,
      ...(alsDevices === true && { alsDevices }),
      ...(saveAs === true && { saveAs }),
      ...(typeof gen === 'number' && { gen }),
      ...(typeof state === 'string' && { state }),
      ...(Array.isArray(flat) && { flat: flat.map((id) => (typeof id === 'string' ? id : null)) }),
    }
  }

  /**
   * Doesn't look at the features itself; `docsave` from `alsInfo` tells whether Live can do this.
   */
  async saveSetCopy(): Promise<LiveFile> {
    const answer = await this.device('alssave', {}, SAVE_MS)
    return fileOf(answer, DevicePresetError, 'Live wrote no copy of the Set', 'no_file')
  }

  async saveSetAs(
    path: string,
    { project, need = 0 }: { project?: boolean; need?: number } = {},
  ): Promise<SavedSet> {
    // Thrown as the same class as a refusal by Live, so a caller can handle both in one place.
    if (!hasFeature(this.welcome, 'als-resync')) {
      throw new SaveAsError('unavailable', SCRIPT_TOO_OLD)
    }
    const wishes = { ...(project && { project }), ...(need > 0 && { need: Math.round(need) }) }
    const answer = await this.device('saveas', { path, ...wishes }, SAVE_MS)
    // The check also narrows the type, which is why `answer.path` can be returned below without
    // another look.
    if (!wrotePath(answer)) {
      const { code, reason } = refusalOf(answer, "Live didn't save the Set")
      // Handed on with the error only if it is a number; otherwise the error has no `gen`.
      const gen = typeof answer.gen === 'number' ? answer.gen : undefined
      throw new SaveAsError(code, reason, gen)
    }
    return {
      path: answer.path,
      size: numberOf(answer.size),
      project: answer.project === true,
      clean: answer.clean === true,
    }
  }

  async resyncTracks(
    path: string,
    tracks: readonly unknown[],
    timeoutMs = RESYNC_MS,
  ): Promise<ResyncedTracks> {
    // A refusal by Live isn't thrown: it comes back with `ok` false, so that the caller still
    // learns which tracks were replaced and which failed. Only a request that itself fails, for
    // instance by a timeout, is rejected.
    const answer = await this.device('resync', { path, tracks }, timeoutMs)
    const { ok, replaced, failed, undoSteps, code, reason } = answer
    return {
      ok: ok === true,
      replaced: Array.isArray(replaced) ? replaced : [],
      failed: Array.isArray(failed) ? failed : [],
      ...(typeof undoSteps === 'number' && { undoSteps }),
      ...(typeof code === 'string' && { code }),
      ...(typeof reason === 'string' && { reason }),
    }
  }

  /** Notes in the Set which session it belongs to. */
  async mark(room: string, server: string): Promise<boolean> {
    if (!hasFeature(this.welcome, 'mark')) return false
    // A timeout or a lost connection is rejected here, unlike in `notePoint`, which then answers
    // false.
    const { ok } = await this.request({ t: 'mark', room, server }, NOTE_MS)
    if (ok !== true) return false
    // The welcome becomes null when the connection is lost, so it is looked at again after the
    // wait. Its `set` is exchanged for a new object, and whoever holds the former one doesn't see
    // the room.
    if (this.welcome) this.welcome.set = { ...this.welcome.set, room }
    return true
  }

  /** Notes in the Set which resume point it was saved with; null takes the note out. */
  async notePoint(id: string | null): Promise<boolean> {
    if (!hasFeature(this.welcome, 'set-point')) return false
    const what = id === null ? { clear: true } : { id }
    const answer = await this.answerOrNull({ t: 'point', ...what }, NOTE_MS)
    if (answer?.ok !== true) return false
    // Live has taken the note out, so the welcome mustn't go on naming the point.
    if (id === null) delete this.welcome?.set.point
    return true
  }

  /** How much the open Set holds; null when Live doesn't tell. */
  async contents(): Promise<{ tracks: number; clips: number; devices: number } | null> {
    if (!hasFeature(this.welcome, 'set-contents')) return null
    const answer = await this.answerOrNull({ t: 'contents' }, QUICK_MS)
    // A failed request gives null. The empty object sends it through the same check as an answer
    // with wrong fields, and both end as null.
    const { tracks, clips, devices } = answer ?? {}
    return isAmount(tracks) && isAmount(clips) && isAmount(devices)
      ? { tracks, clips, devices }
      : null
  }

  // ---- plug-ins ----

  /** Has Live read its plug-in list again, with the switches of the formats in `open` turned on. */
  async reloadLivePlugins({
    open = [],
    peek,
  }: { open?: readonly PluginFormat[]; peek?: boolean } = {}): Promise<LivePlugins> {
    const wishes = { ...(open.length > 0 && { open }), ...(peek && { peek }) }
    const answer = await this.device('plugins', wishes, EXPORT_MS)
    if (answer.ok !== true) {
      const { code, reason } = refusalOf(answer, 'Live could not read its plug-in list again')
      throw new LivePluginsError(code, reason)
    }
    const { vst3, vst2, scanning, gates, opened, player } = answer
    // A count is null where Live gave no number, which keeps that case apart from a real 0. Each
    // entry of `opened` is looked up in FORMATS, so ["vst3", "x"] gives ["vst3"], typed without a
    // cast.
    const plugins: LivePlugins = {
      vst3: typeof vst3 === 'number' ? vst3 : null,
      vst2: typeof vst2 === 'number' ? vst2 : null,
      scanning: scanning === true,
      gates: isPlainObject(gates) ? { vst3: gates.vst3 === true, vst2: gates.vst2 === true } : null,
      opened: Array.isArray(opened)
        ? opened.flatMap((format) => FORMATS.filter((known) => known === format))
        : [],
    }
    if (isPlainObject(player)) {
      const { installed, fx, tap } = player
      plugins.player = {
        installed: installed === true,
        fx: fx === true,
        ...(typeof tap === 'boolean' && { tap }),
      }
      // Keeps the welcome current by writing into its player record, so whoever holds that object
      // sees the new values. If the answer has no `tap`, the former one stays.
      if (this.welcome?.player) Object.assign(this.welcome.player, plugins.player)
    }
    return plugins
  }

  // ---- Live's undo ----

  /** Has Live leave its undo keys to the app; null when nothing is known of them. */
  async undoKeys(on: boolean): Promise<UndoKeysState | null> {
    if (!this.isOpen || !hasFeature(this.welcome, 'undo-keys')) return null
    const answer = await this.answerOrNull({ t: 'undo', op: 'arm', undo: on, redo: on }, QUICK_MS)
    // There are three outcomes. With `ok` true Live's own info is returned, provided that its
    // `state` is text. With `ok` false the state is the one Live names, or "off" if it names none.
    // Anything else, a failed request included, gives null.
    if (answer?.ok === true) return isKeysState(answer.info) ? answer.info : null
    if (answer?.ok !== false) return null
    const { state, reason } = answer
    return {
      state: typeof state === 'string' ? state : 'off',
      ...(typeof reason === 'string' && { reason }),
    }
  }

  /** Whether Live reports its undo history from now on. */
  async undoHistory(on: boolean): Promise<boolean> {
    if (!this.isOpen || !hasFeature(this.welcome, 'undo-live')) return false
    // True means that Live accepted the wish, also when `on` is false.
    const answer = await this.answerOrNull({ t: 'undo', op: 'hist', on }, QUICK_MS)
    return answer?.ok === true
  }

  /** Takes back or brings back the step with this serial, if it is still the next one. */
  async undoLive(which: 'undo' | 'redo', serial: number): Promise<UndoneStep> {
    if (!this.isOpen || !hasFeature(this.welcome, 'undo-live')) {
      return { done: false, code: 'unsupported' }
    }
    try {
      const request = { t: 'undo', op: 'live', which, serial }
      // Not quick: Live may have to load a deleted plug-in again.
      const { done, code, text } = await this.request(request)
      const name = stepText(text)
      return {
        done: done === true,
        ...(typeof code === 'string' && { code }),
        ...(name && { text: name }),
      }
    } catch (error) {
      // A timeout keeps a code of its own, and any other error, such as a connection lost
      // meanwhile, becomes "failed". Either way the caller gets a result to look at and needs no
      // catch.
      const timedOut = error instanceof BridgeError && error.code === 'timeout'
      return { done: false, code: timedOut ? 'timeout' : 'failed' }
    }
  }

  // ---- diagnostics ----

  /** The round trip in milliseconds. */
  async ping(): Promise<number> {
    // Read from the monotonic clock, so that setting the system's time during the round trip
    // doesn't distort the result. Without an answer this is rejected and gives no number.
    const from = this.clock.monotonic()
    await this.request({ t: 'ping' }, QUICK_MS)
    return this.clock.monotonic() - from
  }

  async shadows(): Promise<unknown> {
    return (await this.request({ t: 'shadows' }, 20_000)).report
  }

  async probe(): Promise<unknown> {
    return (await this.request({ t: 'probe' }, 60_000)).report
  }

  introspect(): Promise<Message> {
    return this.request({ t: 'introspect' }, 120_000)
  }

  async debug(message: Message): Promise<unknown> {
    // `t` is written after the spread, so a `t` in the caller's message can't turn this into
    // another kind of request.
    return (await this.request({ ...message, t: 'debug' })).result
  }

  // ---- what Live shows; no answer comes ----

  /** A line in Live's status line. */
  notify(text: string): void {
    this.sendRaw({ t: 'notify', text })
  }

  /** Lights up what a collaborator changed. */
  flash(by: { name: string; color: string }, items: readonly FlashItem[]): void {
    if (items.length === 0 || !hasFeature(this.welcome, 'flash')) return
    // What is sent can differ from `items`: for an older script, tracks stand in for what it can't
    // show, and several devices of one track become a single entry.
    this.sendRaw({ t: 'flash', by, items: flashItemsFor(this.welcome, items) })
  }

  /** Shows where the collaborators are. */
  presence(peers: readonly object[], avatars?: string): void {
    if (!hasFeature(this.welcome, 'presence')) return
    this.sendRaw({ t: 'presence', peers, ...withoutAbsent({ avatars }) })
  }

  prefs(prefs: object): void {
    // As in `debug`, the type comes last and wins over a field of that name.
    if (hasFeature(this.welcome, 'prefs')) this.sendRaw({ ...prefs, t: 'prefs' })
  }

  /**
   * Files, saving and plug-ins share one type of message and are told apart by `op`. The fields
   * are spread last, so they mustn't contain a `t` or an `op` of their own, which would win.
   */
  private device(op: string, fields: object, timeoutMs: number): Promise<Message> {
    return this.request({ t: 'device', op, ...fields }, timeoutMs)
  }

  /** For requests whose caller only needs a boolean: never rejects. */
  private async answerOrNull(
    request: { t: string; [field: string]: unknown },
    timeoutMs: number,
  ): Promise<Message | null> {
    try {
      // The `await` matters: were the promise returned as it is, its rejection would bypass the
      // catch. A timeout, a lost connection and an error from Live all end as the same null.
      return await this.request(request, timeoutMs)
    } catch {
      return null
    }
  }
}

/**
 * NaN is turned down as well, since it isn't >= 0. A fraction would pass.
 */
const isAmount = (value: unknown): value is number => typeof value === 'number' && value >= 0

/**
 * Only `state` is checked; the other fields stay `unknown` in the type, so their readers have to
 * check them.
 */
const isKeysState = (value: unknown): value is UndoKeysState =>
  isPlainObject(value) && typeof value.state === 'string'
