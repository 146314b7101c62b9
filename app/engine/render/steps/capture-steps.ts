// The capture steps of one clip, or of the whole song for a bus: the sound after each unit as Live
// plays it, with its signature.
import { PASSAGE_PREFIX } from '@vantoro/core'
import type { Doc, DocNode } from '@vantoro/core'
import { shortDigest } from '../base/digests.ts'
import { isTake } from '../base/nodes.ts'
import type { OkLiveChain } from '../chains/types.ts'
import { audioPlaybackOf, playbackOf } from '../notes/playback.ts'
import type { ClipPlayback } from '../notes/types.ts'
import { capturePool } from './clip-keys.ts'
import { drivesParts, liveAudioClipPart, liveClipPart, liveStepSig } from './live-parts.ts'
import type { LiveSource } from './live-parts.ts'
import type { BusFeed, CaptureStep, LiveClipRenders } from './types.ts'

function withSteps(
  doc: Doc,
  chain: OkLiveChain,
  clip: DocNode,
  playback: ClipPlayback,
  clipPart: string,
): LiveClipRenders {
  const drives = drivesParts({ doc, chain }, clip)
  const pool = capturePool(clip)
  const stepAt = (deviceId: string, index: number): CaptureStep => {
    const sig = liveStepSig(chain, index, clipPart, drives)
    return { deviceId, index, sig, current: pool.get(sig) }
  }
  const { units, first, audio, trackId } = chain
  const steps = units.slice(first).map(({ deviceId }, i) => stepAt(deviceId, first + i))
  const before = audio && { before: stepAt(trackId, -1) }
  return { clip, playback, steps, parts: { clip: clipPart, drives }, ...before }
}

/** Undefined for a take, and for a clip that plays nothing. */
export function liveClipRendersOf(source: LiveSource, clip: DocNode): LiveClipRenders | undefined {
  if (isTake(clip)) return undefined
  const { doc, chain, timing } = source
  const playback = chain.audio
    ? audioPlaybackOf(clip, timing.tempo)
    : playbackOf(clip, doc.children(clip.id, 'note'))
  if (!playback) return undefined
  const partOf = chain.audio ? liveAudioClipPart : liveClipPart
  return withSteps(doc, chain, clip, playback, partOf(source, clip, playback))
}

/** A bus has no clips: its steps are taken over one that spans the song. */
export function busSongOf(
  doc: Doc,
  chain: OkLiveChain,
  { kind, length, fixed, along }: BusFeed,
): LiveClipRenders | undefined {
  const bus = doc.get(chain.trackId)
  if (!bus || length <= 0) return undefined
  const passages = Object.entries(bus.props).filter(([key]) => key.startsWith(PASSAGE_PREFIX))
  const own = { view: 'arrangement', kind: 'audio', start: 0, length, _song: true }
  const props = { ...own, ...Object.fromEntries(passages) }
  const clip: DocNode = { id: bus.id, type: 'clip', parent: bus.id, order: null, props }
  const playback: ClipPlayback = { mode: 'once', length, notes: [] }
  return { ...withSteps(doc, chain, clip, playback, shortDigest(['bus', kind, fixed])), along }
}

type Passages = Pick<LiveClipRenders, 'along'>
type Signed = Pick<CaptureStep, 'sig'>

/** A bus's passage changes only with what feeds the bus around it. */
export const passageSig = ({ along }: Passages, { sig }: Signed, k: number): string =>
  along ? shortDigest(['pas', sig, along(k)]) : sig

/** By passage for a bus; for a clip, the one signature of all its passages. */
export const passageSigs = (record: Passages, step: Signed): string | ((k: number) => string) =>
  record.along ? (k) => passageSig(record, step, k) : step.sig

/** The track's own id names the sound that enters its chain. */
export const stepOf = ({ before, steps }: LiveClipRenders, id: string): CaptureStep | undefined =>
  before?.deviceId === id ? before : steps.find(({ deviceId }) => deviceId === id)
