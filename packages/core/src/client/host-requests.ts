// The host's requests to the relay (remove someone, lift a ban, make new keys), each waiting for its
// reply.
import type { Cancel, Clock } from '../base/index.ts'
import type { ReplyMessage } from '../protocol/index.ts'

const TIMEOUT_MS = 10_000
export const NOT_CONNECTED = 'Not connected to the session right now. Try again in a moment.'
export const OLD_SERVER =
  "The session's server is older than this app: update Vantoro where it runs."

interface Waiting {
  resolve: (reply: ReplyMessage) => void
  reject: (error: Error) => void
  stopTimer: Cancel
}

export class HostRequests {
  private readonly clock: Clock
  /**
   * Keyed by the request's rid, which must be unique among those waiting: a second entry under the
   * same rid would replace the first.
   */
  private readonly waiting = new Map<string, Waiting>()

  constructor(clock: Clock) {
    this.clock = clock
  }

  /**
   * Settles by whichever comes first: the reply in `answer`, a `failAll`, or the timer after 10
   * seconds. Each takes the entry out, so that the others find nothing left to settle.
   */
  wait(rid: string): Promise<ReplyMessage> {
    return new Promise((resolve, reject) => {
      const stopTimer = this.clock.after(TIMEOUT_MS, () => {
        this.waiting.delete(rid)
        reject(new Error("The session's server didn't answer. Try again in a moment."))
      })
      this.waiting.set(rid, { resolve, reject, stopTimer })
    })
  }

  answer(reply: ReplyMessage): void {
    // A reply that comes after the timeout or after `failAll` finds no entry and is ignored.
    const waiting = this.waiting.get(reply.rid)
    this.waiting.delete(reply.rid)
    waiting?.stopTimer()
    waiting?.resolve(reply)
  }

  failAll(message: string): void {
    const all = [...this.waiting.values()]
    this.waiting.clear()
    for (const { reject, stopTimer } of all) {
      stopTimer()
      reject(new Error(message))
    }
  }
}
