// Live can fault while it saves a rack whose plug-ins are missing here. The rack's preset is then
// written from the session's file of it, rearranged to what Live says the rack is made of now.
import { pluginIdOfValue } from '../../../context/index.ts'
import { scanXml } from '../../../live/index.ts'
import {
  PLUGIN_CLASSES,
  entriesOf,
  fileChains,
  replaceSpans,
  withDevices,
} from '../../../sets/index.ts'
import type { FileChain, FileEntry, RackFile, SpanEdit } from '../../../sets/index.ts'
import { common, liveChains } from './rack-shape.ts'
import type { LiveChain } from './rack-shape.ts'

export interface RackRewrite {
  /** The session's file of the rack. */
  xml: string
  shape: readonly unknown[]
  /** By Live's inner path. `said`: the plug-in's state word. */
  plugins: ReadonlyMap<string, { object: string; missing: boolean; said?: string | undefined }>
  /** The inner path that the file has for a plug-in object of Live. */
  fileOf(object: string): string | null | undefined
  /** The session's state word for an inner path of the file. */
  fileSaid(path: string): string | undefined
  /** The preset that Live saves of the one device at an inner path. */
  exportOf(path: string): Promise<string | null>
}

/** Its message ends the notice that the person reads. */
class Unwritable extends Error {}

const NEW_PLUGIN = "a plug-in was put into it, which this app can't write into the rack's file"
const ID_IN_FIRST_TAG = /^(<[^>]*?)\s+Id="\d+"/

export async function writeRack(input: RackRewrite): Promise<{ xml: string } | { why: string }> {
  const live = liveChains(input.shape)
  if (!live) return { why: "this computer's Live did not say what the rack is made of" }
  const file = fileChains(input.xml)
  if (!file) return { why: "the session's file of the rack can't be read" }
  try {
    const edits = await new RackWriter(input, file).chainEdits(file.chains, live, '')
    if (edits.length > 0) return { xml: replaceSpans(input.xml, edits) }
    return { why: "nothing of what the rack is made of differs from the session's file" }
  } catch (error) {
    if (error instanceof Unwritable) return { why: error.message }
    throw error
  }
}

const isPlugin = (cls: string): boolean => PLUGIN_CLASSES.has(cls)

class RackWriter {
  private readonly input: RackRewrite
  private readonly chainElements: boolean
  private readonly protection: string | undefined
  /** The file's plug-ins that no device of Live has taken yet, with their paths in the file. */
  private readonly freePlugins = new Map<FileEntry, string>()

  constructor(input: RackRewrite, { chains, chainElements }: RackFile) {
    this.input = input
    this.chainElements = chainElements
    this.protection = /<OverwriteProtectionNumber Value="(\d+)"/.exec(input.xml)?.[1]
    for (const [path, entry] of entriesOf(chains)) {
      if (isPlugin(entry.cls)) this.freePlugins.set(entry, path)
    }
  }

  /** One edit for each chain that differs. */
  async chainEdits(file: FileChain[], live: LiveChain[], prefix: string): Promise<SpanEdit[]> {
    if (file.length !== live.length || file.some(({ place }, i) => place !== live[i]!.place)) {
      throw new Unwritable('a chain of it was added or taken out')
    }
    const edits: SpanEdit[] = []
    for (const [index, chain] of file.entries()) {
      const entries = await this.entriesFor(chain, live[index]!, prefix + chain.place)
      if (entries) edits.push(withDevices(this.input.xml, chain, entries.map(numbered).join('')))
    }
    return edits
  }

  /** The texts of the chain's entries in Live's order; null when they are the file's. */
  private async entriesFor(file: FileChain, live: LiveChain, at: string): Promise<string[] | null> {
    const paired = pairedEntries(file, live)
    const texts: string[] = []
    let changed = file.entries.length !== live.classes.length
    for (const [index, cls] of live.classes.entries()) {
      const path = `${at}.${index}`
      const entry = isPlugin(cls) ? this.takePlugin(path, file, live) : paired.get(index)
      const inner = live.inner.get(index) ?? []
      const edits = entry ? await this.chainEdits(entry.chains, inner, `${path}.`) : []
      texts.push(entry ? replaceSpans(this.input.xml, edits, entry) : await this.saved(cls, path))
      changed ||= edits.length > 0 || entry !== file.entries[index]
    }
    return changed ? texts : null
  }

