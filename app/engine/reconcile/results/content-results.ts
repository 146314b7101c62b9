// The results of commands that put contents into a device or a clip, told to the contents' managers.
import { isFileRef, nodePath } from '@vantoro/core'
import type { Clock, DocNode } from '@vantoro/core'
import {
  CONTENTS,
  LOAD_SETTLE_MS,
  blobKeptMessage,
  contentsNotSetMessage,
  crcText,
  emptyMessage,
  innerPlugins,
  loopEdits,
  textProp,
} from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import { hasFeature } from '../../live/index.ts'
import type { DirtySet } from '../dirty-set.ts'
import type { Managers, ReconcilerEvents } from '../options.ts'
import type { WriteJournal } from '../run/write-journal.ts'
import { warningOn } from './outcome.ts'
import type { Outcome, OutcomeOf } from './outcome.ts'

/** Whoever made a device while their disk was full or their Live busy shares its contents later. */
const CONTENTS_FOLLOW_MS = 60_000
/** A full disk, for one, may have room again. */
const LOOP_AGAIN_MS = 60_000

type Context = Pick<
  SyncContext,
  'bridge' | 'client' | 'shadow' | 'ids' | 'log' | 'personAgo' | 'problem' | 'capture'
>

interface Parts {
  clock: Clock
  managers: Managers
  journal: WriteJournal
  dirty: DirtySet
  events: Pick<ReconcilerEvents, 'blobRecheck' | 'clipCopied' | 'loopRecheck' | 'reloaded'>
}

export class ContentResults {
  private readonly ctx: Context
  private readonly parts: Parts

  constructor(ctx: Context, parts: Parts) {
    this.ctx = ctx
    this.parts = parts
  }

  afterClipCopy({ docId, loads, result }: OutcomeOf<'clipcopy'>): void {
    const { ok, code, warnings } = result
    if (ok) {
      this.parts.journal.noteReloaded(docId)
      // The copy has no envelopes, and may be older than the session's notes and settings.
      this.parts.dirty.mark(docId)
      this.parts.dirty.markEach(this.ctx.client.doc.children(docId))
    }
    if (ok && warnings?.length) {
      this.ctx.log.info("Live didn't take all of a change", { node: docId, warnings })
    }
    if (loads !== undefined) this.parts.events.clipCopied?.(docId, loads, ok, code)
  }

  afterLoop({ cmd, docId, loads, result: { ok, error } }: OutcomeOf<'loopset'>): void {
    const { clock, dirty, managers } = this.parts
    const { loops } = managers
    if (!ok) {
      this.ctx.log.warn("a Looper's loop was not put in", { node: docId, error })
      clock.after(LOOP_AGAIN_MS, () => {
        dirty.mark(docId)
        dirty.soon()
      })
      return
    }
    const now = textProp(this.ctx.shadow.get(cmd.id), '_loop')
    const known = loops?.knownOf(docId)
    // The person edited the loop meanwhile: that edit must not count as known.
    const edited = now !== undefined && known !== undefined && loopEdits(now) !== loopEdits(known)
    const word = edited ? loopEdits(known) + now.slice(loopEdits(now).length) : now
    if (loads !== undefined) loops?.noteApplied(docId, loads, word)
    if (edited) this.parts.events.loopRecheck(docId)
  }

  afterBlob({ cmd, docId, loads, node, result, before }: OutcomeOf<'blobset'>): void {
    const { ctx } = this
    const { blobs } = this.parts.managers
    if (!result.ok) {
      if (blobs.noteRefused(docId, loads)) this.parts.events.blobRecheck(docId)
      return
    }
    const { kept, crc } = result
    const word = textProp(ctx.shadow.get(cmd.id), '_blobsig')
    const wordBefore = textProp(before, '_blobsig')
    // The person drew in it while Live answered: that must not count as known. What a patch writes by itself does,
    // and so does the first word, which may be of what the device held before.
    const isNews = wordBefore !== undefined && word !== undefined && word !== wordBefore
    const hasWorked = !blobs.setLately(docId, ctx.personAgo() ?? Infinity)
    const isDrawn =
      !kept && hasWorked && isNews && crc !== undefined && !word.startsWith(crcText(crc))
    if (loads !== undefined)
      blobs.noteApplied(docId, loads, isDrawn ? textProp(node, 'blobSig') : word)
    blobs.noteSet(docId, !kept, word, crc, loads)
    if (isDrawn) this.parts.events.blobRecheck(docId)
    if (!kept || !node) return
    ctx.log.info("a Max device's patch kept its data when given the session's empty blob", {
      node: docId,
    })
    const message = blobKeptMessage(nodePath(ctx.client.doc, docId))
    ctx.problem({ nodeId: docId, code: 'blob_kept', message })
  }

