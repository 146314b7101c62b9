// Points the home path at another place while the storage folder can't be reached. Nothing is copied:
// the new place is empty, or holds a copy that this computer knows.
import { rename, rm } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { errorCode, messageOf } from '@vantoro/core'
import { samePath } from '../../live/index.ts'
import type { StoredStorage } from '../../live/index.ts'
import { ignore, present } from '../disk/index.ts'
import {
  MARKER,
  filesMark,
  newMarkerId,
  noLinkOnTheWay,
  readPlace,
  writeMarker,
} from '../place/index.ts'
import type { PlaceState } from '../place/index.ts'
import { finishChoice } from './finish-choice.ts'
import { setJournalAside } from './give-up.ts'
import { deleteJournal, placeEntry, writeJournal } from './journal.ts'
import type { Journal, PlaceApply, RecoveryRecord } from './journal.ts'
import { assertCanLinkNear } from './link-test.ts'
import { MoveError, SUBFOLDER, driveName } from './place-context.ts'
import type { PlaceContext } from './place-context.ts'
import { recoverMove } from './recover-move.ts'
import {
  assertEmpty,
  assertOutside,
  holdsThings,
  makeTarget,
  unmakeTarget,
} from './target-folder.ts'

export interface ChooseOptions {
  /** Null for the home folder on this computer. */
  target: string | null
  /** The settings' place records; asked after a standing journal was sorted out. */
  stored: () => StoredStorage
  /** It is the missing folder itself, under another drive letter. */
  found?: boolean
  /** For a place that doesn't answer: another look at it would hang. */
  known?: PlaceState | undefined
  /** Awaited before the journal goes. */
  onChosen?: (apply: PlaceApply) => Promise<void>
  /**
   * Handed both to the recovery and to the step that sets a standing journal aside, which run
   * before the new choice begins.
   */
  onRecovered?: (record: RecoveryRecord) => Promise<void>
}

export interface Chosen {
  to: string
  /** It held the app's files already. */
  adopted: boolean
}

/**
 * `id` is set only when the folder's marker matches an id in the settings. An adopted folder
 * without one gets a fresh marker later.
 */
interface Target extends Chosen {
  /** Of the marker that it carries. */
  id?: string
}

/**
 * Checks the target first, then writes the journal, then switches. A failure in `prepare` is
 * undone and the journal deleted; a failure in `finishChoice` keeps the journal, so that the
 * choice can be finished later. Rejects with a MoveError when the current place isn't missing.
 */
export async function choosePlace(ctx: PlaceContext, options: ChooseOptions): Promise<Chosen> {
  const { cache, log } = ctx
  // A failed recovery doesn't stop the choice: the next step deals with a journal that still
  // stands, since this choice writes one of its own.
  await recoverMove(ctx, options.onRecovered).catch(ignore)
  if (await setJournalAside(ctx, options.onRecovered))
    log.info("a move cut short gave way to a new place chosen for Vantoro's files")
  const place = options.known ?? (await readPlace(cache, true, ctx))
  if (!place.missing)
    throw new MoveError("Vantoro's files can be reached: there's no need to choose a place.")

  const stored = options.stored()
  const home = options.target === null
  const target: Target =
    options.target === null
      ? { to: cache, adopted: false }
      : await checkedTarget(ctx, resolve(options.target), stored)
  const { to, adopted } = target
  // Kept in the journal, because undoing has to tell a folder made here from one that was there
  // before.
  const made = !home && (await makeTarget(to))
  // The home folder gets no marker from here, and a target that carries a known one keeps it.
  const freshId = home || target.id ? undefined : newMarkerId()
  const id = target.id ?? freshId
  // Only a real folder at the home path has to be renamed out of the way. When the home path is a
  // link, or the home folder itself is chosen, there is nothing to set aside here.
  const givenUp = home || place.linked ? undefined : await givenUpName(ctx)

  // The id recognises a place whose path has changed, such as one under another drive letter.
  // Without the check for undefined, a choice of the home folder would match every record that has
  // no id.
  const isNewPlace = (entry: { path: string; id?: string | undefined }): boolean =>
    (id !== undefined && entry.id === id) || samePath(entry.path, to, ctx.platform)
  const unabandon = formerPlaces(stored).flatMap((entry) => (isNewPlace(entry) ? entry.path : []))
  // The place that was in use must not be recorded as abandoned when it is the very one now
  // chosen, or its own files would be offered for removal.
  const staysInUse = options.found || isNewPlace({ path: place.path, id: stored.id })
  // With `givenUp` set, the old folder will stand under that name, so the record has to name it
  // rather than the home path.
  const apply = {
    location: home ? null : to,
    id: id ?? null,
    ...(!staysInUse && { abandon: placeEntry(givenUp ?? place.path, stored.id) }),
    ...(unabandon.length > 0 && { unabandon }),
  }
  // Written before the marker and the rename, so that a stop between them leaves a record of what
  // was made and where the home folder went.
  const journal = await writeJournal(ctx, {
    v: 1,
    kind: 'choose',
    phase: 'switching',
    cache,
    from: place.path,
    to,
    made,
    home: home || undefined,
    id,
    adopted: adopted || undefined,
    givenUp,
    apply,
    at: ctx.clock.now(),
  })
  await prepare(ctx, journal, freshId)
  await finishChoice(ctx, journal).catch((failure: unknown) => {
    const error = messageOf(failure)
    log.warn("a choice of place for Vantoro's files couldn't be finished yet", { error })
    throw new MoveError(
      `Vantoro couldn't finish pointing its folder at the new place (${error}). It finishes by itself in a moment, or when Vantoro starts again.`,
    )
  })
  const drive = home ? 'this computer' : driveName(ctx, to)
  log.info("a new place was chosen for Vantoro's files", { home, adopted, drive })
  // If this rejects, the journal stays and still holds `apply`, so the settings can be brought up
  // to date later.
  await options.onChosen?.(apply)
  await deleteJournal(ctx)
  return { to, adopted }
}

