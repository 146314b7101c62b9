// The Remote Script's helper needs time to read every device. Until it has, a half-read device would look
// like the person's change, so a return waits for as long as the helper makes progress.
import { pause } from '@vantoro/core'
import { textProp } from '../../context/index.ts'
import { hasFeature } from '../../live/index.ts'
import type { LiveNode } from '../../live/index.ts'
import { filesOf, slotKey } from './file-slots.ts'
import type { FileSlot } from './file-slots.ts'
import { POLL_MS, checkWanted } from './options.ts'
import type { Abort, ReturnContext, ReturningOptions, WaitHandle } from './options.ts'

export const RETURN_STALLED_MS = 30_000
const RETURN_UNTOLD_MS = 120_000
const UNTOLD_PING_MS = 2000
const UNTOLD_ANSWER_MS = 3000

/** What the helper still reads of a node. A name that ends in "!" only informs. */
const listed = (live: LiveNode): string[] =>
  textProp(live, '_hwait')?.split(',').filter(Boolean) ?? []

/** Automation plays the plug-in's knobs while the song plays, so its state can't be read. */
export const knobsArePlayed = (live: LiveNode): boolean => listed(live).includes('ps!')

/** A node, and the families that the return waits for on it. */
type Waiting = [live: LiveNode, families: string[]]

const describe = ([live, families]: Waiting): string =>
  `${live.type} “${textProp(live, 'name') ?? ''}” ${families.join(',')}`

/** A family that leaves a node's list is a sign of life, but only once: some come and go for ever. */
class SignsOfLife {
  private readonly open = new Set<string>()
  private readonly told = new Set<string>()

  any(nodes: readonly LiveNode[]): boolean {
    const now = new Set(
      nodes.flatMap((live) => listed(live).map((name) => slotKey(live.id, name.replace(/!$/, '')))),
    )
    const left = this.open.difference(now)
    for (const pair of left) {
      this.open.delete(pair)
      this.told.add(pair)
    }
    for (const pair of now.difference(this.told)) this.open.add(pair)
    return left.size > 0
  }
}

/** Since the helper's last sign of life. */
interface Silence {
  since: number
  told?: WaitHandle | undefined
  isStalled?: true
  nextPing?: number
  /** The start of an unbroken run of answered pings. */
  answering?: number | undefined
}

export class HelperWaits {
  private readonly ctx: ReturnContext
  private readonly options: ReturningOptions
  private readonly stalledMs: number
  private readonly untoldMs: number
  /** Slot keys of blobs that the helper never told: they are read from Live whatever their word. */
  private readonly unread = new Set<string>()
  /** Pairs of Live id and family that the return has stopped waiting for. */
  private readonly untold = new Set<string>()

  constructor(ctx: ReturnContext, options: ReturningOptions) {
    this.ctx = ctx
    this.options = options
    this.stalledMs = options.stalledMs ?? RETURN_STALLED_MS
    this.untoldMs = options.untoldMs ?? RETURN_UNTOLD_MS
  }

  isUnread(docId: string, { slot }: FileSlot): boolean {
    return this.unread.has(slotKey(docId, slot))
  }

  /** Waits for the helper, and for the song to stop while a plug-in is `moving`. Gives the time waited. */
  async untilStill(abort: Abort, moving: (live: LiveNode) => boolean): Promise<number> {
    const { shadow, clock, log } = this.ctx
    const began = clock.monotonic()
    for (;;) {
      await this.waitForHelper(abort)
      const live = shadow.nodes.values().find(moving)
      if (!live) return clock.monotonic() - began
      const name =
        filesOf(live).find(({ inner }) => inner?.name)?.inner?.name ||
        textProp(live, 'name') ||
        'a plug-in'
      log.warn(
        "return: automation plays a plug-in's knobs while the song plays: waiting for the song to stop",
        { node: live.id, name },
      )
      const wait = this.options.waits?.({ why: 'stop', name })
      try {
        while (shadow.nodes.values().some(moving)) {
          checkWanted(abort, wait)
          await pause(clock, POLL_MS)
        }
      } finally {
        wait?.end()
      }
      log.info("return: the song stands still: the plug-in's sound is read", { name })
    }
  }

