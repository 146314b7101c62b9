// Decides on the claims that arrive, has the Reconciler load their copies, and checks the outcome.
import { rm, writeFile } from 'node:fs/promises'
import { messageOf } from '@vantoro/core'
import type { DocNode } from '@vantoro/core'
import { presetStanding } from '../context/index.ts'
import { prepareCopy } from './clip-heal.ts'
import { normalize, readCopy } from './copies.ts'
import { diffMembers } from './normalize/index.ts'
import type { WatchDiff } from './normalize/index.ts'
import type { PeerLooks } from './peer-looks.ts'
import type { ReturnCare } from './return-care.ts'
import { MOST_MEMBERS } from './scope.ts'
import type { WatchScope } from './scope.ts'
import { claimOf, holds } from './signatures.ts'
import type { WatchClaim } from './signatures.ts'
import { HourlyCap } from './watched.ts'
import type { WatchHeal, WatchLook } from './watched.ts'

const PENDING_MS = 60_000
const OVERRIDE_MS = 10 * 60_000
const CLIP_HEAL_SETTLE_MS = 10_000

const remove = (path: string): void => void rm(path, { force: true }).catch(() => {})

export class Heals {
  private readonly cap: HourlyCap
  /** The objects that may have a pending claim. */
  private readonly waiting = new Set<string>()
  /** Devices whose copy waits until the person's change is shared. */
  private readonly behindChanges = new Set<string>()
  private readonly scope: WatchScope
  private readonly peers: PeerLooks
  private readonly care: ReturnCare

  constructor(scope: WatchScope, peers: PeerLooks, care: ReturnCare) {
    this.scope = scope
    this.peers = peers
    this.care = care
    this.cap = new HourlyCap(scope.settings.healsPerHour)
  }

  /** `looked`: the last look was taken just now. */
  claimArrived(id: string, looked: boolean): void {
    const { scope } = this
    const node = scope.node(id)
    const claim = claimOf(node)
    if (!node || !claim || !scope.isWatched(node)) return
    const watched = scope.of(id)
    const { decided } = watched
    const isThawed = decided?.as === 'frozen' && !scope.isFrozen(node)
    if (decided?.claim === claim.text && !isThawed) return
    if (this.care.takesClaim(node, claim)) return
    const { look, heal, pending } = watched
    const isFresh = look && look.at > (heal?.appliedAt ?? -Infinity)
    if (isFresh && (look.dx === claim.dx || looked))
      return this.decide(node, claim, this.differs(id, claim, look))
    if (pending?.claim !== claim.text) watched.pending = { claim: claim.text, at: scope.now }
    this.waiting.add(id)
    scope.urgent.add(id)
  }

  healOverdue(): void {
    const { scope } = this
    for (const id of this.waiting) {
      const pending = scope.objects.get(id)?.pending
      // A copy is loaded into the clip, which may have no room in Live until a conflict is decided.
      if (pending && !scope.live(id)) pending.at = scope.now
      if (pending && (scope.now - pending.at <= PENDING_MS || this.care.has(id))) continue
      this.waiting.delete(id)
      if (!pending) continue
      delete scope.of(id).pending
      const node = scope.node(id)
      const claim = claimOf(node)
      if (node && claim?.text === pending.claim) this.decide(node, claim, true)
    }
  }

  hold(node: DocNode): 'heal' | 'wait' | undefined {
    const { scope } = this
    const claim = claimOf(node)
    if (!scope.running || node.type !== 'device' || !claim || !scope.isWatched(node))
      return undefined
    this.claimArrived(node.id, false)
    const { decided } = scope.of(node.id)
    if (decided?.claim !== claim.text || decided.as === 'check') return 'wait'
    if (decided.as !== 'heal') return undefined
    if (!this.isChangedHere(node)) return 'heal'
    this.behindChanges.add(node.id)
    return 'wait'
  }

  /** The copies that waited for a change of the person's which turned out to be none. */
  healAfterChanges(): void {
    for (const id of this.behindChanges) {
      const node = this.scope.node(id)
      if (node && this.isChangedHere(node)) continue
      this.behindChanges.delete(id)
      this.scope.hooks.dirty(id)
    }
  }

  clipCopy(node: DocNode): { path: string; sha: string } | null {
    const { scope } = this
    const { heal, edited } = scope.objects.get(node.id) ?? {}
    if (!scope.running || scope.rolling || !heal?.copy || heal.appliedAt !== undefined) return null
    // The person has changed the clip since: an open record may keep their copy from being sent yet.
    if (edited) return null
    return claimOf(node)?.text === heal.claim.text
      ? { path: heal.copy.path, sha: heal.claim.file.sha256 }
      : null
  }

