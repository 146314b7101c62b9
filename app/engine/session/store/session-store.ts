// A session's state folder on this computer: resume points, copies of the Set, the moment of the first
// pairing, conflict choices and owed files. It reads and writes, and decides nothing.
import { constants } from 'node:fs'
import { copyFile, mkdir, readFile, readdir, rm, rmdir, stat, utimes } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { errorCode, isPlainObject, messageOf, noopLogger } from '@vantoro/core'
import type { Logger } from '@vantoro/core'
import {
  parseZippedJson,
  readWhileHeld,
  replaceFile,
  samePath,
  writeJsonAtomic,
} from '../../live/index.ts'
import type { Computer } from '../../live/index.ts'
import type { ConflictChoices } from '../../return/index.ts'
import {
  asBeside,
  folderBeside,
  hasPlace,
  layBeside,
  projectWith,
  removeBeside,
} from './beside-set.ts'
import { KNOWN_FILE, KnownSessions, MOST_UNZIPPED } from './known-sessions.ts'
import { LatestPoint } from './latest-point.ts'
import { pointsAround, withChanges } from './point-changes.ts'
import { PointEncoder } from './point-encoder.ts'
import { isPoint, takenPoint } from './resume-point.ts'
import type { ResumePoint, TakenPoint } from './resume-point.ts'
import { readChoices, readOwed, storedChoices } from './room-records.ts'
import type { OwedLedger } from './room-records.ts'

const LATEST = 'latest.json.gz'
/** Lines that lead from that point to the newest. */
const CHANGES = 'latest-changes.jsonl'
const SAVED = 'saved.json.gz'
const PAIRED = 'paired.json'
const MERGED = 'merged.als'
const CHOICES = 'conflicts.json'
const OWED = 'owed.json'
const RETURNS = 'returns'

const POINT_ID = /^[A-Za-z0-9_-]{1,64}$/
const LEFT_FILE = /^left-[A-Za-z0-9_-]+\.json\.gz$/
const FORMER_FILE = /^former-[A-Za-z0-9_-]+\.json\.gz$/
const RETURN_COPY = /^\d+(?:-\d+)?\.als$/

/** For two minutes: without its point, a return can only ask whose Set is to stay. */
const START_RETRIES = 70
/** For ten seconds: the person waits, and can't always leave meanwhile. */
const READ_RETRIES = 20
/** For three seconds. */
const LATER_RETRIES = 10
/** Of some evenings: what is done at home in a Set whose point is gone can't be merged. */
const LEFT_KEPT = 30
/** An archive keeps them so. */
const FILE_TIME_STEP_MS = 2000
const RETURN_COPIES = 10
const RETURN_COPY_MS = 7 * 24 * 3600_000

const leftFile = (id: string): string => `left-${id}.json.gz`
const formerFile = (id: string, at: number): string => `former-${id}-${Math.floor(at)}.json.gz`
const ignore = (): void => {}

const namesIn = async (dir: string, pattern: RegExp): Promise<string[]> =>
  (await readdir(dir).catch(() => [])).filter((name) => pattern.test(name))

/** A file that can't be examined counts as the oldest. */
async function newestFirst(dir: string, pattern: RegExp) {
  const files = await Promise.all(
    (await namesIn(dir, pattern)).map(async (name) => {
      const path = join(dir, name)
      return { path, mtimeMs: (await stat(path).catch(ignore))?.mtimeMs ?? 0 }
    }),
  )
  return files.sort((a, b) => b.mtimeMs - a.mtimeMs)
}

export class SessionStore {
  readonly dir: string
  readonly computer: Computer
  /** Each point says whose it is: such files may be copied from one project to another. */
  private readonly room: string
  private readonly server: string | undefined
  private readonly log: Logger
  /** By file name: the last write queued. */
  private readonly writes = new Map<string, Promise<void>>()
  private readonly encoder = new PointEncoder()
  private readonly holds = new Set<{ path: string }>()
  private readonly latest: LatestPoint
  private readRetries = READ_RETRIES

  constructor(dir: string, computer: Computer, log: Logger = noopLogger, server?: string) {
    this.dir = dir
    this.room = basename(dir)
    this.server = server
    this.computer = computer
    this.log = log
    this.latest = new LatestPoint(computer, this.encoder)
  }

  /** `server`: of the session that runs. */
  static forRoom(room: string, computer: Computer, log?: Logger, server?: string): SessionStore {
    return new SessionStore(join(computer.dataDir, 'sessions', room), computer, log, server)
  }

