// Injected refusals, so that a test can simulate a busy Live.
import { Refusal } from './set/objects.ts'

interface Planned {
  kind: string
  code: string
  times: number
}

export class Refusals {
  private planned: Planned[] = []

  /** The next `times` acts of this kind are refused with the code; 0 ends what was planned. */
  plan(kind: string, code: string, times = 1): void {
    if (times > 0) this.planned.push({ kind, code, times })
    else this.planned = this.planned.filter((one) => one.kind !== kind)
  }

  next(...kinds: string[]): Refusal | null {
    const plan = this.planned.find(({ kind }) => kinds.includes(kind))
    if (!plan) return null
    if (--plan.times <= 0) this.planned = this.planned.filter((one) => one !== plan)
    return new Refusal(plan.code, `Live refuses it: ${plan.code}`)
  }
}
