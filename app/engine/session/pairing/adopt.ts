// Pairs Live's objects with the document's nodes by likeness, when nothing records which is which.
import { basename } from 'node:path'
import { MASTER_ID, SONG_ID, atOnce, deriveId, isFileRef, listOf } from '@vantoro/core'
import type { Doc, DocNode, Json, NodeType, Point, Props } from '@vantoro/core'
import { notesInLive, pluginIdOf, textProp } from '../../context/index.ts'
import { IdMap, Shadow, externalKind } from '../../live/index.ts'
import type { LiveNode } from '../../live/index.ts'
import { pairClips } from './clip-pairs.ts'
import type { PlacedClip } from './clip-pairs.ts'

/** Below this share of paired tracks, returns and scenes a Set doesn't count as the same. */
export const MIN_CONFIDENCE = 0.5

const PRECISION = 1e-6
const SHORTEST_NOTE = 1e-6
const SONG_LISTS = ['track', 'return', 'scene'] as const
/** Some 5 ms of work. */
const NOTES_AT_ONCE = 1000

type Pair = [DocNode, LiveNode]
type Steps<Result = void> = Generator<void, Result>
type Fits = (node: DocNode, live: LiveNode) => boolean

const always: Fits = () => true
const sameProp =
  (key: string): Fits =>
  (node, live) =>
    node.props[key] === live.props[key]

/**
 * All plug-ins have one class, and so have all Max devices of a kind. A plug-in's id may not be read
 * yet; then the names tell them apart by which Live inserts them.
 */
const sameDevice: Fits = ({ props }, live) => {
  if (props.className !== live.props.className) return false
  if (!externalKind(props.className)) return true
  const ids = [props.pluginId, pluginIdOf(live)]
  const [wanted, found] = ids.every(Boolean) ? ids : [props.insertName, live.props.insertName]
  return !wanted || !found || wanted === found
}

const near = (a: Json | undefined, b: Json | undefined): boolean =>
  typeof a === 'number' && typeof b === 'number' && Math.abs(a - b) < PRECISION

function noteKey({ pitch, start, duration }: Props): string {
  const length = typeof duration === 'number' ? Math.max(duration, SHORTEST_NOTE) : duration
  return [pitch, start, length]
    .map((value) =>
      typeof value === 'number' ? Math.round(value / PRECISION) : JSON.stringify(value),
    )
    .join('|')
}

/** A track's automatic name begins with its number, which another takes when one before it is missing. */
const nameOf = ({ props: { name, nameOwn } }: { props: Props }): Json | undefined =>
  nameOwn === '' && typeof name === 'string' ? name.replace(/^\d+-/, '') : name

/** Pairs by names that occur once in each list. */
function matchByName(nodes: DocNode[], lives: LiveNode[], fits: Fits): Pair[] {
  const nodesNamed = Map.groupBy(nodes, nameOf)
  const livesNamed = Map.groupBy(lives, nameOf)
  return nodes.flatMap((node): Pair[] => {
    const name = nameOf(node)
    // Anything else without a name is known by its place.
    const isNamed = typeof name === 'string' && (name !== '' || node.type === 'groove')
    if (!isNamed || nodesNamed.get(name)!.length > 1) return []
    const [live, another] = livesNamed.get(name) ?? []
    return live && !another && fits(node, live) ? [[node, live]] : []
  })
}

/** Each node takes the first fitting object behind the previous match. */
function matchInOrder(nodes: DocNode[], lives: LiveNode[], fits: Fits): Pair[] {
  let from = 0
  return nodes.flatMap((node): Pair[] => {
    const at = lives.findIndex((live, place) => place >= from && fits(node, live))
    if (at < 0) return []
    from = at + 1
    return [[node, lives[at]!]]
  })
}

/** Each node takes the first fitting object that is still free. */
function matchFirst(nodes: DocNode[], lives: LiveNode[], fits: Fits): Pair[] {
  const free = [...lives]
  return nodes.flatMap((node): Pair[] => {
    const at = free.findIndex((live) => fits(node, live))
    return at < 0 ? [] : [[node, free.splice(at, 1)[0]!]]
  })
}

function matchNotes(notes: DocNode[], lives: LiveNode[]): Pair[] {
  const free = Map.groupBy(lives, ({ props }) => noteKey(props))
  return notes.flatMap((note): Pair[] => {
    const live = free.get(noteKey(note.props))?.shift()
    return live ? [[note, live]] : []
  })
}

export const sameNotes = (notes: DocNode[], lives: LiveNode[]): boolean =>
  notes.length === lives.length && matchNotes(notes, lives).length === notes.length

