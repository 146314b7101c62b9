// After a return, an object is not healed until it is known who changed what no key carries: this
// person, the collaborators, or both, in which case the person decides in a conflict record.
import { messageOf } from '@vantoro/core'
import type { Doc, DocNode } from '@vantoro/core'
import { fileHash } from '../context/index.ts'
import type { WatchBaseline } from '../session/store/index.ts'
import { noteOwnCopy, shareCopy } from './copies.ts'
import { isHealable } from './peer-looks.ts'
import type { PeerLook, PeerLooks } from './peer-looks.ts'
import { isWatchedKind } from './scope.ts'
import type { WatchScope } from './scope.ts'
import { claimOf, holds } from './signatures.ts'
import type { WatchClaim } from './signatures.ts'
import type { WatchLook } from './watched.ts'

const WATCH_BASE_VOLATILE = 1
const NO_BASE_RECORDS = 10
const RELEASE_MS = 2000
/** The app has made the object from the session, and the watchdog was yet to look at it. */
export const UNSEEN: WatchBaseline = ['', '', '', '', 0]

type CareState = 'first' | 'theirs' | 'unsure' | 'making' | 'held'
type Outcome = 'same' | 'volatile' | 'missing' | 'mine' | 'known' | 'sent' | 'record' | 'made'

export const isUnseen = (baseline?: WatchBaseline): boolean => baseline?.[1] === ''

/** A Live that was yet to move its clip has shared a copy that lies elsewhere. The person isn't asked about that. */
const isAlike = ({ type }: DocNode, claim: WatchClaim, look: WatchLook): boolean =>
  holds(claim, look) || (type === 'clip' && claim.untracked === look.untracked)

export class ReturnCare {
  private readonly states = new Map<string, CareState>()
  private readonly outcomes = new Map<string, Outcome>()
  /** Objects without a baseline: whose record is open, and (oldest first) that wait for room. */
  private readonly noBaseOpen = new Set<string>()
  private readonly heldBack = new Set<string>()
  private base: ReadonlyMap<string, WatchBaseline> = new Map()
  /** Local time: a return often begins before the relay's clock is known. */
  private pointAt = 0
  private returnedAt = 0
  private releasedAt = 0
  private heldSaid = false
  private cached: { version: string; record: Record<string, WatchBaseline> } | undefined
  private readonly scope: WatchScope
  private readonly peers: PeerLooks

  constructor(scope: WatchScope, peers: PeerLooks) {
    this.scope = scope
    this.peers = peers
  }

  begin(
    objects: Iterable<string>,
    base: ReadonlyMap<string, WatchBaseline>,
    at: number,
    made: Iterable<string>,
  ): void {
    const { scope, states } = this
    this.reset()
    this.base = base
    this.pointAt = at
    this.returnedAt = scope.now
    for (const id of objects) {
      const node = scope.node(id)
      if (node && isWatchedKind(node)) states.set(id, 'first')
    }
    for (const id of states.keys()) this.settleIfRecorded(id)
    for (const id of made) {
      if (states.has(id) || !scope.node(id)) continue
      scope.markEdited(id)
      this.outcomes.set(id, 'made')
    }
    scope.ctx.log.info(
      'watchdog: a return: each object is compared with its baseline at its first look',
      {
        objects: states.size,
        baselines: [...states.keys()].filter((id) => base.has(id)).length,
      },
    )
  }

  reset(): void {
    for (const kept of [this.states, this.outcomes, this.noBaseOpen, this.heldBack]) kept.clear()
    this.base = new Map()
    this.heldSaid = false
    this.scope.baselineVersion++
  }

  forget(id: string): void {
    for (const kept of [this.states, this.noBaseOpen, this.heldBack]) kept.delete(id)
  }

  has(id: string): boolean {
    return this.states.has(id)
  }

  awaitsFirstLook(id: string): boolean {
    return this.states.get(id) === 'first'
  }

  mayCompare(id: string): boolean {
    const state = this.states.get(id)
    return state === undefined || state === 'theirs' || state === 'unsure'
  }

  status(): Record<string, string> {
    const inCare = [...this.states].map(([id, state]) => [id, `held: ${state}`] as const)
    return Object.fromEntries([...this.outcomes, ...inCare])
  }

