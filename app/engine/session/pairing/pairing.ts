// Binds the Set that is open in Live to the session: it is uploaded as the session, or its offline work
// is merged, or it is adopted and made like the session. Work that may be lost is asked about first.
import { SONG_ID, isPlainObject, messageOf, pause, valuesEqual } from '@vantoro/core'
import type { Doc, Props } from '@vantoro/core'
import { fileHash, inTurns, textProp } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import { docIdOfLive, samePath, sameStamp } from '../../live/index.ts'
import type { LiveFocus, LiveNode } from '../../live/index.ts'
import { RETURN_GIVEN_UP } from '../../return/index.ts'
import type { Resumer } from '../resume/index.ts'
import { isLivesBackup, isWithoutHelper } from '../../setup/index.ts'
import type { ResumePoint, SessionStore } from '../store/index.ts'
import { adoption, sampleOf } from './adopt.ts'
import type { FormerParts, SoundFiles } from './adopt.ts'
import {
  chooseResumePoint,
  chooseReturn,
  namedPoint,
  openedSave,
  setFileOf,
  whyNoResumePoint,
} from './choose-return.ts'
import type { ResumePlan, ReturnChoice } from './choose-return.ts'
import { ofOtherSession } from './former-session.ts'
import type { FormerSession } from './former-session.ts'
import type { PairedSet } from './paired-set.ts'
import type { Questions } from './questions.ts'
import { PAIRING_GIVEN_UP, ReplaceDeclined, lookFields } from './replace-ask.ts'
import type { ReplaceAnswer, SetLook } from './replace-ask.ts'

const CONNECTION_POLL_MS = 200
/** The song and the master. */
const EMPTY_DOC_SIZE = 2
const NO_POINT_FITS =
  "no resume point fits the Set, and nothing on disk says what in it is its person's"

export type SessionMode = 'host' | 'join'

interface Occasion {
  mode: SessionMode
  /** The first pairing of the session. */
  starting?: boolean
  /** The open Set isn't as it was made for the session: it is another one, or was worked in. */
  workedIn?: boolean
  /** Live came back, or the person opened a Set, while the session ran. */
  again?: boolean
  /** The person already let the session's version replace this Set. */
  agreed?: boolean
  /** They want this copy of the session's Set merged. */
  merge?: boolean
  /** Live is the same run as at the last finished pairing. */
  sameLive?: boolean
}

/** What the workers do at each stage of a pairing. */
export interface PairingHooks {
  /** Live is no longer paired. */
  unpaired(): void
  /** A pairing is about to read Live. */
  liveSeen(): void
  returning(stage: 'looking' | 'returning'): void
  /** Live reports its focus only when that changes: this is how it stands. */
  focusRead(focus: LiveFocus): void
  upload(): Promise<void>
  uploadDoc(doc: Doc): Promise<void>
  /** Live's objects were paired by likeness: the session is to be written over them. */
  adopted(): void
  /** The outcome stands, and the context is about to become ready. */
  paired(shared: boolean): void
  ready(adopted: number): void
  /** Live has a Set open that isn't the session's, or one that the person kept as it is. */
  paused(change: SetChange): void
  /** Live was started again or opened the Set anew, from a file that was written at that time. */
  reloaded(path: string | undefined, writtenAt: number | undefined): void
}

export interface SetChange {
  previous: string | undefined
  current: string | undefined
  kept?: true
}

export interface PairingOptions {
  set: PairedSet
  questions: Questions
  hooks: PairingHooks
  store: SessionStore | undefined
  /** The other session that the open Set comes from. */
  former?: FormerSession | undefined
  /** The open Set takes the session's version as it is. */
  take: boolean
  /** The open Set is known to hold work that the session never received. */
  ownWork?: boolean | undefined
  resumer: Pick<Resumer, 'abandon' | 'files' | 'mergeSession' | 'resume' | 'returnUnmerged'>
}

export class Pairing {
  /** The last pairing uploaded the Set as the session. */
  shared = false

  private readonly ctx: SyncContext
  private readonly options: PairingOptions
  private pairings = 0
  /** Where the open Set is a file whose return was merged: all that Live had then, with what it played. */
  private held: SoundFiles | undefined

