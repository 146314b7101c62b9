// Answers the planner for a device that has a preset: which files must be fetched first, or which file
// this Live is to load.
import { join } from 'node:path'
import { errorCode, isFileRef, messageOf } from '@vantoro/core'
import type { DocNode, FileRef } from '@vantoro/core'
import { maxUnloadableMessage, textProp } from '../../../context/index.ts'
import type { InnerPlugin, PackFileRef, PresetPlan } from '../../../context/index.ts'
import { isMaxClass, liveMaxDevicesReady, liveMaxRacksReady } from '../../../live/index.ts'
import { isPatchName, pluginsOf } from '../../../sets/index.ts'
import type { PackSample } from '../../../sets/index.ts'
import { deviceName } from '../../../setup/index.ts'
import { lockedFile } from '../../../storage/index.ts'
import { FileFormats } from '../file-format.ts'
import type { LocalCopies, ManagerContext } from '../manager-parts.ts'
import type { FileFinder } from './file-finder.ts'
import type { LoadRecords } from './load-records.ts'
import { MadePresets } from './made-presets.ts'
import { packNotices } from './pack-notices.ts'
import { patchFile } from './patch-copies.ts'
import { presetFilesOf } from './template-index.ts'
import type { TemplateIndex } from './template-index.ts'

export interface PackReport {
  deviceId: string
  text: string
}

export interface ResolverParts {
  ctx: ManagerContext
  samples: LocalCopies
  records: LoadRecords
  finder: FileFinder
  index: TemplateIndex
  /** The storage folder. */
  dir: string
  report: ((report: PackReport) => void) | undefined
  /** The plug-ins' states in the preset may not enter Live with it. */
  isStateless: (preset: FileRef) => boolean
  /** This Live saved it. */
  isOwn: (preset: FileRef) => boolean
}

const shownName = (node: DocNode, otherwise: string): string =>
  textProp(node, 'name') || deviceName(textProp(node, 'className') ?? '') || otherwise

const PASSING: ReadonlySet<unknown> = new Set(['ENOSPC', 'ENOENT', 'ENOTDIR'])

export class PresetResolver {
  private readonly parts: ResolverParts
  private readonly made: MadePresets
  private readonly formats = new FileFormats()
  private readonly told = new Set<string>()
  /** By the preset's SHA-256, the inner paths of plug-ins that this Live lacks. */
  private readonly keptStates = new Map<string, ReadonlySet<string>>()
  /** By the preset's SHA-256, where its file has plug-ins. */
  private readonly pluginPaths = new Map<string, string>()

  constructor(parts: ResolverParts) {
    this.parts = parts
    this.made = new MadePresets(parts.ctx, join(parts.dir, 'presets', 'in'))
  }

  resolve(node: DocNode): PresetPlan {
    const { ctx, samples } = this.parts
    const { preset, className } = node.props
    if (!isFileRef(preset)) return { kind: 'error', message: 'the device has no preset' }
    if (isMaxClass(className) && !liveMaxDevicesReady(ctx.bridge.welcome)) {
      const message = maxUnloadableMessage(textProp(node, 'name') || preset.name)
      return { kind: 'error', code: 'max_unloadable', message }
    }
    try {
      const template = samples.cachedPath(preset)
      if (template) return this.fromTemplate(node, preset, template)
      // Only the template tells which pack files this Live has itself.
      const others = this.listedFiles(node).filter((ref) => !ref.pack && !this.placeOf(ref))
      return { kind: 'need', refs: [{ ref: preset, cache: true }, ...others.map(toFetch)] }
    } catch (error) {
      // Live would keep the old contents for good because a virus scanner looked at the new file, or because
      // the drive with it was unplugged at that moment.
      const waits = PASSING.has(errorCode(error)) || lockedFile(error, ctx.computer.platform)
      if (waits) return { kind: 'need', refs: [] }
      return { kind: 'error', message: `the preset can't be made ready (${messageOf(error)})` }
    }
  }

  formatOf(preset: FileRef): number | null {
    const template = this.parts.samples.cachedPath(preset)
    return template ? this.formats.numberOf(preset.sha256, template) : null
  }

  isTooNew(preset: FileRef): boolean {
    const { ctx, samples } = this.parts
    const template = samples.cachedPath(preset)
    return !!template && !this.formats.check(preset.sha256, template, ctx.bridge.welcome).ok
  }

  /**
   * Live runs nothing of a plug-in that it lacks, and keeps the state that its Set has for it: the preset
   * is loaded once more, with those. Only if Live and the file agree on which plug-ins there are.
   */
  noteInside({ id, props: { preset } }: DocNode, inners: readonly InnerPlugin[]): boolean {
    const { index, records, isStateless } = this.parts
    const missing = inners.filter((inner) => inner.missing).map(({ path }) => path)
    if (missing.length === 0 || !isFileRef(preset) || !isStateless(preset)) return false
    const isLoaded = records.loadedOf(id) === preset.sha256
    if (!isLoaded || this.keptStates.has(preset.sha256)) return false
    const inFile =
      this.pluginPaths.get(preset.sha256) ??
      index.read(preset, (xml) => [...pluginsOf(xml).keys()].sort().join())
    if (inFile === undefined) return false
    this.pluginPaths.set(preset.sha256, inFile)
    const inLive = inners.map(({ path }) => path)
    if (inFile !== inLive.sort().join()) return false
    this.noteKept(preset, missing)
    records.noteGaveWay(id)
    return true
  }