  /** Where copies of a Set are kept before the session's version replaces it. */
  get returnCopies(): string {
    return join(this.dir, RETURNS)
  }

  async loadLatest({ starting = false } = {}): Promise<ResumePoint | null> {
    await this.writes.get(LATEST)?.catch(ignore)
    const point = await this.loadPoint(LATEST, this.log, starting ? START_RETRIES : undefined)
    const changes = point && (await this.read(CHANGES).catch(ignore))
    return changes ? withChanges(point, changes.toString()) : point
  }

  /** The latest point as it was before it first told of any of the nodes, and once it told of them all. */
  async loadAround(ids: readonly string[]): Promise<[ResumePoint, ResumePoint] | null> {
    const point = await this.loadPoint(LATEST)
    const changes = point && (await this.read(CHANGES).catch(ignore))
    return changes ? pointsAround(point, changes.toString(), ids) : null
  }

  loadSaved(): Promise<ResumePoint | null> {
    return this.loadPoint(SAVED)
  }

  saveLatest(point: TakenPoint): Promise<void> {
    const { room, server = point.server } = this
    return this.queueWrite(LATEST, (whole) =>
      this.latest.write(
        { ...point, room, ...(server && { server }) },
        { whole, changes: join(this.dir, CHANGES) },
      ),
    )
  }

  async saveSaved(point: TakenPoint): Promise<void> {
    await this.savePoint(SAVED, point)
    await this.layBeside(point.file?.path, [SAVED])
  }

  /** Copies what a return needs into the Set's project. Never fails: this computer has it all. */
  async layBeside(set = this.latest.point?.set, names?: readonly string[]): Promise<void> {
    if (!set) return
    const all = names ?? [LATEST, CHANGES, SAVED, ...(await namesIn(this.dir, KNOWN_FILE))]
    await layBeside(set, this.dir, all, this.computer).catch((error: unknown) => {
      this.log.warn("what a return needs wasn't laid beside the Set", { error: messageOf(error) })
    })
  }

  /**
   * The person may have gone on with the Set, which names this point, on another computer. False when what came with
   * it can't be read.
   */
  async takeFromBeside(set: string, named?: string): Promise<boolean> {
    if (!(await hasPlace(set, this.dir))) return true
    const there = new SessionStore(folderBeside(set, this.dir), this.computer)
    const later = async (file: string): Promise<number> => {
      const [theirs, own] = await Promise.all(
        [there, this].map(({ dir }) => stat(join(dir, file)).catch(ignore)),
      )
      return theirs ? theirs.mtimeMs - (own?.mtimeMs ?? 0) : 0
    }
    const isNewer = async (file: string) => (await later(file)) > FILE_TIME_STEP_MS
    const isOther = async (file: string) => Math.abs(await later(file)) > FILE_TIME_STEP_MS
    const wanted = async (theirs: ResumePoint | null, own: ResumePoint | null) => {
      const path = own?.file?.path ?? own?.set
      // A friend's project says nothing of one's own, in which the Set may have got a new name.
      const isFriends = path && !samePath(dirname(path), dirname(set), this.computer.platform)
      if (!theirs || theirs.at <= (own?.at ?? 0) || (isFriends && (await stat(path).catch(ignore))))
        return undefined
      return takenPoint(asBeside(theirs, set))
    }
    const theirs = (await isNewer(LATEST)) && (await there.loadLatest())
    const latest = theirs && (await wanted(theirs, await this.loadLatest()))
    if (latest) {
      await this.keepLeft()
      await this.saveLatest(latest)
      await new KnownSessions(this).takeOver(new KnownSessions(there))
    } else if (named && (await isOther(LATEST)) && !(await this.hasLeft(named))) {
      // This computer has been in the session with another file.
      const from = await there.loadById(named)
      if (from) await this.saveLeft(named, takenPoint(asBeside(from, set)))
    }
    const saved =
      (await isNewer(SAVED)) && (await wanted(await there.loadSaved(), await this.loadSaved()))
    if (saved) await this.savePoint(SAVED, saved)
    return theirs !== null
  }

  /** As `takeFromBeside`, for a Set that was never opened here. */
  async takeFromProjects(folder: string): Promise<void> {
    const project = await projectWith(this.dir, LATEST, folder)
    if (project) await this.takeFromBeside(join(project, 'any.als'))
  }

  async saveLeft(id: string, point: TakenPoint): Promise<void> {
    if (POINT_ID.test(id)) await this.savePoint(leftFile(id), { ...point, id })
  }

