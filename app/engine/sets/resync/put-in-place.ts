// Compares this Live's Set with a collaborator's copy, has Live load what differs, and compares again.
import { isPlainObject } from '@vantoro/core'
import type { ResyncedTracks } from '../../live/index.ts'
import type { ComparedSets } from './compared-sets.ts'
import { planResync } from './plan-resync.ts'
import type { ResyncStep } from './plan-resync.ts'
import type { LeftElement, ResyncContext, ResyncHooks, ResyncOutcome } from './types.ts'

const ROUNDS = 2

export interface PutOptions extends Pick<ResyncHooks, 'pause'> {
  bridge: ResyncContext['bridge']
  /** The file that holds the copy. */
  path: string
  /** Compares this Live's Set, as it is now, with the copy. */
  compare(): Promise<ComparedSets>
  rounds: number | undefined
}

/** Fills in `outcome` as it goes. */
export async function compareAndPut(outcome: ResyncOutcome, options: PutOptions): Promise<void> {
  const { bridge, rounds = ROUNDS } = options
  let left: LeftElement[] = []
  let compared = await options.compare()
  for (let round = 0; round < Math.max(1, rounds) && !compared.report.equal; round++) {
    const info = await bridge.alsInfo().catch(() => undefined)
    const plan = planResync({
      ...compared,
      idAt: (position) => info?.flat?.[position] ?? null,
      chains: info?.alsDevices === true,
    })
    left = plan.left
    // A new return gives every track a send, so what else differs shows only once it is there.
    const newReturns = plan.steps.filter(({ what, entry }) => what === 'insert' && entry.ret)
    const steps = newReturns.length > 0 ? newReturns : plan.steps
    if (steps.length === 0) break

    const answer = await putInPlace(steps, options)
    count(outcome, steps, answer)
    compared = await options.compare()
    if (steps.length === plan.steps.length || answer.replaced.length === 0) break
  }

  const { report, lines } = compared
  const different = new Set(
    report.elements.flatMap((one) => (one.state === 'equal' ? [] : one.key)),
  )
  outcome.ok = outcome.same = report.equal
  outcome.otherIds = report.otherIds
  outcome.left = left.filter(({ key }) => different.has(key))
  outcome.remaining = report.equal ? [] : lines
}

/** Live is paired again afterwards, whether or not it loaded anything. */
function putInPlace(steps: readonly ResyncStep[], options: PutOptions): Promise<ResyncedTracks> {
  const entries = steps.map(({ entry }) => entry)
  const resume = options.pause()
  return options.bridge.resyncTracks(options.path, entries).finally(resume)
}

function count(outcome: ResyncOutcome, steps: readonly ResyncStep[], answer: ResyncedTracks): void {
  const stepOf = (src: unknown): ResyncStep | undefined =>
    steps.find(({ entry }) => entry.src === src)
  outcome.undoSteps += answer.undoSteps ?? 0
  for (const { src, devices, main } of answer.replaced.filter(isPlainObject)) {
    if (devices && main) outcome.mainDevices = true
    else if (devices) outcome.returnContents = (outcome.returnContents ?? 0) + 1
    else if (stepOf(src)?.what === 'insert') outcome.inserted++
    else outcome.replaced++
  }
  // When Live refuses the whole request, it lists no step.
  const refused = !answer.ok && answer.replaced.length + answer.failed.length === 0
  const failures = refused
    ? steps.map(({ entry }) => ({ ...answer, src: entry.src }))
    : answer.failed.filter(isPlainObject)
  for (const { src, reason, code } of failures) {
    const name = stepOf(src)?.name ?? `track ${Number(src) + 1}`
    const why = [reason, code].find((text) => typeof text === 'string') ?? 'failed'
    if (!outcome.failed.some((one) => one.name === name)) outcome.failed.push({ name, why })
  }
}
