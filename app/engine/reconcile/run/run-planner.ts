// The first half of a run: asks the planner, and acts on all of its answer but the commands.
import type { Clock } from '@vantoro/core'
import { KeyedTimers, isViewer } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import { isWithoutHelper } from '../../setup/index.ts'
import { noWork } from '../dirty-set.ts'
import type { DirtySet, Work } from '../dirty-set.ts'
import { noteFailed } from '../lookups.ts'
import type { Managers, ReconcilerEvents } from '../options.ts'
import { plan } from '../planner/index.ts'
import type { PlanDeps, PlanNotice, PlanResult } from '../planner/index.ts'
import type { PluginSounds } from '../results/plugin-sounds.ts'
import type { FilelessClips } from '../waits/fileless-clips.ts'
import type { MissingPlugins } from '../waits/missing-plugins.ts'
import type { PauseWaits } from '../waits/pause-waits.ts'
import type { Retries } from '../waits/retries.ts'
import type { WaitingSets } from '../waits/waiting-sets.ts'
import { contentDeps } from './content-deps.ts'
import { abilitiesOf, editionDeps, versionDeps } from './live-deps.ts'
import type { TrackSettling } from './track-settling.ts'

/** A guest's first save is waited for a minute at most. */
const AFTER_FIRST_SAVE_MS = 61_000
/** Some 10 ms of work. */
const NOTES_AT_ONCE = 10_000

/** Told only when this field of the welcome says that the script's module for it isn't running. */
const NEEDS_MODULE: Partial<Record<PlanNotice['code'], string>> = {
  fades_native: 'fades',
}

/** What only the script's native helper does. */
const OF_HELPER: ReadonlySet<PlanNotice['code']> = new Set([
  'clipenv_native',
  'fades_native',
  'order_native',
])

/** Rules that leave keys out of nearly every plan, or to a pass of their own: not worth a log line. */
const ROUTINE_RULE = /^(?:equal|not planned|override flag|routing$|link|groove|default groove)/

interface Parts {
  clock: Clock
  managers: Managers
  events: ReconcilerEvents
  dirty: DirtySet
  waiting: WaitingSets
  pause: PauseWaits
  missingPlugins: MissingPlugins
  fileless: FilelessClips
  retries: Pick<Retries, 'wakeThawed'>
  sounds: PluginSounds
  settling: TrackSettling
  /** What only the Reconciler's other parts and its owner know. */
  moreDeps(): Partial<PlanDeps>
}

export class RunPlanner {
  private readonly ctx: SyncContext
  private readonly parts: Parts
  private readonly timers: KeyedTimers<'first save'>
  private readonly editionTold = new Set<string>()
  private readonly paramTold = new Set<string>()
  /** The person knows that changes wait until they have recorded. */
  private takeTold = false

  constructor(ctx: SyncContext, parts: Parts) {
    this.ctx = ctx
    this.parts = parts
    this.timers = new KeyedTimers(parts.clock)
  }

  /**
   * The work of a whole Set for several runs: nearly all of it is notes, and planning them at once takes too long.
   * Those of one clip stay together, and all else comes first.
   */
  inParts(work: Work): [Work, ...Work[]] {
    if (work.ids.size <= NOTES_AT_ONCE) return [work]
    const { client, shadow, ids: pairs } = this.ctx
    const first = noWork()
    const parts: [Work, ...Work[]] = [first]
    const byClip = new Map<string, Work>()
    const partOf = (clip: string): Work => {
      // A clip that Live hasn't got is made with its notes.
      if (!shadow.has(pairs.toLive(clip))) return first
      if (parts.at(-1)!.ids.size >= NOTES_AT_ONCE) parts.push(noWork())
      return parts.at(-1)!
    }
    for (const id of work.ids) {
      const removed = work.removed.get(id)
      const { type, parent } = client.doc.get(id) ?? removed ?? {}
      const part = type === 'note' ? (byClip.get(parent!) ?? partOf(parent!)) : first
      if (type === 'note') byClip.set(parent!, part)
      part.ids.add(id)
      if (removed) part.removed.set(id, removed)
    }
    return parts
  }

