// Files that hold one object of a Set: a device, a clip or a groove. Each is a Set's head around the one
// element.
import { writeFileSync } from 'node:fs'
import { gzipSync } from 'node:zlib'
import type { Inside, LiveObject, Props } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import { ObjectReader } from './read-objects.ts'
import type { SaveOptions } from './file-writer.ts'
import { ObjectWriter } from './write-objects.ts'
import { readXmlFile, type XmlElement } from './xml.ts'

function elementOf(path: string): XmlElement | null {
  try {
    return readXmlFile(path).kids[0] ?? null
  } catch {
    return null
  }
}

export function readDevice(
  set: OpenSet,
  path: string,
): { props: Props; inside: Inside | undefined } | null {
  const element = elementOf(path)
  return element && new ObjectReader(set).device(element, 'preset')
}

export function readClip(set: OpenSet, path: string): { props: Props; notes: Props[] } | null {
  const element = elementOf(path)
  if (!element || !['MidiClip', 'AudioClip'].includes(element.tag)) return null
  const { props, notes } = new ObjectReader(set).clipProps(element, {})
  return { props, notes: notes.map(([, note]) => note) }
}

export function readGroove(set: OpenSet, path: string): Props | null {
  const element = elementOf(path)
  return element?.tag === 'Groove' ? new ObjectReader(set).named(element, 'groove') : null
}

/** Writes one object, and says how large the file is. */
export function writeObject(
  set: OpenSet,
  object: LiveObject,
  path: string,
  options: SaveOptions,
): number {
  const writer = new ObjectWriter(set, options)
  const text = writer.file(() => {
    if (object.type === 'device') writer.device(object)
    else if (object.type === 'clip') writer.clip(object)
    else writer.groove(object)
  })
  const bytes = gzipSync(text)
  writeFileSync(path, bytes)
  return bytes.length
}
