// An engine in a process of its own, and its virtual Live in this one.
import { on } from 'node:events'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { defaultDiscoveryFile } from '../../app/engine/live/index.ts'
import { startLive } from '../../stand-ins/live/index.ts'
import type { Live, LiveOptions } from '../../stand-ins/live/index.ts'
import { ForkedEngine } from '../../test/service/forked-engine.ts'
import { median } from '../tools/index.ts'
import type { Orders, Pause } from './program.ts'

const PROGRAM = fileURLToPath(new URL('program.ts', import.meta.url))
const IDLE_MS = 10_000
/** The longest period of an idle engine's frequent timers. */
const PART_MS = 2000
/**
 * V8 shrinks its heap once after work has ended, which is no cost of being idle. It may also do so a
 * minute later, within the measurement: then the median part is far below the whole.
 */
const HEAP_SHRINK_MS = 25_000

export const startLiveIn = (home: string, options: LiveOptions): Promise<Live> =>
  startLive({
    ...options,
    discoveryFile: defaultDiscoveryFile(home),
    installDir: join(home, 'Live'),
  })

export class MeasuredEngine extends ForkedEngine {
  constructor(home: string, env: Record<string, string> = {}) {
    super({ home, env, program: PROGRAM })
  }

  async order<Name extends keyof Orders>(order: Name): Promise<Awaited<ReturnType<Orders[Name]>>> {
    this.send({ order })
    for await (const [{ t, result }] of on(this.process, 'message', { close: ['exit'] })) {
      if (t === order) return result
    }
    throw new Error(`the engine ended before it was ${order}`)
  }

  async longestPauseDuring(work: () => Promise<unknown>): Promise<Pause> {
    await this.order('watchPauses')
    await work()
    return this.order('longestPause')
  }

  /** The percent of a core and the memory that it takes once it has rested. */
  async idle(): Promise<{ percent: number; medianPercent: number; megabytes: number }> {
    await sleep(HEAP_SHRINK_MS)
    const first = await this.order('usage')
    let last = first
    const parts: number[] = []
    while (parts.length < IDLE_MS / PART_MS) {
      const before = last
      await sleep(PART_MS)
      last = await this.order('usage')
      parts.push(last.cpuMs - before.cpuMs)
    }
    return {
      percent: (100 * (last.cpuMs - first.cpuMs)) / IDLE_MS,
      medianPercent: (100 * median(parts)) / PART_MS,
      megabytes: last.rss / 1e6,
    }
  }
}
