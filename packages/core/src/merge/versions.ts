// The three versions of the session that a merge compares, and who changed what between them.
import { pointListsEqual, pointsEqual, valuesEqual } from '../base/index.ts'
import type { Json, Point, PointEquality } from '../base/index.ts'
import { MOVE_KEY, hasPoints, sendReturn } from '../document/index.ts'
import type { Doc, DocNode } from '../document/index.ts'
import {
  NAME_OWN,
  SEND_PREFIX,
  SEND_SWITCH_PREFIX,
  isRenderKey,
  isSourceTrackKey,
  sourceNameKey,
  sourceTrack,
} from '../schema/index.ts'
import type { NodeType } from '../schema/index.ts'
import { NODE_KEY } from './provenance.ts'
import type { MergeSettings, Provenance, Same } from './types.ts'

/** A node that the person and the session both have; when both made it, nobody had it before. */
export interface Sides {
  before: DocNode | undefined
  mine: DocNode
  now: DocNode
}

const USUAL_OUTPUTS: readonly unknown[] = ['main', 'group']

/**
 * Live derives a track's name from the typed one, which alone is somebody's work, and its place. It sends a track that
 * comes into a group through that, and one that leaves it to the main track. What a device listens to is called as
 * its track is.
 */
export function isDerived(key: string, a: DocNode | undefined, b: DocNode): boolean {
  if (!a) return false
  if (b.type === 'device') {
    const [source, other] = [sourceTrack(a.props, key), sourceTrack(b.props, key)]
    // The track's id goes with the name. A Live that can't tell it leaves a former one there.
    if (isSourceTrackKey(key) && (source === null || other === null))
      return a.props[sourceNameKey(key)] === b.props[sourceNameKey(key)]
    return source !== null && source === other
  }
  if (key === 'name')
    return b.props[NAME_OWN] !== undefined && b.props[NAME_OWN] === a.props[NAME_OWN]
  const isUsual = ({ props }: DocNode): boolean => USUAL_OUTPUTS.includes(props['outType'])
  return key === 'outType' && a.props['group'] !== b.props['group'] && isUsual(a) && isUsual(b)
}

/** What a track does unless somebody changes it: apps add it where the session has no value yet. */
export function isUsual(key: string, before: DocNode | undefined, now: DocNode): boolean {
  const { type, props } = now
  const value = props[key]
  const isDefault =
    (key === 'frozen' && value === false) ||
    (key.startsWith(SEND_PREFIX) && value === 0) ||
    // Live switches the sends of returns off, as they could feed back.
    (key.startsWith(SEND_SWITCH_PREFIX) && value === (type !== 'return'))
  return isDefault && before?.props[key] === undefined
}

/** Live derived the value, or an app wrote it by itself. */
const isNobodys = (key: string, before: DocNode, now: DocNode): boolean =>
  isRenderKey(key) || isDerived(key, before, now) || isUsual(key, before, now)

/** Whoever deletes a return has done nothing to the tracks that sent to it. */
function wentWithReturn(doc: Doc, key: string): boolean {
  const id = sendReturn(key)
  return id !== undefined && !doc.has(id)
}

export class Versions {
  /** The session when the person's unseen work began. */
  readonly base: Doc
  /** The base with the person's work in it. */
  readonly mine: Doc
  /** The session now. */
  readonly current: Doc
  /** The person's nodes that the session lacks. */
  readonly missing: DocNode[] = []
  /** Nodes that the session has only because the person's delete isn't in it. */
  readonly gone: DocNode[] = []
  /** Nodes that the person and the session both have, but not alike: where the person may have work. */
  readonly shared: Sides[] = []
  readonly same: Same
  readonly samePoint: PointEquality
  private readonly ignore: (node: DocNode) => boolean
  private readonly provenance: Provenance | undefined
  private readonly carrier: (key: string) => string | undefined

