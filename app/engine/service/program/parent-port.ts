// The engine's channel to whoever started it: the desktop platform's port, or Node's own after a fork.
import type { MessageFromEngine } from '../types/index.ts'

/** The desktop platform's port doesn't say when a message has left. */
const PORT_FLUSH_MS = 50

export interface ParentPort {
  /** Throws when the message can't be copied. */
  post(message: MessageFromEngine): void
  /** Resolves when the message has left the process. */
  postLast(message: MessageFromEngine): Promise<void>
  listen(onMessage: (message: unknown) => void, onParentGone: () => void): void
}

interface DesktopPort {
  postMessage(message: unknown): void
  on(event: 'message', listener: (event: { data: unknown }) => void): unknown
}

export function parentPortOf(
  process: NodeJS.Process,
  pause: (ms: number) => Promise<void>,
): ParentPort | null {
  const { parentPort } = process as { parentPort?: DesktopPort }
  if (parentPort) {
    return {
      post: (message) => parentPort.postMessage(message),
      postLast: (message) => (parentPort.postMessage(message), pause(PORT_FLUSH_MS)),
      listen: (onMessage) => parentPort.on('message', ({ data }) => onMessage(data)),
    }
  }
  const send = process.send?.bind(process)
  if (!send) return null
  // With a callback, a closed channel is its argument and no "error" event.
  return {
    post: (message) => void send(message, () => {}),
    postLast: (message) => new Promise((resolve) => send(message, () => resolve())),
    listen(onMessage, onParentGone) {
      process.on('message', onMessage).on('disconnect', onParentGone)
      if (!process.connected) onParentGone()
    },
  }
}
