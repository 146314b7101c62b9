// Which clip is which after a Set was rearranged. Whole parts of a song move in time, so a clip is known by
// what it holds; identical ones by how their neighbours moved; and by its place only at last.
import { lowerBound } from '@vantoro/core'
import type { DocNode, Json, Point, Props } from '@vantoro/core'
import type { LiveNode } from '../../live/index.ts'

/** In beats. */
const SAME_PLACE = 1e-6

export interface PlacedClip<Clip = { props: Props }> {
  clip: Clip
  /** Named alike on both sides, as are the lanes: clips pair within one, unless they are the only ones alike. */
  track: string
  lane: string
  inArrangement: boolean
  /** In beats, or the number of the scene. */
  start: number
  end: number
  /** Where its own time begins. */
  zero: number
  name: Json | undefined
  /** The name of its sound file, if that is known. */
  sample?: string | undefined
  notes: readonly string[]
  /** All that it holds. */
  content: string
  /** Its notes that lie between two beats of the song, as a clip has them whose own time begins at `zero`. */
  notesFrom(zero: number, between?: [from: number, to: number]): string[]
}

type Node = PlacedClip<DocNode>
type Live = PlacedClip<LiveNode>

const isNear = (a: number, b: number): boolean => Math.abs(a - b) < SAME_PLACE
const laneOf = ({ track, lane }: PlacedClip): string => JSON.stringify([track, lane])
const likenessOf = (one: PlacedClip): string => `${laneOf(one)} ${one.content}`

const lengthOf = ({ start, end }: PlacedClip): number => end - start
const hasMost = (held: ReadonlySet<string>, notes: readonly string[]): boolean =>
  2 * notes.filter((note) => held.has(note)).length > notes.length

/** Another clip was put in this one's place. Many clips have no name, and any may be given another sample. */
const isReplaced = (node: Node, live: Live, edge: 'start' | 'end'): boolean =>
  node.sample && live.sample
    ? // Cropped, it has a shorter one of its own; a longer one was joined out of several.
      node.sample !== live.sample &&
      (node.name !== live.name || lengthOf(live) > lengthOf(node) + SAME_PLACE)
    : (node.name !== live.name || (!node.name && edge === 'end')) &&
      node.notes.length > 0 &&
      !hasMost(new Set(live.notes), node.notes)

/** It covers another clip of the lane as well, and has what was heard there: they were joined. */
function isJoined(node: Node, live: Live, edge: 'start' | 'end', lane: readonly Node[]): boolean {
  if (!node.inArrangement) return false
  const by = live[edge] - node[edge]
  const zero = live.zero - by
  const held = new Set(live.notes).difference(new Set(node.notesFrom(zero)))
  return lane.some((other) => {
    const from = Math.max(other.start, live.start - by)
    const to = Math.min(other.end, live.end - by)
    if (other === node || from > to - SAME_PLACE) return false
    return hasMost(held, other.notesFrom(zero, [from, to]))
  })
}

