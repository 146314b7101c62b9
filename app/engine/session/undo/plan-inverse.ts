// The operations that take back one step of the person's own changes, read against the document as it
// is now. What somebody else changed since is left alone and counted.
import {
  NAME_OWN,
  TYPE_RANK,
  applySplice,
  chainPlaceOf,
  cloneNode,
  createOpsOf,
  cutClips,
  hasPoints,
  isNestedSoundKey,
  parseNestedSoundKey,
  pointsWithin,
  renamedLanes,
  setOwn,
  takeLaneIds,
  targetReferences,
  textOf,
  valuesEqual,
} from '@vantoro/core'
import type { Doc, DocChange, DocNode, DocOp, Point } from '@vantoro/core'
import { isInstrument } from '../../context/index.ts'
import { scenesNow } from '../../return/index.ts'
import { deleteOps } from '../../sets/index.ts'
import { chainsBefore } from './chains-before.ts'
import type { ChainsBefore } from './chains-before.ts'
import { idOfChange, restore, valueBefore } from './changes.ts'
import type { Change } from './changes.ts'
import type { StepChange } from './step-lists.ts'

const DEEPEST = 64

export interface InversePlan {
  ops: DocOp[]
  /** The number of changes left alone. */
  kept: number
}

/** A target inside a rack, which is named by the layout of the rack's contents. */
const IN_RACK = /^([^:]+):[cn]:([^:]+):/

const IN_CLIPS = new Set(['clip', 'note', 'envelope'])

type LayoutOf = (rack: string) => string | undefined

/** `layoutOf`: of a rack's contents in the session. */
export const planInverse = (
  changes: readonly DocChange[],
  doc: Doc,
  layoutOf: LayoutOf = () => undefined,
): InversePlan =>
  new InversePlanner(leaveDeleted(followTakes(changes, doc), doc), doc, layoutOf).plan()

/** Of a clip that the step cut in two, what somebody else has deleted since stays so. */
function leaveDeleted(changes: readonly DocChange[], doc: Doc): readonly DocChange[] {
  const left = new Map(
    cutClips(changes, doc)
      .filter(({ piece }) => !doc.has(piece.id))
      .map(({ clip, piece }) => [
        clip.id,
        Number(piece.props.startMarker) - Number(clip.props.startMarker),
      ]),
  )
  if (left.size === 0) return changes
  return changes.map((change): DocChange => {
    const length = left.get(idOfChange(change))
    if (length === undefined) return change
    if (change.kind === 'delete')
      return { ...change, node: { ...change.node, props: { ...change.node.props, length } } }
    return change.kind === 'set' && change.key === 'length' ? { ...change, prev: length } : change
  })
}

/** A take that lay under a collaborator's has moved into a take lane, and has new ids there. */
function followTakes(changes: readonly DocChange[], doc: Doc): readonly DocChange[] {
  const moved = new Map<string, string>()
  const ids = new Set(changes.map(idOfChange))
  for (const id of ids) {
    const inLane = doc.has(id) ? id : takeLaneIds(id).clip
    // An Undo may have moved it there itself.
    if (!ids.has(inLane) && doc.has(inLane)) moved.set(id, inLane)
  }
  if (moved.size === 0) return changes
  const nowOf = (id: string): string => moved.get(id) ?? id
  return changes.map((change): DocChange => {
    if (!('node' in change)) return { ...change, id: nowOf(change.id) }
    const { id, parent } = change.node
    return { ...change, node: { ...change.node, id: nowOf(id), parent: parent && nowOf(parent) } }
  })
}

class InversePlanner {
  private readonly changes: readonly DocChange[]
  private readonly doc: Doc
  private readonly layoutOf: LayoutOf
  private readonly byId: Map<string, DocChange[]>
  /** By id: the last time that the step made or deleted the node. */
  private readonly records = new Map<string, Change<'create' | 'delete'>>()
  /** What the step cut off clips that are still there. */
  private readonly cutOff: ReadonlySet<string>
  /** The touched nodes as the operations so far would leave them; null for one that is gone. */
  private readonly view = new Map<string, DocNode | null>()
  private readonly recreated = new Map<string, DocNode>()
  private edits: DocOp[] = []
  /** By rack: what is said of its chains once they are back in their places. */
  private readonly chains = new Map<string, ChainsBefore | null>()
  /** By rack that gets its former contents: the layout of these. */
  private readonly layouts = new Map<string, string>()
  private readonly deletes: DocOp[] = []
  private kept = 0

