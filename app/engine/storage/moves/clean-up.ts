// Clears away what a move no longer needs: the old folder once it has switched, or else its copy.
import { rmdir, unlink } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { messageOf } from '@vantoro/core'
import { samePath } from '../../live/index.ts'
import type { FormerPlace } from '../../live/index.ts'
import { ignore, isLink, lstatIfThere, present, unlinkDir } from '../disk/index.ts'
import { sha256File } from '../files/index.ts'
import { isOwnFile, removeOwn, removeOwnFiles } from '../layout/index.ts'
import { driveOf, readMarker } from '../place/index.ts'
import { mergeInto } from './asides.ts'
import { copyAtomically, filesToCarry } from './copy-tree.ts'
import { placeEntry } from './journal.ts'
import type { Journal } from './journal.ts'
import { canReach, driveName, isOutside } from './place-context.ts'
import type { PlaceContext } from './place-context.ts'

/**
 * After the switch; `confirmed` says that the new place is known to be in use. Returns the old place
 * when it is left to be offered for removal.
 */
export async function cleanAside(
  ctx: PlaceContext,
  { aside, from, fromId, to }: Journal,
  confirmed: boolean,
): Promise<FormerPlace | null> {
  if (aside && (await present(aside))) {
    if (await isLink(aside)) await unlinkDir(aside)
    else await mergeOldHome(ctx, aside, confirmed)
  }
  if ([to, ctx.cache].some((path) => samePath(from, path, ctx.platform))) return null
  const isKnown =
    !isOutside(ctx, from) ||
    ((await canReach(ctx, from)) && (await readMarker(from, ctx.platform)) === fromId)
  if (confirmed && isKnown && (await clearOldPlace(ctx, from))) return null
  const mayBeThere =
    ctx.gone(from) ||
    (await present(from)) ||
    !(await canReach(ctx, driveOf(from, ctx.platform).root))
  if (!mayBeThere) return null
  const drive = driveName(ctx, from)
  ctx.log.info("the old copy of Vantoro's files was left where it is, to offer it later", { drive })
  return placeEntry(from, fromId)
}

/** Merged, not deleted: files may have been saved there after the copy was compared. */
async function mergeOldHome(ctx: PlaceContext, aside: string, confirmed: boolean): Promise<void> {
  try {
    if (confirmed) await removeCopiedStrangers(ctx, aside)
    const moved = await mergeInto(ctx, aside)
    ctx.log.info("the old folder of Vantoro's files was merged into its new place", { moved })
  } catch (error) {
    const fields = { error: messageOf(error) }
    ctx.log.info("the old folder of Vantoro's files waits to be merged into its new place", fields)
  }
}

/**
 * The home folder moves whole, with whatever the person put into it. A merge leaves such files where
 * they are, so those whose copy has arrived unchanged are taken out first.
 */
async function removeCopiedStrangers({ cache }: PlaceContext, aside: string): Promise<void> {
  for (const { path, rel, size } of await filesToCarry(aside)) {
    if (isOwnFile(rel)) continue
    const copy = join(cache, rel)
    if ((await lstatIfThere(copy))?.size !== size) continue
    if ((await sha256File(path)) !== (await sha256File(copy))) continue
    await unlink(path)
    for (let folder = dirname(path); folder !== aside; folder = dirname(folder))
      await rmdir(folder).catch(ignore)
  }
}

/** The folder is the person's, so only own files go, and only once the new place has each of them. */
async function clearOldPlace(ctx: PlaceContext, from: string): Promise<boolean> {
  try {
    for (const file of await filesToCarry(from)) {
      const copy = join(ctx.cache, file.rel)
      if (!(await present(copy))) await copyAtomically(file, copy)
    }
  } catch (error) {
    const fields = { error: messageOf(error) }
    ctx.log.warn("the old copy of Vantoro's files couldn't be removed yet", fields)
    return false
  }
  return removeOwn(from, ctx.platform, ctx.log)
}

/** Undoes a copy. The folder itself goes only if the move made it. False when own files may be left. */
export async function removeCopy(ctx: PlaceContext, { to, made }: Journal): Promise<boolean> {
  try {
    await removeOwnFiles(to, ctx.platform, { keep: !made })
    return true
  } catch (error) {
    const fields = { error: messageOf(error) }
    ctx.log.warn("a half copy of Vantoro's files couldn't all be removed", fields)
    return false
  }
}
