// Live copies a Player along with its track, but not the plug-ins that it stands in for, which it never
// had: their copies, with their automation, go into the session from here.
import { deriveId, envelopeId, keysBetween, laneId, valuesEqual } from '@vantoro/core'
import type { Doc, DocNode } from '@vantoro/core'
import { textProp } from '../../../context/index.ts'
import type { RenderScope } from '../scope.ts'
import type { StandIn } from './stand-ins.ts'

const CLIP_PLACE = ['view', 'scene', 'start']

/** Says whether the copied Player has plug-ins to stand in for, now or once the session has its track. */
export function copyPlugins(scope: RenderScope, original: StandIn, trackId: string): boolean {
  const { ctx, here } = scope
  const { doc } = ctx.client
  const isHere = ({ id }: DocNode): boolean => here.live(id) !== undefined
  const copyIdOf = (id: string): string => deriveId(trackId, 'copy', id)
  const plugins = original.devices
    .flatMap((id) => doc.get(id) ?? [])
    .filter((plugin) => !isHere(plugin) && !doc.has(copyIdOf(plugin.id)))
  if (plugins.length === 0) return false
  const siblings = doc.children(trackId, 'device')
  const copied = siblings.filter(isHere)
  const inLive = ctx.shadow.children(ctx.ids.toLive(trackId), 'device')
  if (!doc.has(trackId) || copied.length < inLive.length || ctx.building()) return true

  // What Live has on both tracks is the same, in the same order.
  const chain = doc.children(original.trackId, 'device')
  const first = chain.findIndex(({ id }) => id === plugins[0]!.id)
  const previous = copied[chain.slice(0, first).filter(isHere).length - 1]
  const next = siblings[previous ? siblings.indexOf(previous) + 1 : 0]
  const orders = keysBetween(previous?.order ?? null, next?.order ?? null, plugins.length)
  for (const [i, { id: from, type, props }] of plugins.entries()) {
    const id = copyIdOf(from)
    const order = orders[i]!
    // Else it would count as playing until Live refuses it, and the Player would go meanwhile.
    ctx.lackedPlugins.add(id)
    ctx.submit({ op: 'create', id, type, parent: trackId, order, props: structuredClone(props) })
    copyAutomation(scope, from, id, trackId)
  }
  return true
}

function copyAutomation({ ctx }: RenderScope, from: string, to: string, trackId: string): void {
  const { doc } = ctx.client
  for (const one of doc.deletionEffects(from).deleted) {
    const { type, parent: owner, props } = doc.get(one)!
    if (type !== 'lane' && type !== 'envelope') continue
    const parent = type === 'lane' ? trackId : twinOf(doc, owner, trackId)
    if (parent === undefined) continue
    const target = to + (textProp({ props }, 'target') ?? '').slice(from.length)
    const id = type === 'lane' ? laneId(parent, target) : envelopeId(parent, target)
    const copy = { ...structuredClone(props), target }
    ctx.submit({ op: 'create', id, type, parent, order: null, props: copy })
  }
}

/** The clip that has the same place on the other track. */
function twinOf(doc: Doc, clipId: string | null, trackId: string): string | undefined {
  const clip = doc.get(clipId ?? '')
  const isTwin = ({ props }: DocNode): boolean =>
    CLIP_PLACE.every((key) => valuesEqual(props[key] ?? null, clip?.props[key] ?? null))
  return doc.children(trackId, 'clip').find(isTwin)?.id
}