  constructor(ctx: SyncContext, options: PairingOptions) {
    this.ctx = ctx
    this.options = options
  }

  async initialize(occasion: Occasion): Promise<void> {
    const { bridge, client, shadow, ids, status, unpaired } = this.ctx
    const { set, questions, hooks, store, former, take, resumer } = this.options
    const { mode, starting = false, sameLive = false, merge = false } = occasion
    const { instance } = set
    const pairing = ++this.pairings
    const checkWanted = (): void => {
      if (questions.gone || pairing !== this.pairings) throw new Error(PAIRING_GIVEN_UP)
    }
    status.ready = false
    hooks.unpaired()

    // With the helper, the app saves the Set that was made for the session, and knows it by that save.
    const isUnsaved = starting && take && isWithoutHelper(bridge.welcome)
    const named = isUnsaved ? namedPoint(bridge.welcome) : undefined
    const editor = client.role !== 'viewer'
    const mayReturn = sameLive || merge || (!take && (starting || resumer.returnUnmerged))
    const returns = editor && mayReturn
    if (returns && !starting) await untilConnected(this.ctx, questions)
    hooks.liveSeen()
    const parts = occasion.again ? this.formerParts() : undefined
    const refused = this.refusedInLive()
    const snapshot = await bridge.mirrorInto(shadow, checkWanted)
    const reads = firstReads(shadow.exceptNotes())
    hooks.focusRead(snapshot.focus ?? {})
    unpaired.clear()

    const isNew = !take && mode === 'host' && client.doc.size <= EMPTY_DOC_SIZE
    this.held = undefined
    const begun =
      isNew && former ? await former.begin(await this.choose(former.store), checkWanted) : undefined
    if (begun?.merged) this.holds(begun.merged)
    const shared = (this.shared = isNew && !begun)
    const isOther =
      starting &&
      returns &&
      !isNew &&
      (await former?.takeUp(checkWanted, (why) => this.keepReplaced(former.store, why)))
    const points = isOther ? former?.store : store
    const plan = begun
      ? begun.plan
      : points && (await this.planReturn(points, occasion, returns && !shared))
    if (plan && isOther) plan.point = ofOtherSession(plan.point)
    if (plan?.sameLive) await former?.keepSave()
    if (store && editor) await this.notePaired(store)
    if (!plan) await set.clearNamedPoint(() => questions.gone)
    checkWanted()

    let adopted = 0
    if (shared) {
      ids.clear()
      const live = shadow.snapshot()
      const look = store && bridge.welcome?.set.path ? questions.lookAtSet(store) : undefined
      await hooks.upload()
      const atStart = { live, ids: ids.pairsInPieces() }
      // This isn't waited for: what is to be shared between the upload and `ready` would be lost.
      void look?.then((taken) =>
        pairing === this.pairings ? this.noteFirstFile(taken, atStart) : undefined,
      )
    } else if (!plan || !(await resumer.resume(plan, starting, reads))) {
      if (plan) await set.clearNamedPoint(() => questions.gone)
      const isOpened = occasion.again || isUnsaved
      const opened = isOpened && store ? await openedSave(store, bridge.welcome) : null
      checkWanted()
      adopted = await this.adopt(this.withLacked(parts), checkWanted)
      this.keepRefused(refused)
      if (opened) resumer.files.replaced(opened, named)
    }
    checkWanted()
    // No wait from here on: an edit between the outcome and `ready` would be mirrored but not shared.
    hooks.paired(shared)
    status.ready = true
    set.pairedInstance = instance
    hooks.ready(adopted)
  }

  /** If the session began as exactly the Set's file, its person may later go on from that file without the session. */
  private async noteFirstFile(
    { same, file }: SetLook,
    atStart: Parameters<Resumer['files']['beganAs']>[1],
  ): Promise<void> {
    const { questions, resumer } = this.options
    const now = await setFileOf(this.ctx.bridge.welcome)
    if (same && file && now && sameStamp(file, now) && !questions.gone)
      resumer.files.beganAs(file, atStart)
  }

