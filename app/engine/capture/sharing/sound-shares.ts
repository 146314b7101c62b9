// Shares the sound of a plug-in device: its state, as a file.
import { isPluginKnobKey, listOf } from '@vantoro/core'
import type { Props } from '@vantoro/core'
import {
  baseOfSound,
  deviceName,
  fileHash,
  pluginIdOfValue,
  soundBase,
  soundNotSharedMessage,
  soundStanding,
  textProp,
} from '../../context/index.ts'
import type {
  FailedShare,
  KnobsSince,
  LeftSound,
  LeftState,
  PluginStateManager,
  PreparedSound,
  Problem,
  UploadHooks,
  Wanted,
} from '../../context/index.ts'
import type { LiveNode } from '../../live/index.ts'
import { textOf } from '../scope.ts'
import type { CaptureScope } from '../scope.ts'
import { ShareFlow } from './share-flow.ts'
import type { FlowDescription, Target } from './share-flow.ts'
import { UNSURE } from './share-keys.ts'
import type { SongWait } from './song-wait.ts'
import type { SoundVerdicts } from './sound-verdict.ts'

/** A knob turned this shortly before an export may not be in it. */
const KNOB_SAVE_MARGIN_MS = 500

interface SoundStart {
  word: string
  waitsForSong: boolean
  at: number
  left?: LeftSound
}

const wordOf = (live: LiveNode): string | undefined => textProp(live, '_pstate')

export class SoundShares implements FlowDescription<SoundStart, PreparedSound> {
  readonly kind = 'sound'
  readonly failureLog = "a plug-in's sound could not be shared"
  readonly flow: ShareFlow<SoundStart, PreparedSound>
  /** By document id: what plug-ins hold in the copy that Live opened, and neither Live nor the session has yet. */
  readonly left = new Map<string, LeftState>()
  private readonly scope: CaptureScope
  private readonly plugins: PluginStateManager
  private readonly song: SongWait
  private readonly verdicts: SoundVerdicts

  constructor(scope: CaptureScope, song: SongWait, verdicts: SoundVerdicts) {
    this.scope = scope
    this.plugins = scope.managers.plugins
    this.song = song
    this.verdicts = verdicts
    this.flow = new ShareFlow(scope, this)
  }

  changed(live: LiveNode): void {
    const { scope, plugins, flow } = this
    const [word, node] = [wordOf(live), scope.nodeOf(live)]
    if (word === undefined || !node || scope.viewer || !plugins.wants(live)) return
    const { id, props } = node
    const target = { live, node }
    const file = fileHash(props.pluginState)
    if (props.pluginSig === word) {
      const { _pread: readAt } = live.props
      const at = typeof readAt === 'number' ? scope.fromWallTime(readAt) : undefined
      this.knobsBack(id, { seq: plugins.knobs.toldBefore(id), at })
    }
    const known = plugins.knownOf(id)
    if (this.left.has(id) && !file && !flow.busy(target)) {
      plugins.noteKnown(id, word)
      return flow.retry(target, 0)
    }
    if (known === word) {
      // A change was taken back, for which a collaborator's sound may have waited.
      if (soundStanding(plugins, node, live).behind) scope.giveBack(id)
      return
    }
    if (known === undefined && (file || scope.fromSession(id))) {
      const isPicked = this.verdicts.wasPicked(id, '_pstate')
      plugins.noteKnown(id, isPicked ? UNSURE : word)
      // The plan decides whether the session's sound goes in.
      if (file && !isPicked) scope.giveBack(id)
      if (!isPicked) return
    }
    if (props.pluginSig === word) {
      plugins.noteKnown(id, word)
      if (file) plugins.noteApplied(id, file, word, baseOfSound(props.pluginBase, file))
      return
    }
    const isOpen = live.props._pedit === true
    if (known !== undefined && !isOpen) {
      const isEcho = this.movedByAutomation(target) || this.verdicts.isBuildEcho(id)
      if (isEcho) return plugins.noteKnown(id, word)
      if (this.waitedForSong(target)) return
    }
    const shareAfterAll = (): void => flow.retry(target, 0)
    const change = { docId: id, word, isOpen, sharing: flow.busy(target), shareAfterAll }
    if (this.verdicts.isEdit(change)) flow.settle(target, plugins.shareDelay(id))
  }

  /** The plug-in came back, at that time, to the state that it had reported before. */
  cameBack(live: LiveNode, at: number): void {
    const { plugins } = this
    const [word, node] = [wordOf(live), this.scope.nodeOf(live)]
    if (!node || word === undefined || word !== plugins.knownOf(node.id)) return
    const { id, props } = node
    if (props.pluginSig === word || fileHash(props.pluginState) === plugins.appliedOf(id)) {
      this.knobsBack(id, { at, after: plugins.knobs.toldLast(id) })
    }
  }

  settled(target: Target): void {
    const { plugins, flow } = this
    const { live, node } = target
    const [word, known, isRetry] = [wordOf(live), plugins.knownOf(node.id), flow.retryDue(target)]
    if (word === undefined || (word === known && !isRetry)) return
    if (flow.inFlight(target)) return this.changed(live)
    if (!plugins.wants(live) || plugins.paused(node.id)) return
    const isFirst = known === undefined && !fileHash(node.props.pluginState)
    const waitsForSong = !isRetry && !isFirst
    if ((waitsForSong && this.waitedForSong(target)) || flow.mergedInstead(target)) return
    const state = this.left.get(node.id)
    this.left.delete(node.id)
    // Unless the person has picked another meanwhile.
    const left = word === known && state && { ...state, uid: pluginIdOfValue(word) }
    flow.start(target, { word, waitsForSong, at: this.scope.now(), ...(left && { left }) })
  }

