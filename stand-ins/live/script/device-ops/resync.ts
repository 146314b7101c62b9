import type { Live } from '../../live.ts'
import type { Message } from '../client.ts'

export function resync(_live: Live, _request: Message): Message {
  return { replaced: [], failed: [], undoSteps: 0 }
}