  /** After Live came back or opened a Set. Resolves also when syncing pauses. */
  async pairWithLiveAgain(): Promise<void> {
    const { bridge, status, log, computer } = this.ctx
    const { set, hooks } = this.options
    const instance = bridge.welcome?.instance
    const path = bridge.welcome?.set.path
    const change: SetChange = { previous: set.path, current: path }
    const sameRun = instance !== undefined && instance === set.instance
    const sameFile = !!path && !!set.path && samePath(path, set.path, computer.platform)
    const isCopy = !sameRun && !sameFile && path !== undefined && set.path !== undefined
    status.ready = false
    const isOther = !sameRun && !sameFile && (!set.isMarked || isLivesBackup(path))
    if (isOther) return hooks.paused(change)
    try {
      const merge = isCopy && (await this.confirmCopy(path))
      const file = await setFileOf(bridge.welcome)
      set.takeOpenSet()
      if (instance !== undefined && !sameRun) hooks.reloaded(path, file?.mtimeMs)
      const sameLive = instance !== undefined && instance === set.pairedInstance
      const again = !set.takeReopening()
      await this.initialize({ mode: 'join', again, agreed: isCopy && !merge, merge, sameLive })
    } catch (error) {
      if (!(error instanceof ReplaceDeclined)) throw error
      const { why, copy } = error.ask
      log.info('the person kept the Set open in Live: syncing is paused', { why, copy })
      hooks.paused({ ...change, kept: true })
    }
  }

  /** What the session has refused, by its place: once Live has opened the Set anew, ids tell nothing. */
  private refusedInLive(): ReadonlySet<string> {
    const { shadow, localOnly } = this.ctx
    return new Set([...localOnly].flatMap((id) => this.placeOf(shadow.get(id)) ?? []))
  }

  /** Without this it looks as if a collaborator had deleted it. */
  private keepRefused(refused: ReadonlySet<string>): void {
    const { shadow, unpaired, localOnly } = this.ctx
    if (refused.size === 0) return
    for (const id of Array.from(unpaired)) {
      if (!refused.has(this.placeOf(shadow.get(id)) ?? '')) continue
      unpaired.delete(id)
      localOnly.add(id)
    }
  }

  private placeOf(live: LiveNode | undefined): string | undefined {
    if (!live) return undefined
    const { shadow, ids } = this.ctx
    const { type, parent, props } = live
    const { view, start, pitch, name, className } = props
    const within = type === 'note' ? this.placeOf(shadow.get(parent!)) : ids.toDoc(parent!)
    const scene = shadow.orders.get('scenes')?.indexOf(textProp(live, 'scene') ?? '')
    return JSON.stringify([type, within, view, scene, start, pitch, name, className])
  }

  private choose(store: SessionStore): Promise<ReturnChoice> {
    const { bridge, shadow } = this.ctx
    return chooseReturn(
      store,
      bridge.welcome,
      () => this.look(store),
      shadow.nodes.values(),
      (copy, file) => this.options.questions.compare(copy, file),
    )
  }

  /** The point to resume from, if any. */
  private async planReturn(
    store: SessionStore,
    occasion: Occasion,
    returns: boolean,
  ): Promise<ResumePlan | null> {
    const { bridge, log } = this.ctx
    const { starting, again, agreed, sameLive } = occasion
    const named = namedPoint(bridge.welcome)
    if (named) await store.renewLeft(named)
    const choice: ReturnChoice = returns ? await this.choose(store) : { plan: null }
    if (choice.plan) {
      if (sameLive) this.options.hooks.returning('returning')
      return choice.plan
    }
    if (choice.merged) {
      log.info(
        "the Set is the file whose return was merged: nothing of its person's is new, nothing is merged, and the Set is made as the session is",
      )
      this.holds(choice.merged)
      return null
    }
    // But for what the app itself had Live load, the Set is as this run knows it: no point need be read.
    if (!returns && !starting && !again && !agreed) return null
    if (choice.merge && !agreed) {
      const { why = NO_POINT_FITS, look, merge } = choice
      const use = occasion.merge ? 'merge' : await this.confirmReplace('unknown', why, look, true)
      return use === 'merge' ? merge : null
    }
    await this.protectSet(store, occasion, returns, choice)
    return null
  }

  /** Nothing in the Set is new since its return was merged at this point. */
  private holds(point: ResumePoint): void {
    this.held = heldAt(point)
    this.options.resumer.files.holds(point)
  }

