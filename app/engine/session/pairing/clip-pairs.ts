// Which clip is which after a Set was rearranged. Whole parts of a song move in time, so a clip is known by
// what it holds; identical ones by how their neighbours moved; and by its place only at last.
import { lowerBound } from '@vantoro/core'
import type { DocNode, Json, Point, Props } from '@vantoro/core'
import { SAME_BEAT } from '../../context/index.ts'
import type { LiveNode } from '../../live/index.ts'
import { isNear, pairRow } from './equal-rows.ts'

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
  /** What else tells it from its equals, such as its colour. */
  look: string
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

/** Of the clips in Live that are `free`, the one that `node` is. `rivals`: how many could be one of those. */
type Choose = (node: Node, free: Live[], rivals: number) => Live | undefined

const onlyOne: Choose = (_, free, rivals) =>
  free.length === 1 && rivals === 1 ? free[0] : undefined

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
      (node.name !== live.name || lengthOf(live) > lengthOf(node) + SAME_BEAT)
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
    if (other === node || from > to - SAME_BEAT) return false
    return hasMost(held, other.notesFrom(zero, [from, to]))
  })
}

/** `locators`: their beats, and by how much they have moved. */
export function pairClips(
  nodes: readonly Node[],
  lives: readonly Live[],
  locators: readonly Point[] = [],
): [DocNode, LiveNode][] {
  const search = new PairSearch(nodes, lives, locators)
  search.pairSingles()
  search.preferEdited()
  search.pairRows()
  search.pairAlike()
  search.pairChanged()
  return [...search.pairs].map(([node, live]) => [node.clip, live.clip])
}

/** Each step pairs what the steps before it have left. */
class PairSearch {
  readonly pairs = new Map<Node, Live>()
  private readonly nodes: readonly Node[]
  private readonly lives: readonly Live[]
  private readonly locators: readonly Point[]
  private readonly nodesIn: ReadonlyMap<string, Node[]>
  private readonly livesIn: ReadonlyMap<string, Live[]>
  /** The notes of each in the Arrangement that is like no clip was before. */
  private readonly changed: Map<Live, ReadonlySet<string>>
  /** How far a clip has probably moved, and how far else. */
  private ways: ((node: Node) => number)[] = []

  constructor(nodes: readonly Node[], lives: readonly Live[], locators: readonly Point[]) {
    // Beside deleted time two of several alike may belong at one place: with the first one there, all stay in order.
    this.nodes = nodes.toSorted((a, b) => a.start - b.start)
    this.lives = lives
    this.locators = locators
    this.nodesIn = Map.groupBy(this.nodes, laneOf)
    this.livesIn = Map.groupBy(
      lives.toSorted((a, b) => a.start - b.start),
      laneOf,
    )
    const contents = new Set(nodes.map(likenessOf))
    this.changed = new Map(
      lives
        .filter((live) => live.inArrangement && !contents.has(likenessOf(live)))
        .map((live) => [live, new Set(live.notes)]),
    )
  }

  pairSingles(): void {
    this.pairBy(likenessOf, onlyOne)
  }

  /** A copy is like what it was made of, also if that was edited since and stands where it did. */
  preferEdited(): void {
    const { pairs, changed, locators } = this
    for (const [node, copy] of pairs) {
      const versions = isNear(copy.zero, node.zero) ? [] : this.versionsOf(node)
      if (versions.length === 0) continue
      const others = new Map(pairs)
      others.delete(node)
      const ways = movesOf([...others], locators)(node)
      const isAlong = (live: Live): boolean => ways.some((by) => isNear(live.zero, node.zero + by))
      const edited = versions.find((live) => isAlong(live) || isNear(live.zero, node.zero))
      if (!edited || isAlong(copy)) continue
      pairs.set(node, edited)
      changed.delete(edited)
    }
  }

  /** Those of one name that play the same. */
  pairRows(): void {
    const { pairs, locators } = this
    const rowOf = (node: Node): string =>
      node.inArrangement && !pairs.has(node)
        ? JSON.stringify([laneOf(node), node.name, node.sample, node.notes])
        : ''
    const rows = Map.groupBy(this.nodes, rowOf)
    rows.delete('')
    const taken = new Set(pairs.values())
    const known = [...pairs]
    let moves = movesOf(known, locators)
    // Clips that have no equal tell by how much others have moved.
    for (const isAlone of [true, false]) {
      for (const row of rows.values()) {
        if ((row.length === 1) !== isAlone) continue
        const one = row[0]!
        const found = this.versionsOfRow(row).filter((live) => !taken.has(live))
        const [head, another] = found.filter((live) =>
          isNear(live.start - live.zero, one.start - one.zero),
        )
        // Cut in two, it is where its beginning is, also if that was moved away.
        if (isAlone && head && !another) pairs.set(one, head)
        const notes = one.notes.join()
        for (const [node, live] of pairRow(
          row,
          found,
          moves,
          (now) => now.notes.join() !== notes,
        )) {
          known.push([node, live])
          if (!pairs.has(node)) pairs.set(node, live)
        }
        for (const node of row) if (pairs.has(node)) taken.add(pairs.get(node)!)
      }
      moves = movesOf(known, locators)
    }
    this.ways = [0, 1].map((way) => (node) => moves(node)[way] ?? 0)
  }