  plan(work: Work): PlanResult {
    const { waiting, pause, missingPlugins, fileless, retries, sounds, settling } = this.parts
    waiting.dropRoomWaits(work)
    const deps = this.deps(work)
    const result = plan(work.ids, work.removed, deps)

    missingPlugins.notePlan(result.pauseWaits)
    fileless.notePlan(result.fileless)
    sounds.notePlan(work, result.pauseWaits)
    pause.notePause(work, result.pauseWaits)
    this.tell(result)
    this.fetchFiles(result)
    for (const id of result.emptied) this.removeEmptyGroup(id)
    waiting.notePlan(work, result)
    if (result.freezeWaits.size > 0 && deps.saveFirst?.() && !this.timers.has('first save')) {
      this.timers.set('first save', AFTER_FIRST_SAVE_MS, () => waiting.wakeKinds(false))
    }
    settling.notePlan(result)
    if (result.thawed.size > 0) retries.wakeThawed()
    this.noteTake(deps, result)
    return result
  }

  /** After a plan threw: the ids that make it throw by themselves, found by halving. */
  unplannable(work: Work): Set<string> {
    const throws = (ids: string[]): boolean => {
      try {
        plan(ids, work.removed, this.deps(work))
        return false
      } catch {
        return true
      }
    }
    const search = (ids: string[]): string[] => {
      if (!throws(ids)) return []
      const half = ids.length >> 1
      return half === 0 ? ids : [...search(ids.slice(0, half)), ...search(ids.slice(half))]
    }
    // What throws without any node is no node's fault.
    return new Set(throws([]) ? [] : search([...work.ids]))
  }

  private deps(work: Work): PlanDeps {
    const { ctx, parts } = this
    const { client, shadow, ids, localOnly, kept, renames, lanesLive } = ctx
    const { welcome } = ctx.bridge
    return {
      doc: client.doc,
      shadow,
      ids,
      localOnly,
      kept,
      renames,
      ...(lanesLive && { lanesLive }),
      held: ctx.switches.held,
      failed: parts.missingPlugins.failed,
      isInRoomless: (id) => parts.waiting.underWaiting(id),
      editionTold: this.editionTold,
      paramTold: this.paramTold,
      leftOut: this.leftOutLogger(),
      ...abilitiesOf(welcome),
      ...editionDeps(welcome),
      ...versionDeps(welcome, client),
      ...contentDeps(ctx, parts.managers, parts.events, parts.sounds),
      ...parts.settling.planDeps,
      ...parts.pause.planDeps(work),
      ...parts.moreDeps(),
    }
  }

  /** One line for each node and rule of a plan: a rack has thousands of keys. */
  private leftOutLogger(): NonNullable<PlanDeps['leftOut']> {
    const logged = new Set<string>()
    return (node, key, rule) => {
      if (ROUTINE_RULE.test(rule) || logged.has(`${node} ${rule}`)) return
      logged.add(`${node} ${rule}`)
      this.ctx.log.debug('a value is not written into Live', { node, key, rule })
    }
  }

  private tell({ unsupported, notices }: PlanResult): void {
    const { ctx } = this
    // Of a Live that the helper isn't made for, its person has read what it lacks.
    const haveRead = isWithoutHelper(ctx.bridge.welcome)
    for (const { docId, code, message } of unsupported) {
      noteFailed(ctx, docId)
      const isGroup = code === 'unsupported' && ctx.client.doc.get(docId)?.type === 'track'
      if (haveRead && isGroup) continue
      if (code === 'live_version') this.parts.waiting.add('edition', docId)
      ctx.problem({ nodeId: docId, code, message })
    }
    for (const { docId, code, message, keys = [] } of notices) {
      if (haveRead && OF_HELPER.has(code)) continue
      const module = NEEDS_MODULE[code]
      if (module && ctx.bridge.welcome?.[module] !== false) continue
      const told = code === 'edition_device' ? this.editionTold : this.paramTold
      for (const key of keys) told.add(key)
      ctx.problem({ nodeId: module ? '' : docId, code, message })
    }
  }

  private fetchFiles({ needFiles }: PlanResult): void {
    for (const { docId, ref, cache } of needFiles) {
      if (this.ctx.folder.holdFetch(ref.sha256, docId)) continue
      this.parts.managers.samples.fetch(docId, ref, !cache)
    }
  }

  private noteTake({ staysForTake = false }: PlanDeps, { laneWaits }: PlanResult): void {
    if (staysForTake && !this.takeTold && laneWaits.size > 0) this.parts.events.takeWait()
    this.takeTold = staysForTake && (this.takeTold || laneWaits.size > 0)
  }

  private removeEmptyGroup(id: string): void {
    const { ctx } = this
    const group = ctx.client.doc.get(id)
    if (!group || isViewer(ctx)) return
    ctx.log.info("a group track with no track in it can't be in Live: taken out of the session", {
      node: id,
      name: group.props.name,
    })
    ctx.submit({ op: 'delete', id }, 'sync')
    this.parts.dirty.mark(id, group)
  }
}
