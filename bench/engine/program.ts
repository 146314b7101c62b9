// The engine's program with every worker as the app runs it, which also answers the bench's orders.
import './slow-drive.ts'
import { setTimeout as sleep } from 'node:timers/promises'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { runEngineProcess } from '../../app/engine/service/index.ts'

const PATIENCE_MS = 300_000
const WATCH_EVERY_MS = 2

export interface Pause {
  ms: number
  /** On a busy machine a pause is mostly the wait for a core; this is the work in it. */
  cpuMs: number
}

const cpuMs = ({ user, system }: NodeJS.CpuUsage): number => (user + system) / 1000
const now = (): Pause => ({ ms: performance.now(), cpuMs: cpuMs(process.threadCpuUsage()) })

// A virtual Live that saves its Set under the session's name would hold up all the others.
const starting = runEngineProcess(process, { hostOnLan: false, setName: { enabled: false } })
const session = async () => (await starting).activeSession!
let endWatch: () => Pause

const ORDERS = {
  async uploaded() {
    await (await session()).client.whenIdle(PATIENCE_MS)
  },
  async built() {
    await (await session()).sync.settle(PATIENCE_MS)
  },
  async quiet() {
    while (!(await session()).sync.broughtIn) await sleep(100)
    await ORDERS.built()
    await ORDERS.writePoint()
  },
  async writePoint() {
    await (await session()).sync.flush()
  },
  /** Only on order: it costs more than an idle engine does. */
  async watchPauses() {
    const longest: Pause = { ms: 0, cpuMs: 0 }
    let last = now()
    const look = (): void => {
      const before = last
      last = now()
      for (const key of ['ms', 'cpuMs'] as const)
        longest[key] = Math.max(longest[key], last[key] - before[key])
    }
    const timer = setInterval(look, WATCH_EVERY_MS)
    endWatch = () => (clearInterval(timer), look(), longest)
  },
  longestPause: async () => endWatch(),
  usage: async () => ({ cpuMs: cpuMs(process.cpuUsage()), rss: process.memoryUsage.rss() }),
  async retained() {
    setFlagsFromString('--expose-gc')
    runInNewContext('gc()')
    const heap = process.memoryUsage().heapUsed
    // Also those that don't hold the process, which `getActiveResourcesInfo` leaves out.
    const { libuv } = process.report.getReport() as { libuv: unknown[] }
    return { heap, handles: libuv.length }
  },
}
export type Orders = typeof ORDERS

process.on('message', async ({ order }: { order?: keyof Orders }) => {
  if (order) process.send!({ t: order, result: await ORDERS[order]() })
})
