// What the settings watchdog costs: its share of Live's time, and the longest pause of the event loop
// while it reads the largest copy that it watches.
import { scanXml } from '../app/engine/live/index.ts'
import { normalizeInSlices } from '../app/engine/watchdog/index.ts'
import { band } from '../test/world/index.ts'
import { amount, report, timed, withLongestPause } from './tools/index.ts'

const CHARACTERS = 4_000_000
const LOOK_MS = 40
const MINUTES = 10

function repeated(one: (i: number) => string): string {
  let text = ''
  // The loop ends with the first piece that reaches CHARACTERS, so the text is too long by less
  // than one piece.
  for (let i = 0; text.length < CHARACTERS; i++) text += one(i)
  return text
}

/**
 * Functions rather than texts, so that a copy is built only when its turn to be measured comes.
 */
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
  // Handlers that do nothing leave the cost of the scan itself, to compare with the whole time of
  // the normalization.
  const bare = timed(() => scanXml(xml, { open() {}, close() {} }))
  const { ms, pauseMs } = await withLongestPause(() => normalizeInSlices(type, xml))
  report(`a ${type} of 4,000,000 characters, longest pause`, pauseMs, 'ms', {
    atMost: 100,
    beside: `in all: ${amount(ms)}; a bare scan: ${amount(bare)}`,
  })
}

/** In simulated time, with more to look at than the time allows. */
async function shareOfLive(): Promise<void> {
  const live = { fill: { tracks: 20, clips: 400, notes: 1200 } }
  const { ann, clock, close } = await band(null, {
    people: { ann: { live, session: { watchdog: {} } } },
  })
  const { bridge } = ann.session
  // The originals are taken, and bound to the bridge, before the wrappers below replace the
  // methods of the same names; a wrapper that looked its method up later would call itself.
  const exportClip = bridge.exportClip.bind(bridge)
  const exportDevice = bridge.exportDevice.bind(bridge)
  let looks = 0
  // Counts the look and overwrites its stated cost with a fixed one, in microseconds: 40 ms
  // becomes 40,000.
  const costing = <T>(file: T): T => (looks++, { ...file, us: LOOK_MS * 1000 })
  bridge.exportClip = (...args) => exportClip(...args).then(costing)
  bridge.exportDevice = (...args) => exportDevice(...args).then(costing)
  const measure = async (state: string, atMost: number): Promise<void> => {
    looks = 0
    await clock.runAsync(`${MINUTES} min`)
    // With 225 looks of 40 ms, 9,000 ms of the 600,000 ms are taken, which is 1.5 %; the bound of
    // 0.3 % while playing leaves room for 45.
    const share = (100 * looks * LOOK_MS) / (MINUTES * 60_000)
    report(`${looks} looks of ${LOOK_MS} ms while Live ${state}`, share, '% of its time', {
      atMost,
    })
  }
  // What happens in the first 20 seconds isn't counted, as `measure` sets `looks` back to 0.
  await clock.runAsync('20 s')
  await measure('stands', 1.5)
  await ann.do.play({})
  const clips = [...ann.live.set.tree.all()].filter(({ type }) => type === 'clip')
  // Every clip is renamed after play has begun, so the second measurement starts from clips that
  // have changed since the first.
  await clock.finish(
    Promise.all(clips.map(({ id }) => ann.live.do.rename({ id, name: 'Changed' }))),
  )
  await measure('plays', 0.3)
  await close()
}

// One at a time, so that the work on one copy doesn't lengthen the pause measured for the other.
for (const [type, copy] of Object.entries(COPIES)) await normalize(type, copy())
await shareOfLive()
