// Changes in reverse. Objects that come back may get new ids; whatever names them follows.
import type { Json } from '@vantoro/core'
import type { Change, LiveObject } from './objects.ts'
import { renameKey, renameProps, renameTarget, renameValue } from './references.ts'
import type { Tree } from './tree.ts'

/** The id under which a removed object returns; its parent and properties are up to date already. */
export type RestoreId = (object: LiveObject) => string

export class Reverser {
  private readonly renamed = new Map<string, string>()
  private readonly restoreId: RestoreId
  private tree: Tree | null = null

  constructor(restoreId: RestoreId) {
    this.restoreId = restoreId
  }

  run(changes: readonly Change[], tree: Tree): void {
    this.tree = tree
    for (let i = changes.length - 1; i >= 0; i--) this.reverse(changes[i]!, tree)
  }

  private readonly currentId = (id: string): string => {
    // The app may have made the object again under a former id.
    const next = this.tree?.has(id) ? undefined : this.renamed.get(id)
    return next === undefined ? id : this.currentId(next)
  }

  private reverse(change: Change, tree: Tree): void {
    switch (change.what) {
      case 'added':
        tree.remove(this.currentId(change.object.id))
        return
      case 'removed':
        this.bringBack(change.object, tree)
        return
      case 'ordered': {
        const key = change.key.replace(/:(.+)$/, (_, id: string) => ':' + this.currentId(id))
        tree.arrange(key, change.before.map(this.currentId))
        return
      }
      case 'lane': {
        const { parent, target } = change.before ?? change.after!
        const place = {
          parent: this.currentId(parent),
          target: renameTarget(target, this.currentId),
        }
        const present = tree.lane(place.parent, place.target)
        if (change.before) tree.putLane({ ...change.before, ...place })
        else if (present) tree.dropLane(present)
        return
      }
      case 'set':
      case 'moved':
      case 'inside':
        this.restore(change, tree)
    }
  }

  private restore(change: Change & { what: 'set' | 'moved' | 'inside' }, tree: Tree): void {
    const object = tree.get(this.currentId(change.object.id))
    if (!object) return
    if (change.what === 'moved') {
      tree.move(object, change.before === null ? null : this.currentId(change.before))
    } else if (change.what === 'inside') tree.fill(object, change.before)
    else {
      const { key, before } = change
      const value: Json | undefined =
        before === undefined ? undefined : renameValue(object.type, key, before, this.currentId)
      tree.set(object, renameKey(key, this.currentId), value)
    }
  }

  private bringBack(object: LiveObject, tree: Tree): void {
    const returning: LiveObject = {
      ...object,
      parent: object.parent === null ? null : this.currentId(object.parent),
      props: renameProps(object.type, object.props, this.currentId),
    }
    // A take ends as it is deleted.
    if (returning.props._recording) returning.props._recording = false
    returning.id = this.restoreId(returning)
    const latest = this.currentId(object.id)
    if (returning.id !== latest) this.renamed.set(latest, returning.id)
    tree.add(returning)
  }
}
