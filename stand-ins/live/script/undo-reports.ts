// Live's undo history as the script reports it: each report lists the steps made since the one before,
// and says up to which step that one had counted.
import type { History, Step } from '../set/history.ts'
import type { Message } from './client.ts'

const MOST_STEPS = 64

export class UndoReports {
  on = false
  private seq = 0
  private reportedSerial = 0
  private last: { seq: number; serial: number } | null = null

  start(on: boolean, history: History): void {
    this.on = on
    this.last = null
    this.reportedSerial = history.serial
  }

  report(history: History): Message {
    const top = history.top('undo')
    const redo = history.top('redo')
    const steps = history.since(this.reportedSerial).slice(-MOST_STEPS)
    const ack = this.last
    this.reportedSerial = history.serial
    this.last = { seq: ++this.seq, serial: history.serial }
    return {
      ...this.last,
      top: top?.serial ?? 0,
      redo: redo?.serial ?? 0,
      open: history.open,
      steps: steps.map(({ serial, kind, text }: Step) => ({ serial, kind, text })),
      ...(ack && { ack }),
      ...(top && { topText: top.text }),
      ...(redo && { redoText: redo.text }),
    }
  }
}
