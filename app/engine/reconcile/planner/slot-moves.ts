// A slot holds one clip, and a Session clip changes its scene and its track by two commands. So clips
// move in an order in which each finds its slot free, by way of a free one where they wait for each other.
import { SONG_ID } from '@vantoro/core'
import { textProp } from '../../context/index.ts'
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

const sameSlot = (a: Slot, b: Slot): boolean => a.track === b.track && a.scene === b.scene

/** Takes the commands that move Session clips out of the updates, and emits them. */
export function emitSlotMoves(p: Planning, updates: Set<PlannedCommand>): void {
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
  if (moves.size > 0) new SlotMoves(p, [...moves.values()]).emit()
}

class SlotMoves {
  private readonly p: Planning
  private readonly pending: SlotMove[]
  private readonly scenes: string[]
  /** The scene of every Session clip of a track, as the commands so far leave them. */
  private readonly clips = new Map<string, Map<string, unknown>>()

  constructor(p: Planning, moves: SlotMove[]) {
    this.p = p
    this.pending = moves
    this.scenes = p.shadow
      .children(SONG_ID, 'scene')
      .map(({ id }) => id)
      .filter((id) => !p.deleting.has(id))
  }

  emit(): void {
    const { pending } = this
    const blocks = (one: SlotMove, other: SlotMove): boolean =>
      one !== other && sameSlot(one.at, other.to)
    while (pending.length > 0) {
      let next = pending.find((move) => !pending.some((other) => blocks(other, move)))
      if (!next) {
        next = pending.find((move) => pending.some((other) => blocks(move, other)))!
        // Without a free scene Live refuses, and every clip stays where it is.
        if (this.park(next, [next.at.track])) continue
      }
      pending.splice(pending.indexOf(next), 1)
      this.arrive(next)
    }
  }

  private arrive(clip: SlotMove): void {
    const { at, to, set, move } = clip
    const isDirect = !move || at.scene === to.scene || this.isFree(at.track, to.scene)
    for (const step of isDirect ? [set, move] : this.detour(clip)) if (step) this.p.emit(step)
    this.place(clip, to)
  }

  /** The new scene is taken on the clip's old track, so it changes its track first. */
  private detour(clip: SlotMove): (PlannedCommand | undefined)[] {
    const { at, to } = clip
    const ahead = this.clipAt({ track: to.track, scene: at.scene })
    if (!ahead || this.park(clip, [at.track, to.track])) return [clip.move, clip.set]
    // No scene is free on both tracks: the clip in its way on one of them steps aside and returns.
    const aside = this.freeScene([to.track], to.scene)
    if (aside) {
      return [this.setScene(ahead, aside), clip.move, clip.set, this.setScene(ahead, at.scene)]
    }
    const beside = this.clipAt({ track: at.track, scene: to.scene })
    const away = this.freeScene([at.track])
    if (!beside || !away) return [clip.move, clip.set]
    return [this.setScene(beside, away), clip.set, clip.move, this.setScene(beside, to.scene)]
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
  private freeScene(tracks: readonly string[], except?: string): string | undefined {
    const isWanted = (slot: Slot): boolean => this.pending.some(({ to }) => sameSlot(to, slot))
    return this.scenes.find(
      (scene) =>
        scene !== except &&
        tracks.every((track) => this.isFree(track, scene) && !isWanted({ track, scene })),
    )
  }

  private setScene(id: string, scene: string): PlannedCommand {
    return planned(this.p.ids.toDoc(id), { c: 'set', id, props: { scene } })
  }

  private place(clip: SlotMove, slot: Slot): void {
    this.clipsOf(clip.at.track).delete(clip.id)
    this.clipsOf(slot.track).set(clip.id, slot.scene)
    clip.at = slot
  }

  private isFree(track: string, scene: string): boolean {
    return this.clipAt({ track, scene }) === undefined
  }

  private clipAt({ track, scene }: Slot): string | undefined {
    return [...this.clipsOf(track)].find(([, taken]) => taken === scene)?.[0]
  }

  private clipsOf(track: string): Map<string, unknown> {
    let clips = this.clips.get(track)
    if (!clips) {
      const staying = this.p.shadow.children(track, 'clip').filter(({ id }) => !this.p.gone.has(id))
      this.clips.set(track, (clips = new Map(staying.map(({ id, props }) => [id, props.scene]))))
    }
    return clips
  }
}
