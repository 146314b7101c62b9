// Serve mode. Requests are handled one after the other, so a plug-in that hangs holds them all.
import { messageOf } from '@vantoro/core'
import { Fatal, misbehave } from '../faults.ts'
import { parseJob } from '../jobs/job.ts'
import { runClip } from '../jobs/run-job.ts'
import { mixDown } from '../jobs/wav.ts'
import { Files } from '../plugins/files.ts'
import { loadChain, pluginLine, readStateFile } from '../plugins/plugin.ts'
import type { Plugin } from '../plugins/plugin.ts'
import type { System } from '../system.ts'
import { Editor, SLIDER_KNOB } from './editor.ts'
import { frame, requestsOf } from './frames.ts'
import type { Request, Send } from './frames.ts'
import { Instance } from './instance.ts'

/**
 * The base for "memory". With two plug-ins that state no size of their own, the sum is 20 + 50 +
 * 50 = 120 MB, reported as 125829120 bytes.
 */
const OWN_MB = 20
const PLUGIN_MB = 50

/** The reply's own fields. */
type Reply = (Record<string, unknown> & { data?: Uint8Array }) | void

export class Server {
  private readonly system: System
  private readonly files: Files
  private readonly instances = new Map<number, Instance>()
  /**
   * Nobody waits for the pipe here, so a timer or an answer can send without becoming
   * asynchronous.
   */
  private readonly send: Send = (head, data) => void this.system.print(frame(head, data))
  /**
   * Counted up before use, so the first instance is 1, and a closed instance's number isn't given
   * out again.
   */
  private opened = 0

  constructor(system: System, policy: string | undefined) {
    this.system = system
    this.files = new Files(system.settings, policy)
  }

  /** Until "quit", or the end of the input. */
  async run(): Promise<void> {
    const { pid, clock, settings, input } = this.system
    // An undefined value is dropped by `JSON.stringify`, so in the silent case "ready" has no
    // `sandbox` field at all.
    const sandbox = settings.sandbox === 'silent' ? undefined : this.files.sandbox
    this.send({
      event: 'ready',
      pid,
      clock: clock.monotonic(),
      version: settings.version ?? 2,
      sandbox,
    })
    // The next request is taken only when this one is answered, but the timers of streams and
    // captures can still send events before the reply.
    for await (const request of requestsOf(input)) {
      try {
        // `data` is taken out of the reply to travel as the frame's binary part. An answer without
        // a value becomes a bare `ok`. The `await` stands inside the `try`, so a rejected promise
        // is handled like a direct throw.
        const { data, ...fields } = (await this.answer(request)) ?? {}
        this.send({ re: request.id, ok: true, ...fields }, data)
      } catch (error) {
        // A Fatal gets an event that names the request's word instead of a reply, and is thrown on
        // so that `runProgram` can turn it into the exit code. Other errors only fail their own
        // request, and the loop goes on.
        if (error instanceof Fatal) {
          this.send({ event: error.event, in: request.word, detail: error.message })
          throw error
        }
        this.send({ re: request.id, ok: false, error: messageOf(error) })
      }
      // Checked after the reply has been sent, so "quit" is answered too.
      if (request.word === 'quit') return
    }
  }

  private answer(request: Request): Reply | Promise<Reply> {
    const { word, fields, lines } = request
    const { files, instances } = this
    switch (word) {
      case 'quit':
        return
      case 'open':
        return this.open(lines.map((line) => line.split('\t')))
      case 'memory': {
        const plugins = [...instances.values()].flatMap(({ chain }) => chain)
        const bytes =
          plugins.reduce((sum, { spec }) => sum + (spec.memoryMb ?? PLUGIN_MB), OWN_MB) * 2 ** 20
        return { private: bytes, working: bytes, instances: instances.size }
      }
      case 'sandbox':
        if (fields[0] === 'add') return { took: files.addRules(lines) }
        return {
          on: files.sandbox === 'on',
          refused: { reads: files.refused.length },
          sample: files.refused.slice(0, 8),
        }
      default:
        // Each level takes one leading field off. For `mouse`, the fields `3 0 down 160` give
        // instance 3 here, then plug-in 0 in `answerForInstance`, and `down 160` is left for
        // `answerForPlugin`.
        return this.answerForInstance(Number(fields[0]), { ...request, fields: fields.slice(1) })
    }
  }

  private answerForInstance(inst: number, request: Request): Reply | Promise<Reply> {
    const { word, fields, lines, data } = request
    const instance = this.instances.get(inst)
    if (!instance) throw new Error(`no instance for "${word}"`)
    const first = Number(fields[0])
    switch (word) {
      case 'close':
        this.instances.delete(inst)
        return instance.close()
      case 'job':
        return this.job(instance, data.toString())
      case 'events':
        return lines.forEach((line) => instance.event(line.split('\t')))
      case 'render':
        return { frames: first, data: instance.render(first, mixDown(data)) }
      case 'stream': {
        const send: Send = (piece, audio) => this.send({ event: 'audio', inst, ...piece }, audio)
        // Only 1 starts the stream; another value passes no `send`, which stops it.
        instance.stream(this.system.clock, first === 1 ? send : undefined)
        return { pos: instance.position }
      }
      case 'seek':
        // The tones have to go as well, because their starts and ends are absolute frames and
        // would fall elsewhere after the jump.
        instance.position = first
        return instance.reset()
      case 'reset':
        return instance.reset()
      case 'transport':
        return
      default:
        return this.answerForPlugin({ inst, plugin: first }, instance, {
          ...request,
          fields: fields.slice(1),
        })
    }
  }

