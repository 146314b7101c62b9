// A song goes on in other sessions: whoever hosts next may start one. Each session keeps how the others were when it
// had all of them, on its relay and with everyone who was in it. So a Set that comes from one of them can be merged
// into it like work done offline, from where the two parted.
import { createHash } from 'node:crypto'
import { mkdir, readFile, readdir, rm, stat, utimes } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { promisify } from 'node:util'
import { gzip } from 'node:zlib'
import { Doc, diffDocs, isPlainObject, messageOf, noopLogger } from '@vantoro/core'
import type { DocSnapshot, Logger } from '@vantoro/core'
import { parseZippedJson, replaceFile } from '../../live/index.ts'
import type { Computer } from '../../live/index.ts'
import type { RelayApi } from '../../storage/index.ts'
import type { SessionStore } from './session-store.ts'

/** The session's room, and its sequence number at that moment. */
export const KNOWN_FILE = /^(known|made)-([a-z0-9-]{3,64})-(\d{1,15})\.json\.gz$/
/** Friends who host in turn come back within months. */
const MOST_PASSED_ON = 16
const MOST_BYTES = 64 * 2 ** 20
export const MOST_UNZIPPED = 2 ** 29 - 24
/** The largest song has some five million. */
const MOST_VALUES = 16_000_000
/** An editor may list any number of them at the relay. */
const MOST_HELD = 2 * MOST_PASSED_ON
/** Some 5 ms of work. */
const NODES_AT_ONCE = 1000

interface Known {
  room: string
  seq: number
  /** One of the two began with a Set of the other's that was saved under a new name. That may be another song by now. */
  isMade?: true
}

/** By room: up to which number all of it is in a session. */
export type KnownRooms = Map<string, Known>

export interface KnownSession extends Known {
  at: number
  doc: DocSnapshot
  /** The number from which on the session that knows it has had all of it. */
  since?: number
}

/** Where a session keeps them for everyone. */
export interface SharedAt {
  api: Pick<RelayApi, 'listVersions' | 'addVersion' | 'uploadBlob' | 'downloadBlob'>
  key: string
  /** Absent for a viewer, who only reads them. */
  author?: string
}

const nameOf = ({ room, seq, isMade }: Known): string =>
  `${isMade ? 'made' : 'known'}-${room}-${seq}.json.gz`

function knownBy(name: string): Known | undefined {
  const [, kind, room, number] = KNOWN_FILE.exec(name) ?? []
  return room ? { room, seq: Number(number), ...(kind === 'made' && { isMade: true }) } : undefined
}

function newestIn(names: Iterable<string>): KnownRooms {
  const newest: KnownRooms = new Map()
  for (const name of names) {
    const one = knownBy(name)
    if (one && one.seq > (newest.get(one.room)?.seq ?? -1)) newest.set(one.room, one)
  }
  return newest
}

/** Those that are of the same song, whatever anybody says. */
export const roomsOfSong = (rooms: KnownRooms): Set<string> =>
  new Set([...rooms.keys()].filter((room) => !rooms.get(room)!.isMade))

/**
 * What two sessions have to do with each other, by what they know, themselves included: they are of one song, or one's
 * was made from the other's, or both from a third.
 */
export function relationOf(one: KnownRooms, other: KnownRooms): 'same' | 'made' | undefined {
  if (!roomsOfSong(one).isDisjointFrom(roomsOfSong(other))) return 'same'
  return new Set(one.keys()).isDisjointFrom(other) ? undefined : 'made'
}

/** Those that a session's relay lists. */
export async function roomsKnownAt(
  api: Pick<RelayApi, 'listVersions'>,
  { room, key }: { room: string; key: string },
): Promise<KnownRooms> {
  const { versions } = await api.listVersions(room, key)
  return newestIn(versions.map(({ name }) => String(name)))
}

/** By SHA-256: malformed ones. They would be fetched and read again every minute. */
const refused = new Set<string>()

