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

// On a busy machine a pause is mostly the wait for a core, so the work in it is measured as well.
const cpuMs = ({ user, system }: NodeJS.CpuUsage): number => (user + system) / 1000
let [workedMs, longestWorkMs] = [cpuMs(process.threadCpuUsage()), 0]
const workWatch = setInterval(() => {
  const before = workedMs
  workedMs = cpuMs(process.threadCpuUsage())
  longestWorkMs = Math.max(longestWorkMs, workedMs - before)
}, 2)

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
    const longestPauseMs = delay.max / 1e6
    const usage = { longestPauseMs, longestWorkMs, cpuMs: cpuMs(process.cpuUsage(cpu)) }
    delay.reset()
    longestWorkMs = 0
    cpu = process.cpuUsage()
    return usage
  },
  /** The watches cost more than an idle session does. */
  async unwatch() {
    delay.disable()
    clearInterval(workWatch)
  },
}
export type Orders = typeof ORDERS

process.on('message', async (order: keyof Orders) =>
  process.send!({ result: await ORDERS[order]() }),
)
process.on('disconnect', () => process.exit())
process.send!({})
