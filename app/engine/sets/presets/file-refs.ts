// The `FileRef` elements by which Live's presets and Sets name files, and what kinds of file they name.
import { SHA256_RE } from '@vantoro/core'
import { escapeXml, unescapeXml } from '../../live/index.ts'
import { safeFileName } from '../../storage/index.ts'
import type { FileRefBlock, PackRef, PackSample } from './types.ts'

/** With a SHA-256 behind it, the `Path` of a shared file in a template. */
export const PLACEHOLDER = 'kestrin-file:'

const AUDIO_EXTENSIONS: ReadonlySet<string> = new Set(
  '.wav .aif .aiff .aifc .flac .ogg .opus .mp3 .m4a .aac .mp4 .wma'.split(' '),
)

/** Values of `RelativePathType`. */
export const BY_PATH = 0
export const IN_PACK = 5
export const IN_LIVE = 7

const OPENINGS = /<(?:(PresetRef|LastPresetRef|OriginalFileRef)|FileRef(?: Id="\d+")?)>/g
const LAST_CODE_POINT = 0x10ffff
const LONGEST_STEM = 80

export function scanFileRefs(xml: string): FileRefBlock[] {
  const blocks: FileRefBlock[] = []
  /** Without this, a text full of unclosed tags would be searched to its end for each of them. */
  const unclosed = new Set<string>()
  const openings = new RegExp(OPENINGS)
  let presetRefEnd = 0
  let originEnd = 0
  for (let match; (match = openings.exec(xml));) {
    const start = match.index
    const name = match[1] ?? 'FileRef'
    const close = unclosed.has(name) ? -1 : xml.indexOf(`</${name}>`, start)
    const end = close + `</${name}>`.length
    if (close < 0) unclosed.add(name)
    else if (name === 'OriginalFileRef') originEnd = end
    else if (name !== 'FileRef') presetRefEnd = Math.max(presetRefEnd, end)
    else {
      const place = { start, end, inPresetRef: start < presetRefEnd, isOrigin: start < originEnd }
      blocks.push({ ...place, ...fieldsOf(xml.slice(start, end)) })
      openings.lastIndex = end
    }
  }
  return blocks
}

export function fieldsOf(element: string) {
  const text = (name: string): string => fieldOf(element, name) ?? ''
  const number = (name: string): number => Number(text(name)) || 0
  return {
    relType: number('RelativePathType'),
    path: text('Path'),
    pack: text('LivePackName'),
    packId: text('LivePackId'),
    relPath: text('RelativePath'),
    size: number('OriginalFileSize'),
    crc: number('OriginalCrc'),
  }
}

/** Unlike `unescapeXml` it never throws: a character that doesn't exist decodes to nothing. */
export function unescapeXmlValue(text: string): string {
  if (!text.includes('&')) return text
  return text.replace(/&(?:\w+|#(\d+)|#(x[0-9a-fA-F]+));/g, (reference, decimal, hex) => {
    const code = Number(decimal ?? (hex === undefined ? 1 : `0${hex}`))
    return code === 0 || code > LAST_CODE_POINT ? '' : unescapeXml(reference)
  })
}

/** Where the first child of that name has its value, with the quotes: Live puts `a"b` in single ones. */
function valueSpan(element: string, name: string): [start: number, end: number] | null {
  const opening = `<${name} Value=`
  const at = element.indexOf(opening)
  const start = at + opening.length
  const end = at < 0 ? -1 : element.indexOf(element.charAt(start), start + 1)
  return end < 0 ? null : [start, end + 1]
}

export function fieldOf(element: string, name: string): string | null {
  const span = valueSpan(element, name)
  return span && unescapeXmlValue(element.slice(span[0] + 1, span[1] - 1))
}

/** A child that is missing stays missing. */
export function setField(element: string, name: string, value: string): string {
  const span = valueSpan(element, name)
  return span
    ? `${element.slice(0, span[0])}"${escapeXml(value)}"${element.slice(span[1])}`
    : element
}

