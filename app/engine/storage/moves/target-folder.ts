// What a move and a choice both ask of the folder that the person names.
import { mkdir, rmdir } from 'node:fs/promises'
import { dirname } from 'node:path'
import { messageOf } from '@vantoro/core'
import { ignore, isEmptyDir, isInside, nearestReal, present } from '../disk/index.ts'
import { MoveError, OUTSIDE_OWN_FOLDER, isOutside } from './place-context.ts'
import type { PlaceContext } from './place-context.ts'

/** Neither by its name nor through a link may it lie in the data folder, or in `others`. */
export async function assertOutside(
  ctx: PlaceContext,
  folder: string,
  ...others: string[]
): Promise<void> {
  const real = (path: string): Promise<string> => nearestReal(path).catch(() => path)
  const target = await real(folder)
  const taken = [await real(dirname(ctx.cache)), ...others]
  if (!isOutside(ctx, folder) || taken.some((dir) => isInside(target, dir, ctx.platform)))
    throw new MoveError(OUTSIDE_OWN_FOLDER)
}

export const holdsThings = async (folder: string): Promise<boolean> =>
  (await present(folder)) && !(await isEmptyDir(folder))

export async function assertEmpty(folder: string): Promise<void> {
  if (await holdsThings(folder))
    throw new MoveError(`${folder} already holds other files. Choose an empty folder.`)
}

/** Whether it had to be made. */
export async function makeTarget(folder: string): Promise<boolean> {
  const made = !(await present(folder))
  try {
    await mkdir(folder, { recursive: true })
  } catch (error) {
    throw new MoveError(`Vantoro can't make a folder there (${messageOf(error)}).`)
  }
  return made
}

export async function unmakeTarget(folder: string, made: boolean): Promise<void> {
  if (made) await rmdir(folder).catch(ignore)
}
