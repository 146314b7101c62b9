// A slot holds one clip, and a Session clip changes its scene and its track by two commands. So clips
// move in an order in which each finds its slot free, by way of a free one where they wait for each other.
import { SONG_ID, isFileRef } from '@vantoro/core'
import { textProp } from '../../context/index.ts'
import type { Findings } from './findings.ts'
import { planned } from './plan-result.ts'
import type { PlannedCommand } from './plan-result.ts'
import type { Planning } from './planning.ts'

/** By Live ids. */
interface Slot {
  track: string
  scene: string
}

interface SlotMove {
  id: string
  at: Slot
  to: Slot
  /** The commands that change its scene and its track. */
  set?: PlannedCommand
  move?: PlannedCommand
}

type Steps = (PlannedCommand | undefined)[]

const keyOf = ({ track, scene }: Slot): string => `${track} ${scene}`

/** Takes the commands that move Session clips out of the updates, and emits them. */
export function emitSlotMoves(p: Planning, found: Pick<Findings, 'updates' | 'creates'>): void {
  const { updates, creates } = found
  const moves = new Map<string, SlotMove>()
  for (const update of updates) {
    const { cmd } = update
    if (cmd.c !== 'set' && cmd.c !== 'move') continue
    const ln = p.shadow.get(cmd.id)
    const scene = textProp(ln, 'scene')
    if (!ln || ln.props.view !== 'session' || scene === undefined) continue
    const at = { track: ln.parent!, scene }
    const move = moves.get(ln.id) ?? { id: ln.id, at, to: { ...at } }
    if (cmd.c === 'set' && typeof cmd.props.scene === 'string') {
      // A new scene may wait for the person's pause.
      if (!p.willExist(p.ids.toDoc(cmd.props.scene))) {
        updates.delete(update)
        p.defer(update.docId)
        continue
      }
      move.set = update
      move.to.scene = cmd.props.scene
    } else if (cmd.c === 'move' && p.shadow.has(cmd.parent)) {
      move.move = update
      move.to.track = cmd.parent
    } else continue
    moves.set(ln.id, move)
    updates.delete(update)
  }
  // Its scene can't change before its track, where that slot may be taken, and the track is yet to come.
  for (const update of updates) {
    if (update.cmd.c !== 'move' || !moves.delete(update.cmd.id)) continue
    updates.delete(update)
    p.defer(update.docId)
  }
  if (moves.size > 0) new SlotMoves(p, moves, creates).emit()
}

class SlotMoves {
  private readonly p: Planning
  private readonly creates: Findings['creates']
  private readonly scenes: string[]
  private readonly pending = new Map<string, SlotMove>()
  /** The pending moves by the slot they go to. */
  private readonly coming = new Map<string, Set<SlotMove>>()
  /** The Session clip in every scene of a track, as the commands so far leave them. */
  private readonly clips = new Map<string, Map<unknown, string>>()

  constructor(p: Planning, moves: Map<string, SlotMove>, creates: Findings['creates']) {
    this.p = p
    this.creates = creates
    for (const clip of moves.values()) {
      this.pending.set(clip.id, clip)
      const slot = keyOf(clip.to)
      this.coming.set(slot, this.comingTo(clip.to).add(clip))
    }
    this.scenes = p.shadow
      .children(SONG_ID, 'scene')
      .map(({ id }) => id)
      .filter((id) => !p.deleting.has(id))
  }

  emit(): void {
    const { pending } = this
    this.moveAll(pending.values())
    // Those that are left wait for each other.
    while (pending.size > 0) {
      const next = pending.values().find((clip) => this.isAwaited(clip))!
      const { at } = next
      if (!this.park(next, [at.track])) this.arrive(next, this.remake(next))
      this.moveAll(this.comingTo(at))
    }
  }

  private isAwaited(clip: SlotMove): boolean {
    const coming = this.comingTo(clip.at)
    return coming.size > (coming.has(clip) ? 1 : 0)
  }

  /** Moves those whose slot is free, then whoever waited for theirs. */
  private moveAll(clips: Iterable<SlotMove>): void {
    const queue = [...clips]
    for (const clip of queue) {
      const { id, at, to } = clip
      const ahead = this.clipAt(to)
      const isBlocked = ahead !== undefined && ahead !== id && this.pending.has(ahead)
      if (isBlocked || !this.pending.has(id)) continue
      this.arrive(clip)
      queue.push(...this.comingTo(at))
    }
  }

  private arrive(clip: SlotMove, steps = this.stepsOf(clip)): void {
    const { to } = clip
    this.pending.delete(clip.id)
    this.comingTo(to).delete(clip)
    for (const step of steps) if (step) this.p.emit(step)
    this.place(clip, to)
  }

  private stepsOf(clip: SlotMove): Steps {
    const { at, to, set, move } = clip
    const isDirect =
      !move || at.scene === to.scene || !this.clipAt({ track: at.track, scene: to.scene })
    return isDirect ? [set, move] : this.detour(clip)
  }

  /** No free slot lets it through, so it is made anew. What can't be made stays where it is: Live refuses. */
  private remake({ id, set, move }: SlotMove): Steps {
    const { p } = this
    const node = p.docOf(id)!
    const { kind, file } = node.props
    if (kind !== 'midi' && !(isFileRef(file) && p.deps.filePath(file))) return [set, move]
    this.creates.push(node, ...p.doc.children(node.id))
    return [planned(node.id, { c: 'delete', id })]
  }

  /** The new scene is taken on the clip's old track, so it changes its track first. */
  private detour(clip: SlotMove): Steps {
    const { at, to } = clip
    const isFree = !this.clipAt({ track: to.track, scene: at.scene })
    const isPassable = isFree || this.park(clip, [at.track, to.track])
    return isPassable || this.clipAt(to) ? [clip.move, clip.set] : this.remake(clip)
  }

  private park(clip: SlotMove, tracks: readonly string[]): boolean {
    const scene = this.freeScene(tracks)
    if (scene === undefined) return false
    this.p.emit(this.setScene(clip.id, scene))
    clip.set ??= this.setScene(clip.id, clip.to.scene)
    this.place(clip, { track: clip.at.track, scene })
    return true
  }

  /** The first scene that is free on these tracks, and that no clip is on its way to. */
  private freeScene(tracks: readonly string[]): string | undefined {
    const isFit = (slot: Slot): boolean => !this.clipAt(slot) && this.comingTo(slot).size === 0
    return this.scenes.find((scene) => tracks.every((track) => isFit({ track, scene })))
  }

  private setScene(id: string, scene: string): PlannedCommand {
    return planned(this.p.ids.toDoc(id), { c: 'set', id, props: { scene } })
  }

  private place(clip: SlotMove, slot: Slot): void {
    if (this.clipAt(clip.at) === clip.id) this.clipsOf(clip.at.track).delete(clip.at.scene)
    this.clipsOf(slot.track).set(slot.scene, clip.id)
    clip.at = slot
  }

  private comingTo(slot: Slot): Set<SlotMove> {
    return this.coming.get(keyOf(slot)) ?? new Set()
  }

  private clipAt({ track, scene }: Slot): string | undefined {
    return this.clipsOf(track).get(scene)
  }

  private clipsOf(track: string): Map<unknown, string> {
    let clips = this.clips.get(track)
    if (!clips) {
      const staying = this.p.shadow.children(track, 'clip').filter(({ id }) => !this.p.gone.has(id))
      this.clips.set(track, (clips = new Map(staying.map(({ id, props }) => [props.scene, id]))))
    }
    return clips
  }
}