  constructor(base: Doc, mine: Doc, current: Doc, settings: MergeSettings) {
    this.base = base
    this.mine = mine
    this.current = current
    this.same = settings.same ?? valuesEqual
    this.samePoint = settings.samePoint ?? pointsEqual
    this.ignore = settings.ignore ?? (() => false)
    this.provenance = settings.provenance
    this.carrier = settings.carrier ?? (() => undefined)
    for (const [node, now] of mine.unlike(current)) {
      const before = base.get((node ?? now!).id)
      if (!now) this.missing.push(node!)
      else if (!node) {
        if (before) this.gone.push(before)
      }
      // Automation that the person drew and took back is in the session, though.
      else if ((node !== before || hasPoints(node.type)) && this.differs(node, now))
        this.shared.push({ before, mine: node, now })
    }
  }

  /** Conflict records have rules of their own, and the caller may leave nodes out. */
  readonly skip = (node: DocNode): boolean => node.type === 'conflict' || this.ignore(node)

  /**
   * Whether the session's last write of the key came from the person whose work is merged. A value that
   * nobody wrote came with its file.
   */
  own(id: string, key: string): boolean {
    const writerOf = (one = key) => this.provenance?.writer(id, one)
    return (writerOf() ?? writerOf(this.carrier(key)))?.own === true
  }

  /** The collaborator who wrote the key last. */
  writerName(id: string, key: string): string | null {
    const writer = this.provenance?.writer(id, key)
    return writer && !writer.own ? writer.name : null
  }

  /** The first collaborator known to have written anything of the node. */
  anyWriter(id: string): string | null {
    for (const key of [MOVE_KEY, ...Object.keys(this.current.get(id)?.props ?? {})]) {
      const name = this.writerName(id, key)
      if (name !== null) return name
    }
    return null
  }

  samePoints(a: Point[], b: Point[]): boolean {
    return pointListsEqual(a, b, this.samePoint)
  }

  sameProp(type: NodeType, key: string, a: Json | undefined, b: Json | undefined): boolean {
    return key === 'points' && hasPoints(type) && Array.isArray(a) && Array.isArray(b)
      ? this.samePoints(a as Point[], b as Point[])
      : this.same(a, b, key)
  }

  /** Whether two versions of a node differ in anything but what `except` accepts. */
  differs(a: DocNode, b: DocNode, except: (key: string) => boolean = () => false): boolean {
    // Documents that were cloned from each other hold one object until either changes it.
    if (a === b) return false
    if ((a.parent !== b.parent || a.order !== b.order) && !except(MOVE_KEY)) return true
    const isOther = (key: string): boolean =>
      !this.sameProp(a.type, key, a.props[key], b.props[key]) && !except(key)
    for (const key in a.props) if (isOther(key)) return true
    for (const key in b.props) if (a.props[key] === undefined && isOther(key)) return true
    return false
  }

  /** `isRoot`: the person deleted the node itself, and not what holds it. */
  changedByThem(id: string, isRoot = false): boolean {
    const now = this.current.get(id)
    if (!now || this.skip(now)) return false
    const before = this.base.get(id)
    if (!before) return !this.own(id, NODE_KEY)
    // Whatever is dragged past a node may give that a new order key, which goes with it.
    const isPassed = isRoot && before.parent === now.parent
    return this.differs(
      before,
      now,
      (key) =>
        (isPassed && key === MOVE_KEY) ||
        this.own(id, key) ||
        isNobodys(key, before, now) ||
        wentWithReturn(this.current, key),
    )
  }

  /** `isRoot`: others deleted the node itself, and not what holds it. */
  changedByMe(id: string, isRoot = false): boolean {
    const now = this.mine.get(id)
    const before = this.base.get(id)
    if (!now || !before) return now !== before
    const isPassed = isRoot && before.parent === now.parent
    const isNothing = (key: string): boolean =>
      (isPassed && key === MOVE_KEY) ||
      isNobodys(key, before, now) ||
      wentWithReturn(this.mine, key)
    return !this.skip(now) && this.differs(before, now, isNothing)
  }
}