  /**
   * Older files name the point that `saveLeft` is about to replace, too: this is what it was for them. If the Set was
   * merged from a save of just after that point, the save's file is one of them.
   */
  async keepFormer(id: string, { last: _, ...from }: ResumePoint): Promise<void> {
    if (!POINT_ID.test(id)) return
    // Another session of the song may have the one that is replaced.
    const left = (await this.loadPoint(leftFile(id), noopLogger)) ?? from
    // Such a point says what Live had, not a file.
    if (left.consumed && !left.file) return
    for (const point of from.savedAgain ? [left, from] : [left])
      await this.savePoint(formerFile(id, point.at), takenPoint(point))
    await this.removeStale(FORMER_FILE)
  }

  /** Load what the point with this id was for earlier files, the last one first. */
  async formerLoads(id: string): Promise<(() => Promise<ResumePoint | null>)[]> {
    const files = await newestFirst(this.dir, FORMER_FILE)
    const names = files.map(({ path }) => basename(path))
    const own = names.filter((name) => name.startsWith(`former-${id}-`))
    return own.map((name) => () => this.loadPoint(name))
  }

  /** Keeps the latest point findable by its id after the next one has replaced it. */
  async keepLeft(): Promise<void> {
    const stored = this.latest.point ? null : await this.loadLatest()
    const point = this.latest.point ?? (stored && takenPoint(stored))
    const id = point?.id
    if (!point || typeof id !== 'string' || !POINT_ID.test(id)) return
    await this.queueWrite(leftFile(id), async (path) => {
      // One that is there may have been marked as merged since.
      if (await stat(path).catch(ignore)) return
      const hasChanged = await stat(join(this.dir, CHANGES)).catch(ignore)
      const data = hasChanged ? this.encoder.encode(point) : await this.read(LATEST)
      await replaceFile(path, data, undefined, this.computer)
    })
    await this.removeStale(LEFT_FILE)
  }

  async hasLeft(id: string): Promise<boolean> {
    return POINT_ID.test(id) && !!(await stat(join(this.dir, leftFile(id))).catch(ignore))
  }

  /** The open Set names this one, so others go first. */
  async renewLeft(id: string): Promise<void> {
    const now = this.computer.clock.now() / 1000
    if (POINT_ID.test(id)) await utimes(join(this.dir, leftFile(id)), now, now).catch(ignore)
  }

  private async removeStale(pattern: RegExp): Promise<void> {
    const stale = (await newestFirst(this.dir, pattern)).slice(LEFT_KEPT)
    await Promise.allSettled(stale.map(({ path }) => rm(path)))
  }

  /** The point with this id, else the one written right after it. */
  async loadById(id: string): Promise<ResumePoint | null> {
    if (!POINT_ID.test(id)) return null
    const left = await this.loadPoint(leftFile(id), noopLogger)
    if (left?.id === id) return left
    const latest = await this.loadLatest()
    if (latest?.id === id) return latest
    const saved = await this.loadSaved()
    if (saved?.id === id || saved?.prev === id) return saved
    if (latest?.prev === id || latest?.telling === id) return latest
    for (const name of await namesIn(this.dir, LEFT_FILE)) {
      const point = await this.loadPoint(name, noopLogger)
      if (point?.prev === id) return point
    }
    return null
  }

  /** Copies a Set file into the room's folder and gives the copy's path. */
  async keepReturnCopy(source: string, now = this.computer.clock.now()): Promise<string> {
    const dir = this.returnCopies
    await mkdir(dir, { recursive: true })
    const copy = await copyToFreeName(source, join(dir, String(Math.floor(now))))
    await utimes(copy, now / 1000, now / 1000).catch(ignore)
    const others = (await newestFirst(dir, RETURN_COPY)).filter(({ path }) => path !== copy)
    const held = new Set(Array.from(this.holds, ({ path }) => path))
    const stale = others.filter(
      ({ path, mtimeMs }, place) =>
        !held.has(path) && (place >= RETURN_COPIES - 1 || now - mtimeMs > RETURN_COPY_MS),
    )
    await Promise.allSettled(stale.map(({ path }) => rm(path)))
    return copy
  }

  /** A copy of the Set's file as it was when work beyond it was merged. */
  get mergedFile(): string {
    return join(this.dir, MERGED)
  }

  keepMergedFile(source: string, isStill: () => Promise<boolean>): Promise<void> {
    return this.queueWrite(MERGED, async (path) => {
      await replaceFile(path, await readFile(source), isStill, this.computer)
    })
  }

