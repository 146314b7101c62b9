// What is not the sound in devices and in the chains of racks: views, display texts and constants.
// A device that isn't listed is compared with its view, so one that is new in Live needs an entry.
import { DEVICE_VIEW, displayFields, paths, under } from './rule-paths.ts'

const DEVICE = [...DEVICE_VIEW, 'OverwriteProtectionNumber']
const device = (...more: (string | string[])[]): string[] => [
  ...DEVICE,
  ...more.flat().flatMap(paths),
]
const alike = (classes: string, rules: string[]): Record<string, string[]> =>
  Object.fromEntries(paths(classes).map((className) => [className, rules]))

const SIDE_CHAIN = displayFields('SideChain/RoutedInput/Routable')
const MIDI_SIDE_CHAIN = displayFields('MidiSideChain/RoutedInput/Routable')
const scrollPositions = (text: string): string[] =>
  paths(text).flatMap((name) => under(`${name}ScrollPos`, 'Arranger Envelope'))
const relativePositions = (text: string): string[] =>
  paths(text).map((name) => `${name}RelativePosition`)

const CHAIN = paths(`
  AutoColorScheme IsHighlightedInSessionView IsSelected Name/EffectiveName Name/MemorizedFirstClipName
  Name/UserName SessionViewBranchWidth SoloActivatedInSessionMixer`)

const RACK = device(`
  AreDevicesVisible AreMacroControlsVisible AreMacroVariationsControlsVisible
  BranchesSplitterProportion ChainSelectorRelativePosition IsAutoSelectEnabled IsBranchesListVisible
  IsRangesEditorVisible IsReturnBranchesListVisible LockId LockSeal ShowBranchesInSessionMixer
  ViewsToRestoreWhenUnfolding`)
const ZONED_RACK = [...RACK, 'RangeTypeIndex', 'ShowsZonesInsteadOfNoteNames']

const PLUGIN = [...DEVICE_VIEW, ...SIDE_CHAIN, 'CustomEditorOpenKeyMidi']

const SAMPLER = device(
  `ViewSettings Globals/ScrollPosition Pitch/ScrollPosition VolumeAndPan/Envelope/CurrentOverlay
   AuxEnv/Slot/Value/SimplerAuxEnvelope/CurrentOverlay MidiCtrl.N/Feedback
   Player/MultiSampleMap/RoundRobinRandomSeed
   Player/MultiSampleMap/SampleParts/MultiSamplePart/Selection`,
  under('Filter/Slot/Value/SimplerFilter/Envelope/', 'CurrentOverlay ScrollPosition'),
  under('Pitch/Envelope/Slot/Value/SimplerPitchEnvelope/', 'CurrentOverlay ScrollPosition'),
  under('Player/SubOsc/Slot/Value/SimplerSubOsc/', 'Envelope/CurrentOverlay ScrollPosition'),
)

