// The share store's paths and files, and the two records that describe a share: the device's `pshare`
// and the list of each folder's files. A shared folder lies in the store under its "face", the path
// that replaced the author's in the state.
import { constants } from 'node:fs'
import { copyFile, mkdir, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import {
  SHA256_RE,
  checkContentShare,
  isCount,
  isPlainObject,
  parseJson,
  storePlaceOk,
} from '@vantoro/core'
import type { Doc, DocNode, FileRef } from '@vantoro/core'
import { dateByClock, removeWhenFree, renameWithRetry } from '../../live/index.ts'
import type { Computer } from '../../live/index.ts'
import { lastPartOf } from '../../render/index.ts'
import { totalSize } from '../../storage/index.ts'
import { devicesOf } from '../checks/index.ts'
import { joinPath } from '../sandbox/index.ts'
import { SHARE_LIMITS, isPlainFile } from './shareable.ts'

export const LIST_KIND = 'kestrin-share'
const LONGEST_REL = 2048
const LONGEST_NAME = 255

export type SharedFolder = {
  name: string
  /** Its face. */
  dir: string
  files: number
  bytes: number
  list: FileRef
}

export type ContentShare = {
  v: 1
  /** The author's peer id, and their name. */
  by?: string
  name?: string
  drive: string
  libs: SharedFolder[]
}

export type ListedFile = FileRef & { rel: string }

export interface ShareList {
  v: 1
  kind: typeof LIST_KIND
  files: ListedFile[]
}

export function shareOf(node: DocNode | undefined): ContentShare | null {
  const value = node?.props.pshare
  return value && checkContentShare(value) === null ? (value as ContentShare) : null
}

/** In the document's order. */
export const sharesIn = (doc: Doc): { id: string; share: ContentShare }[] =>
  devicesOf(doc).flatMap((device) => {
    const share = shareOf(device)
    return share ? { id: device.id, share } : []
  })

export const segmentsOf = (path: string): string[] => path.split(/[\\/]/)

export const faceKey = (face: string): string => segmentsOf(face).join('\\').toLowerCase()

/** The folder directly in the store that holds the face. */
export const topOf = (face: string): string => segmentsOf(faceKey(face))[0]!

/** Where the author writes relocated states and lists, in the storage folder. */
export const sharesFolder = (dir: string): string => join(dir, 'render', 'content', 'shares')

export const listFile = (dir: string, face: string): string =>
  join(sharesFolder(dir), `${topOf(face).slice(0, 20)} files.json`)

/** Null unless every name is plain on every system, so that the path can't leave the face. */
export function storePath(store: string, dir: string, rel: string): string | null {
  if (!storePlaceOk(dir) || !storePlaceOk(rel, LONGEST_REL)) return null
  return joinPath(store, ...segmentsOf(dir), ...segmentsOf(rel))
}

export async function sameSize(path: string, size: number): Promise<boolean> {
  const stats = await stat(path).catch(() => null)
  return stats !== null && stats.isFile() && stats.size === size
}

/** A file at `dest` is replaced only by a whole copy of the right size. */
export async function copyInto(
  source: string,
  dest: string,
  size: number,
  { clock, randomBytes }: Pick<Computer, 'clock' | 'randomBytes'>,
): Promise<void> {
  await mkdir(dirname(dest), { recursive: true })
  const part = `${dest}.${randomBytes(3).toString('hex')}.part`
  try {
    await copyFile(source, part, constants.COPYFILE_FICLONE)
    if (!(await sameSize(part, size)))
      throw new Error(`${lastPartOf(source)} isn't the size it was`)
    dateByClock(part, clock)
    await renameWithRetry(part, dest, { clock })
  } finally {
    await removeWhenFree(part, { clock })
  }
}

export const NOT_A_LIST = "it isn't a list of a share's files"

/** A text says why it is refused. */
export function parseShareList(text: string, limits = SHARE_LIMITS): ShareList | string {
  const list = parseJson(text)
  if (list === undefined) return "its list of files isn't JSON"
  const { v, kind, files } = isPlainObject(list) ? list : {}
  if (v !== 1 || kind !== LIST_KIND || !Array.isArray(files)) return NOT_A_LIST
  if (files.length === 0 || files.length > limits.files) return `it lists ${files.length} files`

  const isListed = (file: unknown): file is ListedFile => {
    const { rel, sha256, size, name } = isPlainObject(file) ? file : {}
    return (
      storePlaceOk(rel, LONGEST_REL) &&
      isPlainFile(rel) &&
      typeof sha256 === 'string' &&
      SHA256_RE.test(sha256) &&
      isCount(size) &&
      size <= limits.fileBytes &&
      typeof name === 'string' &&
      name.length >= 1 &&
      name.length <= LONGEST_NAME
    )
  }
  if (!files.every(isListed)) return "a file of its list isn't one"
  if (new Set(files.map(({ rel }) => faceKey(rel))).size < files.length)
    return 'it lists a file twice'
  return totalSize(files) > limits.shareBytes ? 'its files are too big' : { v, kind, files }
}
