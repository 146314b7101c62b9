// Moves the storage folder: copy, compare, switch the home path, clear the old place. Until the switch
// the old folder is untouched.
import { mkdir, rename } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { errorCode, messageOf } from '@vantoro/core'
import { samePath } from '../../live/index.ts'
import type { FormerPlace } from '../../live/index.ts'
import { cacheLocation, ignore, isInside, reachable, totalSize } from '../disk/index.ts'
import type { WalkedFile } from '../disk/index.ts'
import {
  filesMark,
  missingRefusal,
  newMarkerId,
  readMarker,
  readPlace,
  writeMarker,
} from '../place/index.ts'
import { fits, sizeText, statfsProbe } from '../space/index.ts'
import type { SpaceProbe } from '../space/index.ts'
import { cleanAside, removeCopy } from './clean-up.ts'
import { copyTree, filesToCarry, notCopied } from './copy-tree.ts'
import { deleteJournal, placeEntry, readJournalFile, writeJournal } from './journal.ts'
import type { Journal, PlaceApply } from './journal.ts'
import { assertCanLinkNear } from './link-test.ts'
import { MoveError, OUTSIDE_OWN_FOLDER, SUBFOLDER, driveName, isOutside } from './place-context.ts'
import type { PlaceContext } from './place-context.ts'
import { swapToFolder, swapToLink } from './switch-home.ts'
import {
  assertEmpty,
  assertOutside,
  holdsThings,
  makeTarget,
  unmakeTarget,
} from './target-folder.ts'

/**
 * Carries a move through the journal's phases: `copying` while files are copied and compared,
 * `switching` while the home path is renamed and replaced, `cleaning` once the new place is in
 * use. Each phase is written to disk before its work starts, so a recovery can tell from the file
 * whether to undo or finish. `copy` and `switchHome` undo their own failures and throw a
 * `MoveError`, so the later steps in `moveCache` run only after success.
 */
const HELD_OPEN: ReadonlySet<unknown> = new Set(['EBUSY', 'EPERM', 'EACCES'])

export interface MoveOptions {
  /** The home path itself brings the files home. */
  target: string
  /**
   * Falls back to `statfsProbe` in `prepareTarget`.
   */
  probe?: SpaceProbe
  progress?: (copied: number, total: number) => void
  /** Awaited before the journal goes, so the settings always learn the new place. */
  onDone?: (apply: PlaceApply) => Promise<void>
  /** A copy that a failed move couldn't clear away. */
  onLeftover?: (entry: FormerPlace) => Promise<void>
}

export interface MoveResult {
  to: string
  bytes: number
  /** False when the files were there already. */
  moved: boolean
}