/** By document id: the name of the sound file that each clip and device of a Live played. */
export type SoundFiles = ReadonlyMap<string, string | undefined>

/** What Live had of the document's tracks, returns and scenes before it was started again. */
export interface FormerParts {
  /** Also devices that can't be in the open Set. */
  lacked: ReadonlySet<string>
  /** By document id: their places, which differ from the session's in a Live that can't move them. */
  places: ReadonlyMap<string, number>
  /** By document id: the names of the sound files that its clips played. */
  samples: ReadonlyMap<string, string>
  /**
   * Given only when Live was started again during the session, or with a file whose return was merged: a take or Simpler
   * of which the session has no sound then pairs only with one that plays the same file.
   */
  played?: SoundFiles
}

const NONE: FormerParts = { lacked: new Set(), places: new Map(), samples: new Map() }

interface Former extends FormerParts {
  known: ReadonlyMap<string, string>
}

class Adoption {
  /** Pairs made by likeness. */
  count = 0
  readonly ids = new IdMap()
  /** In Live, and in no pair. */
  readonly left: LiveNode[] = []
  private readonly doc: Doc
  private readonly shadow: Shadow
  private readonly claimedLive = new Set([SONG_ID, MASTER_ID])
  private readonly claimedDoc = new Set([SONG_ID, MASTER_ID])
  /** Document ids by Live's, of objects that were paired before. */
  private readonly known: ReadonlyMap<string, string>
  private readonly lacked: ReadonlySet<string>
  private readonly places: ReadonlyMap<string, number>
  private readonly samples: ReadonlyMap<string, string>
  private readonly played: SoundFiles | undefined

  constructor(doc: Doc, shadow: Shadow, { known, lacked, places, samples, played }: Former) {
    this.doc = doc
    this.shadow = shadow
    this.known = known
    this.lacked = lacked
    this.places = places
    this.samples = samples
    this.played = played
  }

  byId(): void {
    for (const [liveId, docId] of this.known) if (!this.isNote(liveId)) this.claim(liveId, docId)
    for (const { id } of this.shadow.exceptNotes()) this.claim(id, id)
  }

  /** Keeps what is left in Live apart from the nodes that have its ids: those are other objects. */
  setApart(): void {
    for (const live of this.shadow.nodes.values()) {
      const { id, parent } = live
      if (this.claimedLive.has(id)) continue
      this.left.push(live)
      if (this.doc.has(id)) this.ids.bind(id, deriveId(id, 'apart', parent ?? SONG_ID))
    }
  }

  /** Binds two ids that are known to be one object, when both sides still have it. */
  private claim(liveId: string, docId: string): boolean {
    const type = this.doc.get(docId)?.type
    if (type === undefined || type !== this.shadow.get(liveId)?.type) return false
    if (this.claimedLive.has(liveId) || this.claimedDoc.has(docId)) return false
    this.claimedLive.add(liveId)
    this.claimedDoc.add(docId)
    this.ids.bind(liveId, docId)
    return true
  }

  *byLikeness(): Steps {
    const isTrack: Fits = (node, live) =>
      sameProp('kind')(node, live) && (nameOf(node) === nameOf(live) || !this.isOther(node, live))
    for (const type of SONG_LISTS)
      this.match(SONG_ID, type, type === 'track' ? isTrack : always, matchByName, matchInOrder)
    this.match(SONG_ID, 'groove', always, matchByName)
    // Inserted time may have put one where another was.
    const isThere: Fits = (node, live) => near(node.props.time, live.props.time)
    const isSame: Fits = (node, live) => sameProp('name')(node, live) && isThere(node, live)
    this.match(SONG_ID, 'locator', isSame, matchFirst)
    this.match(SONG_ID, 'locator', always, matchByName)
    this.match(SONG_ID, 'locator', isThere, matchFirst)
    const tracks = this.doc.children(SONG_ID, 'track')
    const isDevice: Fits = (node, live) =>
      sameDevice(node, live) && (!sampleOf(live) || !this.playsOther(node, live))
    for (const { id } of [...tracks, ...this.doc.children(SONG_ID, 'return'), { id: MASTER_ID }]) {
      this.match(id, 'device', isDevice, matchInOrder)
    }
    for (const { id } of tracks) {
      this.match(id, 'take', always, matchByName, matchInOrder)
    }
    yield* this.matchClips(tracks)
    let notes = 0
    for (const { id } of tracks) {
      for (const clip of this.doc.children(id, 'clip')) {
        if (clip.props.kind !== 'midi') continue
        this.matchNotesOf(clip.id)
        notes += this.doc.noteCount(clip.id)
        if (notes < NOTES_AT_ONCE) continue
        notes = 0
        yield
      }
    }
  }

