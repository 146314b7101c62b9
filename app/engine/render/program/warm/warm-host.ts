// One long-running render program that keeps plug-ins loaded between requests. `inst` names an open
// instance, and `plugin` is a plug-in's index within it.
import { Emitter, isPlainObject, textOf } from '@vantoro/core'
import type { Computer } from '../../../live/index.ts'
import { NO_PROGRAM } from '../child.ts'
import type { ChildComputer } from '../child.ts'
import { fieldLine, policyLine } from '../fields.ts'
import type { Field } from '../fields.ts'
import { PLAIN_BLOCK, RENDER_RATE, pluginFields } from '../jobs/job-text.ts'
import type { JobPlugin, PluginRole } from '../jobs/job.ts'
import { renderTool } from '../render-program.ts'
import { floatsOf } from './frames.ts'
import type { FrameHead, WarmFrame } from './frames.ts'
import { numbersOf } from './warm-events.ts'
import type { WarmHostEvents, WarmReady } from './warm-events.ts'
import { WarmProcess } from './warm-process.ts'

export interface WarmHostOptions {
  computer: ChildComputer & Pick<Computer, 'env' | 'platform'>
  /** By default `renderTool`. */
  exe?: string | undefined
  /** After "serve": nothing, or "sandbox" and a policy file. */
  args?: readonly string[]
  /** Whether the program is started again after an exit; it is by default. */
  restart?: boolean
  priority?: number
}

/**
 * The position in `plugins` becomes the index by which later calls name a plug-in.
 */
export interface WarmOpen {
  plugins: readonly (JobPlugin & { role: PluginRole })[]
  rate?: number
  block?: number
  /** In seconds. */
  watchdog?: number
}

export type WarmMidiEvent = { at: number; channel?: number } & (
  | { kind: 'note'; pitch: number; length: number; velocity: number; release?: number }
  | { kind: 'on'; pitch: number; velocity: number }
  | { kind: 'off'; pitch: number; release?: number }
  | { kind: 'cc'; controller: number; value: number }
  | { kind: 'bend' | 'press'; value: number }
  | { kind: 'poly'; pitch: number; value: number }
)

/**
 * The order of the names is the order of the fields on the event's line, so it is part of the
 * protocol and can't be changed here alone.
 */
const EVENT_FIELDS = new Map([
  ['note', ['at', 'pitch', 'length', 'velocity', 'channel', 'release']],
  ['on', ['at', 'pitch', 'velocity', 'channel']],
  ['off', ['at', 'pitch', 'release', 'channel']],
  ['cc', ['at', 'channel', 'controller', 'value']],
  ['bend', ['at', 'channel', 'value']],
  ['press', ['at', 'channel', 'value']],
  ['poly', ['at', 'channel', 'pitch', 'value']],
])

/**
 * Optional fields that are missing become 0 and keep their place: an "on" at 0 with pitch 60,
 * velocity 0.8 and no channel gives on, 0, 60, 0.8, 0. A kind that isn't in the map gives no
 * fields.
 */
function eventFields(event: WarmMidiEvent): Field[] {
  const names = EVENT_FIELDS.get(event.kind)
  return names ? [event.kind, ...Object.values(numbersOf(event, ...names))] : []
}

export interface WarmTransport {
  tempo: number
  beat: number
  num?: number
  den?: number
  playing?: boolean
  at?: number
}

export interface SandboxStats {
  on: boolean
  refused: Record<'reads' | 'writes' | 'lists' | 'moves' | 'dialogs' | 'programs', number>
  sample: string[]
}

type Size = Record<'w' | 'h', number>

/**
 * For optional fields at the end of a line: undefined leaves the field out, while 0 is sent as 0.
 */
const given = (field: number | undefined): Field[] => (field === undefined ? [] : [field])

/**
 * Turns typed calls into lines of text for a `WarmProcess` and its answers back into typed values.
 * Methods go through `ask` when the head of the answer is enough, and through `send` when there
 * are several lines or binary data in either direction.
 */
export class WarmHost extends Emitter<WarmHostEvents> {
  readonly exe: string
  private readonly process: WarmProcess

  constructor({
    computer,
    exe = renderTool(computer),
    args = [],
    restart = true,
    priority,
  }: WarmHostOptions) {
    super()
    // The default from `renderTool` can be undefined too, so this check covers both ways of
    // getting an `exe`.
    if (exe === undefined) throw new Error(NO_PROGRAM)
    this.exe = exe
    // The process is handed this emitter, as no method here emits the events itself.
    this.process = new WarmProcess({ computer, exe, args, restart, priority }, this)
  }

