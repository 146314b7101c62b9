// The program as a child process that isn't one: the same code over streams in memory, on a clock that
// is given. Starting takes simulated time; computing takes none.
import { EventEmitter } from 'node:events'
import { PassThrough } from 'node:stream'
import type { Cancel, Clock } from '@vantoro/core'
import { runProgram } from './program.ts'
import { writerTo } from './system.ts'
import type { RenderSettings, System } from './system.ts'

const START_MS = 30

export class SimulatedProcess extends EventEmitter {
  readonly pid: number
  readonly args: readonly string[]
  readonly stdin = new PassThrough()
  readonly stdout = new PassThrough()
  readonly stderr = new PassThrough()
  running = true
  private readonly timers = new Set<Cancel>()

  constructor(pid: number, args: readonly string[], clock: Clock, settings: RenderSettings) {
    super()
    this.pid = pid
    this.args = args
    const whileRunning =
      (pipe: PassThrough): System['print'] =>
      (data) =>
        this.running ? writerTo(pipe)(data) : new Promise(() => {})
    const system: System = {
      pid,
      settings,
      clock: this.ownClock(clock),
      print: whileRunning(this.stdout),
      warn: whileRunning(this.stderr),
      input: this.stdin,
    }
    system.clock.after(START_MS, () => {
      // What nobody reads is lost, as on a pipe that was never opened.
      for (const pipe of [this.stdout, this.stderr]) pipe.resume()
      void runProgram(system, args).then((code) => this.end(code, null))
    })
  }

  kill(signal = 'SIGTERM'): boolean {
    if (signal === 'SIGKILL') this.end(null, signal)
    return true
  }

  /** Its timers die with the process, and with them whatever waits for one. */
  private ownClock(clock: Clock): Clock {
    const own = (start: () => Cancel): Cancel => {
      const cancel = this.running ? start() : () => {}
      this.timers.add(cancel)
      return cancel
    }
    return {
      now: () => clock.now(),
      monotonic: () => clock.monotonic(),
      after: (ms, run) => own(() => clock.after(ms, run)),
      every: (ms, run) => own(() => clock.every(ms, run)),
    }
  }

  private end(code: number | null, signal: string | null): void {
    if (!this.running) return
    this.running = false
    for (const cancel of this.timers) cancel()
    for (const pipe of [this.stdout, this.stderr]) pipe.end()
    setImmediate(() => {
      this.emit('exit', code, signal)
      this.emit('close', code, signal)
    })
  }
}
