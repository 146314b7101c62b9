// Somebody inserts time at the start of a song: what moves are its clips, however many tracks they lie on.
import { band } from '../test/world/index.ts'
import { amount, report } from './tools/index.ts'

const CLIPS_OF_A_TRACK = 16
/** A Live that is slow to carry out a batch, as with many plug-ins: meanwhile the engine waits for what moved. */
const SLOW = { slowApplyTicks: 25 }
const POINTS = Array.from({ length: 20 }, (_, n): [number, number] => [8 * n, (n % 10) / 10])

/** Processor time of both engines and Lives. A third of the tracks has no clips. */
async function insertion(all: number): Promise<number> {
  const tracks = (2 * all) / 3
  const fill = { tracks, clips: CLIPS_OF_A_TRACK * tracks, notes: 500 * tracks }
  const people = { ann: { live: { fill } }, ben: { live: SLOW } }
  const { ann, clock, close } = await band(null, { people })
  for (let n = tracks; n < all; n++) await ann.do.addTracks({})
  for (const id of ann.live.set.tree.order('tracks'))
    await ann.do.draw({ id, target: 'mixer:volume', points: POINTS })
  await clock.runAsync('1 min')
  const during = async (work: () => unknown): Promise<number> => {
    const from = process.cpuUsage()
    await work()
    await clock.runAsync('40 s')
    const { user, system } = process.cpuUsage(from)
    return (user + system) / 1000
  }
  const idle = await during(() => {})
  const cost = await during(() => ann.do.insertTime({ at: 0, length: 16 }))
  await close()
  return cost - idle
}

const few = await insertion(60)
report('four bars inserted at the start of 300 tracks', await insertion(300), 'ms', {
  atMost: 5 * few,
  beside: `of 60 tracks: ${amount(few)}`,
})
