// The Lives seen and installed on this computer, and which of them can hold a session.
import { existsSync } from 'node:fs'
import { isDeepStrictEqual } from 'node:util'
import { messageOf } from '@vantoro/core'
import { KNOWN_LIVES, samePath } from '../../live/index.ts'
import type { KnownLive, Welcome } from '../../live/index.ts'
import {
  fittingLive,
  installedLives,
  liveLabel,
  liveSupportRefusal,
  majorDiffers,
} from '../../setup/index.ts'
import type { LiveNeed, LiveProgram, ReferenceLive } from '../../setup/index.ts'
import { refuse } from '../base/index.ts'
import type { Flow, Refusal, ServiceContext } from '../base/index.ts'
import { misfit } from '../records/match-set.ts'

/** Another installed Live that can hold a session. */
export interface SwitchTarget {
  program: string
  name: string
  need: LiveNeed
}

export const refOf = ({ live, edition }: Welcome): ReferenceLive => ({
  version: live.version ?? null,
  edition: edition ?? null,
  program: live.program,
})

/** Why this Live can't run such a session, or any. */
export function refusalFor(need: LiveNeed, live: ReferenceLive): Refusal | null {
  const unsupported = liveSupportRefusal(live.version)
  return unsupported ? { message: unsupported, code: 'live_version' } : misfit(need, live)
}

export class KnownLives implements Flow {
  readonly onStart = {
    settings: () => {
      const { lastLive, knownLives = [] } = this.ctx.config.current
      this.last = lastLive
      this.known = knownLives
    },
    load: () => this.refreshLives(),
  }

  private readonly ctx: ServiceContext
  private last: KnownLive | undefined
  private known: KnownLive[] = []
  private installed: LiveProgram[] = []
  private refreshes = 0

  constructor(ctx: ServiceContext) {
    this.ctx = ctx
    ctx.events.on('liveChanged', () => ctx.live.welcome && this.rememberLive(ctx.live.welcome))
  }

  beforePublish(): void {
    const { state, current } = this.ctx
    const { live } = state
    if (live.status === 'waiting' && !live.unsupported && !current && this.startableLive())
      live.canStart = true
    else delete live.canStart
  }

  /** The connected Live, else the one used last. */
  referenceLive(): ReferenceLive | null {
    const { welcome } = this.ctx.live
    if (welcome) return refOf(welcome)
    if (!this.last) return null
    const { version = null, edition = null, program } = this.last
    return { version, edition, program }
  }

  startableLive(): string | null {
    return this.last && existsSync(this.last.program) ? this.last.program : null
  }

  liveTarget(welcome: Welcome | null): { program: string | undefined; pid: number | undefined } {
    return { program: welcome?.live.program ?? this.last?.program, pid: welcome?.pid }
  }

  fitFor(need: LiveNeed, reference: ReferenceLive): SwitchTarget | null {
    const live = fittingLive(this.installed, need, reference.program)
    if (!live) return null
    const withMajor =
      majorDiffers(need, reference) || liveSupportRefusal(reference.version) !== null
    return { program: live.program, name: liveLabel(live, withMajor), need }
  }

  /** Null when the Live in use will do; throws when no Live here does. */
  switchFor(need: LiveNeed): SwitchTarget | null {
    const { refusal, target } = this.judge(need)
    if (!target) refuse(refusal)
    return target
  }

  switchRefusal(need: LiveNeed): string | null {
    const { refusal, target } = this.judge(need)
    return refusal && !target ? refusal.message : null
  }

  /** Why the Live in use can't hold the session, and which other one can. */
  judge(need: LiveNeed): { refusal: Refusal | null; target: SwitchTarget | null } {
    const reference = this.referenceLive()
    const refusal = reference && refusalFor(need, reference)
    return { refusal, target: reference && refusal && this.fitFor(need, reference) }
  }

  /** Without `announce` the caller refreshes the host preview itself, or needs none. */
  async refreshLives(announce = true): Promise<void> {
    const { options, computer, store, events, log } = this.ctx
    const refresh = ++this.refreshes
    try {
      const standard = (await options.findLives?.()) ?? []
      if (refresh !== this.refreshes) return
      const lives = installedLives(
        this.last ? [this.last, ...this.known] : this.known,
        standard,
        computer,
      )
      if (isDeepStrictEqual(lives, this.installed)) return
      this.installed = lives
      store.changed()
      if (announce) events.emit('livesChanged')
    } catch (error) {
      log.warn("couldn't look for the Lives installed here", { error: messageOf(error) })
    }
  }

  private rememberLive({ live: { program, version }, edition }: Welcome): void {
    if (!program) return
    const { computer, config, log } = this.ctx
    const lastLive = { program, ...(version && { version }), ...(edition && { edition }) }
    const others = this.known.filter((live) => !samePath(live.program, program, computer.platform))
    const knownLives = [lastLive, ...others].slice(0, KNOWN_LIVES)
    if (isDeepStrictEqual([lastLive, knownLives], [this.last, this.known])) return
    this.last = lastLive
    this.known = knownLives
    config
      .save({ lastLive, knownLives })
      .catch((error: unknown) =>
        log.warn("couldn't keep which Live this is", { error: messageOf(error) }),
      )
    void this.refreshLives()
  }
}
