// Finds devices and clips that differ between the peers' Lives although every synced key agrees, and
// has the one copy that counts loaded everywhere else.
import { WATCH_APART } from '@vantoro/core'
import type { Cancel, DocNode, PeerInfo, SyncChange, WatchPresence } from '@vantoro/core'
import type { PresetManager, SyncContext } from '../context/index.ts'
import type { LiveChanges, LiveFocus } from '../live/index.ts'
import { Claims } from './claims.ts'
import { Heals } from './heals.ts'
import { Looker } from './looker.ts'
import { LostSamples } from './lost-samples.ts'
import { diffMembers } from './normalize/index.ts'
import type { WatchdogHooks, WatchdogOptions } from './options.ts'
import { PeerLooks } from './peer-looks.ts'
import { ReturnCare } from './return-care.ts'
import { WatchScope } from './scope.ts'
import type { SampleCache } from './scope.ts'
import { claimKeys } from './signatures.ts'
import { isStuck } from './watched.ts'
import type { Watched, WatchLook } from './watched.ts'

const EDITS_BEFORE_VOLATILE = 3
const EDITS_WITHIN_MS = 10 * 60_000
const APART_SIG = '0000000000000000'

const isObject = (type: string): boolean => type === 'device' || type === 'clip'
const isInClip = (type: string): boolean => type === 'note' || type === 'envelope'

/**
 * Ties the parts together around one `WatchScope`, which holds the state they share. Changes from
 * the document and from Live mark objects in `looker.changed`, the looker hands each finished look
 * to `took`, and from there it goes to the heals, the claims, the care after a return and the lost
 * samples.
 */
export class Watchdog {
  private readonly scope: WatchScope
  private readonly peers: PeerLooks
  private readonly care: ReturnCare
  private readonly claims: Claims
  private readonly heals: Heals
  private readonly looker: Looker
  private readonly lostSamples: LostSamples
  private stopTicks: Cancel | undefined
  /** When the Set's file was written with which Live was last started again. */
  private savedAt = -Infinity

  constructor(
    ctx: SyncContext,
    presets: PresetManager,
    samples: SampleCache,
    hooks: WatchdogHooks,
    options: WatchdogOptions = {},
  ) {
    // The order follows who needs whom: `care` takes `peers`, `heals` takes both, and `claims`
    // takes all three. The looker's callback reads the fields only when a look is done, by which
    // time all are set.
    const scope = (this.scope = new WatchScope(ctx, presets, samples, hooks, options))
    this.peers = new PeerLooks(scope)
    this.care = new ReturnCare(scope, this.peers)
    this.heals = new Heals(scope, this.peers, this.care)
    this.claims = new Claims(scope, this.peers, this.care, this.heals)
    this.lostSamples = new LostSamples(scope, this.care)
    this.looker = new Looker(scope, (node, look) => this.took(node, look))
  }

  start(): void {
    const { scope } = this
    // A second start must not get past here, or the first timer's cancel function would be
    // overwritten and that timer could no longer be stopped.
    if (scope.running) return
    scope.running = true
    this.looker.readyAt = scope.now
    this.stopTicks = scope.ctx.clock.every(scope.settings.tickMs, () => this.tick(), true)
  }

  stop(): void {
    this.scope.running = false
    this.stopTicks?.()
    // Only the claims are touched: the looks stay in `scope.objects`, and the next look after a
    // new start is compared with them.
    for (const id of this.scope.objects.keys()) this.scope.setClaim(id)
  }