export async function moveCache(ctx: PlaceContext, options: MoveOptions): Promise<MoveResult> {
  const { cache, platform } = ctx
  const standing = await readJournalFile(ctx.journal)
  // A damaged journal doesn't block a move, but one that can't be read does, since it may describe
  // a change still under way.
  if (standing !== 'none' && standing !== 'damaged')
    throw new MoveError("A move of Vantoro's files is still being finished. Try again in a minute.")
  const { missing, linked } = await readPlace(cache, true, ctx)
  if (missing)
    throw new MoveError(`${missingRefusal(missing)} Moving copies Vantoro's files from there.`)

  const home = samePath(options.target, cache, platform)
  // The home path is a plain folder already, so there is nothing to bring back.
  if (home && !linked) return { to: cache, bytes: 0, moved: false }
  const from = await cacheLocation(cache, platform)
  // A move home is first copied to a folder beside the home path, which is itself still the link
  // to the old place.
  const to = home ? `${cache}.returning` : await checkedTarget(ctx, resolve(options.target), from)
  if (!linked) await mkdir(cache, { recursive: true })
  const files = await filesToCarry(from).catch((error: unknown) => {
    throw copyError(error)
  })
  const bytes = totalSize(files)
  const made = await prepareTarget(ctx, to, bytes, options.probe)

  // The copy that becomes the home folder gets no marker, and the settings take null for both
  // location and id.
  const id = home ? undefined : newMarkerId()
  const apply = { location: home ? null : to, id: id ?? null }
  // Written before the first file is copied, so that a crash during the copy leaves a record of
  // the folder to clear.
  let journal = await writeJournal(ctx, {
    v: 1,
    kind: 'move',
    phase: 'copying',
    cache,
    from,
    to,
    made,
    home: home || undefined,
    id,
    fromId: isOutside(ctx, from) ? await markOldPlace(ctx, from) : undefined,
    apply,
    at: ctx.clock.now(),
  })
  await copy(ctx, journal, files, options)

  const aside = `${cache}.old-${ctx.clock.now()}`
  // The aside's name goes into the journal before the rename in `switchHome`; otherwise a crash
  // right after it would leave a folder that no record names.
  journal = await writeJournal(ctx, { ...journal, phase: 'switching', aside })
  await switchHome(ctx, journal, aside, options)

  journal = await writeJournal(ctx, { ...journal, phase: 'cleaning' })
  const result = { to: home ? cache : to, bytes }
  ctx.log.info("Vantoro's files were moved", { from, ...result })
  // Clearing comes first because it tells whether an old place is left to offer, which `onDone`
  // then passes on together with the new location.
  const abandon = await cleanAside(ctx, journal, true)
  await options.onDone?.({ ...apply, ...(abandon && { abandon }) })
  await deleteJournal(ctx)
  return { ...result, moved: true }
}

async function checkedTarget(ctx: PlaceContext, chosen: string, from: string): Promise<string> {
  if (isInside(from, chosen, ctx.platform)) throw new MoveError(OUTSIDE_OWN_FOLDER)
  const check = async (folder: string): Promise<void> => {
    await assertOutside(ctx, folder, from)
    if (!(await filesMark(folder, ctx.platform))) return
    const message = `${folder} already holds Vantoro's files, so nothing is moved into it: choose an empty folder.`
    throw new MoveError(message, 'storage_held')
  }
  await check(chosen)
  // A folder with things in it isn't mixed with the app's files: they go into a subfolder. That
  // one is checked again, since it may hold the files of an earlier move, and it has to be empty.
  const to = (await holdsThings(chosen)) ? join(chosen, SUBFOLDER) : chosen
  if (to !== chosen) await check(to)
  await assertEmpty(to)
  await assertCanLinkNear(ctx, to)
  return to
}

/** Whether the folder had to be made. */
async function prepareTarget(
  ctx: PlaceContext,
  to: string,
  bytes: number,
  probe = statfsProbe,
): Promise<boolean> {
  const made = await makeTarget(to)
  try {
    const { free } = await probe(to)
    if (!fits(free, bytes)) {
      throw new MoveError(
        `There isn't enough space on that drive: Vantoro's files take ${sizeText(bytes)}, and it has ` +
          `${sizeText(free)} free (Vantoro always leaves a drive's last 256 MB free).`,
      )
    }
    // Tested again now that the folder exists: the earlier test may have used its parent, or
    // passed without testing when the parent was missing too.
    await assertCanLinkNear(ctx, to)
    return made
  } catch (error) {
    // No journal exists yet, so nothing else would take back the folder.
    await unmakeTarget(to, made)
    throw error
  }
}

/** The old place is cleared later only if it still carries this id. */
async function markOldPlace(ctx: PlaceContext, from: string): Promise<string | undefined> {
  const known = await readMarker(from, ctx.platform)
  if (known) return known
  const id = newMarkerId()
  // A marker that can't be written doesn't stop the move: the id is left undefined.
  return writeMarker(from, id, ctx).then(() => id, ignore)
}

