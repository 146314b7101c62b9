// What the watchdog's components share: what Live and the relay allow, the objects' records, and the
// entries that this peer publishes.
import { rm } from 'node:fs/promises'
import {
  MAX_WATCH_LOOKS,
  WATCH_CANT_HEAL,
  WATCH_STUCK,
  keepLatest,
  valuesEqual,
} from '@vantoro/core'
import type { DocNode, WatchPresence } from '@vantoro/core'
import type { Samples } from '../capture/index.ts'
import { textProp } from '../context/index.ts'
import type { PresetManager, SyncContext } from '../context/index.ts'
import { hasFeature, liveDevicesReady } from '../live/index.ts'
import type { LiveNode } from '../live/index.ts'
import { DEFAULTS } from './options.ts'
import type { WatchdogHooks, WatchdogOptions, WatchReport } from './options.ts'
import { claimOf, clipDocSig, docSig, holds } from './signatures.ts'
import type { Signatures, WatchClaim } from './signatures.ts'
import { label } from './watch-line.ts'
import { isStuck } from './watched.ts'
import type { ClaimState, Settled, Watched } from './watched.ts'

type Entry = WatchPresence['d'][number]
export type SampleCache = Pick<Samples, 'cachedPath' | 'waiters' | 'lastContent'>

const NOT_WATCHED = new Set(['PluginDevice', 'AuPluginDevice'])
const HAND_SLACK_MS = 1500
export const MOST_MEMBERS = 40

export const removeFile = (path: string): void => void rm(path, { force: true }).catch(() => {})

export const isWatchedKind = (node: DocNode): boolean =>
  node.type === 'clip' ||
  (node.type === 'device' && !NOT_WATCHED.has(textProp(node, 'className') ?? ''))

export class WatchScope {
  readonly ctx: SyncContext
  readonly presets: PresetManager
  readonly samples: SampleCache
  readonly hooks: WatchdogHooks
  readonly settings: typeof DEFAULTS & WatchdogOptions
  readonly objects = new Map<string, Watched>()
  /** To be looked at first, in this order. */
  readonly urgent = new Set<string>()
  readonly apart = new Set<string>()
  /** Oldest first. */
  readonly published = new Map<string, Entry>()
  running = false
  /** Relay time at which this watchdog first became ready. */
  since: number | undefined
  transport = { playing: false, recording: false }
  /** Rises whenever the baselines of a resume point change. */
  baselineVersion = 0
  /** When the first look came that the others haven't heard of. */
  private untoldAt: number | undefined

  constructor(
    ctx: SyncContext,
    presets: PresetManager,
    samples: SampleCache,
    hooks: WatchdogHooks,
    options: WatchdogOptions,
  ) {
    this.ctx = ctx
    this.presets = presets
    this.samples = samples
    this.hooks = hooks
    this.settings = { ...DEFAULTS, ...options }
  }

  /** Not the wall time: that may be set back by hours. */
  get now(): number {
    return this.ctx.clock.monotonic()
  }

  get rolling(): boolean {
    return this.transport.playing || this.transport.recording
  }

  get canClaim(): boolean {
    return (
      this.ctx.client.role === 'editor' && (this.presets.available || 'shareFile' in this.hooks)
    )
  }

  usable(type: string): boolean {
    const { welcome } = this.ctx.bridge
    if (!this.ctx.client.features.includes('device-watch')) return false
    return type === 'clip'
      ? hasFeature(welcome, 'clip-watch') && welcome?.devices?.clipWatch === true
      : hasFeature(welcome, 'device-watch') && liveDevicesReady(welcome)
  }

  isWatched(node: DocNode): boolean {
    const { id, type } = node
    return (
      isWatchedKind(node) &&
      this.usable(type) &&
      !this.objects.get(id)?.unwatched &&
      !this.apart.has(id) &&
      // The sample that the person chose, whose file is missing, stays.
      !this.ctx.kept(id, 'file')
    )
  }

  isFrozen({ type, parent }: DocNode): boolean {
    return type === 'clip' && this.node(parent ?? '')?.props.frozen === true
  }

  canHeal(node: DocNode): boolean {
    const { type, parent, props } = node
    const devices = this.ctx.bridge.welcome?.devices
    if (this.node(parent ?? '')?.type !== 'track') return false
    if (type === 'device') return devices?.import === true
    const flag = props.view === 'session' ? 'clipCopy' : 'clipCopyArrangement'
    return devices?.[flag] === true && !this.isFrozen(node) && 'fetchFile' in this.hooks
  }

