// What people do with whole clips: notes and length at once, copies on other tracks and in the other view, a clip of what
// was just played.
import { basename, extname } from 'node:path'
import { addClip } from '../actions/clips.ts'
import { addDevice } from '../actions/devices.ts'
import { changeNotes } from '../actions/notes.ts'
import { pasteClip } from '../actions/paste.ts'
import type { ClipPlace } from '../actions/paste.ts'
import { remove } from '../actions/remove.ts'
import { addTrack } from '../actions/tracks.ts'
import type { Live } from '../live.ts'
import { Refusal, asText } from '../set/objects.ts'
import type { Chain, Props } from '../set/objects.ts'
import { byHand } from './lever.ts'

interface OneClip {
  clip: string
}

/** The loop is twice as long, and plays its notes twice. */
export const doubleLoop = (live: Live, { clip: id }: OneClip): void =>
  byHand(live, 'Duplicate Loop', () => {
    const { set } = live
    const clip = set.get(id, 'clip')
    const { loopStart, loopEnd, endMarker } = clip.props as Record<string, number>
    const by = loopEnd! - loopStart!
    const again = set.tree
      .children(id, 'note')
      .map(({ props }) => ({ ...structuredClone(props), start: Number(props.start) }))
      .filter(({ start }) => start >= loopStart! && start < loopEnd!)
      .map((props) => ({ props: { ...props, start: props.start + by } }))
    changeNotes(set, clip, { add: again })
    set.put(clip, { loopEnd: loopEnd! + by, endMarker: Math.max(endMarker!, loopEnd! + by) })
  })

/** Copies a clip to another track or into the other view. With `cut` it is dragged there, and is another object then. */
export const pasteTo = (
  live: Live,
  {
    clip: id,
    track,
    cut = false,
    ...place
  }: OneClip & { track: string; cut?: boolean } & ClipPlace,
): string =>
  byHand(live, cut ? 'Move Clip' : 'Paste', () => {
    const { set } = live
    const clip = set.get(id, 'clip')
    const made = pasteClip(set, clip, set.get(track, 'track'), place as ClipPlace)
    // Its copy may have taken its place already.
    if (cut && set.tree.has(id)) remove(set, clip)
    return made.id
  })

/** What was played just now becomes a clip, which plays at once. In a song without clips Live hears its tempo from that. */
export function captureMidi(
  live: Live,
  { track, scene, notes, tempo }: { track: string; scene: string; notes: Props[]; tempo: number },
): string {
  const { set } = live
  const isFirst = !set.ui.playing && ![...set.tree.all()].some(({ type }) => type === 'clip')
  const id = byHand(live, 'Capture MIDI', () => {
    if (isFirst) set.put(set.song, { tempo })
    const clip = addClip(set, { track: set.get(track, 'track'), props: { view: 'session', scene } })
    changeNotes(set, clip, { add: notes.map((props) => ({ props })) })
    return clip.id
  })
  set.ui.launch('clip', id, true)
  return id
}

/** Drops audio or MIDI files below the last track: each gets a track of its own. */
export const dropFiles = (
  live: Live,
  { files, start }: { files: readonly ({ path: string } | { notes: Props[] })[]; start: number },
): string[] =>
  byHand(live, 'Insert Files', () => {
    const { set } = live
    return files.map((file) => {
      const track = addTrack(set, { kind: 'path' in file ? 'audio' : 'midi' })
      const place = { view: 'arrangement', start }
      if ('path' in file) {
        const name = basename(file.path, extname(file.path))
        return addClip(set, { track, props: { ...place, name }, path: file.path }).id
      }
      const clip = addClip(set, { track, props: place })
      changeNotes(set, clip, { add: file.notes.map((props) => ({ props })) })
      return clip.id
    })
  })

/** Slices an audio clip: a new track has a Drum Rack with a pad for each slice, and a clip that plays them. */
export const slice = (live: Live, { clip: id, slices }: OneClip & { slices: number }): string =>
  byHand(live, 'Slice to New MIDI Track', () => {
    const { set } = live
    const { parent, props: sliced } = set.get(id, 'clip')
    if (sliced.kind !== 'audio') throw new Refusal('failed', 'Only sound is sliced')
    const index = set.tree.order('tracks').indexOf(parent!) + 1
    const track = addTrack(set, { kind: 'midi', index })
    const path = asText(sliced._path)
    const pad = (_: unknown, i: number): Chain => ({
      name: `Slice ${i + 1}`,
      devices: [{ className: 'OriginalSimpler', name: `Slice ${i + 1}`, path }],
    })
    const chains = Array.from({ length: slices }, pad)
    addDevice(set, { parent: track, props: { insertName: 'Drum Rack' }, chains })
    const { view, scene, start, length, name } = sliced as Record<string, string | number>
    const place = view === 'session' ? { view, scene: scene! } : { view: view!, start: start! }
    const clip = addClip(set, { track, props: { ...place, length: length!, name: name! } })
    const duration = Number(length) / slices
    const add = chains.map((_, i) => ({ props: { pitch: 36 + i, start: i * duration, duration } }))
    changeNotes(set, clip, { add })
    return track.id
  })
