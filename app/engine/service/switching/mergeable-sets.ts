// What the person did in another Set of a session's song, and whether that goes into the session: they are asked
// before Live opens the session's own Set, or can say so later.
import { messageOf } from '@vantoro/core'
import { samePath } from '../../live/index.ts'
import type { Welcome } from '../../live/index.ts'
import { SessionStore, UNTITLED, setNameOfPath } from '../../session/index.ts'
import { isLivesBackup } from '../../setup/index.ts'
import type { ServiceContext } from '../base/index.ts'
import type { OpenSet } from '../home/open-set.ts'
import type { Songs } from '../home/songs.ts'
import type { SessionRecord } from '../records/records.ts'
import { canResume } from '../starting/set-backup.ts'
import type { Opening } from '../types/index.ts'
import type { Mergeable, SwitchPlan, SwitchRequest } from './current-switch.ts'
import type { SessionSets } from './session-sets.ts'

export interface MergeableDeps {
  openSet: Pick<OpenSet, 'standsTo' | 'formerOf'>
  songs: Pick<Songs, 'recordWithSet' | 'relation' | 'noteAnswer'>
  sets: Pick<SessionSets, 'locate' | 'newerBeside' | 'noteOtherSong'>
}

const besideSetOf = ({ room }: SessionRecord, path: string): Mergeable => ({
  name: setNameOfPath(path),
  path,
  beside: room,
})

export class MergeableSets {
  private readonly ctx: ServiceContext
  private readonly deps: MergeableDeps
  /** The last switch from a Set that wasn't merged, as nobody was asked, and the notice that offers it. */
  private unasked: { plan: SwitchPlan; notice: string } | undefined

  constructor(ctx: ServiceContext, deps: MergeableDeps) {
    this.ctx = ctx
    this.deps = deps
    ctx.events.on('sessionStarted', () => {
      const { plan, notice } = this.unasked ?? {}
      if (plan && this.isOpen(plan.merges!.path!)) ctx.store.dismiss(notice)
    })
  }

  /** The open Set, if it was made from the session's or the other way round, or else such a one of another session. */
  async find(
    { session, path, after, missing, to }: SwitchRequest,
    open: Welcome | null,
  ): Promise<Mergeable | undefined> {
    const { openSet, songs, sets } = this.deps
    let other: Mergeable | undefined
    if (after.kind !== 'resume' && after.found.role === 'viewer') return undefined
    const mayMerge = open && !to && !isLivesBackup(open.set.path)
    if (mayMerge && (await openSet.standsTo(session.id, open)) === 'copy') {
      const former = await openSet.formerOf(session.id, open)
      const isApart = !!former && (await songs.relation(session.id, former)) === 'apart'
      const found = { name: open.set.name || UNTITLED, former }
      const canMerge = await canResume(this.ctx, former ?? session.id, open)
      if (canMerge && !isApart) return found
      // Its person may think otherwise by now, unless there is a Set that is more likely of this song.
      if (canMerge) other = { ...found, isApart: true }
      else if (!isApart) await this.tellUnknown(former ?? session.id, open, session.name)
    }
    if (missing !== undefined) return other
    const record = await songs.recordWithSet(session.id, 'made', true)
    const kept = await sets.locate(record)
    const newer = await sets.newerBeside(record, kept)
    if (newer) return { ...besideSetOf(record!, newer), former: record!.room }
    const own = kept || other ? undefined : await songs.recordWithSet(session.id, 'same', true)
    const newerOwn = await sets.newerBeside(own, path)
    if (newerOwn) return besideSetOf(own!, newerOwn)
    if (!kept) return other
    const found = { name: setNameOfPath(kept), former: record!.room }
    return mayMerge && this.isOpen(kept) ? found : { ...found, path: kept }
  }

  /** Somebody has sent them the Set's file alone: what is theirs in it can't be told. */
  private async tellUnknown(room: string, { set }: Welcome, session: string): Promise<void> {
    const { computer, log, store } = this.ctx
    const { name = UNTITLED, path, point } = set
    if (!path || !point || (await SessionStore.forRoom(room, computer, log).loadById(point))) return
    store.notice({
      level: 'info',
      title: `“${name}” can't be merged`,
      body: `Nothing on this computer tells from which version of the song it comes. What you did in it isn't in the session “${session}”. It's in ${path}. To be able to merge, send each other the whole project, not only the Set's file.`,
    })
  }

  async noteAnswer(
    { merges, session }: SwitchPlan,
    merge: unknown,
    stage?: Opening['stage'],
  ): Promise<void> {
    const { former, beside } = merges ?? {}
    // Songs that have nothing in common weren't merged after all.
    const isSame = merge === true && this.ctx.current !== null
    const isOther = merge === false && stage === 'ask' && !beside
    if (!former || !(isSame || isOther)) return
    await this.deps.songs
      .noteAnswer(session.id, former, isSame)
      .catch((error: unknown) => this.notNoted(error))
  }

  /** The person has said so of what lies beside the song's Set. False if that can't be remembered. */
  async noteOtherSong({ path, beside }: Mergeable): Promise<boolean> {
    if (!path || !beside) return false
    return this.deps.sets.noteOtherSong(beside, path).catch((error: unknown) => {
      this.notNoted(error)
      return false
    })
  }

  private notNoted(error: unknown): void {
    this.ctx.log.warn("couldn't update the session's record", { error: messageOf(error) })
  }

  /** The switch has happened, and nobody was asked about the Set. `closed` is the path of the one that was open. */
  offerLater(plan: SwitchPlan, closed: string | undefined): void {
    const { store } = this.ctx
    const { merges } = plan
    const path = merges?.path ?? closed
    if (!merges || !path || this.isOpen(path)) return
    store.dismiss(this.unasked?.notice)
    const { id, session } = plan.view
    const notice = store.notice({
      level: 'info',
      title: `“${merges.name}” wasn't merged`,
      body: `What you did in “${merges.name}” isn't in the session “${session.name}”. It's in ${path}. If both are the same song, Live can open that Set now, and your work is merged. To do that another day, open that Set first, and then the session.`,
      action: { label: 'Merge it', command: 'opening.confirm', params: { id, merge: true } },
    })
    this.unasked = { plan: { ...plan, merges: { ...merges, path } }, notice }
  }

  /** The switch of such an offer. */
  offered(id: unknown): SwitchPlan | undefined {
    const { plan } = this.unasked ?? {}
    return plan?.view.id === id ? plan : undefined
  }

  private isOpen(path: string): boolean {
    const { live, computer } = this.ctx
    return samePath(path, live.welcome?.set.path ?? '', computer.platform)
  }
}
