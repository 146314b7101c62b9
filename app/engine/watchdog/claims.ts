// Compares this Live's signatures of an object with the peers', and shares its copy when that is the
// one that counts.
import { messageOf } from '@vantoro/core'
import type { DocNode } from '@vantoro/core'
import { mayPass } from '../capture/index.ts'
import { fileHash, heldPreset, textProp } from '../context/index.ts'
import { compareLive } from '../setup/index.ts'
import { transferTrouble } from '../storage/index.ts'
import { noteOwnCopy, shareCopy } from './copies.ts'
import type { Heals } from './heals.ts'
import { authorityOf, isHealable } from './peer-looks.ts'
import type { Candidate, PeerLook, PeerLooks } from './peer-looks.ts'
import type { ReturnCare } from './return-care.ts'
import type { WatchScope } from './scope.ts'
import { claimKeys, claimOf, holds } from './signatures.ts'
import { HourlyCap } from './watched.ts'
import type { Watched, WatchLook } from './watched.ts'

export class Claims {
  /** The object whose claim is being submitted at this instant. */
  submitting: string | undefined

  private readonly claiming = new Set<string>()
  private readonly cap: HourlyCap
  private readonly scope: WatchScope
  private readonly peers: PeerLooks
  private readonly care: ReturnCare
  private readonly heals: Pick<Heals, 'claimArrived'>

  constructor(
    scope: WatchScope,
    peers: PeerLooks,
    care: ReturnCare,
    heals: Pick<Heals, 'claimArrived'>,
  ) {
    this.heals = heals
    this.scope = scope
    this.peers = peers
    this.care = care
    this.cap = new HourlyCap(scope.settings.claimsPerHour)
  }

  compare(id: string, fromPeer: boolean): void {
    const { scope, care } = this
    const node = scope.node(id)
    if (!node || scope.apart.has(id)) return
    const watched = scope.of(id)
    const { look } = watched
    const theirs = this.peers.fresh(id)
    const others = theirs.filter(({ dx }) => dx === look?.dx)
    if (fromPeer && others.length < theirs.length) {
      const current = scope.sigOf(node)
      if (current !== look?.dx && theirs.some(({ dx }) => dx === current)) scope.urgent.add(id)
    }
    if (!look || others.length === 0 || !care.mayCompare(id)) return
    const differing = others.filter(({ live }) => live !== look.live)
    if (differing.length === 0) return this.noteAlike(id, look)
    if (care.takesDifference(id, look, differing)) return
    // The relay would drop a claim on an object that only an open record keeps here.
    if (!scope.ctx.client.confirmedDoc.has(id)) return
    // What a heal is about to replace must not be sent.
    const claim = scope.claimState(node)
    if (scope.hooks.recordOpen(id) || (claim && claim.is !== 'settled')) return
    const me = this.candidate(watched)
    const authority = authorityOf([me, ...others])
    // Theirs is newer, and can't be taken yet: at a return, this copy must not pass for a new one.
    if (authority !== me && !scope.canHeal(node)) scope.agree(id, look)
    if ((authority === me || !scope.canHeal(node)) && this.takesSessionsPreset(node)) return
    if (authority === me) return this.claimOnceConfirmed(node, look, differing, fromPeer)
    // A claim from before this computer came was never seen arriving, and is not made twice.
    const theirClaim = claimOf(node)
    if (theirClaim && differing.some((peer) => peer === authority && holds(theirClaim, peer)))
      this.heals.claimArrived(id, !fromPeer)
  }

  /** Everybody has the same. */
  private noteAlike(id: string, look: WatchLook): void {
    const { scope, care } = this
    const watched = scope.of(id)
    if (care.has(id)) care.settle(id, 'same', look)
    else scope.agree(id, look)
    delete watched.mismatch
    if (watched.claim?.is !== 'settled' || watched.claim.as !== 'stuck') return
    watched.claim.as = 'alike'
    scope.publish(id)
  }

  private claimOnceConfirmed(
    node: DocNode,
    look: WatchLook,
    differing: readonly PeerLook[],
    fromPeer: boolean,
  ): void {
    const { scope, care } = this
    const { id, type } = node
    if (care.has(id)) care.settle(id, 'sent', look)
    // Its preset is still on its way here, or this Live couldn't load all of it.
    if (heldPreset(scope.presets.records, node).behind) return
    const mine = scope.ctx.client.identity.live?.version
    const isNoOlder = ({ liveInfo }: PeerLook): boolean =>
      (compareLive(liveInfo?.version, mine) ?? 0) >= 0
    // Whoever couldn't take all of the session's copy may take a newer one.
    const isNewer = claimOf(node)?.untracked !== look.untracked
    const healable = differing.filter(
      (peer) => isHealable(peer, isNewer) && (type !== 'clip' || isNoOlder(peer)),
    )
    if (healable.length === 0) {
      // The session's claim is older than this copy, which nobody can take yet: a return that finds both
      // as they were must not see a collaborator's change in it.
      const { agreed } = scope.of(id)
      return agreed && scope.agree(id, agreed, true)
    }
    if (!this.isConfirmed(node, look, fromPeer)) return
    const untracked = healable.some((peer) => peer.untracked !== look.untracked)
    void this.claim(node, healable, untracked)
  }

