// All share flows of one run, and which of them each of Live's words starts.
import { followChain, nestedSoundKey, valuesEqual } from '@vantoro/core'
import type { DocNode, Json, Props } from '@vantoro/core'
import {
  CONTENTS,
  editLost,
  fileHash,
  innerPlugins,
  innerSlot,
  textProp,
} from '../../context/index.ts'
import type { FailedShare, ShareKind } from '../../context/index.ts'
import type { LiveNode } from '../../live/index.ts'
import { placeSounds } from '../../sets/index.ts'
import type { CopiedSound } from '../../sets/index.ts'
import type { Copies } from '../intake/copies.ts'
import type { Creates } from '../intake/creates.ts'
import type { Trackers } from '../judging/rules.ts'
import type { CaptureScope } from '../scope.ts'
import { BlobShares } from './blob-shares.ts'
import { ContentsSettling } from './contents-settling.ts'
import type { SettlingOptions } from './contents-settling.ts'
import { ContentsShares } from './contents-shares.ts'
import { healReturnNames, noteUnshared } from './device-notices.ts'
import type { SharedSlot } from './folder-hooks.ts'
import { GrooveShares } from './groove-shares.ts'
import { InnerSoundShares } from './inner-sound-shares.ts'
import { LoopShares } from './loop-shares.ts'
import { RackLayouts } from './rack-layouts.ts'
import { RackPlugins } from './rack-plugins.ts'
import { SongWait } from './song-wait.ts'
import { SoundShares } from './sound-shares.ts'
import { SoundVerdicts } from './sound-verdict.ts'

export class Shares {
  readonly song: SongWait
  readonly racks: RackPlugins
  readonly settling: ContentsSettling
  readonly contents: ContentsShares
  readonly blobs: BlobShares
  readonly loops: LoopShares | undefined
  readonly grooves: GrooveShares | undefined
  private readonly scope: CaptureScope
  private readonly verdicts: SoundVerdicts
  private readonly sounds: SoundShares
  private readonly innerSounds: InnerSoundShares
  private copiedSounds: readonly CopiedSound[] = []

  constructor(
    scope: CaptureScope,
    trackers: Trackers,
    creates: Creates,
    copies: Copies,
    options: SettlingOptions,
  ) {
    const { loops, grooves } = scope.managers
    const sharing = (liveId: string): boolean => this.sharing(liveId)
    const layouts = new RackLayouts()
    this.scope = scope
    scope.ctx.ids.chains.setHolder((id) => {
      const [node, live] = [scope.doc.get(id), scope.liveOf(id)]
      return node !== undefined && live !== undefined && this.holdsSessions(node, live.props)
    })
    this.song = new SongWait(scope.ctx.clock)
    this.verdicts = new SoundVerdicts(scope, trackers.person)
    this.sounds = new SoundShares(scope, this.song, this.verdicts)
    this.innerSounds = new InnerSoundShares(scope, this.song, this.verdicts, layouts, sharing)
    this.racks = new RackPlugins(scope, this.innerSounds, layouts, sharing)
    this.blobs = new BlobShares(scope, trackers)
    this.loops = loops && new LoopShares(scope, loops)
    this.grooves = grooves && new GrooveShares(scope, grooves, creates)
    this.settling = new ContentsSettling(scope, trackers, options)
    this.contents = new ContentsShares(scope, {
      settling: this.settling,
      racks: this.racks,
      innerSounds: this.innerSounds,
      creates,
      copies,
      created: (live) => this.wordsChanged(live),
    })
  }

  /** The person added a device that travels as a preset. */
  deviceAdded(live: LiveNode): void {
    this.settling.noteAdded(this.scope.docIdOf(live))
    this.contents.shareNew(live)
  }

  /** Looks at all words of a device but its digest. */
  wordsChanged(live: LiveNode): void {
    this.sounds.changed(live)
    this.racks.changed(live)
    this.blobs.changed(live)
    this.loops?.changed(live)
  }

  /**
   * Before anything is read from the props: they name a rack's chains by their present places. Gives them
   * without what is told again only as its chain has another place.
   */
  chainsReported(live: LiveNode, changed: Props, before: Props | undefined): Props {
    const { ctx } = this.scope
    const node = this.scope.nodeOf(live)
    // Until Live has told what is inside, all of it is the session's.
    if (!node || !(CONTENTS in changed) || before?._nsig === undefined) return changed
    if (this.holdsSessions(node, before)) ctx.ids.chains.sameAsSession(node.id)
    const moves = ctx.ids.chains.rearranged(node.id, before, live.props)
    if (!moves) return changed
    const isNews = ([key, value]: [string, Json]): boolean => {
      const former = followChain(key, moves)
      return former === undefined || former === key || !valuesEqual(before[former], value)
    }
    return Object.fromEntries(Object.entries(changed).filter(isNews))
  }

  private holdsSessions({ id, props }: DocNode, live: Props): boolean {
    const { records } = this.scope.managers.presets
    const preset = fileHash(props.preset)
    return (
      preset !== null &&
      records.loadedOf(id) === preset &&
      records.confirmedDigestOf(id) === live[CONTENTS]
    )
  }

