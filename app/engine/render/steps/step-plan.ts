// Who renders which step of a chain when no one peer has all of its plug-ins. Every peer works out the
// same plan from the same presence.
import { compareText } from '@vantoro/core'
import type { StepMaker, StepPlan } from './types.ts'

/** The stretches of consecutive true flags, both ends included. */
export function lackingRuns(lacks: readonly boolean[]): { from: number; to: number }[] {
  const runs: { from: number; to: number }[] = []
  for (const [index, isLacking] of lacks.entries()) {
    if (!isLacking) continue
    const last = runs.at(-1)
    if (last?.to === index - 1) last.to = index
    else runs.push({ from: index, to: index })
  }
  return runs
}

/** The peer who can render the longest row of plug-ins up to a step comes first. */
export function planSteps(
  devices: readonly string[],
  peers: readonly { id: string; can: ReadonlySet<string> }[],
): StepPlan {
  const plan: StepPlan = []
  for (const m of devices.keys()) {
    const makers = peers.flatMap(({ id, can }): StepMaker[] => {
      const from = devices.slice(0, m + 1).findLastIndex((device) => !can.has(device))
      return from < 0 || (from < m && plan[from]!.length > 0) ? [{ id, from }] : []
    })
    plan.push(makers.sort((a, b) => a.from - b.from || compareText(a.id, b.id)))
  }
  return plan
}

/** The wanted steps that have a maker, with the steps that they are rendered on from; ascending. */
export function stepsToMake(plan: StepPlan, wanted: Iterable<number>): number[] {
  const steps = new Set<number>()
  for (let step of wanted) {
    for (let maker = plan[step]?.[0]; maker; maker = plan[step]?.[0]) {
      steps.add(step)
      step = maker.from
    }
  }
  return [...steps].sort((a, b) => a - b)
}
