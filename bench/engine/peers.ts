// Engines with every worker on and a relay, each in a process of its own, and their virtual Lives in this one.
import { join } from 'node:path'
import type { Live, LiveOptions } from '../../stand-ins/live/index.ts'
import { RENDER_STAND_IN, installPlugin } from '../../stand-ins/render/index.ts'
import { RelayProgram } from '../../test/relay/program.ts'
import { amount, inFolder, report } from '../tools/index.ts'
import { MeasuredEngine, startLiveIn } from './measured-engine.ts'
import type { Pause } from './program.ts'

/** Everybody has it. Peer sound and the content checks look after the tracks that hold it. */
export const PLUGIN = 'Nova'
/**
 * Loaded into the last MIDI tracks of a filled Set; a Set with fewer gets it in all of them.
 */
const PLUGIN_TRACKS = 4
const EDITING_MS = 8000

export interface Peer {
  live: Live
  engine: MeasuredEngine
}

export type AddPeer = (options?: LiveOptions) => Promise<Peer>

/**
 * Runs `measure` with a function that adds peers, which share one relay and one plug-in folder.
 * All of it is taken down afterwards, whether or not the measurement succeeds.
 */
export const withPeers = <T>(
  measure: (add: AddPeer) => Promise<T>,
  more: Record<string, string> = {},
): Promise<T> =>
  inFolder(async (folder) => {
    const relay = await RelayProgram.start(join(folder, 'relay'))
    const plugins = join(folder, 'Plug-Ins')
    installPlugin(plugins, { name: PLUGIN })
    // `more` comes last, so a benchmark can override the settings above it.
    const env = {
      KESTRIN_RELAY_URL: relay.url,
      KESTRIN_RENDER_EXE: RENDER_STAND_IN,
      KESTRIN_PLUGIN_DIRS: plugins,
      ...more,
    }
    const peers: Peer[] = []
    try {
      // The `await` matters: without it the `finally` would stop the peers while the measurement
      // is still running.
      return await measure(async (options = {}) => {
        // Add peers one after another. The number in the folder's name is the count so far, which
        // goes up only after the Live has started, so two overlapping calls would share a home.
        const home = join(folder, `peer${peers.length}`)
        const live = await startLiveIn(home, { ...options, plugins: [PLUGIN] })
        const peer = { live, engine: new MeasuredEngine(home, env) }
        // Listed before the waits that follow, so a peer whose plug-ins fail to load or that never
        // connects is stopped too.
        peers.push(peer)
        if (options.fill) await loadPlugins(live)
        await peer.engine.until((state) => state.live.status === 'connected')
        return peer
      })
    } finally {
      // Each engine ends before its own Live, and the relay ends last, when no engine needs it any
      // more.
      await Promise.all(peers.map(({ live, engine }) => engine.stop().then(() => live.stop())))
      await relay.end('SIGTERM')
    }
  })

async function loadPlugins(live: Live): Promise<void> {
  const { tree } = live.set
  const tracks = tree.order('tracks').filter((id) => tree.get(id)!.props.kind === 'midi')
  for (const track of tracks.slice(-PLUGIN_TRACKS))
    await live.do.load({ track, device: PLUGIN, plugin: true, kind: 'instrument' })
}

/**
 * Resolves once the engine reports its upload as done, so a measurement after it doesn't include
 * that work.
 */
export async function host({ engine }: Peer): Promise<void> {
  await engine.call('session.host')
  await engine.order('uploaded')
}

/**
 * The host must have called `host`, or at least be about to: this waits for its link to show up in
 * the state. It resolves when the joining engine reports that it has built the song.
 */
export async function joinAs({ engine }: Peer, host: Peer): Promise<void> {
  const link = await host.engine.until(({ session }) => session?.invite.edit)
  await engine.call('session.join', { link })
  await engine.order('built')
}

export const quiet = (...peers: Peer[]): Promise<unknown> =>
  Promise.all(peers.map(({ engine }) => engine.order('quiet')))

export function reportPause(what: string, pauses: Pause[], atMost?: number): void {
  // Each key has its own maximum, so the two figures may come from different pauses: 40 ms with 10
  // of processor time and 30 ms with 25 are reported as 40, with 25 beside it. The list must not
  // be empty, as the maximum of nothing is -Infinity.
  const longest = (key: keyof Pause): number => Math.max(...pauses.map((pause) => pause[key]))
  const beside = `in processor time: ${amount(longest('cpuMs'))}`
  report(`${what}, longest pause`, longest('ms'), 'ms', { atMost, beside })
}

/**
 * Edits for eight seconds, each step beginning as soon as the last is done. The track at `place`
 * must exist and hold a clip.
 */
export async function editWithoutPause({ live }: Peer, place: number): Promise<void> {
  const track = live.set.tree.order('tracks')[place]!
  const clip = live.set.tree.children(track, 'clip')[0]!.id
  // Note number `edit` starts at edit / 32 and lasts 1 / 32, so the notes follow each other
  // without overlapping, 32 to a beat. The time is checked between steps, so the last one may end
  // a little late.
  for (let edit = 0, end = performance.now() + EDITING_MS; performance.now() < end; edit++) {
    await live.do.set({ id: track, props: { volume: Math.random() } })
    await live.do.notes({
      clip,
      add: [{ props: { pitch: 100, start: edit / 32, duration: 1 / 32 } }],
    })
  }
}