  private async waitForHelper(abort: Abort): Promise<void> {
    const { bridge, shadow, clock, log } = this.ctx
    if (!hasFeature(bridge.welcome, 'helper-waits')) return
    const began = clock.monotonic()
    const signs = new SignsOfLife()
    let silence: Silence = { since: began }
    let [most, fewest] = [0, Infinity]
    try {
      for (;;) {
        checkWanted(abort, silence.told)
        const nodes = shadow.nodes
          .values()
          .filter(({ props }) => props._hwait)
          .toArray()
        if (signs.any(nodes)) {
          if (silence.isStalled) log.info('return: the helper inside Live answers again')
          silence.told?.end()
          silence = { since: clock.monotonic() }
        }
        const waiting = this.waiting(nodes)
        const words = waiting.reduce((sum, [, families]) => sum + families.length, 0)
        const ms = clock.monotonic() - began
        if (words === 0) {
          if (most > 0) log.info('return: the helper inside Live has told everything', { ms, most })
          return
        }
        const fields = { nodes: waiting.length, first: describe(waiting[0]!), words, ms }
        if (most === 0)
          log.info('return: waiting for the helper inside Live to tell what it reads', fields)
        most = Math.max(most, words)

        const silentMs = clock.monotonic() - silence.since
        if (silentMs >= this.stalledMs && !silence.isStalled) {
          if (this.setBlobsApart(waiting)) continue
          log.warn("return: the helper inside Live isn't answering: the return waits for it", {
            ...fields,
            most,
            silentMs,
          })
          silence.isStalled = true
          silence.told = this.options.waits?.({ why: 'helper' })
        }
        if (await this.mayGoOnWithout(silence)) {
          for (const [{ id }, families] of waiting)
            for (const family of families) this.untold.add(slotKey(id, family))
          log.warn(
            'return: Live answers and has told nothing more of what the helper reads: the return goes on without it, taken as unchanged',
            { ...fields, silentMs, names: waiting.slice(0, 12).map(describe) },
          )
          return
        }
        if (words < fewest)
          this.options.progress?.({ stage: 'returning', done: most - words, of: most })
        fewest = Math.min(fewest, words)
        await pause(clock, POLL_MS)
      }
    } finally {
      silence.told?.end()
    }
  }

  private waiting(nodes: readonly LiveNode[]): Waiting[] {
    const blocks = (live: LiveNode, family: string): boolean =>
      !family.endsWith('!') && !this.untold.has(slotKey(live.id, family))
    return nodes
      .map((live): Waiting => [live, listed(live).filter((family) => blocks(live, family))])
      .filter(([, families]) => families.length > 0)
  }

  /** Live itself can export a Max device's data, so there is no need to wait longer for those. */
  private setBlobsApart(waiting: readonly Waiting[]): boolean {
    const apart = waiting.filter(([, families]) => families.includes('blob'))
    for (const [{ id }] of apart) {
      this.untold.add(slotKey(id, 'blob'))
      this.unread.add(slotKey(this.ctx.ids.toDoc(id), 'blob'))
    }
    if (apart.length === 0) return false
    this.ctx.log.info("return: blobs the helper hasn't told are read from Live itself", {
      nodes: apart.length,
    })
    return true
  }

  /** Only a Live that answers all along shows that the helper is stuck, and not just Live busy. */
  private async mayGoOnWithout(silence: Silence): Promise<boolean> {
    const { stalledMs, untoldMs } = this
    const since = (time: number): number => this.ctx.clock.monotonic() - time
    if (since(silence.since) < Math.min(stalledMs, untoldMs / 2)) return false
    if (since(silence.nextPing ?? -Infinity) >= 0) {
      silence.nextPing = this.ctx.clock.monotonic() + Math.min(UNTOLD_PING_MS, untoldMs / 4)
      const answers = await this.liveAnswers()
      silence.answering = answers ? (silence.answering ?? this.ctx.clock.monotonic()) : undefined
    }
    return (
      silence.answering !== undefined &&
      since(silence.since) >= untoldMs &&
      since(silence.answering) >= untoldMs / 2
    )
  }

  private async liveAnswers(): Promise<boolean> {
    const { bridge, clock } = this.ctx
    if (bridge.liveWaits()) return false
    const { promise, resolve } = Promise.withResolvers<boolean>()
    bridge.ping().then(
      () => resolve(true),
      () => resolve(false),
    )
    return promise.finally(clock.after(UNTOLD_ANSWER_MS, () => resolve(false), true))
  }
}
