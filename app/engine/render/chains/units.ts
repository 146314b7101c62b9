// What the workers ask of a unit by its id, be it a device or a plug-in inside a rack: of the document,
// and of this computer's Live.
import { nodePath, parseInnerId } from '@vantoro/core'
import type { Doc, DocNode } from '@vantoro/core'
import { deviceName, innerAt, textProp } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import type { LiveNode } from '../../live/index.ts'
import { isOff, storedPoints, targetOf } from '../base/nodes.ts'
import { powerDrawn } from '../curves/inexact.ts'
import { innerSoundsOf } from './live-chain.ts'
import { formatOf, isPluginDevice, pluginOf } from './render-chain.ts'
import type { ChainPlugin, InnerHere, InnerSound, PlayerPlace } from './types.ts'
import { innerPowerKey } from './unit-keys.ts'

type Mirror = Pick<SyncContext, 'shadow' | 'ids'> & { client: { doc: Doc } }

export interface InnerUnit {
  rack: DocNode
  sound: InnerSound
  /** The unit is the sound that arrives at the plug-in. */
  arrives: boolean
}

/** What Live calls a plug-in that it can't load. */
const LIVES_UNKNOWN = /^unknown\b.*\bplug-?in$/i

/** A node's own id may look like an inner one. */
function insideRack(
  doc: Doc,
  id: string,
): { rack: DocNode; path: string; arrives: boolean } | undefined {
  const inner = doc.has(id) ? null : parseInnerId(id)
  const rack = inner && doc.get(inner.rackId)
  return rack ? { rack, path: inner.path, arrives: inner.arrives } : undefined
}

const soundAt = (rack: DocNode | undefined, path: string): InnerSound | undefined =>
  innerSoundsOf(rack).find((sound) => sound.path === path)

export function innerOf(doc: Doc, id: string): InnerUnit | undefined {
  const place = insideRack(doc, id)
  const sound = place && soundAt(place.rack, place.path)
  return sound && { rack: place.rack, sound, arrives: place.arrives }
}

function innerPluginOf(doc: Doc, id: string): InnerUnit | undefined {
  const inner = innerOf(doc, id)
  return inner?.arrives ? undefined : inner
}

export function unitPluginOf(
  doc: Doc,
  unitId: string,
  names?: (rackId: string, path: string) => string | null | undefined,
): ChainPlugin | undefined {
  const device = doc.get(unitId)
  if (device) return pluginOf(device)
  const inner = innerPluginOf(doc, unitId)
  if (!inner) return undefined
  const { rack, sound } = inner
  const { pluginId, state } = sound
  const name =
    names?.(rack.id, sound.path) || sound.name || `a plug-in inside ${deviceName(rack, 'a rack')}`
  return { deviceId: unitId, name, format: formatOf(pluginId), pluginId, state }
}

/** With `powerCurves`, a drawn on switch is a curve of the render and doesn't count as off. */
export function isUnitOff(doc: Doc, unitId: string, powerCurves: boolean): boolean {
  const device = doc.get(unitId)
  if (device) return isOff(device.props['p:0']) && !(powerCurves && powerDrawn(doc, device))
  const inner = innerPluginOf(doc, unitId)
  if (!inner) return false
  const { id, parent, props } = inner.rack
  const key = innerPowerKey(inner.sound)
  const draws = (lane: DocNode): boolean =>
    targetOf(lane) === `${id}:${key}` && storedPoints(lane).length > 0
  return isOff(props[key]) && !(powerCurves && doc.children(parent ?? '', 'lane').some(draws))
}

/** The id of a plug-in's track. */
export function unitTrackOf(doc: Doc, unitId: string): string | undefined {
  const device = doc.get(unitId)
  const owner = device && isPluginDevice(device) ? device : innerPluginOf(doc, unitId)?.rack
  return owner?.parent ?? undefined
}

/** Where the unit is, in a notice's words. `name` is that of a plug-in inside a rack. */
export function unitPath(doc: Doc, id: string, name?: string | null): string {
  const place = insideRack(doc, id)
  if (!place) return nodePath(doc, id)
  const plugin = name ? `“${name}”` : 'a plug-in inside it'
  return `${nodePath(doc, place.rack.id)} › ${place.arrives ? 'what arrives at ' : ''}${plugin}`
}

/** The node that a notice about the unit attaches to. */
export const noticeNode = (doc: Doc, id: string): string => insideRack(doc, id)?.rack.id ?? id

/** The track's name as the session has it, for the tracks that are made beside it in Live. */
export function sessionNames(doc: Doc, trackId: string): { name?: string; nameOwn?: string } {
  const track = doc.get(trackId)
  const [name, nameOwn] = [textProp(track, 'name'), textProp(track, 'nameOwn')]
  return { ...(name !== undefined && { name }), ...(nameOwn !== undefined && { nameOwn }) }
}

function rackInLive({ shadow, ids }: Mirror, rackId: string): LiveNode | undefined {
  const liveId = ids.toLive(rackId)
  return liveId ? shadow.get(liveId) : undefined
}

export function innerHere(ctx: Mirror, id: string): InnerHere | undefined {
  const place = insideRack(ctx.client.doc, id)
  if (!place) return undefined
  const { rack, path, arrives } = place
  const live = rackInLive(ctx, rack.id)
  return { rackId: rack.id, path, arrives, rack: Boolean(live), plugin: innerAt(live, path) }
}

/** The best name there is for a plug-in inside a rack. */
export function innerNameHere(ctx: Mirror, rackId: string, path: string): string | undefined {
  const { name = '', missing } = innerAt(rackInLive(ctx, rackId), path) ?? {}
  if (name && missing === false) return name
  const isTelling = name && !missing && !LIVES_UNKNOWN.test(name)
  return soundAt(ctx.client.doc.get(rackId), path)?.name ?? (isTelling ? name : undefined)
}

/** Where the Player goes in Live for a unit. */
export function playerPlace({ client, ids }: Mirror, id: string): PlayerPlace {
  const place = insideRack(client.doc, id)
  const after = ids.toLive(place?.rack.id ?? id)
  return { after, ...(place && { inner: place.path }), key: id }
}