  /** The very same record until something in it changed. */
  baselines(): Record<string, WatchBaseline> {
    const { baselineVersion, objects, ctx } = this.scope
    const version = `${baselineVersion} ${ctx.clipsFromSession.size}`
    if (this.cached?.version === version) return this.cached.record
    const entries = [...this.base].filter(([id]) => this.has(id))
    // Most of what was made are notes.
    for (const live of ctx.shadow.exceptNotes()) {
      const id = ctx.ids.toDoc(live.id)
      if (!ctx.clipsFromSession.has(id) || this.has(id) || objects.get(id)?.look) continue
      const node = this.scope.node(id)
      if (node && isWatchedKind(node)) entries.push([id, UNSEEN])
    }
    for (const [id, { agreed, volatile }] of objects) {
      if (!agreed || this.has(id)) continue
      entries.push([
        id,
        [
          agreed.dx,
          agreed.live,
          agreed.untracked,
          agreed.claim,
          volatile ? WATCH_BASE_VOLATILE : 0,
        ],
      ])
    }
    this.cached = { version, record: Object.fromEntries(entries) }
    return this.cached.record
  }

  firstAfterReturn(node: DocNode, look: WatchLook): void {
    const { scope } = this
    const { id } = node
    if (this.settleIfRecorded(id)) return
    const [watched, baseline, claim] = [scope.of(id), this.base.get(id), claimOf(node)]
    if (baseline) {
      const [, , untracked, agreed, flags] = baseline
      if (isUnseen(baseline)) {
        // Nobody's work: the session's copy counts, also where none of the others is there.
        if (claim) scope.setClaim(id, { is: 'waiting', claim, since: scope.now })
        return this.settle(id, 'same', look)
      }
      if (flags & WATCH_BASE_VOLATILE) watched.volatile = true
      if (look.untracked === untracked) return this.settle(id, 'same', look)
      if (watched.volatile) return this.settle(id, 'volatile', look)
      if (look.missing?.size) return this.settle(id, 'missing')
      if ((claim?.text ?? '') === agreed && !this.peerMoved(this.peers.all(id), look)) {
        scope.markEdited(id)
        watched.returnEdit = true
        if (claim) scope.settleClaim(node, claim, 'own')
        scope.ctx.log.info(
          "watchdog: changed here while the app was away: this Live's copy is the one",
          { node: id },
        )
        return this.settle(id, 'mine')
      }
    }
    if (claim)
      return isAlike(node, claim, look) ? this.settle(id, 'same', look) : void this.makeRecord(node)
    if (baseline) return this.enter(id, 'theirs')
    const others = this.peers.at(id, look.dx)
    if (others.length === 0) this.enter(id, 'unsure')
    else if (others.every(({ live }) => live === look.live)) this.settle(id, 'same', look)
    else if (this.knownApart(id, look)) this.settle(id, 'known', look)
    else this.enter(id, 'theirs')
  }

  /** True when the collaborators' claim is awaited instead of one from here. */
  takesDifference(id: string, look: WatchLook, differing: PeerLook[]): boolean {
    const { scope } = this
    const watched = scope.of(id)
    if (this.states.get(id) === 'unsure') this.enter(id, 'theirs')
    if (!watched.returnEdit || !this.peerMoved(differing, look)) return false
    delete watched.returnEdit
    delete watched.edited
    this.enter(id, 'theirs')
    scope.publish(id)
    scope.ctx.log.info(
      'watchdog: changed here while away and by a collaborator since: their copy is awaited for a record',
      { node: id },
    )
    return true
  }

  /** True when the claim is dealt with here: an object in care is never healed. */
  takesClaim(node: DocNode, claim: WatchClaim): boolean {
    const { id } = node
    if (!this.has(id) || this.awaitsFirstLook(id)) return false
    const { look } = this.scope.of(id)
    if (!look || !this.mayCompare(id)) return true
    if (isAlike(node, claim, look)) this.settle(id, 'same', look)
    else void this.makeRecord(node)
    return this.has(id)
  }

  afterLook(node: DocNode, look: WatchLook): void {
    this.sayHeld()
    if (!this.scope.of(node.id).recordAgain || !this.has(node.id)) return
    const claim = claimOf(node)
    if (claim && !isAlike(node, claim, look)) void this.makeRecord(node)
  }

  settle(id: string, outcome: Outcome, look?: WatchLook): void {
    const { scope } = this
    const [watched, baseline] = [scope.of(id), this.base.get(id)]
    this.states.delete(id)
    delete watched.recordAgain
    this.outcomes.set(id, outcome)
    if (baseline) {
      const [dx, live, untracked, claim] = baseline
      watched.agreed ??= { dx, live, untracked, claim }
    }
    if (look) scope.agree(id, look)
    scope.baselineVersion++
    if (outcome !== 'same')
      scope.ctx.log.info('watchdog: an object looked at after the return', { node: id, outcome })
  }