  /** Live was started again, with the Set as its file was written at that time. */
  reset(writtenAt = -Infinity): void {
    const { scope } = this
    // Carries the file's age over to the scope's time. With `scope.now` at 900000, the clock at
    // 500000 and a file written at 440000, the file is 60000 ms old and `savedAt` is 840000.
    // Without a known time it becomes -Infinity, so no look counts as older than the file.
    this.savedAt = scope.now - (scope.ctx.clock.now() - writtenAt)
    // Goes over a copy, since the loop deletes entries and sets them again, and a Map visits a key
    // once more when it is added back during the iteration.
    for (const [id, watched] of new Map(scope.objects)) {
      const { look, claim, claimed } = watched
      if (scope.apart.has(id)) continue
      // A settled claim survives for a look that the file already holds; one that was still
      // waiting, postponed or healing has to be decided anew.
      if (claim?.is !== 'settled') scope.setClaim(id)
      if (!look) continue
      if (look.at < this.savedAt) {
        // The file holds what that look saw, and what differs from it is the person's work since.
        this.looker.changed.add(id)
        continue
      }
      // Copied before `forget` clears the claim and removes the entry. `took` puts this copy back
      // if the next look has the same `live` signature, and otherwise throws it away.
      const before = { ...watched }
      this.forget(id)
      // That claim still stands in the document.
      scope.objects.set(id, { before, ...(claimed !== undefined && { claimed }) })
    }
    this.care.reset()
    // `readEdit` takes a look older than this for one of the Live that ran before.
    this.looker.readyAt = scope.now
    // What only an older file holds never counts for more than what the others have.
    scope.since = undefined
  }

  words(): WatchPresence | undefined {
    const { running, since, published, canClaim } = this.scope
    // Nothing is said to the peers while stopped, before anything is published, or after a `reset`
    // until `since` is set again.
    if (!running || since === undefined || published.size === 0) return undefined
    return { since, can: canClaim, d: [...published.values()] }
  }

  onDocChange({ origin, changes }: SyncChange): void {
    const { scope } = this
    if (!scope.running) return
    const isRemote = origin !== 'local'
    for (const change of changes) {
      const node = 'node' in change ? change.node : scope.node(change.id)
      // Notes and envelopes aren't watched themselves, so a change of one counts as a change of
      // its clip.
      if (node && isInClip(node.type)) this.noteChanged(node.parent ?? '', isRemote)
      if (!node || !isObject(node.type)) continue
      const { id } = node
      if (change.kind === 'delete') this.forget(id)
      else this.noteChanged(id, isRemote)
      if (change.kind === 'create' && !isRemote) scope.markEdited(id)
      // A claim counts as arrived once the second of its keys is set. The object whose claim is
      // being submitted from here is passed over, or the own write would be handled like one that
      // came in.
      if (change.kind !== 'set' || change.key !== claimKeys(node)[1]) continue
      // Also where the person has decided a conflict, or undone something.
      if (this.claims.submitting !== id) this.heals.claimArrived(id, false)
    }
  }

  onLiveChanges({ focus, upserts, deletes }: LiveChanges): void {
    const { scope, looker } = this
    // Comes before the guard so that transport and selected track stay current even while the
    // watchdog is stopped or the shadow is outdated.
    if (focus) this.onFocus(focus)
    if (!scope.running || scope.ctx.shadow.isOutdated) return
    if (upserts.length + deletes.length > 0) looker.personAt = scope.now
    for (const { id } of upserts) {
      const live = scope.ctx.shadow.get(id)
      const object = live && (isInClip(live.type) ? live.parent : isObject(live.type) && id)
      if (object) this.noteChanged(scope.ctx.ids.toDoc(object), false)
    }
  }

  onFocus({ playing, recording, trackId }: LiveFocus): void {
    const { scope } = this
    // Read before the transport is replaced, so that `transportStopped` runs only on the step from
    // rolling to stopped and not on each later focus.
    const wasRolling = scope.rolling
    scope.transport = { playing: playing === true, recording: recording === true }
    this.looker.selectedTrack = trackId ?? undefined
    if (wasRolling && !scope.rolling) this.heals.transportStopped()
  }

  onPeers(peers: readonly PeerInfo[]): void {
    const touched = this.peers.update(peers)
    // The peers' looks are taken in even while stopped; only the comparison waits for a running
    // watchdog.
    if (this.scope.running) for (const id of touched) this.claims.compare(id, true)
  }

