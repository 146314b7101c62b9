// A plug-in's scratch files have random names, yet the same shape from run to run.
import { lowerSlashPath } from '../../render/index.ts'
import { isWinPath, resolvedPath } from './path-forms.ts'
import type { SandboxPlaces } from './places.ts'

/** Both in `lowerSlashPath` form. */
export interface TempFolder {
  spelling: string
  folder: string
}

const RANDOM_RUN = /[0-9a-f]{5,}/g
const SHORTEST_STEM = 3

/** Shapes hide files from a check, so a variable that names the person's own folders doesn't count. */
function isScratchPlace(path: string, { paths, personal, bases, own }: SandboxPlaces): boolean {
  const low = paths.low(path)
  return (
    paths.isWhole(low) &&
    !paths.isDrive(low) &&
    ![...personal, own].some((inner) => paths.within(inner, low)) &&
    !personal.some((outer) => !bases.includes(outer) && paths.within(low, outer))
  )
}

/** Longest spelling first. */
export function tempFolders(
  spellings: readonly (string | undefined)[],
  places: SandboxPlaces,
): TempFolder[] {
  const folders = new Map<string, string>()
  for (const spelling of spellings) {
    if (!spelling || !(isWinPath(spelling) || spelling.startsWith('/'))) continue
    const real = resolvedPath(spelling)
    if (!isScratchPlace(spelling, places) || !isScratchPlace(real, places)) continue
    for (const form of [spelling, real]) folders.set(lowerSlashPath(form), lowerSlashPath(real))
  }
  return Array.from(folders, ([spelling, folder]) => ({ spelling, folder })).sort(
    (a, b) => b.spelling.length - a.spelling.length,
  )
}

/** Of a path in `lowerSlashPath` form. */
export function tempShape(path: string, temps: readonly TempFolder[]): string | null {
  const temp = temps.find(({ spelling }) => path.startsWith(`${spelling}/`))
  if (!temp) return null
  const name = path.slice(temp.spelling.length + 1)
  const shape = name.replace(RANDOM_RUN, '#')
  if (name.includes('/') || shape === name) return null
  const dot = shape.indexOf('.', 1)
  const stem = (dot < 0 ? shape : shape.slice(0, dot)).replace(/[^\p{L}\p{N}]/gu, '')
  return stem.length < SHORTEST_STEM ? null : `shape ${temp.folder}/${shape}`
}
