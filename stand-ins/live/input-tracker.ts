// The person's input as the script sees it: whether a control is held, and whether anything was touched
// within the last second.
import type { Cancel } from '@vantoro/core'
import type { Live } from './live.ts'

export interface Input {
  says: boolean
  busy: boolean
  held: boolean
  front: boolean
}

const IDLE_MS = 1000

export class InputTracker {
  input: Input = { says: true, busy: false, held: false, front: true }
  private idle: Cancel | null = null
  private readonly live: Live

  constructor(live: Live) {
    this.live = live
  }

  hold(): void {
    this.idle?.()
    this.idle = null
    this.tell({ busy: true, held: true })
  }

  release(): void {
    this.tell({ held: false })
    this.idle?.()
    this.idle = this.live.clock.after(IDLE_MS, () => this.tell({ busy: false }))
  }

  /** Live's window comes to the front, or another program's does. */
  look(front: boolean): void {
    this.tell({ front })
  }

  close(): void {
    this.idle?.()
  }

  private tell(change: Partial<Input>): void {
    const input = { ...this.input, ...change }
    const same = (Object.keys(input) as (keyof Input)[]).every(
      (key) => input[key] === this.input[key],
    )
    this.input = input
    if (!same) this.live.script.push({ t: 'input', input })
  }
}
