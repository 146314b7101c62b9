// What a return needs lies beside the Set, too, in its project: somebody may go on with the same files on another
// computer, or take them out of an archive.
import { lstat, readFile, readdir, rm, stat, utimes } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { replaceFile } from '../../live/index.ts'
import type { Computer } from '../../live/index.ts'
import { PROJECT_INFO } from '../../setup/index.ts'
import type { ResumePoint } from './resume-point.ts'

/** The songs of one project, and the sessions that they have had. */
const ROOMS_KEPT = 3

const statOf = (path: string) => stat(path).catch(() => undefined)
const stateBeside = (set: string): string => join(dirname(set), PROJECT_INFO, 'Vantoro')

/** Where such a copy of the state folder is. */
export const folderBeside = (set: string, state: string): string =>
  join(stateBeside(set), basename(state))

/**
 * False for a Set outside of a project. One that somebody sent may have links there, to any folder, or to a file without
 * an end.
 */
export async function hasPlace(set: string, state: string): Promise<boolean> {
  const own = folderBeside(set, state)
  const files = await readdir(own).catch(() => [])
  const places = [dirname(dirname(own)), dirname(own), own, ...files.map((name) => join(own, name))]
  const found = await Promise.all(places.map((path) => lstat(path).catch(() => undefined)))
  return found[0] !== undefined && !found.some((place) => place?.isSymbolicLink())
}

/**
 * The project in this folder with the newest copy of that file of the state folder, though its Set was never opened
 * here: a sync program may have brought it, and a backup of it.
 */
export async function projectWith(
  state: string,
  file: string,
  projects: string,
): Promise<string | undefined> {
  const names = await readdir(projects).catch(() => [])
  const dated = await Promise.all(
    names.map(async (name) => {
      const project = join(projects, name)
      const copy = await statOf(join(folderBeside(join(project, name), state), file))
      return { project, at: copy?.mtimeMs ?? 0 }
    }),
  )
  const [newest] = dated.filter(({ at }) => at > 0).sort((a, b) => b.at - a.at)
  return newest?.project
}

/** Copies these files of the state folder. */
export async function layBeside(
  set: string,
  state: string,
  names: readonly string[],
  computer: Computer,
): Promise<void> {
  if (!(await hasPlace(set, state))) return
  const all = stateBeside(set)
  const own = folderBeside(set, state)
  for (const name of names) {
    const [from, to] = [join(state, name), join(own, name)]
    const [now, before] = [await statOf(from), await statOf(to)]
    if (!now) await rm(to, { force: true })
    else if (now.mtimeMs !== before?.mtimeMs) {
      await replaceFile(to, await readFile(from), undefined, computer)
      await utimes(to, now.atime, now.mtime)
    }
  }
  const others = (await readdir(all)).map((name) => join(all, name)).filter((path) => path !== own)
  const dated = await Promise.all(
    others.map(async (path) => ({ path, at: (await statOf(path))?.mtimeMs ?? 0 })),
  )
  const stale = dated.sort((a, b) => b.at - a.at).slice(ROOMS_KEPT - 1)
  for (const { path } of stale) await rm(path, { recursive: true, force: true })
}

export async function removeBeside(set: string, state: string): Promise<void> {
  if (await hasPlace(set, state))
    await rm(folderBeside(set, state), { recursive: true, force: true })
}

/** The project lies somewhere else on this computer. */
export function asBeside(point: ResumePoint, set: string): ResumePoint {
  const path = point.file?.path ?? point.set
  if (!path) return point
  const end = Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\'))
  const inJson = (text: string): string => JSON.stringify(text).slice(1, -1)
  const own = inJson(dirname(set))
  // Given as a text, a "$$" in the folder's name would become "$".
  const text = JSON.stringify(point).replaceAll(inJson(path.slice(0, end)), () => own)
  const moved = JSON.parse(text) as ResumePoint
  const here = join(dirname(set), path.slice(end + 1))
  return { ...moved, set: here, ...(moved.file && { file: { ...moved.file, path: here } }) }
}