  noteKept({ sha256 }: FileRef, missing: readonly string[]): void {
    this.keptStates.set(sha256, new Set(missing))
  }

  private fromTemplate(node: DocNode, preset: FileRef, template: string): PresetPlan {
    const { index, records } = this.parts
    const tooNew = this.tooNew(node, preset, template)
    records.noteNewer(node.id, tooNew !== null)
    if (tooNew) return { kind: 'error', message: tooNew }

    const { packFiles, lacking } = this.sortPackSamples(index.packSamplesOf(preset) ?? [])
    const listed = this.listedFiles(node).filter(({ sha256 }) => !packFiles.has(sha256))
    const places = listed.map((ref) => ({ ref, path: this.placeOf(ref) }))
    const absent = places.filter(({ path }) => !path)
    if (absent.length > 0) return { kind: 'need', refs: absent.map(({ ref }) => toFetch(ref)) }

    const local = new Map(places.map(({ ref, path }) => [ref.sha256, this.loadable(ref, path!)]))
    const name = textProp(node, 'name') || textProp(node, 'className') || 'device'
    const { file, cut, beyond } = this.made.materialize({
      preset,
      template,
      name,
      local,
      packFiles,
      withStates: this.parts.isStateless(preset)
        ? (this.keptStates.get(preset.sha256) ?? new Set())
        : undefined,
      isOwn: this.parts.isOwn(preset),
    })
    records.notePartial(node.id, preset.sha256, cut)
    this.tellPacks(node, listed, lacking)
    return { kind: 'path', path: file, ...(beyond.found.length > 0 && { beyond }) }
  }

  /** Without the patches of Max devices that will be cut. */
  private listedFiles(node: DocNode): PackFileRef[] {
    const loadsMax = liveMaxRacksReady(this.parts.ctx.bridge.welcome)
    return presetFilesOf(node).filter(({ name }) => loadsMax || !isPatchName(name))
  }

  private placeOf(ref: FileRef): string | null | undefined {
    const { samples } = this.parts
    return isPatchName(ref.name) ? samples.cachedPath(ref) : samples.localPath(ref)
  }

  private loadable(ref: FileRef, path: string): string {
    const { samples, dir } = this.parts
    const isOurCopy = isPatchName(ref.name) && samples.copyOf(path)
    return isOurCopy ? patchFile(join(dir, 'patches'), ref, path) : path
  }

  /** `packFiles`: by SHA-256, the shared files that this Live's packs have too. */
  private sortPackSamples(samples: readonly PackSample[]) {
    const packFiles = new Map<string, string>()
    const lacking: PackSample[] = []
    for (const sample of samples) {
      if (sample.sha && packFiles.has(sample.sha)) continue
      const path = this.parts.finder.packFileHere(sample)
      if (!path) lacking.push(sample)
      else if (sample.sha) packFiles.set(sample.sha, path)
    }
    return { packFiles, lacking: lacking.filter(({ sha }) => !sha || !packFiles.has(sha)) }
  }

  /** The notice for a preset of a format that this Live doesn't read. */
  private tooNew(node: DocNode, preset: FileRef, template: string): string | null {
    const { welcome } = this.parts.ctx.bridge
    const format = this.formats.check(preset.sha256, template, welcome)
    if (format.ok) return null
    const live = welcome?.live.version ? `Live ${welcome.live.version}` : 'Live'
    const advice = format.writer ? ` Update Live to ${format.writer} to have it.` : ''
    return `“${shownName(node, 'This device')}” can't be loaded in your ${live}: ${format.why}. It is made here without what is inside it (its name and knobs only), and stays complete in the session for everyone.${advice}`
  }

  private tellPacks(node: DocNode, listed: FileRef[], lacking: PackSample[]): void {
    const { ctx, records, finder, report } = this.parts
    const device = shownName(node, 'device')
    const author = records.authorOf(node.id) ?? 'a collaborator'
    for (const { pack, code, count, message } of packNotices(
      { device, author, listed, lacking },
      finder,
    )) {
      const key = [node.id, pack, code, count].join(' ')
      if (this.told.has(key)) continue
      this.told.add(key)
      ctx.problem({ nodeId: node.id, code, message })
      report?.({ deviceId: node.id, text: message })
    }
  }
}

/** Samples go into the Set's project; patches are copied from the cache. */
const toFetch = (ref: FileRef) => ({ ref, cache: isPatchName(ref.name) })
