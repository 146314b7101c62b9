// Which of the session's chains each chain of a rack in Live is. Their numbers differ from when chains came,
// went or changed places on one side until the other side has the new contents.
import { chainMoves, followChains, textOf } from '@vantoro/core'
import type { ChainMoves, Props } from '@vantoro/core'
import type { Direction } from './param-keys.ts'

/** From a chain's place in Live to its place on the other side; null when all have the same. */
type Places = ChainMoves | null

interface Rack {
  session: Places
  /** The layout that Live had as long as it held the session's contents. */
  layout?: string
  /** From before the person first rearranged it: they may take that back. */
  former?: { props: Props; session: Places } | undefined
  /** The contents that are on their way into Live: the session's at the time, and what it became since. */
  coming?: Places
  /** What automation inside the rack is called in Live, and what the session calls it by now. */
  targets?: Map<string, string>
  /** The contents that Live wrote to a file last. `session`: from the places in there to the session's. */
  exported?: { places: Places; session: Places; chains: readonly NamedChain[] } | undefined
}

/** A chain in a file. One without a name is called after its devices in Live. */
export interface NamedChain {
  place: string
  name: string
}

const inverse = (moves: ChainMoves): ChainMoves =>
  new Map(Array.from(moves, ([from, to]) => [to, from]))

function compose(first: Places, second: ChainMoves): ChainMoves {
  if (!first) return second
  const both = Array.from(first, ([from, to]) => [from, second.get(to)] as const)
  return new Map(both.flatMap(([from, to]) => (to === undefined ? [] : [[from, to]])))
}

function standAs(chains: readonly NamedChain[], props: Props): boolean {
  const next = chains.filter(({ place }) => !place.startsWith('r')).length
  const isNamed = ({ place, name }: NamedChain): boolean => {
    const here = props[`c:${place}:name`]
    return typeof here === 'string' && here.endsWith(name)
  }
  return (props[`c:${next}:name`] ?? null) === null && chains.every(isNamed)
}

/** Live's props, with what else tells one chain from its twin: its knobs, and the plug-ins in it. */
function withMarks(props: Props): Props {
  const marked = { ...props }
  for (const [key, value] of Object.entries(props)) {
    const [, place, rest] = /^n:[0-9a-f]{6}:(r?\d+)\.(.+)$/.exec(key) ?? []
    if (place && value !== null) marked[`c:${place}:${rest!.replaceAll(':', '.')}`] = value
  }
  for (const [path, plugin] of Object.entries(props._np ?? {})) {
    const dot = path.indexOf('.')
    const { i } = plugin as { i?: string }
    if (i) marked[`c:${path.slice(0, dot)}:${path.slice(dot + 1)}`] = i
  }
  return marked
}

/** Live's word for what a device holds, without the part that changes by itself after a load. */
export const contentsShape = (word: string): string => word.replace(/~[0-9a-f]{8}/, '')
const shapeOf = ({ _digest }: Props): string => contentsShape(textOf(_digest))

/** The chains are as they were. Of one that was deleted since, the last two reports don't tell that. */
const isBack = (former: Props, now: Props): boolean =>
  shapeOf(former) === shapeOf(now) && chainMoves(withMarks(now), withMarks(former)) === null

export class ChainPlaces {
  /** By document id. */
  private readonly racks = new Map<string, Rack>()
  private holdsSessions = (_id: string): boolean => false
  /** By the session's key: names that the person changed just now, which collaborators may not know yet. */
  formerNames = (_id: string): Props => ({})

  /** `holdsSessions`: whether the rack in Live is known to have the session's contents. */
  setHolder(holdsSessions: (id: string) => boolean): void {
    this.holdsSessions = holdsSessions
  }

  /**
   * Live and the session have different contents, and nobody saw how that came. `isOwn`: Live's aren't known to come
   * from the session, which then has none of its chains under another name.
   */
  found(id: string, live: Props, session: Props, isOwn: boolean): void {
    const places = chainMoves(live, session, isOwn)
    Object.assign(this.rack(id), { session: places, former: undefined })
  }

