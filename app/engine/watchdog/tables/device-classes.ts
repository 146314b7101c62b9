// The status of every setting of a device or chain class. Whoever changes an entry raises
// `DEVICE_LOOK_VERSION`, so that peers with other tables don't compare their devices with ours.
import { COMMON } from './common.ts'
import { OWN_SETTINGS } from './own-settings.ts'
import { MPE_SETTINGS, routing, setOf, tableOf, under } from './status.ts'
import type { Rows, Status, StatusTable } from './status.ts'

export const DEVICE_LOOK_VERSION = '11:'

const RANGE = '{CrossfadeMax,CrossfadeMin,Max,Min}'
const SELECTOR = `BranchSelectorRange/${RANGE}`
const SIDE_CHAIN = 'SideChain/RoutedInput/Routable/Target'

const SAMPLER: Rows = {
  a: 'Globals/{NumVoices,PitchBendRange,PlaybackMode,RetriggerMode} SimplerSlicing/PlaybackMode',
  h: `AuxEnv/Slot/Value/SimplerAuxEnvelope[]/ModDst/ModConnections.N/{Amount,Connection}
    AuxLfos.N/Slot/Value/SimplerAuxLfo[]/ModDst/ModConnections.N/{Amount,Connection}
    {KeyDst,MidiCtrl.N,RelVelDst,VelDst}/ModConnections.N/{Amount,Connection}
    Globals/{ModulationResolution,MpePitchBendRange,NumVoicesEnvTimeControl}
    Player/{InterpolationMode,LoopModulators/IsModulated,UseConstPowCrossfade}
    Player/MultiSampleMap/{LayerCrossfade,LoadInRam,RoundRobin,RoundRobinMode,RoundRobinResetPeriod}`,
  i: 'Globals/IsSimpler MidiCtrl.N/Feedback Player/MultiSampleMap/RoundRobinRandomSeed',
  v: `AuxEnv/Slot/Value/SimplerAuxEnvelope[]/CurrentOverlay {Globals,Pitch}/ScrollPosition
    Filter/Slot/Value/SimplerFilter[]/Envelope/{CurrentOverlay,ScrollPosition}
    Pitch/Envelope/Slot/Value/SimplerPitchEnvelope[]/{CurrentOverlay,ScrollPosition}
    Player/SubOsc/Slot/Value/SimplerSubOsc[]/{Envelope/CurrentOverlay,ScrollPosition}
    ViewSettings/{IsAutoSelectEnabled,Seconds,SelectedPage,SelectedSampleChannel}
    ViewSettings/{SimplerBreakoutVisible,VerticalSampleZoom,ZoneEditorVisible}
    VolumeAndPan/Envelope/CurrentOverlay`,
}
const SAMPLE_PART = 'Player/MultiSampleMap/SampleParts/MultiSamplePart[]'
const PART_ZONE = `Detune IsActive Link Panorama RootKey SampleEnd SampleStart TuneScale Volume
  {Key,Selector,Velocity}Range/${RANGE} {Release,Sustain}Loop/{Crossfade,Detune,End,Mode,Start}`
const PART_SLICES = `AreSlicesFromOnsetsEditable Slicing{BeatGrid,Regions,Style,Threshold}
  UseDynamic{Beat,Region}Slices
  SampleWarpProperties/BeatGrid/{Fixed,FixedDenominator,FixedNumerator,GridIntervalPixel,Ntoles,SnapToGrid}
  SampleWarpProperties/{ComplexProEnvelope,ComplexProFormants,FluctuationTexture,IsWarped,WarpMode}
  SampleWarpProperties/{GranularityTexture,GranularityTones,Onsets/HasUserOnsets}
  SampleWarpProperties/TimeSignature/TimeSignatures/RemoteableTimeSignature[]/{Denominator,Numerator,Time}
  SampleWarpProperties/Transient{Envelope,LoopMode,Resolution}`

const PLUGIN_PRESET = `IsOn MpeEnabled ${MPE_SETTINGS} Name PowerMacroControlIndex
  PowerMacroMappingRange/{Max,Min} StoredAllParameters`