export const setFields = (element: string, fields: Record<string, string | number>): string =>
  Object.entries(fields).reduce((text, [name, value]) => setField(text, name, `${value}`), element)

export const packBlock = (element: string, pack: PackRef, path: string): string =>
  setFields(element, {
    RelativePathType: pack.relType,
    RelativePath: pack.relPath,
    Path: path,
    LivePackName: pack.packName,
    LivePackId: pack.packId,
  })

// Paths in presets come from every system, whichever this one is.

export const lastSegment = (path: string): string =>
  path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1)

export function extensionOf(path: string): string {
  const name = lastSegment(path)
  const dot = name.lastIndexOf('.')
  return dot > 0 ? name.slice(dot) : ''
}

export const isAudioName = (path: string): boolean =>
  AUDIO_EXTENSIONS.has(extensionOf(path).toLowerCase())
export const isPatchName = (path: string): boolean => extensionOf(path).toLowerCase() === '.amxd'
export const isAbsolutePath = (path: string): boolean => /^(?:[A-Za-z]:)?[/\\]/.test(path)
/** A relative path that leads to nothing outside the folder that it starts from. */
export const staysInside = (path: string): boolean =>
  path !== '' &&
  !isAbsolutePath(path) &&
  path.split(/[/\\]/).every((name) => !name.includes(':') && !/^\.\.[. ]*$/.test(name))
export function placeholderSha(path: string): string | undefined {
  const sha = path.slice(PLACEHOLDER.length)
  return path.startsWith(PLACEHOLDER) && SHA256_RE.test(sha) ? sha : undefined
}

/** Windows finds any file behind more than the hash: "kestrin-file:x/../../secret.wav". */
export const isPlaceholder = (path: string): boolean => placeholderSha(path) !== undefined

/** A device's name as the stem of a file's. */
export const fileStem = (name: string): string =>
  safeFileName(name.replace(/[/\\]/g, '_')).slice(0, LONGEST_STEM).toWellFormed()

/** False for a note of where a device or a sample once came from. */
export const isInUse = (block: FileRefBlock): boolean => !block.inPresetRef && !block.isOrigin

/** One on another drive than the preset or the Set has no relative path: its whole path alone names it. */
export const isUserSample = ({ path, pack, relType, isOrigin }: FileRefBlock): boolean =>
  !isOrigin &&
  pack === '' &&
  ![IN_PACK, IN_LIVE].includes(relType) &&
  (relType !== BY_PATH || isAbsolutePath(path)) &&
  isAudioName(path)

export const isPackAudio = ({ packId, pack, relPath, path }: ReturnType<typeof fieldsOf>) =>
  (packId !== '' || pack !== '') && isAudioName(relPath || path)
export const isPackSample = (block: FileRefBlock): boolean => isInUse(block) && isPackAudio(block)

/** A bare file name that Live failed to resolve. */
export const isUnresolvedSample = (block: FileRefBlock): boolean =>
  isInUse(block) &&
  block.relType === BY_PATH &&
  block.packId === '' &&
  block.pack === '' &&
  !isPlaceholder(block.path) &&
  !isAbsolutePath(block.path) &&
  isAudioName(block.path)

export const isSharedPatch = ({ path, relType, isOrigin }: FileRefBlock): boolean =>
  !isOrigin && relType !== IN_LIVE && isPatchName(path)

/** References with the same key are taken for the same file. */
export const sampleKey = ({ size, crc }: { size: number; crc: number }): string | null =>
  size > 0 || crc > 0 ? `${size}:${crc}` : null

export const packRefOf = ({ relType, relPath, pack, packId }: FileRefBlock): PackRef => ({
  relType: relType === BY_PATH ? IN_PACK : relType,
  relPath,
  packName: pack,
  packId,
})

export function packSampleOf(block: FileRefBlock): PackSample {
  const sha = placeholderSha(block.path)
  return { pack: packRefOf(block), ...(sha && { sha }), size: block.size, crc: block.crc }
}
