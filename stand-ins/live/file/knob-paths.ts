// Where the files keep the knobs and settings of the devices that this Live has a model of. A file names
// a knob the same in every version, whatever Live's interface calls it.
import { ROAR_MATRIX } from '../devices/roar-matrix.ts'

/** "Name=Path" entries between commas; "|" parts the names that one knob had. */
function table(...texts: string[]): Map<string, string> {
  // A comma takes the blanks and line breaks behind it along, so a text may be wrapped there.
  // Nothing else is trimmed: a text has to start with its first name, and the blank before "=" in
  // "A Fix On =" belongs to that name. Names can't contain a comma, "=" or "|".
  const entries = texts.flatMap((text) => text.split(/,\s*/)).map((entry) => entry.split('='))
  // "LFO Freq|Mod Freq=Modulation_Frequency" becomes two keys with one path, so a knob is found
  // under either name.
  return new Map(entries.flatMap(([names, path]) => names!.split('|').map((name) => [name, path!])))
}

/**
 * Gives text rather than a map, so that it can stand inside a longer text, as in `operator`.
 * `adsr('Fe', 'Filter/Envelope')` puts "Fe Attack" at Filter/Envelope/AttackTime. It must not end
 * in a comma, which would add an entry without a path.
 */
const adsr = (name: string, path: string): string =>
  `${name} Attack=${path}/AttackTime, ${name} Decay=${path}/DecayTime,
  ${name} Sustain=${path}/SustainLevel, ${name} Release=${path}/ReleaseTime`

/**
 * The parts of an envelope beyond its four basic knobs. The files name a level after the stage
 * that starts from it: Init is AttackLevel and Peak is DecayLevel. "Loop" is a time, and the
 * choice of loop is "Mode".
 */
const envelope = (name: string, path: string): string =>
  `${name} Init=${path}/AttackLevel, ${name} Peak=${path}/DecayLevel, ${name} End=${path}/ReleaseLevel,
  ${name} A Slope=${path}/AttackSlope, ${name} D Slope=${path}/DecaySlope,
  ${name} R Slope=${path}/ReleaseSlope, ${name} Mode=${path}/LoopMode, ${name} Loop=${path}/LoopTime,
  ${name} Retrig=${path}/RepeatTime, ${name} R < Vel=${path}/TimeVelScale`

/**
 * The letter is for the knob's name and the index for its tag: with 'B' and 1, "B Coarse" is at
 * Operator.1/Tune/Coarse and "Be Attack" at Operator.1/Envelope/AttackTime. Don't pass this
 * function to `map` directly: the array, as third argument, would take the place of `at`.
 */
const operator = (v: string, i: number, at = `Operator.${i}`): string =>
  `Osc-${v} On=${at}/IsOn, Osc-${v} Level=${at}/Volume, Osc-${v} Lev < Vel=${at}/VelScale,
  Osc-${v} Lev < Key=${at}/KeyScale, ${v} Coarse=${at}/Tune/Coarse, ${v} Fine=${at}/Tune/Fine,
  ${v} Fix On =${at}/Tune/FixedFrequencyOn, ${v} Fix Freq=${at}/Tune/FixedFrequency,
  Osc-${v} Wave=${at}/WaveForm, Osc-${v} Feedb=${at}/Feedback, ${v}e Mode=${at}/Envelope/LoopMode,
  ${adsr(`${v}e`, `${at}/Envelope`)}`

/**
 * Here the tag counts from 1 like the name, so `n` is used as it is: "F2 Freq" is at
 * SignalChain2/FilterCutoffFrequency. The 1 in Envelope.1 is fixed and doesn't follow `n`.
 */
const analog = (n: number, at = `SignalChain${n}`): string =>
  `OSC${n} On/Off=${at}/OscillatorToggle, OSC${n} Shape=${at}/OscillatorWaveShape,
  OSC${n} Octave=${at}/OscillatorOct, OSC${n} Level=${at}/OscillatorLevel,
  F${n} On/Off=${at}/FilterToggle, F${n} Freq=${at}/FilterCutoffFrequency,
  F${n} Resonance=${at}/FilterQFactor, ${adsr(`AEG${n}`, `${at}/Envelope.1`)}`

