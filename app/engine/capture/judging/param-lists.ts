// A newer Live may list more parameters for one of its own devices than the session knows. Either the
// session's list grows by them, or the person is told that they stay on this computer.
import { listOf } from '@vantoro/core'
import type { DocNode, Json, Props } from '@vantoro/core'
import { textProp } from '../../context/index.ts'
import { grownParams, paramKeyIndex, paramName } from '../../live/index.ts'
import type { LiveNode } from '../../live/index.ts'
import type { CaptureScope } from '../scope.ts'
import type { FirstReads } from './first-reads.ts'

export class ParamLists {
  private readonly scope: CaptureScope
  private readonly reads: FirstReads
  private readonly toldClasses = new Set<Json | undefined>()

  constructor(scope: CaptureScope, reads: FirstReads) {
    this.scope = scope
    this.reads = reads
  }

  /** The longer list with the values of its new parameters, as props of a `set`. */
  paramsGrown(node: DocNode, live: LiveNode): Props | undefined {
    const { client, ids, renames } = this.scope.ctx
    const [session, here] = [node.props.params, live.props.params]
    // The id map remembers that two lists line up, so a knob's move doesn't compare them again.
    if (!Array.isArray(session) || !Array.isArray(here) || !ids.paramMap(node.id)) return undefined
    const versions = client.peers.flatMap((peer) => peer.live?.version ?? [])
    const sameLive = versions.length > 0 && versions.every((version) => version === this.version)
    const valueHere = (index: number): number | null => {
      const value = live.props[`p:${index}`]
      return typeof value === 'number' && Number.isFinite(value) ? value : null
    }
    const reader = versions.length === 0 ? valueHere : undefined
    const added = grownParams(node.props.className, session, here, renames, sameLive, reader)
    if (!added) return undefined
    const growth: Props = { params: [...session, ...added.map((index) => here[index] ?? null)] }
    for (const [place, index] of added.entries()) {
      const value = valueHere(index)
      if (value !== null) growth[`p:${session.length + place}`] = value
    }
    return growth
  }

  growParamsAll(): void {
    const { scope } = this
    if (scope.viewer) return
    for (const live of scope.ctx.shadow.exceptNotes()) {
      if (live.type !== 'device' || scope.ctx.unpaired.has(live.id)) continue
      const node = scope.nodeOf(live)
      if (node) scope.set(node.id, this.paramsGrown(node, live) ?? {})
    }
  }

  /** Tells, once for each class of device, that these keys have no place in the session. */
  paramsStayHere(node: DocNode, live: LiveNode, keys: readonly string[]): void {
    const { className } = node.props
    if (this.toldClasses.has(className) || this.reads.justLoaded(node.id)) return
    const params = listOf(live.props.params)
    const names = keys.flatMap((key) => paramName(params[paramKeyIndex(key) ?? -1]) ?? [])
    if (names.length === 0) return
    this.toldClasses.add(className)
    const yourLive = this.version ? `Your Live ${this.version}` : 'Your Live'
    const device = textProp(node, 'insertName') || textProp(node, 'className')
    const more = names.length > 1 ? ` and ${names.length - 1} more` : ''
    this.scope.ctx.problem({
      nodeId: '',
      code: 'param_mismatch',
      message: `${yourLive} has settings of ${device} that the session's ${device} hasn't got (another version of Live made it): what you change of “${names[0]}”${more} stays on this computer.`,
    })
  }

  private get version(): string | undefined {
    return this.scope.ctx.bridge.welcome?.live.version
  }
}