  constructor(changes: readonly DocChange[], doc: Doc, layoutOf: LayoutOf) {
    this.changes = changes
    this.doc = doc
    this.layoutOf = layoutOf
    this.byId = Map.groupBy(changes, idOfChange)
    const cuts = cutClips(changes, doc).filter(({ clip }) => doc.has(clip.id))
    this.cutOff = new Set(cuts.map(({ piece }) => piece.id))
    for (const change of changes) if ('node' in change) this.records.set(change.node.id, change)
  }

  plan(): InversePlan {
    const fixed = this.fixedTracks()
    for (const change of this.changes.toReversed()) {
      const id = idOfChange(change)
      if (this.liesUnder(id, (one) => this.isNew(one))) continue
      if (fixed.has(id) || this.liesUnder(id, (one) => fixed.has(one))) {
        this.leaveAlone()
        continue
      }
      if (change.kind === 'create') this.takeBackCreate(id)
      else if (this.isNew(id)) continue
      else if (change.kind === 'delete') this.takeBackDelete(change)
      else if (change.kind === 'splice') this.takeBackSplice(change)
      else if (this.recreated.has(id)) continue
      else if (change.kind === 'set') this.takeBackSet(change)
      else this.takeBackMove(change)
    }
    for (const [rack, layout] of this.layouts) {
      this.followLayout(rack, layout)
      this.clearSounds(rack, layout)
    }
    const ops = this.inOrder()
    return { ops, kept: this.kept }
  }

  private inOrder(): DocOp[] {
    // A node that the step replaced under its own id must go before the old one can come back. So must a
    // clip, whose slot another one may get.
    const { first = [], last = [] } = Object.groupBy(this.deletes, ({ id }) =>
      this.recreated.has(id) || this.doc.get(id)?.type === 'clip' ? 'first' : 'last',
    )
    const creates = scenesNow(this.doc, this.placeRecreated())
    const edits = this.edits.filter((op) => {
      const isKept = op.op === 'move' && this.isReplaced(this.working(op.id)!)
      if (isKept) this.leaveAlone()
      return !isKept
    })
    // Back on its track first, a clip then finds its slot free.
    const {
      kinds = [],
      moves = [],
      slots = [],
      others = [],
    } = Object.groupBy(edits, (op) => {
      // A flattened track takes its MIDI clips back only once it is a MIDI track again.
      if (op.op === 'set' && 'kind' in op.props) return 'kinds'
      if (this.doc.get(op.id)?.type !== 'clip') return 'others'
      if (op.op === 'move') return 'moves'
      return op.op === 'set' && 'scene' in op.props ? 'slots' : 'others'
    })
    const isInClip = (op: DocOp): boolean => op.op !== 'create' || IN_CLIPS.has(op.type)
    return [
      ...first,
      ...creates.filter((op) => !isInClip(op)),
      ...kinds,
      ...moves,
      ...slots,
      ...creates.filter(isInClip),
      ...others,
      ...last,
    ]
  }

  /** A track plays one instrument, and the one that somebody else put there since stays. */
  private isReplaced({ id, type, parent, props }: DocNode): boolean {
    if (!isInstrument({ type, props }) || this.doc.get(id)?.parent === parent) return false
    return this.doc
      .children(parent!, 'device')
      .some(
        (other) =>
          isInstrument(other) && this.working(other.id)?.parent === parent && other.id !== id,
      )
  }

  /** The step made the node, whether or not it deleted it again. */
  private isNew(id: string): boolean {
    return this.byId.get(id)?.[0]?.kind === 'create'
  }

  /** Tracks that the step flattened, say, and that can't go back: somebody else's clips are there now. */
  private fixedTracks(): Set<string> {
    const retyped = this.changes.flatMap((change) =>
      change.kind === 'set' && change.key === 'kind' ? change.id : [],
    )
    const isOthers = ({ id }: DocNode): boolean => !this.isNew(id)
    return new Set(retyped.filter((id) => this.doc.children(id, 'clip').some(isOthers)))
  }

  private liesUnder(id: string, isIt: (id: string) => boolean): boolean {
    let node: string | null | undefined = id
    for (let level = 0; level < DEEPEST; level++) {
      node = (this.records.get(node)?.node ?? this.doc.get(node))?.parent
      if (!node) return false
      if (isIt(node)) return true
    }
    return false
  }

