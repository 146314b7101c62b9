// Small songs with plug-ins for the model's tests, built by hand or at random.
import assert from 'node:assert/strict'
import { Doc, MASTER_ID, SONG_ID, envelopeId, keyBetween, laneId } from '@vantoro/core'
import type { DocNode, FileRef, NodeType, Point, Props } from '@vantoro/core'
import { randomPoints } from '@vantoro/core/testing'
import type { SeededRandom } from '@vantoro/core/testing'
import { ARP_KNOBS } from './effects/arpeggiator/settings.ts'
import { NOTE_LENGTH_KNOBS } from './effects/note-length.ts'
import { RANDOM_KNOBS } from './effects/random.ts'
import { VELOCITY_KNOBS } from './effects/velocity.ts'
import type { PlayedNote } from './notes/types.ts'

/**
 * Builds song documents for tests, either piece by piece through `Song` or whole from a seeded
 * random source. Every helper of `Song` that makes a node ends in `add`, which picks the id and
 * order and asserts that the document took the node; the ids returned are then passed on as
 * parents or lane targets. `randomPluginSong` uses the same helpers, so a track must exist before
 * its devices, and a device before the lanes and envelopes that name it.
 */
export type NoteRow = [pitch: number, start: number, duration: number, velocity?: number]

export const played = (rows: NoteRow[]): PlayedNote[] =>
  rows.map(([pitch, start, duration, velocity = 100]) => ({ pitch, start, duration, velocity }))

/** "60@0+1" for each note. */
export const shown = (notes: readonly PlayedNote[] | undefined): string | undefined =>
  notes?.map(({ pitch, start, duration }) => `${pitch}@${start}+${duration}`).join(' ')

/**
 * Pass a single hex character: `a` gives 64 of them, the length of a SHA-256 in hex. Two files
 * made from the same digit have the same hash.
 */
export const file = (digit: string): FileRef => ({ sha256: digit.repeat(64), name: 'f', size: 1 })

/**
 * Six voices with four knobs each give 24 pairs. Their order matters, because `effect` numbers the
 * parameters by position.
 */
const voiceKnobs = [1, 2, 3, 4, 5, 6].flatMap((n): [string, number][] => [
  [`Shift${n}`, 0],
  [`Shift${n} Scale Degrees`, 0],
  [`Velocity${n}`, 1],
  [`Chance${n}`, 1],
])

/** The knobs that Live lists for each MIDI effect, at their defaults. */
const LISTED: Record<string, (readonly [string, number])[]> = {
  MidiArpeggiator: Object.values(ARP_KNOBS),
  MidiNoteLength: Object.values(NOTE_LENGTH_KNOBS),
  MidiRandom: Object.values(RANDOM_KNOBS),
  MidiVelocity: Object.values(VELOCITY_KNOBS),
  MidiChord: [...voiceKnobs, ['Strum', 0], ['Strum Tension', 0], ['Strum Crescendo', 0]],
}

/**
 * The arguments of `effect` after the track, so a whole effect can be returned by `randomEffect`
 * and spread into the call.
 */
export type Effect = [className: string, knobs?: Record<string, number>, props?: Props]

export class Song {
  readonly doc = Doc.empty()
  /**
   * One count for all types: a track followed by a device gives `track1` and `device2`.
   */
  private count = 0
  /**
   * The last key handed out, whatever the parent or type it was for.
   */
  private order: string | null = null

  /**
   * A caller that brings its own id, as `lane` and `envelope` do, doesn't advance the count.
   */
  add(type: NodeType, parent: string, props: Props, id = `${type}${++this.count}`): string {
    const isOrdered = ['track', 'return', 'device', 'scene', 'groove'].includes(type)
    // Each key lies after the one before it, so siblings stand in the order in which they were
    // added.
    const order = isOrdered ? (this.order = keyBetween(this.order, null)) : null
    const result = this.doc.apply({ op: 'create', id, type, parent, order, props })
    // A refused operation fails the test right here and shows the result, instead of leaving a
    // song that lacks a node.
    assert.equal(result.status, 'applied', JSON.stringify(result))
    return id
  }

