// Reading a large Set's text, and what one drawn bend costs in a song full of automation.
import { ManualClock } from '@vantoro/core/testing'
import { scanXml } from '../app/engine/live/index.ts'
import { FakeHelper } from '../app/engine/reconcile/automation/fake-helper.testing.ts'
import { ArrangementAutomation, LiveMemoryIO } from '../app/engine/reconcile/index.ts'
import { parseAls } from '../app/engine/sets/index.ts'
import { world } from '../test/world/index.ts'
import { amount, median, report, timed } from './tools/index.ts'

/**
 * Counted in characters, which equal bytes here because the generated text is all ASCII.
 */
const SET_BYTES = 300e6
const [LANES, POINTS] = [200, 500]

/** A knob as Live writes it; most of a Set is made of these. */
const knob = (id: number): string =>
  `<Knob.${id % 100}>
	<LomId Value="0" />
	<Manual Value="0.5710148811" />
	<MidiControllerRange>
		<Min Value="-1" />
		<Max Value="1" />
	</MidiControllerRange>
	<AutomationTarget Id="${id}">
		<LockEnvelope Value="0" />
	</AutomationTarget>
	<ModulationTarget Id="${id + 1e6}">
		<LockEnvelope Value="0" />
	</ModulationTarget>
</Knob.${id % 100}>
`.replace(/^/gm, '\t'.repeat(8))

/**
 * Builds one track of 10 devices with 100 knobs each and repeats its text. `repeat` drops the
 * fraction of its count, so the result stays a little under SET_BYTES, and ids recur from track to
 * track.
 */
function largeSet(): string {
  const device = (n: number): string =>
    `<Eq8 Id="${n}">${Array.from({ length: 100 }, (_, i) => knob(n * 100 + i)).join('')}</Eq8>`
  const devices = Array.from({ length: 10 }, (_, n) => device(n)).join('')
  const track = `<MidiTrack><DeviceChain><DeviceChain><Devices>${devices}</Devices></DeviceChain></DeviceChain></MidiTrack>`
  const tracks = track.repeat(SET_BYTES / track.length)
  // V8 may hold joined strings as a tree of pieces and flatten them at the first search. The trip
  // through a Buffer gives one flat string, so that work stays out of the first timing.
  return Buffer.from(`<Ableton><LiveSet><Tracks>${tracks}</Tracks></LiveSet></Ableton>`).toString()
}

function reading(): void {
  const text = largeSet()
  // Characters per millisecond, divided by 1000, are millions per second: 300e6 characters in 1500
  // ms give 200 MB/s.
  const rate = (ms: number): number => text.length / 1000 / ms
  const bare = timed(() => {
    // Searching from `at + 1` steps past the match just found, and the -1 after the last one ends
    // the loop.
    for (let at = 0; at >= 0;) at = text.indexOf('<', at + 1)
  })
  const scan = timed(() => scanXml(text, { open() {}, close() {} }))
  const parse = timed(() => parseAls(text))
  report('scanXml, 300 MB', rate(scan), 'MB/s', {
    atLeast: 100,
    beside: `finding each "<": ${amount(rate(bare), 'MB/s')}`,
  })
  report('parseAls', parse / scan, 'times as long', { atMost: 4 })
}

async function drawing(): Promise<void> {
  const { ann, close } = world({ people: ['ann'] })
  const helper = new FakeHelper()
  const computer = { clock: new ManualClock(), platform: process.platform }
  const points = Array.from({ length: POINTS }, (_, i) => [i, i / POINTS])
  for (let i = 0; i < LANES; i++) helper.draw(`dev1:${i}`, points)
  const automation = new ArrangementAutomation(ann, { computer })
  await automation.start(new LiveMemoryIO(helper, { computer }), 'host')
  const times: number[] = []
  for (let i = 0; i < 100; i++) {
    // `with` copies the list, so `points` keeps its shape and each round differs from the one
    // before in the value of point 250 alone.
    helper.draw('dev1:0', points.with(250, [250, i]))
    const start = performance.now()
    computer.clock.run(15)
    // The step of the clock may leave promise callbacks queued. Waiting for one turn of the event
    // loop lets them run inside the measured time.
    await new Promise(setImmediate)
    times.push(performance.now() - start)
  }
  const bare = timed(() => JSON.stringify([...helper.lanes.values()]))
  report(`one bend among ${LANES} lanes of ${POINTS} points`, median(times), 'ms', {
    beside: `JSON.stringify of all: ${amount(bare)}`,
  })
  automation.stop()
  close()
}

await drawing()
reading()
