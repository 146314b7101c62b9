// Finds the files that a preset names on this computer: in Live's packs, where their path says, or
// beside the Set.
import { dirname, join } from 'node:path'
import {
  isAbsolutePath,
  isAudioName,
  isInUse,
  isPatchName,
  isPlaceholder,
  isSharedPatch,
  lastSegment,
  packSampleOf,
  sampleKey,
  scanFileRefs,
  staysInside,
} from '../../../sets/index.ts'
import type { FileRefBlock, PackSample } from '../../../sets/index.ts'
import { forwardSlashes } from '../../../storage/index.ts'
import { fileStats } from '../disk.ts'
import { fileMatches } from './live-packs.ts'
import type { LivePacks } from './live-packs.ts'

const MOST_SEGMENTS = 8
const PATCH_KEY = 'patch:'

/** Of a key of `contentHere`: those of patches end with it, those of samples begin with it. */
export const sizeInKey = (key: string): number =>
  Number(key.startsWith(PATCH_KEY) ? key.slice(key.lastIndexOf(':') + 1) : key.split(':')[0])

export class FileFinder {
  private readonly packs: Pick<LivePacks, 'rootOf'>
  private readonly setPath: () => string | undefined
  private readonly checked = new Map<string, boolean>()

  constructor(packs: Pick<LivePacks, 'rootOf'>, setPath: () => string | undefined) {
    this.packs = packs
    this.setPath = setPath
  }

  hasPack(packId: string): boolean {
    return packId !== '' && this.packs.rootOf(packId) !== null
  }

  packFileHere({ pack, size, crc }: PackSample): string | null {
    // The path comes from a collaborator, and must not lead to any other file of this computer.
    const root = staysInside(pack.relPath) && pack.packId && this.packs.rootOf(pack.packId)
    if (!root) return null
    const path = `${root}/${forwardSlashes(pack.relPath)}`
    const stats = fileStats(path)
    if (!stats) return null
    const key = `${path} ${size} ${crc} ${stats.mtimeMs}`
    const matches = this.checked.get(key) ?? fileMatches(path, size, crc)
    this.checked.set(key, matches)
    return matches ? path : null
  }

  shareablePackFile(block: FileRefBlock): string | null {
    const { path, size } = block
    const inPack = this.packFileHere(packSampleOf(block))
    if (inPack) return inPack
    // The path may be a collaborator's too, and only `relPath` is known to name a sample.
    const mayBeShared = isAbsolutePath(path) && (isAudioName(path) || isPatchName(path))
    return mayBeShared && fileMatches(path, size) ? path : null
  }

  /** Of a sample or a patch that is the device's own. */
  ownFile(block: FileRefBlock): string | null {
    const inPack = isSharedPatch(block) && block.packId !== '' && this.shareablePackFile(block)
    return inPack || (existsAt(block.path) ? block.path : this.besideSet(block))
  }

  /**
   * A project that was moved keeps its files, though not their paths. A collaborator's rack may name any file there, of
   * which Live makes "/Vox.wav", but can't tell what the file holds.
   */
  private besideSet({ path, relPath, size, crc }: FileRefBlock): string | null {
    const set = this.setPath()
    if (!set || size === 0 || crc === 0) return null
    const tails = [path, relPath].filter((named) => !isPlaceholder(named)).flatMap(tailsOf)
    const candidates = [dirname(set), dirname(dirname(set))].flatMap((folder) =>
      tails.map((tail) => join(folder, ...tail)),
    )
    return candidates.find((candidate) => fileMatches(candidate, size, crc)) ?? null
  }

  contentHere(xml: string): { present: Set<string>; missing: Set<string> } {
    const present = new Set<string>()
    const missing = new Set<string>()
    for (const block of scanFileRefs(xml).filter(isInUse)) {
      const { path, relPath, size, packId } = block
      const isPatch = isSharedPatch(block) && packId === ''
      const key = isPatch
        ? `${PATCH_KEY}${lastSegment(path).toLowerCase()}:${size}`
        : // Live may never have read a sample that is gone.
          isAudioName(relPath || path) && (sampleKey(block) ?? path)
      if (!key) continue
      const found =
        isPlaceholder(path) ||
        existsAt(path) ||
        (isPatch ? this.besideSet(block) : this.packFileHere(packSampleOf(block)))
      if (found) present.add(key)
      else missing.add(key)
    }
    for (const key of present) missing.delete(key)
    return { present, missing }
  }
}

const existsAt = (path: string): boolean => isAbsolutePath(path) && fileMatches(path, 0)

/** The path's last segments, from the most to one. */
function tailsOf(path: string): string[][] {
  const segments = forwardSlashes(path)
    .split('/')
    .filter((segment) => segment !== '.' && staysInside(segment))
    .slice(-MOST_SEGMENTS)
  return segments.map((_, index) => segments.slice(index))
}
