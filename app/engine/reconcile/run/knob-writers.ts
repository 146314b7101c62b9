// Whose Live the values of the knobs inside racks come from: another version may list another knob at the
// same number.
import { isFileRef } from '@vantoro/core'
import type { BatchRecord, Cancel } from '@vantoro/core'
import type { PresetManager, SyncContext } from '../../context/index.ts'
import { liveInfoOf, paramFormatOf, sameParamLayout } from '../../setup/index.ts'
import { innerKnobClass } from '../planner/index.ts'

const hasOneLayout = (deviceClass: string): boolean => sameParamLayout(deviceClass, 0, Infinity)

export class KnobWriters {
  private readonly ctx: Pick<SyncContext, 'bridge' | 'client'>
  private readonly presets: Pick<PresetManager, 'formatOf'>
  /** By device and key: the format of the Live that wrote it last; null when that isn't known. */
  private readonly formats = new Map<string, Map<string, number | null>>()

  private readonly listeners: Cancel[]

  constructor(
    ctx: Pick<SyncContext, 'bridge' | 'client'>,
    presets: Pick<PresetManager, 'formatOf'>,
  ) {
    const { client } = ctx
    this.ctx = ctx
    this.presets = presets
    this.listeners = [
      client.on('batch', (batch) => this.note(batch)),
      client.on('synced', () => {
        for (const batch of client.lastCatchup ?? []) this.note(batch)
      }),
    ]
  }

  stop(): void {
    for (const cancel of this.listeners) cancel()
  }

  /**
   * Where it isn't known who wrote the knob, it was the Live that saved the rack, which only newer ones load. Of a rack
   * without a file it may have been anybody's.
   */
  listsAlike(docId: string, key: string, deviceClass: string): boolean {
    const preset = this.ctx.client.doc.get(docId)?.props.preset
    const maker = (): number | null => (isFileRef(preset) ? this.presets.formatOf(preset) : null)
    const writer = this.formats.get(docId)?.get(key) ?? maker()
    const formats =
      writer === null ? this.ctx.client.peers.map(({ live }) => paramFormatOf(live)) : [writer]
    return formats.every((format) => sameParamLayout(deviceClass, this.ownFormat, format))
  }

  private note({ from, ops }: BatchRecord): void {
    const { client } = this.ctx
    const format =
      from === client.clientId
        ? this.ownFormat
        : paramFormatOf(client.peers.find(({ clientId }) => clientId === from)?.live)
    for (const op of ops) {
      if (op.op === 'delete') this.formats.delete(op.id)
      if (op.op !== 'create' && op.op !== 'set') continue
      for (const key of Object.keys(op.props)) {
        const deviceClass = innerKnobClass(key)
        if (deviceClass === undefined || hasOneLayout(deviceClass)) continue
        const formats = this.formats.get(op.id) ?? new Map<string, number | null>()
        this.formats.set(op.id, formats.set(key, format))
      }
    }
  }

  private get ownFormat(): number | null {
    return paramFormatOf(liveInfoOf(this.ctx.bridge.welcome))
  }
}
