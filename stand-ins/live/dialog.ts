// A dialog of Live's. While it blocks Live, nothing is answered and nothing reported.
import type { Live } from './live.ts'

export interface Modal {
  waiting: boolean
  what?: 'message' | 'window'
  held?: boolean
  line?: string
  since?: number
}

export class Dialog {
  state: Modal = { waiting: false }
  private release: (() => void) | null = null
  private answered: ((answer: string) => void) | null = null
  private readonly live: Live

  constructor(live: Live) {
    this.live = live
  }

  get open(): boolean {
    return this.state.waiting
  }

  /** Opens a dialog; the promise returns what the person answers. */
  ask(line: string, { held = true, what = 'message' }: Partial<Modal> = {}): Promise<string> {
    this.close('')
    this.state = { waiting: true, what, held, line, since: this.live.clock.now() }
    this.tell()
    if (held) this.release = this.live.thread.hold()
    return new Promise((resolve) => (this.answered = resolve))
  }

  close(answer: string): void {
    if (!this.open) return
    this.state = { waiting: false }
    this.tell()
    this.release?.()
    this.release = null
    this.answered?.(answer)
    this.answered = null
  }

  private tell(): void {
    this.live.script.pushNow({ t: 'modal', modal: this.state })
  }
}