/** `locators`: their beats, and by how much they have moved. */
export function pairClips(
  all: readonly Node[],
  lives: readonly Live[],
  locators: readonly Point[] = [],
): [DocNode, LiveNode][] {
  // Beside deleted time two of several alike may belong at one place: with the first one there, all stay in order.
  const nodes = all.toSorted((a, b) => a.start - b.start)
  const pairs = new Map<Node, Live>()
  const lanes = Map.groupBy(nodes, laneOf)
  const isPart = (node: Node, live: Live, edge: 'start' | 'end'): boolean =>
    isJoined(node, live, edge, lanes.get(laneOf(node))!)
  /** Pairs those with one key, as `choose` says. */
  const pairBy = (
    keyOf: (one: PlacedClip) => string,
    choose: (node: Node, free: Live[], rivals: number) => Live | undefined,
  ): void => {
    const paired = new Set(pairs.values())
    const nodesLeft = Map.groupBy(nodes, (node) => (pairs.has(node) ? '' : keyOf(node)))
    const livesLeft = Map.groupBy(lives, (live) => (paired.has(live) ? '' : keyOf(live)))
    nodesLeft.delete('')
    for (const [key, rivals] of nodesLeft) {
      const free = livesLeft.get(key) ?? []
      for (const node of rivals) {
        const live = choose(node, free, rivals.length)
        if (!live) continue
        pairs.set(node, live)
        free.splice(free.indexOf(live), 1)
      }
    }
  }

  pairBy(likenessOf, (_, free, rivals) => (free.length === 1 && rivals === 1 ? free[0] : undefined))
  // A copy is like what it was made of, also if that was edited since and stands where it did.
  const contents = new Set(nodes.map(likenessOf))
  const isChanged = (live: Live): boolean => live.inArrangement && !contents.has(likenessOf(live))
  const changed = Map.groupBy(
    lives.filter(isChanged).map((live) => ({ live, notes: new Set(live.notes) })),
    ({ live }) => laneOf(live),
  )
  const pairWithEdited = (node: Node, waysOf: (node: Node) => number[]): void => {
    const lane = node.inArrangement ? (changed.get(laneOf(node)) ?? []) : []
    const versions = lane.filter(({ live, notes }) =>
      node.sample ? node.sample === live.sample : hasMost(notes, node.notes),
    )
    if (versions.length === 0) return
    const ways = waysOf(node)
    const isAlong = (live: Live): boolean => ways.some((by) => isNear(live.zero, node.zero + by))
    const copy = pairs.get(node)
    if (copy && isAlong(copy)) return
    const edited = versions.find(
      ({ live }) => (isAlong(live) || isNear(live.zero, node.zero)) && !isPart(node, live, 'start'),
    )
    if (!edited) return
    pairs.set(node, edited.live)
    lane.splice(lane.indexOf(edited), 1)
  }
  const movesBeside = (node: Node): number[] => {
    const others = new Map(pairs)
    others.delete(node)
    return movesOf([...others], locators)(node)
  }
  for (const [node, live] of pairs)
    if (!isNear(live.zero, node.zero)) pairWithEdited(node, movesBeside)
  const findMoves = movesOf([...pairs, ...piecesOf(nodes, lives, pairs)], locators)
  const moves = new Map(nodes.map((node) => [node, pairs.has(node) ? [0] : findMoves(node)]))
  const ways = [0, 1].map((way) => (node: Node) => moves.get(node)![way] ?? 0)
  const counts = [nodes, lives].map((all) => Map.groupBy(all, likenessOf))
  const isCopied = (node: Node): boolean => {
    const [before, now] = counts.map((alike) => alike.get(likenessOf(node))?.length ?? 0)
    return now! > before!
  }
  /** Of a clip and its copies the one that stood still is the original, unless time has moved them all. */
  const original = (node: Node, free: Live[], rivals: number): Live | undefined =>
    (rivals === 1 || isCopied(node)) && moves.get(node)!.some((by) => isNear(by, 0))
      ? free.find((live) => isNear(live.start, node.start))
      : undefined
  pairBy(likenessOf, original)
  for (const by of ways)
    pairBy(likenessOf, (node, free) =>
      free.find((live) => isNear(live.start, node.start + by(node))),
    )
  const inOrder = pairsInOrder(nodes, lives, pairs)
  pairBy(likenessOf, (node, free) => {
    if (free.length > 0) pairWithEdited(node, () => ways.map((by) => by(node)))
    if (pairs.has(node)) return undefined
    const distance = (live: Live): number => Math.abs(live.start - node.start - ways[0]!(node))
    return inOrder.get(node) ?? free.toSorted((a, b) => distance(a) - distance(b)).at(0)
  })
  // What is left was changed. Of a clip that was cut, each piece plays the same where it did.
  const paired = new Set(pairs.values())
  const left = [
    ...nodes.filter((node) => !pairs.has(node)),
    ...lives.filter((live) => !paired.has(live)),
  ].filter((one) => one.inArrangement && (one.sample || one.notes.length > 0))
  const held = new Map<PlacedClip, string>(
    left.map((one) => [one, JSON.stringify([laneOf(one), one.sample, one.notes])]),
  )
  const heldBy = (one: PlacedClip): string => held.get(one) ?? ''
  /** With the beat at which it begins. */
  const headOf = (one: PlacedClip): string => {
    const plays = heldBy(one)
    return plays && `${plays} ${(one.start - one.zero).toFixed(6)}`
  }
  pairBy(heldBy, original)
  for (const edge of ['start', 'end', 'zero'] as const) {
    for (const by of [...ways, () => 0])
      pairBy(heldBy, (node, free) => free.find((live) => isNear(live[edge], node[edge] + by(node))))
    // Its beginning may have been moved away.
    if (edge === 'start')
      pairBy(headOf, (_, free, rivals) => (free.length === 1 && rivals === 1 ? free[0] : undefined))
  }
  for (const edge of ['start', 'end'] as const) {
    for (const by of [...ways, () => 0])
      pairBy(laneOf, (node, free) =>
        free.find(
          (live) =>
            isNear(live[edge], node[edge] + by(node)) &&
            !isReplaced(node, live, edge) &&
            !isPart(node, live, edge),
        ),
      )
  }
  // Dragged to another track.
  const heldAnywhere = (one: PlacedClip): string =>
    one.sample || one.notes.length > 0 ? JSON.stringify([one.lane, one.sample, one.content]) : ''
  pairBy(heldAnywhere, (_, free, rivals) =>
    free.length === 1 && rivals === 1 ? free[0] : undefined,
  )
  return [...pairs].map(([node, live]) => [node.clip, live.clip])
}

