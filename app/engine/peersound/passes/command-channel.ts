// A worker's commands for Live: one in each request, in the order asked.
import { Queue, messageOf } from '@vantoro/core'
import type { CommandResult, LiveCommand, SyncContext } from '../../context/index.ts'
import type { LiveChanges } from '../../live/index.ts'

type Context = Pick<SyncContext, 'bridge' | 'log'>

const NOT_SENT = "a command for a plug-in's sound could not be sent to Live"

const hasChanges = ({ upserts, deletes, orders, focus }: LiveChanges): boolean =>
  upserts.length + deletes.length + Object.keys(orders).length > 0 || Boolean(focus)

export class CommandChannel {
  private readonly ctx: Context
  private readonly liveChanges: (changes: LiveChanges) => void
  private readonly queue = new Queue()

  /** `liveChanges` gets what came with an answer: Live doesn't push it again. */
  constructor(ctx: Context, liveChanges: (changes: LiveChanges) => void) {
    this.ctx = ctx
    this.liveChanges = liveChanges
  }

  /** Never rejects: undefined when Live gave no answer, which is logged as `failure`. */
  send(
    command: LiveCommand,
    failure = NOT_SENT,
    timeoutMs?: number,
  ): Promise<CommandResult | undefined> {
    return this.queue.run(() => this.apply(command, failure, timeoutMs))
  }

  private async apply(
    command: LiveCommand,
    failure: string,
    timeoutMs?: number,
  ): Promise<CommandResult | undefined> {
    const { bridge, log } = this.ctx
    if (!bridge.connected) return undefined
    try {
      const { results, state } = await bridge.apply([command], timeoutMs)
      if (hasChanges(state)) this.liveChanges(state)
      return results[0]
    } catch (error) {
      log.warn(failure, { error: messageOf(error) })
      return undefined
    }
  }
}
