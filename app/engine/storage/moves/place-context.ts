// What all work on the storage folder's place shares; an engine has one.
import { dirname, join, resolve } from 'node:path'
import { Queue, noopLogger } from '@vantoro/core'
import type { Logger } from '@vantoro/core'
import { samePath } from '../../live/index.ts'
import type { Computer } from '../../live/index.ts'
import { boundedLook, isInside, linkDir, linkTarget, reachable } from '../disk/index.ts'
import type { LinkMaker, Look } from '../disk/index.ts'
import { driveOf } from '../place/index.ts'

/** Made inside a chosen folder that holds other things. */
export const SUBFOLDER = 'Vantoro Cache'
export const OUTSIDE_OWN_FOLDER = "Choose a folder outside Vantoro's own folder."

/** A refusal or a failure, in words for the person. */
export class MoveError extends Error {
  override readonly name = 'MoveError'
  readonly code: 'storage_held' | 'move_gone' | 'storage_removable' | undefined

  constructor(message: string, code?: MoveError['code']) {
    super(message)
    this.code = code
  }
}

export interface MoveHooks {
  copied?: (rel: string) => unknown
  /** The old folder is set aside, and nothing stands at the home path yet. */
  between?: () => unknown
}

export interface PlaceContext extends Pick<Computer, 'clock' | 'platform'> {
  /** The storage folder's home path: a folder, or a link to one. */
  readonly cache: string
  readonly journal: string
  readonly log: Logger
  readonly link: LinkMaker
  readonly look: Look
  readonly linkTests: Queue
  readonly hooks: MoveHooks
  /** A session runs, which holds the indexes in memory and would write over merged ones. */
  readonly indexesWait: () => boolean
  /** The path is on a drive that didn't answer, and counts as absent. */
  readonly gone: (path: string) => boolean
}

export function placeContext(
  { clock, platform, dataDir }: Pick<Computer, 'clock' | 'platform' | 'dataDir'>,
  cache: string,
  overrides: Partial<PlaceContext> = {},
): PlaceContext {
  return {
    clock,
    platform,
    cache: resolve(cache),
    journal: join(dataDir, 'storage-move.json'),
    log: noopLogger,
    link: linkDir,
    look: boundedLook(clock),
    linkTests: new Queue(),
    hooks: {},
    indexesWait: () => false,
    gone: () => false,
    ...overrides,
  }
}

/** Neither the home path nor anywhere else in the data folder. */
export const isOutside = ({ cache, platform }: PlaceContext, path: string): boolean =>
  !isInside(path, dirname(cache), platform)

/** The home path is a link to this path. */
export async function isInUse({ cache, platform }: PlaceContext, path: string): Promise<boolean> {
  const target = await linkTarget(cache, platform)
  return target !== null && samePath(target, path, platform)
}

export const canReach = async ({ gone }: PlaceContext, path: string): Promise<boolean> =>
  !gone(path) && reachable(path)

export const driveName = ({ platform }: Pick<Computer, 'platform'>, path: string): string =>
  driveOf(path, platform).name
