// Shares the sounds of the plug-ins inside a rack, each as a file under the rack's "np:" keys.
import { isFileRef, nestedSoundKey } from '@vantoro/core'
import type { DocNode, FileRef, NestedSoundPart, Props } from '@vantoro/core'
import {
  fileHash,
  fileStanding,
  heldPreset,
  innerAt,
  innerLabels,
  innerPluginPlace,
  innerPlugins,
  innerSlot,
  pluginIdOfValue,
  presetStanding,
  soundNotSharedMessage,
  textProp,
} from '../../context/index.ts'
import type {
  FailedShare,
  InnerPlugin,
  LeftSound,
  PluginStateManager,
  PreparedSound,
  SoundPlace,
  UploadHooks,
  Wanted,
} from '../../context/index.ts'
import type { LiveNode } from '../../live/index.ts'
import type { CaptureScope } from '../scope.ts'
import type { RackLayouts } from './rack-layouts.ts'
import { ShareFlow } from './share-flow.ts'
import type { FlowDescription, Target } from './share-flow.ts'
import { UNSURE, rackSig } from './share-keys.ts'
import type { SongWait } from './song-wait.ts'
import type { SoundVerdicts } from './sound-verdict.ts'

/** A sound that the session says nothing of is shared after this wait and this peer's turn. */
const UNSAID_WAIT_MS = 4000
const UNSAID_TURN_MS = 4000
const PICKED = 'picked'

/** An inner plug-in that has a sound, under the rack's layout of the moment. */
interface InnerSound {
  inner: InnerPlugin
  word: string
  sig: string
  /** Where the session has it. */
  place: SoundPlace
  /** When it was looked up. */
  at: number
}

/** Peers that hold the same rack wait differently long, so that mostly one of them shares. */
export function unsaidTurn(clientId: string): number {
  let hash = 0
  for (let at = 0; at < clientId.length; at++)
    hash = (hash * 131 + clientId.charCodeAt(at)) % 1_000_003
  return hash % UNSAID_TURN_MS
}

const keyOf = ({ place }: InnerSound, what: NestedSoundPart): string =>
  nestedSoundKey(place.sig, place.path, what)

/** What the session holds of the sound. */
const inSession = (node: DocNode, sound: InnerSound) => ({
  file: fileHash(node.props[keyOf(sound, 's')]),
  said: textProp(node, keyOf(sound, 'v')),
})

const labels = ({ place, inner }: InnerSound): Props => innerLabels(place, inner)

export class InnerSoundShares implements FlowDescription<InnerSound, PreparedSound> {
  readonly kind = 'sound'
  readonly failureLog = 'the sound of a plug-in inside a rack could not be shared'
  readonly flow: ShareFlow<InnerSound, PreparedSound>
  private readonly scope: CaptureScope
  private readonly plugins: PluginStateManager
  private readonly song: SongWait
  private readonly verdicts: SoundVerdicts
  private readonly layouts: Pick<RackLayouts, 'placeInSession'>
  private readonly sharingContents: (liveId: string) => boolean
  /** By Live's object, the word of a plug-in that came without the session's sound; or that one was picked. */
  private readonly bareWords = new Map<string, string>()

  constructor(
    scope: CaptureScope,
    song: SongWait,
    verdicts: SoundVerdicts,
    layouts: Pick<RackLayouts, 'placeInSession'>,
    sharingContents: (liveId: string) => boolean,
  ) {
    this.scope = scope
    this.plugins = scope.managers.plugins
    this.song = song
    this.verdicts = verdicts
    this.layouts = layouts
    this.sharingContents = sharingContents
    this.flow = new ShareFlow(scope, this)
  }

