// A plug-in's state format is opaque, so its paths are replaced byte for byte by paths of the same
// length: no length field, offset or checksum outside a compressed block has to change.
import { createHash } from 'node:crypto'
import { win32 } from 'node:path'
import { withinWin } from '../sandbox/index.ts'
import { compressedBlocks, refit } from './compressed-blocks.ts'
import type { CompressedBlock } from './compressed-blocks.ts'
import { faceFor, findPath, loweredCopy, spellPath, splitPath } from './state-paths.ts'
import type { SplitPath } from './state-paths.ts'

const BASE32 = 'abcdefghijklmnopqrstuvwxyz234567'

interface Region {
  data: Buffer
  lowered: Buffer
  /** Of which `data` is the inflated content; none for the state's own bytes. */
  block?: CompressedBlock
}

/** A state with its blocks inflated, prepared once for all searches. */
export interface SearchableState {
  data: Buffer
  regions: Region[]
}

export interface Move {
  /** The author's folder. */
  base: string
  token: string
}

export interface Relocation {
  data: Buffer
  /** By base: the folder below the share drive that replaces it. */
  faces: Map<string, string>
  count: Map<string, { direct: number; compressed: number }>
  /** How many blocks were compressed again. */
  blocks: number
}

export async function searchableState(data: Buffer): Promise<SearchableState> {
  const regions: Region[] = [{ data, lowered: await loweredCopy(data) }]
  for (const block of await compressedBlocks(data))
    regions.push({ data: block.data, lowered: await loweredCopy(block.data), block })
  return { data, regions }
}

/** The drive letter on which the state looks for a folder. */
export async function letterIn(
  { regions }: SearchableState,
  letters: readonly string[],
  parts: readonly string[],
): Promise<string | undefined> {
  for (const letter of letters) {
    for (const { data, lowered } of regions) {
      const path = { root: `${letter}:`, parts: [...parts] }
      if ((await findPath(data, path, 'prefix', lowered)).length > 0) return letter
    }
  }
  return undefined
}

/** Names a shared folder alike on every computer and in every run. */
export function shareToken(...parts: string[]): string {
  const hash = createHash('sha256').update(parts.join('\n')).digest()
  const bits = Array.from(hash, (byte) => byte.toString(2).padStart(8, '0')).join('')
  return `kt${Array.from(bits.matchAll(/.{5}/g), ([group]) => BASE32[parseInt(group, 2)]).join('')}`
}

export async function relocate(
  state: SearchableState,
  moves: readonly Move[],
  letter: string,
): Promise<Relocation | { why: string }> {
  const made: Relocation = {
    data: Buffer.from(state.data),
    faces: new Map(),
    count: new Map(),
    blocks: 0,
  }
  const editedBlocks = new Map<CompressedBlock, Buffer>()
  const copyOf = ({ block }: Region): Buffer => {
    if (!block) return made.data
    const copy = editedBlocks.get(block) ?? Buffer.from(block.data)
    editedBlocks.set(block, copy)
    return copy
  }

  for (const { base, token } of moves) {
    const path = splitPath(base)
    if (!path?.parts.length) return { why: `${base} isn't a folder Vantoro can point elsewhere` }
    const count = { direct: 0, compressed: 0 }
    for (const region of state.regions) {
      for (const hit of await findPath(region.data, path, 'prefix', region.lowered)) {
        const segments = faceFor(path, token, hit.form, hit.enc, letter)
        if (!segments) {
          return {
            why: `its folder's path (${base}) is too short to be pointed at Vantoro's drive with a path of the same length`,
          }
        }
        const face = segments.join('\\')
        if ((made.faces.get(base) ?? face) !== face) {
          return {
            why: `the state names ${base} in ways that would need paths of different lengths (letters beyond ASCII in UTF-8 and UTF-16, or a network folder in two forms)`,
          }
        }
        const bytes = Buffer.from(spellPath(`${letter}:`, segments, hit.form), hit.enc)
        if (bytes.length !== hit.end - hit.start)
          return { why: `a path of the same length couldn't be made for ${base}` }
        made.faces.set(base, face)
        bytes.copy(copyOf(region), hit.start)
        count[region.block ? 'compressed' : 'direct']++
      }
    }
    if (!made.faces.has(base)) return { why: `the state doesn't name ${base}` }
    made.count.set(base, count)
  }

  for (const [{ kind, start, length }, data] of editedBlocks) {
    const bytes = await refit(kind, data, length)
    if (!bytes) {
      return {
        why: `a compressed part of the state (${kind}, ${length} bytes at ${start}) can't be made as short as it was`,
      }
    }
    bytes.copy(made.data, start)
  }
  return { ...made, blocks: editedBlocks.size }
}

/** The deepest folder that holds all the files; null when that is no more than a drive. */
function commonFolder(files: readonly string[]): string | null {
  const same = (a: string, b: string | undefined): boolean => a.toLowerCase() === b?.toLowerCase()
  const [first, ...others] = files.map((file) => splitPath(win32.dirname(file)))
  if (!first) return null
  let { parts } = first
  for (const other of others) {
    if (!other || !same(first.root, other.root)) return null
    const differs = parts.findIndex((part, at) => !same(part, other.parts[at]))
    if (differs >= 0) parts = parts.slice(0, differs)
  }
  return parts.length > 0 ? spellPath(first.root, parts) : null
}

/**
 * The folder whose path is replaced for one library's files: the highest that the state names as a
 * whole path, since the plug-in may look for its files relative to it; else their deepest common
 * folder. It holds none of `others`, the files that stay where they are.
 */
export async function chooseBase(
  state: SearchableState,
  files: readonly string[],
  others: readonly string[],
): Promise<{ base: string } | { why: string }> {
  const deepest = commonFolder(files)
  const split = splitPath(deepest ?? '')
  if (!split) return { why: "its files aren't in one folder of one drive" }
  let base: string | undefined
  for (let depth = split.parts.length; depth >= 1; depth--) {
    const path = { root: split.root, parts: split.parts.slice(0, depth) }
    const folder = spellPath(path.root, path.parts)
    if (others.some((other) => withinWin(other, folder))) break
    if (await isNamed(state, path, folder === deepest ? 'prefix' : 'whole')) base = folder
  }
  if (base !== undefined) return { base }
  return {
    why: `the state doesn't name the folder its files are in (${deepest}) in a way Vantoro can point elsewhere`,
  }
}

async function isNamed(
  { regions }: SearchableState,
  path: SplitPath,
  mode: 'whole' | 'prefix',
): Promise<boolean> {
  for (const { data, lowered } of regions) {
    if ((await findPath(data, path, mode, lowered)).length > 0) return true
  }
  return false
}
