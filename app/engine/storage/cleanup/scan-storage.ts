// Sorts every file of the storage folder, the data folder and the Player's folder into a category, and
// marks what must stay, and why.
import { realpath } from 'node:fs/promises'
import { join, sep } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { fieldsOf, listOf, textOf } from '@vantoro/core'
import { foldPath, readJson, samePath } from '../../live/index.ts'
import { cacheLocation, isInside, normPath, walk } from '../disk/index.ts'
import type { WalkedFile } from '../disk/index.ts'
import type { FileUses } from '../files/index.ts'
import { ShareMap, isOwnFile, readShareFiles } from '../layout/index.ts'
import { owedPaths } from './session-scanner.ts'
import type { SessionScan, SessionScanner, SessionsScan } from './session-scanner.ts'

export const RECENT_MS = 600_000
export const LEFTOVER_MS = 86_400_000
const ARMED_MS = 120_000
const FILES_PER_TURN = 250
const CACHED = /^[0-9a-f]{2}\/([0-9a-f]{64})(?:\.[.A-Za-z0-9]*)?$/
const PARTIAL = /\.(?:part|tmp)$/i

export const CATEGORIES = [
  'session-files',
  'renders',
  'working',
  'shared-content',
  'backups',
  'sessions',
  'hosted',
  'logs',
  'other',
] as const
export type Category = (typeof CATEGORIES)[number]

export const KEPT = {
  foreign: "it isn't one of Vantoro's files",
  playing: 'the Set open in Live plays it',
  running: 'the session running now uses it',
  inSet: 'a Set from a session points at it',
  owed: 'it may still have to be uploaded to a session',
  unread: "a session that couldn't be read may need it",
  writing: 'being written',
  recording: 'a capture is recording',
}

interface Kind {
  category: Category
  /** It comes again by itself. */
  recreatable: boolean
  /** Why it must stay. */
  keep?: string | undefined
}

export interface ScanItem extends Kind {
  path: string
  /** What removing it frees. */
  bytes: number
  usedAt: number
  /** The rooms that name it. */
  sessions: readonly string[]
  /** Of a write or a capture that didn't end. */
  leftover: boolean
}

export interface StorageScan {
  at: number
  items: ScanItem[]
  totals: Record<Category, { bytes: number; files: number }>
  /** Of files that share their data with a project's copy. */
  linkedBytes: number
  sessions: Map<string, SessionScan>
}

export interface RunningUse {
  room: string
  shas: ReadonlySet<string>
  /** Normalised. */
  paths: ReadonlySet<string>
}

export interface ScanSources {
  platform: NodeJS.Platform
  now: number
  dataDir: string
  cacheDir: string
  playerDir: string | null
  /** The storage folder can't be used now. */
  withoutCache: boolean
  sessions: SessionScanner
  uses: Pick<FileUses, 'usedAt'>
  /** Asked after the walk, which may take long. */
  running: () => RunningUse | null
}

const kind = (category: Category, recreatable: boolean, keep?: string): Kind => ({
  category,
  recreatable,
  keep,
})
const SESSION_FILE = kind('session-files', false)
const RENDER = kind('renders', true)
const WORKING = kind('working', true)
const FOREIGN = kind('other', false, KEPT.foreign)