  clipCopied(id: string, sha: string, ok: boolean, code: string | undefined): void {
    const heal = this.unapplied(id, sha)
    if (!heal?.copy) return
    remove(heal.copy.path)
    if (ok) return this.reloaded(id, sha)
    this.giveUp(id, heal, "watchdog: Live didn't take another computer's copy of a clip", { code })
    this.report(id, heal, 'refused', [])
  }

  reloaded(id: string, sha: string): void {
    const { scope } = this
    scope.of(id).swappedAt = scope.now
    const heal = this.unapplied(id, sha)
    if (!heal) return
    heal.appliedAt = scope.now
    scope.urgent.add(id)
    void this.reportHealed(id, heal)
  }

  transportStopped(): void {
    const { scope } = this
    for (const [id, { heal }] of scope.objects) {
      if (heal?.copy && heal.appliedAt === undefined) scope.hooks.dirty(id)
    }
  }

  /** True when the look was the check of a heal, and so tells nothing of the person's edits. */
  checkHeal(node: DocNode, look: WatchLook): boolean {
    const { scope } = this
    const { id, type } = node
    const watched = scope.of(id)
    const { heal } = watched
    if (!heal) return false
    if (claimOf(node)?.text !== heal.claim.text) {
      // Newer contents were shared since: differing from the older copy is no failure, and no edit.
      this.end(id)
      return false
    }
    if (heal.appliedAt === undefined) {
      // A clip's copy is written once only, and may have to wait for long: for the transport, or for
      // another clip to make room.
      const isOverdue = look.at - heal.decidedAt > scope.settings.healWaitMs
      if (isOverdue && type !== 'clip') heal.appliedAt = look.at
      return false
    }
    if (look.at <= heal.appliedAt) return false
    watched.look = look
    const untracked = look.untracked !== heal.claim.untracked
    if (holds(heal.claim, look)) {
      this.end(id)
      scope.agree(id, look)
    } else if (look.live === heal.copy?.expect) {
      this.giveUp(
        id,
        heal,
        'watchdog: a clip still differs after its copy was loaded, in what this Live keeps of its own of it',
      )
    } else if (type === 'clip' && look.at - heal.appliedAt < CLIP_HEAL_SETTLE_MS) {
      // Its envelopes are still on their way back.
      watched.changedAt = scope.now
      scope.urgent.add(id)
    } else if (
      untracked &&
      !look.missing?.size &&
      scope.personSince(heal.appliedAt) &&
      scope.now - (watched.overriddenAt ?? -Infinity) >= OVERRIDE_MS
    ) {
      this.end(id)
      watched.overriddenAt = scope.now
      scope.markEdited(id)
      scope.ctx.log.info(
        "watchdog: one differs from the copy loaded into it (changed here since, or Live didn't take all of it): this Live's copy is the one now",
        { node: id },
      )
    } else {
      this.giveUp(id, heal, 'watchdog: one still differs after its copy was loaded')
      scope.report(id, { kind: 'stuck', who: heal.who, untracked })
    }
    return true
  }

  end(id: string): void {
    const watched = this.scope.objects.get(id)
    if (watched?.heal?.copy) remove(watched.heal.copy.path)
    delete watched?.heal
  }

  /** The person's change is newer than any claim, and is about to be shared. */
  private isChangedHere(node: DocNode): boolean {
    const { presets } = this.scope
    return presetStanding(presets.records, node, this.scope.live(node.id)).ahead
  }

  /** A claim's preset also carries a rack's contents, which `untracked` doesn't cover. */
  private differs(id: string, claim: WatchClaim, look: WatchLook): boolean {
    const live = this.scope.live(id)
    const hasContents = live?.type === 'device' && this.scope.presets.wants(live)
    return hasContents ? claim.live !== look.live : !holds(claim, look)
  }

  private decide(node: DocNode, claim: WatchClaim, differs: boolean): void {
    const { scope } = this
    const { id, type } = node
    if (differs && this.care.has(id)) return
    const why = differs && this.whyNot(node, claim)
    if (why)
      scope.ctx.log.warn(`watchdog: a copy of a ${type} is not loaded here`, { node: id, why })
    this.end(id)
    if (!differs || why) {
      scope.takeAsItIs(node, claim)
      // The copy is never sent again, so it must be loaded from this claim once the track is thawed.
      if (why && scope.isFrozen(node)) scope.of(id).decided = { claim: claim.text, as: 'frozen' }
      return
    }
    const watched = scope.of(id)
    delete watched.pending
    // This Live's copy is being replaced. It is no longer the newest, and the person may come back to it.
    delete watched.edited
    delete watched.claimed
    const heal = {
      claim,
      before: watched.look,
      who: this.peers.whoseClaim(id),
      decidedAt: scope.now,
    }
    watched.heal = heal
    if (type === 'clip' || !scope.hooks.fetchFile) return this.load(node, heal)
    watched.decided = { claim: claim.text, as: 'check' }
    void this.checkContent(node, heal)
  }

