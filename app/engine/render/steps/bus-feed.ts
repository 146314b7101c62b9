// What a return, a group or the main track hears: the settings of all that feeds it, which hold for the
// whole song, and the clips, which count only for the passages around them.
import { SONG_ID, compareText } from '@vantoro/core'
import type { Doc, DocNode } from '@vantoro/core'
import { fileHash, textProp } from '../../context/index.ts'
import { sha256Hex } from '../../live/index.ts'
import { quantize, shortDigest, sortedByFirst } from '../base/digests.ts'
import {
  arrangementStart,
  isTake,
  pairsExcept,
  songProps,
  storedPoints,
  targetOf,
} from '../base/nodes.ts'
import type { KeyList } from '../base/nodes.ts'
import { EPS, numberOr } from '../base/numbers.ts'
import { busKindOf } from '../chains/render-chain.ts'
import type { BusKind } from '../chains/types.ts'
import { unitKey } from '../chains/unit-keys.ts'
import { timingOf } from '../curves/song-time.ts'
import type { SongTime } from '../curves/types.ts'
import { BUS_CLIP_NOT_SOUND, envelopeRows, noteRows, tuningDigest } from './live-parts.ts'
import { timingPart } from './render-steps.ts'
import type { BusFeed } from './types.ts'

/**
 * Describes a bus's input as digests, so that two states of a song can be compared without
 * rendering. `busFeedTracks` finds what feeds the bus, `feederText` and `pieceOf` describe a
 * feeder's settings and clips, and `makeBusFeed` joins them. Settings go into one `fixed` digest,
 * while clips go into a digest per passage, so moving a late clip leaves the early passages as
 * they were.
 */
const BUS_PASSAGE_BEATS = 8
/** How long a clip may still be heard in a bus after it has ended. */
export const BUS_LOOKBACK_BEATS = 16

/**
 * Part of each `fixed` digest, so a new number makes all of them differ from earlier ones.
 */
const BUS_VERSION = 1
/**
 * Bounds the walk up the groups, so groups that name each other in a ring can't keep it going.
 */
const MAX_GROUP_DEPTH = 32

/**
 * A change to one of these props leaves the feeder's text as it was.
 */
const BUS_TRACK_NOT_SOUND: KeyList = {
  keys: ['name', 'nameOwn', 'color', 'info', 'noStop'],
  prefixes: ['_', 'pas@'],
}

/** What one Arrangement clip plays into a bus. */
export interface Piece {
  from: number
  to: number
  part: string
}

/** What one track or return gives to the buses that it feeds. */
export interface Feeder {
  /** Its entry in a feed's fixed list, as JSON. */
  text: string
  pieces: Piece[]
}

export function busFeedTracks(doc: Doc, busId: string): DocNode[] {
  const kind = busKindOf(doc, busId)
  if (!kind) return []
  const tracks = doc.children(SONG_ID, 'track')
  if (kind === 'group') return tracks.filter((track) => isInGroup(doc, track, busId))
  // For a bus that isn't a group: all tracks, and the returns except the bus itself.
  return [...tracks, ...doc.children(SONG_ID, 'return').filter(({ id }) => id !== busId)]
}

function isInGroup(doc: Doc, track: DocNode, groupId: string): boolean {
  // Starts with the parent and goes up, so nesting counts: a track in B is also in A if B is in A.
  let group = textProp(track, 'group')
  for (let depth = 0; group !== undefined && depth < MAX_GROUP_DEPTH; depth++) {
    if (group === groupId) return true
    group = textProp(doc.get(group), 'group')
  }
  return false
}

export function feederText(doc: Doc, node: DocNode): string {
  const { id, type } = node
  // Devices stay in the order of the document, while lanes are sorted by target below, so the
  // order in which lanes were made doesn't matter.
  const units = doc.children(id, 'device').map(unitKey)
  const lanes = doc
    .children(id, 'lane')
    .map((lane) => [targetOf(lane), storedPoints(lane)] as const)
  const keys = pairsExcept(node, BUS_TRACK_NOT_SOUND)
  return JSON.stringify(quantize([id, type, keys, units, sortedByFirst(lanes)]))
}

export function pieceOf(doc: Doc, clip: DocNode): Piece | undefined {
  const from = arrangementStart(clip)
  const length = numberOr(clip.props.length, 0)
  // A clip without an Arrangement start, one without length and a take give no piece.
  if (from === undefined || length <= 0 || isTake(clip)) return undefined
  const digest = shortDigest(
    quantize([
      fileHash(clip.props.file),
      pairsExcept(clip, BUS_CLIP_NOT_SOUND),
      noteRows(doc, clip).map(([pitch, start, ...rest]) => [start, pitch, ...rest]),
      envelopeRows(doc, clip, () => true),
    ]),
  )
  // The parent's id is included, so equal clips on two tracks still give two different parts.
  return { from, to: from + length, part: `${clip.parent}:${digest}` }
}

export function makeBusFeed(
  doc: Doc,
  kind: BusKind,
  { tempoMap, sigMap }: SongTime,
  feeders: readonly Feeder[],
): BusFeed {
  const song = [
    'bus',
    BUS_VERSION,
    kind,
    timingPart(timingOf(doc)),
    tuningDigest(doc),
    songProps(doc).groove ?? null,
    ...(tempoMap || sigMap ? [['moving', tempoMap ?? null, sigMap ?? null]] : []),
  ]
  const entries = song.map((entry) => JSON.stringify(quantize(entry)))
  // The feeders' texts are JSON already and are joined as they stand. Their order counts: the same
  // feeders in another order give another digest.
  const fixed = sha256Hex(`[${[...entries, ...feeders.map(({ text }) => text)].join()}]`)

  const pieces = feeders.flatMap((feeder) => feeder.pieces)
  // With a last clip that ends at beat 33, 33 / 8 rounds up to 5, and one more makes 6 passages or
  // 48 beats. Without clips the length is 0.
  const end = pieces.reduce((latest, { to }) => Math.max(latest, to), 0)
  // One passage more, for what rings on.
  const passages = end > 0 ? Math.ceil(end / BUS_PASSAGE_BEATS - EPS) + 1 : 0
  const digests = new Map<number, string>()
  const along = (k: number): string => {
    // Worked out when a passage is first asked for and then kept for later calls.
    const digest = digests.get(k) ?? passageDigest(pieces, k * BUS_PASSAGE_BEATS)
    digests.set(k, digest)
    return digest
  }
  return { kind, length: passages * BUS_PASSAGE_BEATS, fixed: fixed.slice(0, 32), along }
}

function passageDigest(pieces: readonly Piece[], start: number): string {
  // A clip from beat 0 to 4 counts for the passages at 0, 8 and 16 but not at 24, because 4 isn't
  // past 24 - 16. One that starts at 8 doesn't count for the passage at 0; `EPS` keeps edges that
  // merely touch out.
  const heard = pieces.filter(
    ({ from, to }) =>
      to > start - BUS_LOOKBACK_BEATS + EPS && from < start + BUS_PASSAGE_BEATS - EPS,
  )
  // Sorted, so the digest doesn't depend on the order of feeders or clips.
  return shortDigest(heard.map(({ part }) => part).sort(compareText))
}
