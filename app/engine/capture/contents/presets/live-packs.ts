// Where this computer's Live keeps its packs, and whether a file is the one that a preset names.
import { closeSync, openSync, readFileSync, readSync } from 'node:fs'
import { join, posix } from 'node:path'
import type { Computer, Welcome } from '../../../live/index.ts'
import { CORE_LIBRARY_ID, unescapeXmlValue } from '../../../sets/index.ts'
import { forwardSlashes } from '../../../storage/index.ts'
import { fileStats } from '../disk.ts'

type ThisLive = Welcome['live']

export interface LivePacksOptions {
  live: () => ThisLive | undefined
  computer: Pick<Computer, 'clock' | 'platform' | 'homeDir' | 'env'>
  refreshMs?: number
}

const REFRESH_MS = 15_000
const CRC_BYTES = 16_384
const CRC_POLYNOMIAL = 0x8005

export class LivePacks {
  private readonly options: LivePacksOptions
  private known: { key: string; at: number; roots: Map<string, string> } | undefined

  constructor(options: LivePacksOptions) {
    this.options = options
  }

  rootOf(packId: string): string | null {
    return this.roots().get(packId) ?? null
  }

  /** The packs' folders by their ids, with forward slashes. */
  roots(): ReadonlyMap<string, string> {
    const { computer, refreshMs = REFRESH_MS } = this.options
    const live = this.options.live() ?? {}
    const key = JSON.stringify([live.version, live.program, live.edition])
    const at = computer.clock.monotonic()
    if (this.known?.key === key && at - this.known.at < refreshMs) return this.known.roots
    const roots = packsListedIn(this.libraryFile(live))
    const isCore = (root: string): boolean => readPackProperties(root)?.id === CORE_LIBRARY_ID
    const core = this.coreLibraryPlaces(live).find(isCore)
    if (core) roots.set(CORE_LIBRARY_ID, forwardSlashes(core))
    this.known = { key, at, roots }
    return roots
  }

  private libraryFile({ version }: ThisLive): string | null {
    const { platform, homeDir, env } = this.options.computer
    if (!version) return null
    const live = join('Ableton', `Live ${version}`)
    if (platform === 'darwin') return join(homeDir, 'Library', 'Preferences', live, 'Library.cfg')
    if (platform !== 'win32') return null
    const roaming = env.APPDATA || join(homeDir, 'AppData', 'Roaming')
    return join(roaming, live, 'Preferences', 'Library.cfg')
  }

  private coreLibraryPlaces({ program, version, edition }: ThisLive): string[] {
    if (program) {
      const path = forwardSlashes(program)
      const bundle = /^(.*?\.app)\//i.exec(path)?.[1]
      if (bundle) return [`${bundle}/Contents/App-Resources/Core Library`]
      return [`${posix.dirname(posix.dirname(path))}/Resources/Core Library`]
    }
    const { platform, env } = this.options.computer
    if (platform !== 'win32' || !edition || !version) return []
    const name = `Live ${version.split('.')[0]} ${edition[0]!.toUpperCase()}${edition.slice(1).toLowerCase()}`
    const local = env.LOCALAPPDATA && join(env.LOCALAPPDATA, 'Programs')
    return [env.ProgramData, env.ProgramFiles, local].flatMap((folder) =>
      folder ? [join(folder, 'Ableton', name, 'Resources', 'Core Library')] : [],
    )
  }
}

function packsListedIn(libraryFile: string | null): Map<string, string> {
  const roots = new Map<string, string>()
  const library = libraryFile ? textOf(libraryFile, 'utf8') : ''
  for (const [tag] of library.matchAll(/<LibrarySliceInfo\s(?:[^">]|"[^"]*")*/g)) {
    const path = /\sPath="([^"]+)"/.exec(tag)?.[1]
    const id = /\sUniqueId="([^"]+)"/.exec(tag)?.[1]
    if (path && id) roots.set(unescapeXmlValue(id), forwardSlashes(unescapeXmlValue(path)))
  }
  return roots
}

function readPackProperties(root: string): { id: string; name: string; vendor: string } | null {
  const text = textOf(join(root, 'Ableton Folder Info', 'Properties.cfg'), 'latin1')
  const field = (name: string): string =>
    new RegExp(`String\\s+${name}\\s*=\\s*"([^"]*)"`).exec(text)?.[1] ?? ''
  const id = field('PackUniqueID')
  return id ? { id, name: field('PackDisplayName'), vendor: field('PackVendor') } : null
}

function textOf(path: string, encoding: BufferEncoding): string {
  try {
    return readFileSync(path, encoding)
  } catch {
    return ''
  }
}

const CRC_TABLE = Uint16Array.from({ length: 256 }, (_, byte) => {
  let crc = byte << 8
  for (let bit = 0; bit < 8; bit++) crc = crc & 0x8000 ? (crc << 1) ^ CRC_POLYNOMIAL : crc << 1
  return crc
})

/** What Live stores as `OriginalCrc`: CRC-16/UMTS of a file's beginning. */
export function liveCrc(bytes: Uint8Array): number {
  let crc = 0
  for (const byte of bytes.subarray(0, CRC_BYTES)) {
    crc = ((crc << 8) & 0xffff) ^ CRC_TABLE[(crc >> 8) ^ byte]!
  }
  return crc
}

/** A size or a CRC of 0 matches any. */
export function fileMatches(path: string, size: number, crc = 0): boolean {
  const stats = fileStats(path)
  if (!stats || (size > 0 && stats.size !== size)) return false
  if (crc <= 0) return true
  try {
    const file = openSync(path, 'r')
    try {
      const head = Buffer.allocUnsafe(CRC_BYTES)
      return liveCrc(head.subarray(0, readSync(file, head, 0, CRC_BYTES, 0))) === crc
    } finally {
      closeSync(file)
    }
  } catch {
    return false
  }
}
