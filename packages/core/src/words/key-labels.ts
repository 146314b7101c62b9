// What people call the properties of the document, and what a merge conflict is about.
import { MOVE_KEY } from '../document/index.ts'
import type { Doc, DocNode } from '../document/index.ts'
import {
  OVERRIDE_PREFIX,
  STACKS_CHORDS_KEY,
  isClipCopyKey,
  isNoteToolKey,
  isRenderKey,
  sourceNameKey,
} from '../schema/index.ts'
import { label } from './node-labels.ts'
import { noteToolLabel } from './note-tool-labels.ts'
import { entry, fmt, ordinal } from './phrases.ts'
import { chainLabel, maxMapLabel, nestedKnobLabel, nestedMaxMapLabel } from './rack-labels.ts'
import { settingLabel } from './setting-label.ts'

/** Keys that aren't listed are words already: "volume", "name". */
const KEY_NAMES: Readonly<Record<string, string>> = {
  [MOVE_KEY]: 'position',
  info: 'info text',
  nameOwn: 'name',
  blob: 'drawn data',
  blobSig: 'drawn data',
  loop: 'loop',
  loopSig: 'loop',
  loopStart: 'loop',
  loopLength: 'loop',
  loopEnd: 'loop',
  params: 'parameters',
  preset: 'contents',
  presetFiles: 'contents',
  presetSig: 'contents',
  file: 'sample',
  pluginState: 'sound',
  pluginSig: 'sound',
  pluginId: 'sound',
  pluginBase: 'sound',
  pcontent: "what the plug-in's sound needs",
  pshare: "the plug-in's shared samples",
  points: 'automation',
  notes: 'notes',
  sigNum: 'time signature',
  sigDen: 'time signature',
  rootNote: 'key',
  scaleName: 'scale',
  scaleMode: 'scale mode',
  startMarker: 'start marker',
  endMarker: 'end marker',
  pitchCoarse: 'transpose',
  pitchFine: 'detune',
  warpMode: 'warp mode',
  warps: 'warp markers',
  fades: 'fades',
  ram: 'RAM mode',
  launchMode: 'launch mode',
  launchQuantization: 'launch quantization',
  velocityAmount: 'velocity amount',
  velDev: 'velocity deviation',
  relVel: 'release velocity',
  panMode: 'pan mode',
  panL: 'left split-stereo pan',
  panR: 'right split-stereo pan',
  xfade: 'crossfader assignment',
  crossfader: 'crossfader',
  inType: 'input',
  inCh: 'input channel',
  outType: 'output',
  outCh: 'output channel',
  monitor: 'monitoring',
  noStop: 'Stop buttons',
  quantizeTo: 'Quantize grid',
  quantizeTriplets: 'Quantize triplets',
  quantizeAmount: 'Quantize amount',
  quantizeStarts: 'Quantize note starts',
  quantizeEnds: 'Quantize note ends',
  crossfadeCurve: 'crossfader curve',
  latencyCompensation: 'Delay Compensation',
  resetMidi: 'reset MIDI on clip start',
  defaultGroove: 'default groove',
  defaultGrooveId: 'default groove',
  grooveId: 'groove',
  setName: "the Set's name",
  setNameTitle: "the Set's name",
  [STACKS_CHORDS_KEY]: "Stacks' chords",
  delay: 'track delay',
  delaySamples: "track delay's unit",
  bank: 'Bank',
  subBank: 'Sub-Bank',
  program: 'Program Change',
  'fa.on': 'follow action',
  'fa.time': "follow action's time",
  'fa.linked': "follow action's Linked",
  'fa.loops': "follow action's loops",
  'fa.a': 'follow action A',
  'fa.b': 'follow action B',
  'fa.chance': "follow action's chance",
  'fa.jumpA': "follow action A's jump",
  'fa.jumpB': "follow action B's jump",
  'scale.on': "clip's Scale switch",
  'scale.root': "clip's scale root",
  'scale.name': "clip's scale",
  onsets: 'transients',
  expr: 'note expression',
  tuned: 'Bypass Tuning',
  link: 'linked tracks',
  pre: 'Pre/Post',
}

/**
 * Kept apart from KEY_NAMES because the same word means something else here: "ws:loop" is the
 * Beats loop mode, while a plain "loop" is the clip's loop.
 */
export const CLIP_SETTING_LABELS: Readonly<Record<string, string>> = {
  tones: 'Tones grain size',
  texture: 'Texture grain size',
  flux: 'Texture flux',
  formants: 'Complex Pro formants',
  cpenv: 'Complex Pro envelope',
  benv: 'Beats envelope',
  preserve: 'Beats Preserve',
  loop: 'Beats loop mode',
  hiq: 'HiQ',
  fade: 'Fade',
  leader: 'Tempo Leader/Follower',
}