  /** No point fits: a Set that may hold the person's work is asked about, or a copy of it is kept. */
  private async protectSet(
    store: SessionStore,
    { mode, starting, again, agreed, sameLive, workedIn }: Occasion,
    returns: boolean,
    choice: ReturnChoice,
  ): Promise<void> {
    const { bridge, client, log } = this.ctx
    const { set, take, ownWork, resumer } = this.options
    const unused = take ? null : await whyNoResumePoint(store, bridge.welcome).catch(() => null)
    const why = choice.why ?? unused?.why ?? NO_POINT_FITS
    if (unused) {
      log.warn("a resume point is on disk, and this pairing doesn't resume from it", {
        ...unused,
        why,
        ...lookFields(choice.look),
        starting,
        sameLive,
        returnUnmerged: resumer.returnUnmerged,
        shared: this.shared,
        viewer: client.role === 'viewer',
        looked: returns,
      })
    }
    if (agreed) return
    const mayHoldWork =
      unused !== null ||
      namedPoint(bridge.welcome) !== undefined ||
      set.isMarked ||
      (mode === 'host' && client.doc.size > EMPTY_DOC_SIZE)
    if (starting && (ownWork || workedIn)) await this.confirmReplace('unknown', why, choice.look)
    else if (returns && !sameLive && mayHoldWork)
      await this.protectWork(store, mode, why, choice.look)
    // The Set may hold what Live never reported: work saved while its script hung, or done before it was found.
    else if (client.role === 'viewer' ? starting && (await this.holdsMore(store)) : again)
      await this.keepReplaced(store, why)
  }

  /** The person is asked only if no copy of the Set could be kept. */
  private async keepReplaced(store: SessionStore, why: string): Promise<void> {
    if (!(await this.options.questions.keepReplaced(store, why)))
      await this.confirmReplace('unknown', why)
  }

  /** Whether the open Set may hold more than the session knows: from a viewer none of it is merged. */
  private async holdsMore(store: SessionStore): Promise<boolean> {
    const { bridge, shadow } = this.ctx
    const { take, set } = this.options
    if (take) return false
    const plan = await chooseResumePoint(store, bridge.welcome)
    if (!plan) return set.isMarked
    const { point, sameLive, via } = plan
    if (!sameLive) return via !== 'saved' || !(await this.look(store)).same
    // The mirror lacks lanes and contents, but whoever could only watch has hardly worked on those.
    const isAsBefore = (node: LiveNode): boolean =>
      valuesEqual(shadow.get(node.id)?.props, node.props)
    const { nodes } = point.live
    return !point.viewer || nodes.length !== shadow.nodes.size || !nodes.every(isAsBefore)
  }

  private async protectWork(
    store: SessionStore,
    mode: SessionMode,
    detail: string,
    look?: SetLook,
  ): Promise<void> {
    const { welcome } = this.ctx.bridge
    const [pairedAt, file] = [await store.loadPaired(), await setFileOf(welcome)]
    // One that names a point was saved in the session, even if the computer's clock was set back since.
    const older =
      namedPoint(welcome) === undefined &&
      pairedAt !== null &&
      file !== null &&
      pairedAt > file.mtimeMs
    if (older && (mode !== 'host' || (await wasAllShared(store)))) {
      look ??= await this.look(store)
      if (look.same) {
        return this.ctx.log.info(
          "the Set is its file from before this computer first paired the session, and Live is that file: nothing of its person's is unshared, and the Set is made as the session is",
        )
      }
    }
    await this.confirmReplace('unknown', detail, look)
  }

  private async confirmReplace(
    ...question: Parameters<Questions['askReplace']>
  ): Promise<ReplaceAnswer> {
    const { questions, resumer } = this.options
    const { use, ask } = await questions.askReplace(...question)
    if (!use) throw new ReplaceDeclined(ask)
    const file = use === true && (await setFileOf(this.ctx.bridge.welcome))
    if (file) await resumer.files.givenUp(file)
    return use
  }

