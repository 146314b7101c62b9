// Where Live's files keep the plain properties of each kind of object.
import { NOTE_TOOLS, NOTE_TOOL_PREFIX, SCALE_NAMES } from '@vantoro/core'
import { COLOR, INFO, type Codec, type Fields } from './fields.ts'

/** Live 11 and 12.0 write a scale's name, later ones its number. */
const scaleNumber = (text: string): number =>
  /^\d+$/.test(text) ? Number(text) : SCALE_NAMES.indexOf(text)

/**
 * In a set a song's scale is a name. Writing turns a name found in SCALE_NAMES into its index and
 * leaves an unknown one as text. Reading takes either form: digits pick a name from the list, and
 * what finds no entry there, such as a number past its end or an unknown name, comes back as the
 * text itself.
 */
const SONG_SCALE: Codec = {
  write: (name) =>
    scaleNumber(name as string) < 0 ? (name as string) : scaleNumber(name as string),
  read: (text) => SCALE_NAMES[scaleNumber(text)] ?? text,
}

/** A clip's fader stands at 0.4 for 0 dB, and at 1 for about 24 dB. */
const CLIP_GAIN: Codec = {
  // The file holds a cubed ratio to the 0 dB position. A fader at 0.4 gives 1, one at 0.2 gives
  // 0.5 ** 3 = 0.125, and one at 1 gives 2.5 ** 3 = 15.625, about 23.9 dB. Both directions use the
  // 32-bit 0.4, so a fader holding that float writes exactly 1.
  write: (gain) => ((gain as number) / Math.fround(0.4)) ** 3,
  read: (text) => Math.cbrt(Number(text)) * Math.fround(0.4),
}

/**
 * Scenes and clips keep these under the same paths, so both tables spread this one.
 */
const FOLLOW_ACTION: Fields = {
  'fa.time': 'FollowAction/FollowTime',
  'fa.linked': 'FollowAction/IsLinked',
  'fa.loops': 'FollowAction/LoopIterations',
  'fa.a': 'FollowAction/FollowActionA',
  'fa.b': 'FollowAction/FollowActionB',
  'fa.chance': 'FollowAction/FollowChanceA',
  'fa.jumpA': 'FollowAction/JumpIndexA',
  'fa.jumpB': 'FollowAction/JumpIndexB',
  'fa.on': 'FollowAction/FollowActionEnabled',
}

/**
 * Tracks don't use this, since their name and info both lie below a Name element.
 */
const NAMED: Fields = { name: 'Name', info: ['Annotation', INFO] }

const capital = (text: string): string => text[0]!.toUpperCase() + text.slice(1)

/**
 * Tools whose element isn't simply the key with a capital first letter. Others fall back to
 * capital() in noteToolPath.
 */
const TOOLS: Record<string, string> = {
  arp: 'Arpeggiate',
  timewarp: 'TimeWarp',
  pitchfilter: 'PitchFilter',
  timefilter: 'TimeFilter',
}

/**
 * Turns a key such as "arp.level3" into
 * "NoteAlgorithms/ArpeggiateAlgorithm/ShapeLevels/RemoteableFloat[3]". The key needs a dot with a
 * setting behind it, because capital() reads the first letter.
 */
function noteToolPath(key: string): string {
  const [tool, setting] = key.split('.') as [string, string]
  // The order of the first two replacements matters. "Bp2Active" becomes "Bp2IsActive" and then
  // "Breakpoints/Breakpoint[2]/IsActive"; the other way round, the first pattern would no longer
  // match and the path would end in "Active". A setting that fits no pattern keeps its capitalised
  // name as the member.
  const member = capital(setting)
    .replace(/^Bp(\d)(?:Active)$/, 'Bp$1IsActive')
    .replace(/^Bp(\d)/, 'Breakpoints/Breakpoint[$1]/')
    .replace(/^Level(\d+)$/, 'ShapeLevels/RemoteableFloat[$1]')
    .replace(/^Pc(\d+)$/, 'PitchClasses/RemoteableBool[$1]')
    .replace(/^Preset$/, 'ShapePresets')
  return `NoteAlgorithms/${TOOLS[tool] ?? capital(tool)}Algorithm/${member}`
}

/**
 * The note tools' entries are made from the keys of NOTE_TOOLS, so a tool added there gets a path
 * by the rules of noteToolPath. Keys that begin with "strum.bp" get no entry here.
 */