/** The first that matches. */
const CACHE_KINDS: [RegExp, Kind][] = [
  [CACHED, SESSION_FILE],
  [/^[0-9a-f]{2}\/.*\.(?:part|tmp)$/i, SESSION_FILE],
  [/^render\/(?:out|captures)\//, RENDER],
  [/^shared\//, kind('shared-content', false, "patches read it through Vantoro's drive letter")],
  [
    /^pluginstate\/backups\//,
    kind(
      'backups',
      false,
      "a plug-in's sound as it was before a session replaced it (kept a week)",
    ),
  ],
  [/^patches\//, kind('working', false, 'Max devices in your Sets read these patches')],
  [/^pictures\//, kind('other', false, 'profile pictures')],
  [/^default-devices\//, kind('working', true, 'Vantoro reads them in Live')],
  [/^[^/]*$|\.json$/, kind('other', false, 'an index Vantoro reads')],
]

const DATA_CATEGORIES: ReadonlyMap<string, Category> = new Map([
  ['backups', 'backups'],
  ['sessions', 'sessions'],
  ['relay-data', 'hosted'],
  ['server-data', 'hosted'],
  ['logs', 'logs'],
  ['native', 'logs'],
  ['presets', 'working'],
  ['texts', 'working'],
])

export async function scanStorage(sources: ScanSources): Promise<StorageScan> {
  const stored = await sources.sessions.scan()
  const totals = Object.fromEntries(CATEGORIES.map((id) => [id, { bytes: 0, files: 0 }]))
  const scan: StorageScan = {
    at: sources.now,
    items: [],
    totals: totals as StorageScan['totals'],
    linkedBytes: 0,
    sessions: stored.sessions,
  }
  if (!sources.withoutCache) await scanCache(scan, sources, stored)
  await scanData(scan, sources)
  if (sources.playerDir) scanPlayer(scan, await walk(sources.playerDir))
  return scan
}

function count({ totals }: StorageScan, category: Category, bytes: number): void {
  totals[category].bytes += bytes
  totals[category].files++
}

/** For a file that no session names. */
function addPlain(scan: StorageScan, file: WalkedFile, its: Kind, leftover = false): void {
  const { path, size: bytes, mtimeMs: usedAt } = file
  count(scan, its.category, bytes)
  scan.items.push({ ...its, path, bytes, usedAt, sessions: [], leftover })
}

/** By SHA-256: the rooms that name it, and whether any stored one needs it as a file. */
function whoNames(sessions: Iterable<SessionScan>, running: RunningUse | null) {
  const names = new Map<string, { rooms: string[]; asFile: boolean }>()
  const note = (sha256: string, room: string, asFile: boolean): void => {
    const known = names.get(sha256) ?? { rooms: [], asFile }
    if (!known.rooms.includes(room)) known.rooms.push(room)
    known.asFile ||= asFile
    names.set(sha256, known)
  }
  for (const { room, shas } of sessions)
    for (const [sha256, as] of shas) note(sha256, room, as === 'file')
  if (running) for (const sha256 of running.shas) note(sha256, running.room, false)
  return names
}

/** The files that devices in the sessions' Sets read from the storage folder itself. */
async function readInDevices(
  sessions: IteratorObject<SessionScan>,
  cacheDir: string,
  platform: NodeJS.Platform,
): Promise<Set<string>> {
  const copies = fieldsOf(fieldsOf(await readJson(join(cacheDir, 'copies.json'))).copies)
  // A Set that had a folder when its files came plays the copies there.
  const hasCopy = (sha256: string, project: string): boolean =>
    listOf(copies[sha256]).some((path) => isInside(textOf(path), project, platform))
  return new Set(
    sessions
      .flatMap((session) => session.inDevices)
      .filter(({ sha256, project }) => project === null || !hasCopy(sha256, project))
      .map(({ sha256 }) => sha256),
  )
}

async function scanCache(
  scan: StorageScan,
  { cacheDir, dataDir, platform, uses, now, running: runningNow }: ScanSources,
  { sessions, incomplete }: SessionsScan,
): Promise<void> {
  const files = await walk(cacheDir)
  const shares = await readShareFiles(cacheDir, new ShareMap(platform))
  // Live may name a file by the home path, or by the place that it links to, as may any folder above it.
  const real = await realpath(cacheDir).catch(() => cacheDir)
  const roots = [cacheDir, await cacheLocation(cacheDir, platform), real]
  const played = (paths: Iterable<string>): Set<string> =>
    relativeTo(
      roots.map((root) => normPath(root, platform) + sep),
      paths,
    )
  const running = runningNow()
  const playing = played(running?.paths ?? [])
  const inSets = played(sessions.values().flatMap(({ paths }) => paths))
  const owed = await owedPaths(dataDir, platform).then(played, () => null)
  const inDevices = await readInDevices(sessions.values(), cacheDir, platform)
  const names = whoNames(sessions.values(), running)

  for (const [index, { path, rel, size, nlink, mtimeMs }] of files.entries()) {
    if (index % FILES_PER_TURN === 0) await nextTurn()
    const sha256 = CACHED.exec(rel)?.[1]
    const named = sha256 === undefined ? undefined : names.get(sha256)
    let its = CACHE_KINDS.find(([shape]) => shape.test(rel))?.[1] ?? WORKING
    if (!its.keep && !isOwnFile(rel, shares)) its = FOREIGN
    else if (named?.asFile === false) its = RENDER
    const leftover = PARTIAL.test(rel)
    const key = foldPath(rel, platform)

    let { keep } = its
    if (playing.has(key)) keep ??= KEPT.playing
    if (sha256 !== undefined && running?.shas.has(sha256)) keep ??= KEPT.running
    if (incomplete && sha256 !== undefined && !leftover) keep ??= KEPT.unread
    if (inSets.has(key)) keep ??= KEPT.inSet
    if (sha256 !== undefined && !leftover && inDevices.has(sha256)) keep ??= KEPT.inSet
    if (owed?.has(key) ?? its === WORKING) keep ??= KEPT.owed
    if (leftover && now - mtimeMs < LEFTOVER_MS) keep ??= KEPT.writing

    const { category, recreatable } = its
    const bytes = nlink > 1 ? 0 : size
    const usedAt = Math.max(mtimeMs, uses.usedAt(path) ?? 0)
    const rooms = named?.rooms ?? []
    scan.linkedBytes += size - bytes
    count(scan, category, bytes)
    scan.items.push({ category, recreatable, keep, path, bytes, usedAt, sessions: rooms, leftover })
  }
}

/** Of the paths that lie below one of the roots, the part below it. */
function relativeTo(roots: string[], paths: Iterable<string>): Set<string> {
  const found = new Set<string>()
  for (const path of paths) {
    for (const root of roots)
      if (path.startsWith(root)) found.add(path.slice(root.length).replaceAll(sep, '/'))
  }
  return found
}

async function scanData(scan: StorageScan, sources: ScanSources): Promise<void> {
  const { dataDir, cacheDir, platform, now } = sources
  for (const file of await walk(dataDir, { skip: (dir) => samePath(dir, cacheDir, platform) })) {
    const [, top = ''] = /^([^/]+)\//.exec(file.rel) ?? []
    const category = DATA_CATEGORIES.get(top) ?? 'other'
    const keep = now - file.mtimeMs < RECENT_MS ? KEPT.writing : undefined
    if (category === 'working') addPlain(scan, file, { ...WORKING, keep })
    else count(scan, category, file.size)
  }
}

function scanPlayer(scan: StorageScan, files: WalkedFile[]): void {
  const tapOf = ({ rel }: WalkedFile): string | undefined => /^taps\/[^/]+\//.exec(rel)?.[0]
  const arms = files.filter((file) => file.rel === `${tapOf(file)}arm`)
  const armed = new Set(arms.filter(({ mtimeMs }) => scan.at - mtimeMs < ARMED_MS).map(tapOf))
  for (const file of files) {
    const tap = tapOf(file)
    if (!tap) count(scan, file.rel.endsWith('.log') ? 'logs' : 'other', file.size)
    else if (armed.has(tap)) addPlain(scan, file, { ...RENDER, keep: KEPT.recording })
    else addPlain(scan, file, RENDER, true)
  }
}
