// The User Library entry of Live's "Library.cfg". Without one, Live loads no script from there.
import { isUtf8 } from 'node:buffer'
import { readFile } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { attr, escapeXml } from '../../live/index.ts'
import type { Computer, Registry } from '../../live/index.ts'
import { replaceWithBackup } from '../disk.ts'
import { windowsDocuments } from './windows.ts'

export const LIBRARY_FILE = 'Library.cfg'
export const LIBRARY_BACKUP = 'Library.cfg.vantoro'
const DEFAULT_NAME = 'User Library'

export const USER_LIBRARY_BLOCK = /<UserLibrary>[^]*?<\/UserLibrary>/
const USER_LIBRARY = /([ \t]*)(?:<UserLibrary\s*\/>|<UserLibrary>[^]*?<\/UserLibrary>)/
const OPEN_CONTENT_LIBRARY = /([ \t]*)<ContentLibrary>/
const EMPTY_CONTENT_LIBRARY = /([ \t]*)<ContentLibrary\s*\/>/

export type Places = Registry & Pick<Computer, 'homeDir'>

const valueOf = (xml: string, element: string): string | null =>
  attr(new RegExp(`<${element}\\b((?:"[^"]*"|[^">])*)>`).exec(xml)?.[1] ?? '', 'Value')

export async function userLibraryOf(prefsDir: string): Promise<string | undefined> {
  try {
    const cfg = await readFile(join(prefsDir, LIBRARY_FILE), 'utf8')
    const entry = USER_LIBRARY_BLOCK.exec(cfg)?.[0] ?? ''
    const parent = valueOf(entry, 'ProjectPath')
    return parent ? resolve(parent, valueOf(entry, 'ProjectName') || DEFAULT_NAME) : undefined
  } catch {
    return undefined
  }
}

/** The one that the file names, else where Live puts it by itself. */
export async function userLibraryFor(prefsDir: string, places: Places): Promise<string> {
  const named = await userLibraryOf(prefsDir)
  if (named !== undefined) return named
  const documents =
    (await windowsDocuments(places)) ??
    join(places.homeDir, places.platform === 'darwin' ? 'Music' : 'Documents')
  return join(documents, 'Ableton', DEFAULT_NAME)
}

/** The file's text with the entry in it; undefined when it has one or isn't understood. */
export function withUserLibrary(cfg: string, userLibrary: string): string | undefined {
  const lineEnd = cfg.includes('\r\n') ? '\r\n' : '\n'
  const entryAt = (indent: string): string =>
    [
      '<UserLibrary>',
      '\t<LibraryProject Id="0">',
      '\t\t<ProjectLocation />',
      `\t\t<ProjectName Value="${escapeXml(basename(userLibrary))}" />`,
      `\t\t<ProjectPath Value="${escapeXml(dirname(userLibrary).replaceAll('\\', '/'))}" />`,
      '\t</LibraryProject>',
      '</UserLibrary>',
    ]
      .map((line) => indent + line)
      .join(lineEnd)
  const replacing = (pattern: RegExp, lines: (indent: string) => string[]): string | undefined =>
    pattern.test(cfg)
      ? cfg.replace(pattern, (_, indent: string) => lines(indent).join(lineEnd))
      : undefined

  const present = USER_LIBRARY.exec(cfg)?.[0]
  if (present !== undefined) {
    return valueOf(present, 'ProjectPath')
      ? undefined
      : replacing(USER_LIBRARY, (at) => [entryAt(at)])
  }
  if (cfg.includes('<UserLibrary')) return undefined
  const opened = (at: string): string[] => [`${at}<ContentLibrary>`, entryAt(`${at}\t`)]
  return (
    replacing(OPEN_CONTENT_LIBRARY, opened) ??
    replacing(EMPTY_CONTENT_LIBRARY, (at) => [...opened(at), `${at}</ContentLibrary>`])
  )
}

/** Whether the entry was written. Only while no Live runs: Live writes the file when it quits. */
export async function setUserLibrary(
  prefsDir: string,
  userLibrary: string,
  computer: Pick<Computer, 'clock'>,
): Promise<boolean> {
  const path = join(prefsDir, LIBRARY_FILE)
  const bytes = await readFile(path).catch(() => undefined)
  // Bytes that aren't UTF-8 wouldn't survive being written back.
  if (!bytes || !isUtf8(bytes)) return false
  const changed = withUserLibrary(bytes.toString('utf8'), userLibrary)
  if (changed === undefined) return false
  await replaceWithBackup(path, join(prefsDir, LIBRARY_BACKUP), changed, computer)
  return true
}
