// One device that this peer lends: its driver, and what passes between the driver and the instance. It
// stays open for a while after its driver has gone.
import { messageOf, textOf } from '@vantoro/core'
import type { Cancel, LogFields } from '@vantoro/core'
import type { FrameHead, WarmExit, WarmHost } from '../../../render/index.ts'
import { keepState } from '../../states/index.ts'
import { LONGEST } from '../messages.ts'
import type {
  BorrowerBody,
  ClosingCode,
  LendInputEvent,
  LenderBody,
  MouseButton,
  NoteCode,
} from '../messages.ts'
import { cleanBoxText } from './box-text.ts'
import { LentInstance } from './lent-instance.ts'
import { PictureSender, isSide } from './picture-sender.ts'
import { SoundStream } from './sound-stream.ts'
import { StateExchange } from './state-exchange.ts'
import type { LendDriver, LendScope, LendablePlugin, LenderDeps } from './types.ts'

/**
 * Handed to `capture` when an editor opens. `closeEditor` passes 0 in the same place to stop the
 * pictures.
 */
const FPS = 30
/**
 * The idle and quiet limits are checked on this beat, so either can act up to about a second late.
 */
const BEAT_MS = 1000
const NOTE_GAP_MS = 3000
const CRASH_WINDOW_MS = 60_000
/** The flag of a restart that only changed the plug-in's latency. */
const LATENCY_CHANGED = 8
/**
 * One bit per button, so several held at once fit in `driver.buttons`: left and right together
 * give 3.
 */
const BUTTON_BITS: Record<MouseButton, number> = { left: 1, right: 2, middle: 4 }

export interface Closing {
  code: ClosingCode
  why: string
}

/** What would be lent now, with its state where no clean-up of the cache takes it away. */
export async function lendableNow(
  deps: LenderDeps,
  dev: string,
): Promise<LendablePlugin | undefined> {
  // A lookup that fails counts as no plug-in, so callers see undefined and no rejection.
  const plugin = await deps.plugin(dev).catch(() => undefined)
  const kept =
    plugin?.state && (await keepState(plugin.state.path, plugin.state.sha, deps.dir, deps))
  // Without a kept copy the plug-in goes out as it was found, its state still at the original
  // path.
  return kept ? { ...plugin, state: { ...plugin.state!, path: kept } } : plugin
}

/**
 * Being driven and being open are separate: `drive` and `release` change the driver, while the
 * instance outlives it until `close` has the owner end it. Requests to the program go through the
 * instance's queue and run in order. Code that waits compares `this.driver` with the object it
 * started with, since the driver may have been replaced or released meanwhile.
 */
export class LentPlugin implements LendScope {
  readonly dev: string
  readonly deps: LendScope['deps']
  readonly instance: LentInstance
  readonly states: StateExchange
  plugin: LendablePlugin
  /**
   * Undefined while the plug-in is merely kept warm. Each `drive` makes a new object, so identity
   * tells two borrowings apart even when they come from the same peer.
   */
  driver: LendDriver | undefined

  private readonly sound = new SoundStream(this)
  /** Has the owner remove and end it. */
  private readonly close: () => void
  private readonly noted = new Map<NoteCode, number>()
  /** While the editor is open. */
  private pictures: PictureSender | undefined
  /**
   * When the program ended while it was driven, by the monotonic clock. `onRestarted` gives up
   * once two are within the window.
   */
  private crashes: number[] = []
  /** The beat while it is driven; the wait for its end while it isn't. */
  private cancelTimer: Cancel | undefined

  constructor(
    { dev, deps, plugin }: Pick<LendScope, 'dev' | 'deps' | 'plugin'>,
    close: () => void,
    earlier: Promise<void> | undefined,
  ) {
    // These come before the two objects below, because the constructor of `StateExchange` already
    // reads `deps.clock` through the scope.
    this.dev = dev
    this.deps = deps
    this.plugin = plugin
    this.close = close
    this.states = new StateExchange(this)
    this.instance = new LentInstance(
      this,
      {
        subscribe: (host) => this.subscribe(host),
        // Part of the opening: `ensure` doesn't resolve until the baseline of the state has been
        // read, and requests whose turn comes earlier are skipped.
        opened: (open, state) => this.states.loaded(open, state),
      },
      earlier,
    )
  }

