// Devices whose plug-in this computer lacks: the person is told, and they are tried again until it is
// installed.
import { nodePath } from '@vantoro/core'
import type { Cancel, Clock, DocNode } from '@vantoro/core'
import {
  fileHash,
  pluginFormatOf,
  maxMissingMessage,
  notInstalledMessage,
  signature,
  textProp,
} from '../../context/index.ts'
import type { PlaysInstead, Problem, SyncContext } from '../../context/index.ts'
import { isMaxClass } from '../../live/index.ts'
import { LIVE_ONLY_PLUGINS, busKindOf, standInOf } from '../../render/index.ts'
import { isWithoutHelper } from '../../setup/index.ts'
import type { DirtySet } from '../dirty-set.ts'
import { liveOf, noteFailed } from '../lookups.ts'
import type { ReconcilerOptions } from '../options.ts'
import type { PlanDeps } from '../planner/index.ts'
import type { PauseGate } from './pause-gate.ts'

const PLUGIN_RETRY_MS = 60_000

type Context = Pick<
  SyncContext,
  | 'bridge'
  | 'client'
  | 'shadow'
  | 'ids'
  | 'failed'
  | 'lackedPlugins'
  | 'problem'
  | 'solved'
  | 'computer'
>
type Options = Pick<ReconcilerOptions, 'pluginRetryMs'>

export class MissingPlugins {
  private readonly ctx: Context
  private readonly clock: Clock
  private readonly dirty: DirtySet
  private readonly pause: Pick<PauseGate, 'holds'>
  private readonly options: Options
  /** Tried by the next plan. They stay in the failure memo, where others see that they are missing. */
  private readonly due = new Set<string>()
  /** What the person was told, by plug-in: of the first of its devices. */
  private readonly told = new Map<string, Problem & { nodeId: string }>()
  private cancelInterval: Cancel | null = null

  constructor(
    ctx: Context,
    clock: Clock,
    dirty: DirtySet,
    pause: Pick<PauseGate, 'holds'>,
    options: Options,
  ) {
    this.ctx = ctx
    this.clock = clock
    this.dirty = dirty
    this.pause = pause
    this.options = options
  }

  /** The failure memo as the planner is to see it. */
  readonly failed: PlanDeps['failed'] = {
    get: (id) => (this.due.has(id) ? undefined : this.memoOf(id)),
    has: (id) => !this.due.has(id) && this.ctx.failed.has(id),
  }

  /** Others may turn its knobs all evening, which installs nothing. Another preset may bring it. */
  private memoOf(id: string): string | undefined {
    const { client, failed, lackedPlugins } = this.ctx
    const memo = failed.get(id)
    const device = lackedPlugins.has(id) ? client.doc.get(id) : undefined
    const isTried = device && memo?.includes(fileHash(device.props.preset) ?? '')
    return isTried ? signature(device) : memo
  }

  /** What is held back for the person's pause stays due. */
  notePlan(held: ReadonlySet<string>): void {
    for (const id of this.due.difference(held)) this.due.delete(id)
    this.noteFound()
  }

  add(docId: string): void {
    const { pluginRetryMs = PLUGIN_RETRY_MS } = this.options
    noteFailed(this.ctx, docId)
    this.ctx.lackedPlugins.add(docId)
    this.cancelInterval ??= this.clock.every(pluginRetryMs, () => {
      // They would wait for the person's pause, who would read each time that a collaborator's change does.
      if (!this.pause.holds()) this.retryPlugins()
    })
    const device = this.ctx.client.doc.get(docId)
    const name = textProp(device, 'insertName')
    if (!device || !name || this.told.has(name)) return
    const problem = { nodeId: docId, code: 'not_installed', message: this.message(device, name) }
    this.told.set(name, problem)
    this.ctx.problem(problem)
  }

  /** Marks them all dirty, without starting a run. */
  markAll(): void {
    this.noteFound(true)
    for (const id of this.ctx.lackedPlugins) {
      this.due.add(id)
      this.dirty.mark(id)
    }
  }

  /** Whoever browses a plug-in's presets puts it there anew each time: that it is deleted counts only later. */
  private noteFound(isLater = false): void {
    const { lackedPlugins, client } = this.ctx
    for (const id of lackedPlugins)
      if (!client.doc.has(id) || liveOf(this.ctx, id)) lackedPlugins.delete(id)
    const lacked = new Set(
      Array.from(lackedPlugins, (id) => textProp(client.doc.get(id), 'insertName')),
    )
    for (const [name, problem] of this.told) {
      if (lacked.has(name) || !(isLater || liveOf(this.ctx, problem.nodeId))) continue
      this.told.delete(name)
      this.ctx.solved(problem)
    }
  }

  retryPlugins(): void {
    this.markAll()
    if (this.ctx.lackedPlugins.size > 0) return this.dirty.soon(0)
    this.cancelInterval?.()
    this.cancelInterval = null
  }

  private message(device: DocNode, name: string): string {
    const { className } = device.props
    const where = nodePath(this.ctx.client.doc, device.id)
    if (isMaxClass(className)) return maxMissingMessage(where, name)
    const format = pluginFormatOf(device.props) ?? null
    const { platform } = this.ctx.computer
    return notInstalledMessage(where, name, format, this.playsInstead(device), platform)
  }

  private playsInstead(device: DocNode): PlaysInstead {
    const { doc } = this.ctx.client
    const way = standInOf(doc, device.id)
    if (way !== 'capture') return way === 'render'
    const onBus = Boolean(busKindOf(doc, device.parent ?? ''))
    if (LIVE_ONLY_PLUGINS.has(textProp(device, 'pluginId') ?? ''))
      return onBus ? 'live-bus' : 'live'
    if (!onBus) return 'capture'
    // On a Mac that takes more than one playing: the notice of its stand-in tells what.
    return isWithoutHelper(this.ctx.bridge.welcome) || 'bus'
  }
}
