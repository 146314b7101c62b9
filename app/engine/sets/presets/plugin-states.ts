// The states of the plug-ins in a preset: untrusted input to native code when a collaborator wrote them.
import { PLUGIN_CLASSES, entriesOf, fileChains } from './rack-file.ts'
import type { FileEntry } from './rack-file.ts'
import { replaceEach, replaceSpans } from './spans.ts'
import type { SpanEdit } from './spans.ts'

/** Wherever they stand: Live may find a plug-in where the walk over the chains doesn't. */
const STATES = /(<(ProcessorState|ControllerState|Buffer)(?:\s[^>]*)?(?<!\/)>)([^]*?)(?=<\/\2\s*>)/g

/** Live may write one without a state as an empty tag. */
const STATE_ELEMENTS =
  /<(ProcessorState|ControllerState|Buffer)(?:\s[^>]*)?(?:(?<=\/)>|(?<!\/)>[^]*?<\/\1\s*>)/g

const CONTAINER = 'KTV3'
const CONTAINER_HEAD = 16

/** But for those at the paths of `kept`. */
export function withoutPluginStates(xml: string, kept: ReadonlySet<string> = new Set()): string {
  const bare = replaceEach(xml, STATES, ([, tag]) => tag!)
  return withStatesOf(bare, xml, new Map(Array.from(kept, (path) => [path, path])))
}

/** By inner path, the plug-ins of a rack. */
export function pluginsOf(xml: string): Map<string, FileEntry> {
  const entries = entriesOf(fileChains(xml)?.chains ?? [])
  return new Map(Array.from(entries).filter(([, { cls }]) => PLUGIN_CLASSES.has(cls)))
}

export interface PresetState {
  /** As Live saves a plug-in's state by itself. */
  bytes: Buffer
  /** The part that its state word counts. */
  sound: Buffer
}

export function pluginStateAt(xml: string, path: string): PresetState | undefined {
  const { start = 0, end = 0 } = pluginsOf(xml).get(path) ?? {}
  return pluginStateIn(xml.slice(start, end))
}

/** `xml` is that of one plug-in. */
export function pluginStateIn(xml: string): PresetState | undefined {
  const parts = new Map<string, Buffer>()
  for (const { 2: name = '', 3: hex = '' } of xml.matchAll(STATES))
    parts.set(name, Buffer.from(hex.replace(/\s+/g, ''), 'hex'))
  const whole = parts.get('Buffer')
  if (whole?.length) return { bytes: whole, sound: whole }
  const sound = parts.get('ProcessorState')
  if (!sound?.length) return undefined
  const controller = parts.get('ControllerState') ?? Buffer.alloc(0)
  const head = Buffer.alloc(CONTAINER_HEAD)
  head.write(CONTAINER, 'latin1')
  for (const [index, value] of [1, sound.length, controller.length].entries())
    head.writeUInt32LE(value, 4 * (index + 1))
  return { bytes: Buffer.concat([head, sound, controller]), sound }
}

/** Gives plug-ins the states that they have in another preset. `places`: from their paths to those there. */
export function withStatesOf(
  xml: string,
  source: string,
  places: ReadonlyMap<string, string>,
): string {
  if (places.size === 0) return xml
  const there = pluginsOf(source)
  const edits: SpanEdit[] = []
  for (const [path, { start, end }] of pluginsOf(xml)) {
    const from = there.get(places.get(path) ?? '')
    if (!from) continue
    const states = new Map<string, string>()
    for (const { 0: element, 1: name = '' } of source
      .slice(from.start, from.end)
      .matchAll(STATE_ELEMENTS))
      states.set(name, element)
    const text = xml
      .slice(start, end)
      .replace(STATE_ELEMENTS, (element, name: string) => states.get(name) ?? element)
    edits.push({ start, end, text })
  }
  return replaceSpans(xml, edits)
}