export class KnownSessions {
  /** The session that has them. */
  readonly room: string
  private readonly dir: string
  private readonly computer: Computer
  private readonly log: Logger

  /** They lie in the session's state folder, which is named for its room. */
  constructor({ dir, computer }: Pick<SessionStore, 'dir' | 'computer'>, log: Logger = noopLogger) {
    this.room = basename(dir)
    this.dir = dir
    this.computer = computer
    this.log = log
  }

  async rooms(): Promise<KnownRooms> {
    return newestIn(await readdir(this.dir).catch(() => []))
  }

  async withItself(): Promise<KnownRooms> {
    return (await this.rooms()).set(this.room, { room: this.room, seq: Infinity })
  }

  async load(room: string): Promise<KnownSession | null> {
    return this.read((await this.rooms()).get(room))
  }

  /** As the other one was when this session began, or first had something of it. */
  async loadFirst(room: string): Promise<KnownSession | null> {
    return this.read((await this.recordsOf(room))[0])
  }

  private async recordsOf(room: string): Promise<Known[]> {
    const all = (await readdir(this.dir).catch(() => [])).flatMap((name) => knownBy(name) ?? [])
    return all.filter((one) => one.room === room).sort((a, b) => a.seq - b.seq)
  }

  private async read(one: Known | undefined): Promise<KnownSession | null> {
    if (!one) return null
    try {
      return await parseRecord(await readFile(join(this.dir, nameOf(one))), one)
    } catch (error) {
      this.log.warn('could not read how another session of the song was', {
        room: one.room,
        error: messageOf(error),
      })
      return null
    }
  }

  async note({ at, doc, since, ...known }: KnownSession): Promise<void> {
    const [first, ...later] = await this.recordsOf(known.room)
    const before = later.at(-1) ?? first
    if (before && before.seq >= known.seq) return
    const path = join(this.dir, nameOf(known))
    const bytes = await promisify(gzip)(
      await storedText({ at, doc, ...(since !== undefined && { since }) }),
    )
    await mkdir(this.dir, { recursive: true })
    await replaceFile(path, bytes, undefined, this.computer)
    await utimes(path, at / 1000, at / 1000)
    for (const one of later) await rm(join(this.dir, nameOf(one)), { force: true })
  }

  private async newestFirst(): Promise<string[]> {
    const dated = [...(await this.rooms()).values()].map(async (one) => {
      const { mtimeMs } = await stat(join(this.dir, nameOf(one)))
      return { room: one.room, at: mtimeMs }
    })
    return (await Promise.all(dated)).sort((a, b) => b.at - a.at).map(({ room }) => room)
  }

  /** All that the other session had at that number, this one has now, too. */
  async takeOver(
    other: KnownSessions,
    seq = Infinity,
    now: Pick<KnownSession, 'since' | 'isMade'> = {},
  ): Promise<void> {
    let passedOn = 0
    // One at a time: a large song takes hundreds of megabytes.
    for (const room of await other.newestFirst()) {
      const one = room !== this.room && (await other.load(room))
      if (!one || (one.since ?? 0) > seq) continue
      await this.note({ ...one, ...now })
      if (++passedOn === MOST_PASSED_ON) return
    }
  }

