// One check of the storage folder's home path: where its files are, and why they can't be used.
import { stat } from 'node:fs/promises'
import { writeProbe } from '../../live/index.ts'
import type { Computer } from '../../live/index.ts'
import { isNetworkPath, linkTarget, lstatIfThere } from '../disk/index.ts'
import { driveOf } from './drives.ts'
import { DENIED, GONE, NETWORK, TRANSIENT, codeOf } from './error-codes.ts'
import type { MissingWhy, PlaceState } from './place-missing.ts'

type Cause = [why: MissingWhy, code: string]

const isAbsent = (code: string): boolean => code === 'ENOENT' || code === 'ENOTDIR'

/** With `write`, a folder that is there must also take a file. */
export async function readPlace(
  home: string,
  write: boolean,
  { platform, clock }: Pick<Computer, 'platform' | 'clock'>,
): Promise<PlaceState> {
  const stats = await lstatIfThere(home)
  const linked = stats?.isSymbolicLink() === true
  const path = linked ? await linkTarget(home, platform) : home
  if (!stats || path === null) return { path: home, linked, missing: null }

  const failure = linked ? await whyNoFolder(path) : null
  let cause: Cause | null = null
  if (failure) cause = await unreachableCause(path, failure, platform)
  else if (write) cause = unwritableCause(await writeProbe(path, { clock }))
  if (!cause) return { path, linked, missing: null }
  const [why, code] = cause
  const missing = { why, drive: driveOf(path, platform).name, path, code }
  return { path, linked, missing, ...(TRANSIENT.has(code) && { unsure: true }) }
}

const whyNoFolder = (path: string): Promise<string | null> =>
  stat(path).then((stats) => (stats.isDirectory() ? null : 'ENOTDIR'), codeOf)

async function unreachableCause(
  target: string,
  code: string,
  platform: NodeJS.Platform,
): Promise<Cause> {
  if (TRANSIENT.has(code)) return ['denied', code]
  if (NETWORK.has(code) || (platform === 'win32' && isNetworkPath(target))) return ['drive', code]
  const rootCode = await whyNoFolder(driveOf(target, platform).root)
  if (rootCode) return [isAbsent(rootCode) || NETWORK.has(rootCode) ? 'drive' : 'denied', rootCode]
  return [isAbsent(code) ? 'folder' : 'denied', code]
}

function unwritableCause(error: unknown): Cause | null {
  if (!error) return null
  const code = codeOf(error)
  if (GONE.has(code)) return [code === 'UNKNOWN' || code === 'EIO' ? 'denied' : 'folder', code]
  // Anything else, a full disk above all, is no missing folder.
  return DENIED.has(code) || TRANSIENT.has(code) ? ['denied', code] : null
}
