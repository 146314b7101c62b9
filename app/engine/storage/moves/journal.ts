// The record of a change of place that is under way: storage-move.json in the data folder.
import { readFile, rename, rm } from 'node:fs/promises'
import { errorCode, isPlainObject, parseJson } from '@vantoro/core'
import { replaceFile } from '../../live/index.ts'
import type { FormerPlace, KeptPlace } from '../../live/index.ts'
import type { PlaceContext } from './place-context.ts'

/** What the settings take when the change ends. */
export interface PlaceApply {
  /** Null for the home folder. */
  location: string | null
  id: string | null
  /** The old place, to offer for removal. */
  abandon?: FormerPlace | undefined
  /** Places that are no longer offered or kept. */
  unabandon?: string[] | undefined
}

export interface Journal {
  v: 1
  kind: 'move' | 'choose'
  /** A move that is still copying is undone; everything else is finished. */
  phase: 'copying' | 'switching' | 'cleaning'
  cache: string
  from: string
  to: string
  /** `to` didn't exist before. */
  made: boolean
  home?: true | undefined
  /** The marker ids of `to` and `from`. */
  id?: string | undefined
  fromId?: string | undefined
  /** The chosen folder held the app's files already. */
  adopted?: true | undefined
  /** The names under which a choice and a move set the home path aside. */
  givenUp?: string | undefined
  aside?: string | undefined
  apply?: PlaceApply | undefined
  at: number
}

export interface RecoveryRecord {
  outcome: 'finished' | 'undone'
  journal: Journal
  /** To offer for removal. */
  leftovers: FormerPlace[]
  /** Not to be offered until the folder in use is known to hold the files. */
  kept?: KeptPlace[]
  /** The place in use, when the journal was given up and it is known. */
  place?: PlaceApply | undefined
}

export const placeEntry = (path: string, id?: string | null): FormerPlace => ({
  path,
  ...(id && { id }),
})

export async function readJournalFile(
  file: string,
): Promise<Journal | 'none' | 'unreadable' | 'damaged'> {
  let stored: unknown
  try {
    stored = parseJson(await readFile(file, 'utf8'))
  } catch (error) {
    return errorCode(error) === 'ENOENT' ? 'none' : 'unreadable'
  }
  if (!isPlainObject(stored) || stored.v !== 1) return 'damaged'
  const { cache, to, from = cache, aside = '', givenUp = '' } = stored
  if (![cache, to, from, aside, givenUp].every((path) => typeof path === 'string')) return 'damaged'
  return { kind: 'move', ...stored, from } as unknown as Journal
}

export async function readJournal(file: string): Promise<Journal | null> {
  const journal = await readJournalFile(file)
  return typeof journal === 'string' ? null : journal
}

export async function writeJournal(ctx: PlaceContext, journal: Journal): Promise<Journal> {
  await replaceFile(ctx.journal, JSON.stringify(journal), undefined, ctx)
  return journal
}

export const deleteJournal = ({ journal }: PlaceContext): Promise<void> =>
  rm(journal, { force: true })

/** The file is kept under another name, for whoever has to find out what happened. */
export const retireJournal = (ctx: PlaceContext, as: 'damaged' | 'stuck'): Promise<void> =>
  rename(ctx.journal, `${ctx.journal}.${as}-${ctx.clock.now()}`).catch(() => deleteJournal(ctx))

export async function setDamagedAside(ctx: PlaceContext): Promise<boolean> {
  if ((await readJournalFile(ctx.journal)) !== 'damaged') return false
  await retireJournal(ctx, 'damaged')
  return true
}
