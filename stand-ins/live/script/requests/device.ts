import type { Live } from '../../live.ts'
import { Refusal, isSystemError } from '../../set/objects.ts'
import type { Message } from '../client.ts'
import { DEVICE_OPS } from '../device-ops/index.ts'

/** Reads and writes files for the app; what Live refuses comes back with a code. */
export function device(live: Live, request: Message): Message {
  const op = String(request.op)
  const run = Object.hasOwn(DEVICE_OPS, op) ? DEVICE_OPS[op] : undefined
  if (!run) return { ok: false, code: 'no_routine', reason: `Live has no routine “${op}”` }
  try {
    const refusal = live.refusals.next(`device ${op}`)
    if (refusal) throw refusal
    // The script itself can still say what it can't do.
    const state = live.services.devices
    if ((state === 'lost' || state === 'unsupported') && op !== 'alsinfo') {
      throw new Refusal(state, `The native module is ${state}`)
    }
    return { ok: true, ...run(live, request) }
  } catch (error) {
    if (isSystemError(error)) return { ok: false, code: 'failed', reason: error.message }
    if (!(error instanceof Refusal)) throw error
    const code = error.code === 'missing' ? 'no_target' : error.code
    return { ok: false, code, reason: error.message }
  }
}
