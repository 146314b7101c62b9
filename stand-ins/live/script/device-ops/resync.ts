// Puts tracks of another Set file in place. Each is an undo step of its own.
import { isPlainObject } from '@vantoro/core'
import { Transplant } from '../../actions/transplant.ts'
import { SEND } from '../../file/mixer.ts'
import type { Live } from '../../live.ts'
import { Refusal, missing, type LiveObject } from '../../set/objects.ts'
import type { Message } from '../client.ts'
import { propsOf, rows, text, type Command } from '../commands/fields.ts'

/**
 * Stands in src for the main track, which has no index in the flat list.
 */
const MAIN = -4

/** The app passes a send on as the file has it, as a gain. */
const sendOf = (gain: unknown): unknown => (typeof gain === 'number' ? SEND.read(gain) : gain)

export function resync(live: Live, request: Message): Message {
  const { set } = live
  const there = live.read(text(request, 'path'))
  const transplant = new Transplant(set, there)
  // Indexes in a request count through the tracks and then the returns: with two tracks and one
  // return, index 2 is the return.
  const flat = (of: typeof set): string[] => [
    ...of.tree.order('tracks'),
    ...of.tree.order('returns'),
  ]
  // Taken once before anything changes, so place and beforePlace keep their meaning while earlier
  // entries insert or replace tracks.
  const own = flat(set)
  const before = set.history.serial
  const replaced: Message[] = []
  const failed: Message[] = []

  const put = (entry: Command): Message => {
    const { src, id, place, beforePlace } = entry
    // Only the devices of the main track are carried over; its entry never reaches settle.
    if (src === MAIN) {
      transplant.devices(there.get('master'), set.get('master'))
      return { src, main: true, devices: true }
    }
    const theirs = there.tree.get(flat(there)[Number(src)] ?? '')
    if (!theirs) throw missing('track')
    // An id wins over a place. If neither leads to a track, the entry is inserted instead, before
    // the given neighbour or with null for none.
    const at = id ?? own[Number(place)]
    if (typeof at === 'string') {
      settle(transplant.replace(set.get(at), theirs), entry)
    } else {
      const next = entry.before ?? own[Number(beforePlace)]
      settle(transplant.insert(theirs, typeof next === 'string' ? next : null), entry)
    }
    return { src }
  }
  /** What a return's file says of the sends around it. */
  const settle = (track: LiveObject, { file }: Command): void => {
    if (!isPlainObject(file) || track.type !== 'return') return
    if (typeof file.pre === 'boolean') set.put(track, { pre: file.pre })
    // These are the return's own sends to others, while the rows of into set the sends that other
    // tracks have to this return, under the id it has in this Set.
    for (const { to, value, on } of rows(file, 'sends')) {
      set.put(
        track,
        propsOf({ props: { [`send:${String(to)}`]: sendOf(value), [`sendOn:${String(to)}`]: on } }),
      )
    }
    for (const { id, value } of rows(file, 'into')) {
      set.put(set.get(String(id)), propsOf({ props: { [`send:${track.id}`]: sendOf(value) } }))
    }
  }

  for (const entry of rows(request, 'tracks')) {
    try {
      // A Refusal fails just this entry and the loop goes on with the next; any other error ends
      // the request.
      replaced.push(set.edit('helper', 'Resync Track', () => put(entry)))
    } catch (error) {
      if (!(error instanceof Refusal)) throw error
      failed.push({ src: entry.src, code: error.code, reason: error.message })
    }
  }
  there.close()
  // Counted from the history's serial, so it tells how many steps the edits really left.
  return { replaced, failed, undoSteps: set.history.serial - before }
}
