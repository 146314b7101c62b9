// A song full of plug-in tracks: what looking after their renders costs while nobody lacks anything,
// and how long a changed note takes to the Player of somebody who does.
import { owner, playersOn, scoreOn } from '../test/peersound/peer-sound.testing.ts'
import { band } from '../test/world/index.ts'
import { amount, median, report, timedAsync } from './tools/index.ts'

const FILL = { tracks: 40, clips: 2000, notes: 16_000 }
const ROUNDS = 50
/** Live's tick, two batches, a pass on each side, and the wait for the clips to settle. */
const WAITS_MS = 40 + 2 * 15 + 2 * 300 + 2500

const host = { ...owner('Nova'), live: { plugins: ['Nova'], fill: FILL } }
const { ann, add, clock, settle, close } = await band(null, { people: { ann: host } })
const { tree } = ann.live.set
const tracks = tree.order('tracks').filter((id) => tree.get(id)!.props.kind === 'midi')
for (const track of tracks)
  await ann.do.load({ track, device: 'Nova', plugin: true, kind: 'instrument' })
await settle()

const track = tracks[0]!
const { id } = tree.children(tree.children(track, 'clip')[0]!.id, 'note')[0]!
const passes: number[] = []
for (let round = 0; round < ROUNDS; round++) {
  await ann.do.set({ id, props: { velocity: round + 1 } })
  await clock.runAsync('100 ms')
  passes.push(await timedAsync(() => ann.session.sync.render['pass']()))
}
report(
  `${tracks.length} plug-in tracks, ${FILL.clips} clips, nobody lacks one: a pass`,
  median(passes),
  'ms',
  { atMost: 1, beside: 'at most one in 300 ms' },
)

// Ben lacks the first track's plug-in only, so that the bench doesn't render the whole song.
for (const other of tracks.slice(1))
  await ann.do.erase({ id: tree.children(other, 'device')[0]!.id })
await settle()
const ben = await add('ben')
for (const { computer } of [ann, ben]) computer.network.latency = [0, 0]
await clock.finish(ben.join())
const there = (): string => ben.session.sync.ids.toLive(track)
const isCurrent = (): boolean =>
  playersOn(ben, there()).length > 0 &&
  scoreOn(ben, there()).every(({ state }) => state === 'current')
await settle()
await clock.until(isCurrent)

const [simulated, real] = [clock.monotonic(), performance.now()]
await ann.do.set({ id, props: { velocity: 127 } })
await clock.until(() => !isCurrent())
await clock.until(isCurrent)
const [waited, worked] = [clock.monotonic() - simulated, performance.now() - real]
const until = clock.monotonic() + waited
const bare = await timedAsync(() => clock.until(() => isCurrent() && clock.monotonic() >= until))
report(
  "a changed note to the other's current score, beyond the waits by design",
  waited - WAITS_MS + worked - bare,
  'ms',
  {
    atMost: 200,
    beside: `${amount(waited)} simulated, ${amount(WAITS_MS)} by design; ${amount(worked)} of work for both engines, Lives, the relay and the program, ${amount(bare)} without an edit`,
  },
)
await close()
