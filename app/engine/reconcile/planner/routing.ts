// A track's input and output can only name a track that Live has.
import { isSourceNameKey, routingTarget, sourceTrack } from '@vantoro/core'
import type { DocNode, Json, Props } from '@vantoro/core'
import { takesAudio } from '../../context/index.ts'
import type { NodeDiff } from './node-diff.ts'
import type { Planning } from './planning.ts'

const [MONITOR_IN, MONITOR_AUTO] = [0, 1]
const ROUTING_PAIRS = [
  ['inType', 'inCh'],
  ['outType', 'outCh'],
] as const

export function planRouting(d: NodeDiff): void {
  const { p, dn, ln, current, changed } = d
  const isFree = (key: string): boolean => !p.deps.held?.(dn.type, key) && !d.isKept(key)
  const writeIfDiffers = (key: string): void => {
    if (isFree(key) && dn.props[key] !== current[key]) d.write(key)
  }
  for (const [typeKey, channelKey] of ROUTING_PAIRS) {
    if (!d.reports(typeKey) || !isFree(typeKey)) continue
    const type = dn.props[typeKey]
    const route = routingTarget(type)
    // Only this Live has the routing: a conflict kept it out of the session, which has none.
    const isLeftOver = type === undefined && routingTarget(current[typeKey]) !== null
    const lostGroup = type === 'group' && typeof dn.props.group !== 'string'
    if (isLeftOver || lostGroup || (route !== null && !p.doc.has(route) && !p.inLive(route))) {
      // Lives that had this routing went to the default when the track was deleted. One that missed it
      // follows them, whatever it had before.
      const usual = usualRouting(d, typeKey)
      if (current[typeKey] !== usual) changed[typeKey] = usual
      continue
    }
    if (type === undefined) continue
    if (typeKey === 'outType' && ln.props._audioOut === false && takesAudio(p.doc, type)) {
      // Until it has a sound to send there, its notes must not go on to a track of before.
      const target = p.doc.get(routingTarget(current.outType) ?? '')
      if (target?.props.kind === 'midi') changed.outType = 'none'
      continue
    }
    if (waitsForTrack(p, dn, route)) continue
    writeIfDiffers(typeKey)
    // The channels of this computer's own interface are each person's own.
    if (type !== 'ext') writeIfDiffers(channelKey)
  }
  const input = changed.inType ?? current.inType
  // What was heard of a track in here must not become this person's own microphone.
  if (changed.inType === 'ext' && current.monitor === MONITOR_IN) changed.monitor = MONITOR_AUTO
  if (typeof input === 'string' && input !== 'ext') writeIfDiffers('monitor')
}

function usualRouting({ dn, ln }: NodeDiff, typeKey: 'inType' | 'outType'): string {
  if (typeKey === 'inType') return dn.type === 'return' ? 'none' : 'ext'
  if (ln.props._audioOut === false) return 'none'
  return typeof dn.props.group === 'string' ? 'group' : 'main'
}

/** Whether a routing names a track that Live hasn't got; the node is deferred when one will come. */
export function waitsForTrack(p: Planning, dn: DocNode, track: string | null): boolean {
  if (track === null || p.inLive(track)) return false
  if (p.doc.has(track)) p.defer(dn.id)
  return true
}

/** Takes out of a new track's props what names a track or a scene that Live hasn't got. */
export function deferRouting(p: Planning, dn: DocNode, props: Props): Props {
  for (const [typeKey, channelKey] of ROUTING_PAIRS) {
    if (!waitsForTrack(p, dn, routingTarget(dn.props[typeKey]))) continue
    delete props[typeKey]
    delete props[channelKey]
    if (typeKey === 'inType') delete props.monitor
  }
  if (waitsForScenes(p, dn.props.noStop)) {
    delete props.noStop
    p.defer(dn.id)
  }
  return props
}

/** The same for what a new device listens to. */
export function deferSources(p: Planning, dn: DocNode, props: Props): void {
  for (const key of Object.keys(props))
    if (isSourceNameKey(key) && waitsForTrack(p, dn, sourceTrack(dn.props, key))) delete props[key]
}

const waitsForScenes = (p: Planning, noStop: Json | undefined): boolean =>
  Array.isArray(noStop) &&
  noStop.some((id) => typeof id === 'string' && p.doc.has(id) && !p.inLive(id))