/**
 * Names count bands from 1 and tags from 0: "1 Gain A" is at Bands.0/ParameterA/Gain and "8 Gain
 * A" at Bands.7. `map` has to call this with the number alone, or the index would become `at`.
 */
const band = (n: number, at = `Bands.${n - 1}/ParameterA`): string =>
  `${n} Filter On A=${at}/IsOn, ${n} Filter Type A=${at}/Mode, ${n} Frequency A=${at}/Freq,
  ${n} Gain A=${at}/Gain, ${n} Resonance A=${at}/Q`

/**
 * The filter's knobs and its envelope lie in the same slot, so they have to share this path.
 */
const SIMPLER_FILTER = 'Filter/Slot/Value/SimplerFilter[0]'
/**
 * The letter stands first in the knob's name and last in its tag: "L Sync" of Delay is at
 * DelayLine_SyncL.
 */
const SIDES = ['L', 'R']

/** A knob that isn't named here has its name as its tag, without blanks and signs. */
const KNOBS: Record<string, Map<string, string>> = {
  Operator: table(
    `Algorithm=Globals/Algorithm, Transpose=Globals/Transpose, Tone=Globals/Tone, Time=EnvScale/EnvTime,
    Volume=Globals/Volume, Panorama=Globals/Panorama, Filter On=Filter/OnOff, Filter Type=Filter/Type,
    Filter Freq=Filter/Frequency, Filter Res=Filter/Resonance, LFO On=Lfo/LfoOn, LFO Type=Lfo/LfoType,
    LFO Rate=Lfo/LfoRate, LFO Amt=Lfo/LfoAmount, Glide On=Globals/PortamentoOn,
    Glide Time=Globals/PortamentoTime`,
    adsr('Fe', 'Filter/Envelope'),
    ...['A', 'B', 'C', 'D'].map((voice, i) => operator(voice, i)),
  ),
  OriginalSimpler: table(
    `Snap=Player/Snap, S Start=Player/LoopModulators/SampleStart,
    S Length=Player/LoopModulators/SampleLength, S Loop On=Player/LoopModulators/LoopOn,
    S Loop Length=Player/LoopModulators/LoopLength, S Loop Fade=Player/LoopModulators/LoopFade,
    Trigger Mode=VolumeAndPan/OneShotEnvelope/SustainMode, Filter On=Filter/IsOn,
    Filter Freq=${SIMPLER_FILTER}/Freq, Filter Res=${SIMPLER_FILTER}/Res, Transpose=Pitch/TransposeKey,
    Detune=Pitch/TransposeFine, Volume=VolumeAndPan/Volume, Pan=VolumeAndPan/Panorama`,
    adsr('Ve', 'VolumeAndPan/Envelope'),
    envelope('Pe', 'Pitch/Envelope/Slot/Value/SimplerPitchEnvelope[0]'),
    envelope('Fe', `${SIMPLER_FILTER}/Envelope`),
  ),
  Drift: table('LP Reso=LPRes'),
  UltraAnalog: table(analog(1), analog(2)),
  DrumCell: table(`Start=Voice_PlaybackStart, Length=Voice_PlaybackLength,
    Attack=Voice_Envelope_Attack, Hold=Voice_Envelope_Hold, Decay=Voice_Envelope_Decay,
    Transpose=Voice_Transpose, Detune=Voice_Detune, Filter On=Voice_Filter_On,
    Filter Freq=Voice_Filter_Frequency, FX Type=Effect_Type, FX 1 Amt=Effect_PunchAmount,
    FX 2 Amt=Effect_PunchTime, Choke On=Voice_Envelope_Mode`),
  Reverb: table(`In Lo Cut On|In LowCut On=BandLowOn, In Hi Cut On|In HighCut On=BandHighOn,
    Input Freq|In Filter Freq=BandFreq, Input Width|In Filter Width=BandWidth, Predelay=PreDelay,
    Stereo Image=StereoSeparation, ER Spin Rate=EarlyReflectModFreq,
    ER Spin Amount=EarlyReflectModDepth, ER Shape=DiffuseDelay, Diffusion=AllPassGain,
    Reflect Level=MixReflect, Diffuse Level=MixDiffuse, Dry/Wet=MixDirect`),
  Delay: table(
    `Link=DelayLine_Link, Ping Pong=DelayLine_PingPong, Filter On=Filter_On,
    Filter Freq=Filter_Frequency, Filter Width=Filter_Bandwidth, LFO Freq|Mod Freq=Modulation_Frequency,
    LFO > Delay|Dly < Mod=Modulation_AmountTime, LFO > Filter|Filter < Mod=Modulation_AmountFilter`,
    ...SIDES.map(
      (s) => `${s} Sync=DelayLine_Sync${s}, ${s} Time=DelayLine_Time${s},
      ${s} 16th=DelayLine_SyncedSixteenth${s}, ${s} Offset=DelayLine_Offset${s}`,
    ),
  ),
  Echo: table(
    `Link=Delay_TimeLink, FB Invert|Feedback Inv=FeedbackInvert, LFO Wave|Mod Wave=Modulation_Waveform,
    LFO Freq|Mod Freq=Modulation_Frequency`,
    ...SIDES.map(
      (s) => `${s} Sync=Delay_Sync${s}, ${s} Synced|${s} Division=Delay_SyncedDivision${s},
      ${s} Time=Delay_Time${s}`,
    ),
  ),
  Chorus2: table(`FB Invert|FB Inv=InvertFeedback, HP On|HPF Enabled=HighpassEnabled,
    HP Freq|HPF Freq=HighpassFrequency, Taps Offset=VibratoOffset`),
  PhaserNew: table(`Center Freq=CenterFrequency, LFO Amount=Modulation_Amount,
    LFO Blend=Modulation_LfoBlend, LFO 1 Freq=Modulation_Frequency`),
  AutoFilter: table(
    'Frequency=Cutoff, Env. Modulation=ModHub, LFO Amount=LfoAmount, LFO Frequency=Lfo/Frequency',
  ),
  Compressor2: table(`Auto Release On/Off=AutoReleaseControlOnOff, Output Gain=Gain,
    Makeup=GainCompensation, S/C On=SideChain/OnOff, S/C Gain=SideChain/RoutedInput/Volume,
    S/C Mix=SideChain/DryWet`),
  Eq8: table('Output Gain=GlobalGain', ...[1, 2, 3, 4, 5, 6, 7, 8].map((n) => band(n))),
  ChannelEq: table('Low Gain=LowShelfGain, High Gain=HighShelfGain, Mid Freq=MidFrequency'),
  DrumBuss: table(`Compressor On=EnableCompression, Drive=DriveAmount, Crunch=CrunchAmount,
    Damping Freq=DampingFrequency, Transients=TransientShaping, Boom Freq=BoomFrequency,
    Boom Amt=BoomAmount, Trim=InputTrim`),
  ProxyInstrumentDevice: table('Gain=InputHelper/Volume'),
  Saturator: table(`Drive=PreDrive, DC Off=PreDcFilter, Color=ColorOn, Base=BaseDrive,
    Freq=ColorFrequency, Width=ColorWidth, Depth=ColorDepth, WS Drive=WsDrive,
    WS Linearity|WS Lin=WsLin, Soft Clip=PostClip, Output=PostDrive`),
  StereoGain: table(
    'Left Inv=PhaseInvertL, Right Inv=PhaseInvertR, Bass Freq=BassMonoFrequency, DC Filter=DcFilter',
  ),
  Limiter: table('Release time=Release, Auto=AutoRelease'),
  Gate: table('Floor=Gain, S/C On=SideChain/OnOff'),
  Roar: table(`Drive=Input_InputGain, Tone Amt=Input_ToneAmount, Tone Freq=Input_ToneFrequency,
    Shaper 1 Amt=Stage1_Shaper_Amount, Shaper 1 Bias=Stage1_Shaper_Bias,
    Feedback|Fb Amt=Feedback_FeedbackAmount, FB Time|Fb Time=Feedback_FeedbackTime,
    Output=Output_OutputGain, Dry/Wet=Output_DryWet`),
  MidiArpeggiator: table(`Style=Mode, Sync On=SyncState, Offset=PatternOffset, Hold On=Hold,
    Tranpose Mode=TransposeMode, Transp. Steps=TransposeSteps, Transp. Dist.=TransposeDistance,
    Retrigger Mode=Retrigger, Velocity On=VelocitySwitch, Vel. Retrigger=RetriggerVelocity,
    Use Scale=UseCurrentScale`),
  MidiVelocity: table('Out Hi=MaxOut, Out Low=MinOut'),
  MidiRandom: table('Mode=Alternate'),
}

