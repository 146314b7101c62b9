// What all of Live's files share: the root that names the Live that wrote them, and their line ends.
import type { Player } from '../script/add-ons.ts'
import { formatOf } from '../install.ts'
import { Refusal } from '../set/objects.ts'
import { findFiles, placeFiles } from './file-refs.ts'
import { XmlElement, printXml, readXmlFile } from './xml.ts'

export interface SaveOptions {
  /** The app's Players, which are no part of the Set's tree. */
  players?: readonly Player[]
  version: string
  minor: number
  /** Live on Windows ends its lines with CRLF. */
  windows: boolean
  /** Written by a Live without the Remote Script: nothing says which track is which. */
  older?: boolean
}

const OLDEST_LIVE = 11

/** Live's version in two bytes: 3074 is 12.2. */
export const protectionNumber = (minor: number): number => 12 * 256 + minor

/** `path` is where the file will lie: its samples are named from there. */
export function printDocument(content: XmlElement, path: string, options: SaveOptions): string {
  const root = new XmlElement('Ableton', {
    MajorVersion: 5,
    MinorVersion: formatOf(options.minor),
    SchemaChangeCount: 3,
    Creator: `Ableton Live ${options.version}`,
    Revision: '',
  })
  root.kids.push(content)
  placeFiles(root, path)
  return printXml(root, options.windows ? '\r\n' : '\n')
}

/** The one element that a file holds. */
export function readDocument(path: string): XmlElement {
  const root = readXmlFile(path)
  const content = root.kids[0]
  if (root.tag !== 'Ableton' || !content) {
    throw new Refusal('unreadable', 'The file is none of Live’s')
  }
  const { MinorVersion = '', Creator = 'an older Live' } = root.attributes
  if (parseInt(MinorVersion) < OLDEST_LIVE) {
    throw new Refusal(
      'unreadable',
      `The file was saved by ${Creator}: this Live reads those of Live ${OLDEST_LIVE} and later`,
    )
  }
  findFiles(root, path)
  return content
}