export const DEVICE_DROP: Record<string, string[]> = {
  // ---- chains and racks ----
  ...alike('InstrumentBranch AudioEffectBranch MidiEffectBranch', CHAIN),
  ...alike('DrumBranch ReturnBranch', [
    ...CHAIN,
    ...under('BranchSelectorRange/', 'CrossfadeMax CrossfadeMin Max Min'),
  ]),
  // A Set calls a chain's mixer `MixerDevice`; the longer names are those of rack presets.
  ...alike(
    'MixerDevice AudioBranchMixerDevice MidiBranchMixerDevice',
    device(
      displayFields('RoutingHelper/Routable'),
      'RoutingHelper/TargetEnum SendInfos/AudioBranchSendInfo/Index',
    ),
  ),
  AudioEffectGroupDevice: RACK,
  InstrumentGroupDevice: ZONED_RACK,
  MidiEffectGroupDevice: ZONED_RACK,
  DrumGroupDevice: [
    ...ZONED_RACK,
    ...paths('ArePadsVisible AreSendsVisible IsMidiSectionVisible PadScrollPosition'),
  ],

  // ---- plug-ins, Max devices and external gear ----
  PluginDevice: [
    ...PLUGIN,
    ...under(
      'PluginDesc/VstPluginInfo/',
      'LastPresetFolder Path WinPosX WinPosY Preset/VstPreset/IsFolded',
    ),
    ...under('PluginDesc/Vst3PluginInfo/', 'WinPosX WinPosY Preset/Vst3Preset/IsFolded'),
  ],
  AuPluginDevice: [
    ...PLUGIN,
    ...under('PluginDesc/AuPluginInfo/', 'WinPosX WinPosY Preset/AuPreset/IsFolded'),
  ],
  ...alike(
    'MxDeviceAudioEffect MxDeviceInstrument MxDeviceMidiEffect',
    device(
      displayFields(`
        Routables/InRoutings/MxDInRoutable/Routable Routables/OutRoutings/MxDOutRoutable/Routable
        Routables/MidiInRoutings/MxDMidiInRoutable/Routable`),
      scrollPositions('ParameterList/ParameterList/MxDIntParameter/'),
    ),
  ),
  ...alike(
    'ProxyAudioEffectDevice ProxyInstrumentDevice',
    device(
      displayFields('InputHelper/Routable OutputHelper/Routable'),
      'InputHelper/Routable/Target OutputHelper/Routable/Target',
      under('LatencyValue/', 'IsValueSampleBased Value'),
    ),
  ),

  // ---- instruments ----
  ...alike('DrumCell LoungeLizard', DEVICE),
  Collision: device(relativePositions('Resonator1/Transpose Resonator2/Transpose')),
  Drift: device('Global_SerialNumber'),
  InstrumentImpulse: device('SlotNumber.N'),
  InstrumentMeld: device('ModulationConnections/ModulationConnectionsForMeld/TargetName'),
  InstrumentVector: device(
    'ModulationConnections/ModulationConnectionsForInstrumentVector/TargetName',
    'SelectedOscillatorBreakout',
  ),
  // A Sampler keeps the warp and slicing settings of a Simpler, and doesn't play by them.
  MultiSampler: [
    ...SAMPLER,
    ...under(
      'Player/MultiSampleMap/SampleParts/MultiSamplePart/',
      `SampleWarpProperties SlicingBeatGrid SlicingRegions SlicingStyle SlicingThreshold
       InitialSlicePointsFromOnsets SlicePoints ManualSlicePoints BeatSlicePoints RegionSlicePoints
       UseDynamicBeatSlices UseDynamicRegionSlices AreSlicesFromOnsetsEditable`,
    ),
  ],
  Operator: device(
    `Operator.N/Envelope/CurrentOverlay Filter/Envelope/CurrentOverlay Lfo/LfoEnv/CurrentOverlay
     PitchEnv/PitchEnv/CurrentOverlay`,
    relativePositions('Operator.N/Tune/Coarse Globals/Transpose Globals/PitchBendRange'),
    relativePositions('Lfo/LfoRateSynced'),
  ),
  OriginalSimpler: SAMPLER,
  StringStudio: device('CurrentTab', relativePositions('Octave Transpose')),
  UltraAnalog: device(
    'SelectedFinger',
    relativePositions(`
      Octave Transpose SignalChain1/OscillatorOct SignalChain1/OscillatorSemi
      SignalChain2/OscillatorOct SignalChain2/OscillatorSemi`),
  ),

  // ---- MIDI effects ----
  ...alike('MidiCcControl MidiNoteLength MidiRandom MidiVelocity', DEVICE),
  MidiArpeggiator: device(
    relativePositions('PatternOffset Repeat RetriggerInterval TransposeDistance TransposeSteps'),
  ),
  MidiChord: device(scrollPositions('Shift ShiftScaleDegrees')),
  MidiPitcher: device(scrollPositions('Lowest Pitch')),
  MidiScale: device(scrollPositions('Base Lowest Transpose')),

  // ---- audio effects ----
  ...alike(
    `Amp AutoPan AutoPan2 BeatRepeat Cabinet ChannelEq Chorus Chorus2 Delay DrumBuss Erosion Erosion2
     FilterDelay FilterEQ3 Flanger FrequencyShifter Limiter Overdrive Pedal Phaser PhaserNew Redux
     Redux2 Reverb Saturator Spectral SpectrumAnalyzer StereoGain Tube Tuner Vinyl`,
    DEVICE,
  ),
  ...alike('AutoFilter2 Corpus Gate MultibandDynamics', device(SIDE_CHAIN)),
  ...alike('AutoShift Shifter Transmute', device(MIDI_SIDE_CHAIN)),
  ...alike('Echo Hybrid', device('CurrentTab')),
  AutoFilter: device(SIDE_CHAIN, 'CutoffLimit'),
  Compressor2: device(
    SIDE_CHAIN,
    'CrossfaderSmoothingTime ReleaseTimeLong ReleaseTimeShort RmsTimeLong RmsTimeShort',
  ),
  Eq8: device('AdaptiveQFactor SelectedBand'),
  GlueCompressor: device(SIDE_CHAIN, 'ParamBlockSize'),
  GrainDelay: device('PitchScrollPosition'),
  Looper: device(
    'ExportCounter MappablePedal',
    under('Saved', 'ChannelCount LengthInBeats LengthInFrames SampleRate Tempo'),
  ),
  Resonator: device('RelativePitchScrollPosition ResNoteScrollPosition'),
  Roar: device(
    MIDI_SIDE_CHAIN,
    displayFields('AudioSideChain/RoutedInput/Routable'),
    'SelectedModulationSource SelectedModulationTab SelectedStageTab SidechainIsExpanded',
  ),
  Vocoder: device(displayFields('CarrierSource/RoutedInput/Routable')),
}
