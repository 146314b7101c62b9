import { envelopeId, isPlainObject, type Point } from '@vantoro/core'
import { keyOfTarget } from '../../set/keys.ts'
import type { Live } from '../../live.ts'
import type { Lane } from '../../set/objects.ts'
import { FIRST_POINT_TIME } from '../automation.ts'
import type { Message } from '../client.ts'
import { checkPointList, isNativeEnvelope } from '../../set/targets.ts'

const MAX_OPS = 64
const MAX_POINTS = 8000
/** Every song has these two; they can only be emptied. */
const ALWAYS_THERE = new Set(['mixer:Tempo', 'mixer:TimeSignature'])

export function automation(live: Live, { op, clips, loops, ops }: Message): Message {
  const state = live.services.automation
  if (state !== 'ready') return { ok: false, reason: `Live’s native module is ${state}` }
  switch (op) {
    case 'start': {
      // A part that says it is ready may need a moment more.
      const refusal = live.refusals.next('automation')
      if (refusal) return { ok: false, reason: 'Live’s native module is starting' }
      return live.automation.start({ clips: clips === true, loops: loops === true })
    }
    case 'stop':
      live.automation.stop()
      return { ok: true }
    case 'resync':
      live.clock.after(0, () => live.automation.announce(true))
      return { ok: true }
    case 'write':
      return { results: write(live, ops) }
    default:
      return { ok: false, reason: 'unknown operation' }
  }
}

function write(live: Live, ops: unknown): Message[] {
  const list = Array.isArray(ops) ? ops.filter(isPlainObject) : []
  const points = list.reduce(
    (sum, op) => sum + (Array.isArray(op.points) ? op.points.length : 0),
    0,
  )
  if (list.length > MAX_OPS || points > MAX_POINTS) {
    return list.map(() => ({ ok: false, code: 'fault', why: 'more than a request may hold' }))
  }
  return list.map((op) => {
    const refusal = live.set.edit('helper', 'Automation', () => carryOut(live, op))
    if (refusal) return refusal
    const [parent, target] = [String(op.parent), String(op.target)]
    const envelope = live.set.tree.get(envelopeId(parent, target))
    const points = live.set.tree.lane(parent, target)?.points ?? (envelope?.props.points as Point[])
    return { ok: true, ver: live.automation.version(parent, target), total: points?.length ?? 0 }
  })
}

/** Null when it was done. */
function carryOut(live: Live, op: Message): Message | null {
  const { tree } = live.set
  const parent = String(op.parent)
  const target = String(op.target)
  const owner = tree.get(parent)
  if (!owner) return { ok: false, code: 'unknown_target', why: 'no such track or clip' }
  const envelope = tree.get(envelopeId(parent, target))
  if (op.o === 'loop' && envelope) {
    if (op.ver !== live.automation.version(parent, target)) return { ok: false, code: 'stale' }
    tree.fill(envelope, { ...envelope.inside, turns: op.loop as number[] })
    return null
  }
  if (owner.type === 'clip' && !isNativeEnvelope(owner.props.view, target)) {
    return { ok: false, code: 'fault', why: 'this envelope is drawn with a command' }
  }
  const lane = tree.lane(parent, target)
  if (op.o === 'create') {
    if (!hasControl(live, parent, target)) return { ok: false, code: 'no_param', why: target }
    const value = Number(owner.props[keyOfTarget(target) ?? ''] ?? 0)
    if (!lane) {
      const points: Point[] = [[FIRST_POINT_TIME, value]]
      tree.putLane({
        parent,
        target,
        kind: kindOf(live, target),
        clip: owner.type === 'clip',
        points,
        loop: null,
      })
    }
    return null
  }
  if (!lane) return { ok: false, code: 'no_lane', why: target }
  if (op.ver !== live.automation.version(parent, target)) return { ok: false, code: 'stale' }
  switch (op.o) {
    case 'splice': {
      const points = lane.points.toSpliced(
        Number(op.i0),
        Number(op.del),
        ...((op.points ?? []) as Point[]),
      )
      const first = lane.points[0]
      const isDefault = (point?: Point): boolean => !!point && point[0]! <= FIRST_POINT_TIME
      if (first && isDefault(first) && !isDefault(points[0])) points.unshift(first)
      if (checkPointList(points) !== null)
        return { ok: false, code: 'fault', why: 'unreadable points' }
      tree.putLane({ ...lane, points: twoAtATime(points) })
      return null
    }
    case 'loop':
      if (!lane.clip) return { ok: false, code: 'fault', why: 'only a clip’s envelope has a loop' }
      tree.putLane({ ...lane, loop: (op.loop ?? null) as number[] | null })
      return null
    case 'remove':
      if (ALWAYS_THERE.has(target)) return { ok: false, code: 'disabled' }
      tree.dropLane(lane)
      return null
    default:
      return { ok: false, code: 'fault', why: 'unknown operation' }
  }
}

/** Of several points at one time Live keeps the first and the last. */
function twoAtATime(points: readonly Point[]): Point[] {
  return points.filter(
    ([time], i) => i === 0 || points[i - 1]![0] !== time || points[i + 1]?.[0] !== time,
  )
}

function hasControl(live: Live, parent: string, target: string): boolean {
  const [owner, index] = target.split(':')
  if (!owner || ['mixer', 'clip', 'midi', 'song'].includes(owner)) {
    return (
      !target.startsWith('mixer:send:') || live.set.tree.has(target.slice(11).replace(/:mod$/, ''))
    )
  }
  const device = live.set.tree.get(owner)
  const track = live.set.tree.get(parent)
  const home = track?.type === 'clip' ? track.parent : parent
  return device?.parent === home && (!/^\d+$/.test(index ?? '') || `p:${index}` in device.props)
}

function kindOf(live: Live, target: string): Lane['kind'] {
  if (target === 'mixer:speaker') return 'bool'
  if (target === 'mixer:crossfadestate' || target === 'mixer:TimeSignature') return 'enum'
  const parameter = /^([^:]+):(\d+)$/.exec(target)
  const params = parameter && live.set.tree.get(parameter[1]!)?.props.params
  const info = Array.isArray(params)
    ? (params[Number(parameter![2])] as { q?: boolean; max: number })
    : null
  return info?.q ? (info.max === 1 ? 'bool' : 'enum') : 'float'
}