/**
 * Used both to find a knob's element and to make one that is missing. With a wrong path the knob
 * would show its default, and a change would be written to a place of its own. A renamed macro has
 * to be asked for by its original name, which `putKnob` takes from `on`.
 */
export function knobPath(className: string, name: string): string {
  // Checked before the tables, so it holds for any class. Names count from 1 and tags from 0:
  // "Macro 16" is MacroControls.15.
  const macro = /^Macro (\d+)$/.exec(name)
  if (macro) return `MacroControls.${Number(macro[1]) - 1}`
  if (name === 'Device On') return 'On'
  // Without an entry, runs of other characters are dropped and the case is kept: "Dry/Wet" of Echo
  // becomes DryWet. An entry is needed wherever that isn't the tag: "LP Reso" of Drift would
  // become LPReso, while the file has LPRes.
  return KNOBS[className]?.get(name) ?? name.replace(/[^A-Za-z0-9]+/g, '')
}

/**
 * Shared by the classes whose names end in "GroupDevice". `settingPaths` tests for that ending
 * first, so an entry for such a class in SETTINGS would have no effect.
 */
const RACK_SETTINGS = { visible_macro_count: 'NumVisibleMacroControls' }

/**
 * Unlike knobs, settings have no fallback: a name that isn't listed has no path, and a class
 * without an entry gives an empty record. A path leads to the element that holds the value, so
 * `mid_side_balance`, which is stored like a knob, has to name its Manual. Roar takes the pairs of
 * ROAR_MATRIX in addition to its own two.
 */