/** If as many are alike as there were, none has passed another. */
function pairsInOrder(
  nodes: readonly Node[],
  lives: readonly Live[],
  pairs: ReadonlyMap<Node, Live>,
): Map<Node, Live> {
  const paired = new Set(pairs.values())
  const byStart = (a: PlacedClip, b: PlacedClip): number => a.start - b.start
  const left = Map.groupBy(
    lives.filter((live) => live.inArrangement && !paired.has(live)),
    likenessOf,
  )
  const alike = Map.groupBy(
    nodes.filter((node) => node.inArrangement && !pairs.has(node)),
    likenessOf,
  )
  return new Map(
    [...alike].flatMap(([likeness, some]): [Node, Live][] => {
      const there = left.get(likeness)?.toSorted(byStart) ?? []
      return there.length === some.length
        ? some.toSorted(byStart).map((node, i) => [node, there[i]!])
        : []
    }),
  )
}

/** Each clip that was cut, as where time was inserted, with what is left of it. */
function piecesOf(
  nodes: readonly Node[],
  lives: readonly Live[],
  pairs: ReadonlyMap<Node, Live>,
): [Node, Live][] {
  const paired = new Set(pairs.values())
  const playsOf = (one: PlacedClip): string =>
    one.inArrangement && (one.sample || one.notes.length > 0)
      ? JSON.stringify([laneOf(one), one.sample, one.notes])
      : ''
  const left = Map.groupBy(lives, (live) => (paired.has(live) ? '' : playsOf(live)))
  const cut = Map.groupBy(nodes, (node) => (pairs.has(node) ? '' : playsOf(node)))
  return [...cut].flatMap(([plays, [node, another]]): [Node, Live][] => {
    const parts = left.get(plays) ?? []
    if (!plays || !node || another) return []
    const { looping, loopEnd } = node.clip.props
    // In the later rounds of a loop the beats don't tell what is heard.
    const isRound = looping === true && node.end - node.zero > Number(loopEnd) + SAME_PLACE
    const isWhole = parts.some((live) => lengthOf(live) > lengthOf(node) - SAME_PLACE)
    if (isRound || isWhole || parts.length < 2) return []
    const shift = ({ zero }: Live): number => Math.abs(zero - node.zero)
    const byBeat = Map.groupBy(parts, ({ start, zero }) => start - zero)
    // Of several alike, the others are copies.
    return [...byBeat.values()].map((alike) => [
      node,
      alike.reduce((one, other) => (shift(other) < shift(one) ? other : one)),
    ])
  })
}

/** By how much a clip in the Arrangement may have moved in time with its neighbours; the likeliest first. */
function movesOf(
  pairs: readonly [Node, Live][],
  locators: readonly Point[],
): (node: Node) => number[] {
  const known = pairs.filter(([{ inArrangement }]) => inArrangement)
  const pointsOf = (some: typeof known): Point[] =>
    some
      .flatMap(([{ zero }, live]): Point[] => {
        const by = live.zero - zero
        return [
          [live.start - by, by],
          [live.end - by - 2 * SAME_PLACE, by],
        ]
      })
      .sort(([a], [b]) => a! - b!)
  // One that moved alone was dragged.
  const isOfTime = ([, by]: Point, i: number): boolean =>
    [locators[i - 1], locators[i + 1]].some((other) => other && isNear(other[1]!, by!))
  const all = [...pointsOf(known), ...locators.filter(isOfTime)].sort(([a], [b]) => a! - b!)
  const byTrack = new Map(
    [...Map.groupBy(known, ([{ track }]) => track)].map(([track, some]) => [track, pointsOf(some)]),
  )
  const around = (points: Point[], beat: number): Point[] => {
    const at = lowerBound(points, beat - SAME_PLACE)
    return points.slice(Math.max(0, at - 1), at + 1)
  }
  return ({ track, inArrangement, start }) => {
    if (!inArrangement) return []
    const own = around(byTrack.get(track) ?? [], start).map(([, by]) => by!)
    if (own.length === 2 && isNear(own[0]!, own[1]!)) return own
    // Time that was inserted or deleted moved all tracks alike.
    const beside = around(all, start)
    const places = beside.map(([beat, by]) => beat! + by!)
    const moved = beside.map(([, by]) => start + by!)
    const [before = 0, after = 0] = places
    // Deleted time has left no room for it there, unless it stayed all the same.
    const isGone =
      before < after && moved[1]! < before + SAME_PLACE && moved[0]! > after - SAME_PLACE
    if (isGone) return [NaN, 0]
    const [nearest, other] = beside
      .reverse()
      .sort(([a], [b]) => Math.abs(a! - start) - Math.abs(b! - start))
    // What began with it has moved with it.
    const isSure = nearest && isNear(nearest[0]!, start)
    return [nearest, isSure ? undefined : other].flatMap((point) => point?.[1] ?? [])
  }
}
