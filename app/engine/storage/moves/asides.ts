// Folders that a change of place set aside beside the home path, and how their files get back into the
// storage folder.
import { mkdir, rename } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { messageOf } from '@vantoro/core'
import { samePath } from '../../live/index.ts'
import { listFolder } from '../../setup/index.ts'
import { isLink, linkTarget, present, reachable } from '../disk/index.ts'
import { sha256File } from '../files/index.ts'
import { CONTENT_FILE, ShareMap, readShareFiles, removeOwnFiles } from '../layout/index.ts'
import { copyAtomically, filesToCarry } from './copy-tree.ts'
import type { Journal } from './journal.ts'
import { MERGED_INDEXES, mergeIndex } from './merge-indexes.ts'
import type { PlaceContext } from './place-context.ts'

// What follows the home path's name.
const ASIDE_NAME = /^\.(?:old-\d+|merge-\d+-[0-5hbr]|given-up-\d+(?:-\d+)?|returning)$/
const MERGE_NAME = /^\.merge-\d+-[0-5hbr]$/
/** Copies that were never checked against their hashes. */
const COPY_NAME = /^\.(?:returning|merge-\d+-r)$/
/** Which is put back when nothing stands at the home path: the first, then any other. */
const RANKS = [/^\.old-/, /^\.given-up-/, /^\.returning$/, /./]

const suffixOf = ({ cache }: PlaceContext, path: string): string =>
  basename(path).startsWith(basename(cache)) ? basename(path).slice(basename(cache).length) : ''

async function foldersNamed(ctx: PlaceContext, shape: RegExp): Promise<string[]> {
  const parent = dirname(ctx.cache)
  const names = (await listFolder(parent)).filter((name) => shape.test(suffixOf(ctx, name)))
  return names.map((name) => join(parent, name))
}

/** What other code made at the home path while it was being switched. */
export const mergeLeftovers = (ctx: PlaceContext): Promise<string[]> =>
  foldersNamed(ctx, MERGE_NAME)

/** `by` is the number of a try, or a letter for the step. */
export const setAsideToMerge = (ctx: PlaceContext, path: string, by: number | 'h' | 'b' | 'r') =>
  rename(path, `${ctx.cache}.merge-${ctx.clock.now()}-${by}`)

const isCut = async (rel: string, path: string): Promise<boolean> =>
  CONTENT_FILE.test(rel) &&
  !/\.(?:asd|part)$/.test(rel) &&
  (await sha256File(path)) !== basename(path).slice(0, 64)

/** Moves over what the storage folder lacks, then removes the own files that are left. */
export async function mergeInto(ctx: PlaceContext, from: string): Promise<number> {
  const { cache, log, platform } = ctx
  if (await storeIsGone(ctx)) throw new Error("the store can't be reached")
  // It could lead to the storage folder itself, whose files would all count as merged.
  if (await isLink(from)) throw new Error('it is a link')
  const shares = await readShareFiles(from, await readShareFiles(cache, new ShareMap(platform)))
  const isCopy = COPY_NAME.test(suffixOf(ctx, from))
  let [moved, cut, waiting] = [0, 0, 0]
  for (const file of await filesToCarry(from)) {
    const to = join(cache, file.rel)
    const rule = MERGED_INDEXES.get(file.rel)
    if (rule && ctx.indexesWait()) waiting++
    else if ((rule && (await mergeIndex(ctx, file.path, to, rule))) || (await present(to))) continue
    else if (isCopy && (await isCut(file.rel, file.path))) cut++
    else {
      await mkdir(dirname(to), { recursive: true })
      await rename(file.path, to).catch(() => copyAtomically(file, to))
      moved++
    }
  }
  if (waiting > 0) {
    throw new Error(
      `${moved} files merged; its indexes wait until no session runs, so that the session's own don't write over them`,
    )
  }
  if (cut > 0) {
    log.warn(
      "files of a copy of Vantoro's files that was never checked aren't what their names say: not merged, removed",
      { name: basename(from), files: cut },
    )
  }
  const { gone, left } = await removeOwnFiles(from, platform, { shares })
  const fields = { files: left.files }
  if (!gone)
    log.info("what was put aside of Vantoro's folder holds files that aren't its own: left", fields)
  return moved
}