const SETTINGS: Record<string, Record<string, string>> = {
  Operator: { antialias: 'Globals/AntiAlias', interpolation: 'Globals/Interpolation' },
  OriginalSimpler: {
    playback_mode: 'Globals/PlaybackMode',
    voices: 'Globals/NumVoices',
    retrigger: 'Globals/RetriggerMode',
  },
  InstrumentVector: {
    mono_poly: 'MonoPoly',
    poly_voices: 'PolyVoices',
    unison_mode: 'Voice_Unison_Mode',
    unison_voice_count: 'Voice_Unison_VoiceCount',
  },
  Compressor2: { view_mode: 'ViewMode' },
  Delay: { dry_wet_mode: 'DryWetMode' },
  Echo: { show_filter: 'ShowFilter' },
  Eq8: {
    global_mode: 'Mode',
    oversample: 'Precision',
    adaptive_q_shelves: 'AdaptiveQAffectsShelves',
  },
  Roar: {
    routing_mode: 'Input_RoutingMode',
    show_modulation: 'ShowModulationFoldout',
    ...Object.fromEntries(ROAR_MATRIX),
  },
  StereoGain: {
    mid_side_balance: 'MidSideBalance/Manual',
    mid_side_balance_on: 'MidSideBalanceOn',
  },
}

/** From the name of a setting behind "x:" to its path. */
export const settingPaths = (className: string): Record<string, string> =>
  className.endsWith('GroupDevice') ? RACK_SETTINGS : (SETTINGS[className] ?? {})
