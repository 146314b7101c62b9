/*
 * Makes, trims, splits and moves the clips of an open Set and draws their envelopes. addClip,
 * moveClip and drawEnvelope check what they are given and call set.ask before they first change
 * the tree. Values then go in through set.put where the clip's own rules matter, and straight into
 * the tree where the code has settled them. A split is a full copy with both halves trimmed, so
 * splitClip rests on Copier and trimClip. Envelopes are either lanes, kept by automation.ts, or
 * objects of their own below the clip.
 */
import { envelopeId, type Point } from '@vantoro/core'
import { startProps } from '../set/keys.ts'
import { Refusal, missing, asText } from '../set/objects.ts'
import type { LiveObject, Props } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import { renameTarget } from '../set/references.ts'
import { isNativeEnvelope } from '../set/targets.ts'
import { clearLane, drawLane, dropEnvelopes } from './automation.ts'
import { Copier } from './copy.ts'

export const startOf = (clip: LiveObject): number => clip.props.start as number
export const endOf = (clip: LiveObject): number => startOf(clip) + (clip.props.length as number)

/** How long a clip without a length is. */
export const DEFAULT_LENGTH = 4

export function addClip(
  set: OpenSet,
  given: { id?: string; track: LiveObject; props: Props; path?: string },
): LiveObject {
  const { id = set.options.newId(12), track, props, path } = given
  if (track.type !== 'track') throw missing('track')
  const audio = track.props.kind === 'audio'
  // A request without a kind takes the track's, so only a kind that contradicts the track is
  // refused. Group tracks refuse every clip.
  if (track.props.kind === 'group' || (props.kind ?? track.props.kind) !== track.props.kind) {
    throw new Refusal('failed', 'The track takes no clip of this kind')
  }
  if (audio && path === undefined) throw new Refusal('failed', 'An audio clip needs a file')
  const session = props.view === 'session'
  if (session) set.get(asText(props.scene), 'scene')
  else if (typeof props.take === 'string' && set.get(props.take, 'take').parent !== track.id) {
    throw missing('take lane')
  }
  set.ask({ do: 'create', type: 'clip', parent: track, props })

  // The kind comes from the track, which the check above has already matched with the request.
  const place: Props = { view: session ? 'session' : 'arrangement', kind: audio ? 'audio' : 'midi' }
  const clip = set.tree.add({
    id,
    type: 'clip',
    parent: track.id,
    props: {
      ...startProps('clip', { ...place, ...(props.take !== undefined && { take: props.take }) }),
      ...place,
      ...(session ? { scene: props.scene! } : { start: 0 }),
      ...(typeof props.take === 'string' && { take: props.take }),
      ...(path !== undefined && { _path: path }),
    },
  })
  // These four were settled when the clip was added; only the rest goes through set.put.
  const { view: _, kind: __, scene: ___, take: ____, ...rest } = props
  // Without a loop of its own a clip plays all of its length.
  const { length = DEFAULT_LENGTH } = props
  // What the caller gave comes last and wins over the defaults. A length of 8 with a loopEnd of 4
  // keeps that loopEnd but gets an endMarker of 8; with nothing given, all three are 4.
  const { written } = set.put(clip, { length, loopEnd: length, endMarker: length, ...rest })
  // An audio clip that was given no warps gets two markers, each a beat and its second, which play
  // the file straight at the song's tempo. A length of 4 at tempo 120 gives [0, 0] and [4, 2]. The
  // length is read back from the clip, after set.put has written it.
  if (audio && !written.includes('warps')) {
    const length = clip.props.length as number
    const tempo = set.song.props.tempo as number
    set.tree.set(clip, 'warps', [
      [0, 0],
      [length, (length * 60) / tempo],
    ])
  }
  return clip
}

/** Puts an Arrangement clip's edges elsewhere; what it plays stays where it was in time. */
export function trimClip(set: OpenSet, clip: LiveObject, start: number, end: number): void {
  // The start marker moves by as much as the left edge does, which keeps the content in place.
  // Moving the start from 8 to 10 turns a start marker of 0 into 2.
  const cut = start - startOf(clip)
  if (cut !== 0) {
    set.put(clip, { start, startMarker: (clip.props.startMarker as number) + cut })
  }
  set.put(clip, { length: end - start })
}

