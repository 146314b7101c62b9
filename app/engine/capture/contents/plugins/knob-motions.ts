// A knob that keeps moving while nobody is at the plug-in is moved by the plug-in itself, as by an LFO.
import type { Clock } from '@vantoro/core'
import type { KnobMotions } from '../../../context/index.ts'

const MOVE_GAP_MS = 1000
const MOVE_SPAN_MS = 8000
const MOVE_QUIET_MS = 3000

interface Motion {
  docId: string
  key: string
  since: number
  last: number
}

const isOwn = ({ since, last }: Motion): boolean => last - since >= MOVE_SPAN_MS

export class Motions implements KnobMotions {
  private readonly clock: Clock
  private readonly motions = new Map<string, Motion>()

  constructor(clock: Clock) {
    this.clock = clock
  }

  noteKnobMove(docId: string, key: string, attended: boolean): boolean {
    const now = this.clock.monotonic()
    const before = this.motions.get(`${docId} ${key}`)
    const goesOn = before && !attended && now - before.last <= MOVE_GAP_MS
    const motion = { docId, key, since: goesOn ? before.since : now, last: now }
    this.motions.set(`${docId} ${key}`, motion)
    return isOwn(motion)
  }

  movesByItself(docId: string, key: string): boolean {
    const motion = this.motions.get(`${docId} ${key}`)
    return motion !== undefined && isOwn(motion) && !this.hasStopped(motion)
  }

  anyMotion(): boolean {
    return [...this.motions.values()].some(isOwn)
  }

  motionsStopped(): { docId: string; key: string }[] {
    const stopped: { docId: string; key: string }[] = []
    for (const [id, motion] of this.motions) {
      if (!this.hasStopped(motion)) continue
      this.motions.delete(id)
      if (isOwn(motion)) stopped.push({ docId: motion.docId, key: motion.key })
    }
    return stopped
  }

  private hasStopped({ last }: Motion): boolean {
    return this.clock.monotonic() - last >= MOVE_QUIET_MS
  }
}
