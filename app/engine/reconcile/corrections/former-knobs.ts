// A collaborator may turn a knob inside a rack just as the rack gets another layout here. The knob's key
// then names the former layout, by which Live still finds it. The document keeps such keys for good, so
// each turn is written only once: later, it would undo what was done to the knob since.
import type { DocChange, Props } from '@vantoro/core'
import { textProp } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import { liveOf } from '../lookups.ts'

export class FormerKnobs {
  private readonly ctx: Pick<SyncContext, 'ids' | 'shadow'>
  /** By device: the keys and values that are still to be written. */
  private readonly turned = new Map<string, Map<string, number>>()

  constructor(ctx: Pick<SyncContext, 'ids' | 'shadow'>) {
    this.ctx = ctx
  }

  /** Collaborators' changes. */
  noteChanges(changes: readonly DocChange[]): void {
    for (const change of changes) if (change.kind === 'delete') this.turned.delete(change.node.id)
    const knobs = changes
      .filter((change) => change.kind === 'set')
      .filter(({ key }) => key.startsWith('n:'))
    for (const [id, ofRack] of Map.groupBy(knobs, (change) => change.id)) {
      // One turns the knobs of one device. Those of several are told as the rack has got this layout again, in which
      // other devices may have these places.
      if (new Set(ofRack.map(({ key }) => key.split(':')[2])).size > 1) continue
      const former = textProp(liveOf(this.ctx, id), '_nwas')?.split(',') ?? []
      for (const { key, value } of ofRack) {
        if (typeof value !== 'number' || !former.includes(key.split(':', 2)[1]!)) continue
        this.turned.set(id, (this.turned.get(id) ?? new Map<string, number>()).set(key, value))
      }
    }
  }

  isDue(docId: string, key: string): boolean {
    return this.turned.get(docId)?.has(key) === true
  }

  /** The knob may have been turned on since the command went out. */
  noteWritten(docId: string, written: Props): void {
    const turned = this.turned.get(docId)
    for (const [key, value] of Object.entries(written))
      if (turned?.get(key) === value) turned.delete(key)
  }
}