  /** Looks at the words among the props that changed. */
  deviceReported(live: LiveNode, changed: Props): void {
    const { scope } = this
    // Without Live's word for its contents, nothing shares them.
    const isShared = CONTENTS in live.props && scope.managers.presets.wants(live)
    if (changed._multisample === true && !isShared) noteUnshared(scope, live)
    if (CONTENTS in changed) this.contents.changed(live)
    if ('_pstate' in changed) {
      scope.managers.plugins.knobs.noteTold(scope.docIdOf(live))
      this.sounds.changed(live)
    }
    if (typeof changed._pback === 'number')
      this.sounds.cameBack(live, this.scope.fromWallTime(changed._pback))
    if ('_np' in changed || '_nsig' in changed) this.racks.changed(live)
    if ('_blobsig' in changed) this.blobs.reported(live)
    if ('_loop' in changed) this.loops?.changed(live)
    if ('_rnamefix' in changed) healReturnNames(scope, live)
  }

  /** Others deleted the device. What the person has just changed in it was yet to be shared. */
  deviceDeleted(node: DocNode): void {
    const { sounds, innerSounds, blobs, loops, contents, scope } = this
    const live = scope.liveOf(node.id)
    if (!live) return
    const target = { live, node }
    const isLost =
      (sounds.flow.isChanging(target) && !sounds.waitsForSong(target)) ||
      [blobs, loops, contents].some((kind) => kind?.flow.isChanging(target)) ||
      innerSounds.unshared(live, node).length > 0
    if (isLost) scope.ctx.problem(editLost(node.id, 'device'))
  }

  /** What the device holds there is no edit any more: the session's takes its place. */
  takenBack(live: LiveNode, docId: string, key: string): void {
    const { plugins, presets, blobs, loops } = this.scope.managers
    const digest = textProp(live, CONTENTS)
    if (key === 'preset' && digest !== undefined) presets.records.noteKnown(docId, { digest })
    for (const [file, manager, word] of [
      ['pluginState', plugins, textProp(live, '_pstate')],
      ['blob', blobs, textProp(live, '_blobsig')],
      ['loop', loops, textProp(live, '_loop')],
    ] as const)
      if (key === file && word !== undefined) manager?.noteKnown(docId, word)
    const sig = textProp(live, '_nsig') ?? ''
    for (const { path, value } of innerPlugins(live))
      if (key === nestedSoundKey(sig, path, 's') && value !== undefined)
        plugins.noteKnown(innerSlot(docId, path), value)
  }

  shareForGiver(sounds: readonly CopiedSound[]): void {
    this.contents.sharesForGiver = true
    this.copiedSounds = sounds
  }

  watchContents(): void {
    for (const [live, state] of placeSounds(this.copiedSounds, this.scope.ctx.shadow))
      this.sounds.left.set(this.scope.docIdOf(live), state)
    this.copiedSounds = []
    this.settling.notePaired()
    for (const live of this.devices()) {
      healReturnNames(this.scope, live)
      this.contents.watch(live)
    }
  }

  watchSounds(): void {
    for (const live of this.devices()) this.wordsChanged(live)
  }

  shareWaiting(): void {
    for (const live of this.blobs.flow.takeWaiting()) this.blobs.changed(live)
    this.loops?.shareWaiting()
  }

  liveLost(): void {
    for (const { flow } of [this.sounds, this.innerSounds, this.contents, this.blobs])
      flow.liveLost()
  }

  /** Whether any file of the object, or of any, is still to be shared. */
  isBusy(live?: LiveNode): boolean {
    return this.flows().some((flow) => (live ? flow.busy({ live }) : flow.isBusy))
  }

  sharing(liveId: string): boolean {
    return this.contents.isPending(liveId)
  }

  soundRetrying(liveId: string, path: string | undefined): boolean {
    return this.soundFlow(path).retrying({ live: { id: liveId }, path })
  }

  reshare(entry: FailedShare): boolean {
    const { scope } = this
    const { kind, docId, slot: path } = entry
    const [live, node] = [scope.liveOf(docId), scope.doc.get(docId)]
    if (!live || !node || !scope.mayShare) return false
    return this.flowOf(kind, path)?.reshare({ live, node, path }, entry) ?? false
  }

  /** Whether Live's word, though known, stands for the person's work or may turn out to. */
  inDoubt({ kind, docId, slot: path }: SharedSlot, word: string): boolean {
    const live = this.scope.liveOf(docId)
    const slot = path === undefined ? docId : innerSlot(docId, path)
    if (kind === 'sound' && this.verdicts.inDoubt(slot)) return true
    return live !== undefined && this.flowOf(kind, path)?.isRefused({ live, path }, word) === true
  }

  forget(liveId: string, docId: string): void {
    for (const flow of this.flows()) flow.forget(liveId)
    this.racks.forget(docId)
    this.contents.forget(liveId, docId)
    this.settling.forget(docId)
    this.blobs.forget(docId)
  }

  stop(): void {
    for (const part of [...this.flows(), this.verdicts, this.racks, this.contents, this.blobs])
      part.stop()
  }

  private flowOf(kind: ShareKind, path: string | undefined) {
    const flows = {
      sound: this.soundFlow(path),
      blob: this.blobs.flow,
      loop: this.loops?.flow,
      preset: this.contents.flow,
      groove: this.grooves?.flow,
      sample: undefined,
    }
    return flows[kind]
  }

  private soundFlow(path: string | undefined) {
    return path === undefined ? this.sounds.flow : this.innerSounds.flow
  }

  private flows() {
    const { sounds, innerSounds, blobs, loops, contents, grooves } = this
    return [sounds, innerSounds, blobs, loops, contents, grooves].flatMap(
      (kind) => kind?.flow ?? [],
    )
  }

  private devices(): IteratorObject<LiveNode> {
    return this.scope.ctx.shadow.exceptNotes().filter(({ type }) => type === 'device')
  }
}
