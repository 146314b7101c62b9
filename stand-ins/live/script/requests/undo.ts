import type { Live } from '../../live.ts'
import type { Which } from '../../set/history.ts'
import type { Message } from '../client.ts'

export function undo(
  live: Live,
  { op, which, serial, undo: keyU, redo: keyR, on }: Message,
): Message {
  const { set, script, services } = live
  switch (op) {
    case 'arm': {
      const state = services.undo
      if (state !== 'ready')
        return { ok: false, state, reason: 'The undo keys can’t be taken over' }
      live.undoKeys = { undo: keyU === true, redo: keyR === true }
      return { ok: true, info: { state } }
    }
    case 'hist':
      script.reporter.undoReports.start(on === true, set.history)
      if (on === true) script.reporter.step()
      return { ok: true }
    case 'live': {
      if (which !== 'undo' && which !== 'redo') return { done: false, code: 'failed' }
      return takeBack(live, which, Number(serial))
    }
    default:
      return { ok: false, reason: 'unknown operation' }
  }
}

/** Only the step that the app means, and only when nothing is being done just now. */
function takeBack({ set }: Live, which: Which, serial: number): Message {
  if (set.history.open || set.history.top(which)?.serial !== serial)
    return { done: false, code: 'stale' }
  const text = set.takeBack(which)
  return { done: true, text }
}
