// Which sessions are of one song: whoever hosts next may start another, which goes on from there.
import { messageOf } from '@vantoro/core'
import type { LinkParts } from '../../access/index.ts'
import {
  KnownSessions,
  SessionStore,
  relationOf,
  roomsKnownAt,
  roomsOfSong,
} from '../../session/index.ts'
import type { KnownRooms } from '../../session/index.ts'
import { stampOf } from '../../sets/index.ts'
import { setsFolder } from '../../setup/index.ts'
import { RelayApi } from '../../storage/index.ts'
import type { ServiceContext } from '../base/index.ts'
import { allOf } from '../records/records.ts'
import type { AllRecords, SessionRecord } from '../records/records.ts'

export class Songs {
  private readonly ctx: ServiceContext
  /** By room: the other sessions that its relay names. */
  private readonly told = new Map<string, KnownRooms>()

  constructor(ctx: ServiceContext) {
    this.ctx = ctx
  }

  /** Asks the session at this link. Never fails. */
  async ask(link: LinkParts): Promise<void> {
    const { computer, log } = this.ctx
    try {
      this.told.set(link.room, await roomsKnownAt(new RelayApi(link.server, { computer }), link))
    } catch (error) {
      log.debug("a session didn't say which others its song has", { error: messageOf(error) })
    }
  }

  /**
   * "made": one was made from the other's Set, or both from a third, and whether it is the same song, this person has yet
   * to say.
   */
  async relation(room: string, other: string): Promise<'same' | 'made' | 'apart' | undefined> {
    const [one, two] = [await this.roomsWith(room), await this.roomsWith(other)]
    const relation = relationOf(one, two)
    if (relation !== 'made') return relation
    const { hosted, joined } = await this.ctx.records.load()
    const records = [...hosted, ...joined]
    // Each evening may have a session of its own.
    const [own, theirs] = [roomsOfSong(one), roomsOfSong(two)]
    const said = saidOf(records, own, theirs)
    if (said !== undefined) return said ? 'same' : 'apart'
    if (!own.isDisjointFrom(two) || !theirs.isDisjointFrom(one)) return 'made'
    const third = new Set(one.keys()).intersection(two)
    // What is another song than the third isn't a version of it, either.
    const isApart = (rooms: KnownRooms): boolean =>
      saidOf(records, new Set(rooms.keys()).difference(third), third) === false
    return isApart(one) || isApart(two) ? 'apart' : 'made'
  }

  async noteAnswer(room: string, other: string, isSame: boolean): Promise<void> {
    // That was asked of a mere copy.
    if ((await this.relation(room, other)) === 'same') return
    const { hosted, joined } = this.ctx.records
    for (const file of [hosted, joined]) {
      for (const [one, two] of [
        [room, other],
        [other, room],
      ] as const) {
        const { songs = [] } = (await file.find(one)) ?? {}
        const others = songs.filter((song) => song.room !== two)
        await file.update(one, { songs: [...others, { room: two, isSame }] })
      }
    }
  }

  /**
   * That of the song's latest session with a Set here: its person has gone on in that Set. With "made": the latest one
   * since the session was used whose song was made from this one, or the other way round. With `mayBeGone` also if that Set
   * isn't where it was.
   */
  async recordWithSet(
    room: string,
    relation: 'same' | 'made' = 'same',
    mayBeGone = false,
  ): Promise<SessionRecord | undefined> {
    // Where nobody knows whose link it is, the song must not go to them.
    const all = allOf(await this.recordsFor(room))
      .filter(({ set, server }) => set && server)
      .sort((a, b) => b.usedAt - a.usedAt)
    const own = all.find((record) => record.room === room)
    for (const record of all) {
      if (record === own) return relation === 'same' ? own : undefined
      if (own && !mayBeGone && !(await stampOf(record.set!))) continue
      const found = await this.relation(record.room, room)
      if (found === relation) return record
      // The song went on in that Set: what was merged into it before isn't asked about again.
      if (found === 'same') return undefined
    }
    return undefined
  }

  /** What this computer knows of the session: as its guest, as its host, or from the Set's project. */
  async recordsOf(room: string): Promise<SessionRecord[]> {
    return allOf(await this.recordsFor(room)).filter((record) => record.room === room)
  }

  /** If there is none of this session, what is kept of it says which Set was its own. */
  async recordsFor(room: string | undefined): Promise<AllRecords> {
    const { records, computer, options, config, log } = this.ctx
    const all = await records.load()
    if (!room || allOf(all).some((record) => record.room === room)) return all
    const store = SessionStore.forRoom(room, computer, log)
    let point = await store.loadLatest()
    if (!point) {
      const folder = options.setName?.folder ?? config.current.setsFolder
      await store.takeFromProjects(await setsFolder(folder, computer))
      point = await store.loadLatest()
    }
    if (!point) return all
    const { set, server = '', at } = point
    return { ...all, kept: [{ room, name: '', server, usedAt: at, ...(set && { set }) }] }
  }

  private async roomsWith(room: string): Promise<KnownRooms> {
    const known = new KnownSessions(SessionStore.forRoom(room, this.ctx.computer))
    return new Map([...(this.told.get(room) ?? []), ...(await known.withItself())])
  }
}

/** Whether the sessions are of the same song, as far as the person has said. Merged songs stay one. */
function saidOf(
  records: readonly SessionRecord[],
  rooms: ReadonlySet<string>,
  others: ReadonlySet<string>,
): boolean | undefined {
  const said = records.flatMap(({ room, songs = [] }) => {
    const asked = rooms.has(room) ? others : others.has(room) ? rooms : undefined
    return songs.filter((song) => asked?.has(song.room))
  })
  return said.length > 0 ? said.some(({ isSame }) => isSame) : undefined
}