  /** Protects a copy from pruning until the returned function is called. */
  holdReturnCopy(path: string): () => void {
    const hold = { path }
    this.holds.add(hold)
    return () => this.holds.delete(hold)
  }

  async loadPaired(): Promise<number | null> {
    const stored = await this.loadJson(PAIRED)
    return isPlainObject(stored) && Number.isFinite(stored.at) ? Number(stored.at) : null
  }

  notePaired(at: number): Promise<void> {
    return this.queueWrite(PAIRED, async (path) => {
      if ((await this.loadPaired()) !== null) return
      if ((await this.loadLatest()) || (await this.loadSaved())) return
      await writeJsonAtomic(path, { v: 1, at }, this.computer)
    })
  }

  async loadPrefs(): Promise<ConflictChoices> {
    return readChoices(await this.loadJson(CHOICES))
  }

  savePrefs(choices: ConflictChoices): Promise<void> {
    return this.saveJson(CHOICES, storedChoices(choices))
  }

  async loadOwed(): Promise<OwedLedger> {
    return readOwed(await this.loadJson(OWED))
  }

  saveOwed(ledger: OwedLedger): Promise<void> {
    return this.saveJson(OWED, { v: 1, ...ledger })
  }

  /** Forgets the session, also beside the Set. The copies of the Set stay: they may be the only ones of unsaved work. */
  async clear(): Promise<void> {
    await Promise.allSettled(this.writes.values())
    const { set } = this.latest.point ?? (await this.loadLatest()) ?? {}
    this.latest.forget()
    for (const name of await namesIn(this.dir, /./)) {
      if (name !== RETURNS) await rm(join(this.dir, name), { recursive: true, force: true })
    }
    await rmdir(this.dir).catch(ignore)
    if (set) await removeBeside(set, this.dir)
  }

  private async loadPoint(
    file: string,
    log = this.log,
    retries?: number,
  ): Promise<ResumePoint | null> {
    try {
      const zipped = await this.read(file, retries)
      // It may lie beside a Set that came from anybody.
      const stored = await parseZippedJson(zipped, { limit: MOST_UNZIPPED })
      if (isPoint(stored) && (stored.room ?? this.room) !== this.room) {
        log.warn('ignoring a session state file of another session', { file, room: stored.room })
        return null
      }
      if (isPoint(stored)) {
        // Earlier versions of the app wrote these; they must not be written on.
        for (const field of ['lanesHeld', 'held']) Reflect.deleteProperty(stored, field)
        return stored
      }
      log.warn('ignoring a session state file in an unknown format', { file })
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return null
      log.warn('could not read a session state file', { file, error: messageOf(error) })
    }
    return null
  }

  // These files are replaced later: one that is only held for a moment must not count as empty.

  private async read(file: string, retries = this.readRetries): Promise<Buffer> {
    const options = { clock: this.computer.clock, retries }
    try {
      return await readWhileHeld(() => readFile(join(this.dir, file)), options)
    } catch (error) {
      // A folder that stays closed must not hold a start up with each of its files.
      if (errorCode(error) !== 'ENOENT') this.readRetries = LATER_RETRIES
      throw error
    }
  }

  private async loadJson(file: string): Promise<unknown> {
    try {
      return JSON.parse(String(await this.read(file)))
    } catch {
      return undefined
    }
  }

  private savePoint(file: string, point: TakenPoint): Promise<void> {
    return this.queueWrite(file, async (path) => {
      const data = this.encoder.encode({ ...point, room: this.room })
      await replaceFile(path, data, undefined, this.computer)
    })
  }

  private saveJson(file: string, value: object): Promise<void> {
    return this.queueWrite(file, (path) => writeJsonAtomic(path, value, this.computer))
  }

  /** Writes of one file never overlap, and a failed one doesn't stop the next. */
  private queueWrite(file: string, write: (path: string) => Promise<void>): Promise<void> {
    const before = this.writes.get(file)?.catch(ignore) ?? Promise.resolve()
    const written = before
      .then(() => write(join(this.dir, file)))
      .finally(() => {
        if (this.writes.get(file) === written) this.writes.delete(file)
      })
    this.writes.set(file, written)
    return written
  }
}

async function copyToFreeName(source: string, stem: string): Promise<string> {
  for (let count = 0; ; count++) {
    const path = count === 0 ? `${stem}.als` : `${stem}-${count}.als`
    try {
      await copyFile(source, path, constants.COPYFILE_EXCL)
      return path
    } catch (error) {
      if (errorCode(error) !== 'EEXIST') throw error
    }
  }
}
