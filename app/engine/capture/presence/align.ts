// While a switch is off, each Live keeps its own values of the switch's keys. The peer who turns it on
// shares their values with everyone.
import { isNodeType } from '@vantoro/core'
import type { SyncSwitchName } from '@vantoro/core'
import { SWITCH_NODES, sameValue } from '../../context/index.ts'
import { docProps } from '../../live/index.ts'
import type { CaptureScope } from '../scope.ts'

export function align(scope: CaptureScope, name: SyncSwitchName): void {
  const { ids, log, shadow, switches } = scope.ctx
  const types = SWITCH_NODES[name]
  if (scope.viewer || types.length === 0) return
  for (const live of shadow.exceptNotes()) {
    const node = isNodeType(live.type) && types.includes(live.type) && scope.nodeOf(live)
    if (!node) continue
    const values = docProps(ids, node.type, live.props, true, { log, held: switches.only(name) })
    const changed = Object.entries(values).filter(
      ([key, value]) => !sameValue(value, node.props[key], key),
    )
    scope.set(node.id, Object.fromEntries(changed), 'sync')
  }
}
