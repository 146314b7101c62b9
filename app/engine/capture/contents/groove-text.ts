// A groove's file: Live's XML with a clip, and after it a note of where the groove came from.
import {
  IN_PACK,
  fieldOf,
  fillTemplate,
  presetBytes,
  presetXml,
  replaceSpans,
} from '../../sets/index.ts'
import type { Span } from '../../sets/index.ts'
import { shortFileName } from './manager-parts.ts'

const CLIP_END = '</Clip>'

export interface GrooveSource {
  relType: number
  pack: string
  browser: string
}

/** Undefined for bytes that are no groove. */
export function grooveXml(bytes: Uint8Array): string | undefined {
  try {
    const xml = presetXml(bytes)
    return xml.includes('<Groove>') && xml.includes('<Ableton') ? xml : undefined
  } catch {
    return undefined
  }
}

const grooveTail = (xml: string): string => xml.slice(Math.max(0, xml.lastIndexOf(CLIP_END)))

function sourceSpan(xml: string): Span | null {
  const tail = grooveTail(xml)
  const source = /<SourceContext>[^]*?<\/SourceContext>(?=\s*<\/Groove>)/.exec(tail)
  if (!source) return null
  const start = xml.length - tail.length + source.index
  return { start, end: start + source[0].length }
}

export function grooveSource(xml: string): GrooveSource | null {
  const span = sourceSpan(xml)
  const body = span ? xml.slice(span.start, span.end) : ''
  if (!body.includes('<FileRef')) return null
  return {
    relType: Math.trunc(Number(fieldOf(body, 'RelativePathType'))) || 0,
    pack: fieldOf(body, 'LivePackId') ?? '',
    browser: fieldOf(body, 'BrowserContentPath') ?? '',
  }
}

export const isLibraryGroove = ({ relType, pack }: GrooveSource): boolean =>
  relType === IN_PACK && pack !== ''

/** The source names a place on this computer, and stays here. */
export function sharedGrooveBytes(bytes: Uint8Array): Uint8Array {
  const xml = grooveXml(bytes)
  if (!xml?.includes(CLIP_END)) return bytes
  const span = sourceSpan(xml)
  return presetBytes(span ? replaceSpans(xml, [{ ...span, text: '<SourceContext />' }]) : xml)
}

/** A collaborator's file as this Live gets it: nothing of one that can't be read. */
export function loadableGrooveBytes(bytes: Uint8Array): Uint8Array {
  try {
    return presetBytes(fillTemplate(presetXml(bytes)), 1)
  } catch {
    return new Uint8Array()
  }
}

/** Live names a groove after its file. */
export const grooveFileName = (name: string | undefined): string =>
  `${shortFileName(name || 'Groove', 80)}.agr`