  /** Where they are expected, else the nearest. */
  pairAlike(): void {
    for (const by of this.ways)
      this.pairBy(likenessOf, (node, free) =>
        free.find((live) => isNear(live.start, node.start + by(node))),
      )
    const distance = (node: Node, live: Live): number =>
      Math.abs(live.start - node.start - this.ways[0]!(node))
    this.pairBy(likenessOf, (node, free) =>
      free.toSorted((a, b) => distance(node, a) - distance(node, b)).at(0),
    )
  }

  /** Of a clip that was cut, each piece plays the same where it did. */
  pairChanged(): void {
    const { nodes, lives, pairs } = this
    const ways = [...this.ways, () => 0]
    const paired = new Set(pairs.values())
    const left = [
      ...nodes.filter((node) => !pairs.has(node)),
      ...lives.filter((live) => !paired.has(live)),
    ].filter((one) => one.inArrangement && (one.sample || one.notes.length > 0))
    const held = new Map<PlacedClip, string>(
      left.map((one) => [one, JSON.stringify([laneOf(one), one.sample, one.notes])]),
    )
    for (const edge of ['start', 'end', 'zero'] as const)
      for (const by of ways)
        this.pairBy(
          (one) => held.get(one) ?? '',
          (node, free) => free.find((live) => isNear(live[edge], node[edge] + by(node))),
        )
    for (const edge of ['start', 'end'] as const)
      for (const by of ways)
        this.pairBy(laneOf, (node, free) =>
          free.find(
            (live) =>
              isNear(live[edge], node[edge] + by(node)) &&
              !isReplaced(node, live, edge) &&
              !this.isPart(node, live, edge),
          ),
        )
    // Dragged to another track.
    const heldAnywhere = (one: PlacedClip): string =>
      one.sample || one.notes.length > 0 ? JSON.stringify([one.lane, one.sample, one.content]) : ''
    this.pairBy(heldAnywhere, onlyOne)
  }

  /** Pairs those with one key, as `choose` says. */
  private pairBy(keyOf: (one: PlacedClip) => string, choose: Choose): void {
    const { pairs } = this
    const paired = new Set(pairs.values())
    const nodesLeft = Map.groupBy(this.nodes, (node) => (pairs.has(node) ? '' : keyOf(node)))
    const livesLeft = Map.groupBy(this.lives, (live) => (paired.has(live) ? '' : keyOf(live)))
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

  private isPart(node: Node, live: Live, edge: 'start' | 'end'): boolean {
    return isJoined(node, live, edge, this.nodesIn.get(laneOf(node))!)
  }

  /** What the clip may be by now, with other notes than any had before. */
  private versionsOf(node: Node): Live[] {
    return (this.livesIn.get(laneOf(node)) ?? []).filter((live) => {
      const notes = this.changed.get(live)
      if (!notes) return false
      const isLike = node.sample ? node.sample === live.sample : hasMost(notes, node.notes)
      return isLike && !this.isPart(node, live, 'start')
    })
  }

  /** What may be any of these equal clips by now. */
  private versionsOfRow(row: readonly Node[]): Live[] {
    const one = row[0]!
    const contents = new Set(row.map(({ content }) => content))
    const versions = new Set(this.versionsOf(one))
    return (this.livesIn.get(laneOf(one)) ?? []).filter(
      (live) =>
        live.name === one.name &&
        !(one.sample && live.sample && one.sample !== live.sample) &&
        (contents.has(live.content) || versions.has(live)),
    )
  }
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
          [live.end - by - 2 * SAME_BEAT, by],
        ]
      })
      .sort(([a], [b]) => a! - b!)
  // One that moved alone was dragged.
  const isOfTime = ([, by]: Point, i: number): boolean =>
    [locators[i - 1], locators[i + 1]].some((other) => other && isNear(other[1]!, by!))
  const all = [...pointsOf(known), ...locators.filter(isOfTime)].sort(([a], [b]) => a! - b!)
  // The song begins where it did.
  if (all.length > 0) all.unshift([-Infinity, 0])
  const byTrack = new Map(
    [...Map.groupBy(known, ([{ track }]) => track)].map(([track, some]) => [track, pointsOf(some)]),
  )
  const around = (points: Point[], beat: number): Point[] => {
    const at = lowerBound(points, beat - SAME_BEAT)
    return points.slice(Math.max(0, at - 1), at + 1)
  }
  return ({ track, inArrangement, start, end }) => {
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
      before < after && moved[0]! > after - SAME_BEAT && end - start + moved[1]! < after + SAME_BEAT
    if (isGone) return [NaN, 0]
    const [nearest, other] = beside
      .reverse()
      .sort(([a], [b]) => Math.abs(a! - start) - Math.abs(b! - start))
    // What began with it has moved with it.
    const isSure = nearest && isNear(nearest[0]!, start)
    return [nearest, isSure ? undefined : other].flatMap((point) => point?.[1] ?? [])
  }
}