  private working(id: string): DocNode | null {
    if (!this.view.has(id)) {
      const node = this.doc.get(id)
      this.view.set(id, node ? cloneNode(node) : null)
    }
    return this.view.get(id) ?? null
  }

  private leaveAlone(): void {
    this.kept++
  }

  /** Also what lies elsewhere and goes with it: the clips of a scene, the automation of a device. */
  private holdsOthersWork(id: string): boolean {
    const { deleted } = this.doc.deletionEffects(id)
    // The clip that it is joined to again has the same notes.
    const isCopy = (one: string): boolean =>
      this.cutOff.has(id) && this.doc.get(one)?.type === 'note'
    return deleted.values().some((one) => one !== id && !this.isNew(one) && !isCopy(one))
  }

  /** Somebody else changed the automation that the step drew. */
  private isRedrawn(id: string): boolean {
    const now = this.doc.get(id)
    if (!now || !hasPoints(now.type)) return false
    let drawn: Point[] = []
    for (const change of this.byId.get(id)!) {
      if (change.kind === 'create') drawn = structuredClone(change.node.props.points) as Point[]
      else if (change.kind === 'splice') applySplice(drawn, change)
      else if (change.kind === 'set' && change.key === 'points')
        drawn = structuredClone(change.value) as Point[]
    }
    return !valuesEqual(drawn, now.props.points)
  }

  private takeBackCreate(id: string): void {
    const node = this.working(id)
    if ((this.isNew(id) && this.records.get(id)?.kind === 'delete') || !node) return
    if (this.isNamedByKept(node)) return
    if (this.holdsOthersWork(id) || this.isRedrawn(id)) return this.leaveAlone()
    if (!this.recreated.delete(id)) this.deletes.push(...deleteOps(this.doc.get(id)!))
    this.view.set(id, null)
  }

  private takeBackDelete(change: Change<'delete'>): void {
    const { id } = change.node
    if (this.working(id)) return this.leaveAlone()
    if (this.isNamedByKept(change.node)) return
    if (this.isNamedByFormer(change.node)) return this.leaveAlone()
    const node = cloneNode(change.node)
    const own = this.byId.get(id)!
    for (const earlier of own.slice(0, own.lastIndexOf(change)).reverse()) {
      if (earlier.kind === 'set') restore(node, earlier)
      if (earlier.kind === 'move')
        [node.parent, node.order] = [earlier.prevParent, earlier.prevOrder]
    }
    this.recreated.set(id, node)
    this.view.set(id, cloneNode(node))
  }

  private chainsBefore(id: string): ChainsBefore | null {
    let chains = this.chains.get(id)
    if (chains === undefined) {
      const props = this.doc.get(id)?.props
      chains = props ? chainsBefore(this.byId.get(id)!, props) : null
      this.chains.set(id, chains)
    }
    return chains
  }

  /** What went with a rack's new contents is taken back only with them, and somebody has changed those since. */
  private belongsToReplaced({ id, key }: Change<'set'>): boolean {
    if (key !== 'presetFiles' && !isNestedSoundKey(key) && chainPlaceOf(key) === undefined)
      return false
    return this.hasOthersContents(id)
  }

  /** Automation got another name with a rack's new contents, and those stay. */
  private isNamedByKept({ props }: DocNode): boolean {
    const [, rack] = IN_RACK.exec(textOf(props.target)) ?? []
    return rack !== undefined && this.hasOthersContents(rack)
  }

  /** Nothing tells what the automation is called in the contents that others have given the rack since it went. */
  private isNamedByFormer({ props }: DocNode): boolean {
    const [, rack, layout] = IN_RACK.exec(textOf(props.target)) ?? []
    const changesRack = this.byId
      .get(rack ?? '')
      ?.some((one) => 'key' in one && one.key === 'preset')
    return rack !== undefined && !changesRack && (this.layoutOf(rack) ?? layout) !== layout
  }

  private hasOthersContents(id: string): boolean {
    const contents = this.byId
      .get(id)
      ?.findLast((one) => one.kind === 'set' && one.key === 'preset')
    return contents?.kind === 'set' && !valuesEqual(this.doc.get(id)?.props.preset, contents.value)
  }