  reshare(target: Target, entry?: FailedShare): boolean {
    const word = wordOf(target.live)
    if (word === undefined || !this.plugins.wants(target.live)) return false
    if (this.plugins.paused(target.node.id)) return false
    this.flow.start(target, { word, waitsForSong: false, at: this.scope.now() }, entry)
    return true
  }

  prepare(
    { live }: Target,
    { left }: SoundStart,
    wanted: Wanted,
    upload: UploadHooks,
  ): Promise<PreparedSound> {
    const copied = left && { name: deviceName(live, ''), left }
    return this.plugins.prepare(live, wanted, upload, copied)
  }

  wordIn({ value }: PreparedSound): string {
    return value
  }

  /** The session's sound may have been loaded during the export. */
  fits({ node }: Target, { at }: SoundStart): boolean {
    return !this.plugins.setLately(node.id, this.scope.since(at))
  }

  shared(target: Target, start: SoundStart, prepared: PreparedSound): void {
    const { plugins } = this
    const { id, props } = target.node
    const { state, value } = prepared
    const current = fileHash(props.pluginState)
    if (prepared.left) {
      // Whose a state is decides where it is checked: this one is the giver's.
      if (current === null)
        this.scope.setFile(
          id,
          { pluginState: state, pluginId: prepared.uid, pluginSig: value },
          true,
        )
      return this.scope.giveBack(id)
    }
    // Two exports of one sound may differ in their bytes. A file that the relay never got is replaced.
    const sameSound =
      current !== null &&
      props.pluginSig === value &&
      (current === state.sha256 || !this.scope.ctx.folder.lacks(current))
    const saved = { at: start.at - KNOB_SAVE_MARGIN_MS }
    if (current !== null && (sameSound || current === state.sha256)) {
      this.knobsBack(id, saved)
      plugins.noteApplied(id, current, value, baseOfSound(props.pluginBase, current), start.at)
    } else {
      if (start.waitsForSong && this.waitedForSong(target)) return
      const base = this.submit(target, prepared)
      plugins.knobs.forgetKnobsHeld(id, saved)
      plugins.noteApplied(id, state.sha256, value, base, start.at)
    }
    plugins.noteShared(id)

    const now = wordOf(target.live)
    if (now === undefined || now === value) return
    // Live's word may be just another name for the session's sound, unless the person went on meanwhile.
    const wentOn = now !== start.word && this.byHand(target)
    if (sameSound && !wentOn) plugins.noteKnown(id, now)
    else this.changed(target.live)
  }

  describeFailure({ node }: Target, why: string): { problem: Problem } {
    const message = soundNotSharedMessage(this.scope.pathOf(node.id), why)
    return { problem: { nodeId: node.id, code: 'plugin_state', message } }
  }

  failed({ live, node }: Target, { word }: SoundStart): void {
    this.plugins.noteKnown(node.id, word)
    if (wordOf(live) !== word) this.changed(live)
  }

  gaveWay({ node: { id, props } }: Target): void {
    this.plugins.retake(id, fileHash(props.pluginState) ?? '')
  }

  /** Gives the state from which the new one was made by knob turns alone, if any. */
  private submit(
    { node: { id, props } }: Target,
    { state, uid, value }: PreparedSound,
  ): string | null {
    const { plugins, scope } = this
    // The knobs that stood over the old state are inside the new one.
    const knobs: Props = {}
    for (const [key, held] of Object.entries(props)) {
      if (held !== null && isPluginKnobKey(key)) knobs[key] = null
    }
    const current = fileHash(props.pluginState)
    const hasKnobs = Object.keys(knobs).length > 0 || plugins.knobs.holdsKnobsLeft(id, props)
    const base = current === null || hasKnobs ? null : plugins.baseFor(id, current)
    const pluginBase = base && soundBase(state.sha256, base)
    const keys = { pluginState: state, pluginId: uid, pluginSig: value, pluginBase }
    scope.setFile(id, { ...keys, ...knobs }, current === null)
    const fields = { node: id, bytes: state.size, ...(base && { knobsAlone: true }) }
    scope.ctx.log.info("shared a plug-in's sound", fields)
    plugins.noteAuthored(id, state.sha256)
    return base
  }

  private movedByAutomation(target: Target): boolean {
    const automated = listOf(target.live.props._automated)
    return (
      // The device's on switch is no knob of the plug-in.
      automated.some((key) => key !== 'p:0' && textOf(key)?.startsWith('p:')) &&
      !this.verdicts.mayBePicked(target.node.id) &&
      !this.plugins.knobs.knobEditedSince(target.node.id) &&
      !this.flow.busy(target)
    )
  }

  private byHand({ live, node }: Target): boolean {
    return live.props._pedit === true || this.plugins.knobs.touchedSince(node.id)
  }

  /** Whether nobody is known to have changed the sound: as the song plays, the plug-in may have. */
  waitsForSong(target: Target): boolean {
    return !this.byHand(target) && this.song.remaining() > 0
  }

  private waitedForSong(target: Target): boolean {
    const waits = this.waitsForSong(target)
    if (waits) this.flow.settle(target, this.song.remaining())
    return waits
  }

  /** The plug-in is at the session's sound: knob values that this peer held over it are void. */
  private knobsBack(docId: string, since: KnobsSince): void {
    const { scope } = this
    const node = scope.doc.get(docId)
    if (!node || scope.viewer) return
    const gone = this.plugins.knobs.knobsGone(docId, node.props, since)
    const knobs = Object.keys(gone).length
    if (knobs === 0) return
    scope.set(docId, gone)
    scope.ctx.log.info(
      "a plug-in came back to the session's sound: the values of its knobs it held over it left the session",
      { node: docId, knobs },
    )
  }
}
