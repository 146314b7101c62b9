// What Live's answer to a batch says beyond its results. It is read against the mirror as it was before
// the answer: once that is applied, the old values are gone.
import { ROUTING_KEYS, clipSpan, laneOf, spansOverlap } from '@vantoro/core'
import type { Json, Props } from '@vantoro/core'
import { audioOutCame, isInstrument, sameValue, tracksMoved } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import { Shadow } from '../../live/index.ts'
import type { CommandResult, LiveChanges, LiveNode } from '../../live/index.ts'
import { isStrip } from '../lookups.ts'
import { tracksInside } from '../planner/index.ts'
import type { Batch } from './batches.ts'

export interface Answer {
  batch: Batch
  /** In the order of the commands; there may be fewer. */
  results: readonly CommandResult[]
  state: LiveChanges
  beganAt: number
}

/** What came or moved in all answers of one run; devices by Live id. */
export interface Arrivals {
  tracks: boolean
  grooves: boolean
  devices: string[]
  movedDevices: string[]
}

type Context = Pick<SyncContext, 'client' | 'shadow' | 'ids'>

export function noteArrivals(shadow: Shadow, answer: Answer, arrivals: Arrivals): void {
  const { batch, results, state } = answer
  arrivals.tracks ||= tracksMoved(shadow, state)
  for (const { id, type } of state.upserts) {
    if (type === 'device' && !shadow.has(id)) arrivals.devices.push(id)
    if (type === 'groove' && !shadow.has(id)) arrivals.grooves = true
  }
  for (const [index, { cmd }] of batch.entries()) {
    if (cmd.c !== 'move' || !results[index]?.ok) continue
    const device = shadow.get(cmd.id)
    if (device?.type !== 'device') continue
    const chain = shadow.orders.get(Shadow.orderKey('device', cmd.parent) ?? '')
    if (device.parent !== cmd.parent || !chain?.includes(cmd.id)) arrivals.movedDevices.push(cmd.id)
  }
}

/** Document ids of nodes that Live changed in a way that may call for another write. */
export function changedByLive(ctx: Context, { upserts }: LiveChanges): string[] {
  const { shadow, ids, client } = ctx
  const changed = upserts.filter((upsert) =>
    isStrip(upsert.type) ? stripChanged(ctx, upsert) : deviceChanged(shadow, upsert),
  )
  return [...audioOutCame(shadow, upserts), ...changed.map(({ id }) => id)]
    .map((id) => ids.toDoc(id))
    .filter((id) => client.doc.has(id))
}

const isChanged = (shadow: Shadow, { id, props }: LiveNode, key: string): boolean =>
  key in props && !sameValue(props[key], shadow.prop(id, key), key)

function stripChanged({ shadow, ids, client }: Context, upsert: LiveNode): boolean {
  if (isChanged(shadow, upsert, 'name') || isChanged(shadow, upsert, 'nameOwn')) return true
  const wanted = client.doc.get(ids.toDoc(upsert.id))?.props ?? {}
  const keys = ROUTING_KEYS.filter((key) => key in wanted && isChanged(shadow, upsert, key))
  if (keys.length === 0) return false
  const now = ids.props(upsert.type, upsert.props, 'toDoc')
  return keys.some((key) => !sameValue(now[key], wanted[key], key))
}

/**
 * A device takes inner keys only under its present layout, settings once it has reported them, and a plug-in's
 * knobs once they are configured.
 */
function deviceChanged(shadow: Shadow, upsert: LiveNode): boolean {
  if (upsert.type !== 'device') return false
  const isNewSetting = (key: string): boolean =>
    key.startsWith('x:') && shadow.prop(upsert.id, key) === undefined
  return (
    ['_nsig', 'x:configure'].some((key) => isChanged(shadow, upsert, key)) ||
    Object.keys(upsert.props).some(isNewSetting)
  )
}

/**
 * By Live id: what isn't as it was asked for, with the values asked for. Either Live refused or adjusted them, or the person has
 * changed them since.
 */
