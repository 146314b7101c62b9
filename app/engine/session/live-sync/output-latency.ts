// Live's audio output latency, which Live reports only in its log file.
import { closeSync, openSync, readSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { Computer } from '../../live/index.ts'
import { prefsDirOf } from '../../setup/index.ts'

const TAIL_BYTES = 4 * 1024 * 1024
const RECHECK_MS = 2000
const IMPLAUSIBLE_MS = 5000

/** In the order of preference. */
const LATENCY_LINES = [
  /Audio In Out: Output Latency \(with buffering\): (\d+(?:\.\d+)?) ms/g,
  /Audio In Out: Output Latency: (\d+(?:\.\d+)?) ms/g,
]

type Place = Pick<Computer, 'platform' | 'env' | 'homeDir'>

export function liveLogPath(version: string, place: Place): string | undefined {
  const prefsDir = prefsDirOf(`Live ${version}`, place)
  return prefsDir && join(prefsDir, 'Log.txt')
}

function latencyIn(log: string): number {
  for (const line of LATENCY_LINES) {
    const ms = Number([...log.matchAll(line)].at(-1)?.[1])
    if (ms < IMPLAUSIBLE_MS) return ms
  }
  return 0
}

function readTail(path: string, size: number): string {
  const tail = Buffer.alloc(Math.min(size, TAIL_BYTES))
  const file = openSync(path, 'r')
  try {
    return tail.toString('utf8', 0, readSync(file, tail, 0, tail.length, size - tail.length))
  } finally {
    closeSync(file)
  }
}

export class LiveOutputLatency {
  private readonly version: () => string | undefined
  private readonly computer: Place & Pick<Computer, 'clock'>
  private readonly changed: (ms: number, path: string) => void
  private read: { path: string; size: number; mtimeMs: number; ms: number } | undefined
  private lookedAt = -Infinity

  constructor(
    version: () => string | undefined,
    computer: Place & Pick<Computer, 'clock'>,
    changed: (ms: number, path: string) => void,
  ) {
    this.version = version
    this.computer = computer
    this.changed = changed
  }

  /** Milliseconds; 0 when unknown. */
  get(): number {
    const { env, clock } = this.computer
    if (env.KESTRIN_LIVE_LOG === 'off') return 0
    if (clock.monotonic() - this.lookedAt >= RECHECK_MS) {
      this.lookedAt = clock.monotonic()
      try {
        this.refresh()
      } catch {
        // Live holds its log open; the value of the last read stands.
      }
    }
    return this.read?.ms ?? 0
  }

  private refresh(): void {
    const version = this.version()
    const path = version && liveLogPath(version, this.computer)
    const stats = path && statSync(path, { throwIfNoEntry: false })
    const before = this.read
    if (!stats) {
      this.read = undefined
      return
    }
    const { size, mtimeMs } = stats
    if (before?.path === path && before.size === size && before.mtimeMs === mtimeMs) return
    const ms = latencyIn(readTail(path, size))
    this.read = { path, size, mtimeMs, ms }
    if (before?.path !== path || before.ms !== ms) this.changed(ms, path)
  }
}
