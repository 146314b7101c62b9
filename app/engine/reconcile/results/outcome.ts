// One command with Live's result for it, as the rules and handlers of results see it.
import type { DocNode } from '@vantoro/core'
import type { CommandKind, CommandOf, CommandResult, LiveNode } from '../../live/index.ts'
import type { Work } from '../dirty-set.ts'
import type { PlannedCommand } from '../planner/index.ts'

export interface Outcome extends PlannedCommand {
  result: CommandResult
  /** Absent when the document has lost it. */
  node: DocNode | undefined
  /** The object that the command changes, moves or deletes, as it was before the batch. */
  before: LiveNode | undefined
  work: Work
  /** It failed for want of the storage folder, and is planned again when that is back. */
  forFolder: boolean
}

export type OutcomeOf<Kind extends CommandKind> = Outcome & { cmd: CommandOf<Kind> }

export const isOf = <Kind extends CommandKind>(
  outcome: Outcome,
  kind: Kind,
): outcome is OutcomeOf<Kind> => outcome.cmd.c === kind

/** The text of the first warning on one of the topics, without its topic. */
export function warningOn({ warnings }: CommandResult, ...topics: string[]): string | undefined {
  const warning = warnings?.find((text) => topics.some((topic) => text.startsWith(`${topic}: `)))
  return warning?.slice(warning.indexOf(': ') + 2)
}
