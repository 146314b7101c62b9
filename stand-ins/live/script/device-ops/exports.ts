/*
 * Writes a device, a clip or a groove from the Set to a file in the exports folder and answers
 * with its path and size. Each request finds its object and passes it to write(), which names the
 * file with a new id, times the writing and reports the path through live.wrote.
 */
import { Refusal, asText } from '../../set/objects.ts'
import { join } from 'node:path'
import { standAlone } from '../../actions/inner-devices.ts'
import { writeObject } from '../../file/presets.ts'
import type { Live } from '../../live.ts'
import type { LiveObject } from '../../set/objects.ts'
import type { Message } from '../client.ts'
import { maybeText, text } from '../commands/fields.ts'

function write(live: Live, object: LiveObject, ending: string): Message {
  const began = live.clock.monotonic()
  const path = join(live.install.exports, live.newId(8) + ending)
  const size = writeObject(live.set, object, path, live.fileOptions)
  live.wrote(path)
  // The added 1 keeps the time above zero: a clock that didn't move gives 1, and 2.5 ms gives
  // 2501.
  return { path, size, us: Math.round((live.clock.monotonic() - began) * 1000) + 1 }
}

export function exportDevice(live: Live, request: Message): Message {
  const whole = live.set.get(text(request, 'id'), 'device')
  const inner = maybeText(request, 'inner')
  // Only an export of the whole device can fault here; one that names an inner device goes on.
  const lacksPlugin = Object.values(whole.props._np ?? {}).some((plugin) => plugin.m === true)
  if (inner === undefined && lacksPlugin && live.habits.has('exportFaults')) {
    throw new Refusal('fault', 'Live faulted while it saved the rack')
  }
  const device = inner === undefined ? whole : standAlone(live.set, whole, inner)
  const cls = asText(device.props.className)
  return { ...write(live, device, cls.endsWith('GroupDevice') ? '.adg' : '.adv'), cls }
}

export function cexport(live: Live, { id }: Message): Message {
  const clip = live.set.get(String(id), 'clip')
  return { ...write(live, clip, '.xml'), kind: clip.props.kind }
}

export function grooveget(live: Live, { id }: Message): Message {
  return write(live, live.set.get(String(id), 'groove'), '.agr')
}
