// Tracks of another Set put into this one. Their references to scenes, returns and grooves are mapped
// to those at the same positions here.
import { Refusal, type LiveObject } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import { Copier } from './copy.ts'
import { blockOf } from './layout.ts'
import { addSendsTo } from './objects.ts'
import { takeOut } from './remove.ts'

const listOf = ({ type }: LiveObject): string => (type === 'return' ? 'returns' : 'tracks')
const withHeld = (set: OpenSet, track: LiveObject): string[] =>
  track.type === 'return' ? [track.id] : blockOf(set, track)

export class Transplant {
  private readonly here: OpenSet
  private readonly there: OpenSet
  private readonly copier: Copier

  constructor(here: OpenSet, there: OpenSet) {
    this.here = here
    this.there = there
    this.copier = new Copier(there, here)
    const { ids } = this.copier
    for (const list of ['scenes', 'returns']) {
      const own = here.tree.order(list)
      there.tree.order(list).forEach((id, i) => own[i] !== undefined && ids.set(id, own[i]))
    }
    const pool = new Map(
      here.tree.children('song', 'groove').map(({ id, props }) => [props.name, id]),
    )
    for (const { id, props } of there.tree.children('song', 'groove')) {
      const own = pool.get(props.name)
      if (own !== undefined) ids.set(id, own)
    }
  }

  /** Puts a track with what it holds before another one, or at the end. */
  insert(track: LiveObject, before: string | null): LiveObject {
    const made = withHeld(this.there, track).map(
      (id) => this.copier.copy(this.there.get(id), 'song').id,
    )
    const list = listOf(track)
    const order = this.here.tree.order(list)
    const at = before === null ? order.length : order.indexOf(before)
    if (at < 0) throw new Refusal('missing', 'The track that it goes before isn’t there')
    this.here.tree.arrange(list, order.toSpliced(at, 0, ...made))
    if (track.type === 'return') addSendsTo(this.here, made[0]!)
    return this.here.get(made[0]!)
  }

  /** The new track stands where the old one stood, in the same group. */
  replace(old: LiveObject, track: LiveObject): LiveObject {
    const order = this.here.tree.order(listOf(old))
    const next = order[order.indexOf(withHeld(this.here, old).at(-1)!) + 1] ?? null
    const { group } = old.props
    takeOut(this.here, old)
    const made = this.insert(track, next)
    if (group !== undefined) this.here.tree.set(made, 'group', group)
    return made
  }

  devices(from: LiveObject, to: LiveObject): void {
    const list = `devices:${to.id}`
    for (const id of this.here.tree.order(list)) takeOut(this.here, this.here.get(id))
    const theirs = this.there.tree.order(`devices:${from.id}`)
    this.here.tree.arrange(
      list,
      theirs.map((id) => this.copier.copy(this.there.get(id), to.id).id),
    )
  }
}