  /** Live holds the session's contents. What it wrote to a file before that may still be shared. */
  sameAsSession(id: string): void {
    this.racks.set(id, { session: null, exported: this.racks.get(id)?.exported })
  }

  /** The person may have moved chains in Live, made some or deleted some. Gives where each was before. */
  rearranged(id: string, before: Props, now: Props): Places {
    const rack = this.rack(id)
    rack.layout ??= textOf(before._nsig)
    const moves = chainMoves(withMarks(now), withMarks(before))
    if (!moves) return null
    const { exported, former } = rack
    rack.former ??= { props: before, session: rack.session }
    if (former && isBack(former.props, now)) rack.session = former.session
    else rack.session = rack.session ? compose(moves, rack.session) : moves
    // Live tells what changed a moment later, and may have written it to the file already. Or it was taken back.
    const isInFile = exported && standAs(exported.chains, now) && !standAs(exported.chains, before)
    if (isInFile) Object.assign(exported, { places: null, session: rack.session })
    else if (exported) exported.places = exported.places ? compose(moves, exported.places) : moves
    return moves
  }

  /** The session has other contents for the rack. */
  sessionMoved(id: string, moves: ChainMoves): void {
    const rack = this.rack(id)
    rack.session = compose(rack.session, moves)
    if (rack.exported) rack.exported.session = compose(rack.exported.session, moves)
    if (rack.former) rack.former.session = compose(rack.former.session, moves)
    if (rack.coming !== undefined) rack.coming = compose(rack.coming, moves)
  }

  loadSent(id: string): void {
    this.rack(id).coming = null
  }

  loaded(id: string): void {
    this.racks.set(id, { session: this.racks.get(id)?.coming ?? null })
  }

  /** Live has just written the rack to a file. */
  exported(id: string, chains: readonly NamedChain[]): void {
    const rack = this.rack(id)
    rack.exported = { places: null, session: this.inSession(id), chains }
  }

  /** From each chain's place in Live to the one that it has in the exported contents. */
  exportedFrom(id: string): Places {
    return this.racks.get(id)?.exported?.places ?? null
  }

  /** Whether the exported contents have a chain at the place, which Live may have lost since. */
  isExported(id: string, place: string): boolean {
    return this.racks.get(id)?.exported?.chains.some((chain) => chain.place === place) ?? false
  }

  /** Where the session has the chain that is at this place in the exported contents. */
  exportedInSession(id: string, place: string): string | undefined {
    const session = this.racks.get(id)?.exported?.session
    return session ? session.get(place) : place
  }

  /** The session has the exported contents. */
  shared(id: string): void {
    this.racks.set(id, { session: this.exportedFrom(id) })
  }

  /** From each chain's place in Live to the session's; null when all have the same. */
  inSession(id: string): Places {
    const places = this.racks.get(id)?.session ?? null
    return places && this.holdsSessions(id) ? null : places
  }

  /** The session's layout, if Live has had another one since. */
  sessionLayout(id: string): string | undefined {
    return this.racks.get(id)?.layout
  }

  /** From each of the session's chains to its place in Live; null when all have the same. */
  inLive(id: string): Places {
    const places = this.inSession(id)
    return places && inverse(places)
  }

  translate(id: string, props: Props, direction: Direction): Props {
    const places = this.inSession(id)
    if (!places) return props
    return followChains(props, direction === 'toDoc' ? places : inverse(places))
  }

  /** The session's automation of something inside the rack moved on with it, which Live is yet to do. */
  targetMoved(id: string, live: string, session: string): void {
    const rack = this.rack(id)
    rack.targets ??= new Map()
    rack.targets.set(live, session)
  }

  target(id: string, name: string, direction: Direction): string {
    const targets = this.racks.get(id)?.targets
    if (!targets) return name
    if (direction === 'toDoc') return targets.get(name) ?? name
    return targets.entries().find(([, session]) => session === name)?.[0] ?? name
  }

  forget(id: string): void {
    this.racks.delete(id)
  }

  clear(): void {
    this.racks.clear()
  }

  private rack(id: string): Rack {
    let rack = this.racks.get(id)
    if (!rack) this.racks.set(id, (rack = { session: null }))
    return rack
  }
}