  private takePlugin(path: string, file: FileChain, live: LiveChain): FileEntry {
    const reported = this.input.plugins.get(path)
    const home = reported && this.input.fileOf(reported.object)
    const entry = [...this.freePlugins].find(([, at]) => at === home)?.[0] ?? onlyPlugin(file, live)
    const filePath = entry && this.freePlugins.get(entry)
    const installed = reported?.missing === false
    if (!entry || filePath === undefined) {
      const moved =
        "a plug-in inside it was moved, or can't be found in the session's file of the rack"
      throw new Unwritable(installed ? NEW_PLUGIN : moved)
    }
    const here = installed ? pluginIdOfValue(reported.said ?? '') : ''
    const there = pluginIdOfValue(this.input.fileSaid(filePath) ?? '')
    if (here && there && here !== there) {
      throw new Unwritable("a plug-in inside it is not the one the session's file has there")
    }
    this.freePlugins.delete(entry)
    return entry
  }

  /** The entry for a device that the file lacks, from what Live saves of it alone. */
  private async saved(cls: string, path: string): Promise<string> {
    const preset = await this.input.exportOf(path).catch(() => null)
    if (!preset) throw new Unwritable(`this computer's Live can't write the ${cls} put into it`)
    const device = savedElement(preset)
    if (!device) {
      const unreadable = `this computer's Live wrote the ${cls} put into it in a way this app can't read`
      throw new Unwritable(unreadable)
    }
    const { name, text } = device
    if (name === 'GroupDevicePreset') return text
    if (isPlugin(name) && !this.chainElements) throw new Unwritable(NEW_PLUGIN)
    const element = ID_IN_FIRST_TAG.test(text)
      ? text
      : `<${name} Id="0"${text.slice(name.length + 1)}`
    return this.chainElements
      ? `<AbletonDevicePreset><Device>${element}</Device></AbletonDevicePreset>`
      : wrapped(element, name, this.protection)
  }
}

/** The file's entries for Live's devices that aren't plug-ins, by their index in Live. */
function pairedEntries(file: FileChain, live: LiveChain): Map<number, FileEntry> {
  const entries = file.entries.filter(({ cls }) => !isPlugin(cls))
  const devices = [...live.classes.entries()].filter(([, cls]) => !isPlugin(cls))
  const pairs = common(
    entries.map(({ cls }) => cls),
    devices.map(([, cls]) => cls),
  )
  return new Map(pairs.map(([inFile, inLive]) => [devices[inLive]![0], entries[inFile]!]))
}

function onlyPlugin(file: FileChain, live: LiveChain): FileEntry | undefined {
  const entries = file.entries.filter(({ cls }) => isPlugin(cls))
  return entries.length === 1 && live.classes.filter(isPlugin).length === 1 ? entries[0] : undefined
}

/** The first element inside the preset's root. */
function savedElement(preset: string): { name: string; text: string } | undefined {
  const xml = preset.slice(Math.max(0, preset.indexOf('<Ableton')))
  let found: { name: string; text: string } | undefined
  let from = 0
  let depth = 0
  scanXml(xml, {
    open(_name, _attrs, start) {
      if (++depth === 2) from = start
    },
    close(name, _start, end) {
      if (depth-- === 2) found ??= { name, text: xml.slice(from, end) }
    },
  })
  return found
}

function wrapped(element: string, cls: string, protection: string | undefined): string {
  return (
    '<AbletonDevicePreset Id="0">' +
    (protection === undefined ? '' : `<OverwriteProtectionNumber Value="${protection}" />`) +
    `<Device>${element}</Device><PresetRef><AbletonDefaultPresetRef Id="0"><FileRef>` +
    '<RelativePathType Value="0" /><RelativePath Value="" /><Path Value="" /><Type Value="1" />' +
    '<LivePackName Value="" /><LivePackId Value="" /><OriginalFileSize Value="0" />' +
    '<OriginalCrc Value="0" /><SourceHint Value="" /></FileRef>' +
    `<DeviceId Name="${cls}" /></AbletonDefaultPresetRef></PresetRef></AbletonDevicePreset>`
  )
}

const numbered = (entry: string, index: number): string =>
  entry.replace(ID_IN_FIRST_TAG, (_, before: string) => `${before} Id="${index}"`)
