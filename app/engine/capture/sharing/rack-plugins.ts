// The session names the sounds of the plug-ins inside a rack by their places. So a rack that was rearranged
// here shares none of them until its new contents have carried the keys along, or until some time has
// passed without that.
import {
  SONG_ID,
  isNestedSoundKey,
  keepLatest,
  listOf,
  nestedSoundKey,
  parseNestedSoundKey,
} from '@vantoro/core'
import type { DocChange, DocNode, NestedSound, Props } from '@vantoro/core'
import {
  KeyedTimers,
  copiedSound,
  fileHash,
  heldPreset,
  innerAt,
  innerPlugins,
  innerSlot,
  lackedSounds,
} from '../../context/index.ts'
import type {
  InnerPlugin,
  PluginStateManager,
  PresetRecords,
  SoundPlace,
} from '../../context/index.ts'
import type { LiveNode } from '../../live/index.ts'
import { textOf } from '../scope.ts'
import type { CaptureScope } from '../scope.ts'
import type { InnerSoundShares } from './inner-sound-shares.ts'
import { MissingInners } from './missing-inners.ts'
import type { RackLayouts } from './rack-layouts.ts'
import { UNSURE, rackSig } from './share-keys.ts'

const REMADE_MS = 60_250
/** Where plug-ins of one name were replaced or changed places, mostly no new contents follow. */
const ALIKE_MS = 10_000
/** Longer than an edit keeps others off what it changed. */
const FORMER_SOUNDS_MS = 3000
const SOUNDS_KEPT = 200

const soundKeys = ({ props }: DocNode): string[] =>
  Object.keys(props).filter((key) => props[key] !== null && isNestedSoundKey(key))

export class RackPlugins {
  private readonly scope: CaptureScope
  private readonly plugins: PluginStateManager
  private readonly records: PresetRecords
  private readonly sounds: InnerSoundShares
  private readonly sharingContents: (liveId: string) => boolean
  private readonly layouts: RackLayouts
  /** Like all here, by the rack's document id, which a restart of Live leaves as it is. */
  private readonly remakes: KeyedTimers
  private readonly formerSounds: KeyedTimers
  /** Racks of which a version was chosen since: its sounds are newer than those for other layouts. */
  private readonly decided = new Set<string>()
  private readonly unnamed: KeyedTimers
  /** What the document said of deleted racks. */
  private readonly deletedSounds = new Map<string, Props>()
  private readonly missing: MissingInners

  constructor(
    scope: CaptureScope,
    sounds: InnerSoundShares,
    layouts: RackLayouts,
    sharingContents: (liveId: string) => boolean,
  ) {
    this.scope = scope
    this.plugins = scope.managers.plugins
    this.records = scope.managers.presets.records
    this.sounds = sounds
    this.layouts = layouts
    this.sharingContents = sharingContents
    this.remakes = new KeyedTimers(scope.ctx.clock)
    this.formerSounds = new KeyedTimers(scope.ctx.clock)
    this.unnamed = new KeyedTimers(scope.ctx.clock)
    this.missing = new MissingInners(scope)
  }

  changed(live: LiveNode): void {
    const { scope, plugins } = this
    const node = scope.nodeOf(live)
    if (live.props._np === undefined || !node || !plugins.available) return
    const inners = innerPlugins(live)
    this.noteLayout(live, node.id, inners)
    if (!rackSig(live)) return
    this.missing.look(live, node.id, inners)
    scope.managers.presets.noteInside(node, inners)
    scope.giveBack(node.id)
    if (scope.viewer) return
    this.takeLacked(live, node)
    for (const inner of inners) this.sounds.changed(live, inner)
  }

  /** Of a rack that the person has copied, or brought back, Live tells only now that it lacks a plug-in inside. */
  private takeLacked(live: LiveNode, node: DocNode): void {
    const { scope } = this
    if (scope.fromSession(node.id) || soundKeys(node).length > 0) return
    // Others may have taken the plug-in out since, and this Live be too old for what they saved.
    if (heldPreset(this.records, node).behind === 'wholly') return
    const former = this.deletedSounds.get(node.id)
    const sounds = former ? lackedSounds(live, former) : copiedSound(scope.ctx, live, scope.doc)
    scope.set(node.id, sounds, 'sync')
  }