  /** Live made the device: the person is told when it came without its contents. */
  tellIfEmpty({ cmd, result, forFolder }: OutcomeOf<'create'>, device: DocNode): void {
    const { bridge, client } = this.ctx
    // Of contents that only a newer Live reads they know already.
    if (this.parts.managers.presets.records.newerOf(device.id)) return
    const why = warningOn(result, 'preset')
    const load = 'preset' in cmd ? { loaded: why === undefined, why } : undefined
    const deviceSamples = hasFeature(bridge.welcome, 'device-samples')
    const message = emptyMessage(nodePath(client.doc, device.id), device.props, deviceSamples, load)
    if (!message || forFolder) return
    const tell = (): void => this.ctx.problem({ nodeId: device.id, code: 'empty_device', message })
    if (isFileRef(device.props.preset)) return tell()
    this.parts.clock.after(CONTENTS_FOLLOW_MS, () => {
      const now = client.doc.get(device.id)
      if (now && !isFileRef(now.props.preset)) tell()
    })
  }

  /** What the device holds after a create, a load or a change of its name, which its digest covers. */
  noteContents(outcome: Outcome, device: DocNode): void {
    const { ctx } = this
    const { cmd, docId, result } = outcome
    const { clock, dirty, managers, journal, events } = this.parts
    const { presets, plugins, blobs, loops } = managers
    if (cmd.c !== 'create' && cmd.c !== 'set') return
    const isRefused = this.tookNothing(outcome)
    const loads = isRefused ? undefined : outcome.loads
    if (isRefused) this.refused(outcome)
    // The node may have had another object in this Live. Taken for changes of that one, the new
    // object's empty contents would be shared over the session's.
    if (cmd.c === 'create') for (const manager of [plugins, blobs, loops]) manager?.forget(docId)
    else if (loads !== undefined)
      ctx.capture.contentsLoadedOver(docId, cmd.id, loads, textProp(outcome.before, '_nsig'))
    // With a change of the person's waiting, the digest is that change's: noted, it would never be shared.
    else if (!('name' in cmd.props) || ctx.capture.sharing(cmd.id)) return

    const live = ctx.shadow.get(cmd.id)
    const { records } = presets
    if (cmd.c === 'create' || loads !== undefined) {
      records.noteLoaded(docId, loads ?? null)
      ctx.ids.chains.loaded(docId)
      records.routesLoaded(docId)
    }
    let key: string | undefined
    if (loads !== undefined) {
      records.noteLoadSettling(docId, clock.monotonic() + LOAD_SETTLE_MS)
      if (warningOn(result, 'preset') !== undefined) records.noteShort(docId, loads)
      else if (isFileRef(device.props.preset)) key = presets.keyOf(device.props.preset)
      if (presets.noteInside(device, innerPlugins(live))) dirty.mark(docId)
      if (cmd.c === 'set') {
        this.dataReplaced(device, cmd.id)
        journal.noteReloaded(docId)
        events.reloaded?.(docId, loads)
      }
    }
    records.noteKnown(docId, { digest: textProp(live, CONTENTS), key })
    // Only now is the rack known to be the session's: whose plug-ins have no sound there are shared with theirs.
    if (loads !== undefined) plugins.inner.noteInnerLoaded(docId)
    ctx.capture.contentsNoted(docId, cmd.id)
  }

  /** Live kept what the device held: a change of the person's inside must not replace the session's. */
  refused({ cmd, docId, loads, result, forFolder }: Outcome): void {
    if (loads === undefined || cmd.c !== 'set') return
    this.parts.managers.presets.records.noteRefused(docId, loads)
    const why = warningOn(result, 'preset')
    // Of a command that failed the person has been told.
    if (why === undefined || forFolder) return
    const message = contentsNotSetMessage(nodePath(this.ctx.client.doc, docId), why)
    this.ctx.problem({ nodeId: docId, code: 'preset', message })
  }

  /** Live gives the same warning when it only lacks something that the preset names. */
  private tookNothing({ docId, loads, result, before }: Outcome): boolean {
    if (loads === undefined || !before || warningOn(result, 'preset') === undefined) return false
    const digest = textProp(this.ctx.shadow.get(before.id), CONTENTS)
    const isUnchanged = digest !== undefined && digest === textProp(before, CONTENTS)
    return isUnchanged && !this.parts.managers.presets.records.isShort(docId, loads)
  }

  /**
   * A preset brings the sample, Max data or loop it was saved with: no edit, and perhaps not what the session
   * has by now.
   */
  private dataReplaced({ id: docId, props }: DocNode, liveId: string): void {
    const { managers, dirty } = this.parts
    if (isFileRef(props.file)) dirty.mark(docId)
    const live = this.ctx.shadow.get(liveId)
    const kinds = [
      [managers.blobs, textProp(live, '_blobsig')],
      [managers.loops, textProp(live, '_loop')],
    ] as const
    for (const [manager, word] of kinds) {
      if (!manager || word === undefined) continue
      manager.noteKnown(docId, word)
      manager.giveAgain(docId)
      dirty.mark(docId)
    }
  }
}