  private takeBackSet(change: Change<'set'> & Pick<StepChange, 'layout'>): void {
    const { id, key, value } = change
    const node = this.working(id)
    const chains = this.chainsBefore(id)
    if (chains && chainPlaceOf(key) !== undefined) return
    if (this.belongsToReplaced(change)) return
    // What came back lacks a key that was emptied before it went.
    if (!node || !valuesEqual(node.props[key] ?? null, value ?? null)) {
      // Live numbers a track's name anew by itself, and keeps the one that was typed.
      const isDerived = key === 'name' && typeof node?.props[NAME_OWN] === 'string'
      const isBack = node && valuesEqual(node.props[key], valueBefore(node, change))
      return isDerived || isBack ? undefined : this.leaveAlone()
    }
    const restored = valueBefore(node, change)
    if (restored === undefined) return
    const props = { [key]: restored, ...(key === 'preset' && chains?.props) }
    this.edits.push({ op: 'set', id, props })
    setOwn(node.props, key, restored)
    if (change.layout) this.layouts.set(id, change.layout)
  }

  /** What others automate inside a rack has another name in its former contents. */
  private followLayout(rack: string, layout: string): void {
    const chains = this.chainsBefore(rack)?.moves ?? null
    const lanes = renamedLanes(this.doc, this.doc.get(rack)!, layout, chains, this.layoutOf(rack))
    for (const { id, now } of lanes) {
      if (!this.working(id)) continue
      // Others may have redrawn what the step had moved there.
      this.edits = this.edits.filter((edit) => edit.id !== now?.id)
      if (now) this.recreated.set(now.id, now)
      this.deletes.push(...deleteOps(this.doc.get(id)!))
    }
  }

  /** Plug-ins that came with the step's contents go with them. Their sounds, shared later, would pass to others. */
  private clearSounds(rack: string, layout: string): void {
    const changed = new Set(this.byId.get(rack)!.map((one) => ('key' in one ? one.key : '')))
    const left = Object.entries(this.doc.get(rack)!.props).filter(([key, value]) => {
      const sound = value !== null && parseNestedSoundKey(key)
      return sound && sound.sig !== layout && !changed.has(key)
    })
    if (left.length === 0) return
    const props = Object.fromEntries(left.map(([key]) => [key, null]))
    this.edits.push({ op: 'set', id: rack, props })
  }

  private takeBackMove({ id, parent, order, prevParent, prevOrder }: Change<'move'>): void {
    const node = this.working(id)
    if (node?.parent !== parent || !this.isInPlace(node, order)) return this.leaveAlone()
    this.edits.push({ op: 'move', id, parent: prevParent, order: prevOrder })
    node.parent = prevParent
    node.order = prevOrder
  }

  /** Live's own Undo brings a node back to its place under another order key. */
  private isInPlace({ id, type, parent, order }: DocNode, key: string | null): boolean {
    if (order === key || order === null || key === null) return order === key
    const [from, to] = order < key ? [order, key] : [key, order]
    return !this.doc.children(parent!, type).some((other) => {
      const at = this.working(other.id)?.order
      return other.id !== id && at && from <= at && at <= to
    })
  }

  private takeBackSplice({ id, from, to, points, removed }: Change<'splice'>): void {
    const node = this.working(id)
    const now = Array.isArray(node?.props.points) ? (node.props.points as Point[]) : null
    if (!node || !now || !valuesEqual(pointsWithin(now, from, to), points)) return this.leaveAlone()
    this.edits.push({ op: 'splice', id, from, to, points: removed })
    applySplice(now, { from, to, points: removed })
  }

  /** Parents, scenes and take lanes come before what needs them. A node without a parent is left alone. */
  private placeRecreated(): DocOp[] {
    const placed = new Map<string, DocNode>()
    const nodes = [...this.recreated.values()].sort((a, b) => TYPE_RANK[a.type] - TYPE_RANK[b.type])
    const replaced = nodes.filter((node) => this.isReplaced(node))
    for (const node of nodes) {
      const { parent, props } = node
      const hasPlace = parent !== null && (placed.has(parent) || this.doc.has(parent))
      if (
        hasPlace &&
        !replaced.some((one) => one === node || targetReferences(props.target, one.id))
      )
        placed.set(node.id, node)
      else this.kept++
    }
    return createOpsOf([...placed.values()])
  }
}