  get streaming(): boolean {
    return this.sound.streaming
  }

  /**
   * `dev` and `n` are spread in last, so they win over fields of the same name in the body.
   */
  tell({ peer, n }: LendDriver, body: LenderBody, payload?: Uint8Array): boolean {
    return this.deps.send(peer, { ...body, dev: this.dev, n }, payload)
  }

  log(level: 'debug' | 'info' | 'warn', message: string, fields?: LogFields): void {
    this.deps.log[level](message, { plugin: this.plugin.name, ...fields })
  }

  /** False when the plug-in couldn't be opened for this driver. */
  async drive(borrow: Pick<LendDriver, 'peer' | 'n' | 'codec'>): Promise<boolean> {
    const { clock } = this.deps
    // Ends the pictures of an earlier driver at once; its window closes in the queue, ahead of the
    // one opened below.
    this.closeEditor()
    const times = { lastInput: clock.monotonic(), lastNote: -Infinity }
    const driver = (this.driver = { ...borrow, ...times, buttons: 0, playing: false })
    // This may be the keep-warm timer, which would otherwise close the plug-in under its new
    // driver.
    this.cancelTimer?.()
    this.cancelTimer = clock.every(BEAT_MS, () => this.beat(driver), true)
    this.deps.changed()

    const opened = await this.instance.ensure()
    // The driver was released or replaced during the opening, so its outcome is no longer this
    // call's to report. False is kept for a failed opening with the driver still there.
    if (this.driver !== driver) return true
    if (opened) await this.openEditor(driver)
    else this.keepWarm()
    return opened
  }

  /** Without `closing` the driver knows already. */
  release(closing?: Closing): void {
    const { driver } = this
    if (!driver) return
    const code = closing?.code ?? 'closed by its driver'
    this.log('info', "a lent plug-in's use ended", { by: driver.peer, code, why: closing?.why })
    if (closing)
      this.tell(driver, { k: 'closed', ...closing, why: closing.why.slice(0, LONGEST.why) })
    // First in the queue: the last read sees the instance as the driver left it.
    this.states.released(driver)
    // Needs `driver` no longer, but must precede `keepWarm`, which may queue a pending state: the
    // window is closed before that state is loaded.
    this.closeEditor()
    this.sound.stop()
    this.keepWarm()
  }

  end(): Promise<void> {
    // Stops the beat or the keep-warm wait, whichever is running, so neither fires during the
    // shutdown.
    this.cancelTimer?.()
    this.states.stop()
    return this.instance.end()
  }

  onMessage(driver: LendDriver, message: Exclude<BorrowerBody, { k: 'ask' | 'open' }>): void {
    switch (message.k) {
      case 'close':
        return this.release()
      case 'ack':
        return this.pictures?.acknowledged(message.seq)
      case 'key':
        return this.pictures?.keyframe()
      case 'in':
        return this.input(driver, message.e)
      case 'size':
        // Queued like the mouse and keys, so a resize keeps its place among them. It is skipped
        // when no instance is open at its turn.
        return void this.instance.enqueue((open) =>
          open.host().resize(open.inst, 0, message.w, message.h),
        )
      case 'play':
        return this.sound.play(driver, message.on)
      case 'notes':
        return this.sound.notes(driver, message.e)
    }
  }

  private keepWarm(): void {
    // Cleared first: `givePending` below holds a state back while the driver has a button down,
    // and without a driver there is none.
    this.driver = undefined
    this.cancelTimer?.()
    this.cancelTimer = this.deps.clock.after(this.deps.keepMs, this.close, true)
    // A state may have waited for a button that is no longer held.
    this.states.givePending()
    this.deps.changed()
  }