  /** Someone without a connection may have picked a sound in a layout that the rack has no more. */
  docChanged(changes: readonly DocChange[]): void {
    for (const change of changes) {
      if (change.kind === 'delete' && soundKeys(change.node).length > 0)
        keepLatest(this.deletedSounds, change.node.id, change.node.props, SOUNDS_KEPT)
      if (change.kind !== 'set') continue
      this.noteDecided(change)
      const sound = parseNestedSoundKey(change.key)
      const live = sound ? this.scope.liveOf(change.id) : undefined
      const sig = rackSig(live)
      if (change.value == null) {
        if (sound?.what === 'n' && sound.sig === sig) this.labelLater(change.id)
        continue
      }
      if (!sound || !live || !sig || sound.sig === sig || this.formerSounds.has(change.id)) continue
      const knows =
        this.layouts.follows(change.id, sound.sig, innerPlugins(live)) ||
        this.placeNow(live, change.id, sound) !== undefined
      this.moveFormerSoundsLater(change.id, knows ? FORMER_SOUNDS_MS : 2 * FORMER_SOUNDS_MS)
    }
  }

  /** A decision first gives the rack its contents, then tells of itself. */
  private noteDecided({ id, key, value, prev }: DocChange & { kind: 'set' }): void {
    if (key === 'preset') this.decided.delete(id)
    if (key !== 'status' || (prev === 'open' && value === 'theirs')) return
    const { target, keys } = this.scope.doc.get(id)?.props ?? {}
    if (typeof target === 'string' && listOf(keys).includes('preset')) this.decided.add(target)
  }

  /** The version that was chosen in a conflict may lack a plug-in's name, without which nobody checks its sound. */
  private labelLater(docId: string): void {
    this.unnamed.set(docId, FORMER_SOUNDS_MS, () => {
      const live = this.scope.liveOf(docId)
      if (live && this.scope.ready) this.changed(live)
    })
  }

  /** The app loaded contents into the rack. */
  loaded(docId: string): void {
    const live = this.scope.liveOf(docId)
    if (!live) return
    this.endRemake(docId)
    if (this.scope.ready) this.changed(live)
    // An Undo leaves the sounds that others have picked since in the layout that it takes back.
    this.moveFormerSoundsLater(docId)
  }

  /** A share of the rack's contents has ended. */
  contentsShared(live: LiveNode): void {
    this.endRemake(this.scope.docIdOf(live))
    this.changed(live)
  }

  /** The rack's contents couldn't be shared. */
  contentsFailed(live: LiveNode, { id, props }: DocNode): void {
    if (this.plugins.inner.innerRemade(id)) this.endRemakeLater(id, fileHash(props.preset))
    this.changed(live)
  }

  /**
   * The "np:" keys that go with new contents: each sound follows its plug-in to the present place, and
   * the keys of former layouts are cleared. `atSave` are the plug-ins as they were exported. Without them the contents
   * stay as they are: a new plug-in is of the kind that was in its place.
   */
  carrySounds(live: LiveNode, node: DocNode, atSave?: readonly InnerPlugin[]): Props {
    const remade = this.plugins.inner.takeInnerRemade(node.id)
    const isNew = (path: string): boolean => !atSave && !this.placeInSession(node.id, path)
    const { cleared, carried } = this.soundsFollowed(live, node, {
      all: remade,
      isNewer: remade,
      placeNow: (was) => this.placeNow(live, node.id, was),
    })
    // Where the session said nothing, a collaborator's Live would share what it still has there.
    for (const [key, value] of Object.entries(node.props)) {
      const was = parseNestedSoundKey(key)
      if (was?.sig === rackSig(live) && isNew(was.path)) carried[key] = value
    }
    for (const { path, value } of remade ? (atSave ?? innerPlugins(live)) : []) {
      const slot = innerSlot(node.id, path)
      // Live may tell the sound of a new one only later.
      const isTold = value !== undefined || isNew(path)
      if (!isTold || this.plugins.knownOf(slot) !== undefined) continue
      // A sound that differs from the carried one is then news, and is shared by itself.
      const said = textOf(carried[nestedSoundKey(rackSig(live), path, 'v')])
      this.plugins.noteKnown(slot, said ?? value ?? UNSURE)
      // Whoever loaded it anew chose its sound, also as the song plays.
      if (isNew(path)) this.plugins.knobs.noteWindow(slot)
    }
    this.moveFormerSoundsLater(node.id)
    return { ...cleared, ...carried }
  }