async function storeIsGone(ctx: PlaceContext): Promise<boolean> {
  const target = await linkTarget(ctx.cache, ctx.platform)
  return (target !== null && ctx.gone(target)) || !(await reachable(ctx.cache))
}

/** Never fails: what can't be merged now is left to the sweep. */
export async function mergeAside(ctx: PlaceContext): Promise<void> {
  const { log } = ctx
  for (const leftover of await mergeLeftovers(ctx)) {
    await mergeInto(ctx, leftover).then(
      (moved) => log.info("merged what was made in Vantoro's folder meanwhile into it", { moved }),
      (error: unknown) =>
        log.info("what was made in Vantoro's folder meanwhile waits to be merged", {
          error: messageOf(error),
        }),
    )
  }
}

export interface SweepOptions {
  journal: Journal | null
  /** The places that the settings keep or offer for removal. */
  remembered: string[]
}

export interface Sweep {
  merged: string[]
  left: string[]
  retry: boolean
}

async function sweepCandidates(
  ctx: PlaceContext,
  { journal, remembered }: SweepOptions,
): Promise<string[]> {
  const named = [journal?.aside, journal?.givenUp, journal?.home && journal.to, ...remembered]
  return (await foldersNamed(ctx, ASIDE_NAME)).filter(
    (path) => !named.some((other) => other && samePath(other, path, ctx.platform)),
  )
}

/** Takes up every set-aside folder that nothing else is responsible for. */
export async function sweepAsides(ctx: PlaceContext, options: SweepOptions): Promise<Sweep> {
  const { cache, log } = ctx
  const sweep: Sweep = { merged: [], left: [], retry: false }
  const candidates = await sweepCandidates(ctx, options)
  if (candidates.length === 0) return sweep
  const restored = (await present(cache)) ? undefined : await restoreHome(ctx, candidates)
  if (restored) sweep.merged.push(restored)
  const target = await linkTarget(cache, ctx.platform)
  const answers = target === null || (await ctx.look(target))
  for (const candidate of candidates) {
    if (candidate === restored) continue
    const name = basename(candidate)
    const isFolder = !(await isLink(candidate))
    if (isFolder && !answers) sweep.retry = true
    else if (isFolder) {
      try {
        const moved = await mergeInto(ctx, candidate)
        sweep.merged.push(candidate)
        log.info("what was set aside of Vantoro's folder was merged into it", { name, moved })
      } catch (error) {
        sweep.retry = true
        const fields = { name, error: messageOf(error) }
        log.info("what is set aside of Vantoro's folder waits to be merged into it", fields)
      }
    }
    if (await present(candidate)) sweep.left.push(candidate)
  }
  return sweep
}

/** Nothing stands at the home path. Returns the folder that was put there. */
async function restoreHome(ctx: PlaceContext, candidates: string[]): Promise<string | undefined> {
  const rank = (path: string): number => RANKS.findIndex((shape) => shape.test(suffixOf(ctx, path)))
  const areCopies: boolean[] = []
  for (const candidate of candidates.toSorted((a, b) => rank(a) - rank(b))) {
    const isCopy = COPY_NAME.test(suffixOf(ctx, candidate))
    const linked = await isLink(candidate)
    if (!linked) areCopies.push(isCopy)
    if (isCopy || (linked && rank(candidate) > 0)) continue
    try {
      await rename(candidate, ctx.cache)
    } catch {
      continue
    }
    const name = basename(candidate)
    ctx.log.info("what was set aside of Vantoro's folder was put back in its place", { name })
    return candidate
  }
  // Unchecked copies get in only through a merge, which proves each file.
  if (areCopies.length > 0 && areCopies.every(Boolean)) await mkdir(ctx.cache, { recursive: true })
  return undefined
}

/** Whether a sweep would still bring files of sessions. */
export async function filesToSweep(ctx: PlaceContext, options: SweepOptions): Promise<boolean> {
  for (const candidate of await sweepCandidates(ctx, options)) {
    if (await isLink(candidate)) continue
    for (const folder of (await listFolder(candidate)).filter((name) => name.length === 2)) {
      const names = await listFolder(join(candidate, folder))
      if (names.some((name) => CONTENT_FILE.test(`${folder}/${name}`))) return true
    }
  }
  return false
}
