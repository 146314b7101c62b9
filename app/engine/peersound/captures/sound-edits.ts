// Where Live may sound otherwise than the document's fingerprints say: edits that came and went between two
// looks, and collaborators' changes that are still on their way into Live.
import { MASTER_ID, SONG_ID } from '@vantoro/core'
import type { DocChange, DocNode, SyncChange } from '@vantoro/core'
import {
  BUS_LOOKBACK_BEATS,
  arrangementStart,
  busFeedTracks,
  isClipSound,
  numberOr,
} from '../../render/index.ts'
import type { LiveNode } from '../../live/index.ts'
import type { LiveClipRenders, OkLiveChain } from '../../render/index.ts'
import { localPlayOf } from '../scores/score-text.ts'
import type { Passage } from '../sound/passages.ts'
import type { CaptureScope } from './scope.ts'

const SONG_SOUND = new Set(['tempo', 'sigNum', 'sigDen', 'groove', 'tuning'])
const CLIP_PARTS = new Set(['note', 'envelope'])
const CHAIN_PARTS = new Set(['device', 'lane'])

/** Of the document or of Live. */
type Place = Pick<LiveNode, 'id' | 'type' | 'parent'>

/** The clip that the node is or belongs to, or the track whose chain it is part of. */
function soundOf({ id, type, parent }: Place): string | null {
  if (type === 'clip') return id
  return CLIP_PARTS.has(type) || CHAIN_PARTS.has(type) ? parent : null
}

export class SoundEdits {
  private readonly scope: CaptureScope
  /** By clip, track or song: the first edit since the last look. */
  private readonly edits = new Map<string, number>()

  constructor(scope: CaptureScope) {
    this.scope = scope
  }

  note({ changes, origin }: SyncChange): void {
    const { ctx, timings } = this.scope
    // The person's own edit was heard before Live told of it.
    const at = ctx.clock.now() - (origin === 'local' ? timings.steadyMs : 0)
    for (const change of changes) {
      const place = this.placeOf(change)
      if (place !== null && !this.edits.has(place)) this.edits.set(place, at)
    }
  }

  /** When a clip's sound was first edited since the last look; a bus's is every edit. */
  editedAt({ trackId, bus }: OkLiveChain, { id }: DocNode): number | undefined {
    const times = bus
      ? [...this.edits.values()]
      : [id, trackId, SONG_ID, MASTER_ID].flatMap((place) => this.edits.get(place) ?? [])
    return times.length > 0 ? Math.min(...times) : undefined
  }

  looked(): void {
    this.edits.clear()
  }

  /** Of which clips and passages on a track Live still plays an older version. */
  behindOn({ trackId, bus }: OkLiveChain): (one: LiveClipRenders, passage?: Passage) => boolean {
    const { ctx, hooks } = this.scope
    const { doc } = ctx.client
    const tracks = [trackId, ...(bus ? busFeedTracks(doc, trackId).map(({ id }) => id) : [])]
    const places = new Set(
      [...hooks.behind(tracks)].flatMap((id) => {
        const node = doc.get(id) ?? this.goneNode(id)
        return (node && soundOf(node)) ?? []
      }),
    )
    // A bus is off while a track that feeds it is soloed or plays a Session clip.
    const isOff = bus && localPlayOf(ctx.shadow.get(ctx.ids.toLive(trackId))?.props).arrOff
    const isChainBehind = isOff || tracks.some((id) => places.has(id))
    if (!bus)
      return ({ clip }) =>
        isChainBehind || places.has(clip.id) || !ctx.shadow.has(ctx.ids.toLive(clip.id))
    const spans = [...places].flatMap((id) => {
      const clip = doc.get(id)
      const from = clip && tracks.includes(clip.parent ?? '') ? arrangementStart(clip) : undefined
      return from === undefined ? [] : { from, to: from + numberOr(clip?.props.length, 0) }
    })
    return (_song, passage) =>
      isChainBehind ||
      spans.some(
        ({ from, to }) =>
          passage && to > passage.at - BUS_LOOKBACK_BEATS && from < passage.at + passage.len,
      )
  }

  /** What the document has lost and Live still has. */
  private goneNode(id: string): Place | undefined {
    const { shadow, ids } = this.scope.ctx
    const live = shadow.get(ids.toLive(id))
    return live && { id, type: live.type, parent: live.parent && ids.toDoc(live.parent) }
  }

  private placeOf(change: DocChange): string | null {
    if (change.kind === 'create' || change.kind === 'delete') return soundOf(change.node)
    const { id } = change
    if (id === SONG_ID) return change.kind === 'set' && SONG_SOUND.has(change.key) ? id : null
    const node = this.scope.ctx.client.doc.get(id)
    if (!node || change.kind !== 'set') return node ? soundOf(node) : null
    return node.type !== 'clip' || isClipSound(change.key) ? soundOf(node) : null
  }
}