  /** Asked before a device is reloaded from the document's preset. */
  hold(node: DocNode): 'heal' | 'wait' | undefined {
    return this.heals.hold(node)
  }

  reloaded(docId: string, sha: string): void {
    this.heals.reloaded(docId, sha)
  }

  clipCopy(node: DocNode): { path: string; sha: string } | null {
    return this.heals.clipCopy(node)
  }

  clipCopied(docId: string, sha: string, ok: boolean, code?: string): void {
    this.heals.clipCopied(docId, sha, ok, code)
  }

  baselines(): ReturnType<ReturnCare['baselines']> {
    return this.care.baselines()
  }

  returnFrom(...args: Parameters<ReturnCare['begin']>): void {
    this.care.begin(...args)
  }

  looked(id: string): WatchLook | null {
    return this.scope.objects.get(id)?.look ?? null
  }

  status() {
    const { scope } = this
    const having = (has: (watched: Watched) => unknown): string[] =>
      [...scope.objects].filter(([, watched]) => has(watched)).map(([id]) => id)
    return {
      running: scope.running,
      usable: this.usable,
      looked: having(({ look }) => look).length,
      edited: having(({ edited }) => edited).length,
      stuck: having(isStuck),
      heals: having(({ claim }) => claim?.is === 'healing'),
      postponed: having(({ claim }) => claim?.is === 'postponed'),
      peers: this.peers.withLooks,
      returned: this.care.status(),
    }
  }

  private get usable(): boolean {
    return this.scope.usable('device') || this.scope.usable('clip')
  }

  /**
   * Which racks are apart and what the peers are told is kept up on each tick, even when looks
   * aren't possible. Releasing, deciding and looking need a ready status and at least one usable
   * kind, in this order.
   */
  private tick(): void {
    this.syncApart()
    this.scope.tellLooks()
    if (!this.scope.ctx.status.ready || !this.usable) return
    this.care.releaseHeld()
    this.heals.decideDue()
    this.looker.tick()
  }

  private noteChanged(id: string, isRemote: boolean): void {
    const { scope } = this
    if (!scope.node(id)) return
    const watched = scope.of(id)
    watched.changedAt = scope.now
    // `readEdit` compares this with the time of the last look, so that a change that came from a
    // peer isn't taken for the person's.
    if (isRemote) watched.remoteAt = scope.now
    this.looker.changed.add(id)
  }

  private took(node: DocNode, look: WatchLook): void {
    const { scope, care } = this
    const { id } = node
    // A rack may have been set apart since the last tick. Its look has to be dropped then, or it
    // would be published over the entry that `syncApart` made.
    this.syncApart()
    if (scope.apart.has(id)) return
    const { before } = scope.of(id)
    // Live came back with what was last seen, so everything known from before the restart holds
    // again, including the baseline; hence the new `baselineVersion`.
    if (before?.look?.live === look.live) {
      scope.objects.set(id, before)
      scope.baselineVersion++
    }
    // Fetched again, as the entry may just have been replaced by `before`.
    const watched = scope.of(id)
    delete watched.before
    if (care.awaitsFirstLook(id)) {
      watched.look = look
      care.firstAfterReturn(node, look)
    } else if (!this.heals.checkHeal(node, look)) {
      const state = scope.claimState(node)
      // The claim was decided on before, so the person's change is the newer one.
      const isDecided = state?.is === 'healing' || state?.is === 'postponed'
      // `readEdit` stands first because it also records the edit, which has to happen whether or
      // not a claim was decided on.
      if (this.readEdit(id, look) && isDecided && scope.canClaim)
        scope.settleClaim(node, state.claim, 'own')
      // Must come after `readEdit`, which compares the new look with the one still stored here.
      watched.look = look
      // Without a baseline the look is compared with itself and so becomes the baseline. Later
      // ones replace it only while `untracked` is the same; a differing one leaves the old
      // baseline in place.
      const { untracked } = watched.agreed ?? look
      if (!care.has(id) && untracked === look.untracked) scope.agree(id, look)
    }
    scope.publish(id)
    if (scope.claimState(node)?.is === 'waiting') this.heals.claimArrived(id, true)
    this.claims.compare(id, false)
    care.afterLook(node, look)
    this.lostSamples.noteLook(node, look)
  }

