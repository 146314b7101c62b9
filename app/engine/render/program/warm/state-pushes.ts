// Gives the session's new states to the open instances ahead of their next render, so that a sampler
// has loaded its files by then.
import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { messageOf } from '@vantoro/core'
import { jobText } from '../jobs/job-text.ts'
import type { RenderClip } from '../jobs/job.ts'
import type { SessionState, WarmRendersOptions, WarmStats } from './pool-types.ts'
import type { WarmSlot, WarmSlots } from './slots.ts'

/**
 * `want` notes which open instances lack a new state, and `push` hands those states over through
 * `WarmSlots.giveState`. `want` runs without an await, while `push` talks to the program and so
 * has to be queued with the pool's other operations.
 */
export class StatePushes {
  private readonly options: WarmRendersOptions
  private readonly slots: WarmSlots
  private readonly stats: WarmStats
  /**
   * Keyed by device and not by instance, so one entry serves every open instance that has the
   * device.
   */
  private wanted = new Map<string, SessionState>()

  constructor(options: WarmRendersOptions, slots: WarmSlots, stats: WarmStats) {
    this.options = options
    this.slots = slots
    this.stats = stats
  }

  /** True when a `push` has to be queued, as none waits yet. */
  want(states: ReadonlyMap<string, SessionState>): boolean {
    // Read before the loop adds anything: while a push waits, further calls add to what it will
    // give and return false.
    const waiting = this.wanted.size > 0
    for (const slot of this.unsandboxed()) {
      for (const [index, device] of slot.devices.entries()) {
        const state = states.get(device)
        if (state && this.needs(slot, index, state)) this.wanted.set(device, state)
      }
    }
    return !waiting && this.wanted.size > 0
  }

  async push(): Promise<void> {
    const { wanted } = this
    // Swapped before the first await, so states wanted during this push gather in a new map and
    // `want` asks for another push.
    this.wanted = new Map()
    for (const slot of this.unsandboxed()) {
      let took = false
      for (const [index, device] of slot.devices.entries()) {
        const state = wanted.get(device)
        // Checked again, as a render may have put this state into the instance since `want` ran.
        if (state && this.needs(slot, index, state) && (await this.give(slot, index, state)))
          took = true
      }
      // One plug-in may take its state and a later one in the chain refuse, which closes the
      // instance.
      if (took && this.slots.isOpen(slot)) await this.preload(slot).catch(() => {})
    }
  }

  private unsandboxed(): WarmSlot[] {
    return this.slots.all.filter(({ program }) => !program.policy)
  }

  /**
   * A null is a plug-in that was opened without a state, and a push leaves it so. An `own` that is
   * undefined counts as this computer's.
   */
  private needs(slot: WarmSlot, index: number, { sha, own }: SessionState): boolean {
    const held = slot.states[index]
    return (
      own !== false && held !== null && held !== sha && this.slots.allows(slot.devices[index]!, sha)
    )
  }

  private async give(slot: WarmSlot, index: number, state: SessionState): Promise<boolean> {
    const file = state.file()
    if (file === undefined || !this.slots.isOpen(slot)) return false
    try {
      return await this.slots.giveState(slot, index, state.sha, file)
    } catch (error) {
      this.options.log?.warn("a warm instance didn't take the session's new state", {
        error: messageOf(error),
      })
      return false
    }
  }

  /** One silent beat: many plug-ins finish loading only while they run. */
  private async preload({ head, program, inst }: WarmSlot): Promise<void> {
    if (head.fromSource) return
    const { tempDir, pid } = this.options.computer
    const folder = join(tempDir, 'Kestrin', 'warm')
    const clip: RenderClip = {
      id: 'preload',
      startBeat: 0,
      out: join(folder, `preload-${pid}.wav`),
      playback: { mode: 'once', length: 1, notes: [] },
      exact: head.exact && { grid: 0, params: [], ctls: [], notes: [], steady: true },
    }
    await mkdir(folder, { recursive: true })
    try {
      // `head` was stored without clips, so the job renders this one clip and nothing else.
      await program.ask((host) => host.job(inst, jobText({ ...head, fresh: false, clips: [clip] })))
      this.stats.preloads++
    } finally {
      await rm(clip.out, { force: true })
    }
  }
}
