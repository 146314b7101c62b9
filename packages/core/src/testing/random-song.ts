// A song such as people make: tracks with instruments and effects, clips full of notes, automation.
import { SONG_ID, envelopeId, keysBetween, laneId } from '../base/index.ts'
import { Doc } from '../document/index.ts'
import type { CreateOp, Props } from '../document/index.ts'
import type { NodeType } from '../schema/index.ts'
import { randomId, randomPoints } from './random-values.ts'
import type { SeededRandom } from './random.ts'

/**
 * These numbers set the shape: a full track is 607 nodes, made up of itself, 3 devices, 3 lanes,
 * and 12 clips with one envelope and 48 notes each. Before the tracks come 16 scenes and 2
 * returns, so 10,000 nodes end within the 17th track.
 */
const SCENES = 16
const RETURNS = 2
const CLIPS_OF_A_TRACK = 12
const NOTES_OF_A_CLIP = 48

/** Exactly `size` nodes, the song and the master among them. */
export function randomSong(random: SeededRandom, size: number): Doc {
  const doc = Doc.empty()
  for (const op of endlessSong(random)) {
    // Looked at before each operation, and each one adds a single node, so the size is met
    // exactly, often in the middle of a clip. A size below that of an empty document gives the
    // empty document.
    if (doc.size >= size) break
    const result = doc.apply(op)
    if (result.status !== 'applied') throw new Error(JSON.stringify(result))
  }
  return doc
}

/**
 * Yields each parent before its children, so that every operation can be applied at once. It runs
 * only as far as the caller asks.
 */
function* endlessSong(random: SeededRandom): Generator<CreateOp> {
  const create = (type: NodeType, parent: string, props: Props, order?: string): CreateOp => ({
    op: 'create',
    id: randomId(random),
    type,
    parent,
    ...(order !== undefined && { order }),
    props,
  })
  const scenes: string[] = []
  for (const order of keysBetween(null, null, SCENES)) {
    const scene = create('scene', SONG_ID, { name: `Part ${scenes.length + 1}` }, order)
    scenes.push(scene.id)
    yield scene
  }
  const sends: Props = {}
  for (const order of keysBetween(null, null, RETURNS)) {
    const name = { name: 'Reverb', nameOwn: '', color: 0xff00ff, volume: 0.85, pan: 0 }
    const track = create('return', SONG_ID, name, order)
    // Drawn once for each return, so all tracks send to it at the same level.
    sends[`send:${track.id}`] = random()
    yield track
  }
  for (const trackOrder of keysBetween(null, null, 100_000)) {
    const track = create('track', SONG_ID, { ...trackProps(random), ...sends }, trackOrder)
    yield track
    for (const order of keysBetween(null, null, 3)) {
      const device = create('device', track.id, deviceProps(random, 8 + random.int(120)), order)
      yield device
      const target = `${device.id}:1`
      const points = randomPoints(random, 100, 0, 256)
      const lane = create('lane', track.id, { target, kind: 'float', points })
      // The id has to be the one derived from track and target, not the random one that `create`
      // gave. Envelopes below do the same.
      yield { ...lane, id: laneId(track.id, target) }
    }
    // Each clip of a track gets a scene of its own, as a slot holds one clip. The last 4 of the 16
    // scenes stay empty.
    for (const scene of scenes.slice(0, CLIPS_OF_A_TRACK)) {
      const clip = create('clip', track.id, clipProps(random, scene))
      yield clip
      const target = 'mixer:volume'
      const envelope = create('envelope', clip.id, { target, points: randomPoints(random, 16) })
      yield { ...envelope, id: envelopeId(clip.id, target) }
      // Notes follow each other without gaps, from 0 to 11.75 and each 0.25 long, so they end at
      // 12 in a clip of 16.
      for (let i = 0; i < NOTES_OF_A_CLIP; i++) {
        yield create('note', clip.id, noteProps(random, i / 4))
      }
    }
  }
}

const trackProps = (random: SeededRandom): Props => ({
  kind: 'midi',
  name: `Synth ${random.int(100)}`,
  nameOwn: '',
  color: random.int(0xffffff),
  mute: false,
  solo: false,
  volume: random(),
  pan: 0,
  delay: 0,
  inType: 'ext',
  inCh: 'All Channels',
  outType: 'main',
  outCh: '',
  monitor: 1,
})

/**
 * Parameter `i` of the list has its value under the key `p:i`, within the 0 to 1 that the list
 * declares.
 */
export function deviceProps(random: SeededRandom, params: number): Props {
  const props: Props = {
    className: 'PluginDevice',
    kind: 'instrument',
    name: 'Wavetable',
    params: Array.from({ length: params }, (_, i) => ({ n: `Parameter ${i}`, min: 0, max: 1 })),
  }
  for (let i = 0; i < params; i++) props[`p:${i}`] = random()
  return props
}

const clipProps = (random: SeededRandom, scene: string): Props => ({
  view: 'session',
  kind: 'midi',
  scene,
  length: 16,
  name: `Idea ${random.int(1000)}`,
  color: random.int(0xffffff),
  muted: false,
  looping: true,
  loopStart: 0,
  loopEnd: 16,
  startMarker: 0,
  endMarker: 16,
  sigNum: 4,
  sigDen: 4,
  launchMode: 0,
  legato: false,
})

/**
 * Pitches run from 36 to 83 and velocities from 1 to 127.
 */
const noteProps = (random: SeededRandom, start: number): Props => ({
  pitch: 36 + random.int(48),
  start,
  duration: 0.25,
  velocity: 1 + random.int(127),
  mute: false,
  probability: 1,
  velDev: 0,
  relVel: 64,
})