  /** Whoever is in the session may host the song next, when this relay is gone. */
  async exchange({ api, key, author }: SharedAt): Promise<void> {
    const { room } = this
    const { versions } = await api.listVersions(room, key)
    const there = newestIn(versions.map(({ name }) => String(name)))
    const here = await this.rooms()
    const held = new Set(here.keys())
    // The oldest first: a session's founder lists those that it goes on from before any guest comes.
    for (const { name, sha256, size } of versions.toReversed()) {
      const one = knownBy(name)
      if (!one || one.room === room || size > MOST_BYTES || refused.has(sha256)) continue
      // The first and the newest.
      const isWanted = held.has(one.room)
        ? one.seq === there.get(one.room)!.seq && one.seq > (here.get(one.room)?.seq ?? -1)
        : held.size < MOST_HELD
      if (!isWanted) continue
      const path = join(this.dir, `${sha256}.part`)
      await mkdir(this.dir, { recursive: true })
      try {
        await api.downloadBlob(room, key, sha256, path, { maxBytes: size })
        const bytes = await readFile(path)
        const record = await parseRecord(bytes, one).catch((error: unknown) => {
          refused.add(sha256)
          throw error
        })
        await this.note(record)
        held.add(one.room)
      } catch (error) {
        this.log.warn("a record of another session of the song wasn't taken", {
          error: messageOf(error),
        })
      } finally {
        await rm(path, { force: true })
      }
    }
    if (author === undefined) return
    for (const one of here.values()) {
      if (one.seq <= (there.get(one.room)?.seq ?? -1)) continue
      const name = nameOf(one)
      const path = join(this.dir, name)
      const bytes = await readFile(path)
      const sha256 = createHash('sha256').update(bytes).digest('hex')
      await api.uploadBlob(room, key, sha256, path, bytes.length)
      await api.addVersion(room, key, { name, sha256, seq: one.seq, author })
    }
  }
}

async function parseRecord(bytes: Buffer, known: Known): Promise<KnownSession> {
  const stored = await parseZippedJson(bytes, { limit: MOST_UNZIPPED, mostValues: MOST_VALUES })
  if (!isPlainObject(stored) || typeof stored.at !== 'number') throw new Error('unknown format')
  const doc = stored.doc as DocSnapshot
  // Throws when it isn't a valid document.
  Doc.fromSnapshot(doc)
  const { at, since } = stored
  return { ...known, at, doc, ...(typeof since === 'number' && { since }) }
}

async function storedText({ doc, ...times }: Pick<KnownSession, 'at' | 'doc' | 'since'>) {
  const lists: string[] = []
  for (let from = 0; from < doc.nodes.length; from += NODES_AT_ONCE) {
    lists.push(JSON.stringify(doc.nodes.slice(from, from + NODES_AT_ONCE)).slice(1, -1))
    await nextTurn()
  }
  return `${JSON.stringify(times).slice(0, -1)},"doc":{"schema":${doc.schema},"nodes":[${lists.join()}]}}`
}

/**
 * The song as it was when the session of `now` and another one parted; null when nothing says that they are of one
 * song.
 */
export async function commonPast(
  now: KnownSession,
  known: KnownSessions,
  other: KnownSessions,
): Promise<KnownSession | null> {
  const mine = (await known.rooms()).set(now.room, now)
  const theirs = await other.withItself()
  let last: KnownSession | null = null
  for (const { room, seq } of mine.values()) {
    const there = theirs.get(room)?.seq
    if (there === undefined) continue
    const isNow = room === now.room
    const one = await (isNow ? lastHeld(now, other) : (seq <= there ? known : other).load(room))
    // All of it is there.
    if (isNow && one && seq <= one.seq) return now
    if (one && one.at > (last?.at ?? -Infinity)) last = one
  }
  return last
}

/**
 * The last that the other session has of this one. Whoever may edit there can list any record, under any number: one counts
 * if it has something of what was done here since the first, which is the founder's.
 */
async function lastHeld(now: KnownSession, other: KnownSessions): Promise<KnownSession | null> {
  const [first, newest] = [await other.loadFirst(now.room), await other.load(now.room)]
  if (!first || !newest || first.seq === newest.seq) return newest
  const doc = Doc.fromSnapshot(now.doc)
  const changedSince = (before: KnownSession): Set<string> =>
    new Set(
      diffDocs(Doc.fromSnapshot(before.doc), doc).map((change) =>
        'node' in change ? change.node.id : `${change.id} ${'key' in change && change.key}`,
      ),
    )
  return changedSince(first).isSubsetOf(changedSince(newest)) ? first : newest
}
