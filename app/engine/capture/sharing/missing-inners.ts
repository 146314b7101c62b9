// Tells the person, once, which plug-ins inside their racks this computer lacks, for as long as it does.
import { nestedSoundKey } from '@vantoro/core'
import {
  KeyedTimers,
  innerAt,
  innerPluginMissingMessage,
  innerSlot,
  textProp,
} from '../../context/index.ts'
import type { InnerPlugin, Problem } from '../../context/index.ts'
import type { LiveNode } from '../../live/index.ts'
import type { CaptureScope } from '../scope.ts'
import { rackSig } from './share-keys.ts'

/** A missing plug-in has no name here: the session may still bring it. */
const NAME_WAIT_MS = 6050

export class MissingInners {
  private readonly scope: CaptureScope
  /** By slot. */
  private readonly nameWaits: KeyedTimers
  /** By slot, too. */
  private readonly told = new Map<string, Problem & { name: string }>()

  constructor(scope: CaptureScope) {
    this.scope = scope
    this.nameWaits = new KeyedTimers(scope.ctx.clock)
  }

  /** What this Live has in the rack now. */
  look(live: LiveNode, docId: string, inners: readonly InnerPlugin[]): void {
    for (const { path, missing } of inners) if (missing) this.tell(live.id, path)
    this.keepOnly(docId, inners)
  }

  /** What was told of the rack's other plug-ins no longer holds. */
  keepOnly(docId: string, inners: readonly InnerPlugin[]): void {
    const slots = new Set(
      inners.flatMap(({ path, missing }) => (missing ? innerSlot(docId, path) : [])),
    )
    for (const [slot, problem] of this.told) {
      if (problem.nodeId !== docId || slots.has(slot)) continue
      this.told.delete(slot)
      // It may only have changed its place.
      const isTold = this.told.values().some(({ message }) => message === problem.message)
      if (!isTold) this.scope.ctx.solved(problem)
    }
  }

  private tell(liveId: string, path: string, waited = false): void {
    const { scope, told } = this
    const live = scope.ctx.shadow.get(liveId)
    const node = live && scope.nodeOf(live)
    if (!node || !rackSig(live) || !innerAt(live, path)?.missing) return
    const name = textProp(node, nestedSoundKey(rackSig(live), path, 'n')) ?? ''
    const slot = innerSlot(node.id, path)
    const before = told.get(slot)
    if (before && (!name || name === before.name)) return
    if (!name && !waited) {
      if (this.nameWaits.has(slot)) return
      return this.nameWaits.set(slot, NAME_WAIT_MS, () => {
        if (scope.ready) this.tell(liveId, path, true)
      })
    }
    const message = innerPluginMissingMessage(scope.pathOf(node.id), name)
    const problem = { nodeId: node.id, code: 'plugin_missing_inner', message }
    if (before) scope.ctx.solved(before)
    told.set(slot, { ...problem, name })
    scope.ctx.problem(problem)
  }

  stop(): void {
    this.nameWaits.clear()
  }
}
