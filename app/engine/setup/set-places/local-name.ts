// A session's Set has one name for everybody, chosen by any peer. Here it becomes a legal file name.
import { SET_NAME_MAX } from '@vantoro/core'

// oxlint-disable-next-line no-control-regex
const WIN_FORBIDDEN = /[<>:"/\\|?*\u0000-\u001f]/g
// oxlint-disable-next-line no-control-regex
const MAC_FORBIDDEN = /[:/\u0000]/g
const WIN_RESERVED = /^(?:con|prn|aux|nul|(?:com|lpt)[0-9¹²³])(?= *(?:\.|$))/i
/** Outside Windows a file name holds 255 bytes, and "-999 Project" may be added. */
const NAME_BYTES_MAX = 243

export type NameChange = 'characters' | 'ends' | 'reserved' | 'shortened'

export interface LocalSetName {
  /** Without ".als". */
  name: string
  /** Why it differs from the session's name. */
  changes: NameChange[]
}

const utf8Length = (text: string): number => Buffer.byteLength(text)

/** The longest start of whole characters that fits, without dots or white space at its end. */
export function cut(text: string, max: number, bytes: boolean): string {
  let [kept, length] = ['', 0]
  for (const character of text) {
    length += bytes ? utf8Length(character) : character.length
    if (length > max) break
    kept += character
  }
  return kept.replace(/[.\s]+$/, '')
}

/** Null when no legal name is left. */
export function localSetName(
  given: string,
  platform: NodeJS.Platform,
  max = SET_NAME_MAX,
): LocalSetName | null {
  const [windows, mac] = [platform === 'win32', platform === 'darwin']
  const changes = new Set<NameChange>()
  let name = given.normalize('NFC').trim()
  const change = (why: NameChange, next: string): void => {
    if (next !== name) changes.add(why)
    name = next
  }
  const shorten = (limit: number, bytes: boolean): void => {
    if ((bytes ? utf8Length(name) : name.length) > limit)
      change('shortened', cut(name, limit, bytes))
  }
  const unreserve = (): void => change('reserved', name.replace(WIN_RESERVED, '$&_'))

  change('characters', name.replace(windows ? WIN_FORBIDDEN : MAC_FORBIDDEN, '_'))
  if (mac) change('characters', name.replace(/^\./, '_'))
  if (windows) {
    change('ends', name.replace(/[. ]+$/, ''))
    unreserve()
  }
  shorten(Math.min(max, SET_NAME_MAX), mac)
  // A cut may leave a reserved name.
  if (windows) unreserve()
  else shorten(NAME_BYTES_MAX, true)
  return /^[._ ]*$/.test(name) ? null : { name, changes: [...changes] }
}

const SYSTEMS: Partial<Record<NodeJS.Platform, string>> = { win32: 'Windows', darwin: 'macOS' }

export function changesWords(changes: readonly NameChange[], platform: NodeJS.Platform): string {
  const system = SYSTEMS[platform] ?? 'this computer'
  const words: [NameChange, string][] = [
    [
      'characters',
      `${system} doesn't allow some of its characters in a file name (they are "_" here)`,
    ],
    ['ends', `${system} drops a dot or a space at the end of a file name`],
    ['reserved', `it is a name ${system} keeps for itself`],
    ['shortened', 'it is too long for the folder it is in'],
  ]
  return words.flatMap(([change, text]) => (changes.includes(change) ? text : [])).join('; ')
}

export const sameSetName = (a: string, b: string): boolean =>
  a.normalize('NFC') === b.normalize('NFC')

/** Whether Live's Set, called `mine`, goes by the session's local name. */
export const isSessionsSet = (mine: string, local: string, platform: NodeJS.Platform): boolean =>
  sameSetName(mine, local) || localSetName(mine, platform)?.name === local
