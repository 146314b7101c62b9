// What the app keeps in the Set file: the session it belongs to, and the point it stands at. Neither
// changes the Set; they are written with the next save.
import type { Live } from '../../live.ts'
import type { Message } from '../client.ts'

export function mark({ set }: Live, { room, server }: Message): Message {
  if (typeof room !== 'string' || typeof server !== 'string') return { ok: false }
  set.record = { ...set.record, room }
  set.server = server
  return { ok: true }
}

export function point({ set }: Live, { id, clear }: Message): Message {
  const { point: _, ...rest } = set.record
  if (clear === true) set.record = rest
  else if (typeof id === 'string') set.record = { ...rest, point: id }
  else return { ok: false }
  return { ok: true }
}
