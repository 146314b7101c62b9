// The planner's result: commands, and why it left out what it left out.
import type { FileRef } from '@vantoro/core'
import type { LiveCommand } from '../../live/index.ts'

export type PlannerCommand = Exclude<
  LiveCommand,
  { c: 'launch' | 'player' | 'shadow' | 'unshadow' }
>

export interface PlannedCommand<Command extends PlannerCommand = PlannerCommand> {
  cmd: Command
  /** The node that it serves; for a delete, the removed one. */
  docId: string
  kind: Command['c']
  /** Its cost in a batch. */
  weight: number
  /** The SHA-256 of the contents that it loads; "no blob" or "no loop" for emptied ones. */
  loads?: string
}

export interface Unsupported {
  docId: string
  code: 'unsupported' | 'live_version' | 'max_unloadable' | 'groove_file'
  message: string
}

export interface PlanNotice {
  /** Empty when it is about no single node. */
  docId: string
  code:
    | 'clipenv_native'
    | 'edition_device'
    | 'fades_native'
    | 'order_native'
    | 'param_mismatch'
    | 'preset'
    | 'retype_native'
    | 'retype_wait'
  message: string
  /** Of a notice that is told only once. */
  keys?: string[]
}

export interface NeededFile {
  docId: string
  ref: FileRef
  /** It stays in the storage's cache, and isn't put into the Set's folder. */
  cache?: boolean
}

/** All sets hold document ids. */
export interface PlanResult {
  /** In the order to send. */
  commands: PlannedCommand[]
  /** To be planned again soon. */
  deferred: Set<string>
  unsupported: Unsupported[]
  notices: PlanNotice[]
  needFiles: NeededFile[]
  /** Group tracks that lose their last track in Live, to be taken out of the document. */
  emptied: Set<string>
  /** Tracks that this plan unfreezes. */
  thawed: Set<string>
  kindWaits: Set<string>
  instrumentWaits: Set<string>
  laneWaits: Set<string>
  /** Live's last track or scene, until another is there. */
  lastWaits: Set<string>
  /** Audio clips whose file nobody has shared. */
  fileless: Set<string>
  pauseWaits: Set<string>
  freezeWaits: Set<string>
  /** Racks with a knob that somebody turned whose Live lists it otherwise. */
  layoutWaits: Set<string>
}

export const emptyPlan = (): PlanResult => ({
  commands: [],
  deferred: new Set(),
  unsupported: [],
  notices: [],
  needFiles: [],
  emptied: new Set(),
  thawed: new Set(),
  kindWaits: new Set(),
  instrumentWaits: new Set(),
  laneWaits: new Set(),
  lastWaits: new Set(),
  fileless: new Set(),
  pauseWaits: new Set(),
  freezeWaits: new Set(),
  layoutWaits: new Set(),
})

const RETYPE_WEIGHT = 4

function weightOf(cmd: PlannerCommand): number {
  if (cmd.c === 'retype') return RETYPE_WEIGHT
  if (cmd.c !== 'notes') return 1
  return (cmd.add?.length ?? 0) + (cmd.modify?.length ?? 0) + (cmd.remove?.length ?? 0)
}

export const planned = <Command extends PlannerCommand>(
  docId: string,
  cmd: Command,
  loads?: string,
): PlannedCommand<Command> => ({
  cmd,
  docId,
  kind: cmd.c,
  weight: weightOf(cmd),
  ...(loads !== undefined && { loads }),
})
