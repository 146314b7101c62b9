// The row of MIDI effects in front of a track's instrument, as one pipeline for a clip's notes.
import type { Doc, DocNode } from '@vantoro/core'
import { deviceName, textProp } from '../../context/index.ts'
import { envelopesOf, isOff, targetOf } from '../base/nodes.ts'
import { round6 } from '../base/numbers.ts'
import { liveOrder } from '../notes/live-order.ts'
import { byStartPitchAndDuration, wholeVelocity } from '../notes/playback.ts'
import { settled } from '../notes/settle.ts'
import { waysInTurn } from '../notes/stages.ts'
import type { ClipPlayback, NoteStage, NoteWay, WayTime } from '../notes/types.ts'
import { arpWay } from './arpeggiator/arpeggiator.ts'
import { chordWay } from './chord.ts'
import { noteLengthWay } from './note-length.ts'
import { pitchWay, scaleWay } from './pitch.ts'
import { randomWay } from './random.ts'
import { velocityWay } from './velocity.ts'

/** By class name: the stages of a device, or the reason why it isn't followed. */
const EFFECTS = new Map<unknown, (device: DocNode) => NoteStage[] | string>([
  ['MidiPitcher', pitchWay],
  ['MidiScale', scaleWay],
  ['MidiChord', chordWay],
  ['MidiVelocity', velocityWay],
  ['MidiNoteLength', noteLengthWay],
  ['MidiRandom', randomWay],
  ['MidiArpeggiator', arpWay],
])

/** Whether a lane of the device's track, or an envelope of one of its clips, moves a knob of it. */
export function drawn(doc: Doc, { id, parent }: DocNode): boolean {
  const movesIt = (node: DocNode): boolean => targetOf(node).startsWith(`${id}:`)
  return doc
    .children(parent ?? '')
    .some((node) =>
      node.type === 'lane' ? movesIt(node) : envelopesOf(doc, node.id).some(movesIt),
    )
}

/**
 * Of the devices before the one at `first`: undefined when none changes the notes, and a text when
 * what they do can't be followed.
 */
export function midiEffectsWay(
  doc: Doc,
  devices: readonly DocNode[],
  first: number,
): NoteWay | string | undefined {
  const stages: NoteStage[] = []
  for (const device of devices.slice(0, Math.max(0, first))) {
    if (device.props.kind !== 'midi_effect') continue
    const name = deviceName(device, 'one')
    // Also when it is off: the drawn knob may be its on switch.
    if (drawn(doc, device)) {
      return `a knob of the MIDI effect before it (${name}) is drawn, which isn't followed here`
    }
    if (isOff(device.props['p:0'])) continue
    const own =
      EFFECTS.get(textProp(device, 'className'))?.(device) ??
      `a MIDI effect (${name}) comes before it and changes the notes it plays`
    if (typeof own === 'string') return own
    stages.push(...own)
  }
  return stages.length > 0 ? waysInTurn(stages) : undefined
}

/**
 * Unchanged when the way can't tell its notes: the exact model reports that. Only over `onePass` is
 * Live's order of the notes known.
 */
export function playbackThrough(
  playback: ClipPlayback,
  way: NoteWay,
  time: WayTime,
  onePass: boolean,
): ClipPlayback {
  const { notes } = settled(playback.notes, 'clip')
  const untold: string[] = []
  const arriving = way(onePass ? liveOrder(notes) : notes, time, untold, onePass)
  if (untold.length > 0) return playback
  const rounded = arriving.map((note) => ({
    ...note,
    start: round6(note.start),
    duration: round6(note.duration),
    velocity: Number.isInteger(note.velocity) ? note.velocity : wholeVelocity(note.velocity),
  }))
  return { ...playback, notes: rounded.sort(byStartPitchAndDuration) }
}