  placeInSession(docId: string, path: string): SoundPlace | undefined {
    const inner = innerAt(this.scope.liveOf(docId), path)
    return inner && this.layouts.placeInSession(docId, inner.object)
  }

  /** The path of an inner object in the layout that the session's keys are for. */
  innerFilePlace(docId: string, object: string): string | undefined {
    const node = this.scope.doc.get(docId)
    const sigs = node ? soundKeys(node).flatMap((key) => parseNestedSoundKey(key)?.sig ?? []) : []
    const sig = sigs.sort().at(-1)
    return sig
      ? this.layouts.placeIn(docId, sig, object)
      : this.layouts.placeInSession(docId, object)?.path
  }

  forget(docId: string): void {
    this.endRemake(docId)
    this.formerSounds.cancel(docId)
    this.decided.delete(docId)
    this.unnamed.cancel(docId)
    this.missing.keepOnly(docId, [])
    this.layouts.forget(docId)
  }

  stop(): void {
    this.remakes.clear()
    this.formerSounds.clear()
    this.unnamed.clear()
    this.missing.stop()
  }

  private noteLayout(live: LiveNode, docId: string, inners: readonly InnerPlugin[]): void {
    const { inner } = this.plugins
    const { bridge, folder } = this.scope.ctx
    const sig = rackSig(live)
    const object = `${bridge.welcome?.instance} ${live.id}`
    const isUnshared = folder.isUnshared(docId, 'preset')
    const moved = this.layouts.note(docId, object, sig, inners, isUnshared)
    // After a load every plug-in is a new object, so whichever changes its place was moved by the person.
    const isLoad = (places: ReadonlyMap<string, string>): boolean =>
      inner.innerLoadedLately(docId) && [...places].every(([from, to]) => from === to)
    if (moved === 'new object') this.endRemake(docId)
    else if (moved !== 'as before' && !isLoad(moved)) {
      this.noteRemade(docId, moved)
      folder.rackRearranged(docId, sig, moved)
      this.sounds.flow.cancelInnerSettles(live.id)
      // An Undo may put all back before the session hears of it.
      if (this.layouts.isSessions(docId)) this.endRemake(docId)
      else this.endRemakeLater(docId)
    }
    if (!inner.innerRemade(docId)) this.layouts.keep(docId)
  }

  private noteRemade(docId: string, moved: ReadonlyMap<string, string>): void {
    const { plugins } = this
    const known = [...moved].map(
      ([from, to]) => [innerSlot(docId, to), plugins.knownOf(innerSlot(docId, from))] as const,
    )
    plugins.inner.noteInnerRemade(docId)
    // What the person picks from now on is news, and what a collaborator picks can be loaded.
    for (const [slot, word] of known) if (word !== undefined) plugins.noteKnown(slot, word)
  }

  private endRemake(docId: string): void {
    this.remakes.cancel(docId)
    this.plugins.inner.takeInnerRemade(docId)
  }

  /**
   * `former`: the session's contents, in place of which the new ones couldn't be shared. `inStep`: of the person's,
   * who may do something else before the sounds follow.
   */
  private endRemakeLater(
    docId: string,
    former?: string | null,
    inStep = this.scope.ctx.stepNow(),
  ): void {
    const isAlike = this.layouts.sessionSig(docId) === rackSig(this.scope.liveOf(docId))
    this.remakes.set(docId, isAlike ? ALIKE_MS : REMADE_MS, () => {
      const { ctx, doc } = this.scope
      const node = doc.get(docId)
      const isWaiting =
        this.sharingContents(ctx.ids.toLive(docId)) ||
        ctx.contentsPreviewed(docId) ||
        ctx.folder.isUnshared(docId, 'preset') ||
        // A collaborator's sound inside that is still to be merged can't be cleared.
        ctx.folder.keeps(docId, 'preset', undefined, false) ||
        fileHash(node?.props.preset) === former ||
        (node && heldPreset(this.records, node).behind)
      // With the former contents, the session's sounds would go to other plug-ins.
      if (isWaiting) return this.endRemakeLater(docId, former, inStep)
      inStep(() => this.moveSounds(docId))
    })
  }