export const SONG: Fields = {
  loop: 'Transport/LoopOn',
  loopStart: 'Transport/LoopStart',
  loopLength: 'Transport/LoopLength',
  launchQuantization: 'GlobalQuantisation',
  rootNote: 'ScaleInformation/Root',
  scaleName: ['ScaleInformation/Name', SONG_SCALE],
  scaleMode: 'InKey',
  info: ['Annotation', INFO],
  crossfadeCurve: 'CrossfadeCurve',
  latencyCompensation: 'LatencyCompensation',
  resetMidi: 'ResetNonautomatedMidiControllersOnClipStarts',
  quantizeTo: 'NoteAlgorithms/QuantizeAlgorithm/Reference',
  quantizeTriplets: 'NoteAlgorithms/QuantizeAlgorithm/TripletReference',
  quantizeStarts: 'NoteAlgorithms/QuantizeAlgorithm/QuantizeNoteStarts',
  quantizeEnds: 'NoteAlgorithms/QuantizeAlgorithm/QuantizeNoteEnds',
  quantizeAmount: 'NoteAlgorithms/QuantizeAlgorithm/Amount',
  ...Object.fromEntries(
    Object.keys(NOTE_TOOLS)
      .filter((key) => !key.startsWith('strum.bp'))
      .map((key) => [NOTE_TOOL_PREFIX + key, noteToolPath(key)]),
  ),
}

export const SCENE: Fields = { ...FOLLOW_ACTION, ...NAMED, color: ['Color', COLOR] }
export const LOCATOR: Fields = { time: 'Time', ...NAMED }
export const TAKE: Fields = NAMED

export const GROOVE: Fields = {
  ...NAMED,
  base: 'Grid',
  quantization: 'QuantizationAmount',
  timing: 'TimingAmount',
  random: 'RandomAmount',
  velocity: 'VelocityAmount',
}

/** Of tracks, returns and the main track, as far as each has them. */
export const TRACK: Fields = {
  delay: 'TrackDelay/Value',
  delaySamples: 'TrackDelay/IsValueSampleBased',
  name: 'Name/EffectiveName',
  nameOwn: 'Name/UserName',
  info: ['Name/Annotation', INFO],
  color: ['Color', COLOR],
  frozen: 'Freeze',
}

export const MIXER: Fields = { solo: 'SoloSink', panMode: 'PanMode' }

/** Of the tracks that have clips of their own. */
export const PLAYING_TRACK: Fields = {
  monitor: 'DeviceChain/MainSequencer/MonitoringEnum',
  tuned: 'IsTuned',
}

/**
 * What MIDI and audio clips share. Only the first time signature of a clip is mapped. Unlike the
 * song, a clip holds its scale as a number: a name in the file is read as its index in
 * SCALE_NAMES, or as -1 if it isn't listed.
 */
const CLIP: Fields = {
  looping: 'Loop/LoopOn',
  ...NAMED,
  color: ['Color', COLOR],
  launchMode: 'LaunchMode',
  launchQuantization: 'LaunchQuantisation',
  sigNum: 'TimeSignature/TimeSignatures/RemoteableTimeSignature[0]/Numerator',
  sigDen: 'TimeSignature/TimeSignatures/RemoteableTimeSignature[0]/Denominator',
  legato: 'Legato',
  muted: 'Disabled',
  velocityAmount: 'VelocityAmount',
  ...FOLLOW_ACTION,
  'scale.on': 'IsInKey',
  'scale.root': 'ScaleInformation/Root',
  'scale.name': ['ScaleInformation/Name', { write: Number, read: scaleNumber }],
}

export const MIDI_CLIP: Fields = {
  ...CLIP,
  bank: 'BankSelectCoarse',
  subBank: 'BankSelectFine',
  program: 'ProgramChange',
}

/**
 * Gain is the one value here with its own codec, as the file keeps it on the cubed scale of
 * CLIP_GAIN.
 */
export const AUDIO_CLIP: Fields = {
  ...CLIP,
  ram: 'Ram',
  warping: 'IsWarped',
  warpMode: 'WarpMode',
  'ws:tones': 'GranularityTones',
  'ws:texture': 'GranularityTexture',
  'ws:flux': 'FluctuationTexture',
  'ws:preserve': 'TransientResolution',
  'ws:loop': 'TransientLoopMode',
  'ws:benv': 'TransientEnvelope',
  'ws:formants': 'ComplexProFormants',
  'ws:cpenv': 'ComplexProEnvelope',
  'ws:hiq': 'HiQ',
  'ws:fade': 'Fade',
  pitchCoarse: 'PitchCoarse',
  pitchFine: 'PitchFine',
  gain: ['SampleVolume', CLIP_GAIN],
  'ws:leader': 'IsSongTempoLeader',
}

/** What Live 11 or 12.0 calls otherwise. */
export const FORMER = {
  song: { rootNote: 'ScaleInformation/RootNote' },
  clip: { 'scale.root': 'ScaleInformation/RootNote', 'ws:leader': 'IsSongTempoMaster' },
} satisfies Record<string, Fields>
