// How a plan's commands are cut into requests, and which nodes those requests concern.
import type { DocChange, Props } from '@vantoro/core'
import { innerSlot } from '../../context/index.ts'
import type { CommandOf, IdMap } from '../../live/index.ts'
import type { PlannedCommand } from '../planner/index.ts'

export type Batch = readonly PlannedCommand[]

/** Live stands still while it works through a request, so none may be long. */
export function chunk(commands: Batch, maxCommands = 250, maxWeight = 4000): Batch[] {
  const batches: PlannedCommand[][] = []
  let weight = 0
  for (const command of commands) {
    const batch = batches.at(-1)
    if (batch && batch.length < maxCommands && weight + command.weight <= maxWeight) {
      batch.push(command)
      weight += command.weight
    } else {
      batches.push([command])
      weight = command.weight
    }
  }
  return batches
}

/** The document ids that a command serves: for notes, their clip and each of them. */
export function nodesServed(ids: IdMap, { cmd, docId }: PlannedCommand): string[] {
  if (cmd.c !== 'notes') return [docId]
  const { add = [], modify = [], remove = [] } = cmd
  const notes = [...add, ...modify].map(({ id }) => id).concat(remove)
  return [docId, ...notes.map((id) => ids.toDoc(id))]
}

/** The document ids of the objects that a command brings into Live. */
export function nodesMade(ids: IdMap, { cmd, docId }: PlannedCommand): string[] {
  if (cmd.c === 'notes') return cmd.add?.map(({ id }) => ids.toDoc(id)) ?? []
  return cmd.c === 'create' || (cmd.c === 'envelope' && cmd.points !== null) ? [docId] : []
}

/** The Live id of the existing object that a command changes, moves or deletes. */
export function targetOf(cmd: PlannedCommand['cmd']): string | undefined {
  if (cmd.c === 'notes' || cmd.c === 'envelope') return cmd.clip
  const hasTarget = cmd.c === 'set' || cmd.c === 'move' || cmd.c === 'delete' || cmd.c === 'blobset'
  return hasTarget ? cmd.id : undefined
}

/** Under which name the plug-in that gets a state is known to its manager. */
export const slotOf = (docId: string, { inner }: CommandOf<'pstate'>): string =>
  inner === undefined ? docId : innerSlot(docId, inner)

/** The nodes of a run whose commands Live hasn't answered yet. */
export class InFlight {
  private readonly ids: IdMap
  private readonly answeredOne: (beganAt: number) => void
  /** By node: the last batch that serves it, and the batch that makes it. */
  private readonly served = new Map<string, number>()
  private readonly made = new Map<string, number>()
  private answered = 0
  /** Changed meanwhile, with the values before: a planned command writes what is out of date. */
  private readonly overtaken = new Map<string, Props>()

  constructor(ids: IdMap, answeredOne: (beganAt: number) => void) {
    this.ids = ids
    this.answeredOne = answeredOne
  }

  start(batches: readonly Batch[]): void {
    for (const [index, batch] of batches.entries()) {
      for (const planned of batch) {
        for (const id of nodesServed(this.ids, planned)) this.served.set(id, index)
        for (const id of nodesMade(this.ids, planned)) this.made.set(id, index)
      }
    }
  }

  noteAnswered(beganAt: number): void {
    this.answered++
    this.answeredOne(beganAt)
  }

  nodes(): Iterable<string> {
    return this.served.keys()
  }

  isMaking(docId: string): boolean {
    return (this.made.get(docId) ?? -1) >= this.answered
  }

  isUnanswered(docId: string): boolean {
    return (this.served.get(docId) ?? -1) >= this.answered
  }

  noteChange(change: DocChange): void {
    const before = this.overtake('node' in change ? change.node.id : change.id)
    if (change.kind !== 'set') return
    // A group is made around the tracks that it holds.
    if (change.key === 'group')
      for (const group of [change.prev, change.value]) this.overtake(group)
    if (!before || change.prev === undefined) return
    if (!Object.hasOwn(before, change.key)) before[change.key] = change.prev
  }

  /** By document id: values on their way into Live that the session has replaced since. */
  outdated(): Record<string, Props> {
    const entries = [...this.overtaken].filter(
      ([id, before]) => this.isUnanswered(id) && Object.keys(before).length > 0,
    )
    return Object.fromEntries(entries.map(([id, before]) => [id, { ...before }]))
  }

  isOvertaken(docId: string): boolean {
    return this.overtaken.has(docId)
  }

  /** Ends the run, and returns the nodes that are to be planned again. */
  end(): string[] {
    const overtaken = [...this.overtaken.keys()]
    for (const collection of [this.served, this.made, this.overtaken]) collection.clear()
    this.answered = 0
    return overtaken
  }

  /** The values before, to add to; undefined unless a command serves the node. */
  private overtake(docId: unknown): Props | undefined {
    if (typeof docId !== 'string' || !this.isUnanswered(docId)) return undefined
    const before = this.overtaken.get(docId) ?? {}
    this.overtaken.set(docId, before)
    return before
  }
}
