// Finds the Set file that carries a session's mark, which Live stores in it at every save.
import { createReadStream } from 'node:fs'
import type { Dirent } from 'node:fs'
import { open, readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { pipeline } from 'node:stream'
import { createGunzip } from 'node:zlib'
import { ROOM_ID_RE } from '@vantoro/core'
import type { Clock } from '@vantoro/core'
import { isGzip } from '../../live/index.ts'
import type { FileStamp } from '../../live/index.ts'
import { PROJECT_INFO } from '../../setup/index.ts'

const QUOTE = '(?:"|&quot;)'
const ESCAPED = `\\\\${QUOTE}`
const MARK_START = 'kestrin'
const SET_MARK = new RegExp(
  `^${MARK_START}${QUOTE}\\s*:\\s*${QUOTE}\\{\\s*${ESCAPED}room${ESCAPED}\\s*:\\s*${ESCAPED}([^\\\\"&<>']{1,128})${ESCAPED}`,
)
/** Carried from one chunk to the next, so that a split mark is found. */
const LONGEST_MARK = 512
const CHUNK_BYTES = 256 * 1024
const HEAD_BYTES = 4096
const LISTED_PER_READ = 10

const LIMITS = { sets: 200, setBytes: 200 * 2 ** 20, bytes: 1.5 * 2 ** 30, ms: 20_000 }
export type SearchLimits = typeof LIMITS

export const isSet = (name: string): boolean => /^[^.].*\.als$/is.test(name)

/** `budget.left` counts unzipped bytes. A file that can't be read has no mark. */
export async function storedRoomOf(
  path: string,
  budget = { left: Infinity },
): Promise<string | undefined> {
  try {
    let tail = Buffer.alloc(0)
    for await (const chunk of await chunksOf(path)) {
      budget.left -= chunk.length
      const bytes = Buffer.concat([tail, chunk])
      const room = roomIn(bytes)
      if (room !== undefined) return ROOM_ID_RE.test(room) ? room : undefined
      if (budget.left <= 0) break
      tail = bytes.subarray(-LONGEST_MARK)
    }
    return undefined
  } catch {
    return undefined
  }
}

/** Text is made only of what may be a mark: hundreds of megabytes of it would hold up the event loop. */
function roomIn(bytes: Buffer): string | undefined {
  for (let at = bytes.indexOf(MARK_START); at >= 0; at = bytes.indexOf(MARK_START, at + 1)) {
    const room = SET_MARK.exec(bytes.toString('latin1', at, at + LONGEST_MARK))?.[1]
    if (room !== undefined) return room
  }
  return undefined
}

/** The beginning of its text; empty when it can't be read. */
export async function headOf(path: string): Promise<string> {
  try {
    for await (const chunk of await chunksOf(path)) return chunk.toString('utf8', 0, HEAD_BYTES)
  } catch {}
  return ''
}

/** Leaving the loop over them closes the file. */
async function chunksOf(path: string): Promise<AsyncIterable<Buffer>> {
  const handle = await open(path)
  const { buffer: head } = await handle.read(Buffer.alloc(3)).finally(() => handle.close())
  const file = createReadStream(path, { highWaterMark: CHUNK_BYTES })
  return isGzip(head) ? pipeline(file, createGunzip({ chunkSize: CHUNK_BYTES }), () => {}) : file
}

type Fits = (path: string, stamp: FileStamp) => boolean

/** The newest fitting Set with the room's mark, in these folders or the projects directly in them. */
export async function findSetOfRoom(
  room: string,
  folders: readonly string[],
  clock: Pick<Clock, 'monotonic'>,
  given: Partial<SearchLimits> = {},
  fits: Fits = () => true,
): Promise<string | undefined> {
  const limits = { ...LIMITS, ...given }
  const deadline = clock.monotonic() + limits.ms
  const budget = { left: limits.bytes }
  for (const path of await newestSets(folders, limits, fits)) {
    if (budget.left <= 0 || clock.monotonic() > deadline) break
    if ((await storedRoomOf(path, budget)) === room) return path
  }
  return undefined
}

async function newestSets(
  folders: readonly string[],
  limits: SearchLimits,
  fits: Fits,
): Promise<string[]> {
  const sets = new Map<string, { path: string; at: number }>()
  const isFull = (): boolean => sets.size >= limits.sets * LISTED_PER_READ
  const addSets = async (folder: string, entries: Dirent[]): Promise<void> => {
    for (const entry of entries) {
      if (!entry.isFile() || !isSet(entry.name)) continue
      const path = join(folder, entry.name)
      if (isFull() || sets.has(path.toLowerCase())) continue
      const found = await stat(path).catch(() => undefined)
      if (found && found.size <= limits.setBytes && fits(path, found))
        sets.set(path.toLowerCase(), { path, at: found.mtimeMs })
    }
  }
  for (const folder of folders) {
    const entries = await entriesOf(folder)
    await addSets(folder, entries)
    for (const { name } of entries.filter((entry) => entry.isDirectory())) {
      if (isFull()) break
      const inside = await entriesOf(join(folder, name))
      const isProject =
        / Project$/i.test(name) ||
        inside.some((entry) => entry.isDirectory() && entry.name === PROJECT_INFO)
      if (isProject) await addSets(join(folder, name), inside)
    }
  }
  const newest = [...sets.values()].sort((a, b) => b.at - a.at)
  return newest.slice(0, limits.sets).map(({ path }) => path)
}

const entriesOf = (folder: string): Promise<Dirent[]> =>
  readdir(folder, { withFileTypes: true }).catch(() => [])