  /** Plug-ins of one name have changed places, which leaves the rack's contents as they were. */
  private moveSounds(docId: string): void {
    const { scope } = this
    const [live, node] = [scope.liveOf(docId), scope.doc.get(docId)]
    if (live && node && scope.mayShare) scope.set(docId, this.carrySounds(live, node))
    this.endRemake(docId)
    if (live && scope.ready) this.changed(live)
  }

  /**
   * The keys of former layouts, and those under which each sound follows its plug-in to its present place.
   * `all`: also the keys of the present layout, whose plug-ins have changed places. `isNewer`: they replace
   * the sounds that the session has for those places already.
   */
  private soundsFollowed(
    live: LiveNode,
    node: DocNode,
    {
      all,
      isNewer,
      placeNow,
    }: { all: boolean; isNewer: boolean; placeNow: (was: NestedSound) => string | undefined },
  ): { cleared: Props; carried: Props } {
    const sig = rackSig(live)
    const cleared: Props = {}
    const carried: Props = {}
    // Under a layout that the session's contents no longer have stands only what was picked since.
    const session = this.layouts.sessionSig(node.id)
    const isLate = (key: string): number => Number(parseNestedSoundKey(key)?.sig !== session)
    for (const key of soundKeys(node).sort((a, b) => isLate(a) - isLate(b))) {
      const was = parseNestedSoundKey(key)
      if (!was || (was.sig === sig && !all)) continue
      cleared[key] = null
      const path = placeNow(was)
      if (!sig || !path) continue
      const isTaken = node.props[nestedSoundKey(sig, path, 's')] != null
      if (isNewer || !isTaken)
        carried[nestedSoundKey(sig, path, was.what)] = node.props[key] ?? null
    }
    return { cleared, carried }
  }

  private placeNow(live: LiveNode, docId: string, was: NestedSound): string | undefined {
    return (
      this.layouts.placeNow(docId, was, innerPlugins(live)) ??
      this.scope.ctx.folder.placeOf(docId, was)
    )
  }

  private moveFormerSoundsLater(docId: string, ms = FORMER_SOUNDS_MS): void {
    this.formerSounds.set(docId, ms, () => this.moveFormerSounds(docId))
  }

  /**
   * Whoever picked a sound just before the contents were shared kept its key from being cleared. It would
   * stand for a plug-in that is nowhere in the rack.
   */
  private moveFormerSounds(docId: string): void {
    const { scope } = this
    const [live, node] = [scope.liveOf(docId), scope.doc.get(docId)]
    const sig = rackSig(live)
    if (!live || !node || !sig || !scope.mayShare || this.plugins.inner.innerRemade(docId)) return
    // The session's contents still have the former layout. Sharing the new ones moves the sounds.
    if (scope.ctx.folder.isUnshared(docId, 'preset')) return
    // Other contents have plug-ins, and a layout, of their own.
    const { behind, isKnown } = heldPreset(this.records, node)
    if (behind || !isKnown) return
    // A version of an open conflict has a layout of its own, in which its author picks sounds.
    const isDisputed = scope.doc
      .children(SONG_ID, 'conflict')
      .some(({ props }) => props.status === 'open' && props.target === docId)
    if (isDisputed) return
    const { cleared, carried } = this.soundsFollowed(live, node, {
      all: false,
      isNewer: !this.decided.delete(docId),
      // Whoever rearranged the rack may have left.
      placeNow: (was) =>
        this.placeNow(live, docId, was) ?? this.layouts.placeByName(docId, was, innerPlugins(live)),
    })
    if (Object.keys(cleared).length === 0) return
    scope.set(docId, { ...cleared, ...carried }, 'sync')
    scope.giveBack(docId)
  }
}
