// Where Live may sound otherwise than the document's fingerprints say: edits that came and went between two
// looks, and collaborators' changes that are still on their way into Live.
import { MASTER_ID, SONG_ID } from '@vantoro/core'
import type { DocChange, SyncChange } from '@vantoro/core'
import {
  BUS_LOOKBACK_BEATS,
  arrangementStart,
  busFeedTracks,
  driverOf,
  isClipSound,
  numberOr,
} from '../../render/index.ts'
import type { LiveNode } from '../../live/index.ts'
import type { OkLiveChain } from '../../render/index.ts'
import { localPlayOf } from '../scores/score-text.ts'
import type { ClipStep } from '../sound/clip-captures.ts'
import type { Passage } from '../sound/passages.ts'
import type { CaptureScope } from './scope.ts'

const SONG_SOUND = new Set(['tempo', 'sigNum', 'sigDen', 'groove', 'tuning'])

/** The clip or the device whose sound the node shapes; the main track for the song's tempo. */
function soundOf({ id, type, parent, props }: LiveNode): string | null {
  if (type === 'clip' || type === 'device') return id
  if (type === 'note' || type === 'envelope') return parent
  if (type !== 'lane' || typeof props.target !== 'string') return null
  const [device = ''] = props.target.split(':')
  if (device !== 'mixer') return device
  return parent === MASTER_ID ? parent : null
}

/** What is made, moved or deleted changes the chain that it stands in. */
const chainOrSoundOf = (node: LiveNode): string | null =>
  node.type === 'device' ? node.parent : soundOf(node)

/** The track stands for the order of its devices. */
const chainUpTo = ({ trackId, units }: OkLiveChain, index: number): string[] => [
  trackId,
  ...units.slice(0, index + 1).map(driverOf),
]

export class SoundEdits {
  private readonly scope: CaptureScope
  /** By clip, device, track or song: the first edit since the last look. */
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

  /** When the sound of a clip's step was first edited since the last look; a bus's is every edit. */
  editedAt(chain: OkLiveChain, { one, step }: ClipStep): number | undefined {
    const places = [one.clip.id, SONG_ID, MASTER_ID, ...chainUpTo(chain, step.index)]
    const times = chain.bus
      ? [...this.edits.values()]
      : places.flatMap((place) => this.edits.get(place) ?? [])
    return times.length > 0 ? Math.min(...times) : undefined
  }

  looked(): void {
    this.edits.clear()
  }

  /** Of which clips and passages on a track Live still plays an older version. */
  behindOn(chain: OkLiveChain): (at: ClipStep, passage?: Passage) => boolean {
    const { ctx, hooks } = this.scope
    const { doc } = ctx.client
    const { trackId, bus } = chain
    const tracks = [trackId, ...(bus ? busFeedTracks(doc, trackId).map(({ id }) => id) : [])]
    const places = new Set(
      [...hooks.behind(tracks)].flatMap((id) => {
        const node = doc.get(id)
        return (node ? soundOf(node) : this.soundOfGone(id)) ?? []
      }),
    )
    const track = ctx.shadow.get(ctx.ids.toLive(trackId))?.props
    if (!bus)
      return ({ one, step }) =>
        // Its Monitor is at In: it plays what comes into it, not its clips.
        track?._monitorIn === true ||
        [one.clip.id, ...chainUpTo(chain, step.index)].some((id) => places.has(id)) ||
        !ctx.shadow.has(ctx.ids.toLive(one.clip.id))

    // A bus is off while a track that feeds it is soloed or plays a Session clip.
    const isOff = localPlayOf(track).arrOff
    const feeds = (id: string | null | undefined): boolean => tracks.includes(id ?? '')
    const feeding = [...places].filter((id) => feeds(id) || feeds(doc.get(id)?.parent))
    const spans = feeding.flatMap((id) => {
      const node = doc.get(id)
      if (node?.type !== 'clip') return { from: -Infinity, to: Infinity }
      const from = arrangementStart(node)
      return from === undefined ? [] : { from, to: from + numberOr(node.props.length, 0) }
    })
    return (_song, passage) =>
      isOff ||
      spans.some(
        ({ from, to }) =>
          passage && to > passage.at - BUS_LOOKBACK_BEATS && from < passage.at + passage.len,
      )
  }

  /** What the document has lost and Live still has. */
  private soundOfGone(id: string): string | null {
    const { shadow, ids } = this.scope.ctx
    const live = shadow.get(ids.toLive(id))
    return live
      ? chainOrSoundOf({ ...live, id, parent: live.parent && ids.toDoc(live.parent) })
      : null
  }

  private placeOf(change: DocChange): string | null {
    if (change.kind === 'create' || change.kind === 'delete') return chainOrSoundOf(change.node)
    const { id } = change
    if (id === SONG_ID) return change.kind === 'set' && SONG_SOUND.has(change.key) ? id : null
    const node = this.scope.ctx.client.doc.get(id)
    if (!node) return null
    if (change.kind === 'move') return chainOrSoundOf(node)
    const isShown = change.kind === 'set' && node.type === 'clip' && !isClipSound(change.key)
    return isShown ? null : soundOf(node)
  }
}