  set(id: string, props: Props): void {
    const result = this.doc.apply({ op: 'set', id, props })
    assert.equal(result.status, 'applied', JSON.stringify(result))
  }

  node(id: string): DocNode {
    // The `!` only quiets the type checker, so the id has to be one that the song holds.
    return this.doc.get(id)!
  }

  track(kind = 'midi', props: Props = {}): string {
    return this.add('track', SONG_ID, { kind, ...props })
  }

  effect(track: string, ...[className, knobs = {}, props = {}]: Effect): string {
    // A Map keeps a name in its first place when the value is set again. For `MidiChord`, `Shift2:
    // 7` changes the value at index 5 and moves nothing, while a name that isn't listed goes to
    // the end.
    const all = [
      ...new Map([['Device On', 1], ...(LISTED[className] ?? []), ...Object.entries(knobs)]),
    ]
    // The index ties each value to its entry in `params`. `MidiPitcher` has no listed knobs, so
    // with `Pitch: 5` alone `p:0` is 1 for `Device On` and `p:1` is 5.
    const values = Object.fromEntries(all.map(([, value], index) => [`p:${index}`, value]))
    const params = all.map(([n]) => ({ n, min: 0, max: 127 }))
    return this.add('device', track, {
      className,
      kind: 'midi_effect',
      params,
      ...values,
      ...props,
    })
  }

  /** Its knob 1 runs from 0 to 10 and has the id 70; its knob 2 has steps and the id 71. */
  plugin(track: string, props: Props = {}): string {
    // MIDI effects don't count here, so a plug-in behind them still becomes the instrument of a
    // MIDI track. The next one on that track is an audio effect, as is any on a track of another
    // kind.
    const isFirst = !this.doc.children(track, 'device').some((d) => d.props.kind === 'instrument')
    return this.add('device', track, {
      className: 'PluginDevice',
      kind: isFirst && this.node(track).props.kind === 'midi' ? 'instrument' : 'audio_effect',
      name: 'Synth',
      pluginId: '0123abcd',
      pluginState: file('a'),
      params: [
        { n: 'Device On', min: 0, max: 1, q: true },
        { n: 'Cutoff', min: 0, max: 10 },
        { n: 'Wave', min: 0, max: 4, q: true },
      ],
      'x:configure': '70 71',
      'p:1': 8,
      ...props,
    })
  }

  /** In the Arrangement at beat 0 and four beats long, unless `props` say otherwise. */
  clip(track: string, notes: NoteRow[] = [], props: Props = {}): string {
    const { kind = 'midi' } = this.node(track).props
    // Each session clip gets a new scene, which is added before the clip because the clip stores
    // its id.
    const place =
      props.view === 'session' ? { scene: this.add('scene', SONG_ID, {}) } : { start: 0 }
    // `props` are spread last, so they can replace the kind, the length and the place.
    const own = { kind, view: 'arrangement', length: 4, ...place, ...props }
    const clip = this.add('clip', track, own)
    for (const note of played(notes)) this.add('note', clip, { ...note })
    return clip
  }

  lane(track: string, target: string, points: Point[], kind = 'float'): string {
    // The id follows from the track and the target, so a test can find the lane again through
    // `laneId`.
    return this.add('lane', track, { target, kind, points }, laneId(track, target))
  }

  envelope(clip: string, target: string, points: Point[], props: Props = {}): string {
    return this.add('envelope', clip, { target, points, ...props }, envelopeId(clip, target))
  }
}

export const SESSION_LOOP: Props = { view: 'session', looping: true, loopStart: 0, loopEnd: 4 }

