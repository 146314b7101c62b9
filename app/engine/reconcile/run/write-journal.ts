// Tells the rest of the engine what a batch writes into Live, so that nobody takes Live's reports of it
// for the person's edits.
import type { Clock, Props } from '@vantoro/core'
import { textProp, writesListedKnobs, writesOwnKnobs } from '../../context/index.ts'
import type { KnobWrite, LiveWrite, SyncContext } from '../../context/index.ts'
import { docKeys } from '../../live/index.ts'
import { liveOf, valuesOf } from '../lookups.ts'
import type { Managers } from '../options.ts'
import type { PlannedCommand } from '../planner/index.ts'
import { slotOf } from './batches.ts'
import type { Batch } from './batches.ts'

/** For so long after a load, changes of the device's automation are Live's doing. */
export const SWAP_AUTOMATION_GUARD_MS = 30_000
/** For so long after a load, changes of routings are Live's doing. */
const RELOAD_ROUTE_MS = 10_000

type Context = Pick<
  SyncContext,
  | 'client'
  | 'shadow'
  | 'ids'
  | 'reloadedDevices'
  | 'clipsFromSession'
  | 'clipPaths'
  | 'wroteInto'
  | 'capture'
>

export class WriteJournal {
  private readonly ctx: Context
  private readonly clock: Clock
  private readonly managers: Managers
  /** Devices into which the batch at Live loads contents. */
  private readonly loading = new Set<string>()
  private reloading = false
  private reloadedAt = -Infinity

  constructor(ctx: Context, clock: Clock, managers: Managers) {
    this.ctx = ctx
    this.clock = clock
    this.managers = managers
  }

  reloadMoved(): boolean {
    return this.reloading || this.clock.monotonic() - this.reloadedAt < RELOAD_ROUTE_MS
  }

  noteReloaded(docId: string): void {
    this.ctx.reloadedDevices.set(docId, this.clock.monotonic() + SWAP_AUTOMATION_GUARD_MS)
  }

  beforeSending(batch: Batch): void {
    for (const planned of batch) this.madeFromSession(planned)
    for (const { cmd, docId, loads } of batch) {
      if (cmd.c === 'set') this.noteKnobsWritten(docId, cmd.props)
      if (loads === undefined || (cmd.c !== 'set' && cmd.c !== 'create')) continue
      this.reloading ||= cmd.c === 'set'
      if (this.typeOf(docId) !== 'device') continue
      this.managers.presets.records.noteLoadSent(docId)
      this.ctx.ids.chains.loadSent(docId)
      this.loading.add(docId)
    }
  }

  answered(batch: Batch): void {
    this.ctx.wroteInto(batch.map((planned) => this.writeOf(planned)))
  }

  /** The batch's results were acted on, or it failed. */
  ended(): void {
    if (this.reloading) this.reloadedAt = this.clock.monotonic()
    this.reloading = false
    const loaded = [...this.loading]
    this.loading.clear()
    for (const id of loaded) {
      this.managers.presets.records.noteLoadEnded(id)
      this.ctx.capture.contentsLoadEnded(id)
    }
  }

  private madeFromSession({ cmd, docId, loads }: PlannedCommand): void {
    const { clipsFromSession, clipPaths, shadow, ids } = this.ctx
    const { plugins, blobs } = this.managers
    switch (cmd.c) {
      case 'set':
      case 'clipcopy':
        if (loads !== undefined) this.noteReloaded(docId)
        break
      case 'delete':
        // Kept out of this Live, or made anew, as by the Undo of its deletion: the session keeps its automation.
        this.noteReloaded(docId)
        for (const clip of shadow.children(cmd.id, 'clip')) this.noteReloaded(ids.toDoc(clip.id))
        break
      case 'blobset':
        if (loads === undefined) break
        blobs.noteSetting(docId, loads, textProp(shadow.get(cmd.id), '_blobsig'), cmd.path)
        break
      case 'pstate':
        plugins.noteSetting(slotOf(docId, cmd))
        break
      case 'create':
        // Live may have refused it until now, and does its own to what is new.
        clipsFromSession.set(docId, this.clock.monotonic())
        if (cmd.type === 'clip' && cmd.path) clipPaths.set(docId, cmd.path)
    }
  }

  private noteKnobsWritten(docId: string, props: Props): void {
    const { knobs } = this.managers.plugins
    if (writesOwnKnobs(props)) knobs.noteKnobsSent(docId, props)
    const live = liveOf(this.ctx, docId)
    if (live?.type !== 'device' || textProp(live, '_pstate') === undefined) return
    const listed = Object.entries(this.ctx.ids.props('device', props, 'toDoc', live.id)).filter(
      ([key, value]) => writesListedKnobs({ [key]: value }),
    )
    if (listed.length === 0) return
    const before = valuesOf(this.ctx, live)
    const writes = listed.map(([key, value]): KnobWrite => [key, value, before[key]])
    knobs.noteKnobsWritten(docId, writes)
  }

  private writeOf({ cmd, docId, loads }: PlannedCommand): LiveWrite {
    if (cmd.c !== 'set') return { docId, keys: [], loads: loads !== undefined }
    const type = this.typeOf(docId)
    const keys = Object.keys(cmd.props)
    return {
      docId,
      keys: type === undefined ? keys : [...docKeys(this.ctx.ids, { id: cmd.id, type }, keys)],
      loads: loads !== undefined || cmd.path !== undefined,
    }
  }

  private typeOf(docId: string): string | undefined {
    return (this.ctx.client.doc.get(docId) ?? liveOf(this.ctx, docId))?.type
  }
}
