// Commands that Live refused: what the node waits for then, and whether the person is told.
import { nodePath } from '@vantoro/core'
import type { Clock } from '@vantoro/core'
import { KeyedTimers, LINK_LIMITED_MESSAGE, isInstrument } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import { listed } from '../../setup/index.ts'
import { increment, isStrip, liveOf, noteFailed } from '../lookups.ts'
import { linkSignature } from '../planner/index.ts'
import type { PlanDeps } from '../planner/index.ts'
import type { Dependents } from '../waits/dependents.ts'
import type { RoomReason, WaitingSets } from '../waits/waiting-sets.ts'
import type { Outcome, OutcomeOf } from './outcome.ts'

const MOVE_TRIES = 4
const OCCUPIED_SLOT_MS = 5000
const REFUSED_DELETE_MS = 3000
const ROOM_TOLD_MS = 1000
const ROOMLESS_NAMED = 12

const NO_ROOM: ReadonlyMap<unknown, RoomReason> = new Map([
  ['track_limit', 'room:track'],
  ['return_limit', 'room:return'],
  ['scene_limit', 'room:scene'],
])

type Context = Pick<SyncContext, 'client' | 'shadow' | 'ids' | 'failed' | 'log' | 'problem'>

function noRoomMessage(names: readonly string[], limit: string): string {
  const more = names.length - ROOMLESS_NAMED
  const shown = listed([...names.slice(0, ROOMLESS_NAMED), ...(more > 0 ? [`${more} more`] : [])])
  const [isnt, stays] = names.length === 1 ? ["isn't", 'It stays'] : ["aren't", 'They stay']
  return `${limit}, so ${shown} ${isnt} in your Live. ${stays} in the session for everyone. What you delete to make room is deleted for everyone`
}

export class Refusals {
  private readonly ctx: Context
  private readonly waiting: WaitingSets
  private readonly dependents: Dependents
  private readonly moveTries = new Map<string, number>()
  private readonly refusedLater: KeyedTimers
  private readonly linkRefused = new Set<string>()
  private readonly roomUntold = new Map<RoomReason, string[]>()
  private readonly toRemake = new Set<string>()
  private linksLimited = false

  constructor(
    ctx: Context,
    clock: Clock,
    { waiting, dependents }: { waiting: WaitingSets; dependents: Dependents },
  ) {
    this.ctx = ctx
    this.waiting = waiting
    this.dependents = dependents
    this.refusedLater = new KeyedTimers(clock)
  }

  planDeps(): Pick<PlanDeps, 'linksLimited' | 'linkRefused' | 'toRemake'> {
    const { linksLimited, linkRefused, toRemake } = this
    return { linksLimited, linkRefused, toRemake }
  }

  /** Live carried out a command of the node. */
  forget(docId: string): void {
    this.moveTries.delete(docId)
  }

  link({ cmd, docId, result: { code, error } }: OutcomeOf<'link'>): void {
    if (code !== 'link_limited') {
      this.linkRefused.add(linkSignature(cmd))
      return this.tell(docId, code, error ?? 'Live refused to link the tracks')
    }
    this.linksLimited = true
    this.ctx.log.info(
      "this edition of Live has no linked tracks: the session's links are not made here",
    )
    this.tell('', code, LINK_LIMITED_MESSAGE)
  }

  retype({ docId, result: { code, error } }: Outcome, triesAgain: boolean): void {
    this.waiting.add('kind', docId)
    if (triesAgain) return
    const told = code === 'holds' || code === 'frozen' ? 'retype_wait' : code
    this.tell(docId, told, error ?? "Live refused to make the track the session's kind")
  }

  /** Without the helper, Live turns no MIDI track into an audio track or back. */
  remake(docId: string): void {
    this.toRemake.add(docId)
  }