function randomEffect(random: SeededRandom): Effect {
  // Drawn on each call, even when the effect that gets picked has no such knob.
  const scaled = { 'Use Current Scale': Number(random.chance(0.3)) }
  const of = (below: number): number => random.int(below)
  // All seven candidates are built before one is picked, so their random numbers are drawn
  // whichever wins. Adding or removing a draw in one entry therefore changes what a seed gives
  // from there on.
  return random.pick<Effect>([
    ['MidiPitcher', { Pitch: of(25) - 12, 'Pitch Scale Degrees': of(5), Mode: of(3), ...scaled }],
    ['MidiScale', { InternalScale: of(36), Base: of(12), Transpose: of(5), ...scaled }],
    ['MidiChord', { Shift1: 4, Shift2: of(13), Chance2: random(), Strum: of(9) - 4, ...scaled }],
    ['MidiVelocity', { Drive: random() * 2 - 1, Random: of(30), Mode: of(3), Lowest: of(60) }],
    ['MidiNoteLength', { 'Trigger Source': of(2), 'Sync On': of(2), 'Decay Time': random() }],
    ['MidiRandom', { Chance: random(), Sign: of(3), Mode: of(2), ...scaled }],
    [
      'MidiArpeggiator',
      {
        Style: of(18),
        Gate: 10 + of(180),
        'Sync On': of(2),
        'Free Rate': 0.5 + random() / 2,
        'Synced Rate': 5 + of(6),
        'Retrigger Mode': of(3),
        'Transp. Steps': of(3),
        'Velocity On': of(2),
        ...scaled,
      },
    ],
  ])
}

/** MIDI tracks with effects and plug-ins, an audio track in a group, and buses with devices. */
export function randomPluginSong(random: SeededRandom, tracks = 3, clips = 3, notes = 8): Song {
  const song = new Song()
  // Stretches the point values into tempos: 0 becomes 60, 0.5 becomes 120 and 1 becomes 180. The
  // rest of each point is kept.
  const tempos = randomPoints(random, 6).map(([beat = 0, value = 0, ...shape]) => [
    beat,
    60 + value * 120,
    ...shape,
  ])
  if (random.chance(0.7)) song.lane(MASTER_ID, 'mixer:Tempo', tempos)
  song.plugin(MASTER_ID)
  song.plugin(song.add('return', SONG_ID, {}))
  // Made before the audio track, which needs its id to join it.
  const group = song.track('group')
  const audio = song.track('audio', { group })
  song.plugin(group)
  song.plugin(audio)
  song.clip(audio, [], { file: file('b'), gain: random() })

  for (let t = 0; t < tracks; t++) {
    const track = song.track('midi', { name: random.pick(['Ärger', 'Zither', 'istanbul']) })
    // The count is drawn once, for none to two effects. They are added ahead of the synth and so
    // come before it in the device order.
    for (let left = random.int(3); left > 0; left--) song.effect(track, ...randomEffect(random))
    const synth = song.plugin(track, { 'x:mpe_enabled': Number(random.chance(0.2)) })
    // The synth is already the instrument, so this plug-in becomes an audio effect.
    if (random.chance(0.5)) song.plugin(track, { pluginId: 'Echo' })
    song.lane(track, `${synth}:1`, randomPoints(random, 12))
    for (let c = 0; c < clips; c++) {
      // The clips are eight beats long and start eight beats apart, so they touch without
      // overlapping. With looping on, notes that start at beat 3 or later lie beyond the loop end.
      const inArrangement = { start: c * 8, length: 8, looping: random.chance(0.5), loopEnd: 3 }
      const scale = {
        'scale.on': random.chance(0.7),
        'scale.root': 2,
        'scale.name': random.int(35),
      }
      const place = random.chance(0.3) ? SESSION_LOOP : inArrangement
      const clip = song.clip(track, [], { ...place, ...scale })
      // Three of the targets belong to the synth and the last names no device. The first is also
      // the target of the track's lane, so a lane and an envelope can meet on one knob.
      const target = random.pick([`${synth}:1`, `${synth}:1:mod`, `${synth}:0`, 'midi:3'])
      if (random.chance(0.5)) song.envelope(clip, target, randomPoints(random, 4, 0, 4))
      for (let n = 0; n < notes; n++) {
        // Starts fall on quarter beats from 0 to 3.75 and durations run from 0.25 to 1.5 beats, so
        // notes can overlap or even share pitch and start.
        song.add('note', clip, {
          pitch: 48 + random.int(24),
          start: random.int(16) / 4,
          duration: (1 + random.int(6)) / 4,
          probability: random.pick([1, 1, 0.5]),
          velDev: random.pick([0, 0, -20]),
        })
      }
    }
  }
  return song
}
