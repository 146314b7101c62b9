// Real work that a simulated clock has to wait for: the disk, and compression and hashing on other
// threads. Otherwise hours could pass while one small file is written.
/* oxlint-disable no-restricted-imports -- only tests load this, and they run on Node */
import type { Transform } from 'node:stream'
import { createGzip } from 'node:zlib'

const BUSY = /^(?:FSReq|CloseReq|Immediate)/
const GIVE_UP_MS = 60_000

const compressing = new Set<Transform>()
let cryptoJobs = 0
let watching = false
let waiting: Promise<void> | null = null

/** Resolves once promises have settled and no real I/O is under way. Sockets and timers don't count. */
export function ioAtRest(): Promise<void> {
  // Shared: two waits would take each other's turns for work.
  return (waiting ??= new Promise((resolve, reject) => {
    let next: NodeJS.Immediate
    let limit: NodeJS.Timeout | undefined
    const giveUp = (): void => {
      clearImmediate(next)
      waiting = null
      reject(new Error(`real work never came to rest: ${workUnderWay()}`))
    }
    const look = (): void => {
      const work = workUnderWay()
      if (work !== undefined) {
        next = setImmediate(look)
        // So that the event loop sleeps until something ends, and looks then. An immediate wakes nobody.
        if (work !== 'Immediate') next.unref()
        limit ??= setTimeout(giveUp, GIVE_UP_MS)
        return
      }
      clearTimeout(limit)
      waiting = null
      resolve()
    }
    next = setImmediate(look)
  }))
}

function workUnderWay(): string | undefined {
  if (cryptoJobs > 0) return 'crypto'
  for (const stream of compressing) {
    if (stream.destroyed) compressing.delete(stream)
    // A stream whose output is full waits for its reader, who may wait for the clock.
    else if (stream.readableLength < stream.readableHighWaterMark) return 'zlib'
  }
  return process.getActiveResourcesInfo().find((name) => BUSY.test(name))
}

/** Node lists neither zlib's nor Web Crypto's jobs among its active resources, so they are counted here. */
export function watchThreadPool(): void {
  if (watching) return
  watching = true
  // One thread is enough, as nearly always one job is under way: it is still awake when the next one comes.
  process.env.UV_THREADPOOL_SIZE ??= '1'

  // The base of every zlib stream, Brotli and zstd included.
  let zlib: Transform = createGzip()
  while (!Object.hasOwn(zlib, '_transform')) zlib = Object.getPrototypeOf(zlib) as Transform
  const transform = Reflect.get(zlib, '_transform')
  zlib._transform = function (chunk, encoding, done) {
    compressing.add(this)
    transform.call(this, chunk, encoding, (...outcome) => {
      compressing.delete(this)
      done(...outcome)
    })
  }

  type Job = (...args: unknown[]) => Promise<unknown>
  const subtle = Object.getPrototypeOf(crypto.subtle) as Record<string, Job>
  for (const [name, job] of Object.entries(subtle)) {
    subtle[name] = function (...args) {
      cryptoJobs++
      return job.apply(this, args).finally(() => cryptoJobs--)
    }
  }
}
