// What is known of each unit's check, and the questions that every component asks about a unit.
import { innerPlugins, pluginIdOf, pluginIdOfValue, textProp } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import type { SandboxedPlugin } from '../../peersound/index.ts'
import { LACKING, formatOf, unitPath } from '../../render/index.ts'
import type { ContentStatus, ContentVerdict, FoundPlugin } from '../../render/index.ts'
import type { ForeignSandbox } from '../sandbox/index.ts'
import { lightKey } from './check-cache.ts'
import type { CheckCache, CheckResult } from './check-cache.ts'
import type { PluginContentParts } from './options.ts'
import { soundOf } from './units.ts'
import type { ContentUnit } from './units.ts'

export interface LastRun {
  at: number
  what: 'state' | 'base'
  sha: string | undefined
  argv?: string[] | undefined
  code?: number | undefined
  stderr?: string | undefined
  ms?: number | undefined
  error?: string | undefined
}

/** "hand": the person turned it on or put it back. "refused": Live wouldn't hold it. */
export type Hold = 'none' | 'asking' | 'held' | 'hand' | 'refused'

/** Its times are monotonic: a clock that is set back would put its checks off. */
export class ContentEntry {
  /** As of the last pass. */
  unit: ContentUnit
  /** When its sound last changed. */
  since: number

  /** Undefined while it is looked up, null when it isn't on this computer. */
  found: FoundPlugin | null | undefined
  /** The catalog's count of retries at the last lookup. */
  lookedAt = 0
  stamp = ''
  stampAt = 0

  result: CheckResult | undefined
  /** Stays while a new check runs. */
  verdict: ContentVerdict | undefined
  status: ContentStatus = 'checking'
  /** The last status other than "checking". */
  settled: ContentStatus | undefined
  /** Check now, past the cache. */
  force = false
  /** When it is checked again; 0 for never. */
  due = 0
  /** After a check that couldn't begin. */
  notBefore = 0
  lastRun: LastRun | undefined
  /** What became of this state's summary. */
  shareNote: { sha: string; note: string } | undefined

  hold: Hold = 'none'
  /** Live held it off already: since when the author's summary is waited for. */
  awaited: number | undefined

  constructor(unit: ContentUnit, now: number) {
    this.unit = unit
    this.since = now
  }

  get id(): string {
    return this.unit.id
  }

  get sha(): string {
    return this.unit.state.sha256
  }

  get sound(): string {
    return soundOf(this.unit)
  }

  get lacking(): boolean {
    return LACKING.has(this.status === 'checking' ? (this.settled ?? '') : this.status)
  }

  /** Being checked for the first time. */
  get undecided(): boolean {
    return this.settled === undefined
  }

  /** The result, if it is of this sound and this version of the plug-in. */
  get current(): CheckResult | undefined {
    const { result } = this
    return result?.sound === this.sound && result.stamp === this.stamp ? result : undefined
  }

  get plugin(): SandboxedPlugin | undefined {
    if (!this.found) return undefined
    const { module, classId } = this.found
    return { format: formatOf(this.unit.pluginId), module, classId, name: this.unit.name }
  }
}

/** A unit as this computer's Live has it. */
export interface UnitInLive {
  /** Of the plug-in, in Live's own word; empty until Live has told it. */
  pluginId: string
  /** Live's signature of the rack around it. */
  sig?: string | undefined
  /** Live can't load the plug-in. */
  missing: boolean
  held: boolean
  /** Of a plug-in inside a rack: Live's id of it, which a rebuild of the rack changes. */
  object?: string
}

interface Parts extends Pick<PluginContentParts, 'plugins'> {
  ctx: Pick<SyncContext, 'client' | 'shadow' | 'ids'>
  sandbox: ForeignSandbox | undefined
  cache: CheckCache
}

const stateKey = ({ pluginId, state }: ContentUnit): string => [pluginId, state.sha256].join('|')

/** Without the path inside a rack, which changes whenever a device is put before the plug-in. */
const authorKey = (unit: ContentUnit): string => [unit.nodeId, stateKey(unit)].join('|')

