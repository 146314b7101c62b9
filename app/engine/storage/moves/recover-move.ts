// Finishes or undoes a change of place that was cut short. Every step goes by what it finds on disk, so
// a recovery may itself be cut short anywhere and run again.
import { mkdir, rename, rmdir } from 'node:fs/promises'
import { basename, resolve } from 'node:path'
import { messageOf } from '@vantoro/core'
import type { FormerPlace } from '../../live/index.ts'
import {
  isEmptyDir,
  isLink,
  isPlainDir,
  linkTarget,
  overlaps,
  present,
  unlinkDir,
} from '../disk/index.ts'
import { removeOwn } from '../layout/index.ts'
import { readMarker } from '../place/index.ts'
import { mergeAside, setAsideToMerge } from './asides.ts'
import { cleanAside, removeCopy } from './clean-up.ts'
import { finishChoice } from './finish-choice.ts'
import { deleteJournal, placeEntry, readJournal } from './journal.ts'
import type { Journal, RecoveryRecord } from './journal.ts'
import { canReach, driveName, isInUse, isOutside } from './place-context.ts'
import type { PlaceContext } from './place-context.ts'
import { swapToFolder, swapToLink } from './switch-home.ts'

/** Null without a journal. After a failure the journal stays. */
export async function recoverMove(
  context: PlaceContext,
  onDone?: (record: RecoveryRecord) => Promise<void>,
): Promise<RecoveryRecord['outcome'] | null> {
  const { log } = context
  const journal = await readJournal(context.journal)
  if (!journal) return null
  const { kind, phase, to } = journal
  const ctx = { ...context, hooks: {}, gone: await lookFirst(context, journal) }
  const outcome = kind !== 'choose' && phase === 'copying' ? 'undone' : 'finished'
  const what = "a move of Vantoro's files that was cut short"
  try {
    let left: FormerPlace | null = null
    if (kind === 'choose') await finishChoice(ctx, journal)
    else left = await (outcome === 'undone' ? undoMove : finishMove)(ctx, journal)
    const leftovers = left ? [left] : []
    await onDone?.({ outcome, journal, leftovers })
    await deleteJournal(ctx)
    log.info(`${what} was ${outcome}`, { kind, phase, left: leftovers.length })
    return outcome
  } catch (error) {
    log.warn(`${what} couldn't be sorted out yet`, { error: messageOf(error), name: basename(to) })
    throw error
  }
}

/** Folders that don't answer count as absent for the whole recovery, which so never waits for them. */
async function lookFirst(ctx: PlaceContext, journal: Journal): Promise<PlaceContext['gone']> {
  const { cache, platform } = ctx
  const { from, to, aside, givenUp } = journal
  const targets = [await linkTarget(cache, platform), aside && (await linkTarget(aside, platform))]
  const named = [cache, from, to, aside, givenUp, ...targets]
  const paths = [...new Set(named.flatMap((path) => (path ? resolve(path) : [])))]
  const answers = await Promise.all(paths.map(ctx.look))
  const silent = paths.filter((_, index) => !answers[index])
  if (silent.length > 0) {
    ctx.log.warn(
      "a move cut short names a folder that doesn't answer: it is left as on a drive that isn't there",
      { drives: [...new Set(silent.map((path) => driveName(ctx, path)))] },
    )
  }
  return (path) => silent.some((other) => overlaps(path, other, platform))
}

const carries = async (ctx: PlaceContext, { to, id }: Journal): Promise<boolean> =>
  (await canReach(ctx, to)) && (await readMarker(to, ctx.platform)) === id

/** Returns the copy when it is left to be offered for removal. */
async function undoMove(ctx: PlaceContext, journal: Journal): Promise<FormerPlace | null> {
  const { from, to, aside, made, id } = journal
  if (aside && (await present(aside))) await swapToFolder(ctx, aside, 'b')
  else if (isOutside(ctx, from)) await swapToLink(ctx, from)

  if (await isInUse(ctx, to)) return null
  if (!isOutside(ctx, to)) {
    await removeOwn(to, ctx.platform, ctx.log)
    return null
  }
  const entry = placeEntry(to, id)
  if (!(await canReach(ctx, to))) return made || id ? entry : null
  if (await carries(ctx, journal)) return (await removeCopy(ctx, journal)) ? null : entry
  if (!made) return null
  if (!(await isEmptyDir(to))) return entry
  await rmdir(to)
  return null
}

/** Returns the old place when it is left to be offered for removal. */
async function finishMove(ctx: PlaceContext, journal: Journal): Promise<FormerPlace | null> {
  const { to, home } = journal
  if (home) await bringHome(ctx, to)
  else await swapToLink(ctx, to)
  const confirmed = home
    ? (await isPlainDir(ctx.cache)) && !(await present(to))
    : (await isInUse(ctx, to)) && (await carries(ctx, journal))
  return cleanAside(ctx, journal, confirmed)
}

async function bringHome(ctx: PlaceContext, copy: string): Promise<void> {
  const { cache } = ctx
  if (await isLink(cache)) await unlinkDir(cache)
  if (await present(copy))
    await ((await present(cache)) ? setAsideToMerge(ctx, copy, 'r') : rename(copy, cache))
  await mkdir(cache, { recursive: true })
  await mergeAside(ctx)
}
