// A large Set for a whole evening: eight people, in one process on a simulated clock.
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pause } from '@vantoro/core'
import { ACTIONS, band, picker, unlessRefused } from '../test/world/index.ts'
import type { Musician } from '../test/world/index.ts'
import type { Live } from '../stand-ins/live/index.ts'
import {
  editWithoutPause,
  host as hostSet,
  joinAs,
  quiet,
  reportPause,
  withPeers,
} from './engine/peers.ts'
import { amount, countWritten, inFolder, report } from './tools/index.ts'

/**
 * Only the first of the eight gets this content in their Live; the others start without it.
 */
const FILL = { tracks: 140, clips: 3000, notes: 200_000 }
const SAMPLES = 1000
const AUDIO_TRACKS = 10
const NAMES = ['ann', 'ben', 'cat', 'dan', 'eve', 'fay', 'gus', 'hal']
const WORK_MINUTES = 10
const EDITS = 40

const EVERY_WORKER = {
  render: true,
  session: { watchdog: {}, content: {}, shares: {}, lend: { enabled: true }, setName: {} },
}
/**
 * The first name alone gets the filled Live, and the code below relies on that person being at
 * index 0 of the musicians.
 */
const people = Object.fromEntries(
  NAMES.map((name, place) => [
    name,
    { ...EVERY_WORKER, ...(place === 0 && { live: { fill: FILL } }) },
  ]),
)
const takeWritten = countWritten()
const group = await band(null, { seed: 1, onDisk: true, people })
const { clock, random, musicians } = group
const [ann] = musicians as [Musician]

async function addSamples(hand: Live['do'], folder: string): Promise<void> {
  const tracks: string[] = []
  for (let n = 0; n < AUDIO_TRACKS; n++)
    tracks.push(await hand.addTracks({ kind: 'audio', name: `Audio ${n}` }))
  // The folder's name matters: the last part of this bench passes the same word as SLOW_DRIVE,
  // which is matched against paths. With another name here the looks at the samples would no
  // longer be slowed down.
  mkdirSync(join(folder, 'Samples'), { recursive: true })
  for (let n = 0; n < SAMPLES; n++) {
    const path = join(folder, 'Samples', `${n}.wav`)
    // The number in the text makes each file's content different, at 8 to 10 kB a file.
    writeFileSync(path, `sound ${n} `.repeat(1000))
    // The clips go round the tracks, and each full round starts 8 beats later. Sample 25 lands on
    // the track at index 5 at beat 16 and ends at 20, so clips on one track never overlap.
    const props = { view: 'arrangement', start: 8 * Math.floor(n / AUDIO_TRACKS), length: 4 }
    await hand.addClips({ track: tracks[n % AUDIO_TRACKS]!, props, path })
  }
}

/** Processor time of one edit for everybody together, without what the time itself costs. */
async function editCost(): Promise<number> {
  const id = ann.live.set.tree.order('tracks')[1]!
  const during = async (edit: (n: number) => unknown): Promise<number> => {
    const from = process.cpuUsage()
    for (let n = 1; n <= EDITS; n++) {
      await edit(n)
      // The edit's consequences for the other people run while the simulated clock moves, so this
      // belongs inside the measured stretch.
      await clock.runAsync('400 ms')
    }
    const { user, system } = process.cpuUsage(from)
    return (user + system) / 1000
  }
  // The same 40 steps without an edit give the cost of the passing time alone. With 200 ms idle
  // and 600 ms with edits, one edit costs (600 - 200) / 40 = 10 ms.
  const idle = await during(() => {})
  return ((await during((n) => ann.do.set({ id, props: { volume: n / EDITS } }))) - idle) / EDITS
}

const work = ['mixing', 'clips', 'automation'].flatMap((theme) => Object.values(ACTIONS[theme]![1]))

async function workFor(musician: Musician, minutes: number): Promise<void> {
  const any = picker(musician.live, random, () => false)
  const hand = musician.do
  // Simulated milliseconds: ten minutes are 600,000. A turn begun just before the end may run past
  // it, which is why the wait below allows a minute more.
  const end = clock.monotonic() + minutes * 60_000
  while (clock.monotonic() < end) {
    // The beat is a multiple of 4, and whatever an action hands to `later` is dropped.
    const turn = { musician, hand, random, any, beat: 4 * random.int(500), later: () => {} }
    await unlessRefused(() => random.pick(work)(turn))
    await pause(clock, random.int(10_000))
  }
}

const written = (): number[] => musicians.map(({ computer }) => takeWritten(computer.dataDir))
const most = (values: number[]): number => Math.max(...values)

await addSamples(ann.do, ann.computer.homeDir)
await clock.runAsync('10 min')
/**
 * Taken before anybody works, as the yardstick for the same measurement at the end.
 */
const first = await editCost()
/**
 * Counts the length of the operations as JSON text, from here on, so the edits of the first
 * measurement are not in it.
 */
let changed = 0
ann.session.client.on('batch', ({ ops }) => (changed += JSON.stringify(ops).length))
// The result is dropped on purpose: the reading only marks where the next one starts.
written()
/**
 * Not awaited here, because the work waits on the simulated clock, which moves only once the next
 * line runs it.
 */
const worked = Promise.all(musicians.map((musician) => workFor(musician, WORK_MINUTES)))
await clock.finish(worked, `${WORK_MINUTES + 1} min`)
await clock.runAsync('5 s')
/**
 * Turns bytes in ten minutes into megabytes in an hour: 5,000,000 bytes become 30 MB.
 */
const perHour = 60 / WORK_MINUTES / 1e6
report('written by an engine in an hour of steady work', most(written()) * perHour, 'MB', {
  atMost: 20 * changed * perHour,
  beside: `what changed: ${amount(changed * perHour, 'MB')}`,
})
// Lets the last of the work settle, and the reading after it is dropped, so that the quarter of an
// hour counts only idle writing.
await clock.runAsync('5 min')
written()
await clock.runAsync('15 min')
report('written in an idle quarter of an hour', most(written()) / 1e6, 'MB', {
  atMost: 0,
  beside: 'once an hour an engine notes what its watchdog saw',
})
await clock.finish(ann.do.save({ path: join(ann.computer.homeDir, 'Song.als') }))
await clock.runAsync('10 s')
// Index 0 is the person who saved.
report('written when somebody saves the Set', written()[0]! / 1e6, 'MB')
report('an edit at the end', (await editCost()) / first, 'times the first', {
  atMost: 1.1,
  beside: `the first: ${amount(first)}`,
})
await group.close()

// Now in processes of their own, whose samples lie on a drive that takes 1 ms for each look.
await withPeers(
  async (add) => {
    const peers = [await add({ fill: FILL }), await add()] as const
    const [host, guest] = peers
    await inFolder((folder) =>
      addSamples(host.live.do, folder).then(async () => {
        await hostSet(host)
        await joinAs(guest, host)
        await quiet(...peers)
        // Both promises are created before either is awaited, so the two engines are watched while
        // both people edit at once.
        const pauses = peers.map((peer, place) =>
          peer.engine.longestPauseDuring(() => editWithoutPause(peer, place)),
        )
        reportPause('1,000 samples on a slow drive', await Promise.all(pauses), 50)
        const resync = () => guest.engine.call('session.resync')
        reportPause('a resync', [await guest.engine.longestPauseDuring(resync)], 50)
      }),
    )
  },
  { SLOW_DRIVE: 'Samples' },
)
