// Which folders and files may be opened to another peer's plug-in state, and which the person may allow.
import { hasControlCharacter, isWinPath, resolvedPath } from './path-forms.ts'
import type { SandboxPlaces } from './places.ts'

const MAX_ALLOWED = 64

export type FolderKind =
  | { kind: 'never'; why: string }
  | { kind: 'personal' | 'plain'; why?: never }

/** The folder is in `low` form. */
type Test = (folder: string, places: SandboxPlaces) => boolean

const inAny = (folder: string, folders: readonly string[], { paths }: SandboxPlaces): boolean =>
  folders.some((outer) => paths.within(folder, outer))

const inWindows: Test = (folder, places) => {
  const windows = places.containers.values().find((container) => container.endsWith('\\windows'))
  return windows !== undefined && places.paths.within(folder, windows)
}

/** The first that holds gives the reason. */
const NEVER: [why: string, holds: Test][] = [
  ["it isn't a whole path", (folder, { paths }) => !paths.isWhole(folder)],
  ['it is a whole drive', (folder, { paths }) => paths.isDrive(folder)],
  ['it is a whole profile', (folder, { bases }) => bases.includes(folder)],
  ["it is Vantoro's own folder", (folder, { paths, own }) => paths.within(folder, own)],
  ["it is Windows' own folder", inWindows],
  ["it is the system's own folder", (folder, places) => inAny(folder, places.system, places)],
  [
    "it holds other programs' or other people's things",
    (folder, { containers }) => containers.has(folder),
  ],
  [
    'it holds your own folders',
    (folder, { paths, personal }) =>
      personal.some((own) => own !== folder && paths.within(own, folder)),
  ],
  ["it holds Vantoro's own folder", (folder, { paths, own }) => paths.within(own, folder)],
]

export function sandboxFolderKind(folder: string, places: SandboxPlaces): FolderKind {
  const low = hasControlCharacter(folder) ? '' : places.paths.low(folder)
  const never = NEVER.find(([, holds]) => holds(low, places))
  if (never) return { kind: 'never', why: never[0] }
  return { kind: inAny(low, places.personal, places) ? 'personal' : 'plain' }
}

/**
 * Of a folder that a foreign state asked for, or that is about to be opened. "/Volumes/Macintosh HD" leads
 * to "/", and "C:\Documents and Settings" to the profiles: the stricter of both spellings counts.
 */
export function openedFolderKind(folder: string, places: SandboxPlaces): FolderKind {
  const spelled = sandboxFolderKind(folder, places)
  if (spelled.kind === 'never') return spelled
  const real = sandboxFolderKind(resolvedPath(folder), places)
  return real.kind === 'plain' ? spelled : real
}

export function inProgramsPlace(folder: string, places: SandboxPlaces): boolean {
  const low = places.paths.low(folder)
  return (
    isWinPath(folder) && !inAny(low, places.bases, places) && inAny(low, places.programs, places)
  )
}

/** A library inside Documents may be opened, Documents itself may not. */
export const vendorRootOk = (root: string, places: SandboxPlaces): boolean =>
  sandboxFolderKind(root, places).kind !== 'never' &&
  !places.personal.includes(places.paths.low(root))

export function fileAllowed(path: string, { paths, own, ownCache }: SandboxPlaces): boolean {
  const low = paths.low(path)
  return !hasControlCharacter(path) && (!paths.within(low, own) || paths.within(low, ownCache))
}

/** Whether a folder that a plug-in was seen to use may be opened whole. */
export function rootAllowed(root: string, places: SandboxPlaces): boolean {
  const { paths, system, containers, personal, own } = places
  const low = paths.low(root)
  return (
    fileAllowed(root, places) &&
    // "D:" is no drive by its form, but may lead to all of it.
    paths.isWhole(low) &&
    !paths.isDrive(low) &&
    !inAny(low, system, places) &&
    !containers.has(low) &&
    ![...personal, own].some((inner) => paths.within(inner, low))
  )
}

export function cleanAllowed(list: readonly unknown[], places: SandboxPlaces): string[] {
  const { paths } = places
  const kept = new Map<string, string>()
  for (const entry of list.slice(0, MAX_ALLOWED)) {
    const folder = typeof entry === 'string' ? entry.trim() : ''
    if (sandboxFolderKind(folder, places).kind === 'never' || kept.has(paths.low(folder))) continue
    kept.set(paths.low(folder), paths.canon(folder))
  }
  return [...kept.values()]
}

/** A full list makes room by dropping the folder that was allowed first. */
export function withAllowed(
  list: readonly unknown[],
  folder: string,
  places: SandboxPlaces,
): FolderKind & { list: string[]; had: boolean } {
  const { paths } = places
  const trimmed = folder.trim()
  const kind = openedFolderKind(trimmed, places)
  const cleaned = cleanAllowed(list, places)
  if (kind.kind === 'never') return { ...kind, list: cleaned, had: false }
  const had = cleaned.some((allowed) => paths.low(allowed) === paths.low(trimmed))
  return {
    ...kind,
    list: had ? cleaned : [...cleaned, paths.canon(trimmed)].slice(-MAX_ALLOWED),
    had,
  }
}
