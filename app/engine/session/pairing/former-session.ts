// What the open Set brings along from another session of the song: a friend who hosts next may start one, and everybody
// comes with what they have from the last.
import { Doc, SET_NAME_KEY, SONG_ID, diffDocs, pause } from '@vantoro/core'
import type { SyncContext } from '../../context/index.ts'
import { sameStamp } from '../../live/index.ts'
import type { Resumer } from '../resume/index.ts'
import { KnownSessions, commonPast, relationOf, takenPoint } from '../store/index.ts'
import type { ResumePoint, SessionStore } from '../store/index.ts'
import { namedPoint, setFileOf } from './choose-return.ts'
import type { ResumePlan, ReturnChoice } from './choose-return.ts'

const TAKEN_POLL_MS = 200
/** No batch is the next one after it. */
const NO_SEQ = -1
const LACKS_SOME =
  'the session is said to have had all of the one that the Set comes from, and lacks some of it'

export interface FormerSessionOptions {
  former: SessionStore
  /** Of the session that runs. */
  store: SessionStore
  /** The Set has become another song since. */
  newSong?: boolean | undefined
  /** Everyone in the session gets to know what it has of the song's other ones. */
  shareKnown?: (() => Promise<void>) | undefined
  uploadDoc: (doc: Doc) => Promise<void>
  mergeSession: (...docs: Parameters<Resumer['mergeSession']>) => void
}

export class FormerSession {
  readonly store: SessionStore
  private readonly ctx: Pick<SyncContext, 'bridge' | 'client' | 'clock' | 'log'>
  private readonly options: FormerSessionOptions

  constructor(ctx: FormerSession['ctx'], options: FormerSessionOptions) {
    this.store = options.former
    this.ctx = ctx
    this.options = options
  }

  /**
   * A new session has all that this one had, also what this Live could never hold. `choice` is how the Set stands to it.
   * Gives the point that what its person did since is merged against, or the one at which all of it was merged; undefined
   * if the Set doesn't come from there.
   */
  async begin(
    choice: ReturnChoice,
    checkWanted: () => void,
  ): Promise<Pick<ReturnChoice, 'plan' | 'merged'> | undefined> {
    const { store, ctx } = this
    const { newSong = false, uploadDoc } = this.options
    checkWanted()
    // Begun without what the song has, it would be another song to everybody else.
    const plan = choice.plan ?? choice.merge
    const from = plan?.known ? plan.point : choice.merged
    if (!from) return undefined
    const point = (newSong && plan && (await firstPoint(store, plan))) || from
    ctx.log.info('the session begins as the one that its Set comes from', { at: point.at })
    const doc = forThisSession(point)
    // An untitled Set that was made from a template must not be saved under the other song's name.
    if (newSong) doc.unset(SONG_ID, [SET_NAME_KEY])
    await uploadDoc(doc)
    await this.untilTaken(checkWanted)
    // A point from before that session has nothing of it.
    await this.noteKnown({ ...point, seq: Math.max(0, point.seq) }, newSong)
    return plan ? { plan: { ...plan, point: ofOtherSession(point) } } : { plan: null, merged: from }
  }

