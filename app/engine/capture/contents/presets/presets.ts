// What racks, samplers and Max devices hold beyond their knobs travels as a preset: Live saves the
// device, its files are shared, and the preset becomes a template that every peer fills with its paths.
import { join } from 'node:path'
import { promisify } from 'node:util'
import { gzip } from 'node:zlib'
import { isFileRef, messageOf, parseNestedSoundKey, pause } from '@vantoro/core'
import type { DocNode, FileRef, SyncChange } from '@vantoro/core'
import { CONTENTS, deviceName, innerPlugins, isViewer, textProp } from '../../../context/index.ts'
import type {
  InnerPlugin,
  LeftState,
  PackFileRef,
  PreparedPreset,
  PresetManager,
  PresetPlan,
  ShareAbout,
  SharedRack,
  Wanted,
} from '../../../context/index.ts'
import { hasFeature, liveDevicesReady, needsPreset } from '../../../live/index.ts'
import type { LiveNode } from '../../../live/index.ts'
import {
  extensionOf,
  fileChains,
  fileStem,
  fillTemplate,
  holdSame,
  pluginStateAt,
  unholdDevices,
  withStatesOf,
} from '../../../sets/index.ts'
import type { FileRefBlock, PackSample } from '../../../sets/index.ts'
import { plainReason } from '../../../storage/index.ts'
import { removeLeftovers } from '../disk.ts'
import { NOT_SHARED, reportUploadFailure } from '../manager-parts.ts'
import type { LocalCopies, ManagerContext, SessionFiles } from '../manager-parts.ts'
import { ShareCopies } from '../share-copies.ts'
import { DeviceExport } from './device-export.ts'
import { FileFinder, sizeInKey } from './file-finder.ts'
import { LivePacks } from './live-packs.ts'
import { LoadRecords } from './load-records.ts'
import { PresetError, assertWanted } from './preset-error.ts'
import { makeTemplate } from './preset-files.ts'
import { PresetResolver } from './preset-resolver.ts'
import type { PackReport } from './preset-resolver.ts'
import { besideOthers, takeBackBeside } from './shared-racks.ts'
import type { SharedRackParts, UndoneChange } from './shared-racks.ts'
import { TemplateIndex, presetFilesOf } from './template-index.ts'

/** Live tells what is inside a new rack a moment after the rack itself. */
const INSIDE_READ_MS = 5000
const INSIDE_LOOK_MS = 250

export interface PresetsOptions {
  /** The first pause before Live is asked again. */
  retryMs?: number | undefined
  settleMs?: number | undefined
  packs?: Pick<LivePacks, 'rootOf'> | undefined
  /** Called for each notice about packs. */
  report?: ((report: PackReport) => void) | undefined
}

type HeldInside = Parameters<PresetManager['setHeldInside']>[0]
type InnerPlace = Parameters<PresetManager['setInnerPlace']>[0]

interface PresetText {
  xml: string
  /** Of the device, and of the file. */
  name: string
  extension: string
  /** What the session has of its files. */
  listed: PackFileRef[]
}

export class Presets implements PresetManager {
  readonly settleMs: number
  readonly records: LoadRecords
  private readonly ctx: ManagerContext
  private readonly samples: LocalCopies
  private readonly sharing: { files: SessionFiles; exports: DeviceExport } | undefined
  private readonly out: ShareCopies
  private readonly finder: FileFinder
  private readonly index: TemplateIndex
  private readonly resolver: PresetResolver
  private heldInside: HeldInside | undefined
  private innerPlace: InnerPlace | undefined
  private checksStates: (() => boolean) | undefined
  /** Those that this run had Live save. */
  private readonly own = new Set<string>()

  constructor(
    ctx: ManagerContext,
    files: SessionFiles | undefined,
    samples: LocalCopies,
    dir: string,
    { retryMs = 1500, settleMs = 1500, packs, report }: PresetsOptions = {},
  ) {
    const { bridge, clock, computer } = ctx
    const records = new LoadRecords(clock, () => ctx.client.doc)
    const livePacks = packs ?? new LivePacks({ live: () => bridge.welcome?.live, computer })
    const finder = new FileFinder(livePacks, () => bridge.welcome?.set.path)
    const index = new TemplateIndex(samples)
    const innerPlace: InnerPlace = (id, object) => this.innerPlace?.(id, object)
    this.ctx = ctx
    this.samples = samples
    this.settleMs = settleMs
    this.records = records
    this.finder = finder
    this.index = index
    this.out = new ShareCopies(ctx, join(dir, 'presets', 'out'))
    this.resolver = new PresetResolver({
      ctx,
      samples,
      records,
      finder,
      index,
      dir,
      report,
      isStateless: (preset) => this.isStateless(preset),
      isOwn: ({ sha256 }) => this.own.has(sha256),
    })
    this.sharing = files && {
      files,
      exports: new DeviceExport({ ctx, files, samples, records, retryMs, innerPlace }),
    }
    void this.out.tidy()
    removeLeftovers(ctx, join(dir, 'presets', 'in'))
  }