  private candidate({ edited = 0 }: Watched): Candidate {
    const { ctx, canClaim: can, since = Number.MAX_SAFE_INTEGER } = this.scope
    return { clientId: ctx.client.clientId ?? '', edited, since, can }
  }

  /**
   * A device that was paired with the session's but never loaded from it may be an old save's, or Live
   * failed to load it. Sent, it would replace everybody's newer contents, so it takes the session's
   * preset first.
   */
  private takesSessionsPreset(node: DocNode): boolean {
    const { scope } = this
    const { records, canReload } = scope.presets
    const [sha, watched] = [fileHash(node.props.preset), scope.of(node.id)]
    if (node.type !== 'device' || sha === null || !canReload) return false
    const isRefused = records.isRefused(node.id, sha)
    const wasTried = isRefused || records.isShort(node.id, sha)
    if (wasTried ? watched.retaken === sha : heldPreset(records, node).isKnown) return false
    if (watched.edited || this.care.has(node.id)) return false
    watched.retaken = sha
    if (!isRefused) records.noteLoaded(node.id, null)
    scope.urgent.add(node.id)
    scope.hooks.dirty(node.id)
    return true
  }

  /** A difference counts once a later look of this Live's shows it too. */
  private isConfirmed(node: DocNode, { live, missing }: WatchLook, fromPeer: boolean): boolean {
    const { scope } = this
    const { id } = node
    const watched = scope.of(id)
    if (watched.claimed === live) return false
    if (missing?.size && scope.presets.hasFiles(node, missing)) {
      if (watched.missingSaid !== live) {
        scope.ctx.log.info(
          "watchdog: this Live's copy of a device is missing samples (Live doesn't find them here): it isn't sent",
          { node: id },
        )
      }
      watched.missingSaid = live
      return false
    }
    if (watched.mismatch?.live !== live) {
      watched.mismatch = { live, seen: 1 }
      scope.urgent.add(id)
      return false
    }
    if (fromPeer && watched.mismatch.seen < 2) return false
    watched.mismatch.seen++
    return true
  }

  private async claim(node: DocNode, to: PeerLook[], untracked: boolean): Promise<void> {
    const { scope } = this
    const { log } = scope.ctx
    const { id } = node
    const [live, watched] = [scope.live(id), scope.of(id)]
    if (this.claiming.has(id) || !live || scope.ctx.folder.out()) return
    if (this.cap.freeAt(id) > scope.now) {
      return log.warn(
        'watchdog: one differs elsewhere, and its copy was sent too often this hour',
        { node: id },
      )
    }
    const sharedFile = (): string | null => fileHash(scope.node(id)?.props[claimKeys(node)[0]])
    const before = sharedFile()
    const sharedSample = (): string | null => fileHash(scope.node(id)?.props.file)
    const played = scope.samples.lastContent(textProp(live, '_path') ?? '')
    this.claiming.add(id)
    const copy = await shareCopy(scope, node, live).catch((error: unknown) => {
      // While a disk is full, here or at the relay, the hour's copies must not be used up.
      const isFull = transferTrouble(error).kind === 'server-full'
      if (!isFull && !mayPass(error)) this.cap.count(id, scope.now)
      log.warn('watchdog: could not save a copy to send it', { node: id, error: messageOf(error) })
    })
    this.claiming.delete(id)
    if (!copy || !scope.running || scope.objects.get(id) !== watched) return
    // Contents that were shared meanwhile are newer than this copy.
    if (this.care.has(id) || scope.hooks.recordOpen(id) || sharedFile() !== before) return
    // So is what somebody changed and told while it was prepared.
    const me = this.candidate(watched)
    if (authorityOf([me, ...this.peers.at(id, copy.claim.dx)]) !== me) return

    this.cap.count(id, scope.now)
    noteOwnCopy(scope, id, copy)
    // Somebody edited the session's sample where it lies: the others would load the former one over the copy.
    const { sample } = copy
    const isEdited = sample && played === sharedSample() && played !== sample.sha256
    const props = isEdited ? { ...copy.props, file: sample } : copy.props
    this.submitting = id
    try {
      // No echo of Live's: a build that still waits for some file must not hold it back.
      scope.ctx.submit({ op: 'set', id, props }, 'sync', [], true)
    } finally {
      this.submitting = undefined
    }
    scope.hooks.sent(id)
    delete watched.mismatch
    delete watched.returnEdit
    if (watched.look?.live === copy.claim.live) scope.agree(id, watched.look)
    const who = to.map(({ name }) => name).join(', ')
    log.info("watchdog: sent this Live's copy", { node: id, to: who })
    scope.report(id, { kind: 'sent', who, untracked })
  }
}
