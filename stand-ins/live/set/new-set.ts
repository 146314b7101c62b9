// Sets that no file holds yet: the one that Live opens with, one full of music, and one with a number of
// empty tracks.
import { addClip } from '../actions/clips.ts'
import { addDevice } from '../actions/devices.ts'
import { changeNotes } from '../actions/notes.ts'
import { addLocator, addReturn, addScene } from '../actions/objects.ts'
import { addTrack } from '../actions/tracks.ts'
import type { Fill } from '../options.ts'
import { startProps } from './keys.ts'
import { FIRST_POINT_TIME, type LiveObject } from './objects.ts'
import type { OpenSet } from './open-set.ts'

const SCENES = 8

function begin(set: OpenSet): void {
  set.tree.add({ id: 'song', type: 'song', parent: null, props: startProps('song') })
  set.tree.add({ id: 'master', type: 'master', parent: 'song', props: startProps('master') })
}

/** What every new Set holds. */
export function freshSet(set: OpenSet, tracks?: number, returns?: number): void {
  begin(set)
  for (let i = 0; i < SCENES; i++) addScene(set, {})
  for (const effect of ['Reverb', 'Delay'].slice(0, returns)) {
    addDevice(set, { parent: addReturn(set, {}), props: { insertName: effect } })
  }
  for (let i = 2; i < (returns ?? 2); i++) addReturn(set, {})
  const kinds =
    tracks === undefined ? ['midi', 'midi', 'audio', 'audio'] : Array(tracks).fill('midi')
  for (const kind of kinds as ('midi' | 'audio')[]) addTrack(set, { kind })
}

/** A Set of any size: every track has its share of the clips, every clip its share of the notes. */
export function fullSet(set: OpenSet, { tracks, clips, notes }: Fill): void {
  freshSet(set, tracks)
  const ids = set.tree.order('tracks')
  const scenes = set.tree.order('scenes')
  for (let i = 0; i < clips; i++) {
    const track = set.get(ids[i % tracks]!)
    const turn = Math.floor(i / tracks)
    const place =
      turn < scenes.length
        ? { view: 'session', scene: scenes[turn]! }
        : { view: 'arrangement', start: turn * 8 }
    const clip = addClip(set, { track, props: { ...place, length: 8, name: `Clip ${i + 1}` } })
    const share = Math.floor(((i + 1) * notes) / clips) - Math.floor((i * notes) / clips)
    const add = Array.from({ length: share }, (_, n) => ({
      props: {
        pitch: 36 + (n % 48),
        start: (Math.floor(n / 48) * 8) / Math.ceil(share / 48),
        duration: 0.25,
      },
    }))
    changeNotes(set, clip, { add })
  }
}

const SOUNDS = ['Operator', 'Wavetable', 'Drift', 'Analog']
const EFFECTS = ['EQ Eight', 'Compressor', 'Chorus-Ensemble', 'Saturator']
const SCALE = [0, 3, 5, 7, 10]

/** Four tracks full of clips, notes, devices and automation. */
export function demoSet(set: OpenSet): void {
  freshSet(set, 4)
  const scenes = set.tree.order('scenes')
  set.tree.order('tracks').forEach((id, i) => {
    const track = set.get(id)
    addDevice(set, { parent: track, props: { insertName: SOUNDS[i]! } })
    addDevice(set, { parent: track, props: { insertName: EFFECTS[i]! } })
    const place = { view: 'session', length: 4, loopEnd: 4, endMarker: 4 }
    for (const [slot, scene] of scenes.slice(0, 4).entries()) {
      play(
        set,
        addClip(set, { track, props: { ...place, scene, name: `Part ${slot + 1}` } }),
        i + slot,
      )
    }
    for (let bar = 0; bar < 4; bar++) {
      const props = { ...place, view: 'arrangement', start: bar * 8, name: `Bar ${bar * 2 + 1}` }
      play(set, addClip(set, { track, props }), i + bar)
    }
    set.tree.putLane({
      parent: id,
      target: 'mixer:volume',
      kind: 'float',
      clip: false,
      loop: null,
      points: [
        [FIRST_POINT_TIME, 1],
        [0, 1],
        [16, 0.5],
      ],
    })
  })
  addDevice(set, {
    parent: set.get('master'),
    props: { insertName: 'Audio Effect Rack' },
    chains: [
      { name: 'Dry', devices: [{ className: 'StereoGain', name: 'Utility' }] },
      { name: 'Wet', devices: [{ className: 'Echo', name: 'Echo' }] },
    ],
  })
  addLocator(set, { props: { time: 0, name: 'Verse' } })
  addLocator(set, { props: { time: 16, name: 'Chorus' } })
}

function play(set: OpenSet, clip: LiveObject, seed: number): void {
  const add = Array.from({ length: 8 }, (_, i) => ({
    props: { pitch: 48 + SCALE[(seed + i * 2) % SCALE.length]!, start: i / 2, duration: 0.5 },
  }))
  changeNotes(set, clip, { add })
}