  get available(): boolean {
    return this.sharing !== undefined && liveDevicesReady(this.ctx.bridge.welcome)
  }

  get canReload(): boolean {
    return this.available && hasFeature(this.ctx.bridge.welcome, 'device-reload')
  }

  wants({ type, props }: LiveNode): boolean {
    const hasContents = type === 'device' && needsPreset(props, props._multisample)
    return hasContents && this.available && !isViewer(this.ctx)
  }

  /** Resolves once the files are hashed; their uploads go on. */
  async prepare(
    live: LiveNode,
    wanted: Wanted,
    written?: () => Promise<void>,
  ): Promise<PreparedPreset> {
    if (!this.sharing) throw new PresetError('unavailable', NOT_SHARED)
    const { ctx, index } = this
    const { exports } = this.sharing
    // What the person changes from here on may be missing in the file.
    const sig = textProp(live, CONTENTS)
    const heldBefore = this.heldInside?.(live.id)
    const saved = await exports.save(live, wanted)
    const chains = fileChains(saved.xml)?.chains ?? []
    ctx.ids.chains.exported(ctx.ids.toDoc(live.id), chains)
    await written?.()
    assertWanted(wanted)
    // A hold may have begun or ended while Live saved.
    const held = new Map([...(heldBefore ?? []), ...(await this.heldNow(live.id, wanted))])
    const unheld = unholdDevices(saved.xml, held)
    const xml = await this.withLeftStates(unheld, live)
    assertWanted(wanted)

    const node = ctx.client.doc.get(ctx.ids.toDoc(live.id))
    if (isFileRef(node?.props.preset)) index.packSamplesOf(node.props.preset)
    const about = { kind: 'preset', liveId: live.id, ...(sig !== undefined && { sig }) } as const
    const name = deviceName(live, 'device')
    const text = { xml, name, extension: saved.extension, listed: presetFilesOf(node) }
    const prepared = await this.share(text, about, wanted)
    if (saved.missing) this.resolver.noteKept(prepared.preset, saved.missing)
    else if (xml === unheld) this.own.add(prepared.preset.sha256)
    return prepared
  }

  /** By change: as if it had been made now, where others have changed other chains of the same rack since. */
  async besideOthers(
    changes: readonly UndoneChange[],
  ): Promise<ReadonlyMap<UndoneChange, UndoneChange>> {
    return (await this.inSharedRacks((parts) => besideOthers(changes, parts))) ?? new Map()
  }

  joinTheirs(rack: string, own: PreparedPreset, held: FileRef): Promise<SharedRack | null> {
    // To take back a change from `own` to `held` is to make the person's in the collaborator's contents.
    return this.inSharedRacks((parts) => takeBackBeside(rack, [own.preset, held], own.files, parts))
  }

  private async inSharedRacks<T>(work: (parts: SharedRackParts) => Promise<T>): Promise<T | null> {
    const { ctx, sharing } = this
    const { doc } = ctx.client
    if (!sharing) return null
    const share: SharedRackParts['share'] = (rack, xml, listed) => {
      const { name } = doc.get(rack)!.props.preset as FileRef
      const text = { xml, name: fileStem(name), extension: extensionOf(name), listed }
      return this.share(text, { kind: 'preset', liveId: ctx.ids.toLive(rack) }, () => true)
    }
    try {
      return await work({ doc, textOf: (preset) => sharing.exports.templateOf(preset), share })
    } catch (error) {
      const fields = { error: messageOf(error) }
      ctx.log.warn("changes of two people in a rack can't be kept apart", fields)
      return null
    }
  }

  private async share(
    { xml, name, extension, listed }: PresetText,
    about: ShareAbout,
    wanted: Wanted,
  ): Promise<PreparedPreset> {
    const { ctx, samples, finder, index } = this
    const { files } = this.sharing!
    const { log, folder } = ctx
    const sources = { files, samples, finder, index, log, folder, liveId: about.liveId }
    const { uploads, ...made } = await makeTemplate(sources, xml, listed, wanted)

    const bytes = await promisify(gzip)(made.template)
    const copy = await this.out.write(fileStem(name) + extension, bytes)
    const { announced, done } = this.out.announce(files, copy, wanted, about)
    const preset = await announced.catch((error) => {
      assertWanted(wanted)
      throw new PresetError('failed', `the preset could not be shared (${messageOf(error)})`, error)
    })
    void this.reportUploads(name, preset.sha256, uploads, done)
    return { ...made, preset, key: index.learn(preset.sha256, made.template) }
  }