/** The name that a device's parameter list has for an index, or null. */
export function paramName(device: DocNode, index: string): string | null {
  // The list may be absent, too short or hold null, and the index may be no number. Each of these
  // ends in null, so that callers can fall back to a numbered label.
  const { params } = device.props
  const param = Array.isArray(params) ? params[Number(index)] : undefined
  const name = (param as { n?: unknown } | null | undefined)?.n
  return typeof name === 'string' && name !== '' ? name : null
}

type FamilyLabel = (key: string, node: DocNode) => string

/** By the text before a device key's first ":". */
const DEVICE_FAMILIES: Readonly<Record<string, FamilyLabel>> = {
  // The stored index counts from 0 and the words from 1: without a name in the list, "p:3" reads
  // "parameter 4".
  p: (key, device) => {
    const index = key.slice('p:'.length)
    return paramName(device, index) ?? `parameter ${ordinal(index)}`
  },
  x: (key) => settingLabel(key.slice('x:'.length)),
  c: chainLabel,
  n: nestedKnobLabel,
  mx: maxMapLabel,
  nm: nestedMaxMapLabel,
  // The rest of the key is ignored here, so several such keys of one device share one wording and
  // fold together where labels are listed without repeats.
  np: () => 'the sound of a plug-in inside',
  vp: () => 'a knob of the plug-in',
}

/**
 * Gives undefined where no family fits, which sends keyLabel on to KEY_NAMES and then to the key
 * itself.
 */
function familyLabel(doc: Doc, node: DocNode, key: string): string | undefined {
  // Goes back through keyLabel rather than this function, since sends and plain names are only
  // known there: "ov:send:r001" becomes "automation override of" plus the label of "send:r001".
  if (key.startsWith(OVERRIDE_PREFIX)) {
    return `automation override of ${keyLabel(doc, node, key.slice(OVERRIDE_PREFIX.length))}`
  }
  // A device key with a colon is settled here even if its family is unknown; the clip, song and
  // render tests below are for the others. The family is chosen by the text before the first
  // colon, so "np:0a1b2c:1.0:s" goes to np.
  if (node.type === 'device' && key.includes(':')) {
    const family = entry(DEVICE_FAMILIES, key.slice(0, key.indexOf(':')))
    return family?.(sourceNameKey(key), node)
  }
  if (node.type === 'clip' && key.startsWith('ws:')) {
    return entry(CLIP_SETTING_LABELS, key.slice('ws:'.length))
  }
  // Both tests need the node's type as well as the key, so the same key on another type of node
  // isn't given these words.
  if (node.type === 'clip' && isClipCopyKey(key)) return 'copy of the sample'
  if (node.type === 'song' && isNoteToolKey(key)) return noteToolLabel(key)
  return isRenderKey(key) ? 'rendered sound' : undefined
}

/** The name of a property on a node. */
export function keyLabel(doc: Doc, node: DocNode | null | undefined, key: string): string {
  // Tested before anything that depends on the node, so a send gets its words even when the node
  // is null. Everything after the first colon is the id of the return; if that node is gone, label
  // says "an item".
  const send = /^(send|sendOn):(.*)$/s.exec(key)
  if (send) {
    return `send to ${label(doc.get(send[2]!))}${send[1] === 'sendOn' ? ' switched on' : ''}`
  }
  // From the most special to the plainest: the family, the listed name, the raw key. The lookup
  // goes through entry because a plain index with a key such as "constructor" would find what
  // every object inherits.
  return (node ? familyLabel(doc, node, key) : undefined) ?? entry(KEY_NAMES, key) ?? key
}

/** Where a track's input comes from or its output goes. */
const ROUTINGS: Readonly<Record<string, string>> = {
  group: 'its group',
  main: 'the Main track',
  resampling: 'Resampling',
  ext: "this computer's own",
}

/**
 * Accepts any value, as the property may be unset or of another type; what isn't a string reads as
 * the dash that fmt gives for null.
 */
export function routingLabel(doc: Doc, value: unknown): string {
  if (typeof value !== 'string') return fmt(null)
  // Must come before the table: "t:" is followed by a track's id, which is looked up in the
  // document, so the label shows the track's present name.
  if (value.startsWith('t:')) return label(doc.get(value.slice('t:'.length)))
  // Only the start is compared, so "none:2" reads "nothing" like "none" does. A value that the
  // table lacks is shown in quotes: "other" gives “other”.
  return value.startsWith('none') ? 'nothing' : (entry(ROUTINGS, value) ?? fmt(value))
}
