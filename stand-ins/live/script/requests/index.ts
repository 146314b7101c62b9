// The script's requests and notifications. A new request is a file and a line here.
import { asText } from '../../set/objects.ts'
import type { Live } from '../../live.ts'
import type { Message } from '../client.ts'
import { apply } from './apply.ts'
import { automation } from './automation.ts'
import { contents } from './contents.ts'
import { device } from './device.ts'
import { debug, introspect, probe, shadows } from './diagnostics.ts'
import { mark, point } from './mark.ts'
import { snapshot } from './snapshot.ts'
import { undo } from './undo.ts'

export interface Request extends Message {
  t: string
  rid: number
}

export type Handler = (live: Live, request: Request) => Message | Promise<Message>

export const REQUESTS: Record<string, Handler> = {
  apply,
  automation,
  contents,
  debug,
  device,
  introspect,
  mark,
  ping: () => ({}),
  point,
  probe,
  shadows,
  snapshot,
  undo,
}

type NotificationHandler = (live: Live, message: Message) => void

/** Notifications get no response; they are recorded, so that tests can check them. */
export const NOTIFICATIONS: ReadonlyMap<unknown, NotificationHandler> = new Map<
  unknown,
  NotificationHandler
>([
  [
    'notify',
    (live, message) => {
      const text = asText(message.text).slice(0, 200)
      live.addToRecord('notify', text)
      live.onStatusLine(text)
    },
  ],
  ['flash', (live, { by, items }) => live.addToRecord('flash', { by, items })],
  ['presence', (live, { peers, avatars }) => live.addToRecord('presence', { peers, avatars })],
  ['prefs', (live, { t: _, ...prefs }) => live.addToRecord('prefs', prefs)],
])
