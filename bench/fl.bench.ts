// From a change in one FL to the write in the other, over loopback.
import { Studio } from '../test/fl/studio.ts'

async function median(run: (round: number) => Promise<unknown>): Promise<string> {
  const times: number[] = []
  for (let round = 0; round < 500; round++) {
    const start = performance.now()
    await run(round)
    times.push(performance.now() - start)
  }
  return `${times.sort((a, b) => a - b)[times.length / 2]?.toFixed(2)} ms`
}

export default async function bench(): Promise<void> {
  const studio = new Studio()
  const ann = await studio.enter('Ann', (fl) => {
    for (let n = 0; n < 100; n++) fl.addChannel(`Channel ${n}`)
  })
  const ben = await studio.enter('Ben')
  const edit = (round: number): Promise<void> =>
    new Promise((resolve) => {
      const cancel = ben.fl.on('request', (kind) => kind === 'write' && resolve(cancel()))
      ann.fl.set('ch.Ann1.vol', round)
    })
  console.log(`  a knob, FL to FL, 100 channels: ${await median(edit)} (goal: under 5 ms)`)
  console.log(`  a bare round trip to the script: ${await median(() => ann.flushed())}`)
  await studio.close()
}
