// The marker file gives a storage folder an id, by which it is recognised under another drive letter
// and told from other folders, also from another computer's storage folder.
import { randomUUID } from 'node:crypto'
import type { Dirent } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { isPlainObject } from '@vantoro/core'
import { readJson, replaceFile } from '../../live/index.ts'
import type { Computer } from '../../live/index.ts'
import { listFolder } from '../../setup/index.ts'
import { ignore, isLink, isPlainDir, lstatIfThere } from '../disk/index.ts'
import { driveOf } from './drives.ts'
import { isProbeFile } from './probe-files.ts'

export const MARKER = '.vantoro-files.json'
const MARKER_MAX = 4096
const MARKER_ID = /^[\w-]{8,64}$/
const HEX_FOLDER = /^[0-9a-f]{2}$/
const HEX_FOLDERS_SEARCHED = 16

export const newMarkerId = (): string => randomUUID()

export async function writeMarker(
  dir: string,
  id: string,
  { clock }: Pick<Computer, 'clock'>,
): Promise<void> {
  // Or the write would make the folder anew, at the mount point of a drive that is gone.
  await stat(dir)
  const text = JSON.stringify({ v: 1, id, at: clock.now() })
  await replaceFile(join(dir, MARKER), text, undefined, { clock })
}

/** The folder's id. Through a link a folder could pass for another, so links count only with `follow`. */
export async function readMarker(
  dir: string,
  platform: NodeJS.Platform,
  follow = false,
): Promise<string | null> {
  if (!follow && !(await isRealFolder(dir, platform))) return null
  const file = join(dir, MARKER)
  const stats = await lstatIfThere(file)
  if (!stats?.isFile() || stats.size > MARKER_MAX) return null
  const marker = await readJson(file)
  const id = isPlainObject(marker) ? marker.id : undefined
  return typeof id === 'string' && MARKER_ID.test(id) ? id : null
}

/** No part of the path below its drive's root is a link. */
export async function noLinkOnTheWay(dir: string, platform: NodeJS.Platform): Promise<boolean> {
  const { root } = driveOf(resolve(dir), platform)
  for (let part = resolve(dir); part !== root && part !== dirname(part); part = dirname(part)) {
    if (await isLink(part)) return false
  }
  return true
}

const isRealFolder = async (dir: string, platform: NodeJS.Platform): Promise<boolean> =>
  (await noLinkOnTheWay(dir, platform)) && isPlainDir(dir)

export async function volumeSerial(dir: string): Promise<string | null> {
  return (await stat(dir, { bigint: true }).catch(ignore))?.dev.toString() ?? null
}

function fitsLayout(entry: Dirent): boolean {
  const { name } = entry
  if (entry.isDirectory()) return HEX_FOLDER.test(name) || /^[a-z][a-z-]{1,31}$/.test(name)
  if (entry.isFile()) return /\.(?:json|tmp|part)$/i.test(name) || isProbeFile(name)
  return entry.isSymbolicLink()
}

/** For a folder without a marker: it holds something of a storage folder, and nothing foreign. */
async function looksLikeFiles(dir: string, platform: NodeJS.Platform): Promise<boolean> {
  if (!(await isRealFolder(dir, platform))) return false
  const entries = await readdir(dir, { withFileTypes: true }).catch(() => [])
  if (!entries.every(fitsLayout)) return false
  if (entries.some((entry) => entry.isFile() && ['copies.json', MARKER].includes(entry.name)))
    return true
  const folders = entries.filter((entry) => entry.isDirectory() && HEX_FOLDER.test(entry.name))
  for (const { name } of folders.slice(0, HEX_FOLDERS_SEARCHED)) {
    const files = await listFolder(join(dir, name))
    if (files.some((file) => /^[0-9a-f]{64}(?:\.[.A-Za-z0-9]*)?$/.test(file))) return true
  }
  return false
}

/** Truthy when the folder holds a storage folder's files: its id, if it has one. */
export const filesMark = async (
  dir: string,
  platform: NodeJS.Platform,
): Promise<string | boolean> => (await readMarker(dir, platform)) ?? looksLikeFiles(dir, platform)
