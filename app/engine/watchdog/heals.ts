// Decides on the claims that arrive, has the Reconciler load their copies, and checks the outcome.
import { writeFile } from 'node:fs/promises'
import { MINUTE_MS, messageOf } from '@vantoro/core'
import type { DocNode } from '@vantoro/core'
import { mayPass } from '../capture/index.ts'
import { presetStanding } from '../context/index.ts'
import { prepareCopy } from './clip-heal.ts'
import { exportForLook, normalize, readCopy, takeCopy } from './copies.ts'
import { devicesIn, diffMembers } from './normalize/index.ts'
import type { WatchDiff, WatchNorm } from './normalize/index.ts'
import type { PeerLooks } from './peer-looks.ts'
import type { ReturnCare } from './return-care.ts'
import { MOST_MEMBERS, removeFile } from './scope.ts'
import type { WatchScope } from './scope.ts'
import { claimOf, holds } from './signatures.ts'
import type { WatchClaim } from './signatures.ts'
import { HourlyCap } from './watched.ts'
import type { Settled, Watched, WatchHeal, WatchLook } from './watched.ts'

const PENDING_MS = 60_000
const OVERRIDE_MS = 10 * 60_000
const CLIP_HEAL_SETTLE_MS = 10_000
/** The person's change is seen or shared by then, or a track thawed. */
const LOOK_AGAIN_MS = 3000
/** Within which a device's load follows the last look at it. */
const UNCHANGED_MS = 1000