async function copy(
  ctx: PlaceContext,
  journal: Journal,
  files: WalkedFile[],
  options: MoveOptions,
): Promise<void> {
  const { from, to, id } = journal
  const total = totalSize(files)
  let copied = 0
  try {
    // Marked before the files arrive, so that even a half copy can be recognised by its id.
    if (id) await writeMarker(to, id, ctx)
    // Progress is counted in this first pass only. Files caught by the second pass aren't in
    // `total` and aren't reported.
    await copyTree(files, to, async ({ rel, size }) => {
      copied += size
      options.progress?.(copied, total)
      await ctx.hooks.copied?.(rel)
    })
    // The downloads of a session that was left may have ended meanwhile.
    await copyTree(await notCopied(from, to), to)
    if ((await notCopied(from, to)).length > 0)
      throw new MoveError("The copy didn't come out whole, so nothing was moved. Try again.")
  } catch (error) {
    // Looked up before the undoing, which changes the target. The value is both the journal's key
    // and the word in the message; if neither folder can be reached, `to` is named.
    const lost = !(await reachable(to)) ? 'to' : !(await reachable(from)) && 'from'
    await undoCopy(ctx, journal, options)
    ctx.log.warn("moving Vantoro's files failed while copying", { to, error: messageOf(error) })
    if (!lost) throw copyError(error)
    const drive = driveName(ctx, journal[lost])
    const message = `${drive} was disconnected while Vantoro's files were copied ${lost} it, so nothing was moved.`
    throw new MoveError(message, 'move_gone')
  }
}

function copyError(error: unknown): MoveError {
  // Already worded for the person, such as the copy that didn't come out whole, so it isn't
  // wrapped again.
  if (error instanceof MoveError) return error
  return new MoveError(
    errorCode(error) === 'ENOSPC'
      ? 'That drive filled up while the files were copied, so nothing was moved.'
      : `The files couldn't be copied there (${messageOf(error)}), so nothing was moved.`,
  )
}

async function undoCopy(ctx: PlaceContext, journal: Journal, options: MoveOptions): Promise<void> {
  const { to, made, id } = journal
  // An unreachable target can't be cleared now. It is reported if this move made or marked it, and
  // the journal goes in either case.
  if (await reachable(to)) await removeCopy(ctx, journal)
  else if (made || id) await options.onLeftover?.(placeEntry(to, id))
  await deleteJournal(ctx)
}

async function switchHome(
  ctx: PlaceContext,
  journal: Journal,
  aside: string,
  options: MoveOptions,
): Promise<void> {
  // Before anything is undone: after a crash, a recovery must not switch to a copy that is half removed.
  const turnBack = () => writeJournal(ctx, { ...journal, phase: 'copying' })
  try {
    // The home path is renamed, not deleted, so that it can be put back if the next step fails.
    await rename(ctx.cache, aside)
  } catch (error) {
    await turnBack()
    await undoCopy(ctx, journal, options)
    throw new MoveError(
      HELD_OPEN.has(errorCode(error))
        ? "Live (or another program) has files of Vantoro's folder open, so nothing was moved. Close the Live Set (or Live) and try again."
        : `Vantoro's folder couldn't be moved (${messageOf(error)}), so nothing was moved.`,
    )
  }
  try {
    // The `await` matters: a bare return would let a failure of `swapToLink` slip past the catch
    // below.
    if (!journal.home) return await swapToLink(ctx, journal.to)
    await ctx.hooks.between?.()
    await swapToFolder(ctx, journal.to, 'h')
  } catch (failure) {
    const error = messageOf(failure)
    // The journal says `copying` before the old home path is put back, so a crash in between leads
    // to an undo.
    await turnBack()
    await swapToFolder(ctx, aside, 'b').catch(async () => {
      // The old home path couldn't be put back, so the journal returns to `switching` and a
      // recovery goes forward to the complete copy, which must not be cleared here.
      await writeJournal(ctx, journal)
      ctx.log.warn("a move of Vantoro's files couldn't be finished: it is, by itself", { error })
      throw new MoveError(
        `Vantoro couldn't finish moving its files (${error}). It finishes by itself in a moment, or when Vantoro starts again.`,
      )
    })
    await undoCopy(ctx, journal, options)
    throw new MoveError(
      `Vantoro couldn't point its folder at the new place (${error}), so nothing was moved.`,
    )
  }
}
