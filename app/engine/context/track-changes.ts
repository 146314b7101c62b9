// What a batch of Live's changes means for routings, read before the mirror takes the batch.
import { routingTarget } from '@vantoro/core'
import type { Doc, DocNode, Json } from '@vantoro/core'
import type { LiveChanges, LiveNode, Shadow } from '../live/index.ts'

const isRoutable = (node: LiveNode | undefined): boolean =>
  node?.type === 'track' || node?.type === 'return'

/** Whether a track or a return track came, went, moved or changed its name. */
export function tracksMoved(
  shadow: Shadow,
  { orders, deletes, upserts }: Pick<LiveChanges, 'orders' | 'deletes' | 'upserts'>,
): boolean {
  if (orders.tracks || orders.returns) return true
  if (deletes.some((id) => isRoutable(shadow.get(id)))) return true
  return upserts.filter(isRoutable).some(({ id, props: { name } }) => {
    return !shadow.has(id) || (name !== undefined && name !== shadow.prop(id, 'name'))
  })
}

/** The tracks that had no audio output and have one now. */
export const audioOutCame = (shadow: Shadow, upserts: readonly LiveNode[]): string[] =>
  upserts
    .filter(({ id, props }) => props._audioOut === true && shadow.prop(id, '_audioOut') === false)
    .map(({ id }) => id)

/**
 * Where a track plays that somebody puts into that group, or takes out (null). Live doesn't say so of one that it can't
 * play, for want of an instrument.
 */
export function groupedOutput(
  { type, props }: DocNode,
  live: LiveNode,
  group: Json,
): string | undefined {
  if (type !== 'track' || live.props._audioOut !== false) return undefined
  const [from, to] = group === null ? ['group', 'main'] : ['main', 'group']
  return props.outType === from ? to : undefined
}

/** Whether a track can send only sound there. */
export function takesAudio(doc: Pick<Doc, 'get'>, destination: Json): boolean {
  if (destination === 'none' || destination === 'ext') return false
  return doc.get(routingTarget(destination) ?? '')?.props.kind !== 'midi'
}