  /** True when the person wants it merged, false when the session's version may replace it. */
  private async confirmCopy(path: string): Promise<boolean> {
    const { store, set } = this.options
    const { bridge, client } = this.ctx
    const detail = `Live opened ${path}, another file than the session's Set (${set.path}) carrying the session's mark`
    const point =
      client.role !== 'viewer' && store && (await chooseResumePoint(store, bridge.welcome))
    return (await this.confirmReplace('copy', detail, undefined, Boolean(point))) === 'merge'
  }

  private look(store: SessionStore): Promise<SetLook> {
    this.options.hooks.returning('looking')
    return this.options.questions.lookAtSet(store)
  }

  private async notePaired(store: SessionStore): Promise<void> {
    const { clock, log } = this.ctx
    await store.notePaired(clock.now()).catch((error: unknown) => {
      log.warn("the moment of the first pairing couldn't be kept", { error: messageOf(error) })
    })
  }

  private formerParts(): Partial<FormerParts> {
    const { client, shadow, ids } = this.ctx
    const parts = client.doc.children(SONG_ID).map(({ id }) => id)
    const order = ['tracks', 'returns', 'scenes'].flatMap((key) => shadow.orders.get(key) ?? [])
    return {
      lacked: new Set(parts.filter((id) => !shadow.has(ids.toLive(id)))),
      places: new Map(order.map((id, place) => [ids.toDoc(id), place])),
      played: new Map(shadow.exceptNotes().map((live) => [ids.toDoc(live.id), sampleOf(live)])),
    }
  }

  /**
   * What Live hadn't got at the return isn't in that return's file either. An older device that passed for it would keep
   * its own contents.
   */
  private withLacked(parts: Partial<FormerParts> | undefined): typeof parts {
    const { held } = this
    if (!held) return parts
    const lacked = [...this.ctx.client.doc.all()].flatMap(({ id, type, props }) =>
      type === 'device' && fileHash(props.preset) && !held.has(id) ? id : [],
    )
    return { played: held, ...parts, lacked: new Set([...(parts?.lacked ?? []), ...lacked]) }
  }

  /** A part in each turn: Live waits, and what the session gets meanwhile is planned with all the rest. */
  private async adopt(
    former: Partial<FormerParts> | undefined,
    checkWanted: () => void,
  ): Promise<number> {
    const { bridge, client, shadow, ids, unpaired } = this.ctx
    const adopting = inTurns(adoption(client.doc.clone(), shadow, former))
    bridge.holdStream(adopting)
    const adopted = await adopting
    checkWanted()
    ids.replace(adopted.ids)
    for (const live of adopted.left)
      if (!client.doc.has(docIdOfLive(ids, live))) unpaired.add(live.id)
    this.options.resumer.abandon()
    this.options.hooks.adopted()
    return adopted.count
  }
}

/** Waits for the relay without a time limit: a return can be merged only while connected. */
export async function untilConnected(
  { client, clock, log }: Pick<SyncContext, 'client' | 'clock' | 'log'>,
  questions: Pick<Questions, 'gone'>,
): Promise<void> {
  const synced = (): boolean => client.status === 'synced'
  if (synced()) return
  log.info("the pairing with Live waits for the session's connection", { status: client.status })
  while (!synced()) {
    if (questions.gone || client.status === 'closed') throw new Error(RETURN_GIVEN_UP)
    await pause(clock, CONNECTION_POLL_MS)
  }
  log.info("the session's connection is back: the pairing with Live goes on")
}

/** False when the host's upload may have been cut short: their file then holds more than the session. */
async function wasAllShared(store: SessionStore): Promise<boolean> {
  const point = await store.loadLatest()
  return point !== null && point.pending.length === 0 && !point.unshared?.length
}

function heldAt({ live, ids }: ResumePoint): SoundFiles {
  const docIds = new Map(ids)
  const objects = live.nodes.filter(({ type }) => type !== 'note')
  return new Map(objects.map((object) => [docIds.get(object.id) ?? object.id, sampleOf(object)]))
}

function firstReads(nodes: Iterable<LiveNode>): Map<string, Props> {
  const reads = new Map<string, Props>()
  for (const { id, type, props } of nodes) {
    if (type === 'device' && isPlainObject(props._hfirst)) reads.set(id, props._hfirst as Props)
  }
  return reads
}
