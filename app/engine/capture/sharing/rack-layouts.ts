// Which plug-ins sit where in each rack, and sat in the last few layouts for which the session had its
// sounds. Live names an inner object anew in every run, and whenever contents are loaded into the rack.
import { keepLatest } from '@vantoro/core'
import type { NestedSound } from '@vantoro/core'
import type { InnerPlugin, SoundPlace } from '../../context/index.ts'

const LAYOUTS_KEPT = 6

/** From the id of an inner object to its path. */
type Places = ReadonlyMap<string, string>

interface Rack {
  /** The run of Live and the object in it. */
  object: string
  sig: string
  makeUp: string
  inners: readonly InnerPlugin[]
  /** By signature, the oldest first. */
  layouts: Map<string, readonly InnerPlugin[]>
}

const placesOf = (inners: readonly InnerPlugin[]): Places =>
  new Map(inners.filter(({ object }) => object).map(({ object, path }) => [object, path]))

const makeUpOf = (sig: string, inners: readonly InnerPlugin[]): string =>
  `${sig}|${inners.map(({ path, object }) => `${path}=${object}`).join()}`

/**
 * The layouts of a rack whose Set was opened again, with the new objects, if each plug-in is where it was.
 * Of two that have one name, only their states tell which is which.
 */
function reopened(
  was: Rack | undefined,
  sig: string,
  now: readonly InnerPlugin[],
): Rack['layouts'] {
  const objects = new Map<string, string>()
  for (const { path, name, value, object } of was?.inners ?? []) {
    const inner = now.find((other) => other.path === path)
    const hasTwin = now.some((other) => other.name === name && other !== inner)
    if (inner?.name !== name || (hasTwin && inner.value !== value)) return new Map()
    objects.set(object, inner.object)
  }
  const follow = (inner: InnerPlugin): InnerPlugin => ({
    ...inner,
    object: objects.get(inner.object) ?? '',
  })
  const layouts = was?.sig === sig ? was.layouts : []
  return new Map(Array.from(layouts, ([layout, inners]) => [layout, inners.map(follow)]))
}

export class RackLayouts {
  private readonly racks = new Map<string, Rack>()

  /**
   * Notes the rack as it is now, `object` being Live's run and the rack in it. When its plug-ins changed
   * since the last time, gives the new path of each by its former one. `isUnshared`: the session lacks what
   * was changed in the rack.
   */
  note(
    docId: string,
    object: string,
    sig: string,
    inners: readonly InnerPlugin[],
    isUnshared: boolean,
  ): 'new object' | 'as before' | ReadonlyMap<string, string> {
    const makeUp = makeUpOf(sig, inners)
    const known = this.racks.get(docId)
    // In a Set that was opened again every plug-in is a new object. Taken for a rearrangement, that would
    // put the saved sounds in the place of the session's.
    const was = known?.object === object ? known : undefined
    // But the session may still lack a rearrangement with which the Set was saved.
    const layouts = was?.layouts ?? reopened(isUnshared ? known : undefined, sig, inners)
    this.racks.set(docId, { object, sig, makeUp, inners, layouts })
    if (!was) {
      const session = [...layouts].at(-1)
      const isRearranged = session && makeUpOf(...session) !== makeUp
      return isRearranged ? new Map(inners.map(({ path }) => [path, path])) : 'new object'
    }
    if (!was.sig || was.makeUp === makeUp) return 'as before'
    const now = placesOf(inners)
    const moved = [...placesOf(was.inners)].flatMap(([id, path]) => {
      const place = now.get(id)
      return place === undefined ? [] : [[path, place] as const]
    })
    return new Map(moved)
  }

  /**
   * The session's sounds are for the rack as it is now. Two layouts that differ only in which plug-in sits
   * where have one signature, so the one before a rearrangement stands until its sounds have moved.
   */
  keep(docId: string): void {
    const { sig, inners, layouts } = this.racks.get(docId) ?? {}
    if (sig && inners && layouts) keepLatest(layouts, sig, inners, LAYOUTS_KEPT)
  }

  /** Whether each plug-in sits where the session has its sound. */
  isSessions(docId: string): boolean {
    const { layouts, makeUp } = this.racks.get(docId) ?? {}
    const session = [...(layouts ?? [])].at(-1)
    return session !== undefined && makeUpOf(...session) === makeUp
  }

  /** The layout for which the session has the rack's sounds. */
  sessionSig(docId: string): string | undefined {
    return [...(this.racks.get(docId)?.layouts.keys() ?? [])].at(-1)
  }

  /** Where the session has the sound of the inner object, if it was there before the rack was rearranged. */
  placeInSession(docId: string, object: string): SoundPlace | undefined {
    const sig = this.sessionSig(docId)
    const path = sig && this.placeIn(docId, sig, object)
    return path ? { sig, path } : undefined
  }

  forget(docId: string): void {
    this.racks.delete(docId)
  }

  /** The path that the inner object had in the layout. */
  placeIn(docId: string, sig: string, object: string): string | undefined {
    return placesOf(this.layoutOf(docId, sig)).get(object)
  }

  /** Where the plug-in that had this place is among those of `now`. */
  placeNow(docId: string, was: NestedSound, now: readonly InnerPlugin[]): string | undefined {
    return placesOf(now).get(this.pluginAt(docId, was)?.object ?? '')
  }

  /**
   * The same for a collaborator's contents, in which every plug-in is a new object. Of several with one
   * name it gives the one whose turn it was: a guess, but without it the sound would be lost.
   */
  placeByName(docId: string, was: NestedSound, now: readonly InnerPlugin[]): string | undefined {
    const name = this.pluginAt(docId, was)?.name
    if (!name || this.follows(docId, was.sig, now)) return undefined
    const namesakes = (inners: readonly InnerPlugin[]): string[] =>
      inners.filter((inner) => inner.name === name).map(({ path }) => path)
    const turn = namesakes(this.layoutOf(docId, was.sig)).indexOf(was.path)
    const places = namesakes(now)
    return places[turn] ?? places.at(-1)
  }

  /** Whoever rearranged the rack knows where each plug-in of the layout is now, and which are gone. */
  follows(docId: string, sig: string, now: readonly InnerPlugin[]): boolean {
    const places = placesOf(now)
    return this.layoutOf(docId, sig).some(({ object }) => places.has(object))
  }

  private pluginAt(docId: string, { sig, path }: NestedSound): InnerPlugin | undefined {
    return this.layoutOf(docId, sig).find((inner) => inner.path === path)
  }

  private layoutOf(docId: string, sig: string): readonly InnerPlugin[] {
    return this.racks.get(docId)?.layouts.get(sig) ?? []
  }
}
