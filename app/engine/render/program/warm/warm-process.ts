// The process behind a `WarmHost`: starts it, matches replies to requests, and starts it again when
// it dies.
import { textOf } from '@vantoro/core'
import type { Emitter } from '@vantoro/core'
import { startChild } from '../child.ts'
import type { Child, ChildComputer, ChildEnd } from '../child.ts'
import { FrameReader, encodeFrame, floatsOf } from './frames.ts'
import type { FrameHead, WarmFrame } from './frames.ts'
import { numbersOf } from './warm-events.ts'
import type { WarmHostEvents, WarmReady } from './warm-events.ts'

/**
 * Keeps at most one child program alive and turns its output into answered requests and events.
 * `start` launches it on demand, `request` writes a numbered frame to its stdin once `ready` has
 * come, and `receive` settles the waiting promise or passes an event on. What belongs to one life
 * sits in a `Run`, so `ended` can reject whatever still waits and launch anew without mixing two
 * lives.
 */
export const NOT_RUNNING = "the render program isn't running"

const QUIT_MS = 5000
const MOST_RESTARTS = 5
const RESTART_WINDOW_MS = 60_000
/**
 * Such an event ends nothing by itself. It is kept in `lastFatal` and becomes the reason given to
 * waiting requests once the process has ended.
 */
const FATAL_EVENTS = new Set(['crashed', 'hung', 'failed'])
/** The host's own events, which the program must not be able to fake. */
const OWN_EVENTS = new Set(['exit', 'restarted', 'restartFailed', 'stderr'])

export interface ProcessOptions {
  computer: ChildComputer
  exe: string
  args: readonly string[]
  restart: boolean
  priority: number | undefined
}

/** One life of the program. */
interface Run {
  child: Child
  started: PromiseWithResolvers<WarmReady>
  exited: PromiseWithResolvers<void>
  /**
   * Keyed by request id. What is still here when the process ends is rejected in `ended`.
   */
  pending: Map<number, PromiseWithResolvers<WarmFrame>>
  wasReady: boolean
  lastFatal: FrameHead | null
}

export class WarmProcess {
  /** Of the last start. */
  ready: WarmReady | undefined
  reader = new FrameReader()
  private readonly options: ProcessOptions
  private readonly events: Emitter<WarmHostEvents>
  private run: Run | undefined
  /**
   * Counts on across restarts, so an id isn't used again in a later life.
   */
  private nextId = 1
  private restarts: number[] = []
  private quitAsked = false

  constructor(options: ProcessOptions, events: Emitter<WarmHostEvents>) {
    this.options = options
    this.events = events
  }

  get running(): boolean {
    // True from the launch on, even before `ready` has come, and false as soon as `quit` is
    // called.
    return this.run !== undefined && !this.quitAsked
  }

  start(): Promise<WarmReady> {
    // Callers during one life share one promise. Once `ended` has cleared `run`, the next call
    // launches again.
    return (this.run ??= this.launch()).started.promise
  }

  async request(text: string, data?: Uint8Array): Promise<WarmFrame> {
    await this.start()
    // Read after the wait, because the run may have ended in the meantime.
    const { run } = this
    if (!run?.child.process?.stdin) throw new Error(NOT_RUNNING)
    const id = this.nextId++
    const reply = Promise.withResolvers<WarmFrame>()
    run.pending.set(id, reply)
    // The id goes behind the first word: `quit` sent as request 7 becomes `quit`, a tab and 7.
    const head = text.replace(/^[^\t\n]*/, (word) => `${word}\t${id}`)
    run.child.process.stdin.write(encodeFrame(head, data))
    return reply.promise
  }

  async quit(): Promise<void> {
    this.quitAsked = true
    const { run } = this
    if (!run) return
    // Not awaited: a hung program never answers.
    this.request('quit').catch(() => {})
    // A program that quits in time cancels the kill; either way the wait below ends with the exit.
    const cancel = this.options.computer.clock.after(QUIT_MS, () => run.child.kill())
    await run.exited.promise
    cancel()
  }