  private answerForPlugin(
    place: { inst: number; plugin: number },
    { chain, editors }: Instance,
    { word, fields, lines, data }: Request,
  ): Reply {
    const plugin = chain[place.plugin]
    if (!plugin) throw new Error(`no plug-in for "${word}"`)
    const [first = 0, second = 0] = fields.map(Number)
    switch (word) {
      case 'setstate': {
        // The state comes either from the file named in the second column of the first line or,
        // without one, from the request's binary data.
        const file = lines[0]?.split('\t')[1]
        const taken = plugin.give(file === undefined ? data : readStateFile(file), 'warm')
        if (taken) this.announce(place.inst, plugin)
        return { taken }
      }
      case 'getstate':
        return { data: plugin.state }
      case 'param':
        return plugin.turnKnob(first, second)
      case 'params':
        return {
          params: Array.from(plugin.patch.knobs, ([id, value]) => ({
            id,
            name: `Knob ${id}`,
            value,
          })),
        }
      case 'editor':
        // The old editor is closed even when another is about to open; otherwise its capture timer
        // would go on sending frames for a window that was replaced.
        editors.get(plugin)?.close()
        editors.delete(plugin)
        if (fields[0] === 'open') editors.set(plugin, new Editor(plugin))
        // After a close there is no editor, so the reply is a bare `ok` without a size.
        return editors.get(plugin)?.size
    }

    // The words below need an open editor. Without one, an unknown word also ends here, with this
    // error and not the one for unknown requests.
    const editor = editors.get(plugin)
    if (!editor) throw new Error(`no open editor for "${word}"`)
    switch (word) {
      case 'capture':
        return editor.capture(this.system.clock, first, (rectangle, bgra) =>
          this.send({ event: 'frame', ...place, ...rectangle }, bgra),
        )
      case 'snap':
        return { ...editor.size, data: editor.picture() }
      case 'resize':
        // The new size also goes back as the reply. A running capture compares sizes at its next
        // tick and then sends the whole window.
        return (editor.size = { w: first, h: second })
      case 'mouse': {
        // `second` is the x position: in a window 320 wide, 160 sets the knob to 0.5. A move
        // without a held button gives undefined and sends no events.
        const value = editor.mouse(fields[0] ?? '', second)
        if (value === undefined) return
        this.send({ event: 'param', ...place, id: SLIDER_KNOB, value })
        return this.send({ event: 'dirty', ...place, state: true })
      }
      case 'key':
        return
      default:
        throw new Error(`unknown request "${word}"`)
    }
  }

  private async open(lines: string[][]): Promise<Reply> {
    // A missing key gives NaN, which `|| undefined` below turns into no watchdog, as it does 0.
    const value = (key: string): number => Number(lines.find(([word]) => word === key)?.[1])
    const plugins = lines
      .filter(([word]) => word === 'plugin')
      .map((line) => pluginLine(line.slice(1)))
    const chain = await loadChain(this.system, this.files, plugins, 'warm')
    await misbehave(
      this.system,
      chain.flatMap(({ faults }) => faults),
      'open',
      value('watchdog') || undefined,
    )
    // Reached only when the chain has loaded and no fault has thrown, so a failed "open" leaves no
    // instance and uses up no number.
    const inst = ++this.opened
    this.instances.set(inst, new Instance(chain, value('rate')))
    // These events go out before the reply, so the other side can see this `inst` in an event
    // before it learns the number from the reply.
    for (const plugin of chain) this.announce(inst, plugin)
    return { inst }
  }

  /** The instance's own plug-ins play the job, with the states that they hold. */
  private async job({ chain, rate }: Instance, text: string): Promise<Reply> {
    const { clock } = this.system
    const began = clock.monotonic()
    const job = parseJob(text)
    // Checked before a clip is run. Only the rate and the number of plug-ins are compared, not
    // which plug-ins they are.
    if (job.rate !== rate || job.plugins.length !== chain.length) {
      throw new Error('the job is not for this instance')
    }
    let lines = ''
    // The clips run one at a time on the same chain, so their lines come in the job's order, with
    // `done` last.
    for (const clip of job.clips) lines += await runClip(this.system, job, clip, chain, 'warm')
    return { code: 0, ms: clock.monotonic() - began, lines: `${lines}done\n` }
  }

  /** What a plug-in did when it took its state. */
  private announce(inst: number, { patch, samples }: Plugin): void {
    for (const title of patch.windows)
      this.send({ event: 'window', inst, title, texts: [title, 'OK'] })
    // Sent once however many samples were refused, whereas each window title above has its own
    // event.
    if (samples.some(({ outcome }) => outcome === 'refused'))
      this.send({ event: 'refused', inst, what: 'read' })
  }
}