/** By unit id, in the order in which they were made. */
export class Entries {
  private readonly parts: Parts
  private readonly byId = new Map<string, ContentEntry>()

  constructor(parts: Parts) {
    this.parts = parts
  }

  get(id: string): ContentEntry | undefined {
    return this.byId.get(id)
  }

  all(): ContentEntry[] {
    return [...this.byId.values()]
  }

  /** False once it was dropped or replaced. */
  has(entry: ContentEntry): boolean {
    return this.byId.get(entry.id) === entry
  }

  add(entry: ContentEntry): void {
    this.byId.set(entry.id, entry)
  }

  delete({ id }: ContentEntry): void {
    this.byId.delete(id)
  }

  /** This computer gave the session the state for this very device. */
  isAuthor(unit: ContentUnit): boolean {
    const { plugins, cache } = this.parts
    return plugins.authoredOf(unit.slot) === unit.state.sha256 || cache.isOwn(authorKey(unit))
  }

  /** It made the state, and not through an instance that it lent. A collaborator may have copied the device since. */
  ownDoing(unit: ContentUnit): boolean {
    const { plugins, cache } = this.parts
    return plugins.ownDoing(unit.slot, unit.state.sha256) || cache.isOwn(stateKey(unit))
  }

  /**
   * The ledger of states ends with the Live that it was kept for. Were authorship to end with it, the
   * sandbox would refuse the person's own patch its folders, and it would be taken out of their Live.
   */
  rememberOwn(unit: ContentUnit): void {
    const { plugins, cache } = this.parts
    const keys = [authorKey(unit), stateKey(unit)] as const
    if (!plugins.ownDoing(unit.slot, unit.state.sha256) && !cache.isOwn(keys[0])) return
    for (const key of keys) cache.keepOwn(key)
  }

  /** It may run only in the sandbox. */
  isForeign(unit: ContentUnit): boolean {
    return this.parts.sandbox !== undefined && !this.ownDoing(unit)
  }

  /** The sender chooses a state's signature, so a foreign state is cleared only by a check of its own bytes. */
  fits(unit: ContentUnit, { policy, sha }: CheckResult): boolean {
    if (!this.isForeign(unit)) return !policy
    return !!policy && policy === this.parts.sandbox?.key() && sha === unit.state.sha256
  }

  /** The last state of this plug-in that was checked needed nothing besides itself. */
  isLight({ unit, stamp }: ContentEntry): boolean {
    return this.parts.cache.isLight(lightKey(unit.pluginId, stamp))
  }

  here({ nodeId, place }: ContentUnit): UnitInLive | undefined {
    const { shadow, ids } = this.parts.ctx
    const live = shadow.get(ids.toLive(nodeId) ?? '')
    if (!live) return undefined
    if (!place)
      return {
        pluginId: pluginIdOf(live),
        missing: live.props._pmissing === true,
        held: live.props._held === true,
      }
    const inner = innerPlugins(live).find(({ path }) => path === place.path)
    return (
      inner && {
        pluginId: pluginIdOfValue(inner.value ?? ''),
        sig: textProp(live, '_nsig'),
        missing: inner.missing === true,
        held: inner.held === true,
        object: inner.object,
      }
    )
  }

  /** With the plug-in that Live says, or said, it is: a collaborator can write any id into the document. */
  asInLive(unit: ContentUnit): ContentUnit {
    const here = this.here(unit)
    const before = this.get(unit.id)?.unit
    const sig = unit.place?.sig
    const named =
      (here?.sig === sig && here?.pluginId) || (before?.place?.sig === sig && before?.named)
    return named ? { ...unit, pluginId: named, named } : unit
  }

  inLive(unit: ContentUnit): boolean {
    return this.here(unit)?.missing === false
  }

  /** Its place, in a notice's words. */
  where({ id, name }: ContentUnit): string {
    return unitPath(this.parts.ctx.client.doc, id, name)
  }
}