export class Heals {
  private readonly cap: HourlyCap
  /** The objects whose claim may be waiting or postponed. */
  private readonly unsettled = new Set<string>()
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
    const state = scope.claimState(node)
    if (state && state.is !== 'waiting') return
    if (this.care.takesClaim(node, claim)) return
    const { look, swappedAt = -Infinity } = scope.of(id)
    if (look && look.at > swappedAt && (look.dx === claim.dx || looked))
      return this.decide(node, claim, this.differs(id, claim, look))
    if (!state) scope.setClaim(id, { is: 'waiting', claim, since: scope.now })
    this.unsettled.add(id)
    scope.urgent.add(id)
  }

  /** At every tick: decides on the claims whose time has come. */
  decideDue(): void {
    const { scope } = this
    for (const id of this.unsettled) {
      const node = scope.node(id)
      const state = node && scope.claimState(node)
      if (state?.is !== 'waiting' && state?.is !== 'postponed') {
        this.unsettled.delete(id)
        continue
      }
      const isWaiting = state.is === 'waiting'
      // A copy is loaded into the clip, which may have no room in Live until a conflict is decided.
      if (isWaiting && !scope.live(id)) state.since = scope.now
      const dueAt = isWaiting ? state.since + PENDING_MS : state.until
      if (scope.now < dueAt || this.care.has(id)) continue
      const { look } = scope.of(id)
      this.decide(node!, state.claim, isWaiting || !look || this.differs(id, state.claim, look))
    }
  }

  hold(node: DocNode): 'heal' | 'wait' | undefined {
    const { scope } = this
    if (!scope.running || node.type !== 'device' || !claimOf(node) || !scope.isWatched(node))
      return undefined
    this.claimArrived(node.id, false)
    const state = scope.claimState(node)
    if (state?.is === 'settled') return undefined
    return state?.is === 'healing' && this.mayLoadOver(node, state) ? 'heal' : 'wait'
  }

  clipCopy(node: DocNode): { path: string; sha: string } | null {
    const { scope } = this
    const heal = scope.claimState(node)
    if (!scope.running || scope.rolling || heal?.is !== 'healing') return null
    return heal.copy && heal.appliedAt === undefined
      ? { path: heal.copy.path, sha: heal.claim.file.sha256 }
      : null
  }

  clipCopied(id: string, sha: string, ok: boolean, code: string | undefined): void {
    const heal = this.unapplied(id, sha)
    if (!heal?.copy) return ok ? this.judgeAgain(id) : undefined
    removeFile(heal.copy.path)
    if (ok) return this.reloaded(id, sha)
    // The track was frozen after the decision, while the copy waited for a drive or the transport.
    if (code === 'frozen') return this.tryLater(id, heal, code)
    this.giveUp(id, heal, "watchdog: Live didn't take another computer's copy of a clip", { code })
    this.report(id, heal, 'refused', [])
  }

  reloaded(id: string, sha: string): void {
    const { scope } = this
    scope.of(id).swappedAt = scope.now
    const heal = this.unapplied(id, sha)
    if (!heal) return
    heal.appliedAt = scope.now
    this.cap.count(id, scope.now)
    scope.urgent.add(id)
    void this.reportHealed(id, heal)
  }

  transportStopped(): void {
    const { scope } = this
    for (const [id, { claim }] of scope.objects) {
      if (claim?.is === 'healing' && claim.copy && claim.appliedAt === undefined)
        scope.hooks.dirty(id)
    }
  }

  /** True when the look was the check of a heal, and so tells nothing of the person's edits. */
  checkHeal(node: DocNode, look: WatchLook): boolean {
    const { scope } = this
    const { id, type } = node
    const watched = scope.of(id)
    // Where newer contents were shared since, differing from the older copy is no failure, and no edit.
    const heal = scope.claimState(node)
    if (heal?.is !== 'healing') return false
    if (heal.appliedAt === undefined) {
      // A clip's copy is written once only, and may have to wait for long: for the transport, or for
      // another clip to make room. A device's may wait for the drive that it is to be kept on.
      const mayWait = type === 'clip' || !scope.samples.cachedPath(heal.claim.file)
      const isOverdue = look.at - heal.decidedAt > scope.settings.healWaitMs
      if (isOverdue && !mayWait) heal.appliedAt = look.at
      return false
    }
    if (look.at <= heal.appliedAt) return false
    watched.look = look
    const untracked = look.untracked !== heal.claim.untracked
    if (holds(heal.claim, look)) {
      this.end(id, heal, 'alike')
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
      this.mayOverride(watched, heal, look)
    ) {
      this.end(id, heal, 'own')
      watched.overridden = { at: scope.now, untracked: look.untracked }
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

  /** A claim that came while Live loaded the copy of an earlier one was judged by what the clip held before. */
  private judgeAgain(id: string): void {
    const { scope } = this
    scope.of(id).swappedAt = scope.now
    if (scope.objects.get(id)?.claim?.is !== 'settled') return
    scope.setClaim(id)
    this.claimArrived(id, false)
  }

  /** A Live that doesn't take all of a copy ends with what it had before; two such would never come to rest. */
  private mayOverride({ overridden }: Watched, { before }: WatchHeal, look: WatchLook): boolean {
    if (!overridden || this.scope.now - overridden.at >= OVERRIDE_MS) return true
    return ![overridden.untracked, before?.untracked].includes(look.untracked)
  }

  private end(id: string, { claim }: WatchHeal, as: Settled): void {
    this.scope.setClaim(id, { is: 'settled', claim, as })
  }

  private postpone(id: string, claim: WatchClaim, until: number): void {
    this.scope.setClaim(id, { is: 'postponed', claim, until })
    this.unsettled.add(id)
  }

  /** What the person changed in a device is about to be shared, and then the claim is void. */
  private isAhead(node: DocNode): boolean {
    const { presets } = this.scope
    return node.type === 'device' && presetStanding(presets, node, this.scope.live(node.id)).ahead
  }

  /** A load replaces all that the device holds, also what the person has just changed. */
  private mayLoadOver(node: DocNode, heal: WatchHeal): boolean {
    const { scope } = this
    if (heal.unchangedAt === undefined) return false
    if (this.isAhead(node)) this.healLater(node, heal)
    else if (scope.now - heal.unchangedAt <= UNCHANGED_MS) return true
    else void this.lookBeforeLoad(node, heal)
    return false
  }

  /** Live reports what was put into a rack a moment late, and other changes not at all. */
  private async lookBeforeLoad(node: DocNode, heal: WatchHeal): Promise<void> {
    const { scope } = this
    delete heal.unchangedAt
    const here = await exportForLook(scope, node)
      .then(async ({ path }) => normalize(scope, 'device', await takeCopy(path, scope)))
      .catch(() => null)
    if (!this.isCurrent(node.id, heal)) return
    const { before } = heal
    const isRearranged = here && before && devicesIn(here.members) !== devicesIn(before.members)
    if (!here || isRearranged || this.isEditedSince(node.id, before, here))
      return this.healLater(node, heal)
    heal.unchangedAt = scope.now
    scope.hooks.dirty(node.id)
  }

  /** The person's change is newer than the claim, which was decided on before. */
  private isEditedSince(
    id: string,
    before: WatchLook | undefined,
    here: Pick<WatchNorm, 'untracked'>,
  ): boolean {
    const { scope } = this
    if (!before || before.untracked === here.untracked || scope.of(id).volatile) return false
    return scope.personSince(before.at) !== false
  }

  /** After another look, at which the person's change makes this Live's copy the one that counts. */
  private healLater({ id }: DocNode, { claim }: WatchHeal): void {
    this.postpone(id, claim, this.scope.now + LOOK_AGAIN_MS)
    this.scope.urgent.add(id)
  }

  /** The disk is full, another program holds the file, or Live is busy. */
  private tryLater(id: string, { claim }: WatchHeal, why: string): void {
    this.scope.ctx.log.info("watchdog: a copy can't be loaded yet", { node: id, why })
    this.postpone(id, claim, this.scope.now + PENDING_MS)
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
    if (!differs) return scope.settleClaim(node, claim, 'alike')
    if (this.care.has(id)) return
    const watched = scope.of(id)
    const fullUntil = watched.recorded ? -Infinity : this.cap.freeAt(id)
    if (scope.isFrozen(node) || scope.transport.recording || this.isAhead(node))
      return this.postpone(id, claim, scope.now + LOOK_AGAIN_MS)
    if (!scope.canHeal(node)) {
      scope.ctx.log.warn(`watchdog: a copy of a ${type} can't be loaded there: left as it is`, {
        node: id,
      })
      return scope.settleClaim(node, claim, 'refused')
    }
    if (fullUntil > scope.now) {
      const fields = { node: id, minutes: Math.ceil((fullUntil - scope.now) / MINUTE_MS) }
      scope.ctx.log.warn(`watchdog: too many heals of a ${type} this hour: the next waits`, fields)
      return this.postpone(id, claim, fullUntil)
    }
    // This Live's copy is being replaced. It is no longer the newest, and the person may come back to it.
    delete watched.edited
    delete watched.claimed
    const heal: WatchHeal = {
      is: 'healing',
      claim,
      before: watched.look,
      who: this.peers.whoseClaim(id),
      decidedAt: scope.now,
    }
    scope.setClaim(id, heal)
    scope.ctx.log.info(`watchdog: loading another computer's copy of a ${type}`, { node: id })
    void (type === 'clip' ? this.prepareClip(node, heal) : this.prepareDevice(node, heal))
  }

  /** Has the Reconciler load the copy, unless that would lose samples that this Live plays. */
  private async prepareDevice(node: DocNode, heal: WatchHeal): Promise<void> {
    const { scope } = this
    const { id } = node
    const count = await this.samplesLost(id, heal)
    if (!this.isCurrent(id, heal)) return
    if (typeof count === 'string') return this.tryLater(id, heal, count)
    if (count > 0) {
      scope.presets.records.noteLoaded(id, heal.claim.file.sha256)
      this.giveUp(
        id,
        heal,
        "watchdog: another computer's copy of a device is missing samples this Live plays: it isn't loaded",
        { count },
      )
      return scope.report(id, { kind: 'refused', why: 'missing', who: heal.who, untracked: false })
    }
    // Also when this very file was loaded before: the device has drifted from it since.
    scope.presets.records.noteLoaded(id, null)
    heal.unchangedAt = -Infinity
    scope.hooks.dirty(id)
  }

  /** Or why that can't be said now. */
  private async samplesLost(id: string, { claim: { file } }: WatchHeal): Promise<number | string> {
    const { ctx, samples, presets, hooks, objects } = this.scope
    try {
      const path = samples.cachedPath(file) ?? (await hooks.fetchFile?.(file))
      if (!path) return 0
      const xml = await readCopy(path, ctx)
      const present = objects.get(id)?.look?.present
      return [...presets.contentHere(xml).missing].filter((key) => present?.has(key)).length
    } catch (error) {
      const why = messageOf(error)
      if (mayPass(error)) return why
      ctx.log.debug("watchdog: could not check a copy's samples", { node: id, error: why })
      return 0
    }
  }

  private async prepareClip(node: DocNode, heal: WatchHeal): Promise<void> {
    const { id } = node
    const copy = await prepareCopy(this.scope, node, heal.claim.file)
      .then(async (prepared) => {
        if ('xml' in prepared) await writeFile(prepared.path, prepared.xml)
        return prepared
      })
      .catch((error: unknown) => ({
        reason: messageOf(error),
        members: [],
        mayPass: mayPass(error),
      }))
    if (!this.isCurrent(id, heal)) return 'path' in copy ? removeFile(copy.path) : undefined
    if ('mayPass' in copy && copy.mayPass) return this.tryLater(id, heal, copy.reason)
    if ('path' in copy) {
      if (copy.here && this.isEditedSince(id, heal.before, copy.here)) {
        removeFile(copy.path)
        return this.healLater(node, heal)
      }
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
    this.end(id, heal, 'stuck')
    this.scope.publish(id)
    this.scope.ctx.log.warn(warning, { node: id, ...fields })
  }

  private isCurrent(id: string, heal: WatchHeal): boolean {
    return this.scope.running && this.scope.objects.get(id)?.claim === heal
  }

  private unapplied(id: string, sha: string): WatchHeal | undefined {
    const heal = this.scope.objects.get(id)?.claim
    const isLoading = heal?.is === 'healing' && heal.appliedAt === undefined
    return isLoading && heal.claim.file.sha256 === sha ? heal : undefined
  }
}