  /**
   * The song went on in this session, and the open Set with it: all that was done there comes into the one that runs. True
   * when the points of this session say what the person has done since. `keepSet` keeps a copy of the Set for them.
   */
  async takeUp(checkWanted: () => void, keepSet: (why: string) => Promise<void>): Promise<boolean> {
    const { bridge, client, log } = this.ctx
    const { store: here, shareKnown, mergeSession } = this.options
    const last = await this.store.loadLatest()
    if (!last) return false
    // Any session can say that it is of the same song. Only one that goes on from it has something of it.
    const isOfSong = last.doc.nodes.some(({ id, type }) => type === 'track' && client.doc.has(id))
    if (!isOfSong) return false
    await shareKnown?.()
    const [known, knownHere] = [new KnownSessions(this.store, log), new KnownSessions(here, log)]
    const isMade = relationOf(await known.withItself(), await knownHere.withItself()) === 'made'
    const now = { ...last, room: known.room }
    const past = await commonPast(now, known, knownHere)
    checkWanted()
    if (!past) return false
    if (past !== now) {
      log.info('what was done in another session of the song is merged', { room: now.room })
      const docs = [forThisSession(past), forThisSession(last)] as const
      const nameIn = (doc: Doc) => doc.get(SONG_ID)?.props[SET_NAME_KEY]
      // The new name that the running session has got since stays.
      if (nameIn(client.doc) !== nameIn(docs[0]))
        for (const doc of docs) doc.unset(SONG_ID, [SET_NAME_KEY])
      mergeSession(...docs)
      await this.untilTaken(checkWanted)
    } else if (
      !hasAll(await knownHere.loadFirst(now.room), last) &&
      !hasAll(await knownHere.load(now.room), last)
    ) {
      // Others went on there after this person had left, or somebody has listed a record that isn't true.
      await keepSet(LACKS_SOME)
      checkWanted()
    }
    await this.noteKnown(last, isMade)
    const named = namedPoint(bridge.welcome)
    if (!named) return true
    // The last return with the same file may have been to either session.
    const [own, theirs] = [await here.loadById(named), await this.store.loadById(named)]
    return !own || (theirs !== null && theirs.at > own.at)
  }

  /**
   * Live runs on since this session. If it is closed without saving, the Set is opened again as it was saved there, and
   * names a point that only this session knows.
   */
  async keepSave(): Promise<void> {
    const saved = await this.store.loadSaved()
    const file = await setFileOf(this.ctx.bridge.welcome)
    if (saved?.file && saved.prev && file && sameStamp(saved.file, file))
      await this.options.store.saveLeft(saved.prev, ofOtherSession(takenPoint(saved)))
  }

  /** What is merged next needs the running session to have it. */
  private async untilTaken(checkWanted: () => void): Promise<void> {
    const { client, clock } = this.ctx
    while (client.pendingOps > 0 || client.isMerging) {
      await pause(clock, TAKEN_POLL_MS)
      checkWanted()
    }
  }

  private async noteKnown({ seq, at, doc }: ResumePoint, isMade: boolean): Promise<void> {
    const { client, log } = this.ctx
    const { store, shareKnown } = this.options
    const [known, there] = [new KnownSessions(store, log), new KnownSessions(this.store, log)]
    const now = { since: client.seq, ...(isMade && { isMade }) }
    await known.takeOver(there, seq, now)
    await known.note({ room: there.room, seq, at, doc, ...now })
    await shareKnown?.()
  }
}

function hasAll(there: Pick<ResumePoint, 'doc'> | null, { doc }: ResumePoint): boolean {
  if (!there) return false
  const changes = diffDocs(Doc.fromSnapshot(doc), Doc.fromSnapshot(there.doc))
  return changes.every((change) => change.kind === 'create')
}

/** The running session counts its batches anew. */
export const ofOtherSession = <Point extends Pick<ResumePoint, 'seq'>>(point: Point): Point => ({
  ...point,
  seq: NO_SEQ,
})

/** What the Set's file never had came into its point with a later return, and is no part of a song that is made from it. */
const firstPoint = async (
  store: SessionStore,
  { via, named }: ResumePlan,
): Promise<ResumePoint | null | undefined> =>
  via === 'set' && named ? (await store.formerLoads(named)).at(-1)?.() : null

/** A person's own samples were shared with the other session alone: for this one they are asked again. */
function forThisSession({ doc: snapshot }: Pick<ResumePoint, 'doc'>): Doc {
  const doc = Doc.fromSnapshot(snapshot)
  for (const { id, props } of doc.all()) if (props.pshare) doc.unset(id, ['pshare'])
  return doc
}