  changed(live: LiveNode, inner: InnerPlugin | undefined): void {
    const { scope, plugins, flow } = this
    const node = scope.nodeOf(live)
    const sound = node && this.soundOf(live, node, inner)
    if (!inner || !sound || this.waitsForContents(node.id)) return
    const { word } = sound
    const target = { live, node, path: inner.path }
    const slot = innerSlot(node.id, inner.path)
    this.notePicked(target, sound)
    const { file, said } = inSession(node, sound)
    if (inner.held) {
      plugins.noteKnown(slot, word)
      // Nothing of it is shared, so the plug-in gets the session's sound again when it is let go.
      if (file && said !== word) plugins.retake(slot, file)
      return
    }
    const fromSession = plugins.inner.innerAsFound(node.id) || scope.fromSession(node.id)
    if (!file && said === undefined && this.isSessionsRack(target)) {
      this.noteBare(target, sound)
      const turn = UNSAID_WAIT_MS + unsaidTurn(scope.ctx.client.clientId ?? '')
      if (!flow.busy(target)) this.settleUnsaid(target, fromSession ? turn : plugins.settleMs)
      return
    }
    if (said !== undefined && !scope.ctx.contentsPreviewed(node.id)) this.fillLabels(node, sound)

    if (said === word) {
      plugins.noteKnown(slot, word)
      if (file) plugins.noteApplied(slot, file, word)
      return
    }
    const [known, isRetry] = [plugins.knownOf(slot), flow.retryDue(target)]
    if (known === word && !isRetry) {
      // A change was taken back, for which a collaborator's sound may have waited.
      if (fileStanding(plugins, slot, word, { file, word: said }).behind) scope.giveBack(node.id)
      return
    }
    // What came with contents that the session no longer has is nobody's pick, though it has no sound for it.
    const isFormer = heldPreset(scope.managers.presets.records, node).behind === 'wholly'
    if (known === undefined && (file || fromSession || isFormer))
      return plugins.noteKnown(slot, word)
    if (known === undefined) return flow.settle(target, plugins.settleMs)
    // Closing the window reports the word again, and must not swallow the pick that is settling.
    const isEcho = this.verdicts.isBuildEcho(node.id) && !inner.editor && !flow.busy(target)
    if (isEcho) return plugins.noteKnown(slot, word)
    const change = {
      docId: node.id,
      inner,
      word,
      isOpen: inner.editor,
      sharing: flow.busy(target),
      shareAfterAll: () => flow.retry(target, 0),
    }
    if (!isRetry && !this.verdicts.isEdit(change)) return
    // It may be closed again before the sound is shared.
    if (inner.editor) plugins.knobs.noteWindow(slot)
    flow.settle(target, plugins.shareDelay(slot))
  }

  /** The plug-ins inside the rack whose sounds the person changed, and the session doesn't have yet. */
  unshared(live: LiveNode, node: DocNode): Target[] {
    return innerPlugins(live).flatMap((inner) => {
      const target = { live, node, path: inner.path }
      const known = this.plugins.knownOf(innerSlot(node.id, inner.path))
      const isNews = known !== undefined && inner.value !== undefined && inner.value !== known
      const isEdit = isNews && this.flow.busy(target) && !this.waitsForSong(target, inner)
      return isEdit ? [target] : []
    })
  }

  /** Whether nobody is known to have changed the sound: as the song plays, the plug-in may have. */
  private waitsForSong({ node }: Target, { path, editor }: InnerPlugin): boolean {
    const isByHand = editor || this.plugins.knobs.touchedSince(innerSlot(node.id, path))
    return !isByHand && this.song.remaining() > 0
  }

  /** The session has another sound at the plug-in's place than the one that the person changed. */
  isReplaced(target: Target): boolean {
    const sound = this.soundAt(target)
    if (!sound) return true
    const { file, said: word } = inSession(target.node, sound)
    const slot = innerSlot(target.node.id, sound.inner.path)
    const { plugins } = this
    return fileStanding(plugins, slot, plugins.knownOf(slot), { file, word }).behind !== false
  }

  settled(target: Target): void {
    const { flow } = this
    const sound = this.soundAt(target)
    if (!sound || !this.canStart(target, sound)) return
    const known = this.plugins.knownOf(innerSlot(target.node.id, sound.inner.path))
    if (!flow.retryDue(target)) {
      if (sound.word === known) return
      if (known !== undefined && this.waitsForSong(target, sound.inner))
        return flow.settle(target, this.song.remaining())
    }
    if (!flow.mergedInstead(target)) flow.start(target, sound)
  }

