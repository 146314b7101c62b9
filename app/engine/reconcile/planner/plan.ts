// The planner's entry: a walk over the dirty nodes, then their commands in the one order that Live can
// carry out in a single pass.
import { SONG_ID } from '@vantoro/core'
import type { DocNode } from '@vantoro/core'
import { emitChildMoves } from './child-order.ts'
import { emitCreates } from './creates.ts'
import { Deletes } from './deletes.ts'
import { holdFreezes, thawFrozen } from './freezing.ts'
import { layoutCommands } from './layout.ts'
import { linkCommands } from './links.ts'
import { orderCommands } from './list-order.ts'
import { emitClipPlacements, emitLocatorMoves } from './placements.ts'
import type { PlanDeps } from './plan-deps.ts'
import type { PlanResult, PlannedCommand } from './plan-result.ts'
import { Planning } from './planning.ts'
import { emitSlotMoves } from './slot-moves.ts'
import { walk } from './walk.ts'

/** `removed` holds the dirty nodes that left the document, as they were. */
export function plan(
  dirty: Iterable<string>,
  removed: ReadonlyMap<string, DocNode>,
  deps: PlanDeps,
): PlanResult {
  const p = new Planning(deps, dirty instanceof Set ? dirty : new Set(dirty), removed)
  const found = walk(p)
  const { touched, updates } = found
  const deletes = new Deletes(p, found)

  // In another tempo Live makes clips that aren't warped longer or shorter: what is written of them comes after that.
  const tempo = updates.values().find(setsTempo)
  if (tempo && updates.delete(tempo)) p.emit(tempo)
  deletes.emitFirst()
  for (const retype of found.retypes) if (!p.deleting.has(retype.cmd.id)) p.emit(retype)

  // Each of these takes its commands out of the updates: a place is freed before it is filled.
  emitClipPlacements(p, updates)
  emitSlotMoves(p, found)
  emitLocatorMoves(p, updates)

  emitCreates(p, found)
  deletes.emitReplaced()
  for (const update of updates) p.emit(update)
  emitChildMoves(p, found.misplaced)

  // A new group changes the nesting in ways that only Live's answer tells.
  const groups = p.result.commands.some(({ cmd }) => 'members' in cmd)
  if (touched.has('track') && deps.structure && !groups) {
    for (const drag of layoutCommands(p)) {
      p.emitUnless(deps.pause, drag)
      // Live routes a track anew that enters or leaves a group, over what was written just before.
      if (isRouted(updates, drag.docId)) p.defer(drag.docId)
    }
  }
  deletes.emitLast()
  if (touched.has('track') && deps.links) for (const link of linkCommands(p)) p.emit(link)
  if (touched.has('scene')) for (const drag of orderCommands(p, 'scene')) p.emit(drag)
  if (touched.has('return')) {
    for (const drag of orderCommands(p, 'return')) p.emitUnless(deps.pause, drag)
  }

  found.contents.emit()
  thawFrozen(p)
  holdFreezes(p)
  return p.result
}

const setsTempo = ({ docId, cmd }: PlannedCommand): boolean =>
  docId === SONG_ID && cmd.c === 'set' && 'tempo' in cmd.props

const isRouted = (updates: Iterable<PlannedCommand>, track: string): boolean =>
  Iterator.from(updates).some(
    ({ docId, cmd }) => docId === track && cmd.c === 'set' && 'outType' in cmd.props,
  )
