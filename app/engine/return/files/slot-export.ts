// One try at reading a file slot from Live: its manager exports and shares the content, and the result is
// measured against the values that Live is believed to hold.
import { isFileRef, withinTime } from '@vantoro/core'
import type { FileRef, Json, Props } from '@vantoro/core'
import { takeFile } from '../../capture/index.ts'
import { EMPTY_BLOB_SIG, EMPTY_LOOP_SIG, fileHash } from '../../context/index.ts'
import type { Wanted } from '../../context/index.ts'
import { readWhenFree } from '../../live/index.ts'
import type { LiveNode } from '../../live/index.ts'
import { presetXml } from '../../sets/index.ts'
import { NOT_KNOWN, hashOf, knobKeysIn, valuesFor } from '../merge-base.ts'
import { StateWatch, componentOf, sameJsonSound } from '../state-watch/index.ts'
import type { AgreedEntry } from './agreed-ledger.ts'
import { lackingLabels, managerSlot, slotValues } from './file-slots.ts'
import type { FileKind, FileSlot } from './file-slots.ts'
import type { ReturnContext, ReturnModules } from './options.ts'
import { noteLoadedPreset } from './slot-records.ts'

const AGREED_FETCH_MS = 15_000

export interface SlotRead {
  file: FileSlot
  live: LiveNode
  docId: string
  /** The agreed values, or the session's where nothing was agreed. */
  against: Props
  /** The agreed preset's content key. */
  key?: string | undefined
  /** The Max devices without which Live loaded that preset. */
  lacks?: string | undefined
  later?: AgreedEntry['later']
  /** The node's props at the resume point. */
  atPoint?: Props | undefined
  /** The session's values when the Set's file was last saved, if that was before the point. */
  earlier?: Props | undefined
  /** What Live had then. */
  liveAtPoint?: LiveNode | undefined
  /** Live has run on since, so that it still names its objects alike. */
  runsOn?: boolean
  /** By then the person had changed it already, and the session didn't have that. */
  isOlder?: boolean
}

export interface SlotContent {
  /** The person's version; absent when Live holds what it was measured against, or can't be read here. */
  values?: Props
  /** The session's values, when Live holds those instead of what it was measured against. */
  held?: Props
  /** Tells the manager what Live holds. Run only when the result is used. */
  note?: () => void
}

export class SlotExport {
  private readonly ctx: ReturnContext
  private readonly modules: ReturnModules

  private readonly byKind: Record<
    FileKind,
    (read: SlotRead, wanted: Wanted) => Promise<SlotContent>
  > = {
    blob: (read, wanted) => this.blob(read, wanted),
    loop: (read, wanted) => this.loop(read, wanted),
    preset: (read, wanted) => this.preset(read, wanted),
    sample: (read) => this.sample(read),
    sound: (read, wanted) => this.sound(read, wanted),
  }

  constructor(ctx: ReturnContext, modules: ReturnModules) {
    this.ctx = ctx
    this.modules = modules
  }

  /** Throws what the export throws. */
  async readOnce(read: SlotRead): Promise<SlotContent> {
    const { file, live, against, earlier } = read
    const content = await this.byKind[file.kind](read, () => this.ctx.shadow.has(live.id))
    const [first] = file.keys
    const { values, ...rest } = content
    if (!values) return content
    const isOf = (known: Props): boolean =>
      known[first] !== NOT_KNOWN && hashOf(values[first]) === hashOf(known[first])
    if (isOf(against)) return rest
    return earlier && isOf(earlier) ? { ...rest, held: earlier } : content
  }

  /** The value stays in Live as it is: its word must not look like a new edit, which would be shared. */
  noteKept({ file, docId }: SlotRead): void {
    const { blobs, loops, plugins, presets } = this.modules
    const { kind, word } = file
    if (word === undefined || kind === 'sample') return
    if (kind === 'preset') presets.records.noteKnown(docId, { digest: word })
    else
      ({ blob: blobs, loop: loops, sound: plugins })[kind].noteKnown(managerSlot(docId, file), word)
  }

  private session(docId: string): Props {
    return this.ctx.client.doc.get(docId)?.props ?? {}
  }

  private async blob({ file, live, docId }: SlotRead, wanted: Wanted): Promise<SlotContent> {
    const { blobs } = this.modules
    if (!blobs.available) return {}
    if (file.word === undefined ? await this.holdsNoBlob(live) : file.word === EMPTY_BLOB_SIG) {
      return {
        values: { blob: null, blobSig: EMPTY_BLOB_SIG },
        note: () => blobs.noteEmptied(docId),
      }
    }
    const session = this.session(docId)
    const prepared = await blobs.prepare(
      live,
      wanted,
      isFileRef(session.blob) ? session.blob : null,
    )
    const { sig } = prepared
    if ('same' in prepared) {
      return {
        values: slotValues(file, session),
        note: () => blobs.noteApplied(docId, prepared.same, sig),
      }
    }
    if (!('ref' in prepared)) return {}
    const { ref, blobSig } = prepared
    return {
      values: { blob: ref, blobSig },
      note: () => blobs.noteApplied(docId, ref.sha256, sig),
    }
  }

  private async holdsNoBlob(live: LiveNode): Promise<boolean> {
    const { path, n, has } = await this.ctx.bridge.exportBlob(live.id)
    await takeFile(path, this.ctx).catch(() => {})
    return n === 0 || has === 0
  }