  kill(): void {
    this.run?.child.kill()
  }

  private launch(): Run {
    const { computer, exe, args, priority } = this.options
    // A fresh reader for each life, so half a frame left by a dead process can't run into the
    // output of the next.
    const reader = (this.reader = new FrameReader())
    this.quitAsked = false
    const run: Run = {
      child: startChild(computer, exe, ['serve', ...args], { stdio: 'pipe', priority }, (end) =>
        this.ended(run, end),
      ),
      started: Promise.withResolvers(),
      exited: Promise.withResolvers(),
      pending: new Map(),
      wasReady: false,
      lastFatal: null,
    }
    const { stdout, stderr } = run.child.process ?? {}
    stdout?.on('data', (piece: Buffer) => {
      for (const frame of reader.push(piece)) this.receive(run, frame)
    })
    stderr?.setEncoding('utf8').on('data', (text: string) => this.events.emit('stderr', text))
    return run
  }

  private receive(run: Run, frame: WarmFrame): void {
    const { re, ok, error } = frame.head
    if (typeof re !== 'number') return this.receiveEvent(run, frame)
    // A reply whose id nobody waits for is dropped without an error.
    const reply = run.pending.get(re)
    run.pending.delete(re)
    if (ok === true) reply?.resolve(frame)
    else reply?.reject(new Error(textOf(error) || 'the request failed'))
  }

  private receiveEvent(run: Run, { head, data }: WarmFrame): void {
    const name = textOf(head.event)
    if (FATAL_EVENTS.has(name)) run.lastFatal = head

    if (name === 'ready') {
      if (run.wasReady) return
      run.wasReady = true
      const { pid, clock, version } = numbersOf(head, 'pid', 'clock', 'version')
      const { sandbox } = head
      this.ready = {
        pid,
        clock,
        version: version || 1,
        ...(typeof sandbox === 'string' && { sandbox }),
      }
      run.started.resolve(this.ready)
    } else if (name === 'audio') {
      // Spread after the head, so these figures replace the raw fields of the same name.
      const figures = numbersOf(head, 'inst', 'pos', 'frames')
      this.events.emit(name, { ...head, ...figures, audio: floatsOf(data) })
    } else if (name === 'frame') {
      const figures = numbersOf(head, 'inst', 'plugin', 'W', 'H', 'x', 'y', 'w', 'h')
      this.events.emit(name, { ...head, ...figures, bgra: data })
    } else if (name && !OWN_EVENTS.has(name)) {
      // Every other event carries its head, as this one does.
      this.events.emit(name as 'garbled', head)
    }
  }

  private ended(run: Run, { code, failure }: ChildEnd): void {
    const fatal = run.lastFatal
    const why = fatal
      ? `${textOf(fatal.event)} in ${textOf(fatal.in)}: ${textOf(fatal.detail)}`
      : (failure ?? `the render program ended (code ${code})`)
    // Cleared before anything is rejected or emitted, so a listener that calls `start` gets a new
    // process and not the dead one.
    this.run = undefined
    // Rejecting `started` has no effect if `ready` has already resolved it.
    for (const waiting of [...run.pending.values(), run.started]) waiting.reject(new Error(why))
    run.exited.resolve()
    // An end with a `failure` brings neither an `exit` event nor a restart.
    if (failure !== undefined) return
    this.events.emit('exit', { code, why, fatal })

    const now = this.options.computer.clock.monotonic()
    // Only restarts of the last 60 seconds count: five of them block a sixth, and one that is 61
    // seconds old no longer does.
    this.restarts = this.restarts.filter((at) => now - at < RESTART_WINDOW_MS)
    // `wasReady` keeps a program that dies while starting from being launched over and over.
    const wanted = this.options.restart && run.wasReady && !this.quitAsked
    if (!wanted || this.restarts.length >= MOST_RESTARTS) return
    this.restarts.push(now)
    this.start().then(
      (ready) => this.events.emit('restarted', ready),
      (error) => this.events.emit('restartFailed', error),
    )
  }
}
