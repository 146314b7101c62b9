// The tracks whose captures others wait for, and "Render now": Live's freeze plays one through its tap.
import type { Cancel } from '@vantoro/core'
import { liveRenderNowReady } from '../../live/index.ts'
import { listOfNames } from '../messages/index.ts'
import { isWaiting, stepsAt } from '../sound/clip-captures.ts'
import { hasAllPassages } from '../sound/passages.ts'
import type { Recorders } from './recorders.ts'
import { needersOf } from './scope.ts'
import type { CaptureScope, TapPlace } from './scope.ts'

const RENDER_TIMEOUT_MS = 1_200_000
/** The Player writes a render's last chunks after Live has answered. */
const LOOKS_AFTER_MS = [0, 1500, 4000, 8000]

const BLOCKED = {
  unsupported: "Your Live can't render this yet: restart Live to finish updating Vantoro.",
  rendering: 'Live is rendering already: one at a time.',
  playing: "Stop the song first (and recording): Live's freeze stops it.",
}

export interface CaptureItem extends TapPlace {
  where: string
  /** The names of those who need it. */
  who: string[]
  /** How many clips still wait. */
  arrangement: number
  session: number
}

export interface CapturesView {
  blocked?: keyof typeof BLOCKED
  items: CaptureItem[]
}

export class RenderNow {
  private readonly scope: CaptureScope
  private readonly recorders: Pick<Recorders, 'send'>
  private items: CaptureItem[] = []
  private rendering = false
  private playing = false
  private published = ''
  private looks: Cancel[] = []

  constructor(scope: CaptureScope, recorders: Pick<Recorders, 'send'>) {
    this.scope = scope
    this.recorders = recorders
  }

  view(): CapturesView {
    const isReady = liveRenderNowReady(this.scope.ctx.bridge.welcome)
    const blocked = this.rendering
      ? 'rendering'
      : !isReady
        ? 'unsupported'
        : this.playing && 'playing'
    return { ...(blocked && { blocked }), items: this.items }
  }

  setPlaying(playing: boolean): void {
    this.playing = playing
    this.publish()
  }

  list(taps: readonly TapPlace[]): void {
    const { scope } = this
    this.items = taps.map(({ trackId, deviceId }) => {
      const waiting = stepsAt(scope, trackId, deviceId).filter(
        (at) => isWaiting(at) && !(at.one.along && hasAllPassages(at.one, at.step)),
      )
      const arrangement = waiting.filter(({ one }) => one.clip.props.view === 'arrangement').length
      const who = needersOf(scope.ctx, deviceId)
      return {
        trackId,
        deviceId,
        where: scope.where(deviceId),
        who,
        arrangement,
        session: waiting.length - arrangement,
      }
    })
    this.publish()
  }

  async render(trackId: string): Promise<string> {
    const { ctx, journal, loop } = this.scope
    const item = this.items.find((one) => one.trackId === trackId)
    if (!item) return 'Nobody here needs the sound of a device on that track now.'
    const { blocked } = this.view()
    if (blocked) return BLOCKED[blocked]
    this.rendering = true
    this.publish()
    const result = await this.recorders.send(
      { op: 'render', id: ctx.ids.toLive(trackId) },
      RENDER_TIMEOUT_MS,
    )
    this.rendering = false
    this.publish()
    if (!result) return "Live didn't answer: nothing was rendered."

    const [{ where, who }, { ok, code, error, seconds }] = [item, result]
    const outcome = ok
      ? `Live rendered it in ${seconds ?? '?'} s`
      : `${code ?? 'failed'} (${error ?? ''})`
    journal.event(`${where}: Render now: ${outcome}`)
    if (ok) {
      this.stop()
      if (loop.started)
        this.looks = LOOKS_AFTER_MS.map((ms) => ctx.clock.after(ms, () => loop.schedule(0), true))
      return `Live rendered ${where}: its clips reach ${listOfNames(who, 'the others')} in a moment.`
    }
    if (code === 'busy') return BLOCKED.playing
    if (code === 'frozen') return `${where}: the track is frozen. Unfreeze it in Live to render it.`
    if (code === 'cancelled')
      return "Live's freeze didn't finish (cancelled?): nothing was rendered."
    return `Live couldn't render it: ${error ?? code ?? 'it failed'}.`
  }

  stop(): void {
    for (const cancel of this.looks) cancel()
  }

  private publish(): void {
    const text = JSON.stringify(this.view())
    if (text === this.published) return
    this.published = text
    this.scope.hooks.changed()
  }
}
