// What an automation target moves, in words: "“Operator” Filter Freq", "the Volume automation".
import {
  MODULATION_SUFFIX,
  chainTarget,
  envelopeBaseTarget,
  isModulationTarget,
  nestedTarget,
} from '../base/index.ts'
import type { Doc, DocNode } from '../document/index.ts'
import { paramName } from './key-labels.ts'
import { label } from './node-labels.ts'
import { entry, inQuotes, letter, ordinal, phrase, spaced } from './phrases.ts'
import { INNER_DEVICES, chainPlace, outerChain } from './rack-labels.ts'

/** The names behind "mixer:" and "song:", in lower case. */
const MIXER_TARGETS: Readonly<Record<string, string>> = {
  volume: 'Volume',
  pan: 'Pan',
  speaker: 'Speaker',
  tempo: 'Tempo',
  cuevolume: 'Cue Volume',
  crossfadestate: 'Crossfader Assignment',
  timesignature: 'Time Signature',
  panl: 'Left Split Stereo Pan',
  panr: 'Right Split Stereo Pan',
  crossfade: 'Crossfader',
  globalgrooveamount: 'Global Groove Amount',
}

/** The names behind "clip:". */
const CLIP_TARGETS: Readonly<Record<string, string>> = {
  gain: 'Gain',
  pitch: 'Transposition',
  benv: 'Transient Envelope',
  grain: 'Grain Size',
  flux: 'Flux',
  offset: 'Sample Offset',
  formants: 'Formants',
  cpenv: 'Complex Pro Envelope',
}

/** The names behind "midi:"; the numbers between them are CC 0 to CC 127. */
const MIDI_TARGETS: Readonly<Record<string, string>> = {
  0: 'Pitch Bend',
  1: 'Channel Pressure',
  130: 'Program Change',
}

const CHAIN_MIXER: Readonly<Record<string, string>> = {
  volume: 'Volume',
  pan: 'Pan',
  speaker: 'Activator',
}

/** "a/b/FilterFreq#2" is "Filter Freq". */
const pathName = (path: string): string =>
  spaced(path.slice(path.lastIndexOf('/') + 1).replace(/#\d+$/, ''))

function midiTargetLabel(number: string): string {
  if (!/^\d+$/.test(number)) return 'MIDI Ctrl'
  return entry(MIDI_TARGETS, Number(number)) ?? `CC ${Number(number) - 2}`
}

function rackPrefix(doc: Doc, rackId: string): string {
  const rack = doc.get(rackId)
  return rack?.type === 'device' ? `${label(rack)} › ` : ''
}

/** A knob of a device inside a rack: "“Drums” › Simpler (chain 2) parameter 5". */
function nestedTargetLabel(doc: Doc, rackId: string, key: string): string {
  const [, , path = '', className = '', index = ''] = key.split(':')
  const device = entry(INNER_DEVICES, className) ?? spaced(className.replace(/\d+$/, ''))
  const steps = path.split('.')
  const chain = chainPlace(steps[0]!)
  let where = ''
  if (steps.length > 2) where = `(in a rack in ${chain})`
  else if (steps[0] !== '0') where = `(${chain})`
  return rackPrefix(doc, rackId) + phrase(device, where, `parameter ${ordinal(index)}`)
}

/** A mixer control of a rack's chain: "“Drums” › “Kick” Volume". */
function chainTargetLabel(doc: Doc, rackId: string, key: string): string {
  const [, , path = '', field = ''] = key.split(':')
  const outer = outerChain(path)
  const name = doc.get(rackId)?.props[`c:${outer}:name`]
  let chain = chainPlace(outer)
  if (path !== outer) chain = `a chain of a rack in ${chain}`
  else if (typeof name === 'string' && name.trim() !== '') chain = inQuotes(name.trim())
  const send = /^send(\d+)$/.exec(field)
  const control = send ? `Send ${letter(send[1]!)}` : (entry(CHAIN_MIXER, field) ?? field)
  return `${rackPrefix(doc, rackId)}${chain} ${control}`
}

function sendTargetLabel(doc: Doc, returnId: string): string {
  const node = doc.get(returnId)
  return node ? `${label(node)} send` : 'a send'
}

function parameterLabel(doc: Doc, target: string): string {
  const colon = target.indexOf(':')
  if (colon < 1) return target
  const node = doc.get(target.slice(0, colon))
  const parameter = target.slice(colon + 1)
  const name = /^\d+$/.test(parameter)
    ? ((node && paramName(node, parameter)) ?? `parameter ${ordinal(parameter)}`)
    : pathName(parameter)
  return node?.type === 'device' ? `${label(node)} ${name}` : name
}

export function automationTargetLabel(doc: Doc, target: string): string {
  if (isModulationTarget(target)) {
    return `${automationTargetLabel(doc, target.slice(0, -MODULATION_SUFFIX.length))} modulation`
  }
  const nested = nestedTarget(target)
  if (nested) return nestedTargetLabel(doc, nested.rack, nested.key)
  const chain = chainTarget(target)
  if (chain) return chainTargetLabel(doc, chain.rack, chain.key)
  const [, family, name = ''] = /^(clip|midi|mixer:send|mixer|song):(.*)$/s.exec(target) ?? []
  switch (family) {
    case 'clip':
      return entry(CLIP_TARGETS, name) ?? pathName(name)
    case 'midi':
      return midiTargetLabel(name)
    case 'mixer:send':
      return sendTargetLabel(doc, name)
    case 'mixer':
    case 'song':
      return entry(MIXER_TARGETS, name.toLowerCase()) ?? pathName(name)
    default:
      return parameterLabel(doc, target)
  }
}

/** "the Gain envelope", "the Transient Envelope". */
export function envelopeName(doc: Doc, target: unknown): string {
  if (typeof target !== 'string') return 'an envelope'
  const name = automationTargetLabel(doc, target)
  return /envelope$/i.test(name) ? `the ${name}` : `the ${name} envelope`
}

/** "the Volume automation". */
export const laneName = (doc: Doc, target: unknown): string =>
  typeof target === 'string' ? `the ${automationTargetLabel(doc, target)} automation` : 'automation'

/** What a lane or an envelope moves: a track has many lanes, and a clip many envelopes. */
export const automationName = (doc: Doc, { type, props }: DocNode): string =>
  type === 'lane' ? laneName(doc, props.target) : envelopeName(doc, props.target)

/** The device, rack or return that a target belongs to; mixer, song, clip and MIDI targets to none. */
export function targetOwner(target: unknown): string | null {
  if (typeof target !== 'string') return null
  const base = envelopeBaseTarget(target)
  if (base.startsWith('mixer:send:')) return base.slice('mixer:send:'.length)
  if (/^(?:mixer|song|clip|midi):/.test(base)) return null
  const colon = base.indexOf(':')
  return colon < 1 ? null : base.slice(0, colon)
}
