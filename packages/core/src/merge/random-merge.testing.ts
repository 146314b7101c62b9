// Random merges and what always holds of them. A command of its own runs thousands, the suite some.
import assert from 'node:assert/strict'
import { canonicalJson, diffPointRanges, valuesEqual } from '../base/index.ts'
import type { Point } from '../base/index.ts'
import { Doc, MOVE_KEY, claimedKeys, diffDocs } from '../document/index.ts'
import type { ApplyResult, DocChange, DocOp } from '../document/index.ts'
import { expectConsistent, randomOp, seededRandom } from '../testing/index.ts'
import type { SeededRandom } from '../testing/index.ts'
import { merge3, provenanceOf, targetRef } from './index.ts'
import type { Conflict } from './index.ts'
import type { MergeOptions, MergeResult } from './types.ts'
import { referencesOf } from './references.ts'
import { songEdit } from './song-edits.testing.ts'
import { isDerived } from './versions.ts'

/** Applies so many edits: mostly what people do in a song, else anything that the schema has. */
function edit(random: SeededRandom, doc: Doc, count: number, making?: number): DocOp[] {
  const ops: DocOp[] = []
  for (let tries = 0; ops.length < count && tries < count * 20; tries++) {
    const isOrdinary = random.chance(0.85)
    const result = doc.apply(isOrdinary ? songEdit(random, doc, making) : randomOp(random, doc))
    if (result.status === 'applied') ops.push(result.op)
  }
  return ops
}

/** References to nodes that aren't there. */
function dangling(doc: Doc): Set<string> {
  const found = new Set<string>()
  for (const node of doc.all()) {
    const { id, type, props } = node
    const expect = (key: string, target: unknown): void => {
      if (typeof target === 'string' && !doc.has(target))
        found.add(`${type} ${id} ${key} ${target}`)
    }
    for (const key of ['scene', 'take']) expect(key, props[key])
    for (const { target, keys } of referencesOf(node)) expect(keys.at(-1)!, target)
    if (type === 'lane' || type === 'envelope') expect('target', targetRef(props['target']))
  }
  return found
}

/** References that mean nothing: automation apart from its device, a send to what is no return. */
function strays(doc: Doc): string[] {
  return doc.all().flatMap((node) => {
    const { id, type, parent, props } = node
    const target = type === 'lane' || type === 'envelope' ? targetRef(props['target']) : null
    const device = target === null ? undefined : doc.get(target)
    const track = type === 'lane' ? parent : doc.get(parent ?? '')?.parent
    const isBeside = device?.type === 'device' && device.parent === track
    const isApart = device && device.type !== 'return' && !isBeside
    const misdirected = referencesOf(node).flatMap(({ target: to, keys }) => {
      const key = keys.at(-1)!
      const meant = /end/.test(key) ? 'return' : /roove/.test(key) ? 'groove' : 'track'
      return doc.get(to)?.type === meant ? [] : `${type} ${id} ${key} ${to}`
    })
    return [...(isApart ? [`${type} ${id} target ${target}`] : []), ...misdirected]
  })
}

/** Deletes leave routings to what they delete, and automation of it on other tracks. */
function expectNothingNew(doc: Doc, before: Doc, known: Set<string>, where: string): void {
  const isOld = (reference: string): boolean => {
    const [, id, key, target] = reference.split(' ')
    const value = before.get(id!)?.props[key!]
    const isRouting = key === 'inType' || key === 'outType'
    // A key that the session never had can't be taken back.
    if (isRouting) return value === `t:${target}` || (value === undefined && before.has(id!))
    return key === 'target' && value !== undefined
  }
  const found = [...dangling(doc).difference(known)].filter((reference) => !isOld(reference))
  assert.deepEqual(found, [], `dangling in ${where}`)
}

interface Setup {
  base: Doc
  mine: Doc
  current: Doc
  theirs: DocOp[]
  options: MergeOptions
}

const ACTOR = { color: '#ffffff', kind: 'live' } as const

/** What Ben, and then Ann herself, wrote since the base. */
function optionsAfter(theirs: DocOp[], own: DocOp[] = []): MergeOptions {
  const batches = [
    { actor: { ...ACTOR, name: 'Ben' }, ops: theirs },
    { actor: { ...ACTOR, name: 'Ann' }, ops: own },
  ]
  const provenance = provenanceOf(batches, ({ actor }) => actor.name === 'Ann')
  return { author: { name: 'Ann', peer: 'peer-ann' }, now: 1, provenance }
}

export function setup(seed: number): Setup {
  const random = seededRandom(seed)
  const base = Doc.empty()
  edit(random, base, 10 + random.int(60), 0.9)
  for (const { id, type } of base.all()) {
    // As in Live, where each has its routing: a key that was never there can't be taken back.
    const props = { inType: 'ext', outType: 'main' }
    if (type === 'track' || type === 'return') base.apply({ op: 'set', id, props })
  }
  const mine = base.clone()
  const current = base.clone()
  const size = 1 + random.int(20)
  const theirs = edit(random, current, size)
  edit(random, mine, 1 + random.int(20))
  return { base, mine, current, theirs, options: optionsAfter(theirs) }
}

