// Files that hold one object of a Set: a device, a clip or a groove.
import { writeFileSync } from 'node:fs'
import { gzipSync } from 'node:zlib'
import type { LiveObject } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import { clipElement, clipEnvelopes, isClip, readClipElement, type ReadClip } from './clips.ts'
import { isRackClass, type Device } from './devices.ts'
import { printDocument, readDocument, type SaveOptions } from './document.ts'
import { envelopeElement } from './envelopes.ts'
import { findPackFiles } from './file-refs.ts'
import { grooveElement, readGrooveElement, type ReadGroove } from './grooves.ts'
import { Ids, placesIn } from './ids.ts'
import { isPointee } from './parameters.ts'
import { toRackPreset, unwrap } from './rack-presets.ts'
import { readWholeDevice, writeWholeDevice } from './racks.ts'
import { renameRoutedTracks } from './routings.ts'
import type { XmlElement } from './xml.ts'

function elementOf(path: string): XmlElement | null {
  try {
    return readDocument(path)
  } catch {
    return null
  }
}

/** A preset whose pack or sample is gone loads without it; `warnings` takes what Live says of that. */
export function readDevice(set: OpenSet, path: string, warnings: string[] = []): Device | null {
  const preset = elementOf(path)
  const device = preset && unwrap(preset)
  if (!device?.at('On')) {
    warnings.push(`preset: ${path} can’t be read`)
    return null
  }
  warnings.push(...findPackFiles(device, set.options.rig.packs))
  return readWholeDevice(device, set.options, new Ids(set.options.newId).unmark)
}

/** Without its groove, which the file names by its number in another Set. */
export function readClip(path: string): ReadClip | null {
  const element = elementOf(path)
  if (!element || !isClip(element)) return null
  const { props, ...rest } = readClipElement(element, {})
  const { groove: _, grooveId: __, ...own } = props
  return { props: own, ...rest }
}

export function readGroove(path: string): ReadGroove | null {
  const element = elementOf(path)
  return element?.tag === 'Groove' ? readGrooveElement(element) : null
}

function devicePreset({ props, inside = {} }: LiveObject, minor: number): XmlElement {
  // What a device maps or listens to lies outside it, and so outside its preset.
  const own = Object.entries(props).filter(([key]) => !/^mx:|routing_(?:type|channel)$/.test(key))
  const device = writeWholeDevice({ props: Object.fromEntries(own), inside }, minor, placesIn())
  renameRoutedTracks(device, () => undefined)
  device.walk((element) => {
    if (isPointee(element)) element.attributes.Id = '0'
  })
  delete device.attributes.Id
  return isRackClass(device.tag) ? toRackPreset(device, minor) : device
}

function clipCopy({ tree }: OpenSet, clip: LiveObject, minor: number): XmlElement {
  const element = clipElement(tree, clip, minor)
  for (const [i, lane] of clipEnvelopes(tree, clip.id).entries()) {
    element.make('Envelopes/Envelopes').list(envelopeElement(lane, String(i + 1)))
  }
  return element
}

/** Writes one object, and says how large the file is. */
export function writeObject(
  set: OpenSet,
  object: LiveObject,
  path: string,
  options: SaveOptions,
): number {
  const element =
    object.type === 'device'
      ? devicePreset(object, options.minor)
      : object.type === 'clip'
        ? clipCopy(set, object, options.minor)
        : grooveElement(object)
  const bytes = gzipSync(printDocument(element, path, options))
  writeFileSync(path, bytes)
  return bytes.length
}