  private async loop(
    { file: { word = '' }, live, docId }: SlotRead,
    wanted: Wanted,
  ): Promise<SlotContent> {
    const { loops } = this.modules
    if (!loops.available) return {}
    const prepared = await loops.prepare(live, wanted)
    if ('empty' in prepared) {
      return {
        values: { loop: null, loopSig: EMPTY_LOOP_SIG },
        note: () => loops.noteEmptied(docId, word),
      }
    }
    const { ref, sig } = prepared
    return {
      values: { loop: ref, loopSig: sig },
      note: () => loops.noteApplied(docId, ref.sha256, word),
    }
  }

  private async preset(read: SlotRead, wanted: Wanted): Promise<SlotContent> {
    const { presets } = this.modules
    const { file, live, docId, against, atPoint, lacks, later, earlier } = read
    if (!presets.canReload || !presets.wants(live)) return {}
    // This Live only has the device's shell, or a part of what is inside: its copy would take the rest away from
    // everyone.
    const isTooNew = isFileRef(atPoint?.preset) && presets.isTooNew(atPoint.preset)
    if (isTooNew || lacks !== undefined) {
      const note = (): void => {
        this.noteKept(read)
        noteLoadedPreset(this.ctx, presets.records, docId, hashOf(against.preset), lacks)
        if (isTooNew) presets.records.noteNewer(docId, true)
      }
      return { note }
    }
    const { preset, files, key, left, template } = await presets.prepare(live, wanted)
    const loaded = (sha: string | null) => (): void => {
      presets.records.noteKnown(docId, {
        ...(file.word !== undefined && { digest: file.word }),
        key,
      })
      presets.records.noteLoaded(docId, sha)
    }
    const keyOf = (value: Json | undefined) => (isFileRef(value) ? presets.keyOf(value) : undefined)
    if ((read.key ?? keyOf(against.preset)) === key)
      return { note: loaded(hashOf(against.preset) ?? null) }
    if (later?.key === key)
      return { held: later.props ?? {}, note: loaded(hashOf(later.props?.preset) ?? null) }
    const session = this.session(docId)
    if (keyOf(session.preset) === key)
      return { held: slotValues(file, session), note: loaded(fileHash(session.preset)) }
    if (await this.sameInside(against.preset, template))
      return { note: loaded(hashOf(against.preset) ?? null) }
    if (earlier && (await this.sameInside(earlier.preset, template)))
      return { held: earlier, note: loaded(hashOf(earlier.preset) ?? null) }
    if (left.length > 0) {
      this.ctx.log.info("return: what is inside a device names files that couldn't be shared", {
        node: docId,
        left: left.slice(0, 6),
      })
    }
    return { values: { preset, presetFiles: files }, note: loaded(preset.sha256) }
  }

  /**
   * A preset's key covers the macros as well, the chains' mixers and the sounds of the plug-ins inside. Those
   * travel by themselves, and have moved on since the preset was shared.
   */
  private async sameInside(agreed: Json | undefined, exported: string): Promise<boolean> {
    const path = isFileRef(agreed) ? await this.localCopy(agreed) : null
    const before =
      path && (await this.modules.presetOnly(presetXml(await readWhenFree(path, this.ctx))))
    return before !== null && before === (await this.modules.presetOnly(exported))
  }

  private async sample({ file: { word }, docId }: SlotRead): Promise<SlotContent> {
    if (word === undefined) return {}
    const file = await this.modules.samples.refOf(docId, word)
    if (!file) throw new Error("the sample couldn't be read")
    return { values: { file } }
  }

  private async sound(read: SlotRead, wanted: Wanted): Promise<SlotContent> {
    const { plugins } = this.modules
    const { file, live, docId, against, atPoint, earlier } = read
    const { word, inner, keys } = file
    if (!plugins.available || word === undefined) return {}
    const slot = managerSlot(docId, file)
    if (await this.sameSound(read)) return { note: () => plugins.noteKnown(slot, word) }
    const { state, uid, value } = await plugins.prepare(live, wanted, {}, inner)
    const isShared = [against, earlier, this.session(docId)].some(
      (known) => hashOf(known?.[keys[0]]) === state.sha256,
    )
    const note = (): void => {
      plugins.noteApplied(slot, state.sha256, value)
      // Otherwise the sandbox would refuse it the person's own samples, and take it out of their Live.
      if (!isShared) plugins.noteAuthored(slot, state.sha256)
    }
    if (inner) {
      const sound = { [keys[0]]: state, [keys[1]!]: value }
      return { values: { ...sound, ...lackingLabels(file, this.session(docId)) }, note }
    }
    // A new state carries its knobs.
    const knobs = valuesFor(knobKeysIn(live.props, this.session(docId), atPoint, against), null)
    return { values: { pluginState: state, pluginId: uid, pluginSig: value, ...knobs }, note }
  }

  /** The relay may never get a file whose upload was cut short, and a download waits for it for ever. */
  private localCopy(ref: FileRef): Promise<string | null> {
    return withinTime(this.ctx.clock, AGREED_FETCH_MS, this.modules.samples.fileOf(ref))
  }

  /** Live's state differs from the agreed one only where it changes by itself. */
  private async sameSound({ file, live, against }: SlotRead): Promise<boolean> {
    const agreed = against[file.keys[0]]
    const path = isFileRef(agreed) ? await this.localCopy(agreed) : null
    if (path === null) return false
    const basis = componentOf(await readWhenFree(path, this.ctx))
    const exported = async (): Promise<Buffer> =>
      componentOf(
        await takeFile(
          (await this.ctx.bridge.exportPluginState(live.id, file.inner?.path)).path,
          this.ctx,
        ),
      )
    const first = await exported()
    if (sameJsonSound(basis, first)) return true
    const second = await exported()
    const watch = new StateWatch()
    watch.reset(basis)
    watch.learnPair(first, second)
    return watch.same(second)
  }
}
