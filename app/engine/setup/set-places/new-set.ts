// A new Set for a session is a copy of the factory Set that every Live program carries.
import { constants, copyFile, mkdir, readFile, rmdir, stat, utimes } from 'node:fs/promises'
import { dirname, join, posix } from 'node:path'
import { promisify } from 'node:util'
import { gunzip } from 'node:zlib'
import { errorCode, messageOf } from '@vantoro/core'
import { samePath } from '../../live/index.ts'
import type { Computer } from '../../live/index.ts'
import { localSetName } from './local-name.ts'
import { REAL_FILES, placeSet } from './place-set.ts'

const FACTORY_SET = 'DefaultLiveSet.als'
const MOST_PACKED = 16 * 2 ** 20
const MOST_UNPACKED = 64 * 2 ** 20
const TRIES = 5

export class NewSetError extends Error {
  override readonly name = 'NewSetError'
}

export interface NewSetRequest {
  /** The session's. */
  name: string
  base: string
  template: string
  /** Neither these files nor their folders are used. */
  avoid?: readonly string[]
}

export function factorySetPlaces(program: string): string[] {
  const path = program.replaceAll('\\', '/')
  const app = /^(.*?\.app)\//is.exec(path)?.[1]
  const resources = app
    ? `${app}/Contents/App-Resources`
    : `${posix.dirname(posix.dirname(path))}/Resources`
  return [join(resources, 'Builtin', 'Templates', FACTORY_SET)]
}

export async function findFactorySet(program: string | undefined): Promise<string | undefined> {
  for (const place of program ? factorySetPlaces(program) : [])
    if (await isLiveSet(place)) return place
  return undefined
}

/** A small gzipped Set that belongs to no session. */
export async function isLiveSet(path: string): Promise<boolean> {
  try {
    const found = await stat(path)
    if (!found.isFile() || found.size > MOST_PACKED) return false
    const xml = await promisify(gunzip)(await readFile(path), { maxOutputLength: MOST_UNPACKED })
    const marked = xml.includes('kestrin"') || xml.includes('kestrin&quot;')
    return xml.includes('<Ableton ') && xml.includes('<LiveSet>') && !marked
  } catch {
    return false
  }
}

/** Gives the new Set's path. No file is ever overwritten: whoever loses a race for a place takes the next. */
export async function makeSessionSet(
  { name: wanted, base, template, avoid = [] }: NewSetRequest,
  { platform, clock }: Pick<Computer, 'platform' | 'clock'>,
): Promise<string> {
  const name = localSetName(wanted, platform)?.name ?? 'Vantoro Set'
  const avoided = avoid.flatMap((path) => [path, dirname(path)])
  const exists = async (path: string): Promise<boolean> =>
    avoided.some((other) => samePath(path, other, platform)) || REAL_FILES.exists(path)
  await mkdir(base, { recursive: true }).catch((error: unknown) => {
    throw failure(`make its folder ${base}`, error)
  })
  for (let tries = 0; tries < TRIES; tries++) {
    const place = await placeSet({ name, base, platform, fs: { ...REAL_FILES, exists } })
    if ('error' in place) {
      if (place.error === 'long')
        throw new NewSetError(`The path of ${base} is too long for a Set.`)
      break
    }
    const folder = dirname(place.path)
    if (place.project && !(await created(mkdir(folder), `make ${folder}`))) continue
    const copy = copyFile(template, place.path, constants.COPYFILE_EXCL).catch(
      async (error: unknown) => {
        if (place.project) await rmdir(folder).catch(() => {})
        throw error
      },
    )
    if (!(await created(copy, `put a new Set in ${folder}`))) continue
    const now = new Date(clock.now())
    await utimes(place.path, now, now).catch(() => {})
    return place.path
  }
  throw new NewSetError(`No folder in ${base} takes a new Set.`)
}

/** False when somebody else was first. */
async function created(creation: Promise<unknown>, what: string): Promise<boolean> {
  try {
    await creation
    return true
  } catch (error) {
    if (errorCode(error) === 'EEXIST') return false
    throw failure(what, error)
  }
}

function failure(what: string, cause: unknown): NewSetError {
  const code = errorCode(cause) ?? ''
  let reason = messageOf(cause)
  if (code === 'ENOSPC') reason = 'the disk is full'
  if (['EACCES', 'EPERM', 'EROFS'].includes(code))
    reason = "this computer's user may not write there"
  return new NewSetError(`Vantoro couldn't ${what} (${reason}).`, { cause })
}
