// Commands that Live will refuse whatever they are: so a test sees what comes of a busy Live.
import { Refusal } from './set/objects.ts'

interface Planned {
  kind: string
  code: string
  times: number
}

export class Refusals {
  private planned: Planned[] = []

  /** The next `times` commands of this kind ("any" for all) are refused with the code. */
  plan(kind: string, code: string, times = 1): void {
    this.planned.push({ kind, code, times })
  }

  next(kind: string): Refusal | null {
    const plan = this.planned.find((one) => one.kind === kind || one.kind === 'any')
    if (!plan) return null
    if (--plan.times <= 0) this.planned = this.planned.filter((one) => one !== plan)
    return new Refusal(plan.code, `Live refuses it: ${plan.code}`)
  }
}