  private whyNot(node: DocNode, claim: WatchClaim): string | undefined {
    const { scope } = this
    const { stuck, recorded } = scope.of(node.id)
    if (stuck === claim.text) return "it didn't make it alike before"
    if (!scope.canHeal(node)) return "this Live can't load a copy there"
    return recorded || this.cap.take(node.id, scope.now)
      ? undefined
      : 'too many heals of it this hour'
  }

  private load(node: DocNode, heal: WatchHeal): void {
    const { scope } = this
    const { id, type } = node
    scope.of(id).decided = { claim: heal.claim.text, as: 'heal' }
    scope.ctx.log.info(`watchdog: loading another computer's copy of a ${type}`, { node: id })
    if (type === 'clip') return void this.prepareClip(node, heal)
    // Also when this very file was loaded before: the device has drifted from it since.
    scope.presets.records.noteLoaded(id, null)
    scope.hooks.dirty(id)
  }

  private async checkContent(node: DocNode, heal: WatchHeal): Promise<void> {
    const { scope } = this
    const { id } = node
    const { file } = heal.claim
    let lost = 0
    try {
      const xml = await readCopy(
        scope.samples.cachedPath(file) ?? (await scope.hooks.fetchFile!(file)),
        scope.ctx,
      )
      const present = scope.objects.get(id)?.look?.present
      lost = [...scope.presets.contentHere(xml).missing].filter((key) => present?.has(key)).length
    } catch (error) {
      scope.ctx.log.debug("watchdog: could not check a copy's samples", {
        node: id,
        error: messageOf(error),
      })
    }
    if (!this.isCurrent(id, heal)) return
    if (lost === 0) return this.load(node, heal)
    scope.takeAsItIs(node, heal.claim)
    this.giveUp(
      id,
      heal,
      "watchdog: another computer's copy of a device is missing samples this Live plays: it isn't loaded",
      { count: lost },
    )
    scope.report(id, { kind: 'refused', why: 'missing', who: heal.who, untracked: false })
  }

  private async prepareClip(node: DocNode, heal: WatchHeal): Promise<void> {
    const { id } = node
    const copy = await prepareCopy(this.scope, node, heal.claim.file)
      .then(async (prepared) => {
        if ('xml' in prepared) await writeFile(prepared.path, prepared.xml)
        return prepared
      })
      .catch((error: unknown) => ({ reason: messageOf(error), members: [] }))
    if (!this.isCurrent(id, heal)) return 'path' in copy ? remove(copy.path) : undefined
    if ('path' in copy) {
      heal.copy = { path: copy.path, expect: copy.expect }
      return this.scope.hooks.dirty(id)
    }
    const fields = { reason: copy.reason, members: copy.members.slice(0, MOST_MEMBERS) }
    this.giveUp(
      id,
      heal,
      "watchdog: another computer's copy of a clip can't be loaded here",
      fields,
    )
    this.report(id, heal, 'refused', copy.members)
  }

  private async reportHealed(id: string, heal: WatchHeal): Promise<void> {
    const { scope } = this
    const type = scope.node(id)?.type ?? 'device'
    const path = scope.samples.cachedPath(heal.claim.file)
    const theirs =
      path && (await normalize(scope, type, await readCopy(path, scope.ctx).catch(() => '')))
    if (!scope.running) return
    const members = theirs && heal.before ? diffMembers(heal.before.members, theirs.members) : []
    scope.ctx.log.warn(`watchdog: healed a ${type}`, {
      node: id,
      members: members.slice(0, MOST_MEMBERS),
    })
    this.report(id, heal, 'healed', members)
  }

  private report(
    id: string,
    { who, before, claim }: WatchHeal,
    kind: 'healed' | 'refused',
    members: WatchDiff[],
  ): void {
    const untracked =
      members.some(({ status }) => status === 'untracked') ||
      (before !== undefined && before.untracked !== claim.untracked)
    this.scope.report(id, { kind, who, untracked, members })
  }

  private giveUp(id: string, heal: WatchHeal, warning: string, fields: object = {}): void {
    this.end(id)
    this.scope.of(id).stuck = heal.claim.text
    this.scope.publish(id)
    this.scope.ctx.log.warn(warning, { node: id, ...fields })
  }

  private isCurrent(id: string, heal: WatchHeal): boolean {
    return this.scope.running && this.scope.objects.get(id)?.heal === heal
  }

  private unapplied(id: string, sha: string): WatchHeal | undefined {
    const heal = this.scope.objects.get(id)?.heal
    return heal?.claim.file.sha256 === sha && heal.appliedAt === undefined ? heal : undefined
  }
}
