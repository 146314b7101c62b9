// Closes every running Live, so that its settings can be written. The person may be asked to save first.
import { pause } from '@vantoro/core'
import {
  closeAgainNow,
  closeAskedAgain,
  closeLive,
  liveWindow,
  newCloseWatch,
  supportedLives,
  windowsLives,
} from '../../setup/index.ts'
import type { RunningLive } from '../../setup/index.ts'
import { ServiceError } from '../base/index.ts'
import type { ServiceContext } from '../base/index.ts'

const SETUP_CLOSE_MS = 180_000
const SETUP_CLOSE_SLOW_MS = 30_000
/** Live may take this long to quit once the person has answered its question about the Set. */
const QUITS_WITHIN_MS = 15_000
const LOOK_EVERY_MS = 400
const LIVE_STILL_OPEN = 'Live is still open.'
const STILL_OPEN_REFUSAL =
  'Live is still open (it may be asking whether to save your Set). Close it, then try again.'

type Context = Pick<ServiceContext, 'computer' | 'log' | 'stopping'>

export async function closeLives(
  ctx: Context,
  running: readonly RunningLive[],
  step: (text: string) => void,
): Promise<void> {
  await closeRound(ctx, running, step)
  // One that was started meanwhile, as when a Set was opened with a double click.
  await closeRound(ctx, supportedLives(await windowsLives(ctx.computer)), step)
}

async function closeRound(
  ctx: Context,
  running: readonly RunningLive[],
  step: (text: string) => void,
): Promise<void> {
  const { computer, log } = ctx
  const { clock, processExists } = computer
  const lives = running.flatMap(({ pid, program }) =>
    pid === undefined ? [] : { pid, program, watch: newCloseWatch(), boxWasOpen: false },
  )
  const open = () => lives.filter(({ pid }) => processExists(pid))
  if (open().length === 0) return
  step('Closing Live…')
  for (const live of open()) {
    live.boxWasOpen = (await liveWindow(live.pid, false, computer))?.enabled === false
    await closeLive(live, computer)
  }

  const since = clock.monotonic()
  while (open().length > 0) {
    const waited = clock.monotonic() - since
    if (waited > SETUP_CLOSE_MS || ctx.stopping) {
      throw new ServiceError(STILL_OPEN_REFUSAL)
    }
    if (waited > SETUP_CLOSE_SLOW_MS) step(LIVE_STILL_OPEN)
    await pause(clock, LOOK_EVERY_MS)
    for (const live of open()) {
      const { pid, watch } = live
      if (!closeAgainNow(watch, await liveWindow(pid, false, computer), clock.now())) continue
      if (!live.boxWasOpen) {
        // The box was Live's question about the Set, and its answer "Cancel".
        if (clock.now() - watch.goneAt > QUITS_WITHIN_MS) throw new ServiceError(STILL_OPEN_REFUSAL)
        continue
      }
      live.boxWasOpen = false
      await liveWindow(pid, true, computer)
      closeAskedAgain(watch)
      log.info('asked Live to close again: a box of its own had held it', { pid })
    }
  }
}