export function changedInMaking({ batch, results, state }: Answer): Map<string, Map<string, Json>> {
  const asked = new Map<string, Props>()
  const ask = (id: string, props: Props): unknown => asked.set(id, { ...asked.get(id), ...props })
  for (const [index, { cmd }] of batch.entries()) {
    if (!results[index]?.ok) continue
    if (cmd.c === 'create' || cmd.c === 'set') ask(cmd.id, cmd.props)
    if ((cmd.c === 'create' || cmd.c === 'move') && 'parent' in cmd)
      ask(cmd.id, { parent: cmd.parent })
    if (cmd.c !== 'notes') continue
    for (const { id, props } of [...(cmd.add ?? []), ...(cmd.modify ?? [])]) ask(id, props)
  }
  const changed = new Map<string, Map<string, Json>>()
  for (const { id, parent, props } of state.upserts) {
    const made: Props = { ...props, parent }
    const unlike = Object.entries(asked.get(id) ?? {}).filter(
      ([key, value]) => key in made && !sameValue(made[key], value, key),
    )
    if (unlike.length > 0) changed.set(id, new Map(unlike))
  }
  return changed
}

/** Document ids of nodes that Live took away or refused as a side effect of another command. */
export function takenByLive(ctx: Context, answer: Answer): string[] {
  const { shadow, ids, client } = ctx
  const taken = [
    ...coveredClips(shadow, answer),
    ...replacedInstruments(shadow, answer),
    ...lostWithDeletes(shadow, answer),
    ...refusedOnChangedChains(shadow, answer),
  ]
  return taken.map((id) => ids.toDoc(id)).filter((id) => client.doc.has(id))
}

/**
 * Live cuts or deletes the Arrangement clips under one that it places, and it makes an audio clip at its
 * file's whole length first.
 */
function coveredClips(shadow: Shadow, { batch, state }: Answer): string[] {
  const written = new Set<string>()
  const deleted = new Set<string>()
  for (const { cmd } of batch) {
    if (cmd.c === 'move') written.add(`${cmd.id} start`)
    if (cmd.c === 'set') for (const key in cmd.props) written.add(`${cmd.id} ${key}`)
    if (cmd.c === 'delete') deleted.add(cmd.id)
  }
  // Of a clip that was cut before its own command placed it, only the marker tells.
  const trimmed = state.upserts
    .filter(({ type }) => type === 'clip')
    .filter((upsert) =>
      ['start', 'length', 'startMarker'].some(
        (key) => isChanged(shadow, upsert, key) && !written.has(`${upsert.id} ${key}`),
      ),
    )
    .map(({ id }) => id)
  return [...state.deletes, ...trimmed].filter(
    (id) => shadow.prop(id, 'view') === 'arrangement' && !deleted.has(id),
  )
}

/**
 * Document ids of the takes that a clip of the batch has covered: Live began to record them while the batch was on its
 * way.
 */
export function takesCovered({ shadow, ids }: Context, answer: Answer): string[] {
  return coveredClips(shadow, answer)
    .filter((id) => shadow.prop(id, '_recording') === true && answer.state.deletes.includes(id))
    .map((id) => ids.toDoc(id))
}

/**
 * Document ids of the groups that Live deleted as the batch took their last tracks out, and in which the session has no
 * tracks either: no Live could make them again.
 */
export function groupsEmptied({ shadow, ids, client }: Context, { state }: Answer): string[] {
  const gone = state.deletes.filter((id) => shadow.prop(id, 'kind') === 'group')
  const groups = new Set(gone.map((id) => ids.toDoc(id)).filter((id) => client.doc.has(id)))
  if (groups.size === 0) return []
  const filled = client.doc
    .children('song', 'track')
    .flatMap(({ id, props }) => (groups.has(id) ? [] : props.group))
  return [...groups].filter((id) => !filled.includes(id))
}

/**
 * Live ids of the new clips that are the rest of another behind a clip of the batch, which Live put into its middle:
 * the session has that other one whole.
 */