  reshare(target: Target, entry?: FailedShare): boolean {
    const sound = this.soundAt(target)
    if (!sound || !this.canStart(target, sound)) return false
    this.flow.start(target, sound, entry)
    return true
  }

  prepare(
    { live, node }: Target,
    sound: InnerSound,
    wanted: Wanted,
    upload: UploadHooks,
  ): Promise<PreparedSound> {
    const { path, name } = sound.inner
    const save = (left?: LeftSound) =>
      this.plugins.prepare(live, wanted, upload, { path, name, left })
    const { preset } = node.props
    const isBare = isFileRef(preset) && this.scope.managers.presets.isStateless(preset)
    const isPicked = this.bareWords.get(sound.inner.object) !== sound.word
    return isBare && !isPicked ? this.leftOut(preset, sound).then(save) : save()
  }

  /** Before its first read of the rack, Live only says that something was picked inside. */
  private notePicked({ live, node }: Target, { inner }: InnerSound): void {
    const slot = innerSlot(node.id, inner.path)
    if (this.plugins.knownOf(slot) !== undefined || !this.verdicts.wasPicked(node.id, '_np')) return
    if (innerPlugins(live).length > 1) return
    this.plugins.noteKnown(slot, UNSURE)
    this.bareWords.set(inner.object, PICKED)
  }

  /** The session has no sound of the plug-in yet. What is picked meanwhile counts for itself. */
  private noteBare(target: Target, { inner, word }: InnerSound): void {
    const { plugins, verdicts } = this
    const { object, editor } = inner
    const slot = innerSlot(target.node.id, inner.path)
    const [before, known] = [this.bareWords.get(object), plugins.knownOf(slot)]
    if (before === PICKED) return
    // Picked while the session still had a sound for it, and not shared yet.
    const isUnshared = known !== undefined && known !== word && this.flow.busy(target)
    const isPicked =
      before === undefined
        ? isUnshared
        : before !== word && (editor || verdicts.mayBePicked(target.node.id))
    this.bareWords.set(object, isPicked ? PICKED : word)
    // Nobody's edit, also if the person leaves before the session's sound is loaded.
    if (!isPicked) plugins.noteKnown(slot, word)
  }

  /** The sound that the session has only in the rack's preset. */
  private async leftOut(
    preset: FileRef,
    { inner, word }: InnerSound,
  ): Promise<LeftSound | undefined> {
    const left = await this.scope.managers.presets.stateLeftOut(preset, inner.path)
    return left ? { ...left, uid: pluginIdOfValue(word) } : undefined
  }

  wordIn({ value }: PreparedSound): string {
    return value
  }

  /** The rack may have been rearranged during the export, or the session's sound loaded. */
  fits({ live, node, path }: Target, { sig, inner, at }: InnerSound): boolean {
    return (
      rackSig(live) === sig &&
      innerAt(live, path)?.object === inner.object &&
      !this.plugins.setLately(innerSlot(node.id, inner.path), this.scope.since(at)) &&
      !this.waitsForContents(node.id)
    )
  }

  shared(target: Target, sound: InnerSound, { state, value, left }: PreparedSound): void {
    const { scope, plugins } = this
    const { node, path } = target
    const slot = innerSlot(node.id, sound.inner.path)
    const { file } = inSession(node, sound)
    if (file !== state.sha256) {
      const keys = { [keyOf(sound, 's')]: state, [keyOf(sound, 'v')]: value }
      const props = { ...keys, ...labels(this.soundAt(target) ?? sound) }
      scope.setFile(node.id, props, file === null)
      const fields = { node: node.id, path, bytes: state.size }
      scope.ctx.log.info('shared the sound of a plug-in inside a rack', fields)
      if (!left) plugins.noteAuthored(slot, state.sha256)
    }
    this.bareWords.delete(sound.inner.object)
    if (left) return scope.giveBack(node.id)
    plugins.noteApplied(slot, state.sha256, value)
    plugins.noteShared(slot)
    this.recheck(target, value)
  }

