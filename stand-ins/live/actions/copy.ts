// Copies of objects with all that is in them, within a Set or from another one. Every part gets an id
// of its own, and references between the parts are rewritten to the copies.
import { envelopeId } from '@vantoro/core'
import type { LiveObject } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import { renameProps, renameTarget, type Rename } from '../set/references.ts'
import { changeInner } from './inner-devices.ts'

export class Copier {
  /** The copy's id for each original id. */
  readonly ids = new Map<string, string>()
  private readonly from: OpenSet
  private readonly to: OpenSet

  constructor(from: OpenSet, to: OpenSet) {
    this.from = from
    this.to = to
  }

  readonly rename: Rename = (id) => this.ids.get(id) ?? id

  copy(object: LiveObject, parent: string): LiveObject {
    const { from, to } = this
    const props = renameProps(object.type, structuredClone(object.props), this.rename)
    const id = this.idOf(object, parent, props.target)
    this.ids.set(object.id, id)
    const made = to.tree.add({ ...object, id, parent, props })
    if (object.inside?.chains) changeInner(to, made, '*', () => ({ id: this.to.options.newId(8) }))
    // Devices and take lanes first: clips, envelopes and lanes name them.
    const rank = ({ type }: LiveObject): number => (type === 'device' || type === 'take' ? 0 : 1)
    for (const child of from.tree.children(object.id).toSorted((a, b) => rank(a) - rank(b))) {
      const scene = child.props.scene
      if (typeof scene !== 'string' || to.tree.has(this.rename(scene))) this.copy(child, id)
    }
    for (const list of ['devices', 'takes']) {
      const order = from.tree.order(`${list}:${object.id}`)
      if (order.length > 0) to.tree.arrange(`${list}:${id}`, order.map(this.rename))
    }
    for (const lane of from.tree.lanesOf(object.id)) {
      to.tree.putLane({ ...lane, parent: id, target: renameTarget(lane.target, this.rename) })
    }
    return made
  }

  /** Tracks of another file bring the ids that it gives them. */
  private idOf({ id, type }: LiveObject, parent: string, target: unknown): string {
    if (type === 'envelope') return envelopeId(parent, target as string)
    const keeps = (type === 'track' || type === 'return') && !this.to.tree.has(id)
    return keeps ? id : this.to.options.newId(12)
  }
}
