// All that the envelopes of one track can point at, found alike in a track that was read and in one that
// is being written.
import type { Tree } from '../set/tree.ts'
import { Targets } from './envelopes.ts'
import { MAIN_CONTROLS } from './mixer.ts'
import { parametersIn } from './parameters.ts'
import { deviceTargets } from './racks.ts'
import type { XmlElement } from './xml.ts'

export const DEVICES = 'DeviceChain/DeviceChain/Devices'

/** Pitch bend, pressure, the 128 controllers, and the last one of Live's own. */
export const MIDI_CONTROLLERS = 131

/** What the envelopes of an audio clip move in the clip itself. */
export const CLIP_MODULATIONS = {
  gain: 'VolumeModulationTarget',
  pitch: 'TranspositionModulationTarget',
  benv: 'TransientEnvelopeModulationTarget',
  grain: 'GrainSizeModulationTarget',
  flux: 'FluxModulationTarget',
  offset: 'SampleOffsetModulationTarget',
  formants: 'ComplexProFormantsModulationTarget',
  cpenv: 'ComplexProEnvelopeModulationTarget',
}

export function trackTargets(tree: Tree, id: string, track: XmlElement, minor: number): Targets {
  const targets = new Targets()
  const mixer = track.make('DeviceChain/Mixer')
  for (const { tag, target } of MAIN_CONTROLS)
    targets.addParameter(`mixer:${target}`, mixer.at(tag))
  // A send belongs to the return at its place, whatever its `Id` says.
  for (const [i, to] of tree.order('returns').entries()) {
    targets.addParameter(`mixer:send:${to}`, mixer.under('Sends')[i]?.at('Send'))
  }
  for (const [path, other] of parametersIn(mixer)) targets.addParameter(`mixer:${path}`, other)

  const sequencer = track.at('DeviceChain/MainSequencer')
  for (const [name, tag] of Object.entries(CLIP_MODULATIONS)) {
    targets.add(`clip:${name}`, sequencer?.at(tag))
  }
  sequencer?.under('MidiControllers').forEach((target, i) => targets.add(`midi:${i}`, target))

  const devices = tree.order(`devices:${id}`)
  for (const [i, device] of track.under(DEVICES).entries()) {
    deviceTargets(targets, device, tree.get(devices[i]!)!, minor)
  }
  return targets
}
