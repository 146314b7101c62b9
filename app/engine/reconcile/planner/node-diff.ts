// A document node beside its Live object, in the document's terms: what the rules for its keys read.
import { NO_CHAIN, OVERRIDE_PREFIX, chainPlaceOf, isOverrideKey, setOwn } from '@vantoro/core'
import type { DocNode, Props } from '@vantoro/core'
import { isOfLackingChain, lanedKeys } from '../../context/index.ts'
import { liveOwnDevice, mapParams, translateParamKeys } from '../../live/index.ts'
import type { LiveNode, ParamMap } from '../../live/index.ts'
import type { Loads } from './content-loads.ts'
import { paramMismatch } from './param-checks.ts'
import type { ParamCheck } from './param-checks.ts'
import type { Planning } from './planning.ts'

const NONE: ReadonlySet<string> = new Set()

export class NodeDiff {
  readonly p: Planning
  readonly dn: DocNode
  readonly ln: LiveNode
  readonly loads: Loads
  /** Where this Live lists the device's parameters otherwise than the document. */
  readonly moved: ParamMap | null = null
  /** For a device whose parameters can't be mapped: a plug-in or a Max for Live device. */
  readonly checkParam: ParamCheck | null = null
  /** Live's values. */
  readonly current: Props
  /** Keys that Live's automation moves, and keys that the document's lanes drive. */
  readonly automated: ReadonlySet<string>
  readonly laned: ReadonlySet<string>
  /** The names of the document's parameters that this Live's device lacks. */
  readonly missingParams: string[] = []
  /** What is to be written. */
  readonly changed: Props = {}

  constructor(p: Planning, dn: DocNode, ln: LiveNode, loads: Loads) {
    this.p = p
    this.dn = dn
    this.ln = ln
    this.loads = loads
    if (dn.type === 'device') {
      const { className } = dn.props
      const map = mapParams(className, dn.props.params, ln.props.params, p.deps.renames)
      if (!map) this.checkParam = paramMismatch(dn, ln)
      else if (!map.identity) this.moved = map
      else if (liveOwnDevice(className)) {
        for (const { a, b } of map.renamed) p.deps.renames?.learn(className, a, b)
      }
    }
    const values: Props = {}
    for (const key of Object.keys(ln.props)) {
      if (!key.startsWith('_')) setOwn(values, key, ln.props[key])
    }
    this.current = this.translate(values, 'toDoc')
    const { _automated: keys } = ln.props
    this.automated = Array.isArray(keys) && keys.length > 0 ? this.docKeys(keys) : NONE
    this.laned = p.deps.lanesLive?.() ? lanedKeys(p.doc, dn) : NONE
  }

  translate(props: Props, direction: 'toDoc' | 'toLive'): Props {
    const { ids } = this.p
    let translated = ids.props(this.dn.type, props, direction)
    // The session's contents bring its chains, each at its place there.
    if (this.loads.presetPath === undefined && this.dn.type === 'device')
      translated = ids.chains.translate(this.dn.id, translated, direction)
    return this.moved ? translateParamKeys(translated, this.moved, direction) : translated
  }

  /** The key is of a chain that the rack in Live hasn't got: only the rack's contents bring one. */
  lacksChain(key: string): boolean {
    const place = chainPlaceOf(key)
    if (place === undefined) return false
    if (this.dn.props[`c:${place}:name`] === NO_CHAIN) return true
    if (this.loads.presetPath !== undefined) return false
    const places = this.p.ids.chains.inSession(this.dn.id)
    return places
      ? !Array.from(places.values()).includes(place)
      : isOfLackingChain(this.current, key)
  }

  reports(key: string): boolean {
    return this.current[key] !== undefined
  }

  /** The person kept their own version of the key. */
  isKept(key: string): boolean {
    return this.p.deps.kept?.(this.dn.id, key) === true
  }

  /** The document overrides the key's automation. */
  isOverridden(key: string): boolean {
    return this.dn.props[OVERRIDE_PREFIX + key] === true
  }

  /** The value is written over Live's automation. */
  isForced(key: string): boolean {
    return this.automated.has(key) && this.isOverridden(key)
  }

  /** Live's automation still moves what the document overrides. */
  isToOverride(key: string): boolean {
    return this.isForced(key) && this.current[OVERRIDE_PREFIX + key] !== true
  }

  /** Writes the document's value, where it has one. */
  write(key: string): void {
    const value = this.dn.props[key]
    if (value !== undefined) this.changed[key] = value
  }

  /** An override goes with its value; one that the document lacks re-enables the automation. */
  planOverrides(): void {
    for (const key of this.automated) {
      if (key in this.changed && this.isForced(key)) this.changed[OVERRIDE_PREFIX + key] = true
    }
    for (const [flag, on] of Object.entries(this.current)) {
      if (on === true && isOverrideKey(flag) && this.dn.props[flag] !== true) {
        this.changed[flag] = false
      }
    }
  }

  private docKeys(liveKeys: readonly unknown[]): Set<string> {
    const flags = Object.fromEntries(liveKeys.map((key) => [String(key), true]))
    return new Set(Object.keys(this.translate(flags, 'toDoc')))
  }
}