const VST3_PRESET: Rows = { c: `${PLUGIN_PRESET} DeviceType Uid/Fields.N`, v: 'IsFolded' }
const VST2_PRESET: Rows = {
  c: `${PLUGIN_PRESET} ByteOrder ParameterCount PluginVersion ProgramCount ProgramNumber Type UniqueId`,
  v: 'IsFolded',
}
const PLUGIN_INFO = 'IsPlaceholderDevice NumAudioInputs NumAudioOutputs'
const PLUGIN: Rows[] = [
  { h: `AxisX AxisY ${MPE_SETTINGS} ParameterList/** ${SIDE_CHAIN}` },
  under('CustomEditorOpenKeyMidi', {
    l: `PersistentKeyString IsNote Channel NoteOrController {Lower,Upper}RangeNote ControllerMapMode`,
  }),
  under('PluginDesc/Vst3PluginInfo[]', {
    c: `${PLUGIN_INFO} DeviceType Name Uid/Fields.N`,
    v: 'WinPos{X,Y}',
  }),
  under('PluginDesc/Vst3PluginInfo[]/Preset/Vst3Preset[]', VST3_PRESET),
  under('PluginDesc/VstPluginInfo[]', {
    c: `${PLUGIN_INFO} Category Flags Inputs IsShellClient NumberOf{Parameters,Programs} Outputs
      PlugName UniqueId Version VstVersion`,
    v: 'WinPos{X,Y}',
    l: 'LastPresetFolder Path',
  }),
  under('PluginDesc/VstPluginInfo[]/Preset/VstPreset[]', VST2_PRESET),
  { v: 'PluginDesc/AuPluginInfo[]/{WinPosX,WinPosY,Preset/AuPreset[]/IsFolded}' },
]

/** In a rack preset a plug-in is no device of its own: its settings are its chain's. */
const CHAIN_PLUGINS: Rows[] = [
  under('DevicePresets/Vst3Preset[]', VST3_PRESET),
  under('DevicePresets/VstPreset[]', VST2_PRESET),
  under('DevicePresets/{Vst,Vst3}Preset[]/ParameterSettings/PluginParameterSettings[]', {
    c: `Index VisualIndex ParameterId Type MacroControlIndex
      MidiControllerRange/MidiControllerRange[]/{Min,Max}`,
  }),
  { v: 'DevicePresets/AuPreset[]/IsFolded' },
]
const ZONED_CHAIN = [
  { h: `${SELECTOR} ZoneSettings/{Key,Velocity}Range/${RANGE}` },
  ...CHAIN_PLUGINS,
]
const CHAIN_MIXER: Rows[] = [
  {
    h: 'SendInfos/AudioBranchSendInfo[]/{EnabledByUser,Active}',
    i: 'SendInfos/AudioBranchSendInfo[]/Index RoutingHelper/TargetEnum',
  },
  routing('RoutingHelper', 'h'),
]

const MAX: Rows = {
  a: 'ParameterList/**',
  c: 'FileDropList/FileDropList/{MxDEmptyFileDrop[]/Name,MxDFullFileDrop[]/Name,MxDFullFileDrop[]/FileRef/**}',
}
const MAX_ROUTED = [
  MAX,
  routing('Routables/{InRoutings/MxDInRoutable[],OutRoutings/MxDOutRoutable[]}', 'a'),
  routing(
    'Routables/{MidiInRoutings/MxDMidiInRoutable[],MidiOutRoutings/MxDMidiOutRoutable[]}',
    'a',
  ),
]
const PROXY = [{ l: 'LatencyValue/{IsValueSampleBased,Value}' }, routing('{In,Out}putHelper', 'l')]

const ROAR_SOURCES = '{Env,Lfo1,Lfo2,Noise}'
const ROAR: Rows = {
  h: `ModulationMatrix_{Blend,DryWet,Input,NoiseRate,Output,ToneAmount,ToneFrequency}_${ROAR_SOURCES}
    ModulationMatrix_Feedback{Amount,Bandwidth,Frequency,Time}_${ROAR_SOURCES}
    ModulationMatrix_Lfo{1,2}{Morph,Rate}_${ROAR_SOURCES}
    ModulationMatrix_Stage{1,2,3}{Amount,Bias,Frequency,Morph,PeakGain,Resonance,Trim}_${ROAR_SOURCES}
    Feedback_FeedbackNoteSource ShowModulationFoldout SteppedDiscreteParameterModulation`,
  a: 'Input_RoutingMode',
  v: 'SelectedModulationSource SelectedModulationTab SelectedStageTab SidechainIsExpanded',
}

