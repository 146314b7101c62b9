// A frozen track refuses most changes of its clips. The plan's last two passes unfreeze a track before
// such changes, and freeze one only when nothing more is to be done in it.
import { laneOf } from '@vantoro/core'
import type { LiveNode } from '../../live/index.ts'
import { noteIdsOf } from './clip-contents.ts'
import { planned } from './plan-result.ts'
import type { PlannedCommand, PlannerCommand } from './plan-result.ts'
import type { Planning } from './planning.ts'
import { MAX_DEPTH } from './track-tree.ts'

/** What Live takes on a whole Arrangement clip of a frozen track. */
const FROZEN_CLIP_KEYS: ReadonlySet<string> = new Set(['name', 'color', 'start'])

/** A command works inside this track, by its Live id; `thaws` when a frozen one would refuse it. */
interface Work {
  track: string
  thaws: boolean
}

const isWholeClip = (ln: LiveNode | undefined): boolean =>
  ln?.type === 'clip' && ln.props.view === 'arrangement' && laneOf(ln) === ''

function workOf(p: Planning, cmd: PlannerCommand): Work[] {
  const parentOf = (id: string): string | null =>
    p.shadow.get(id)?.parent ?? p.created.get(id) ?? null
  const within = (start: string | null, thaws: boolean): Work[] => {
    for (let at = start, depth = 0; at !== null && depth < MAX_DEPTH; at = parentOf(at), depth++) {
      if (p.shadow.get(at)?.type === 'track') return [{ track: at, thaws }]
    }
    return []
  }
  // What changes its track in this plan is worked on in both.
  const tracksOf = (id: string, thaws: boolean): Work[] => [
    ...within(parentOf(id), thaws),
    ...within(p.moved.get(id) ?? null, thaws),
  ]
  switch (cmd.c) {
    case 'create':
      return 'parent' in cmd ? within(cmd.parent, cmd.type === 'clip') : []
    case 'notes':
    case 'envelope':
      return tracksOf(cmd.clip, true)
    case 'set': {
      const ln = p.shadow.get(cmd.id)
      const isTaken =
        isWholeClip(ln) && Object.keys(cmd.props).every((key) => FROZEN_CLIP_KEYS.has(key))
      return tracksOf(cmd.id, ln?.type === 'clip' && !isTaken)
    }
    case 'move': {
      const source = parentOf(cmd.id)
      const thaws = isWholeClip(p.shadow.get(cmd.id))
      return [...within(source, false), ...(cmd.parent === source ? [] : within(cmd.parent, thaws))]
    }
    case 'delete':
    case 'pstate':
    case 'blobset':
    case 'loopset':
    case 'clipcopy':
      return within(parentOf(cmd.id), false)
    default:
      return []
  }
}

export function thawFrozen(p: Planning): void {
  const { result, deps } = p
  const work = new Map(result.commands.map((command) => [command, workOf(p, command.cmd)]))
  const thawing = new Set<string>()
  for (const { track, thaws } of [...work.values()].flat()) {
    if (thaws && p.shadow.prop(track, 'frozen') === true) thawing.add(track)
  }
  for (const track of thawing) if (deps.thawLimit?.(p.ids.toDoc(track))) thawing.delete(track)
  if (thawing.size === 0) return

  const unfrozen = new Set(
    result.commands.flatMap(({ cmd }) =>
      cmd.c === 'set' && cmd.props.frozen === false ? cmd.id : [],
    ),
  )
  const thaw = (id: string): PlannedCommand[] => {
    const docId = p.ids.toDoc(id)
    result.thawed.add(docId)
    if (p.doc.get(docId)?.props.frozen === true) result.freezeWaits.add(docId)
    if (unfrozen.has(id)) return []
    unfrozen.add(id)
    return [planned(docId, { c: 'set', id, props: { frozen: false } })]
  }
  result.commands = result.commands.flatMap((command) => {
    const tracks = work.get(command)!.filter(({ track }) => thawing.has(track))
    if (tracks.length === 0) return command
    const { cmd, docId } = command
    const waits = deps.pause ? result.pauseWaits : result.deferred
    waits.add(docId)
    if (cmd.c === 'notes') for (const id of noteIdsOf(cmd)) waits.add(p.ids.toDoc(id))
    const waitsForShare = tracks.some(
      ({ track }) => deps.heldBack?.(p.ids.toDoc(track), 'frozen') === true,
    )
    return deps.pause || waitsForShare ? [] : tracks.flatMap(({ track }) => thaw(track))
  })
}

export function holdFreezes(p: Planning): void {
  const { result } = p
  const freezes: PlannedCommand[] = []
  let busy: ReadonlySet<string> | undefined
  const others = result.commands.flatMap((command) => {
    const { cmd, docId } = command
    if (cmd.c !== 'set' || cmd.props.frozen !== true) return command
    busy ??= busyTracks(p)
    if (busy.has(docId) || p.deps.saveFirst?.() || lacksContents(p, docId)) {
      result.freezeWaits.add(docId)
    } else freezes.push(planned(docId, { c: 'set', id: cmd.id, props: { frozen: true } }))
    const { frozen: _, ...props } = cmd.props
    return Object.keys(props).length > 0 ? planned(docId, { ...cmd, props }) : []
  })
  result.commands = others.concat(freezes)
}

/** The document ids of the nodes in which something is being done, or waits to be. */
function busyTracks(p: Planning): Set<string> {
  const { commands, deferred, pauseWaits, needFiles } = p.result
  const busy = new Set(
    commands.flatMap(({ cmd }) => workOf(p, cmd).map(({ track }) => p.ids.toDoc(track))),
  )
  const parentOf = (id: string): string | null =>
    (p.doc.get(id) ?? p.removed.get(id))?.parent ?? null
  for (const id of [...deferred, ...pauseWaits, ...needFiles.map(({ docId }) => docId)]) {
    for (let at = parentOf(id); at !== null && !busy.has(at); at = parentOf(at)) busy.add(at)
  }
  return busy
}

/** Whether a clip, a take lane or a device of the track is yet to come. */
function lacksContents(p: Planning, track: string): boolean {
  return p.doc.children(track).some((dn) => {
    if (dn.type === 'lane' || p.inLive(dn.id) || p.hasFailed(dn)) return false
    return !p.laneLosers(track).has(dn.id) && !p.deps.keptOut?.(dn.id)
  })
}
