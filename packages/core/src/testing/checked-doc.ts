// A document that checks its invariants after every operation, for tests that change documents.
import { MASTER_ID, SONG_ID, canonicalJson, envelopeBaseTarget } from '../base/index.ts'
import { Doc, baseHash, hasPoints, parseOps, pointsOf, pointsSum } from '../document/index.ts'
import type { ApplyResult, DocNode, DocOp } from '../document/index.ts'
import { SCHEMA } from '../schema/index.ts'
import type { NodeType } from '../schema/index.ts'

/**
 * Both sides are compared as canonical JSON text, so what counts is content, not object identity.
 * A failure shows at most the first 2000 characters of each side.
 */
function expectEqual(what: string, actual: unknown, expected: unknown): void {
  const [a, b] = [canonicalJson(actual), canonicalJson(expected)]
  if (a !== b) throw new Error(`${what}: ${a.slice(0, 2000)}\n  instead of: ${b.slice(0, 2000)}`)
}

export class CheckedDoc {
  readonly doc: Doc
  /** Another copy, which learns only the effective operations, in their wire form. */
  private readonly replica: Doc

  /**
   * The replica is copied from a snapshot once, here. Whatever changes `doc` later has to go
   * through `apply` below: a direct change would never reach the replica, and the next applied
   * operation would find the checksums apart.
   */
  constructor(doc: Doc = Doc.empty()) {
    this.doc = doc
    this.replica = Doc.fromSnapshot(doc.toSnapshot())
  }

  apply(op: DocOp): ApplyResult {
    // Taken before the operation, since one that isn't applied must leave the document as it was.
    const before = this.doc.checksum()
    const result = this.doc.apply(op)
    if (result.status !== 'applied') {
      expectEqual(`the checksum after a ${result.status} operation`, this.doc.checksum(), before)
      return result
    }
    // The round trip through JSON drops whatever JSON can't carry, such as undefined properties,
    // and `parseOps` answers with a string when it refuses the rest.
    const sent = parseOps(JSON.parse(JSON.stringify([result.op])))
    if (typeof sent === 'string') throw new Error(`the effective operation can't be sent: ${sent}`)
    // The whole results are compared: the effective operation, applied to an equal document, has
    // to report the same changes and yield itself again.
    expectEqual('what the effective operation does', this.replica.apply(sent[0]!), result)
    expectEqual("the replica's checksum", this.replica.checksum(), this.doc.checksum())
    const gone = result.changes.flatMap((change) => (change.kind === 'delete' ? change.node : []))
    if (gone.length > 0) expectForgotten(this.doc, gone)
    return result
  }
}

/** Nothing left in the document names what was deleted. */
function expectForgotten(doc: Doc, gone: DocNode[]): void {
  const byId = new Map(gone.map((node) => [node.id, node]))
  for (const node of doc.all()) {
    const { scene, take, group, grooveId, defaultGrooveId, target } = node.props
    const expectPresent = (id: unknown, type: NodeType): void => {
      // Only what this one operation deleted is looked for, and only under the type that the
      // reference means. Ids that never named anything pass.
      if (typeof id !== 'string' || byId.get(id)?.type !== type) return
      throw new Error(`${node.type} ${node.id} still names the ${type} ${id}`)
    }
    // The root's null parent is never a key of the map, so the root passes.
    if (byId.has(node.parent!)) throw new Error(`${node.type} ${node.id} outlived its parent`)
    expectPresent(scene, 'scene')
    expectPresent(take, 'take')
    expectPresent(group, 'track')
    expectPresent(grooveId, 'groove')
    expectPresent(defaultGrooveId, 'groove')
    for (const key of Object.keys(node.props)) {
      // `send:R`, `sendOn:R` and `ov:send:R` all give R. Any other key gives undefined, which
      // `expectPresent` ignores.
      expectPresent(/^(?:(?:ov:)?send|sendOn):(.*)$/.exec(key)?.[1], 'return')
    }
    if (!hasPoints(node.type) || typeof target !== 'string') continue
    const base = envelopeBaseTarget(target)
    // "mixer:send:R" becomes "R"; other targets stay whole and so match no return's id.
    expectPresent(base.replace('mixer:send:', ''), 'return')
    // A device's automation is on its own track; the same text elsewhere is not about it.
    const holder = node.type === 'lane' ? node.parent : doc.get(node.parent!)!.parent
    const device = base.slice(0, base.indexOf(':'))
    if (byId.get(device)?.parent === holder) expectPresent(device, 'device')
  }
}

/** Counts everything again that the document keeps up to date. */
export function expectConsistent(doc: Doc): void {
  const nodes = doc.all()
  const slots = new Set<string>()
  const kids = new Map<string, DocNode[]>()
  let sum = 0n
  for (const node of nodes) {
    const { id, type, parent, order, props } = node
    // A sum doesn't depend on the order of the nodes. Points are hashed apart from their node, so
    // they are added for the types that have them.
    sum += baseHash(node) + (hasPoints(type) ? pointsSum(pointsOf(node)) : 0n)
    expectEqual(`the order of ${id}`, order !== null, SCHEMA[type].ordered)
    if (parent === null) {
      expectEqual('the root', id, SONG_ID)
      continue
    }
    const above = doc.get(parent)
    if (!above || !SCHEMA[type].parents.includes(above.type)) {
      throw new Error(`${type} ${id} is under ${above?.type ?? 'nothing'}`)
    }
    kids.set(parent, [...(kids.get(parent) ?? []), node])
    if (type !== 'clip' || props['view'] !== 'session') continue
    const scene = props['scene'] as string
    const slot = `${parent}|${scene}`
    // Fails when a second clip claims the same track and scene, or when the scene is missing or is
    // a node of another type.
    if (slots.has(slot) || doc.get(scene)?.type !== 'scene') {
      throw new Error(`session clip ${id} has no slot of its own`)
    }
    slots.add(slot)
    expectEqual('the clip in its slot', doc.sessionClipAt(parent, scene)?.id, id)
  }
  // The sum wraps at 64 bits and is padded to 16 hex digits: 2^64 + 255 gives "00000000000000ff".
  expectEqual(
    'the checksum',
    doc.checksum(),
    (sum & (2n ** 64n - 1n)).toString(16).padStart(16, '0'),
  )
  expectEqual('the size', doc.size, nodes.length)
  expectEqual('the master', doc.get(MASTER_ID)?.type, 'master')
  // A second pass, as `kids` is complete only after every node was seen.
  for (const { id } of nodes) {
    const children = kids.get(id) ?? []
    expectEqual(`the children of ${id}`, doc.childCount(id), children.length)
    const notes = children.filter((child) => child.type === 'note')
    expectEqual(`the notes of ${id}`, doc.noteCount(id), notes.length)
    // Sorted by id, so this compares which children there are, not their sequence.
    const ids = (list: DocNode[]) => list.map((node) => node.id).toSorted()
    expectEqual(`the list of children of ${id}`, ids(doc.children(id)), ids(children))
  }
}
