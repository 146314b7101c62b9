// Which files of the share store ("shared/") are the app's own: those that a share list names.
import { lstat, readFile, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { SHA256_RE, isCount, isPlainObject, parseJson } from '@vantoro/core'
import { foldPath, sha256Hex } from '../../live/index.ts'
import { forwardSlashes, ignore } from '../disk/index.ts'

export const SHARES_INDEX = 'render/content/shares.json'
const LISTS = 'render/content/shares'
const INDEX_MAX = 8 * 1024 * 1024
const LIST_MAX = 4 * 1024 * 1024
const MOST_LISTS = 512
const MOST_FACES = 4096
const FACE = /^kt[a-z2-7]{4,51}_*(?:\/[^/]+)*$/i
const SHARE_PART = /\.[0-9a-f]{6}\.part$/

/** Runs each call to the file system, so that a caller can time or stop it. */
export type Step = <T>(call: () => Promise<T>) => Promise<T>

export const plainStep: Step = (call) => call()

export class ShareMap {
  private readonly platform: NodeJS.Platform
  private readonly sizes = new Map<string, number>()

  constructor(platform: NodeJS.Platform) {
    this.platform = platform
  }

  add(rel: string, size: number): void {
    this.sizes.set(foldPath(rel, this.platform), size)
  }

  /** A file of another size than listed was changed by the person. */
  owns(rel: string, size?: number): boolean {
    const path = foldPath(rel, this.platform)
    if (SHARE_PART.test(path)) return this.sizes.has(path.replace(SHARE_PART, ''))
    return this.sizes.has(path) && (size === undefined || size === this.sizes.get(path))
  }
}

const staysInside = (rel: string): boolean =>
  rel.split('/').every((part) => part !== '' && part !== '.' && part !== '..')

export const isShareFace = (key: string): boolean =>
  FACE.test(forwardSlashes(key)) && staysInside(forwardSlashes(key))

/** One bad entry spoils the whole list. */
function listOf(bytes: Buffer): { rel: string; size: number }[] {
  const list = parseJson(bytes.toString())
  const { v, kind, files } = isPlainObject(list) ? list : {}
  if (v !== 1 || kind !== 'kestrin-share' || !Array.isArray(files)) return []
  const entries = []
  for (const file of files) {
    const { rel, size } = isPlainObject(file) ? file : {}
    if (typeof rel !== 'string' || !isCount(size) || !staysInside(forwardSlashes(rel))) return []
    entries.push({ rel: forwardSlashes(rel), size })
  }
  return entries
}

/** Adds the folder's share lists to the map. What can't be read adds nothing. */
export async function readShareFiles(
  dir: string,
  shares: ShareMap,
  step = plainStep,
): Promise<ShareMap> {
  const read = async (rel: string, most: number): Promise<Buffer | undefined> => {
    const stats = await step(() => lstat(join(dir, rel))).catch(ignore)
    if (!stats?.isFile() || stats.size > most) return undefined
    return step(() => readFile(join(dir, rel))).catch(ignore)
  }
  const namesIn = (rel: string): Promise<string[]> =>
    step(() => readdir(join(dir, rel))).catch(() => [])
  const cachedList = async (hash: string): Promise<Buffer | undefined> => {
    const folder = hash.slice(0, 2)
    for (const name of await namesIn(folder)) {
      if (!name.startsWith(hash) || /\.(?:part|asd)$/.test(name)) continue
      const bytes = await read(`${folder}/${name}`, LIST_MAX)
      if (bytes && sha256Hex(bytes) === hash) return bytes
    }
    return undefined
  }

  const index = parseJson((await read(SHARES_INDEX, INDEX_MAX))?.toString() ?? '')
  if (!isPlainObject(index) || index.v !== 1 || !isPlainObject(index.have)) return shares
  const lists = new Map<string, Buffer>()
  const names = (await namesIn(LISTS)).filter((name) => name.endsWith(' files.json'))
  for (const name of names.slice(0, MOST_LISTS)) {
    const bytes = await read(`${LISTS}/${name}`, LIST_MAX)
    if (bytes) lists.set(sha256Hex(bytes), bytes)
  }
  for (const [face, entry] of Object.entries(index.have).slice(0, MOST_FACES)) {
    const hash = isPlainObject(entry) ? entry.list : undefined
    if (typeof hash !== 'string' || !SHA256_RE.test(hash) || !isShareFace(face)) continue
    const bytes = lists.get(hash) ?? (await cachedList(hash))
    for (const { rel, size } of bytes ? listOf(bytes) : [])
      shares.add(`shared/${forwardSlashes(face)}/${rel}`, size)
  }
  return shares
}