  get pid(): number | undefined {
    return this.process.ready?.pid
  }

  /** False once it was asked to quit. */
  get running(): boolean {
    return this.process.running
  }

  /**
   * Undefined as long as the process has no ready message; `WarmPrograms` counts that as version
   * 0, which is too old.
   */
  get version(): number | undefined {
    return this.process.ready?.version
  }

  get sandbox(): string | undefined {
    return this.process.ready?.sandbox
  }

  /** Starts the program, or gives the start that it already had. */
  start(): Promise<WarmReady> {
    return this.process.start()
  }

  /** Starts the program if it isn't running, even after `quit`. */
  request(text: string, data?: Uint8Array): Promise<WarmFrame> {
    // Because this can start a program, `WarmProgram.ask` checks that its program is alive before
    // it lets a request through.
    return this.process.request(text, data)
  }

  /** Resolves once the program is gone; one that doesn't exit in time is killed. */
  quit(): Promise<void> {
    return this.process.quit()
  }

  /**
   * Doesn't wait for the exit, unlike `quit`. `WarmProgram.ask` calls it when an answer takes
   * longer than its limit.
   */
  kill(): void {
    this.process.kill()
  }

  /**
   * The defaults for rate and block are the ones `WarmSlots.slotFor` puts into its key when the
   * job text names none. A fractional watchdog is rounded up, so 0.5 is sent as 1 and not as 0.
   */
  async open(options: WarmOpen): Promise<FrameHead & { inst: number }> {
    const { plugins, rate = RENDER_RATE, block = PLAIN_BLOCK, watchdog } = options
    const { head } = await this.send([
      ['open'],
      ['rate', rate],
      ['block', block],
      ...(watchdog === undefined ? [] : [['watchdog', Math.ceil(watchdog)]]),
      ...plugins.map((plugin) => pluginFields(plugin, plugin.role)),
    ])
    return { ...head, ...numbersOf(head, 'inst') }
  }

  async close(inst: number): Promise<void> {
    await this.ask('close', inst)
  }

  /**
   * All events travel in one request, one line each, after the line that names the instance.
   */
  async events(inst: number, list: readonly WarmMidiEvent[]): Promise<void> {
    await this.send([['events', inst], ...list.map(eventFields)])
  }

  async render(
    inst: number,
    frames: number,
    input?: Float32Array,
  ): Promise<FrameHead & { audio: Float32Array }> {
    // A view of the same memory, limited to the input's own part. For 256 floats that start at
    // element 256 of a larger buffer, this gives 1024 bytes from byte 1024 on; the bare
    // `input.buffer` would send everything.
    const bytes = input && new Uint8Array(input.buffer, input.byteOffset, input.byteLength)
    const { head, data } = await this.send([['render', inst, frames]], bytes)
    return { ...head, audio: floatsOf(data) }
  }

  async job(inst: number, text: string): Promise<{ code: number; ms: number; lines: string }> {
    // The job text goes as data, since it has lines of its own that would otherwise mix with those
    // of the request.
    const { head } = await this.send([['job', inst]], Buffer.from(text))
    return { ...numbersOf(head, 'code', 'ms'), lines: textOf(head.lines) }
  }

  /** `private` is in bytes, and NaN when the program doesn't say. */
  async memory(): Promise<Record<'private' | 'working' | 'instances', number>> {
    const head = await this.ask('memory')
    // `numbersOf` would turn a missing figure into 0, which reads as no memory used.
    // `WarmProgram.memory` makes undefined of the NaN, and the pool leaves that program out of its
    // sum.
    const bytes = typeof head.private === 'number' ? head.private : NaN
    return { private: bytes, ...numbersOf(head, 'working', 'instances') }
  }

  /** How many of the policy lines the program took. */
  async sandboxAdd(lines: readonly string[]): Promise<number> {
    // An unchanged policy ends here without a request, so `WarmPrograms` can call this for each
    // render.
    if (lines.length === 0) return 0
    const { head } = await this.request(['sandbox\tadd', ...lines.map(policyLine)].join('\n'))
    return numbersOf(head, 'took').took
  }