  node(id: string): DocNode | undefined {
    return this.ctx.client.doc.get(id)
  }

  live(id: string): LiveNode | undefined {
    return this.ctx.shadow.get(this.ctx.ids.toLive(id))
  }

  of(id: string): Watched {
    let watched = this.objects.get(id)
    if (!watched) this.objects.set(id, (watched = {}))
    return watched
  }

  sigOf(node: DocNode): string {
    const { doc } = this.ctx.client
    const [watched, sum] = [this.of(node.id), doc.subtreeChecksum(node.id)]
    if (watched.signed?.sum !== sum)
      watched.signed = { sum, dx: node.type === 'clip' ? clipDocSig(doc, node) : docSig(node) }
    return watched.signed.dx
  }

  /** Of a moment as `now` gave it. */
  relayTime(at: number): number | undefined {
    const { client, clock } = this.ctx
    const time = client.toRelayTime(clock.now() - (this.now - at))
    return time === null ? undefined : Math.max(0, Math.round(time))
  }

  /** This Live holds the newest copy. */
  markEdited(id: string, at = this.now): void {
    const time = this.relayTime(at)
    if (time !== undefined) this.of(id).edited = time
  }

  /** Undefined when Live doesn't report input. */
  personSince(time: number): boolean | undefined {
    const ago = this.ctx.personAgo()
    return ago === null ? undefined : ago <= this.now - time + HAND_SLACK_MS
  }

  agree(id: string, look: Signatures, isNewest = false): void {
    const [watched, current] = [this.of(id), claimOf(this.node(id))]
    const { dx, live, untracked } = look
    const was = watched.agreed
    const isDecided = isNewest || (current && holds(current, look))
    const claim = (isDecided ? current?.text : was?.claim) ?? ''
    if (was?.dx === dx && was.live === live && was.untracked === untracked && was.claim === claim)
      return
    watched.agreed = { dx, live, untracked, claim }
    this.baselineVersion++
  }

  /** What becomes of the claim that the session has now. */
  claimState(node: DocNode): ClaimState | undefined {
    const state = this.objects.get(node.id)?.claim
    return state && claimOf(node)?.text === state.claim.text ? state : undefined
  }

  setClaim(id: string, state?: ClaimState): void {
    const watched = this.of(id)
    if (watched.claim?.is === 'healing' && watched.claim.copy) removeFile(watched.claim.copy.path)
    if (state) watched.claim = state
    else delete watched.claim
  }

  /** The claim's copy isn't loaded. */
  settleClaim(node: DocNode, claim: WatchClaim, as: Settled): void {
    this.setClaim(node.id, { is: 'settled', claim, as })
    if (node.type !== 'device') return
    this.presets.records.noteLoaded(node.id, claim.file.sha256)
    this.hooks.dirty(node.id)
  }

  publish(id: string): void {
    const [node, watched] = [this.node(id), this.of(id)]
    const { look, edited = 0 } = watched
    if (!node || !look) return
    // Whoever plays their own version of a conflict takes nobody's copy before that is decided.
    const takesCopies = this.canHeal(node) && !this.hooks.recordOpen(id)
    const flags = (takesCopies ? 0 : WATCH_CANT_HEAL) | (isStuck(watched) ? WATCH_STUCK : 0)
    const entry: Entry = [id, look.dx, look.live, look.untracked, edited, flags]
    const isNews = watched.told !== undefined && !valuesEqual(watched.told, entry)
    watched.told = entry
    if (isNews) return this.publishNow(entry)
    this.keepEntry(entry)
    this.untoldAt ??= this.now
  }

  publishNow(entry: Entry): void {
    this.keepEntry(entry)
    this.tell()
  }

  tellLooks(): void {
    if (this.untoldAt !== undefined && this.now - this.untoldAt >= this.settings.tellMs) this.tell()
  }

  /** All of them: the looks that wait go along. */
  private tell(): void {
    this.untoldAt = undefined
    this.hooks.advertise()
  }

  private keepEntry(entry: Entry): void {
    keepLatest(this.published, entry[0], entry, MAX_WATCH_LOOKS)
  }

  report(
    docId: string,
    {
      members = [],
      ...report
    }: Pick<WatchReport, 'kind' | 'who' | 'untracked'> & Partial<WatchReport>,
  ): void {
    const node = this.node(docId)
    if (!node) return
    const names = label(this.ctx.client.doc, node)
    this.hooks.report({ docId, ...names, ...report, members: members.slice(0, MOST_MEMBERS) })
  }
}