export function checkMerge(seed: number): MergeResult {
  const { base, mine, current, theirs, options } = setup(seed)
  const before = [base, mine, current].map((doc) => canonicalJson(doc.toSnapshot()))
  const result = merge3(base, mine, current, options)
  const untouched = [base, mine, current].map((doc) => canonicalJson(doc.toSnapshot()))
  assert.deepEqual(untouched, before, 'a document changed')
  assert.deepEqual(merge3(base, mine, current, options), result, 'another run')

  const after = current.clone()
  const baseAfter = base.clone()
  const known = new Set([mine, current].flatMap((doc) => [...dangling(doc), ...strays(doc)]))
  const sent: DocOp[] = []
  let isAlike = true
  for (const op of result.ops) {
    const applied = after.apply(op)
    assert.equal(applied.status, 'applied', JSON.stringify(applied))
    sent.push(applied.op)
    isAlike &&= effects(baseAfter.apply(applied.op)) === effects(applied)
  }
  expectConsistent(after)
  expectNothingNew(after, current, known, 'the merged document')
  for (const { what, mine: ours, theirs: back } of result.conflicts) {
    const decided = after.clone()
    for (const op of ours) decided.apply(op)
    expectConsistent(decided)
    expectNothingNew(decided, after, known, `mine of ${what}`)
    for (const op of back) decided.apply(op)
    expectConsistent(decided)
    expectNothingNew(decided, after, known, `theirs of ${what}`)
  }
  expectKept(base, mine, after, result)
  // Where others moved things, a delete may take more from the base than from the session.
  if (isAlike) expectSettled(baseAfter, mine, after, result, optionsAfter(theirs, sent))
  return result
}

/** What an operation did, whatever was there before. */
const effects = (result: ApplyResult): string =>
  result.status === 'applied'
    ? JSON.stringify(result.changes.map((change) => ({ ...change, node: null, prev: null })))
    : result.status

/** A client that starts again, with the base that its sent operations moved on, finds nothing new. */
function expectSettled(
  base: Doc,
  mine: Doc,
  current: Doc,
  { conflicts }: MergeResult,
  options: MergeOptions,
): void {
  const again = merge3(base, mine, current, options)
  // The records, and what they are about: conflicts may fall apart or be gone by now.
  const known = new Set(
    conflicts.flatMap((conflict) => [
      conflict.id,
      conflict.target,
      ...conflict.mine.map(({ id }) => id),
    ]),
  )
  const isNew = (op: DocOp): boolean => {
    const device = targetRef(base.get(op.id)?.props['target'])
    if (op.op === 'delete') return !known.has(op.id) && !known.has(device ?? '')
    // Clips that found their slots taken ask for them again, and so does a groove that went by its name.
    return op.op !== 'set' || !Object.keys(op.props).every((key) => /^scene$|groove/i.test(key))
  }
  assert.deepEqual(again.ops.slice(0, again.applied).filter(isNew), [], 'merged again')
  const isKnown = ({ target, what }: Conflict): boolean =>
    known.has(target) || /no free clip slot/.test(what)
  const unknown = again.conflicts.filter((conflict) => !isKnown(conflict))
  assert.deepEqual(unknown, [], 'new conflicts when merged again')
  const after = current.clone()
  for (const op of again.ops) after.apply(op)
  expectKept(base, mine, after, again)
}

/** Every edit of the person is in the document, in a conflict, or has no effect any more. */
function expectKept(base: Doc, mine: Doc, after: Doc, { conflicts }: MergeResult): void {
  const held = Map.groupBy(
    conflicts.flatMap((conflict) => conflict.mine),
    (op) => op.id,
  )
  const heldDeletes = new Set(
    [...held.values()]
      .flat()
      .flatMap(({ op, id }) => (op === 'delete' ? [...after.deletionEffects(id).deleted] : [])),
  )
  const isHeld = (id: string, key?: string): boolean =>
    held
      .get(id)
      ?.some((op) => op.op === 'create' || claimedKeys(op).some((claimed) => claimed === key)) ===
    true
  const isInEffect = (op: DocOp): boolean => {
    const { status } = after.clone().apply(op)
    // The document refuses what has become impossible, but never because the node is gone.
    return status === 'noop' || (status === 'dropped' && after.has(op.id))
  }
  const isKept = (change: DocChange): boolean => {
    if (change.kind === 'create') return after.has(change.node.id) || isHeld(change.node.id)
    if (change.kind === 'delete') {
      const { id, type, props } = change.node
      // Automation goes with its device, wherever its clip has moved meanwhile.
      const isHeldDelete = heldDeletes.has(id) || heldDeletes.has(targetRef(props['target']) ?? '')
      return !after.has(id) || isHeldDelete || type === 'conflict'
    }
    const { id, kind } = change
    if (kind === 'move') {
      const { parent, prevParent, order } = change
      const isThere = after.get(id)?.parent === parent
      // Others have deleted it: where it stood among its siblings is no work.
      if (!after.has(id) && after.has(parent ?? '') && parent === prevParent) return true
      return isThere || isHeld(id, MOVE_KEY) || isInEffect({ op: 'move', id, parent, order })
    }
    const isRecord = mine.get(id)?.type === 'conflict'
    if (kind !== 'set' || change.value === undefined || isRecord) return true
    const { key, value, prev = [] } = change
    // Live works out how long a Session clip is, so that none is merged.
    if (key === 'length' && mine.get(id)?.props['view'] === 'session') return true
    if (isHeld(id, key) || isDerived(key, base.get(id), mine.get(id)!)) return true
    if (key !== 'points') {
      const isThere = valuesEqual(after.get(id)?.props[key], value)
      return isThere || isInEffect({ op: 'set', id, props: { [key]: value } })
    }
    const drawn = diffPointRanges(prev as Point[], value as Point[])
    return drawn.every((range) => isInEffect({ op: 'splice', id, ...range }))
  }
  const lost = diffDocs(base, mine).filter((change) => !isKept(change))
  assert.deepEqual(lost, [], 'lost edits')
}