const SIDE_CHAINED = [{ h: SIDE_CHAIN }]

const STRUCTURED: Record<string, readonly Rows[]> = {
  InstrumentBranch: ZONED_CHAIN,
  MidiEffectBranch: ZONED_CHAIN,
  AudioEffectBranch: [{ h: SELECTOR }, ...CHAIN_PLUGINS],
  DrumBranch: [
    { a: 'BranchInfo/{ChokeGroup,ReceivingNote,SendingNote}', i: SELECTOR },
    ...CHAIN_PLUGINS,
  ],
  ReturnBranch: [{ i: SELECTOR }, ...CHAIN_PLUGINS],
  AudioBranchMixerDevice: CHAIN_MIXER,
  MixerDevice: CHAIN_MIXER,
  OriginalSimpler: [
    SAMPLER,
    under(SAMPLE_PART, { c: `${PART_ZONE} ${PART_SLICES} Name SampleRef/** Selection Solo` }),
    under(SAMPLE_PART, { h: 'SampleStart SampleEnd ReleaseLoop/End' }),
  ],
  MultiSampler: [
    SAMPLER,
    under(SAMPLE_PART, {
      c: 'Name SampleRef/**',
      v: 'Selection',
      l: 'Solo',
      i: PART_SLICES,
      h: PART_ZONE,
    }),
  ],
  PluginDevice: PLUGIN,
  AuPluginDevice: PLUGIN,
  MxDeviceAudioEffect: MAX_ROUTED,
  MxDeviceInstrument: MAX_ROUTED,
  MxDeviceMidiEffect: MAX_ROUTED,
  ProxyAudioEffectDevice: [...PROXY, { h: 'InvertPhase' }],
  ProxyInstrumentDevice: PROXY,
  Roar: [ROAR, routing('AudioSideChain/RoutedInput', 'h')],
  Vocoder: [
    { h: 'CarrierSource/Type FilterBank/{BandCount,BandLevel.N}' },
    routing('CarrierSource/RoutedInput', 'h'),
  ],
  AutoFilter: SIDE_CHAINED,
  AutoFilter2: SIDE_CHAINED,
  Compressor2: [{ a: SIDE_CHAIN }],
  Corpus: SIDE_CHAINED,
  Gate: SIDE_CHAINED,
  GlueCompressor: SIDE_CHAINED,
  MultibandDynamics: SIDE_CHAINED,
}

export const CLASSES: ReadonlyMap<string, StatusTable> = new Map(
  Object.keys({ ...OWN_SETTINGS, ...STRUCTURED }).map((cls) => [
    cls,
    tableOf([OWN_SETTINGS[cls] ?? {}, ...(STRUCTURED[cls] ?? [])]),
  ]),
)

/** Parameters that Live's interface doesn't list, so that no key carries their values. */
export const HIDDEN_PARAMS: ReadonlyMap<string, ReadonlySet<string>> = new Map(
  Object.entries({
    Compressor2: 'LegacyEnvFollowerMode LegacyModel',
    Delay: 'DelayLine_{PingPong,Simple}DelayTime{L,R}',
    Operator: `Filter/Legacy{Q,Type} {Lfo/LfoEnv,Operator.N/Envelope}/{Attack,Decay,Release}Slope
      Operator.N/Envelope/ReleaseLevel`,
    StereoGain: 'LegacyGain MidSideBalance',
    Tuner: 'TuningFreq',
  }).map(([cls, families]) => [cls, setOf(families)]),
)

/** Live names its scroll positions alike in every device, also in those that no table knows. */
const SCROLL_POSITION = /(?:ScrollPos(?:ition|Arranger|Envelope)|RelativePosition)$/

export const tableStatus = (cls: string, family: string): Status | undefined =>
  CLASSES.get(cls)?.get(family) ??
  COMMON.get(family) ??
  (SCROLL_POSITION.test(family) ? 'view' : undefined)

export const familiesOf = (cls: string): string[] => [
  ...(CLASSES.get(cls)?.keys() ?? []),
  ...COMMON.keys(),
]