  async sandboxStats(): Promise<SandboxStats> {
    // Whatever is missing or of another type reads as off, 0 or an empty list, so the result has
    // its full shape either way.
    const { on, refused, sample } = await this.ask('sandbox', 'stats')
    const counts = isPlainObject(refused) ? refused : {}
    return {
      on: on === true,
      refused: numbersOf(counts, 'reads', 'writes', 'lists', 'moves', 'dialogs', 'programs'),
      sample: Array.isArray(sample) ? sample.filter((path) => typeof path === 'string') : [],
    }
  }

  /** Whether the plug-in took it. */
  async setState(
    inst: number,
    plugin: number,
    state: Uint8Array | { file: string },
  ): Promise<boolean> {
    // A file is named on a second line, while bytes follow as the request's data.
    const first = ['setstate', inst, plugin]
    const { head } = await ('file' in state
      ? this.send([first, ['file', state.file]])
      : this.send([first], state))
    // An answer without `taken` counts as a refusal, upon which `WarmSlots.giveState` closes the
    // instance.
    return head.taken === true
  }

  async getState(inst: number, plugin: number): Promise<Buffer> {
    return (await this.send([['getstate', inst, plugin]])).data
  }

  async param(inst: number, plugin: number, id: number, value: number, at?: number): Promise<void> {
    await this.ask('param', inst, plugin, id, value, ...given(at))
  }

  async params(inst: number, plugin: number): Promise<unknown> {
    return (await this.ask('params', inst, plugin)).params
  }

  async transport(inst: number, transport: WarmTransport): Promise<void> {
    // At tempo 120 and beat 0 the defaults give 120, 0, 4, 4, 1. `at` has to stay last, as it is
    // the one field that may be left out.
    const { tempo, beat, num = 4, den = 4, playing = true, at } = transport
    await this.ask('transport', inst, tempo, beat, num, den, Number(playing), ...given(at))
  }

  async seek(inst: number, pos: number): Promise<void> {
    await this.ask('seek', inst, pos)
  }

  async reset(inst: number): Promise<void> {
    await this.ask('reset', inst)
  }

  /** The stream's position. Its sound comes as "audio" events. */
  async stream(inst: number, on: boolean, lookaheadMs = 50): Promise<number> {
    // Switching on sends 1 and the lookahead; switching off sends a lone 0, and `lookaheadMs` is
    // ignored.
    return numbersOf(await this.ask('stream', inst, ...(on ? [1, lookaheadMs] : [0])), 'pos').pos
  }

  async openEditor(inst: number, plugin: number): Promise<Size> {
    return numbersOf(await this.ask('editor', inst, plugin, 'open'), 'w', 'h')
  }

  async closeEditor(inst: number, plugin: number): Promise<void> {
    await this.ask('editor', inst, plugin, 'close')
  }

  /** Pictures come as "frame" events; 0 stops them. */
  async capture(inst: number, plugin: number, fps: number): Promise<void> {
    await this.ask('capture', inst, plugin, fps)
  }

  async snap(inst: number, plugin: number): Promise<FrameHead & { bgra: Buffer }> {
    // The pixels are in the answer's data, which `ask` would drop.
    const { head, data } = await this.send([['snap', inst, plugin]])
    return { ...head, bgra: data }
  }

  async resize(inst: number, plugin: number, w: number, h: number): Promise<Size> {
    return numbersOf(await this.ask('resize', inst, plugin, w, h), 'w', 'h')
  }

  async mouse(
    inst: number,
    plugin: number,
    kind: string,
    x: number,
    y: number,
    {
      button = 'left',
      delta = 0,
      mods = 0,
    }: { button?: string | undefined; delta?: number | undefined; mods?: number | undefined } = {},
  ): Promise<void> {
    // Positions are sent as whole numbers, so 10.5 becomes 11. The defaults fill button, delta and
    // mods, so each field keeps its place on the line.
    await this.ask('mouse', inst, plugin, kind, Math.round(x), Math.round(y), button, delta, mods)
  }

  async key(inst: number, plugin: number, kind: string, code: number, mods = 0): Promise<void> {
    await this.ask('key', inst, plugin, kind, code, mods)
  }

  /**
   * Each inner array becomes one line, and all lines go out as a single request with a single
   * answer.
   */
  private send(lines: readonly Field[][], data?: Uint8Array): Promise<WarmFrame> {
    return this.request(lines.map((fields) => fieldLine(...fields)).join('\n'), data)
  }

  private async ask(...fields: Field[]): Promise<FrameHead> {
    return (await this.send([fields])).head
  }
}
