// From Live to Live with every worker on: engines and the relay in processes of their own, the virtual
// Lives in this one.
import { setTimeout as sleep } from 'node:timers/promises'
import { REQUESTS, startLive } from '../stand-ins/live/index.ts'
import {
  PLUGIN,
  editWithoutPause,
  host,
  joinAs,
  quiet,
  reportPause,
  withPeers,
} from './engine/peers.ts'
import type { AddPeer, Peer } from './engine/peers.ts'
import type { Pause } from './engine/program.ts'
import { amount, median, percentile, report, timedAsync } from './tools/index.ts'

const SMALL = { tracks: 4, clips: 8, notes: 100 }
const LARGE = { tracks: 100, clips: 2000, notes: 50_000 }
const HUGE = { tracks: 300, clips: 5000, notes: 200_000 }
/** The client's flush and the Reconciler's run. */
const TIMERS_MS = 20
const MOVES = 300
/**
 * The storage folder's first scan is over: it is made once an hour, a minute after the engine's start.
 * The rest that follows is for the heap, which V8 shrinks some 15 s after the scan.
 */
const IDLE_FROM_MS = 65_000

const resumePoint = ({ engine }: Peer): Promise<Pause> =>
  engine.longestPauseDuring(() => engine.order('writePoint'))

/** From the push of each move by one script to the command's arrival at the other. */
async function faderLatencies({ live: from }: Peer, { live: to }: Peer): Promise<number[]> {
  const id = from.set.tree.order('tracks')[0]!
  const times: number[] = []
  let pushedAt = 0
  const push = from.script.push.bind(from.script)
  from.script.push = (message) => {
    if (message.t === 'changes') pushedAt = performance.now()
    push(message)
  }
  for (let move = 1; move <= MOVES; move++) {
    const arrived = Promise.withResolvers<number>()
    to.record.push = ({ what }) => {
      if (what === 'command') arrived.resolve(performance.now())
      return 0
    }
    await from.do.set({ id, props: { volume: move / (MOVES + 1) } })
    times.push((await arrived.promise) - pushedAt)
  }
  return times
}

/** What the virtual Live needs for the commands that it got, without an engine. */
async function liveAlone({ live }: Peer): Promise<number> {
  const commands = live.record.filter(({ what }) => what === 'command').map(({ said }) => said)
  const bare = await startLive({ plugins: [PLUGIN] })
  // Its own first tracks and scenes stand in for those that the guest's Live began with.
  const time = await timedAsync(async () => {
    for (let at = 0; at < commands.length; at += 250) {
      const cmds = JSON.parse(JSON.stringify(commands.slice(at, at + 250))) as unknown
      JSON.stringify(await REQUESTS.apply!(bare, { t: 'apply', rid: at, cmds }))
    }
  })
  await bare.stop()
  return time
}

async function smallSet(add: AddPeer): Promise<number[]> {
  const [ann, ben] = [await add({ fill: SMALL }), await add()]
  await host(ann)
  await joinAs(ben, ann)
  await quiet(ann, ben)
  const times = await faderLatencies(ann, ben)
  report('a fader from Live to Live, median', median(times), 'ms', { atMost: TIMERS_MS + 5 })
  report('a fader from Live to Live, 99th percentile', percentile(times, 99), 'ms', {
    atMost: TIMERS_MS + 15,
  })
  return times
}

async function hugeSet(add: AddPeer, inSmallSet: number[]): Promise<void> {
  const [ann, ben] = [await add({ fill: HUGE }), await add()]
  reportPause('200,000 notes: hosting', [await ann.engine.longestPauseDuring(() => host(ann))])
  await joinAs(ben, ann)
  await quiet(ann, ben)
  const times = await faderLatencies(ann, ben)
  report('200,000 notes: a fader, median', median(times), 'ms', { atMost: median(inSmallSet) + 2 })
  report('200,000 notes: a fader, 99th percentile', percentile(times, 99), 'ms', {
    atMost: percentile(inSmallSet, 99) + 2,
  })
  await quiet(ann)
  reportPause('200,000 notes: a resume point', [await resumePoint(ann)])
}

async function largeSet(add: AddPeer): Promise<void> {
  const [ann, ben] = [await add({ fill: LARGE }), await add()]
  const startedAt = performance.now()
  report('50,000 notes: uploaded', await timedAsync(() => host(ann)), 'ms', { atMost: 3000 })
  const built = await timedAsync(() => joinAs(ben, ann))
  const alone = await liveAlone(ben)
  report("50,000 notes: built in a guest's Live", built, 'ms', {
    atMost: 2 * alone + 2000,
    beside: `the same commands without an engine: ${amount(alone)}`,
  })
  await quiet(ann, ben)
  reportPause('50,000 notes: a resume point', [await resumePoint(ann)], 50)

  const peers = [ann, ben, await add(), await add()]
  for (const peer of peers.slice(2)) await joinAs(peer, ann)
  await quiet(...peers)
  const pauses = await Promise.all(
    peers.map((peer, place) => peer.engine.longestPauseDuring(() => editWithoutPause(peer, place))),
  )
  reportPause('50,000 notes: four people edit', pauses, 50)

  await quiet(ann)
  await sleep(Math.max(0, startedAt + IDLE_FROM_MS - performance.now()))
  const { percent, medianPercent } = await ann.engine.idle()
  report('50,000 notes: idle', percent, '% of a core', {
    atMost: 0.5,
    beside: `in the median 2 s: ${amount(medianPercent, '%')}`,
  })
}

const inSmallSet = await withPeers(smallSet)
await withPeers((add) => hugeSet(add, inSmallSet))
await withPeers(largeSet)