export function splitClip(set: OpenSet, clip: LiveObject, at: number): LiveObject {
  const start = startOf(clip)
  const end = endOf(clip)
  // A cut on either edge is refused too, since it would leave a part without length.
  if (at <= start || at >= end) throw new Refusal('failed', 'The clip isn’t there to be split')
  // The original keeps its id and becomes the left part. A clip from 8 to 16 cut at 12 leaves 8 to
  // 12, and the copy plays 12 to 16 with its start marker 4 further on.
  const right = new Copier(set, set).copy(clip, clip.parent!)
  trimClip(set, right, at, end)
  trimClip(set, clip, start, at)
  return right
}

export function moveClip(
  set: OpenSet,
  clip: LiveObject,
  to: { track?: LiveObject; scene?: string; start?: number },
): void {
  const track = to.track ?? set.get(clip.parent!)
  if (track.props.kind !== clip.props.kind) {
    throw new Refusal('failed', 'The track takes no clip of this kind')
  }
  if (to.scene !== undefined) {
    if (clip.props.view !== 'session')
      throw new Refusal('failed', 'The clip lies in the Arrangement')
    set.get(to.scene, 'scene')
  }
  set.ask({ do: 'move', object: clip, to: track })
  // Another track's take lanes aren't its own: it comes into the main one.
  if (clip.parent !== track.id && clip.props.take) set.tree.set(clip, 'take', null)
  // This is read before the move, while clip.parent still names the old track. A move within one
  // track leaves no device behind, so its envelopes stay.
  const leftBehind = clip.parent === track.id ? [] : set.tree.order(`devices:${clip.parent}`)
  set.tree.move(clip, track.id)
  // An envelope moves only controls of its clip's own track.
  for (const device of leftBehind) dropEnvelopes(set, track.id, device)
  if (to.scene !== undefined && clip.props.scene !== to.scene) set.tree.set(clip, 'scene', to.scene)
  if (to.start !== undefined) set.put(clip, { start: to.start })
}

/** Draws a clip's envelope again; null takes it away. */
export function drawEnvelope(
  set: OpenSet,
  clip: LiveObject,
  target: string,
  points: Point[] | null,
): void {
  set.ask({ do: 'envelope', clip })
  // The target is checked even when the envelope is to be taken away, so a device must still be in
  // the clip's track when its envelopes are cleared.
  checkTarget(set, clip, target)
  // Only what Live's own interface reaches is an object; the rest is in Live's memory alone.
  if (isNativeEnvelope(clip.props.view, target)) {
    // An empty list isn't null: it draws a lane without points of the caller's, while null clears
    // the lane.
    if (points) drawLane(set, clip, target, points)
    else clearLane(set, clip, target)
    return
  }
  // The id follows from clip and target, so drawing the same control again finds the envelope that
  // is there instead of adding a second one.
  const id = envelopeId(clip.id, target)
  const envelope = set.tree.get(id)
  if (points === null) {
    if (envelope) set.tree.remove(id)
  } else if (envelope) set.put(envelope, { points })
  else set.tree.add({ id, type: 'envelope', parent: clip.id, props: { target, points } })
}

function checkTarget(set: OpenSet, clip: LiveObject, target: string): void {
  let found = true
  // renameTarget serves only to find the ids in the target; each is handed back as it was and the
  // result is dropped. A target that names no object never runs this callback and so passes.
  renameTarget(target, (id) => {
    const object = set.tree.get(id)
    const index = /^[^:]+:(\d+)/.exec(target)?.[1]
    // A return counts from any clip, a device only in the clip's own track. A target such as
    // “id:7” also needs the device to have “p:7”; one with no number right after the id is checked
    // for its device alone.
    found =
      object?.type === 'return' ||
      (object?.type === 'device' &&
        object.parent === clip.parent &&
        (index === undefined || `p:${index}` in object.props))
    return id
  })
  if (!found) throw missing('control')
}