  /** Whether the person changed something since the last look that no key carried. */
  private readEdit(id: string, look: WatchLook): boolean {
    const { scope } = this
    const { log } = scope.ctx
    const watched = scope.of(id)
    const { look: base, swappedAt = -Infinity, remoteAt = -Infinity, editTimes = [] } = watched
    // There is nothing to judge without an earlier look, when the copy was swapped at or after
    // that look, or once the object is known to change by itself.
    if (!base || swappedAt >= base.at || watched.volatile) return false
    // The `live` signature moved while `dx` stayed, and no remote change came since the last look.
    // With a look at 100 and a remote change at 120 this is false, and only a different
    // `untracked` can still count as an edit.
    const movedAlone = look.live !== base.live && look.dx === base.dx && remoteAt < base.at
    if (look.untracked === base.untracked && !movedAlone) return false
    // Live was started again since, and can't tell who was at its window before.
    const wasSaved = base.at < this.looker.readyAt
    // Only a definite `false` rules the person out; an unknown answer lets the change count.
    if (!wasSaved && scope.personSince(base.at) === false) {
      log.debug(
        "watchdog: one moved with nobody at Live's window: not taken for this person's change",
        { node: id },
      )
      return false
    }
    const fields = { node: id, members: diffMembers(base.members, look.members).slice(0, 10) }
    // Drops times of ten minutes ago or more, then adds this one, so the list never holds less
    // than the current edit.
    watched.editTimes = [...editTimes.filter((at) => scope.now - at < EDITS_WITHIN_MS), scope.now]
    // Edits at minutes 0, 2 and 5 are taken for the person's. A fourth at minute 9 makes the list
    // four long, and the object is volatile; at minute 10 the first would have dropped out and the
    // fourth would still count.
    if (watched.editTimes.length > EDITS_BEFORE_VOLATILE) {
      watched.volatile = true
      scope.baselineVersion++
      log.warn(
        "watchdog: a device or clip changes in Live on its own; its changes are not taken for this person's",
        fields,
      )
      return false
    }
    // Work found after a restart is dated to when the file was written, not to when it was
    // noticed, so it doesn't pass for newer than it is.
    scope.markEdited(id, wasSaved ? this.savedAt : scope.now)
    log.info("watchdog: a change that Kestrin didn't share", fields)
    return true
  }

  private syncApart(): void {
    const { scope } = this
    const { apart, hooks } = scope
    // Without the hook the set is compared with itself, and neither loop does anything.
    const current = hooks.apart?.() ?? apart
    for (const id of apart) {
      if (current.has(id)) continue
      apart.delete(id)
      this.forget(id)
      hooks.advertise()
    }
    for (const id of current) {
      if (apart.has(id)) continue
      apart.add(id)
      // Has to run before `publishNow`, as it deletes the object's entry from `scope.published`.
      this.forget(id)
      scope.publishNow([id, APART_SIG.slice(0, 8), APART_SIG, APART_SIG, 0, WATCH_APART])
      scope.ctx.log.info(
        'watchdog: a rack with a plug-in held silent inside it here is apart on purpose: not watched meanwhile',
        { node: id },
      )
    }
  }

  private forget(id: string): void {
    const { scope } = this
    // Asked before the lines below, which remove what it asks about. The version moves only if a
    // baseline or a pending return is lost with the object.
    if (scope.objects.get(id)?.agreed || this.care.has(id)) scope.baselineVersion++
    scope.setClaim(id)
    this.care.forget(id)
    this.lostSamples.forget(id)
    for (const kept of [scope.objects, scope.urgent, scope.published, this.looker.changed])
      kept.delete(id)
  }
}
