// Which files the stored sessions name, read from their resume points.
import { readFile, readdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import {
  SHA256_RE,
  errorCode,
  fieldsOf,
  isFileRef,
  isPlainObject,
  isRenderKey,
  listOf,
} from '@vantoro/core'
import type { Logger } from '@vantoro/core'
import { parseLargeJson, parseZippedJson, readJsonToReplace } from '../../live/index.ts'
import { normPath, totalSize, walk } from '../disk/index.ts'
import type { WalkedFile } from '../disk/index.ts'

const SESSIONS = 'sessions'
/** What changed since the latest point, in lines of JSON. */
const CHANGES = 'latest-changes.jsonl'
const POINTS = ['latest.json.gz', CHANGES, 'saved.json.gz']
/** The files announced to the session and not uploaded yet. */
const OWED = 'owed.json'
const DEEPEST = 6

/** A render can be made again; a file can't. */
export type NamedAs = 'file' | 'render'

interface Named {
  shas: Map<string, NamedAs>
  /** What its Set played, normalised. */
  paths: Set<string>
  /** The files inside its devices, whose paths Live doesn't tell, each with the Set's folder. */
  inDevices: { sha256: string; project: string | null }[]
  /** Operations that never reached the relay. */
  unsent: number
}

export interface SessionScan extends Named {
  room: string
  /** The newest time of its files; null when they couldn't all be looked at, or there are none. */
  usedAt: number | null
  stateBytes: number
}

export interface SessionsScan {
  sessions: Map<string, SessionScan>
  /** Some session couldn't be read just now, so any file may be one that it needs. */
  incomplete: boolean
}

const propsOf = (node: unknown): Record<string, unknown> =>
  isPlainObject(node) && isPlainObject(node.props) ? node.props : {}

/** Adds every SHA-256 that the document's nodes name. */
export function docFiles(nodes: Iterable<unknown>, shas = new Map<string, NamedAs>()) {
  const visit = (value: unknown, key: string, depth: number): void => {
    if (typeof value !== 'object' || value === null || depth > DEEPEST) return
    const sha256 = isPlainObject(value) ? value.sha256 : undefined
    if (typeof sha256 === 'string' && SHA256_RE.test(sha256) && shas.get(sha256) !== 'file')
      shas.set(sha256, isRenderKey(key) ? 'render' : 'file')
    for (const inner of Object.values(value)) visit(inner, key, depth + 1)
  }
  for (const node of nodes) {
    const props = propsOf(node)
    for (const key in props) visit(props[key], key, 0)
  }
  return shas
}

/** Adds the files that Live's nodes play. */
export function livePaths(
  nodes: Iterable<unknown>,
  platform: NodeJS.Platform,
  paths = new Set<string>(),
) {
  for (const node of nodes) {
    const path = propsOf(node)['_path']
    if (typeof path === 'string' && path !== '') paths.add(normPath(path, platform))
  }
  return paths
}

/** Notes name no files, and holding all of a large Set's would nearly double the engine's heap. */
const isNoteNode = (item: unknown): boolean =>
  isPlainObject(item) && item.type === 'note' && item.op === undefined

async function parsePoint(rel: string, bytes: Buffer): Promise<unknown> {
  if (rel !== CHANGES) return parseZippedJson(bytes, { skips: isNoteNode })
  const whole = bytes.subarray(0, bytes.lastIndexOf('\n'))
  const list = Buffer.from(`[${whole.toString().replaceAll('\n', ',')}]`)
  const lines = listOf(await parseLargeJson(list))
  const end = fieldsOf(lines.findLast(isPlainObject))
  const { from, to, ops } = fieldsOf(end.pending)
  // A list names a part of the point and its new values, each with its key.
  const nodesIn = (part: string): unknown[] =>
    lines
      .filter((line) => Array.isArray(line) && line[0] === part)
      .flatMap((line) => listOf(listOf(line)[2]).map((entry) => listOf(entry)[1]))
  return {
    ...end,
    doc: { nodes: nodesIn('doc') },
    live: { nodes: nodesIn('live') },
    pending: [...Array.from({ length: Number(to) - Number(from) }), ...listOf(ops)],
  }
}

const nodesOf = (part: unknown): unknown[] =>
  isPlainObject(part) && Array.isArray(part.nodes) ? part.nodes : []

/**
 * What the sessions still have to upload, normalised: each may be the only copy. Throws when that can't be
 * read just now.
 */
export async function owedPaths(dataDir: string, platform: NodeJS.Platform): Promise<Set<string>> {
  const dir = join(dataDir, SESSIONS)
  const owed = new Set<string>()
  const rooms = await readdir(dir, { withFileTypes: true }).catch((error: unknown) => {
    if (errorCode(error) !== 'ENOENT') throw error
    return []
  })
  for (const { name } of rooms.filter((entry) => entry.isDirectory())) {
    const { at } = fieldsOf(await readJsonToReplace(join(dir, name, OWED)))
    for (const path of Object.values(fieldsOf(at)))
      if (typeof path === 'string') owed.add(normPath(path, platform))
  }
  return owed
}

export class SessionScanner {
  private readonly dir: string
  private readonly platform: NodeJS.Platform
  private readonly log: Logger
  /** By room. Points are unzipped again only when their sizes or times change. */
  private readonly memo = new Map<string, { stamp: string; named: Named }>()

  constructor(dataDir: string, platform: NodeJS.Platform, log: Logger) {
    this.dir = join(dataDir, SESSIONS)
    this.platform = platform
    this.log = log
  }

  async scan(): Promise<SessionsScan> {
    const scan: SessionsScan = { sessions: new Map(), incomplete: false }
    const entries = await readdir(this.dir, { withFileTypes: true }).catch((error: unknown) => {
      scan.incomplete = errorCode(error) !== 'ENOENT'
      return []
    })
    for (const { name: room } of entries.filter((entry) => entry.isDirectory())) {
      let listed = true
      const files = await walk(join(this.dir, room), { onError: () => (listed = false) })
      const { named, opened } = await this.namedBy(room, files)
      const newest = files.reduce((time, { mtimeMs }) => Math.max(time, mtimeMs), 0)
      const usedAt = listed && files.length > 0 ? newest : null
      scan.sessions.set(room, { ...named, room, usedAt, stateBytes: totalSize(files) })
      scan.incomplete ||= !listed || !opened
    }
    for (const room of this.memo.keys()) if (!scan.sessions.has(room)) this.memo.delete(room)
    return scan
  }

  private async namedBy(room: string, files: WalkedFile[]) {
    const points = files.filter(({ rel }) => POINTS.includes(rel))
    const stamp = points.map(({ rel, size, mtimeMs }) => `${rel}:${size}:${mtimeMs}`).join('|')
    const known = this.memo.get(room)
    if (known?.stamp === stamp) return { named: known.named, opened: true }

    const named: Named = { shas: new Map(), paths: new Set(), inDevices: [], unsent: 0 }
    let opened = true
    let newest = -Infinity
    for (const { path, rel } of points) {
      const bytes = await readFile(path).catch(() => null)
      opened &&= bytes !== null
      const point = bytes && (await parsePoint(rel, bytes).catch(() => null))
      if (!isPlainObject(point)) {
        const fields = { room, file: rel }
        this.log.debug("a session's saved state couldn't be read for the storage scan", fields)
        continue
      }
      docFiles(nodesOf(point.doc), named.shas)
      const project = typeof point.set === 'string' ? dirname(point.set) : null
      const inDevices = new Set<string>()
      for (const node of nodesOf(point.doc))
        for (const ref of listOf(propsOf(node).presetFiles).filter(isFileRef))
          inDevices.add(ref.sha256)
      for (const sha256 of inDevices) named.inDevices.push({ sha256, project })
      livePaths(nodesOf(point.live), this.platform, named.paths)
      const at = typeof point.at === 'number' ? point.at : 0
      if (at > newest) named.unsent = Array.isArray(point.pending) ? point.pending.length : 0
      newest = Math.max(newest, at)
    }
    if (opened) this.memo.set(room, { stamp, named })
    return { named, opened }
  }
}