  /** Nothing is left of the track: the person has deleted it, and made the other in its place. */
  private isOther({ id }: DocNode, live: LiveNode): boolean {
    const { doc, shadow } = this
    const [clips, liveClips] = [doc.children(id, 'clip'), shadow.children(live.id, 'clip')]
    const [devices, liveDevices] = [doc.children(id, 'device'), shadow.children(live.id, 'device')]
    // In a track without clips somebody may just have changed the instrument.
    if (clips.length === 0 || liveClips.length + liveDevices.length === 0) return false
    const sameClip: Fits = ({ props: { name, start } }, { props }) =>
      (name !== '' && name === props.name) || near(start, props.start)
    return (
      !clips.some((clip) => liveClips.some((now) => sameClip(clip, now))) &&
      !devices.some((device) => liveDevices.some((now) => sameDevice(device, now)))
    )
  }

  /** No note moves to another clip: one that has its id there is another note. */
  private matchNotesOf(clip: string): void {
    const liveClip = this.paired(clip)
    if (liveClip === null) return
    const others = this.shadow.children(liveClip, 'note').filter(({ id }) => {
      const docId = this.known.get(id) ?? id
      return this.doc.get(docId)?.parent !== clip || !this.claim(id, docId)
    })
    if (others.length > 0) this.match(clip, 'note', always, matchNotes)
  }

  private isNote(liveId: string): boolean {
    return this.shadow.get(liveId)?.type === 'note'
  }

  /** Runs the matchers in turn over the free children of a paired parent. */
  private match(
    parent: string,
    type: NodeType,
    fits: Fits,
    ...matchers: (typeof matchFirst)[]
  ): void {
    const liveParent = this.paired(parent)
    if (liveParent === null) return
    const order = Shadow.orderKey(type, liveParent)
    const lives =
      order === null
        ? this.shadow.children(liveParent, type)
        : (this.shadow.orders.get(order) ?? []).flatMap((id) => this.shadow.get(id) ?? [])
    const placeOf = ({ id }: DocNode): number => this.places.get(id) ?? 0
    const nodes = this.doc.children(parent, type).toSorted((a, b) => placeOf(a) - placeOf(b))
    // What Live had no room for comes last: it would take another's place. A device would take its contents, too.
    const passes = (type === 'device' ? [false] : [false, true]).flatMap((lacked) => {
      const some = nodes.filter(({ id }) => this.lacked.has(id) === lacked)
      return matchers.map((matcher) => ({ some, matcher }))
    })
    for (const { some, matcher } of passes) {
      const freeNodes = some.filter(({ id }) => !this.claimedDoc.has(id))
      const freeLives = lives.filter(({ id }) => !this.claimedLive.has(id))
      for (const [node, live] of matcher(freeNodes, freeLives, fits)) {
        this.claim(live.id, node.id)
        if (live.id !== node.id) this.count++
      }
    }
  }

  /** The sound of what was there before would be shared as the take's, or as that of an empty Simpler. */
  private playsOther({ id, props }: DocNode, live: LiveNode): boolean {
    const { played } = this
    if (!played || isFileRef(props.file)) return false
    // A clip whose file was missing then plays it once that is found.
    const wasMissing = live.type === 'clip' && played.get(id) === ''
    return !wasMissing && played.get(id) !== sampleOf(live)
  }

  private paired(docId: Json | undefined): string | null {
    return typeof docId === 'string' && this.claimedDoc.has(docId) ? this.ids.toLive(docId) : null
  }

  private *matchClips(tracks: readonly DocNode[]): Steps {
    const nodes: PlacedClip<DocNode>[] = []
    const lives: PlacedClip<LiveNode>[] = []
    const scenes = new Map((this.shadow.orders.get('scenes') ?? []).map((id, at) => [id, at]))
    for (const { id } of tracks) {
      const liveTrack = this.paired(id)
      if (liveTrack === null) continue
      for (const clip of this.doc.children(id, 'clip')) {
        const take = textProp(clip, 'take')
        const lane = take === undefined ? '' : this.paired(take)
        if (this.claimedDoc.has(clip.id) || lane === null) continue
        const scene = scenes.get(this.paired(clip.props.scene) ?? '')
        const notes = notesInLive(this.doc.children(clip.id, 'note'))
        const sample = this.samples.get(clip.id)
        nodes.push({ ...placed(clip, liveTrack, lane, scene, notes), sample })
      }
      for (const clip of this.shadow.children(liveTrack, 'clip')) {
        if (this.claimedLive.has(clip.id)) continue
        const scene = scenes.get(textProp(clip, 'scene') ?? '')
        const notes = this.shadow.children(clip.id, 'note')
        const take = textProp(clip, 'take') ?? ''
        lives.push({ ...placed(clip, liveTrack, take, scene, notes), sample: sampleOf(clip) })
      }
      yield
    }
    const locators = this.doc.children(SONG_ID, 'locator').flatMap(({ id, props }): Point[] => {
      const now = this.shadow.get(this.paired(id) ?? '')?.props.time
      return typeof now === 'number' ? [[Number(props.time), now - Number(props.time)]] : []
    })
    locators.sort(([a], [b]) => a! - b!)
    for (const [node, live] of pairClips(nodes, lives, locators)) {
      if (isUnheard(node) && this.playsOther(node, live)) continue
      this.claim(live.id, node.id)
      if (live.id !== node.id) this.count++
    }
  }
}

