// The ways in which a switch of Live fails, and what the person is told of each.
import { dirname } from 'node:path'
import { messageOf } from '@vantoro/core'
import { LiveProgramUnknownError } from '../../sets/index.ts'
import { NewSetError } from '../../setup/index.ts'
import { ServiceError } from '../base/index.ts'
import { baseName, manualWords } from '../texts/session-texts.ts'
import type { NewNotice } from '../types/index.ts'
import type { SwitchPlan } from './current-switch.ts'

export class OpenCancelled extends Error {}
export class OpenTimedOut extends Error {}
export class LiveStillOpen extends Error {}

export class LiveNotClosed extends Error {
  constructor(cause: unknown) {
    super("Live couldn't be asked to close", { cause })
  }
}

export class LiveNotAsked extends Error {
  constructor(cause: unknown) {
    super("Live couldn't be asked to open the Set", { cause })
  }
}

function wordsOf({ to, after, view, session }: SwitchPlan) {
  const { path, name = session.name } = view.set ?? {}
  const [live, file] = [to?.name ?? 'Live', `“${path ? baseName(path) : name}”`]
  const again = after.kind === 'resume' ? 'resume' : 'rejoin'
  const yourself = `Open ${file} in ${live} yourself (File › Open Live Set), and Home offers to ${again}`
  return { live, file, yourself, name: `“${name}”`, folder: dirname(path ?? '') }
}

export function openingStep(plan: SwitchPlan, starts: boolean): string {
  const { live, name } = wordsOf(plan)
  const what = plan.path ? name : `a new Set for “${plan.session.name}”`
  return starts ? `Starting ${live} with ${what}…` : `Opening ${what} in Live…`
}

export function timedOutNotice(plan: SwitchPlan): NewNotice {
  const { live, name, yourself, folder } = wordsOf(plan)
  return {
    level: 'warning',
    title: `${live} didn't open ${plan.path ? name : `the new Set for “${plan.session.name}”`}`,
    body: `${yourself} the session. It's in ${folder}.`,
  }
}

export function refusalOf(plan: SwitchPlan, error: unknown): ServiceError {
  if (error instanceof ServiceError) return error
  const { live, file, yourself } = wordsOf(plan)
  if (error instanceof NewSetError)
    return new ServiceError(`${error.message} ${manualWords(plan.after.kind)}`)
  if (error instanceof LiveNotClosed)
    return new ServiceError(
      `Vantoro couldn't close Live (${messageOf(error.cause)}). Close Live yourself, then try again.`,
    )
  if (error instanceof LiveNotAsked) {
    if (error.cause instanceof LiveProgramUnknownError) return new ServiceError(`${yourself} it.`)
    const what = plan.view.starts ? `start ${live}` : 'ask Live to open it'
    return new ServiceError(`Vantoro couldn't ${what} (${messageOf(error.cause)}). ${yourself} it.`)
  }
  const then = plan.after.kind === 'resume' ? 'resume the session' : 'rejoin'
  return new ServiceError(
    `Couldn't open ${file} in ${live}: open it yourself (File › Open Live Set), then ${then}.`,
  )
}