  releaseHeld(): void {
    const { scope, heldBack } = this
    if (heldBack.size === 0 || scope.now - this.releasedAt < RELEASE_MS) return
    this.releasedAt = scope.now
    for (const id of [...heldBack].slice(0, Math.max(0, this.room()))) {
      heldBack.delete(id)
      if (this.states.get(id) !== 'held') continue
      this.enter(id, 'first')
      scope.urgent.add(id)
    }
  }

  /** The return's merge has made a record of this Live's preset: the person is not asked twice. */
  private settleIfRecorded(id: string): boolean {
    const { ctx } = this.scope
    const presetIn = (doc: Doc): string | null => fileHash(doc.get(id)?.props.preset)
    const isPreviewed = presetIn(ctx.client.doc) !== presetIn(ctx.client.confirmedDoc)
    if (!isPreviewed || !ctx.contentsPreviewed(id)) return false
    this.scope.of(id).recorded = true
    this.settle(id, 'record')
    return true
  }

  private enter(id: string, state: CareState): void {
    this.states.set(id, state)
    this.scope.baselineVersion++
  }

  private peerMoved(looks: PeerLook[], mine: WatchLook): boolean {
    const since = this.scope.ctx.client.toRelayTime(this.pointAt) ?? 0
    return looks.some(({ edited, untracked }) => edited > since && untracked !== mine.untracked)
  }

  /** Whoever differs has said already that they can't take another copy. */
  private knownApart(id: string, look: WatchLook): boolean {
    const differing = this.peers.at(id, look.dx).filter(({ live }) => live !== look.live)
    return differing.length > 0 && !differing.some((peer) => isHealable(peer))
  }

  /** For further records of objects without a baseline. */
  private room(): number {
    for (const id of this.noBaseOpen)
      if (!this.scope.hooks.recordOpen(id)) this.noBaseOpen.delete(id)
    const making = [...this.states].filter(
      ([id, state]) => state === 'making' && !this.base.has(id),
    )
    return NO_BASE_RECORDS - this.noBaseOpen.size - making.length
  }

  private async makeRecord(node: DocNode): Promise<void> {
    const { scope, states } = this
    const { log } = scope.ctx
    const { id } = node
    const [watched, live, claim] = [scope.of(id), scope.live(id), claimOf(node)]
    if (states.get(id) === 'making' || states.get(id) === 'held') return
    if (!this.base.has(id)) {
      if (watched.look && this.knownApart(id, watched.look)) {
        if (claim) scope.settleClaim(node, claim, 'refused')
        return this.settle(id, 'known', watched.look)
      }
      if (this.room() <= 0) {
        this.enter(id, 'held')
        this.heldBack.add(id)
        return this.sayHeld()
      }
    }
    if (!scope.hooks.record || !live || !scope.canClaim) {
      this.enter(id, 'theirs')
      return log.warn(
        'watchdog: changed here and elsewhere, and no record can be made here: left as it is',
        { node: id },
      )
    }
    this.enter(id, 'making')
    delete watched.recordAgain
    const copy = await shareCopy(scope, node, live).catch((error: unknown) =>
      log.warn('watchdog: could not save a copy for a record', {
        node: id,
        error: messageOf(error),
      }),
    )
    if (!scope.running || states.get(id) !== 'making') return
    if (!copy) return this.enter(id, 'theirs')
    // Their sample may have been edited in place: beside the session's, their preset would load another.
    const { props, sample } = copy
    const answer = scope.hooks.record(id, sample ? { ...props, file: sample } : props)
    if (answer === 'gone') {
      states.delete(id)
      scope.baselineVersion++
    } else if (answer === 'later') {
      this.enter(id, 'theirs')
      watched.recordAgain = true
      scope.urgent.add(id)
    } else {
      watched.recorded = true
      if (!this.base.has(id)) this.noBaseOpen.add(id)
      noteOwnCopy(scope, id, copy)
      this.settle(id, 'record', watched.look?.live === copy.claim.live ? watched.look : undefined)
      log.info(
        "watchdog: changed here while away and by a collaborator: a record keeps this Live's copy",
        { node: id },
      )
    }
  }

  private sayHeld(): void {
    const { scope } = this
    const count = this.heldBack.size
    if (this.heldSaid || count === 0) return
    if (
      [...this.states.values()].includes('first') &&
      scope.now - this.returnedAt < scope.settings.passMs
    )
      return
    this.heldSaid = true
    scope.ctx.log.warn(
      'watchdog: after the return, more objects without a baseline differ than are asked about at once: held',
      { count, most: NO_BASE_RECORDS },
    )
    scope.hooks.report({
      kind: 'held',
      docId: '',
      device: '',
      track: '',
      who: '',
      untracked: true,
      members: [],
      count,
    })
  }
}