  describeFailure({ live, node, path }: Target, why: string, { inner, sig, place }: InnerSound) {
    const where = innerPluginPlace(this.scope.pathOf(node.id), innerAt(live, path)?.name)
    const message = soundNotSharedMessage(where, why)
    const problem = { nodeId: node.id, code: 'plugin_state', message }
    const moved = { from: place, to: { sig, path: inner.path } }
    return { problem, ...(this.plugins.inner.innerRemade(node.id) && { moved }) }
  }

  failed(target: Target, { inner, word }: InnerSound): void {
    this.plugins.noteKnown(innerSlot(target.node.id, inner.path), word)
    this.recheck(target, word)
  }

  private recheck({ live, path }: Target, reported: string): void {
    const inner = innerAt(live, path)
    if (inner?.value !== reported) this.changed(live, inner)
  }

  private canStart(target: Target, { inner }: InnerSound): boolean {
    const { plugins } = this
    const { id } = target.node
    if (!plugins.available || this.flow.inFlight(target)) return false
    return !plugins.paused(innerSlot(id, inner.path)) && !this.waitsForContents(id)
  }

  /**
   * The sounds of a rearranged rack are shared after its new contents. Without the storage folder neither
   * can be, and the folder ledger keeps what is picked meanwhile.
   */
  private waitsForContents(docId: string): boolean {
    return this.plugins.inner.innerRemade(docId) && !this.scope.ctx.folder.out()
  }

  private soundOf(
    live: LiveNode,
    { id }: DocNode,
    inner: InnerPlugin | undefined,
  ): InnerSound | undefined {
    const sig = rackSig(live)
    if (!sig || inner?.value === undefined || inner.missing) return undefined
    const { path, object, value: word } = inner
    const isFormer = this.plugins.inner.innerRemade(id)
    const place = isFormer ? this.layouts.placeInSession(id, object) : { sig, path }
    return place && { inner, word, sig, place, at: this.scope.now() }
  }

  private soundAt({ live, node, path }: Target): InnerSound | undefined {
    return this.soundOf(live, node, innerAt(live, path))
  }

  private settleUnsaid(slot: Target, ms: number): void {
    const { scope, flow } = this
    flow.settle(slot, ms, (target) => {
      const sound = this.soundAt(target)
      if (!sound) return
      const { node } = target
      const { file, said } = inSession(node, sound)
      if (file || said !== undefined) {
        // Another peer's turn came first. A sound picked during the wait has not been judged yet, and every plan
        // would wait for that.
        this.changed(target.live, sound.inner)
        return scope.giveBack(node.id)
      }
      // The session may have another layout than the person's version of a conflict, or no such rack at all.
      const { ctx } = scope
      const isVersion = ctx.contentsPreviewed(node.id) || !ctx.client.confirmedDoc.has(node.id)
      const waits = ctx.building() || isVersion
      if (waits) return this.settleUnsaid(target, UNSAID_WAIT_MS)
      if (!this.isSessionsRack(target) || sound.inner.held) return
      if (this.canStart(target, sound) && !flow.mergedInstead(target)) flow.start(target, sound)
    })
  }

  /** Whether the rack in Live is known to hold the session's contents, unchanged. */
  private isSessionsRack({ live, node }: Target): boolean {
    const { ctx, managers } = this.scope
    const { ahead, behind, isKnown } = presetStanding(managers.presets, node, live)
    const isUnshared = ctx.folder.isUnshared(node.id, 'preset') || this.sharingContents(live.id)
    return isKnown && !ahead && !behind && !isUnshared && isFileRef(node.props.preset)
  }

  private fillLabels({ id, props }: DocNode, sound: InnerSound): void {
    const lacking = Object.entries(labels(sound)).filter(([key]) => props[key] == null)
    if (lacking.length === 0) return
    const { ctx } = this.scope
    const op = { op: 'set', id, props: Object.fromEntries(lacking) } as const
    // An edit of a key that a conflict previews would decide the conflict.
    if (ctx.client.holdsTouchedBy(op).length === 0) ctx.submit(op, 'sync')
  }
}
