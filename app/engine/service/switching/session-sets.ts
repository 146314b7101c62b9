// A session's Set file on this computer: found again where it has moved, or made new, and recorded.
import { dirname } from 'node:path'
import { messageOf } from '@vantoro/core'
import { formatLink } from '../../access/index.ts'
import { samePath, sameStamp } from '../../live/index.ts'
import type { FileStamp } from '../../live/index.ts'
import { compareSetApart, setFileWorker } from '../../session/index.ts'
import { stampOf } from '../../sets/index.ts'
import {
  fileReadableHere,
  isLivesBackup,
  liveFormatOf,
  makeSessionSet,
  sessionKindOf,
  sessionMajorOf,
  setsFolder,
} from '../../setup/index.ts'
import type { ServiceContext } from '../base/index.ts'
import type { RecentSessions } from '../home/recent-sessions.ts'
import type { Songs } from '../home/songs.ts'
import type { KnownLives } from '../live/known-lives.ts'
import { isGone, isLastSaveOf, mayHaveMoved } from '../records/match-set.ts'
import { allOf } from '../records/records.ts'
import type { SessionRecord } from '../records/records.ts'
import type { LinkCheck } from '../starting/link-check.ts'
import { baseName } from '../texts/session-texts.ts'
import type { SwitchPlan, SwitchRequest } from './current-switch.ts'
import { findSetOfRoom, headOf, storedRoomOf } from './set-mark.ts'

export interface SessionSetsDeps {
  recent: Pick<RecentSessions, 'loadRecent'>
  links: Pick<LinkCheck, 'linkOf'>
  songs: Pick<Songs, 'relation'>
  lives: Pick<KnownLives, 'referenceLive' | 'judge'>
}

export class SessionSets {
  private readonly ctx: ServiceContext
  private readonly deps: SessionSetsDeps

  constructor(ctx: ServiceContext, deps: SessionSetsDeps) {
    this.ctx = ctx
    this.deps = deps
  }

  /**
   * With `busy` the search shows as the pending step. A Set that a newer Live saved counts as not there: this one
   * can't open it.
   */
  async locate(record: SessionRecord | undefined, busy?: 'host' | 'join'): Promise<string | null> {
    const path = await this.find(record, busy)
    if (!path || (await this.isReadable(record!, path))) return path
    this.ctx.store.notice({
      level: 'warning',
      title: `This Live can't open “${baseName(path)}”`,
      body: `A newer Live saved it, so the session goes on in a new Set. What you did in the old one on your own is still there: ${path}`,
    })
    return null
  }

  private async isReadable({ kind, liveMajor }: SessionRecord, path: string): Promise<boolean> {
    const { lives } = this.deps
    const live = lives.referenceLive()
    const need = { kind: sessionKindOf(kind), major: sessionMajorOf(liveMajor) }
    if (!live || lives.judge(need).target) return true
    const { program, version } = live
    return fileReadableHere(await headOf(path), { format: liveFormatOf(program, version), version })
      .ok
  }

  private async find(record: SessionRecord | undefined, busy?: 'host' | 'join') {
    const { computer, state, store, log } = this.ctx
    if (!record?.set) return null
    const { room, set } = record
    if (await this.isStillThere(record)) return set
    const step = busy && !state.pending && store.setPending(busy, `Looking for “${baseName(set)}”…`)
    try {
      const [old, base] = [dirname(set), await this.setsBase()]
      const folders = samePath(old, base, computer.platform) ? [old] : [old, base]
      // The project may have another name.
      if (!(await stampOf(old))) folders.push(dirname(old))
      const { platform } = computer
      const find = (fits: (stamp: FileStamp) => boolean) =>
        findSetOfRoom(
          room,
          folders,
          computer.clock,
          {},
          (path, stamp) => mayHaveMoved(record, path, stamp, platform) && fits(stamp),
        )
      let path = await find((stamp) => isLastSaveOf(record, stamp))
      if (!path && (await isGone(set, { platform, stampOf }))) {
        // A former version lacks what the person has done since in a Set that they gave another name.
        const since = (await this.newerBeside(record)) ? record.usedAt : 0
        path = await find(({ mtimeMs }) => mtimeMs > since)
      }
      if (path) log.info("a session's Set was found at another path", { room, path })
      return path ?? null
    } catch (error) {
      log.warn("looking for a session's Set failed", { room, error: messageOf(error) })
      return null
    } finally {
      if (state.pending === step) store.clearPending()
    }
  }

