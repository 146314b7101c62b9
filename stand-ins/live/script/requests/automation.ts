import { envelopeId, isPlainObject, type Point } from '@vantoro/core'
import { ALWAYS_THERE, drawLane } from '../../actions/automation.ts'
import type { Live } from '../../live.ts'
import { controlOf } from '../../set/controls.ts'
import type { Message } from '../client.ts'
import { checkPointList, isNativeEnvelope } from '../../set/targets.ts'

const MAX_OPS = 64
const MAX_POINTS = 8000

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
    const planned = live.refusals.next(`automation ${String(op.o)}`)
    if (planned) return { ok: false, code: planned.code }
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
    tree.fill(envelope, { ...envelope.inside, envelopeLoop: op.loop as number[] })
    return null
  }
  if (owner.type === 'clip' && !isNativeEnvelope(owner.props.view, target)) {
    return { ok: false, code: 'fault', why: 'this envelope is drawn with a command' }
  }
  const lane = tree.lane(parent, target)
  if (op.o === 'create') {
    if (!controlOf(tree, owner, target)) return { ok: false, code: 'no_param', why: target }
    if (!lane) drawLane(live.set, owner, target, [])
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
      if (checkPointList(points) !== null)
        return { ok: false, code: 'fault', why: 'unreadable points' }
      drawLane(live.set, owner, target, points)
      return null
    }
    case 'loop':
      if (!lane.clip) return { ok: false, code: 'fault', why: 'only a clip’s envelope has a loop' }
      tree.putLane({ ...lane, loop: (op.loop ?? null) as number[] | null })
      return null
    case 'remove':
      if (ALWAYS_THERE.has(target) || (!lane.clip && !live.offers('lane-remove')))
        return { ok: false, code: 'disabled' }
      tree.dropLane(lane)
      return null
    default:
      return { ok: false, code: 'fault', why: 'unknown operation' }
  }
}
