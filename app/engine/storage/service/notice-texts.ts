// What the person is told about the storage folder and the disks.
import type { Stuck } from '../manager/index.ts'
import { missingTitle } from '../place/index.ts'
import type { MissingWhy, PlaceMissing } from '../place/index.ts'
import { needText, sizeText } from '../space/index.ts'
import type { DiskWaits, FolderWaits } from '../space/index.ts'
import type { StorageNotice } from './storage-host.ts'

const GOES_ON = 'everything goes on by itself'

const MISSING: Record<MissingWhy, (path: string) => string> = {
  drive: () => `Vantoro keeps its files on it. Plug it back in and ${GOES_ON}.`,
  denied: () =>
    "It's there, but Vantoro can't open or write its folder on it: it may be locked or " +
    `write-protected. Unlock it and ${GOES_ON}.`,
  unanswering: () =>
    "Vantoro keeps its files on it, and it hasn't answered for a while. Everything goes on by itself once it does.",
  folder: (path) => `${path} isn't there any more. Put it back and ${GOES_ON}.`,
}

const BACK: Record<MissingWhy, (drive: string) => string> = {
  drive: (drive) => `${drive} is connected again`,
  denied: (drive) => `Vantoro can use ${drive} again`,
  unanswering: (drive) => `${drive} is answering again`,
  folder: () => "Vantoro's files are back",
}

const info = (title: string, body: string): StorageNotice => ({ level: 'info', title, body })

const filesText = ({ count, bytes }: FolderWaits): string =>
  count === 1
    ? `A file of the session (${sizeText(bytes)})`
    : `${count} files of the session (${sizeText(bytes)} in all)`

export function missingNotice(
  missing: PlaceMissing,
  waits: FolderWaits,
  inSession: boolean,
): StorageNotice {
  const body = [MISSING[missing.why](missing.path)]
  if (waits.count > 0)
    body.push(`${filesText(waits)} ${waits.count > 1 ? 'wait' : 'waits'} for it.`)
  if (inSession) body.push('Or leave the session to choose another place for them.')
  return {
    level: 'error',
    title: missingTitle(missing),
    body: body.join(' '),
    ...(!inSession && { action: { label: 'Choose another place…', command: 'storage.choose' } }),
  }
}

export const backNotice = ({ why, drive }: PlaceMissing): StorageNotice =>
  info(BACK[why](drive), `Vantoro's files are there, and ${GOES_ON}.`)

export const foundNotice = (was: string, now: string): StorageNotice =>
  info(
    `Vantoro found its files on ${now}`,
    `The drive that was ${was} is connected as ${now} now. Everything goes on by itself.`,
  )

export function waitNotice(waits: DiskWaits): StorageNotice {
  const { disk, count, bytes, need, names } = waits
  const one = count === 1
  const what = one && names[0] ? `“${names[0]}” (${sizeText(bytes)})` : filesText(waits)
  const remedy =
    need > 0
      ? `Free up ${needText(need)} on ${disk} and ${one ? 'it comes by itself' : 'they come by themselves'}.`
      : `${one ? 'It comes by itself' : 'They come by themselves'} as soon as there's room on ${disk}.`
  return {
    level: 'warning',
    title: `Not enough space on ${disk}`,
    body: `${what} ${one ? 'is' : 'are'} waiting for room. ${remedy}`,
    action: {
      label: "Clear Vantoro's caches",
      command: 'storage.clean',
      params: { what: 'caches' },
    },
  }
}

export const roomNotice = (disk: string): StorageNotice =>
  info(`There's room on ${disk} again`, 'What waited for disk space goes on by itself.')

export const madeRoomNotice = (bytes: number): StorageNotice =>
  info(
    'Vantoro made room',
    `It removed ${sizeText(bytes)} of its own files (renders, and audio of sessions you haven't ` +
      'opened lately: they come again when needed).',
  )

export function stuckNotice({ code, damaged }: Stuck, atHome: boolean): StorageNotice {
  const cause = damaged
    ? 'Its record of that change was damaged'
    : `Windows refused it${code ? ` (${code})` : ''}`
  const where = atHome && !damaged ? ': it keeps its files in its own folder on this computer' : ''
  return {
    level: 'warning',
    title: "Vantoro couldn't finish changing where it keeps its files",
    body:
      `${cause}, so Vantoro stopped and left everything as it is now${where}. ` +
      'Moving its files, and choosing another place for them, work again.',
  }
}
