// One peer of the session bench, in a process of its own: a `Session` and a watch on its event loop.
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { thisComputer } from '../../app/engine/live/index.ts'
import type { Endpoint } from '../../app/engine/live/index.ts'
import { Session } from '../../app/engine/session/index.ts'
import type { SessionOptions } from '../../app/engine/session/index.ts'

export interface EngineSetup extends Pick<SessionOptions, 'link' | 'mode'> {
  name: string
  homeDir: string
  endpoint: Endpoint
}

const { name, homeDir, endpoint, link, mode } = JSON.parse(process.argv[2]!) as EngineSetup
const session = new Session({
  computer: thisComputer({ homeDir, env: {} }),
  link,
  mode,
  identity: { name, kind: 'live' },
  peer: `installation-${name}`,
  bridge: { endpoint, devicesFile: false },
})
const delay = monitorEventLoopDelay({ resolution: 2 })
delay.enable()
let cpu = process.cpuUsage()

const ORDERS = {
  async start() {
    await session.start()
    await (mode === 'host' ? session.client.whenIdle(300_000) : session.sync.settle(300_000))
  },
  async quiet() {
    while (!session.sync.broughtIn) await new Promise((resolve) => setTimeout(resolve, 100))
    await session.sync.settle(300_000)
    await session.sync.flush()
  },
  point: () => session.sync.flush(),
  /** Since the last call. */
  async usage() {
    const { user, system } = process.cpuUsage(cpu)
    const usage = { longestPauseMs: delay.max / 1e6, cpuMs: (user + system) / 1000 }
    delay.reset()
    cpu = process.cpuUsage()
    return usage
  },
  /** The watch itself costs more than an idle session does. */
  unwatch: async () => void delay.disable(),
}
export type Orders = typeof ORDERS

process.on('message', async (order: keyof Orders) =>
  process.send!({ result: await ORDERS[order]() }),
)
process.on('disconnect', () => process.exit())
process.send!({})
