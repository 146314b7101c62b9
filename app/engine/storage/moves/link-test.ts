// Before anything is changed: whether the home path could be a link to a folder.
import { randomUUID } from 'node:crypto'
import { basename, dirname, join } from 'node:path'
import { errorCode, messageOf } from '@vantoro/core'
import { listFolder } from '../../setup/index.ts'
import {
  ignore,
  isNetworkPath,
  lstatIfThere,
  present,
  reachable,
  unlinkDir,
} from '../disk/index.ts'
import { MoveError, driveName } from './place-context.ts'
import type { PlaceContext } from './place-context.ts'

const STALE_MS = 60_000

/** Tests with the folder or, while it doesn't exist, with its parent, if that does. */
export async function assertCanLinkNear(ctx: PlaceContext, to: string): Promise<void> {
  const folder = (await present(to)) ? to : dirname(to)
  if (!(await present(folder))) return
  const answer = await ctx.linkTests.run(() => canLinkTo(ctx, folder))
  if (answer !== true) throw new MoveError(linkRefusal(ctx, to, answer))
}

const linkRefusal = (ctx: PlaceContext, to: string, why: string): string =>
  why === 'network'
    ? `Vantoro can't keep its files on ${driveName(ctx, to)}: Windows lets it keep them only on ` +
      "this computer's own drives, not on a network drive. Choose a folder on a drive of this computer."
    : `Vantoro can't make its folder point at ${to} (${why}). Choose another folder.`

/** True, "network", or why the link couldn't be made. */
async function canLinkTo(ctx: PlaceContext, to: string): Promise<true | string> {
  const prefix = `${ctx.cache}.linktest-`
  await removeStaleTests(prefix, ctx.clock.now())
  if (ctx.platform === 'win32' && isNetworkPath(to)) return 'network'
  const test = prefix + randomUUID().slice(0, 12)
  try {
    await ctx.link(to, test)
    // Windows makes a junction to a mapped network drive, but can't follow it.
    return (await reachable(test)) || 'network'
  } catch (error) {
    return errorCode(error) ?? messageOf(error)
  } finally {
    await unlinkDir(test).catch(ignore)
  }
}

async function removeStaleTests(prefix: string, now: number): Promise<void> {
  for (const name of await listFolder(dirname(prefix))) {
    if (!name.startsWith(basename(prefix))) continue
    const path = join(dirname(prefix), name)
    const stats = await lstatIfThere(path)
    if (stats?.isSymbolicLink() && now - stats.mtimeMs > STALE_MS)
      await unlinkDir(path).catch(ignore)
  }
}
