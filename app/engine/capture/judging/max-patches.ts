// While a Max for Live patch loads it moves its own knobs, routes its device and copies its mappings.
// None of that is shared, and the session's values are written again a few times while it settles.
import { maxTargetNode, parseMaxMap } from '@vantoro/core'
import type { DocNode, Json } from '@vantoro/core'
import { KeyedTimers, sameValue } from '../../context/index.ts'
import type { LiveNode } from '../../live/index.ts'
import type { CaptureScope } from '../scope.ts'
import type { FirstReads } from './first-reads.ts'
import type { PersonActivity } from './person-activity.ts'

// The first three count in first-read windows.
const PATCH_LOADS = 3
const PATCH_GIVE_AT = [0.15, 0.55, 1.55, 3.55]
/** For so long a patch that sets a key to its own value again is still the patch. */
const PATCH_AGAIN = 6
/** The span of one burst of self-routings. */
const PATCH_ROUTES_MS = 10_000
const PATCH_ROUTES_AT_ONCE = 3
/** The kinds of mapping that a patch hands on to a second reference. */
const MAP_CONTROLS: ReadonlySet<number> = new Set([4, 5])

interface Patch {
  /** By key: the value that the patch set, and when it first moved the key. */
  moves: Map<string, { value: Json; at: number }>
  giveBacks: KeyedTimers<number>
  /** When Live listed its parameters during the build. */
  listedAt?: number
  routedAt?: number
  /** Give-backs in the current burst of self-routings. */
  routings: number
}

/** The target of a mapping that a patch may hand on. */
function controlledTarget(value: Json | undefined): string | undefined {
  const mapping = parseMaxMap(value)
  return mapping?.target && MAP_CONTROLS.has(mapping.kind) ? mapping.target : undefined
}

export const isEmptyMapping = (value: Json | undefined): boolean =>
  parseMaxMap(value)?.target === ''

export class MaxPatches {
  /** How long a patch may take to load. */
  readonly loadMs: number
  private readonly scope: CaptureScope
  private readonly person: PersonActivity
  private readonly reads: FirstReads
  private readonly patches = new Map<string, Patch>()

  constructor(scope: CaptureScope, person: PersonActivity, reads: FirstReads) {
    this.scope = scope
    this.person = person
    this.reads = reads
    this.loadMs = PATCH_LOADS * reads.firstReadMs
  }

  noteListed(docId: string): void {
    this.patch(docId).listedAt = this.scope.now()
  }

  patchLoading(docId: string): boolean {
    if (!this.scope.fromSession(docId)) return false
    const building = this.scope.ctx.building()
    const listedAgo = this.scope.since(building ? this.patches.get(docId)?.listedAt : undefined)
    if (Math.min(this.reads.readAgo(docId), listedAgo) > this.loadMs) return false
    return building || this.person.nobodyAtWork()
  }

  /** Whether the patch set this value. `beforeFirst` runs before its first move of the key. */
  patchMoved(docId: string, key: string, value: Json, beforeFirst?: () => void): boolean {
    if (this.patchLoading(docId)) {
      this.record(docId, key, value, beforeFirst)
      return true
    }
    const move = this.patches.get(docId)?.moves.get(key)
    return (
      move !== undefined &&
      sameValue(move.value, value, key) &&
      this.scope.since(move.at) <= PATCH_AGAIN * this.reads.firstReadMs &&
      this.person.nobodyAtWork()
    )
  }

  /** Whether the patch routed its device. Gives the session's routing back, a few times a burst. */
  patchRouted(docId: string, key: string, value: Json, beforeFirst: () => void): boolean {
    const { scope } = this
    const tookData = scope.managers.blobs.setLately(docId, PATCH_ROUTES_MS)
    if (tookData && this.person.nobodyAtWork()) this.record(docId, key, value, beforeFirst)
    else if (!this.patchMoved(docId, key, value, beforeFirst)) return false
    const patch = this.patch(docId)
    if (!this.routedLately(docId)) patch.routings = 0
    patch.routedAt = scope.now()
    if (patch.routings++ < PATCH_ROUTES_AT_ONCE) scope.giveBack(docId)
    return true
  }

  routedLately(docId: string): boolean {
    return this.scope.since(this.patches.get(docId)?.routedAt) <= PATCH_ROUTES_MS
  }

  /** The device's other mapping keys that hold this target, when the patch may have copied it. */
  patchHandedOn(
    node: DocNode,
    live: LiveNode,
    key: string,
    value: Json,
    isFirstRead: boolean,
  ): string[] {
    const { id, props } = node
    const target = controlledTarget(value)
    if (!target || !this.scope.fromSession(id)) return []
    if (props[key] !== undefined && !isEmptyMapping(props[key])) return []
    const isLoading =
      isFirstRead || this.reads.madeByBuild(id) || this.reads.readAgo(id) <= this.loadMs
    if (!isLoading) return []
    const prefix = key.startsWith('mx:') ? 'mx:' : `${key.split(':', 4).join(':')}:`
    const inLive = this.scope.docProps(live)
    return Object.keys(props).filter(
      (other) =>
        other !== key &&
        other.startsWith(prefix) &&
        controlledTarget(props[other]) === target &&
        parseMaxMap(inLive[other])?.target === target,
    )
  }

  /** Live empties the mappings to a device that is reloaded. */
  clearedBySwap(session: Json | undefined, reported: Json): boolean {
    const target = parseMaxMap(session)?.target
    const mapped = target && isEmptyMapping(reported) ? maxTargetNode(target) : null
    return mapped !== null && this.reads.reloaded(mapped)
  }

  forget(docId: string): void {
    this.patches.get(docId)?.giveBacks.clear()
    this.patches.delete(docId)
  }

  stop(): void {
    for (const docId of this.patches.keys()) this.forget(docId)
  }

  private record(docId: string, key: string, value: Json, beforeFirst?: () => void): void {
    const { moves, giveBacks } = this.patch(docId)
    const move = moves.get(key)
    if (move) {
      move.value = value
      return
    }
    beforeFirst?.()
    moves.set(key, { value, at: this.scope.now() })
    for (const part of PATCH_GIVE_AT) {
      giveBacks.set(part, part * this.reads.firstReadMs, () => this.scope.giveBack(docId))
    }
  }

  private patch(docId: string): Patch {
    let patch = this.patches.get(docId)
    if (!patch) {
      patch = { moves: new Map(), giveBacks: new KeyedTimers(this.scope.ctx.clock), routings: 0 }
      this.patches.set(docId, patch)
    }
    return patch
  }
}