  /** Any refusal that has no rule of its own. */
  other(outcome: Outcome): void {
    const { ctx, waiting, dependents } = this
    const { docId, kind, node } = outcome
    const { code, error } = outcome.result
    const says = (words: string): boolean => error?.includes(words) === true
    noteFailed(ctx, docId)

    if (code === 'slot_occupied' && node?.type === 'clip') return this.occupiedSlotLater(outcome)
    if (kind === 'move' && isInstrument(node) && says("Couldn't move device")) {
      const triesAgain = increment(this.moveTries, docId) <= MOVE_TRIES
      waiting.add(triesAgain ? 'instrument' : 'instrumentLeaves', docId)
    }
    const room = NO_ROOM.get(code)
    if (kind === 'create' && room) {
      if (waiting.waitForRoom(room, docId)) this.tellRoomSoon(room, outcome)
      // What was dragged into it leaves its former place in this Live.
      if (node) dependents.wakeUnder(node)
      return
    }
    if (kind === 'create' && code === 'edition_limited') waiting.add('edition', docId)
    if (!room && waiting.underWaiting(docId)) return

    if (node?.type === 'envelope' && code === 'missing') {
      const where = nodePath(ctx.client.doc, docId)
      const message = `${where}: the control it moves isn't in this Live (yet)`
      return this.tell(docId, 'automation_unplaced', message)
    }
    if (kind === 'delete' && says("Couldn't delete track")) return this.refusedDeleteLater(outcome)
    if (code === 'frozen') return this.tellFrozen(outcome)
    const told = code === 'missing' && !says('Groove Pool') ? 'no_such_object' : code
    this.tell(docId, told, error ?? 'Live refused the change')
  }

  /** Whoever joins may lack a dozen tracks: they are named in one notice. */
  private tellRoomSoon(room: RoomReason, { docId, result: { code, error } }: Outcome): void {
    const { ctx, refusedLater, roomUntold } = this
    roomUntold.set(room, [...(roomUntold.get(room) ?? []), docId])
    if (refusedLater.has(room)) return
    refusedLater.set(room, ROOM_TOLD_MS, () => {
      const ids = (roomUntold.get(room) ?? []).filter(
        (id) => ctx.client.doc.has(id) && !liveOf(ctx, id),
      )
      roomUntold.delete(room)
      const names = ids.map((id) => nodePath(ctx.client.doc, id))
      if (names.length > 0)
        this.tell(ids[0]!, code, noRoomMessage(names, error ?? 'This edition of Live is full'))
    })
  }

  /** Mostly the other clip leaves the slot a moment later. */
  private occupiedSlotLater({ docId, result: { code, error = '' } }: Outcome): void {
    const { ctx, waiting, refusedLater } = this
    waiting.add('slot', docId)
    if (refusedLater.has(docId)) return
    refusedLater.set(docId, OCCUPIED_SLOT_MS, () => {
      const node = ctx.client.doc.get(docId)
      const scene = liveOf(ctx, docId)?.props.scene
      if (node && (typeof scene !== 'string' || ctx.ids.toDoc(scene) !== node.props.scene))
        this.tell(docId, code, error)
    })
  }

  /** Live says this also of a track that goes a moment later, with its group. */
  private refusedDeleteLater({ docId, result: { code, error = '' } }: Outcome): void {
    const { ctx } = this
    if (this.refusedLater.has(docId)) return
    ctx.log.info('Live would not delete a track: looked at again in a moment', {
      node: docId,
      error,
    })
    this.refusedLater.set(docId, REFUSED_DELETE_MS, () => {
      if (liveOf(ctx, docId) && !ctx.client.doc.has(docId)) this.tell(docId, code, error)
    })
  }

  /** Others go on in the track where their Lives don't show that it is frozen, or it was unfrozen for them too often. */
  private tellFrozen({ node, before, docId }: Outcome): void {
    const { client, ids } = this.ctx
    let at = node ?? client.doc.get(ids.toDoc(before?.parent ?? docId))
    while (at && !isStrip(at.type)) at = client.doc.get(at.parent ?? '')
    const where = at ? nodePath(client.doc, at.id) : 'A track'
    const message = `${where} is frozen in your Live: what others change there comes when you unfreeze it, or some minutes later`
    this.tell(at?.id ?? docId, 'frozen', message)
  }

  private tell(nodeId: string, code: string | undefined, message: string): void {
    this.ctx.problem({ nodeId, code: code ?? 'failed', message })
  }
}
