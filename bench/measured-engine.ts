// The engine's program, which also tells on request what it has used.
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { runEngineProcess } from '../app/engine/service/index.ts'

export interface Usage {
  t: 'usage'
  cpuMs: number
  rss: number
  heap: number
  handles: number
}

process.on('message', (message: { t?: string; collect?: boolean }) => {
  if (message.t !== 'usage') return
  if (message.collect) {
    setFlagsFromString('--expose-gc')
    runInNewContext('gc()')
  }
  const [{ user, system }, { rss, heapUsed: heap }] = [process.cpuUsage(), process.memoryUsage()]
  // Also those that don't hold the process, which `getActiveResourcesInfo` leaves out.
  const { libuv } = process.report.getReport() as { libuv: unknown[] }
  process.send?.({
    t: 'usage',
    cpuMs: (user + system) / 1000,
    rss,
    heap,
    handles: libuv.length,
  } satisfies Usage)
})

await runEngineProcess(process, { hostOnLan: false })
