// Carries out the journal of a choice of place, from wherever it stands.
import { mkdir, rename } from 'node:fs/promises'
import { dirname } from 'node:path'
import { ignore, isLink, isPlainDir, present, unlinkDir } from '../disk/index.ts'
import { readMarker, writeMarker } from '../place/index.ts'
import { mergeAside } from './asides.ts'
import type { Journal } from './journal.ts'
import { canReach } from './place-context.ts'
import type { PlaceContext } from './place-context.ts'
import { swapToLink } from './switch-home.ts'

/**
 * Brings the home path to where the journal wants it, looking at the disk before most steps so
 * that a run cut short can be repeated. A return home ends in a plain folder, with what was set
 * aside handed to `mergeAside`; any other choice ends in a link to `to`.
 */
export async function finishChoice(ctx: PlaceContext, journal: Journal): Promise<void> {
  const { cache } = ctx
  const { to, id, givenUp } = journal
  if (journal.home) {
    if (await isLink(cache)) await unlinkDir(cache)
    await ctx.hooks.between?.()
    await mkdir(cache, { recursive: true })
    return mergeAside(ctx)
  }
  if ((await canReach(ctx, dirname(to))) || (await canReach(ctx, to))) {
    await mkdir(to).catch(ignore)
    if (id && !(await readMarker(to, ctx.platform))) await writeMarker(to, id, ctx).catch(ignore)
  }
  // An existing `givenUp` is taken to mean that an earlier run did this rename.
  if (givenUp && !(await present(givenUp)) && (await isPlainDir(cache)))
    await rename(cache, givenUp)
  await swapToLink(ctx, to)
}
