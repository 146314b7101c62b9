import type { Json } from '@vantoro/core'
import { change } from '../actions/change.ts'
import { addClip, moveClip, splitClip } from '../actions/clips.ts'
import { addDevice, moveDevice } from '../actions/devices.ts'
import { Copier } from '../actions/copy.ts'
import { duplicate as copy } from '../actions/duplicate.ts'
import { dragTrack } from '../actions/layout.ts'
import { changeNotes, type NoteChanges } from '../actions/notes.ts'
import { addGroove, addLocator, addReturn, addScene, addTake, reorder } from '../actions/objects.ts'
import { remove } from '../actions/remove.ts'
import { addTrack, groupTracks, ungroup as dissolve } from '../actions/tracks.ts'
import type { Live } from '../live.ts'
import type { Chain, Props } from '../set/objects.ts'
import { given } from '../script/commands/fields.ts'
import { byHand } from './lever.ts'

interface One {
  id: string
}

/** Turns a knob, moves a fader, flips a switch, picks a colour: each property by its name. */
export const set = (live: Live, { id, props }: One & { props: Props }): void =>
  byHand(live, 'Change', () => void change(live.set, live.set.get(id), props))

/** Solo as Live has it at first: the other tracks' go off. */
export const soloOnly = (live: Live, { id }: One): void =>
  byHand(live, 'Solo', () => {
    const { set } = live
    const strips = [...set.tree.order('tracks'), ...set.tree.order('returns')]
    for (const one of strips) change(set, set.get(one), { solo: one === id })
  })

export const rename = (live: Live, { id, name }: One & { name: string }): void =>
  byHand(live, 'Rename', () => void change(live.set, live.set.get(id), { name }))

/**
 * Moves a fader or knob through these values, one at each tick, until Live interrupts the drag; `goesOn`: it
 * belongs to the last step.
 */
export async function drag(
  live: Live,
  { id, key, values, goesOn = false }: One & { key: string; values: Json[]; goesOn?: boolean },
): Promise<void> {
  const { set: open, inputTracker, options } = live
  inputTracker.hold()
  open.history.open = true
  try {
    for (const [i, value] of values.entries()) {
      if (!open.history.open) break
      open.edit(
        'person',
        'Move',
        () => void open.put(open.get(id), { [key]: value }),
        goesOn || i > 0,
      )
      await live.pass(options.tickMs)
    }
  } finally {
    // Also when the object went away under the hand.
    open.history.open = false
    inputTracker.release()
  }
  live.script.reporter.step()
}

export const addTracks = (
  live: Live,
  { kind = 'midi', index, name }: { kind?: 'midi' | 'audio'; index?: number; name?: string },
): string =>
  byHand(live, 'Insert Track', () => {
    const props = name === undefined ? {} : { name }
    return addTrack(live.set, { kind, props, ...given({ index }) }).id
  })

type Objects = 'return' | 'scene' | 'locator' | 'groove' | 'take'

/** A return, scene, locator or groove, or a take lane of a track. */
export const add = (
  live: Live,
  {
    type,
    props = {},
    index,
    track,
  }: { type: Objects; props?: Props; index?: number; track?: string },
): string =>
  byHand(live, `Insert ${type}`, () => {
    const wish = { props, ...given({ index }) }
    switch (type) {
      case 'return':
        return addReturn(live.set, wish).id
      case 'scene':
        return addScene(live.set, wish).id
      case 'locator':
        return addLocator(live.set, wish).id
      case 'groove':
        return addGroove(live.set, wish).id
      case 'take':
        return addTake(live.set, live.set.get(track ?? '', 'track'), wish).id
    }
  })

/** Loads a device by its name in Live's browser; a rack with what it holds. */
export const load = (
  live: Live,
  {
    track,
    device,
    index,
    plugin,
    kind = 'audio_effect',
    max,
    chains,
  }: {
    track: string
    device: string
    index?: number
    plugin?: boolean
    /** Of a plug-in. */
    kind?: 'instrument' | 'audio_effect' | 'midi_effect'
    max?: Props
    chains?: Chain[]
  },
): string =>
  byHand(live, 'Load Device', () => {
    const parent = live.set.owner(track)
    // `max` describes a Max for Live device: its class, its parameters and their values.
    const wish = plugin
      ? { plugin: { name: device }, props: { kind } }
      : { props: { ...max, insertName: device } }
    return addDevice(live.set, { parent, ...wish, ...given({ index, chains }) }).id
  })

/** Draws a clip, or drops a file. */
export const addClips = (
  live: Live,
  { track, props, path, notes }: { track: string; props: Props; path?: string; notes?: Props[] },
): string =>
  byHand(live, 'Insert Clip', () => {
    const clip = addClip(live.set, {
      track: live.set.get(track, 'track'),
      props,
      ...given({ path }),
    })
    if (notes) changeNotes(live.set, clip, { add: notes.map((note) => ({ props: note })) })
    return clip.id
  })

export const notes = (live: Live, { clip, ...changes }: { clip: string } & NoteChanges): string[] =>
  byHand(live, 'Edit Notes', () =>
    changeNotes(live.set, live.set.get(clip, 'clip'), changes).map(({ id }) => id),
  )

export const split = (live: Live, { clip, at }: { clip: string; at: number }): string =>
  byHand(live, 'Split Clip', () => splitClip(live.set, live.set.get(clip, 'clip'), at).id)

export const erase = (live: Live, { id }: One): void =>
  byHand(live, 'Delete', () => remove(live.set, live.set.get(id)))

export const duplicate = (live: Live, { id }: One): string =>
  byHand(live, 'Duplicate', () => {
    const copies = copy(live.set, live.set.get(id))
    live.addOns.copied(copies)
    return copies.get(id)!
  })

/** A new scene behind the one with this id, of the clips that play. */
export const captureScene = (live: Live, { id, clips }: One & { clips: string[] }): string =>
  byHand(live, 'Capture Scene', () => {
    const { set: open } = live
    const scene = addScene(open, { index: open.tree.order('scenes').indexOf(id) + 1 }).id
    for (const clip of clips.map((one) => open.get(one, 'clip')))
      open.tree.set(new Copier(open, open).copy(clip, clip.parent!), 'scene', scene)
    return scene
  })

export const group = (live: Live, { tracks }: { tracks: string[] }): string =>
  byHand(live, 'Group Tracks', () => groupTracks(live.set, { members: tracks }).id)

export const ungroup = (live: Live, { id }: One): void =>
  byHand(live, 'Ungroup Tracks', () => dissolve(live.set, live.set.get(id, 'track')))

interface Place extends One {
  track?: string
  scene?: string
  start?: number
  index?: number
  before?: string | null
  group?: string | null
}

/** Drags anything to another place: what names the place depends on what is dragged. */
export const move = (
  live: Live,
  { id, track, scene, start, index, before = null, group: into = null }: Place,
): void =>
  byHand(live, 'Move', () => {
    const { set: open } = live
    const object = open.get(id)
    const to = track === undefined ? undefined : open.owner(track)
    if (object.type === 'track') dragTrack(open, object, before, into)
    else if (object.type === 'clip') moveClip(open, object, given({ track: to, scene, start }))
    else if (object.type === 'device')
      moveDevice(open, object, to ?? open.get(object.parent!), index)
    else
      reorder(
        open,
        object.type === 'take' ? `takes:${object.parent}` : `${object.type}s`,
        id,
        before,
      )
  })