  /** As `locate`, and the record takes the path. */
  async follow(
    { id, role }: SwitchRequest['session'],
    record: SessionRecord | undefined,
  ): Promise<string | null> {
    const path = await this.locate(record, role === 'host' ? 'host' : 'join')
    if (path && path !== record?.set) await this.record({ id, role }, path)
    return path
  }

  /**
   * The person may have given the song's Set, which is or was at `located`, another name at home, and gone on in that.
   * `record` is that of the song's latest session here, whose mark it has.
   */
  async newerBeside(
    record: SessionRecord | undefined,
    located: string | null = null,
  ): Promise<string | undefined> {
    const { records, computer } = this.ctx
    const { clock, platform } = computer
    const path = located ?? record?.set
    if (!record || !path) return undefined
    const own = await stampOf(path)
    const others = allOf(await records.load()).flatMap(({ otherSongs = [] }) => otherSongs)
    // The session has what was in a copy that they saved during it.
    const since = Math.max(own?.mtimeMs ?? 0, record.usedAt)
    const isNewer = (one: string, { mtimeMs }: FileStamp): boolean =>
      mtimeMs > since &&
      !isLivesBackup(one) &&
      ![path, ...others].some((known) => samePath(one, known, platform))
    const newer = await findSetOfRoom(record.room, [dirname(path)], clock, {}, isNewer)
    return newer && own && (await this.isCopy(newer, path)) ? undefined : newer
  }

  /** A backup that was saved after the Set holds no work of its own. */
  private async isCopy(path: string, of: string): Promise<boolean> {
    const { computer, log } = this.ctx
    try {
      const worker = setFileWorker(computer.env)
      return (await compareSetApart(path, of, worker, { clock: computer.clock })).same
    } catch (error) {
      log.warn("couldn't compare a Set with the one beside it", { path, error: messageOf(error) })
      return false
    }
  }

  /** Another song's session may have gone on in the file at that place. */
  private async isStillThere({ room, set, saved }: SessionRecord): Promise<boolean> {
    const stamp = set && (await stampOf(set))
    if (!stamp) return false
    if (saved && sameStamp(saved, stamp)) return true
    const stored = await storedRoomOf(set)
    return !stored || stored === room || (await this.deps.songs.relation(stored, room)) === 'same'
  }

  /** What lies at this path, beside the session's Set, is another song. False if the session has no record here. */
  async noteOtherSong(room: string, path: string): Promise<boolean> {
    const { hosted, joined } = this.ctx.records
    const file = (await hosted.find(room)) ? hosted : joined
    const { otherSongs = [] } = (await file.find(room)) ?? {}
    return file.update(room, { otherSongs: [...otherSongs, path] })
  }

  async record({ id, role }: Omit<SwitchRequest['session'], 'name'>, set: string): Promise<void> {
    await this.ctx.records[role === 'host' ? 'hosted' : 'joined'].update(id, { set })
    await this.deps.recent.loadRecent()
  }

  async make({ session, after, newName, avoid }: SwitchPlan, template: string): Promise<string> {
    const { computer, records, log } = this.ctx
    const set = await makeSessionSet(
      { name: newName, base: await this.setsBase(), template, avoid },
      computer,
    )
    log.info('made a new Set for the session', { room: session.id, path: set })
    if (after.kind === 'resume') await records.hosted.update(session.id, { set, fresh: true })
    else {
      const { link, host } = this.deps.links.linkOf(after.link)
      const { server, room, key } = link
      const { name, kind, liveMajor } = after.found
      await records.joined.merge({
        link: formatLink(server, room, key),
        room,
        name,
        server,
        ...(host && { host }),
        kind,
        liveMajor,
        set,
        fresh: true,
        usedAt: computer.clock.now(),
      })
    }
    await this.deps.recent.loadRecent()
    return set
  }

  private setsBase(): Promise<string> {
    const { options, config, computer } = this.ctx
    return setsFolder(options.setName?.folder ?? config.current.setsFolder, computer)
  }
}
