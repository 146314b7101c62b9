// Tells the person, once, which plug-ins inside their racks this computer lacks.
import { nestedSoundKey } from '@vantoro/core'
import {
  KeyedTimers,
  innerAt,
  innerPluginMissingMessage,
  innerSlot,
  textProp,
} from '../../context/index.ts'
import type { CaptureScope } from '../scope.ts'
import { rackSig } from './share-keys.ts'

/** A missing plug-in has no name here: the session may still bring it. */
const NAME_WAIT_MS = 6050

export class MissingInners {
  private readonly scope: CaptureScope
  /** By slot. */
  private readonly nameWaits: KeyedTimers
  private readonly told = new Set<string>()

  constructor(scope: CaptureScope) {
    this.scope = scope
    this.nameWaits = new KeyedTimers(scope.ctx.clock)
  }

  tell(liveId: string, path: string, waited = false): void {
    const { scope, told } = this
    const live = scope.ctx.shadow.get(liveId)
    const node = live && scope.nodeOf(live)
    if (!node || !rackSig(live) || !innerAt(live, path)?.missing) return
    const name = textProp(node, nestedSoundKey(rackSig(live), path, 'n')) ?? ''
    const slot = innerSlot(node.id, path)
    if (told.has(`${slot}|${name}`)) return
    if (!name && !waited) {
      if (this.nameWaits.has(slot)) return
      return this.nameWaits.set(slot, NAME_WAIT_MS, () => {
        if (scope.ready) this.tell(liveId, path, true)
      })
    }
    told.add(`${slot}|${name}`).add(`${slot}|`)
    const message = innerPluginMissingMessage(scope.pathOf(node.id), name)
    scope.ctx.problem({ nodeId: node.id, code: 'plugin_missing_inner', message })
  }

  stop(): void {
    this.nameWaits.clear()
  }
}