export function clipsCutOff(ctx: Context, { batch, state }: Answer): Set<string> {
  const { shadow, ids, client } = ctx
  const placed = new Set(batch.flatMap(({ cmd }) => ('id' in cmd ? cmd.id : [])))
  const clips = state.upserts.filter(({ type }) => type === 'clip')
  const tracks = new Set(clips.filter(({ id }) => placed.has(id)).map(({ parent }) => parent))
  const isRest = (clip: LiveNode): boolean => {
    const [start, end] = clipSpan(clip)
    return clips.some((other) => {
      const was = shadow.get(other.id)
      if (!was || !client.doc.has(ids.toDoc(was.id))) return false
      if (was.parent !== clip.parent || laneOf(was) !== laneOf(clip)) return false
      const [, endNow] = clipSpan({ props: { ...was.props, ...other.props } })
      if (endNow >= start) return false
      // The batch may have drawn it out first.
      const drawn = batch.map(({ cmd }) => (cmd.c === 'set' && cmd.id === was.id ? cmd.props : {}))
      const ends = [{}, ...drawn].map((props) => clipSpan({ props: { ...was.props, ...props } })[1])
      return ends.some((one) => sameValue(one, end, 'start'))
    })
  }
  // Where the batch has put a clip that is shorter now, its person has cut that.
  const isCutByPerson = (piece: LiveNode): boolean => {
    const [start, end] = clipSpan(piece)
    return batch.some(({ cmd }) => {
      if (cmd.c !== 'create' || cmd.type !== 'clip' || cmd.parent !== piece.parent) return false
      const now = clips.find(({ id }) => id === cmd.id)
      if (!now || laneOf(now) !== laneOf(piece)) return false
      const [from, to] = clipSpan(cmd)
      const isInside = from < start && (end <= to || sameValue(end, to, 'start'))
      return isInside && !spansOverlap(clipSpan(now), [start, end])
    })
  }
  const rests = clips.filter(
    (clip) =>
      clip.props.view === 'arrangement' &&
      !shadow.has(clip.id) &&
      !placed.has(clip.id) &&
      tracks.has(clip.parent) &&
      isRest(clip) &&
      !isCutByPerson(clip),
  )
  return new Set(rests.map(({ id }) => id))
}

/** The person put one on the track while another was on its way there, and Live keeps the last. */
function replacedInstruments(shadow: Shadow, { batch, state }: Answer): string[] {
  const deleted = new Set(batch.flatMap(({ cmd }) => (cmd.c === 'delete' ? cmd.id : [])))
  return state.deletes.filter((id) => !deleted.has(id) && isInstrument(shadow.get(id)))
}

/** What was still in a deleted track or scene, although the document has it elsewhere. */
function lostWithDeletes(shadow: Shadow, { batch, results, state }: Answer): string[] {
  const lost = batch.flatMap(({ cmd }, index) => {
    const removes = cmd.c === 'delete' || cmd.c === 'ungroup'
    const deleted = removes && results[index]?.ok ? shadow.get(cmd.id) : undefined
    if (deleted?.type === 'scene') {
      const clips = (shadow.orders.get('tracks') ?? []).flatMap((id) => shadow.children(id, 'clip'))
      return clips.filter(({ props }) => props.scene === deleted.id)
    }
    if (!deleted || !isStrip(deleted.type)) return []
    // The person may just have dragged a track into the group.
    const isGroup = cmd.c === 'delete' && deleted.props.kind === 'group'
    const tracks = isGroup ? tracksInside(shadow, deleted.id) : []
    return [
      ...tracks.flatMap((id) => shadow.get(id) ?? []),
      ...shadow.children(deleted.id).filter(({ type }) => type === 'device' || type === 'clip'),
    ]
  })
  if (lost.length === 0) return []
  const survivors = new Set(state.upserts.map(({ id }) => id))
  return lost.map(({ id }) => id).filter((id) => !survivors.has(id))
}

/** The chain that refused a device has changed in the same batch, and may take it now. */
function refusedOnChangedChains(shadow: Shadow, { batch, results }: Answer): string[] {
  const changedChains = new Set<string | null | undefined>()
  const refused: { id: string; parent: string }[] = []
  for (const [index, { cmd }] of batch.entries()) {
    const result = results[index]
    const creates = cmd.c === 'create' && cmd.type === 'device'
    if (!result || !(creates || cmd.c === 'move' || cmd.c === 'delete')) continue
    const device = shadow.get(cmd.id)
    if (!creates && device?.type !== 'device') continue
    if (result.ok) changedChains.add(device?.parent).add('parent' in cmd ? cmd.parent : null)
    else if ('parent' in cmd && result.code !== 'not_installed') refused.push(cmd)
  }
  return refused.filter(({ parent }) => changedChains.has(parent)).map(({ id }) => id)
}