const formerPlaces = ({ abandoned = [], kept = [] }: StoredStorage) => [...abandoned, ...kept]

/**
 * Settles which folder is really used: the chosen one, or its subfolder when the chosen one holds
 * other things. A folder that isn't adopted must be empty.
 */
async function checkedTarget(
  ctx: PlaceContext,
  chosen: string,
  stored: StoredStorage,
): Promise<Target> {
  await assertOutside(ctx, chosen)
  const knownIds = [stored, ...formerPlaces(stored)].map(({ id }) => id)
  const judge = async (to: string): Promise<Target> => {
    if (!(await noLinkOnTheWay(to, ctx.platform))) {
      throw new MoveError(
        `${to} is reached through a link (a junction or a shortcut folder). Choose the folder it points to itself.`,
      )
    }
    // A boolean only says whether the app's files are there; anything else is the id of their
    // marker, which must be known to the settings.
    const mark = await filesMark(to, ctx.platform)
    if (typeof mark === 'boolean') return { to, adopted: mark }
    if (knownIds.includes(mark)) return { to, adopted: true, id: mark }
    throw new MoveError(
      `${to} holds Vantoro's files from another computer (or a copy this computer doesn't know). Choose another folder.`,
    )
  }
  let target = await judge(chosen)
  // A folder `Music` full of songs isn't used itself: `SUBFOLDER` inside it is judged afresh, and
  // may turn out to be adopted.
  if (!target.adopted && (await holdsThings(chosen))) target = await judge(join(chosen, SUBFOLDER))
  if (!target.adopted) await assertEmpty(target.to)
  await assertCanLinkNear(ctx, target.to)
  return target
}

/**
 * With the clock at 1000 the name ends in `.given-up-1000`, then `.given-up-1000-1`, `-2` and so
 * on while names are taken. The sweep of set-aside folders recognises them by this shape, so the
 * two must change together.
 */
async function givenUpName({ cache, clock }: PlaceContext): Promise<string> {
  const first = `${cache}.given-up-${clock.now()}`
  let name = first
  for (let n = 1; await present(name); n++) name = `${first}-${n}`
  return name
}

/** The two steps after which a choice still undoes itself. */
async function prepare(
  ctx: PlaceContext,
  { to, made, givenUp }: Journal,
  freshId: string | undefined,
): Promise<void> {
  // Undoes in reverse: the marker, the folder, and the journal last, so that a stop midway still
  // leaves the journal. Only a marker written by this choice is removed; one that was found there
  // stays.
  const refuse = async (message: string): Promise<never> => {
    if (freshId) await rm(join(to, MARKER), { force: true }).catch(ignore)
    await unmakeTarget(to, made)
    await deleteJournal(ctx)
    throw new MoveError(message)
  }
  if (freshId) {
    await writeMarker(to, freshId, ctx).catch((error: unknown) =>
      refuse(`Vantoro can't keep its files there (${messageOf(error)}).`),
    )
  }
  if (!givenUp) return
  // The last step that can be refused with everything put back. Once it succeeds, nothing stands
  // at the home path until the choice is finished.
  await rename(ctx.cache, givenUp).catch((error: unknown) =>
    refuse(
      `Vantoro can't set its own folder aside to use another (${errorCode(error) ?? String(error)}), so nothing ` +
        `was changed. Check that your Windows account may change the folders in ${dirname(ctx.cache)}.`,
    ),
  )
}
