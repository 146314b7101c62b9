// Changes what stands at the home path. While nothing does, other code may make a folder there at any
// moment; such a folder is set aside and merged, never deleted.
import { rename } from 'node:fs/promises'
import { errorCode } from '@vantoro/core'
import { isLink, present, unlinkDir } from '../disk/index.ts'
import { mergeAside, setAsideToMerge } from './asides.ts'
import { isInUse } from './place-context.ts'
import type { PlaceContext } from './place-context.ts'

const LAST_TRY = 5
const TAKEN: ReadonlySet<unknown> = new Set(['EEXIST', 'EPERM', 'ENOTEMPTY'])

async function clearHome(ctx: PlaceContext, by: number | 'h' | 'b'): Promise<void> {
  if (await isLink(ctx.cache)) await unlinkDir(ctx.cache)
  else if (await present(ctx.cache)) await setAsideToMerge(ctx, ctx.cache, by)
}

export async function swapToLink(ctx: PlaceContext, to: string): Promise<void> {
  for (let attempt = 0; !(await isInUse(ctx, to)); attempt++) {
    await clearHome(ctx, attempt)
    if (attempt === 0) await ctx.hooks.between?.()
    try {
      await ctx.link(to, ctx.cache)
      break
    } catch (error) {
      if (attempt === LAST_TRY || !TAKEN.has(errorCode(error))) throw error
    }
  }
  await mergeAside(ctx)
}

/** Renames a folder to the home path: the copy that came home ("h"), or the old one, back ("b"). */
export async function swapToFolder(
  ctx: PlaceContext,
  folder: string,
  by: 'h' | 'b',
): Promise<void> {
  await clearHome(ctx, by)
  await rename(folder, ctx.cache)
  await mergeAside(ctx)
}
