// What Live's own devices write besides their knobs, as files of Live 11.0 to 12.3 have it.
import type { Rows } from './status.ts'

/**
 * Each key is a device class and each row sorts that class's families by the letters of `STATUS`.
 * `tableOf` reads a row: it splits on blanks and line breaks, then expands braces, so
 * `ModulationMatrix_Source{1,2,3}` in `Drift` becomes three entries with the status `api`. A blank
 * inside braces would cut the pattern in two. A family named under two letters of one class gets
 * the letter written last. The letter decides the handling: `h`, `d` and `a` are in `KEYED`, `c`
 * is in `SYNCED` only, and `v`, `i` and `l` are in `LEFT_OUT`, so a family moved from `h` to `v`
 * is no longer synced.
 */
export const OWN_SETTINGS: Record<string, Rows> = {
  AutoFilter: { h: 'LegacyMode', i: 'CutoffLimit' },
  Collision: { v: 'Resonator1/TransposeRelativePosition Resonator2/TransposeRelativePosition' },
  Compressor2: {
    h: 'Live8LegacyMode ViewMode IsOutputCurveVisible',
    i: `RmsTimeShort RmsTimeLong ReleaseTimeShort ReleaseTimeLong CrossfaderSmoothingTime`,
  },
  Delay: { h: 'DelayLine_CompatibilityMode DryWetMode EcoProcessing' },
  Drift: {
    a: `Filter_ModSource1 Filter_ModSource2 Global_PitchBendRange Global_VoiceCount
      Global_VoiceMode Lfo_ModSource ModulationMatrix_Source{1,2,3}
      ModulationMatrix_Target{1,2,3} Oscillator1_ShapeModSource PitchModulation_Source{1,2}`,
    h: 'Global_HiQuality',
    i: 'Global_SerialNumber',
  },
  DrumCell: {
    c: 'UserSample/Value/SampleRef[]/**',
    h: 'Voice_Gain Voice_PitchToEnvelopeModulation NotePitchBend',
  },
  DrumGroupDevice: { v: 'IsMidiSectionVisible AreSendsVisible ArePadsVisible PadScrollPosition' },
  Echo: { h: 'DryWetMode ShowFilter' },
  Eq8: {
    a: 'Precision Mode EditMode',
    v: 'SelectedBand',
    h: 'Live8ShelfScaleLegacyMode AuditionOnOff AdaptiveQAffectsShelves',
    i: 'AdaptiveQFactor',
  },
  FilterDelay: { h: 'DelayTransitionMode' },
  FilterEQ3: { h: 'FlatResponse' },
  Gate: { h: 'Live8LegacyMode' },
  GlueCompressor: { h: 'SideChainListen Oversample', i: 'ParamBlockSize' },
  GrainDelay: { v: 'PitchScrollPosition', h: 'ParameterX ParameterY' },
  Hybrid: {
    a: `ImpulseResponseHandler/SampleSlot/Value/SampleRef[]/** Convolution_IrPostProcessingOn
      Convolution_IrAttackTime Convolution_IrDecayTime Convolution_IrSize
      ImpulseResponseHandler/SampleSlotTrueStereo/Value/SampleRef[]/**`,
  },
  InstrumentImpulse: { c: 'TabAlpha.N TabOmega.N TabSample.N/Value/SampleRef[]/** TabTitle.N' },
  InstrumentMeld: {
    h: `MeldVoice_LegacyEnvLoopBehaviour
      ModulationConnections/ModulationConnectionsForMeld[]/ModulationAmounts.N
      ShowNoteValuesForFilterFreqA ShowNoteValuesForFilterFreqB`,
    a: 'MonoPoly PolyVoices UnisonVoices',
    i: 'ModulationConnections/ModulationConnectionsForMeld[]/TargetName',
  },
  InstrumentVector: {
    d: `AmpEnvelopeDisplayMode Envelope2DisplayMode Envelope3DisplayMode VisualizationMode
      SelectedModulationSourceVisualization`,
    v: 'SelectedOscillatorBreakout',
    a: `SpriteName1 SpriteName2 Voice_Oscillator1_Effects_EffectMode
      Voice_Oscillator2_Effects_EffectMode Voice_Unison_Mode Voice_Unison_VoiceCount
      Voice_Global_FilterRouting MonoPoly PolyVoices`,
    i: 'ModulationConnections/ModulationConnectionsForInstrumentVector[]/TargetName',
    h: `ModulationConnections/ModulationConnectionsForInstrumentVector[]/ModulationAmounts.N
      UseRawUserWavetable1 UseRawUserWavetable2 HiQ`,
    c: 'UserSprite1/Value/SampleRef[]/** UserSprite2/Value/SampleRef[]/**',
  },
  Limiter: { h: 'LegacySmoothing' },
  Looper: {
    a: 'FixedLengthRecord OverdubAfterRecord',
    i: `ExportCounter MappablePedal SavedChannelCount SavedLengthInBeats SavedLengthInFrames
      SavedSampleRate SavedTempo`,
  },
  MidiArpeggiator: {
    v: `PatternOffsetRelativePosition RepeatRelativePosition RetriggerIntervalRelativePosition
      TransposeStepsRelativePosition TransposeDistanceRelativePosition`,
    h: `RandomStepsCompatibilityMode GrooveCompatibilityMode PatternResetCompatibilityMode`,
  },
  MidiChord: {
    v: `ShiftScrollPosArranger ShiftScrollPosEnvelope ShiftScaleDegreesScrollPosArranger
      ShiftScaleDegreesScrollPosEnvelope`,
    h: 'PlayDuplicateNotesWhenStrumming SendPerNoteEventsToGeneratedNotes',
  },
  MidiPitcher: {
    v: `PitchScrollPosArranger PitchScrollPosEnvelope LowestScrollPosArranger
      LowestScrollPosEnvelope`,
  },
  MidiScale: {
    v: `BaseScrollPosArranger BaseScrollPosEnvelope TransposeScrollPosArranger
      TransposeScrollPosEnvelope LowestScrollPosArranger LowestScrollPosEnvelope`,
  },
  MultibandDynamics: {
    h: 'SplitLowMidOn SplitMidHighOn SoloLow SoloMid SoloHigh SideListen ActiveEditMode',
  },
  Operator: {
    v: `Operator.N/Envelope/CurrentOverlay Operator.N/Tune/CoarseRelativePosition
      Globals/TransposeRelativePosition Globals/PitchBendRangeRelativePosition
      Lfo/LfoRateSyncedRelativePosition Lfo/LfoEnv/CurrentOverlay
      PitchEnv/PitchEnv/CurrentOverlay Filter/Envelope/CurrentOverlay`,
    h: `Operator.N/UserHarmonics/Harmonics.N Operator.N/UserHarmonics/NumHarmonics
      Operator.N/UserHarmonics/ExpansionMode Operator.N/UserHarmonics/Normalize
      Globals/ModulationResolution Globals/NumVoices Globals/RetriggerMode
      Globals/Interpolation Globals/AntiAlias Globals/VisibleDisplay
      MidiCtrl/KeyDst/ModConnections.N/Amount MidiCtrl/KeyDst/ModConnections.N/Connection
      MidiCtrl/VelDst/ModConnections.N/Amount MidiCtrl/VelDst/ModConnections.N/Connection
      MidiCtrl/MidiCtrl.N/ModConnections.N/Amount
      MidiCtrl/MidiCtrl.N/ModConnections.N/Connection MidiCtrl/NeutralKey
      Globals/PerNotePitchBendOn`,
    d: 'Filter/VisibleDisplay',
  },
  Redux2: { h: 'EcoProcessing' },
  Resonator: { v: 'ResNoteScrollPosition RelativePitchScrollPosition' },
  Reverb: { h: 'StereoSeparationOnDrySignal' },
  Saturator: { h: 'PreDcFilter' },
  Shifter: { a: 'MidiPitch_PitchBendRange Global_PitchMode' },
  SpectrumAnalyzer: {
    h: `AnalyzeOn AutoScaleY ChannelMode Length MinRefreshTime NumAverages ScaleXMode
      ScaleYBegin ScaleYRange ShowBins ShowMax Window`,
  },
  StereoGain: { h: 'MidSideBalanceOn LegacyMode', d: 'BassMonoAudition' },
  StringStudio: { v: 'OctaveRelativePosition TransposeRelativePosition' },
  Transmute: {
    a: `MidiPitch_MidiGate MidiPitch_MonoPolyMode MidiPitch_Polyphony MidiPitch_PitchBendRange
      PartialFrequencies_FrequencyDialMode Modulation_ModMode Global_PitchMode`,
  },
  Tuner: {
    h: `ViewMode DisplayPitchInHz StrobeMode HistogramCenterNote HistogramNoteRange
      HistogramFollowsPitch AccidentalSpelling IgnoreTuningSystem`,
  },
  UltraAnalog: {
    v: `OctaveRelativePosition TransposeRelativePosition
      SignalChain1/OscillatorOctRelativePosition SignalChain1/OscillatorSemiRelativePosition
      SignalChain2/OscillatorOctRelativePosition SignalChain2/OscillatorSemiRelativePosition
      SelectedFinger`,
  },
}
