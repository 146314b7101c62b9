// From a change in one FL to the write in the other, over loopback.
import { Studio } from '../test/fl/studio.ts'
import { amount, median, report, timedAsync } from './tools/index.ts'

async function medianOf(run: (round: number) => Promise<unknown>): Promise<number> {
  const times: number[] = []
  // One round ends before the next begins, so the rounds never queue behind each other.
  for (let round = 0; round < 500; round++) times.push(await timedAsync(() => run(round)))
  return median(times)
}

const studio = new Studio()
const ann = await studio.enter('Ann', (fl) => {
  for (let n = 0; n < 100; n++) fl.addChannel(`Channel ${n}`)
})
const ben = await studio.enter('Ben')
const edit = (round: number): Promise<void> =>
  new Promise((resolve) => {
    // Listens before the knob moves, so the write can't be missed. The first write also removes
    // the listener; otherwise 500 of them would pile up.
    const cancel = ben.fl.on('request', (kind) => kind === 'write' && resolve(cancel()))
    // The round's number is the value, so each round brings a real change.
    ann.fl.set('ch.Ann1.vol', round)
  })
report('a knob, FL to FL, 100 channels, median', await medianOf(edit), 'ms', {
  atMost: 5,
  beside: `a bare round trip to the script: ${amount(await medianOf(() => ann.flushed()))}`,
})
await studio.close()
