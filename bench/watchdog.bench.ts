// What the settings watchdog costs: its share of Live's time, and the longest pause of the event loop
// while it reads the largest copy that it watches.
import { setImmediate as nextTurn } from 'node:timers/promises'
import { scanXml } from '../app/engine/live/index.ts'
import { normalizeInSlices } from '../app/engine/watchdog/index.ts'
import { band } from '../test/world/index.ts'

const CHARACTERS = 4_000_000
const LOOK_MS = 40
const MINUTES = 10

function repeated(one: (i: number) => string): string {
  let text = ''
  for (let i = 0; text.length < CHARACTERS; i++) text += one(i)
  return text
}

const COPIES = {
  clip: () => {
    const notes = repeated(
      (i) =>
        `<MidiNoteEvent Time="${i / 4}" Duration="0.25" Velocity="${i % 127}" OffVelocity="64" NoteId="${i}" />\n`,
    )
    return `<Ableton><MidiClip Time="0"><Notes><KeyTracks><KeyTrack Id="0"><Notes>${notes}</Notes></KeyTrack></KeyTracks></Notes></MidiClip></Ableton>`
  },
  device: () => {
    const parts = repeated(
      (i) =>
        `<MultiSamplePart Id="${i}"><Name Value="${i}" /><RootKey Value="60" /><KeyRange><Min Value="0" /><Max Value="127" /></KeyRange><Volume Value="0.${i}" /></MultiSamplePart>\n`,
    )
    return `<Ableton><MultiSampler><On /><LockedScripts /><Player><MultiSampleMap><SampleParts>${parts}</SampleParts></MultiSampleMap></Player></MultiSampler></Ableton>`
  },
}

async function normalize(type: string, xml: string): Promise<void> {
  const scanStart = performance.now()
  scanXml(xml, { open() {}, close() {} })
  const start = performance.now()
  const run = { done: false, longest: 0 }
  const watching = (async () => {
    for (let last = start; !run.done; last = performance.now()) {
      await nextTurn()
      run.longest = Math.max(run.longest, performance.now() - last)
    }
  })()
  await normalizeInSlices(type, xml)
  run.done = true
  await watching
  console.log(
    `  a ${type} of ${CHARACTERS} characters: longest pause ${run.longest.toFixed(0)} ms of ${(performance.now() - start).toFixed(0)}`,
    `(goal 100; a bare scan ${(start - scanStart).toFixed(0)})`,
  )
}

/** In simulated time, with more to look at than the time allows. */
async function shareOfLive(): Promise<void> {
  const live = { fill: { tracks: 20, clips: 400, notes: 1200 } }
  const { ann, clock, close } = await band(null, {
    people: { ann: { live, session: { watchdog: {} } } },
  })
  const { bridge } = ann.session
  const exportClip = bridge.exportClip.bind(bridge)
  const exportDevice = bridge.exportDevice.bind(bridge)
  let looks = 0
  const costing = <T>(file: T): T => (looks++, { ...file, us: LOOK_MS * 1000 })
  bridge.exportClip = (...args) => exportClip(...args).then(costing)
  bridge.exportDevice = (...args) => exportDevice(...args).then(costing)
  const measure = async (state: string, goal: number): Promise<void> => {
    looks = 0
    await clock.runAsync(`${MINUTES} min`)
    const share = (100 * looks * LOOK_MS) / (MINUTES * 60_000)
    console.log(
      `  ${looks} looks of ${LOOK_MS} ms while Live ${state}: ${share.toFixed(2)} % of its time (goal ${goal})`,
    )
  }
  await clock.runAsync('20 s')
  await measure('stands', 1.5)
  await ann.do.play({})
  const clips = [...ann.live.set.tree.all()].filter(({ type }) => type === 'clip')
  await clock.finish(
    Promise.all(clips.map(({ id }) => ann.live.do.rename({ id, name: 'Changed' }))),
  )
  await measure('plays', 0.3)
  await close()
}

export default async function bench(): Promise<void> {
  for (const [type, copy] of Object.entries(COPIES)) await normalize(type, copy())
  await shareOfLive()
}