  private async heldNow(liveId: string, wanted: Wanted): Promise<ReadonlyMap<string, boolean>> {
    for (let waited = 0; waited < INSIDE_READ_MS; waited += INSIDE_LOOK_MS) {
      const held = this.heldInside?.(liveId)
      if (held !== null) return held ?? new Map()
      await pause(this.ctx.clock, INSIDE_LOOK_MS)
      assertWanted(wanted)
    }
    return new Map()
  }

  /** One notice for the preset, however many of its files failed. */
  private async reportUploads(
    name: string,
    sha256: string,
    ofFiles: Promise<unknown>[],
    ofTemplate: Promise<unknown>,
  ) {
    const results = await Promise.allSettled([...ofFiles, ofTemplate])
    // Rather the template's: once the relay has that, the notice goes.
    const failure = results.findLast((result) => result.status === 'rejected')
    if (!failure) return
    const message = `Could not share a file of ${name}: ${plainReason(failure.reason)}`
    if (failure === results.at(-1)) reportUploadFailure(this.ctx, sha256, failure.reason, message)
    else this.ctx.problem({ nodeId: '', code: 'file', message })
  }

  resolve(node: DocNode): PresetPlan {
    return this.resolver.resolve(node)
  }

  formatOf(preset: FileRef): number | null {
    return this.resolver.formatOf(preset)
  }

  isTooNew(preset: FileRef): boolean {
    return this.resolver.isTooNew(preset)
  }

  keyOf(preset: FileRef): string | undefined {
    return this.index.keyOf(preset)
  }

  holdsSame(preset: FileRef, template: string): boolean {
    // As others get them: of a sample that nobody could share, only the name.
    const isSame = (xml: string): boolean => holdSame(fillTemplate(xml), fillTemplate(template))
    return this.index.read(preset, isSame) ?? false
  }

  contentHere(xml: string): { present: Set<string>; missing: Set<string> } {
    return this.finder.contentHere(xml)
  }

  hasFiles(node: DocNode, missing: ReadonlySet<string>): boolean {
    const sizes = new Set([...missing].map(sizeInKey))
    return [node.props.file, ...presetFilesOf(node)].some(
      (ref) => isFileRef(ref) && sizes.has(ref.size),
    )
  }

  shareablePackFile(block: FileRefBlock): string | null {
    return this.finder.shareablePackFile(block)
  }

  packFileHere(sample: PackSample): string | null {
    return this.finder.packFileHere(sample)
  }

  setHeldInside(held: HeldInside): void {
    this.heldInside = held
  }

  setChecksStates(checks: () => boolean): void {
    this.checksStates = checks
  }

  isStateless({ sha256 }: FileRef): boolean {
    return !this.own.has(sha256) && this.checksStates?.() === true
  }

  noteInside(node: DocNode, inners: readonly InnerPlugin[]): boolean {
    return this.resolver.noteInside(node, inners)
  }

  async stateLeftOut(preset: FileRef, path: string): Promise<LeftState | undefined> {
    return this.isStateless(preset) ? pluginStateAt(await this.sessionXml(preset), path) : undefined
  }

  private async sessionXml(preset: FileRef): Promise<string> {
    const xml = await this.sharing?.exports.templateOf(preset)
    if (xml == null) throw new PresetError('failed', "the session's file of the rack can't be read")
    return xml
  }

  /**
   * A state that didn't enter Live, and isn't in the session by itself, is only in the session's preset:
   * it goes on into the next one.
   */
  private async withLeftStates(xml: string, live: LiveNode): Promise<string> {
    const node = this.ctx.client.doc.get(this.ctx.ids.toDoc(live.id))
    const preset = node?.props.preset
    if (!node || !isFileRef(preset) || !this.isStateless(preset)) return xml
    const shared = new Set(
      Object.entries(node.props).flatMap(([key, value]) => {
        const { path, what } = parseNestedSoundKey(key) ?? {}
        return what === 's' && isFileRef(value) ? path : []
      }),
    )
    const places = new Map<string, string>()
    for (const { path, object } of innerPlugins(live)) {
      const place = this.innerPlace?.(node.id, object)
      if (place && !shared.has(place)) places.set(path, place)
    }
    if (places.size === 0) return xml
    // A Live that was never given the preset has no plug-in that lacks a state of it.
    const template = await this.sessionXml(preset).catch((error: unknown) => {
      if (this.records.loadedOf(node.id) === preset.sha256) throw error
    })
    return template ? withStatesOf(xml, template, places) : xml
  }

  setInnerPlace(place: InnerPlace): void {
    this.innerPlace = place
  }

  onDocChange(change: SyncChange): void {
    this.records.onDocChange(change)
  }

  forget(id: string): void {
    this.records.forget(id)
  }

  reset(): void {
    this.records.reset()
  }

  stop(): void {
    this.sharing?.exports.stop()
  }
}