  private beat(driver: LendDriver): void {
    const { clock, idleMs, quietMs } = this.deps
    const now = clock.monotonic()
    this.pictures?.beat()
    // Notes count as activity too. `lastNote` starts at -Infinity, so before any playing the last
    // input alone decides; with input at 10,000 and a note at 25,000, the idle time runs from
    // 25,000.
    if (now - Math.max(driver.lastInput, driver.lastNote) > idleMs)
      this.release({ code: 'idle', why: 'nothing was done in it for a while' })
    else if (this.streaming && now - driver.lastNote > quietMs) this.sound.play(driver, false)
  }

  private input(driver: LendDriver, events: readonly LendInputEvent[]): void {
    const { instance, states } = this
    driver.lastInput = this.deps.clock.monotonic()
    let cause: string | undefined
    for (const event of events) {
      if (event[0] === 'm') {
        const [, kind, x, y, button, delta, mods] = event
        // Left down gives 1, right down then gives 3, left up leaves 2. While this isn't 0, states
        // are neither taken nor given.
        if (kind === 'down') driver.buttons |= BUTTON_BITS[button]
        if (kind === 'up') driver.buttons &= ~BUTTON_BITS[button]
        // A press or a move is no cause to read the state; the release that ends a drag is. Later
        // causes in a batch replace earlier ones, so one batch asks for one read.
        if (kind !== 'down' && kind !== 'move') cause = `mouse ${kind}`
        const how = { button, delta, mods }
        void instance.enqueue((open) => open.host().mouse(open.inst, 0, kind, x, y, how))
      } else {
        const [, kind, code, mods] = event
        if (kind !== 'down') cause = `key ${kind}`
        void instance.enqueue((open) => open.host().key(open.inst, 0, kind, code, mods))
      }
    }
    if (cause) states.soonTake(cause)
    // An `up` in this batch may have freed a session state that waited for the button.
    states.givePending()
  }

  /** In the queue, so that the close of an earlier driver's editor can't come after it. */
  private openEditor(driver: LendDriver): Promise<void> {
    const { deps } = this
    // Queued ahead of the opening, so a waiting state is loaded before the window appears.
    this.states.givePending()
    return this.instance.enqueue(async (open) => {
      const began = deps.clock.monotonic()
      const { name } = this.plugin
      try {
        // `drive` and `onRestarted` may both queue an opening for the same driver; the second
        // finds `pictures` set and does nothing.
        if (this.driver !== driver || this.pictures) return
        const { w, h } = await open.host().openEditor(open.inst, 0)
        // `pictures` wasn't set yet when the driver left, so `closeEditor` had nothing to go by.
        // The window has to be closed here.
        if (this.driver !== driver) return await open.host().closeEditor(open.inst, 0)
        if (!isSide(w) || !isSide(h)) throw new Error(`its size is ${w} by ${h}`)
        const ms = Math.round(deps.clock.monotonic() - began)
        this.log('info', "a lent plug-in's window opened", { w, h, ms })
        const send = (piece: LenderBody, payload: Uint8Array) => this.tell(driver, piece, payload)
        const buffered = (): number => deps.buffered()
        // Set before `capture` starts, since frames that arrive without a sender are dropped.
        this.pictures = new PictureSender({ driver, send, buffered, clock: deps.clock }, w, h)
        this.tell(driver, { k: 'opened', name: name.slice(0, LONGEST.name), W: w, H: h })
        this.states.resend(driver)
        await open.host().capture(open.inst, 0, FPS)
      } catch (error) {
        if (this.driver !== driver) return
        this.log('warn', "a lent plug-in's window couldn't be opened", { error: messageOf(error) })
        const why = `${name}'s window couldn't be opened (${messageOf(error)})`
        this.release({ code: 'gone', why })
      }
    })
  }

  private closeEditor(): void {
    // `pictures` doubles as the mark that an editor is open, which makes a second call harmless.
    if (!this.pictures) return
    this.dropPictures()
    void this.instance.enqueue(async (open) => {
      // A failure to stop the capture is swallowed so that the window is still closed.
      await open
        .host()
        .capture(open.inst, 0, 0)
        .catch(() => {})
      await open.host().closeEditor(open.inst, 0)
    })
  }

  private dropPictures(): void {
    this.pictures?.stop()
    this.pictures = undefined
  }

