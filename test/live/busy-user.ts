// A Live in which a person works without pause: an hour of it passes in a few seconds.
import { ManualClock, seededRandom } from '@vantoro/core/testing'
import { startLive } from '../../stand-ins/live/index.ts'
import { randomEdit } from '../../stand-ins/live/testing/random-edits.ts'

const HOUR = 3_600_000
const clock = new ManualClock()
const random = seededRandom(Number(process.argv[2]))
const live = await startLive({ clock, demo: true, habits: { firstRead: 400, names: 200 } })
process.send!(live.endpoint)
process.once('message', () => void work())
process.once('SIGTERM', () => void live.stop().then(() => process.exit()))

async function work(): Promise<void> {
  while (clock.monotonic() < HOUR) {
    let done = false
    const deed = random.chance(0.1) ? live.do.undo() : randomEdit(live, random)
    void deed.finally(() => (done = true))
    await clock.runAsync(100 + random.int(10_000))
    // A command of the app's may have blocked it.
    while (!done) await clock.runAsync(50)
  }
  await clock.runAsync('1 min')
  process.send!('done')
}