/** An audio clip of which only its maker's Live has the sound. */
export const isUnheard = ({ type, props }: DocNode): boolean =>
  type === 'clip' && props.kind === 'audio' && !isFileRef(props.file)

/** The name of the sound file that a clip plays in Live. */
export function sampleOf(clip: LiveNode): string | undefined {
  const path = textProp(clip, '_path')
  return path && basename(path)
}

function placed<Clip extends { props: Props }>(
  clip: Clip,
  track: string,
  take: string,
  scene: number | undefined,
  notes: readonly { props: Props }[],
): PlacedClip<Clip> {
  const { view, kind, name, length, color, muted, gain, pitchCoarse } = clip.props
  const inArrangement = view !== 'session'
  const start = inArrangement ? Number(clip.props.start) : (scene ?? Infinity)
  const zero = start - Number(clip.props.startMarker ?? 0)
  const held = heldIn(clip, notes)
  return {
    clip,
    track,
    lane: JSON.stringify([view, kind, take]),
    inArrangement,
    start,
    end: inArrangement ? start + Number(length) : start,
    zero,
    look: JSON.stringify([color ?? null, muted, Math.round(Number(gain) / PRECISION), pitchCoarse]),
    name,
    notes: held.notes,
    content: JSON.stringify([name, held.content]),
    notesFrom: (from, [first, last] = [-Infinity, Infinity]) =>
      notes.flatMap(({ props }) => {
        const beat = zero + Number(props.start)
        const isBetween = beat > first - PRECISION && beat < last - PRECISION
        return isBetween ? noteKey({ ...props, start: beat - from }) : []
      }),
  }
}

/** What tells a clip from others whatever its name, and wherever it stands. */
export function heldIn(
  { props: { length, startMarker, warps } }: { props: Props },
  notes: readonly { props: Props }[],
): { notes: string[]; content: string } {
  const noteKeys = notes.map(({ props }) => noteKey(props)).sort()
  // Two samples are seldom warped alike, and may have one name and length.
  const times = [length, startMarker, ...listOf(warps).flat()].map((value) =>
    Math.round(Number(value ?? 0) / PRECISION),
  )
  return { notes: noteKeys, content: JSON.stringify([times, noteKeys]) }
}

/** Finds the pairs. Neither the document nor the mirror may change between the steps. */
export function* adoption(
  doc: Doc,
  shadow: Shadow,
  former: Partial<FormerParts> = {},
  known: Former['known'] = new Map(),
): Steps<Pick<Adoption, 'ids' | 'count' | 'left'>> {
  const adopting = new Adoption(doc, shadow, { known, ...NONE, ...former })
  adopting.byId()
  yield
  yield* adopting.byLikeness()
  yield
  adopting.setApart()
  yield
  return adopting
}

/**
 * Fills `ids` anew and gives the number of pairs made by likeness. With `keep`, the pairs that it
 * held before are tried first.
 */
export function adopt(
  doc: Doc,
  shadow: Shadow,
  ids: IdMap,
  { keep = false, former = {} }: { keep?: boolean; former?: Partial<FormerParts> } = {},
): number {
  const adopted = atOnce(adoption(doc, shadow, former, new Map(keep ? ids.pairs() : [])))
  ids.replace(adopted.ids)
  return adopted.count
}

/** The share of the document's tracks, returns and scenes that Live holds. */
export function matchConfidence(doc: Doc, ids: IdMap, shadow: Shadow): number {
  const nodes = SONG_LISTS.flatMap((type) => doc.children(SONG_ID, type))
  if (nodes.length === 0) return 1
  return nodes.filter(({ id }) => shadow.has(ids.toLive(id))).length / nodes.length
}