  // ---- what the program reports ----

  private subscribe(host: WarmHost): Cancel[] {
    const { instance } = this
    // A cause of false means no change of state. Restart flags of 8 give 8 & ~8 = 0, hence false;
    // flags of 10 leave 2 and signal `restart 10`.
    const signal = (inst: unknown, cause: string | false): void => {
      if (cause && this.driver && instance.is(inst)) this.states.signal(cause)
    }
    return [
      host.on('frame', (frame) => {
        if (instance.is(frame.inst) && frame.plugin === 0) this.pictures?.show(frame)
      }),
      host.on('audio', (block) => instance.is(block.inst) && this.sound.onAudio(block)),
      host.on('param', ({ inst, id }) =>
        signal(inst, `parameter ${typeof id === 'number' ? id : '?'}`),
      ),
      host.on('restart', ({ inst, flags }) =>
        signal(inst, (Number(flags) & ~LATENCY_CHANGED) !== 0 && `restart ${Number(flags)}`),
      ),
      host.on('dirty', ({ inst, state }) => signal(inst, Boolean(state) && 'dirty')),
      host.on('window', (box) => this.onBox(box)),
      host.on('refused', ({ what }) => this.onRefused(what === 'program' ? 'program' : 'files')),
      host.on('exit', (exit) => this.onExit(exit)),
      host.on('restarted', () => void this.onRestarted()),
      host.on('restartFailed', () => {
        // The driver is told first. `close` then has the owner remove the plug-in without the
        // keep-warm wait.
        this.releaseCrashed()
        this.close()
      }),
    ]
  }

  private onBox({ title, texts }: FrameHead): void {
    if (!this.driver) return
    const clean = (text: string): string => cleanBoxText(text, this.deps.userName)
    this.tell(this.driver, {
      k: 'box',
      title: clean(textOf(title)).slice(0, LONGEST.title),
      text: clean(Array.isArray(texts) ? texts.map(textOf).join(' ') : ''),
    })
  }

  private onRefused(code: NoteCode): void {
    const now = this.deps.clock.monotonic()
    // The gap is counted per code: after a note at 1,000, the same code is dropped at 3,500 and
    // sent at 4,000, while the other code isn't held up.
    if (!this.driver || now - (this.noted.get(code) ?? -Infinity) < NOTE_GAP_MS) return
    this.noted.set(code, now)
    this.tell(this.driver, { k: 'note', code })
  }

  private onExit({ code, why }: WarmExit): void {
    const now = this.deps.clock.monotonic()
    this.log('warn', "a lent plug-in's program ended", { code, why, driven: !!this.driver })
    this.instance.exited()
    // Not `closeEditor`: the window went with the program, so there is nothing to ask of it.
    this.dropPictures()
    this.sound.exited()
    this.states.exited()
    // Ends at 5,000 and 40,000 are both kept and make two; with the second at 70,000 the first is
    // 65,000 old and is dropped. The driver stays, waiting for `onRestarted`.
    if (this.driver)
      this.crashes = [...this.crashes.filter((at) => now - at < CRASH_WINDOW_MS), now]
  }

  private async onRestarted(): Promise<void> {
    const { driver } = this
    // With nobody driving, nothing is reopened now; the next `drive` does it through `ensure`.
    if (!driver) return
    if (this.crashes.length >= 2) return this.releaseCrashed('stopped twice in a minute')
    this.log('info', "a lent plug-in's program started again: opening it again")
    // The session's state may have moved on since the last lookup. If the plug-in can't be found
    // now, the known one is used.
    this.plugin = (await lendableNow(this.deps, this.dev)) ?? this.plugin
    const opened = this.driver === driver && (await this.instance.ensure())
    if (this.driver !== driver) return
    if (!opened) return this.releaseCrashed()
    // The new program saw none of the earlier presses, and a leftover bit would hold states back
    // until a matching `up` came.
    driver.buttons = 0
    await this.openEditor(driver)
  }

  private releaseCrashed(what = "stopped and couldn't be opened again"): void {
    this.release({ code: 'crashed', why: `${this.plugin.name} ${what}` })
  }
}
