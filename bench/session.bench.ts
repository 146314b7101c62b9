// From Live to Live: engines and the relay in processes of their own, the virtual Lives in this one.
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { REQUESTS, startLive } from '../stand-ins/live/index.ts'
import type { Live, LiveOptions } from '../stand-ins/live/index.ts'
import { RelayProgram } from '../test/relay/program.ts'
import type { EngineSetup, Orders } from './session/engine.ts'

const SMALL = { tracks: 4, clips: 8, notes: 100 }
const LARGE = { tracks: 100, clips: 2000, notes: 50_000 }
const HUGE = { tracks: 300, clips: 5000, notes: 200_000 }
const MOVES = 200
const EDITING_MS = 8000
const IDLE_MS = 10_000
/** V8 shrinks its heap once after work has ended, which is no cost of being idle. */
const HEAP_SHRINK_MS = 25_000

interface Peer {
  live: Live
  ask<Order extends keyof Orders>(order: Order): ReturnType<Orders[Order]>
}

const ms = (value: number): string => `${value.toFixed(value < 100 ? 1 : 0)} ms`

const pauseOf = (...usages: Awaited<ReturnType<Orders['usage']>>[]): string => {
  const longest = (key: 'longestPauseMs' | 'longestWorkMs') =>
    ms(Math.max(...usages.map((usage) => usage[key])))
  return `${longest('longestPauseMs')}, in CPU time ${longest('longestWorkMs')}`
}

async function timed(work: () => unknown): Promise<number> {
  const from = performance.now()
  await work()
  return performance.now() - from
}

/** Runs `measure` with a session that the first peer hosts. */
async function withSession(measure: (add: (live?: LiveOptions) => Promise<Peer>) => Promise<void>) {
  const folder = mkdtempSync(join(tmpdir(), 'vantoro-bench-'))
  const relay = await RelayProgram.start(join(folder, 'relay'))
  const { room, editorKey: key } = await relay.createSession()
  const stops: (() => unknown)[] = []
  try {
    await measure(async (options) => {
      const name = `peer${stops.length}`
      const live = await startLive(options)
      const setup: EngineSetup = {
        name,
        homeDir: join(folder, name),
        endpoint: live.endpoint,
        link: { server: relay.url, room: room.id, key },
        mode: stops.length === 0 ? 'host' : 'join',
      }
      const engine = fork(new URL('session/engine.ts', import.meta.url), [JSON.stringify(setup)])
      stops.push(() => {
        engine.disconnect()
        return Promise.all([once(engine, 'exit'), live.stop()])
      })
      await once(engine, 'message')
      const ask = async (order: string): Promise<unknown> => {
        engine.send(order)
        return ((await once(engine, 'message'))[0] as { result: unknown }).result
      }
      return { live, ask: ask as Peer['ask'] }
    })
  } finally {
    await Promise.all([...stops.map((stop) => stop()), relay.end('SIGTERM')])
    rmSync(folder, { recursive: true, force: true })
  }
}

/** From the push of each move by one script to the command's arrival at the other. */
async function faderLatency({ live: from }: Peer, { live: to }: Peer): Promise<string> {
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
  times.sort((a, b) => a - b)
  return `median ${ms(times[MOVES / 2]!)}, 99th percentile ${ms(times[MOVES * 0.99 - 1]!)}`
}

/** What the virtual Live needs for the commands that it got, without an engine. */
async function liveAlone({ live }: Peer): Promise<number> {
  const commands = live.record.filter(({ what }) => what === 'command').map(({ said }) => said)
  const bare = await startLive({})
  // Its own first tracks and scenes stand in for those that the guest's Live began with.
  const time = await timed(async () => {
    for (let at = 0; at < commands.length; at += 250) {
      const cmds = JSON.parse(JSON.stringify(commands.slice(at, at + 250))) as unknown
      JSON.stringify(await REQUESTS.apply!(bare, { t: 'apply', rid: at, cmds }))
    }
  })
  await bare.stop()
  return time
}

async function editWithoutPause({ live }: Peer, place: number): Promise<void> {
  const track = live.set.tree.order('tracks')[place]!
  const clip = live.set.tree.children(track, 'clip')[0]!.id
  for (let edit = 0, end = performance.now() + EDITING_MS; performance.now() < end; edit++) {
    await live.do.set({ id: track, props: { volume: Math.random() } })
    await live.do.notes({
      clip,
      add: [{ props: { pitch: 100, start: edit / 32, duration: 1 / 32 } }],
    })
  }
}

export default async function session(): Promise<void> {
  console.log('  a fader from Live to Live (the two timers are 20 ms; goals 25 ms and 35 ms)')
  for (const fill of [SMALL, HUGE]) {
    await withSession(async (add) => {
      const [ann, ben] = [await add({ fill }), await add()]
      await ann.ask('start')
      const upload = await ann.ask('usage')
      await ben.ask('start')
      for (const peer of [ann, ben]) await peer.ask('quiet')
      console.log(
        `    in ${fill.tracks} tracks and ${fill.notes} notes: ${await faderLatency(ann, ben)}`,
      )
      if (fill !== HUGE) return
      console.log(`    reading and uploading that Set, longest pause: ${pauseOf(upload)}`)
      await ann.ask('quiet')
      await ann.ask('usage')
      await ann.ask('point')
      console.log(
        `    a resume point of that Set, longest pause: ${pauseOf(await ann.ask('usage'))}`,
      )
    })
  }

  await withSession(async (add) => {
    const [ann, ben] = [await add({ fill: LARGE }), await add()]
    console.log(`  a Set of ${LARGE.tracks} tracks, ${LARGE.clips} clips and ${LARGE.notes} notes`)
    console.log(`    uploaded (goal 3 s): ${ms(await timed(() => ann.ask('start')))}`)
    const built = await timed(() => ben.ask('start'))
    const alone = await liveAlone(ben)
    console.log(
      `    in a guest's Live (goal ${ms(2 * alone + 2000)}; Live alone ${ms(alone)}): ${ms(built)}`,
    )

    const peers = [ann, ben, await add(), await add()]
    for (const peer of peers.slice(2)) await peer.ask('start')
    for (const order of ['quiet', 'usage'] as const) for (const peer of peers) await peer.ask(order)
    await Promise.all(peers.map(editWithoutPause))
    const usages = await Promise.all(peers.map((peer) => peer.ask('usage')))
    console.log(
      `    four people edit, with their resume points; longest pause (goal 50 ms): ${pauseOf(...usages)}`,
    )

    for (const order of ['quiet', 'unwatch'] as const) await ann.ask(order)
    await pause(HEAP_SHRINK_MS)
    await ann.ask('usage')
    await pause(IDLE_MS)
    const { cpuMs } = await ann.ask('usage')
    console.log(`    idle (goal 1% of a core): ${((100 * cpuMs) / IDLE_MS).toFixed(2)}%`)
  })
}
