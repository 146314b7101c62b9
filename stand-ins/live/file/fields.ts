// Properties that are one element each, read and written by one table for both ways.
import { parseJson, valuesEqual, type Json } from '@vantoro/core'
import { keySpec } from '../set/keys.ts'
import type { ObjectType, Props } from '../set/objects.ts'
import { renameKey, renameValue, type Rename } from '../set/references.ts'
import type { Scalar, XmlElement } from './xml.ts'

export interface Codec {
  write(value: Json): Scalar
  read(text: string): Json
}

/** From a property to its path, with a codec where the file says it otherwise than the script. */
export type Fields = Record<string, string | readonly [path: string, Codec]>

export const scalarOf = (text: string): Scalar =>
  text === 'true' || text === 'false' ? text === 'true' : Number(text)

export const COLOR: Codec = {
  write: (color) => (color as number | null) ?? -1,
  read: (text) => (Number(text) < 0 ? null : Number(text)),
}

export const INFO: Codec = {
  write: (info) => (info as string | null) ?? '',
  read: (text) => text || null,
}

export function writeFields(element: XmlElement, fields: Fields, props: Props): void {
  for (const [key, field] of Object.entries(fields)) {
    const value = props[key]
    if (value === undefined) continue
    if (typeof field === 'string') element.put({ [field]: value as Scalar })
    else element.put({ [field[0]]: field[1].write(value) })
  }
}

/** Each value as Live holds it; one that it doesn't take is left out. */
export function readFields(
  element: XmlElement,
  fields: Fields,
  type: ObjectType,
  of: Props = {},
): Props {
  const props: Props = {}
  for (const [key, field] of Object.entries(fields)) {
    const text = element.valueAt(typeof field === 'string' ? field : field[0])
    if (text === undefined) continue
    const spec = keySpec(type, key, of)
    const value =
      typeof field === 'string'
        ? (spec?.keep(text, Infinity) ?? spec?.keep(scalarOf(text), Infinity))
        : spec?.keep(field[1].read(text), Infinity)
    if (value !== undefined) props[key] = value
  }
  return props
}

/**
 * No real file shows where Live keeps these: each that differs from what a reader would assume stands
 * in a `Setting`, an element of our own.
 */
export function writeUnseen(
  element: XmlElement,
  { type, props }: { type: ObjectType; props: Props },
  assumed: Props,
  mark: Rename,
): void {
  const settings = Object.entries(props)
    .filter(([key, value]) => !key.startsWith('_') && !valuesEqual(value, assumed[key] ?? null))
    // An override ends with the Set: opened again, every control follows its lane.
    .filter(([key]) => !key.startsWith('ov:'))
    .map(([key, value]) => ({
      Name: renameKey(key, mark),
      Value: JSON.stringify(renameValue(type, key, value, mark)),
    }))
  for (const setting of settings.toSorted((a, b) => (a.Name < b.Name ? -1 : 1))) {
    element.append('Setting', setting)
  }
}

export function readUnseen(element: XmlElement, type: ObjectType, unmark: Rename): Props {
  const props: Props = {}
  for (const { tag, attributes } of element.kids) {
    const value = tag === 'Setting' ? (parseJson(attributes.Value ?? '') as Json) : undefined
    if (value === undefined) continue
    const key = renameKey(attributes.Name ?? '', unmark)
    props[key] = renameValue(type, key, value, unmark)
  }
  return props
}

/** The properties that pass a test of their key. */
export const pick = (props: Props, keys: RegExp): Props =>
  Object.fromEntries(Object.entries(props).filter(([key]) => keys.test(key)))
